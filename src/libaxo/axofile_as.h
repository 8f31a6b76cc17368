#pragma once
#include <sys/fsuid.h>
#include <unistd.h>

namespace axo_file {

/// As long as it is there, this thread of root's reaches files only as that user, and what it makes is his.
class FilesAs {
 public:
  FilesAs(uid_t owner, gid_t group) {
    setfsgid(group);
    setfsuid(owner);
  }
  ~FilesAs() {
    setfsuid(geteuid());
    setfsgid(getegid());
  }
  FilesAs(const FilesAs&) = delete;
  FilesAs& operator=(const FilesAs&) = delete;
};

}  // namespace axo_file
