#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axojob.h>

#include <memory>
#include <string>

/// The file jobs of axojob.h for folders that users write to: an entry is named by an open folder and a simple name.
/// An empty new name keeps the old one.
namespace axo_job::safe {

class MoveFile : public Job {
 public:
  MoveFile(const axo_file::safe::Folder& from, const std::string& name, const axo_file::safe::Folder& to,
           const std::string& newname);
  ~MoveFile() override;
  void Commit() noexcept override;
  void Rollback() noexcept override;

 protected:
  /// Sets the entry aside, if there is one.
  MoveFile(const axo_file::safe::Folder& folder, const std::string& name);

 private:
  struct Data;
  explicit MoveFile(std::unique_ptr<Data> data);

  std::unique_ptr<Data> data_;
};

class RemoveFile : public MoveFile {
 public:
  RemoveFile(const axo_file::safe::Folder& folder, const std::string& name) : MoveFile(folder, name) {}

  /// A free hidden name for an entry that is set aside.
  static std::string TmpName(const axo_file::safe::Folder& folder, const std::string& name);
};

class CreateFile : public RemoveFile {
 public:
  CreateFile(const axo_file::safe::Folder& folder, const std::string& name, const std::string& content,
             const axo_file::Attrs& attrs = axo_file::Attrs());
};

class CopyFile : public RemoveFile {
 public:
  CopyFile(const axo_file::safe::Folder& from, const std::string& name, const axo_file::safe::Folder& to,
           const std::string& newname, const axo_file::Attrs& attrs = axo_file::Attrs());
};

class CreateDir : public RemoveFile {
 public:
  CreateDir(const axo_file::safe::Folder& folder, const std::string& name,
            const axo_file::Attrs& attrs = axo_file::Attrs());
};

class SymLink : public RemoveFile {
 public:
  SymLink(const axo_file::safe::Folder& folder, const std::string& name, const std::string& target,
          const axo_file::Attrs& attrs = axo_file::Attrs());
};

class HardLink : public RemoveFile {
 public:
  HardLink(const axo_file::safe::File& file, const axo_file::safe::Folder& folder, const std::string& name);
};

}  // namespace axo_job::safe
