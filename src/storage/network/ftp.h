#pragma once
#include <libaxo/axorpc_ftp.h>
#include <storage/storage.h>

namespace backup2 {

/// A folder on an FTP server.
class FtpStorage final : public Storage {
 public:
  explicit FtpStorage(const BackupToken& token);
  /// The folder that a client names.
  explicit FtpStorage(const axo_rpc::Ftp& folder) : Storage(BackupToken({})), ftp_(folder) {}

  void GetArch(const std::string& name, std::ostream& out) override;
  bool PutArch(const std::string& name, std::istream& in) override;
  void Delete(const std::string& name) override;
  void List(StringList& list, const std::string& dir) override;
  void RealMkDir(const std::string& path) override;
  void RmDir(const std::string& path) override;

 private:
  axo_rpc::Ftp ftp_;
  const std::string root_;
};

}  // namespace backup2
