#pragma once
#include <libaxo/axofile_safe.h>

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

  /// From a remote side to this server. Without `overwrite` existing files stay; logs and letters always do. Excluded
  /// paths are relative to the directory.
  SyncUserFiles(const std::string& user, const ServerParams& source, const ServerParams& target, bool overwrite,
                const std::vector<std::string>& excluded = {});

  /// Copies. 0 means that all is there, on both sides' word. What didn't come whole is removed, for the next copying
  /// would take it for the user's own; so is what a copying that was killed has left like that.
  int Result();
  static constexpr int Cut = 3;  // it ended before all had come
  /// What a copying has left in part is remembered until the next one. Of somebody else who had that name it mustn't
  /// be.
  static void Forget(const std::string& user);
  /// Whether a copying has left something in part, as when the other server has gone meanwhile.
  static bool HasBegun(const std::string& user);
  /// What went wrong, in the words of the programs.
  std::string Output() const { return output_; }

 private:
  /// `letters` is a file with the names of those that are here already.
  int Copy(axo_rpc::SSH& ssh, const std::string& members, bool overwrite, const std::string& letters);
  axo_file::safe::File ListLetters(axo_rpc::SSH& ssh) const;
  /// For links that will come.
  void MakeWay(axo_rpc::SSH& ssh) const;
  /// Removes what isn't whole of the copying that these tell of. Returns what both sides have complained of.
  std::string CleanUp(axo_rpc::SSH& ssh) const;
  /// A shell line for the other side.
  std::string AsUser(const std::string& command) const;

  std::string user_;
  ServerParams source_, target_;
  bool overwrite_;
  std::vector<std::string> excluded_;
  std::string output_;
};

}  // namespace userimport
