// sbin/panvera_getsize -d USER PATH
//
// Prints two lines: the bytes of all files at or below the absolute PATH, and of those that are the user's. A missing
// path has none. No link is followed that a user could have made.
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axostr.h>
#include <pwd.h>

#include <cstdio>
#include <cstring>
#include <system_error>

namespace {

using axo_file::raw::Descriptor;

constexpr int FolderFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
constexpr int Deepest = 300;

/// For a call that has failed: it is no error that the entry is gone, or is no folder any more.
void MustBeGone(const std::string& name) {
  if (errno != ENOENT && errno != ENOTDIR && errno != ELOOP)
    throw std::system_error(errno, std::generic_category(), name);
}

struct Sizes {
  uid_t user;
  long long whole = 0, own = 0;

  void Add(int parent, const char* name, int depth) {
    struct stat status;
    if (fstatat(parent, name, &status, AT_SYMLINK_NOFOLLOW)) return MustBeGone(name);
    if (S_ISREG(status.st_mode)) {
      whole += status.st_size;
      if (status.st_uid == user) own += status.st_size;
    }
    if (!S_ISDIR(status.st_mode)) return;
    if (depth > Deepest) throw std::system_error(ENAMETOOLONG, std::generic_category(), name);
    const int folder = openat(parent, name, FolderFlags | O_NOFOLLOW);
    axo_file::raw::Entries entries(folder < 0 ? nullptr : fdopendir(folder));
    if (!entries) return MustBeGone(name);
    while (const char* entry = entries.Next()) Add(entries.fd(), entry, depth + 1);
    if (errno) MustBeGone(name);
  }

  void AddPath(int parent, std::string rest) {
    const std::string name = str::GetWord(rest, '/');
    if (rest.empty()) return Add(parent, name.c_str(), 0);
    // Where only root writes, a link is his way to another disk: /var/www may well be one.
    struct stat above;
    const bool roots = !fstat(parent, &above) && above.st_uid == 0 && !(above.st_mode & (S_IWGRP | S_IWOTH));
    const Descriptor folder(openat(parent, name.c_str(), FolderFlags | (roots ? 0 : O_NOFOLLOW)));
    folder ? AddPath(folder.get(), rest) : MustBeGone(name);
  }
};

int Refuse(const std::string& text) {
  std::puts(text.c_str());  // the panel reads only this stream
  return 1;
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  if (argc != 4 || std::strcmp(argv[1], "-d") || argv[3][0] != '/')
    return Refuse("Usage: panvera_getsize -d USER /PATH");
  const passwd* user = getpwnam(argv[2]);
  if (!user) return Refuse(std::string("There is no user ") + argv[2]);
  Sizes sizes{user->pw_uid};
  try {
    sizes.AddPath(Descriptor(open("/", FolderFlags)).get(), axo_file::GoodPath(argv[3]).substr(1));
  } catch (const std::system_error& error) {
    return Refuse(error.what());
  }
  std::printf("%lld\n%lld\n", sizes.whole, sizes.own);
  return 0;
}
