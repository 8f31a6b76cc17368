#pragma once
#include <backup_common/kit/storage.h>
#include <libaxo/axofile.h>

namespace backup2 {

/// A folder on a server that gives a shell over SSH, with the private key from the token.
class SftpStorage final : public Storage {
 public:
  explicit SftpStorage(const BackupToken& token);
  ~SftpStorage();

  void Get(const std::string& name, const std::string& local) override;
  bool Put(const std::string& name, const std::string& local) override;
  void GetArch(const std::string&, std::ostream&) override {}
  bool PutArch(const std::string&, std::istream&) override { return false; }
  void Delete(const std::string& name) override;
  void List(StringList& list, const std::string& dir) override;
  void RealMkDir(const std::string& path) override;
  void RmDir(const std::string& path) override;

 private:
  const std::string destination_;
  const std::string port_;
  const std::string root_;
  axo_file::Tmp key_;
};

/// A folder on another node of the cluster, to read from and to delete in.
class RemoteStorage final : public Storage {
 public:
  explicit RemoteStorage(const BackupToken& token);

  void Get(const std::string& name, const std::string& local) override;
  /// These two throw.
  bool Put(const std::string& name, const std::string& local) override;
  bool PutArch(const std::string& name, std::istream& in) override;
  void Clear() override;
  void GetArch(const std::string&, std::ostream&) override {}
  void Delete(const std::string& name) override;
  void List(StringList& list, const std::string& dir) override;
  void RealMkDir(const std::string&) override {}
  void RmDir(const std::string& path) override;

 private:
  const std::string address_;
  const std::string port_;
  const std::string key_path_;
  const std::string root_;
};

}  // namespace backup2
