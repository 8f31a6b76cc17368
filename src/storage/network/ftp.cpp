/*
 * Keeps backups on an FTP server through one client, ftp_, which all methods share. An upload goes
 * to a name with ".new" and is renamed when it is complete, so a broken one doesn't pass for a
 * backup. Failed deletions are checked with IsGone, and only those that left something behind are
 * reported.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/network/ftp.h>
#include <storage/network/gone.h>

#include <algorithm>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

constexpr size_t ConnectTime = 60;  // seconds

}  // namespace

FtpStorage::FtpStorage(const BackupToken& token)
    : Storage(token),
      ftp_(str::Append(token.GetParam("url"), token.GetParam("port"), ":"), token.GetParam("username"),
           str::base64::Decode(token.GetParam("password")), ConnectTime),
      root_(token.GetParam("path")) {
  // Any mode but "active" means passive.
  ftp_.SetMode(token.GetParam("mode") == "active" ? axo_rpc::Ftp::Active : axo_rpc::Ftp::Passive);
}

void FtpStorage::GetArch(const std::string& name, std::ostream& out) {
  ftp_.Get(axo_file::ConcatPath(root_, name), out);
}

bool FtpStorage::PutArch(const std::string& name, std::istream& in) {
  // When the server is gone in the middle, nobody can remove what it has.
  const std::string fresh = axo_file::ConcatPath(root_, name) + ".new";
  try {
    // Some servers replace nothing, and one that was stalled may still write to the file of an earlier attempt.
    ftp_.Delete(fresh);
  } catch (const axo_err::Error& e) {
    AXO_DEBUG(logger, "Nothing of '%s' is there: %s", fresh.c_str(), e.what());
  }
  if (!ftp_.Put(in, fresh))
    throw axo_err::Error("ftp_put_failed", "storage", "The server broke off a file. It may have no room left");
  // The first argument is the whole path, the second the bare name. This must come after the check
  // of Put, or a part of a file would get the final name.
  ftp_.Rename(fresh, axo_file::Name(name));
  // Unlike the cloud storages this never returns false: a full disk can't be told from other
  // failures, and those throw.
  return true;
}

void FtpStorage::Delete(const std::string& name) {
  const std::string path = axo_file::ConcatPath(root_, name);
  try {
    ftp_.Delete(path);
  } catch (const axo_err::Error&) {
    const auto list = [this](const std::string& folder) {
      StringList names;
      ftp_.List(folder, names);
      return StringVector(names.begin(), names.end());
    };
    if (!IsGone(list, path)) throw;
  }
}

void FtpStorage::List(StringList& list, const std::string& dir) {
  StringList names;
  ftp_.List(axo_file::ConcatPath(root_, dir, "/"), names);
  std::copy_if(names.begin(), names.end(), std::back_inserter(list), IsSafeName);
}

// Makes each level in turn, parents first: "a/b/c" gives "a", "a/b" and "a/b/c". Searching from
// end + 1 steps over a leading slash, and an empty path makes nothing.
void FtpStorage::RealMkDir(const std::string& path) {
  for (size_t end = 0; end < path.size();) {
    end = std::min(path.find('/', end + 1), path.size());
    ftp_.MkPath(path.substr(0, end));
  }
}

void FtpStorage::RmDir(const std::string& path) {
  const auto parent = FolderAbove(path);
  if (!parent) return;
  // Delete puts root_ before the path itself; the call for the parent below has to do it.
  Delete(path);
  try {
    ftp_.RmDir(axo_file::ConcatPath(root_, *parent));
  } catch (const axo_err::Error& e) {
    AXO_DEBUG(logger, "'%s' stays: %s", parent->c_str(), e.what());  // as a rule other backups are in it
  }
}

}  // namespace backup2
