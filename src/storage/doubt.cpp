#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <storage/doubt.h>
#include <sys/stat.h>

#include <algorithm>

namespace backup2 {

const StringSet NotFromBackups = {"su",          "func",       "auth",    "authinfo", "out",
                                  "lang",        "sok",        "filter",  "backup2",  "for_admin",
                                  "given_names", "all_rights", "hfields", "slist",    "tparams"};

bool IsForRootAlone(const std::string& folder) {
  std::string path = axo_file::RealPath(folder);
  for (bool above = false;; above = true) {
    const axo_file::Info info(path);
    const int mode = info.GetAttrs().mode();
    // What is root's in /tmp can't be renamed by others.
    const bool closed = (mode & (S_IWGRP | S_IWOTH)) == 0 || (above && (mode & S_ISVTX) != 0);
    if (info.Owner() != 0 || !closed) return false;
    if (path == "/") return true;
    path.erase(std::max<size_t>(path.rfind('/'), 1));
  }
}

// Not as "nobody": on most NFS servers he has what root writes, and customers don't get to it.
bool IsOpenToAll(const std::string& file) {
  return axo_proc::Execute({"setpriv", "--reuid=65533", "--regid=65533", "--clear-groups", "test", "-r", file}, 0)
             .Result() == 0;
}

}  // namespace backup2
