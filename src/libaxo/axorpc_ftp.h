#pragma once
#include <libaxo/axorpc.h>
#include <libaxo/axotypes.h>

namespace axo_rpc {

/// Files on an FTP server. Copies share the connection. Paths are taken below the folder that the URL names; one that
/// could act as a command throws an error of type "invalid_url". Failures are errors of type "rpc".
class Ftp {
 public:
  enum mode_t {
    Active = 0,  // the server connects to us for each file, unless it is "ftps"
    Passive = 1,
  };

  /// Without a scheme it is "ftp"; "ftps" always encrypts, and checks the server by certificate and name. No user
  /// stands for "anonymous". The time-out, in seconds, is for connecting.
  Ftp(const std::string& url, const std::string& user, const std::string& password, size_t timeout);

  void SetMode(mode_t mode);

  /// A download that breaks off leaves no file.
  void Get(const std::string& remote, const std::string& local);
  void Get(const std::string& remote, std::ostream& out);
  /// Makes missing folders. False when the server broke off; what can't be read here throws.
  bool Put(const std::string& local, const std::string& remote);
  bool Put(std::istream& in, const std::string& remote);
  /// Gives a file another name in its folder. What has that name is replaced.
  void Rename(const std::string& path, const std::string& name);
  /// Makes one folder in the folder where the login leads; its parent must exist. Never tells whether it did.
  void MkPath(const std::string& path);
  /// The names in a folder, or in the URL's own.
  void List(const std::string& path, StringList& list);
  void List(StringList& list);
  /// A folder goes with all that is in it.
  void Delete(const std::string& path);
  /// Only an empty folder.
  void RmDir(const std::string& path);

 private:
  struct Data;
  void Delete(const std::string& path, size_t& steps);

  std::shared_ptr<Data> data_;
};

}  // namespace axo_rpc
