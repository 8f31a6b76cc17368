#pragma once
#include <libaxo/axofile.h>
#include <storage/storage.h>

namespace backup2 {

/// A folder on a server that gives a shell over SSH. A log-in takes longer than most commands: all objects of one
/// log-in, also in other programs, share a connection, which ends a few seconds after its last use. One on which an
/// object has failed is left to those who use it at that moment.
class SshStorage : public Storage {
 public:
  void Get(const std::string& name, const std::string& local) override;
  void GetArch(const std::string&, std::ostream&) override {}
  void Delete(const std::string& name) override;
  void List(StringList& list, const std::string& dir) override;
  void RmDir(const std::string& path) override;

 protected:
  /// An IPv6 address may stand in brackets. Without the file of a key it uses the token's own.
  SshStorage(const BackupToken& token, const std::string& host, const std::string& key_file);
  ~SshStorage();

  StringVector Shell(const std::string& command) const;
  /// A command there that nobody waits for longer than Patience.
  axo_proc::Execute Remote(const std::string& command, int flags = 0) const;
  /// Throws unless the command succeeds.
  void Run(const std::string& command) const;

  const std::string root_;
  const std::string host_;

 private:
  const axo_file::Tmp own_;  // the token's key, if it is used
  const std::string key_file_;
  const std::string socket_;  // of the connection
};

/// The private key comes with the token.
class SftpStorage final : public SshStorage {
 public:
  explicit SftpStorage(const BackupToken& token);

  bool Put(const std::string& name, const std::string& local) override;
  bool PutArch(const std::string&, std::istream&) override { return false; }
  void RealMkDir(const std::string& path) override;

 private:
  /// Whether the disk there is full now.
  bool IsFull() const;

  std::string make_folders_;  // commands that go before the next file
};

/// Another node of the cluster, to read from and to delete in.
class RemoteStorage final : public SshStorage {
 public:
  explicit RemoteStorage(const BackupToken& token);

  /// These two throw.
  bool Put(const std::string& name, const std::string& local) override;
  bool PutArch(const std::string& name, std::istream& in) override;
  void Clear() override;
  void RealMkDir(const std::string&) override {}
};

}  // namespace backup2
