#pragma once
#include <sys/stat.h>

#include <string>

namespace datapass {

class Links;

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
/// follows no link; what vanishes meanwhile is left out, as are devices and sockets. Modes and times stay. All but
/// root's files become the new owner's and lose their set-id bits, or one would be a program that runs as him.
class Copier {
 public:
  Copier(Account from, Account to) : from_(from), to_(to) {}

  /// One entry of a folder with all below it. `path` names it in a CopyFailure.
  void Copy(int from, int to, const char* name, const std::string& path, int depth = 0) const;
  /// Makes a copy that was begun at `since` the same as its original again, and touches only what differs.
  void Renew(int from, int to, const char* name, time_t since, const std::string& path, int depth = 0) const;
  /// Takes what was written into a tree since it was shut, by programs that had it open, into the one that is in use by
  /// now. There the newer file stays. `stage` is an empty folder of root's on the target's file system, where `links`
  /// settles what has come.
  void BringLate(int from, int to, int stage, const timespec& shut, Links& links, const std::string& path,
                 int depth = 0) const;
  /// Gives an open copy the owner, mode and times that the original's would get.
  void Finish(int copy, const struct stat& original, const std::string& path) const;

 private:
  struct stat Translate(struct stat status) const;
  void CopyLink(int from, int to, const char* name, const struct stat& status, const std::string& path) const;
  void CopyFile(int source, int to, const char* name, struct stat status, const std::string& path) const;
  void CopyFolder(int source, int to, const char* name, const struct stat& status, const std::string& path,
                  int depth) const;
  void RenewFolder(int from, int to, const char* name, time_t since, const std::string& path, int depth) const;

  Account from_, to_;
};

}  // namespace datapass
