#pragma once
#include <sys/stat.h>

#include <string>

namespace datapass {

/// A user and his group.
struct Account {
  uid_t uid;
  gid_t gid;
};

/// Why a copy can't be made: errno, and where.
struct CopyFailure {
  std::string path;
  int error;
};

/// Copies from a tree that its owner may be changing into one that only root can reach. It goes by descriptors and
/// follows no link; what vanishes meanwhile is left out, as are devices and sockets. Modes and times stay. What the one
/// account owns becomes the other's and loses its set-id bits, or it would be a program that runs as the new owner.
class Copier {
 public:
  Copier(Account from, Account to) : from_(from), to_(to) {}

  /// One entry of a folder with all below it. `path` names it in a CopyFailure.
  void Copy(int from, int to, const char* name, const std::string& path, int depth = 0) const;
  /// Gives an open copy the owner, mode and times that the original's would get.
  void Finish(int copy, const struct stat& original, const std::string& path) const;

 private:
  struct stat Translate(struct stat status) const;
  void CopyLink(int from, int to, const char* name, const struct stat& status, const std::string& path) const;
  void CopyFile(int source, int to, const char* name, struct stat status, const std::string& path) const;
  void CopyFolder(int source, int to, const char* name, const struct stat& status, const std::string& path,
                  int depth) const;

  Account from_, to_;
};

}  // namespace datapass
