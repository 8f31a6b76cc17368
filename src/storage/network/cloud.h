#pragma once
#include <storage/storage.h>

namespace backup2 {

/// A folder of a cloud service, through the service's own client T.
template <class T>
class StorageTemplate final : public Storage {
 public:
  explicit StorageTemplate(const BackupToken& token);

  void DropToken() override;
  void GetArch(const std::string& name, std::ostream& out) override;
  bool PutArch(const std::string& name, std::istream& in) override;
  void Delete(const std::string& name) override;
  void List(StringList& list, const std::string& dir) override;
  void RealMkDir(const std::string& path) override;
  void RmDir(const std::string& path) override;

 private:
  T client_;
  const std::string root_;
};

}  // namespace backup2
