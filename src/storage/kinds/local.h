#pragma once
#include <storage/storage.h>

namespace backup2 {

/// Whether a file fits into a folder, and leaves a little.
bool HasRoom(const std::string& folder, const std::string& file);

/// A folder of this server. What is stored belongs to the user whose backup it is, and counts for his quota, but only
/// root gets to it.
class LocalStorage final : public Storage {
 public:
  explicit LocalStorage(const BackupToken& token);

  void Get(const std::string& name, const std::string& local) override;
  bool Put(const std::string& name, const std::string& local) override;
  void Clear() override;
  void GetArch(const std::string&, std::ostream&) override {}
  bool PutArch(const std::string&, std::istream&) override { return false; }
  void Delete(const std::string& name) override;
  void List(StringList& list, const std::string& dir) override;
  void RealMkDir(const std::string& path) override;
  void RmDir(const std::string& path) override;

 private:
  const std::string root_;
  const bool copies_;  // whether the local files stay somebody else's
};

}  // namespace backup2
