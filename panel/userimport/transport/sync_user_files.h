#pragma once
#include <string>
#include <vector>

namespace axo_rpc {
class SSH;
}

namespace userimport {

/// Copies what is in a user's home from one server to the other, as that user on both: all becomes his, links stay
/// links, and what he may not read or write stays as it is. His shell doesn't matter, nor rights that he lacks.
class SyncUserFiles {
 public:
  /// One side. An empty directory is the user's home.
  struct ServerParams {
    static ServerParams Local(const std::string& directory);
    static ServerParams RemotePasswd(const std::string& directory, const std::string& url, const std::string& user,
                                     const std::string& password, int port);
    static ServerParams RemoteKey(const std::string& directory, const std::string& url, const std::string& user,
                                  const std::string& key, int port);

    std::string directory, host, login, password, key;
    int port = 0;  // none: this server
  };

  /// From a remote side to this server. Without `overwrite` existing files stay; logs always do. Excluded paths are
  /// relative to the directory.
  SyncUserFiles(const std::string& user, const ServerParams& source, const ServerParams& target, bool overwrite,
                const std::vector<std::string>& excluded = {});

  /// Copies. 0 means that all is there, on both sides' word.
  int Result();
  /// What went wrong, in the words of the programs.
  std::string Output() const { return output_; }

 private:
  int Copy(axo_rpc::SSH& ssh, const std::string& members, bool overwrite);

  std::string user_;
  ServerParams source_, target_;
  bool overwrite_;
  std::vector<std::string> excluded_;
  std::string output_;
};

}  // namespace userimport
