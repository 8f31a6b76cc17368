/*
 * Holds what the copy commands have in common: locks on files, the text that tells one server's
 * settings from another's, access to the storage, and repeated tries. Retry wraps a single action
 * and asks its caller after a failure whether another try makes sense; IsListed, which walks the
 * storage from the top folder down, can help to answer that.
 */
#include "frame.h"

#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <stdexcept>

#include "protocol.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

constexpr int Attempts = 3;

/// Seconds between two attempts. Tests have no minute to wait.
int Pause() {
  const std::string test = axo_env::GetEnv("BACKUP2_COPY_TEST_PAUSE");
  return test.empty() ? 60 : static_cast<int>(str::Int(test));
}

}  // namespace

std::string ServerFile(const std::string& ending, const std::string& storage) {
  return str::Append("var/backup2_copy." + ending, storage, "#");
}

ResHandle Backup2Lock(const std::string& path, bool exclusive) {
  for (int attempt = 0; attempt < 100; ++attempt) {
    // O_CLOEXEC keeps programs started later from inheriting the descriptor, which would hold the
    // lock on after the handle is closed.
    ResHandle handle(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!handle) throw std::runtime_error("Failed to open pidfile");
    int result;
    do result = flock(handle, exclusive ? LOCK_EX : LOCK_SH);
    while (result != 0 && errno == EINTR);
    if (result != 0) throw std::runtime_error("Failed to set shared lock");
    // A server that ends takes the file away, and whoever waited holds a lock on nothing.
    struct stat locked, there;
    // When the path is gone or has another inode, the handle ends with this round, which frees the
    // useless lock, and the next open finds or creates the current file.
    if (fstat(handle, &locked) == 0 && lstat(path.c_str(), &there) == 0 && locked.st_ino == there.st_ino) return handle;
  }
  throw std::runtime_error("Failed to lock " + path);
}

std::string ControlParams(const axo_args::Result& args) {
  const backup2::BackupToken token(axo_env::GetEnv("BACKUP_TOKEN"));
  StringSet nodes;
  // Only a local storage is spread over nodes.
  if (token.IsLocal())
    for (int i = 0; i < args.ParamCount("node"); ++i) nodes.insert(args.Param("node", i));
  // After a change of the storage, or of its passwords, nothing more may go to the old one. The text lands in a file.
  const std::string storage = str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(token.Str()));
  return storage + "\n" + args["size-limit"] + "\n" + args["count-limit"] + "\n" + str::Join(nodes, "\n");
}

backup2::StoragePtr GetStorageByEnv() {
  return backup2::GetStorage(backup2::BackupToken(axo_env::GetEnv("BACKUP_TOKEN")));
}

StringList ListFolder(backup2::Storage& storage, const std::string& folder) {
  StringList names;
  storage.List(names, folder);
  return names;
}

bool IsListed(backup2::Storage& storage, const std::string& path) {
  std::string folder;
  for (const auto& name : str::Split<StringVector>(path, "/")) {
    const StringList names = ListFolder(storage, folder);
    // Only an empty top is an error. For "a/b.info" the top must show "a", then "a" must show
    // "b.info"; an empty "a" simply gives false.
    if (names.empty() && folder.empty()) throw std::runtime_error("The storage shows nothing");
    if (std::find(names.begin(), names.end(), name) == names.end()) return false;
    folder = axo_file::ConcatPath(folder, name);
  }
  return true;
}

std::string Reason() {
  try {
    // Rethrows the current exception to sort it by type, so this may only be called inside a
    // handler: with none active, `throw;` ends the program.
    throw;
  } catch (const std::exception& error) {
    return error.what();
  } catch (const axo_err::AssertError& fault) {
    return fault.desc();
  }
}

void Retry(const std::string& what, const std::string& name, const std::function<void()>& action,
           const std::function<bool()>& hopeless) {
  for (int attempt = 1;; ++attempt) {
    try {
      return action();
    } catch (const CommandError&) {
      throw;
    } catch (const std::exception& error) {
      const auto* refused = dynamic_cast<const axo_err::Error*>(&error);
      // Asked after each failure, the last one included. `hopeless` may catch exceptions of its
      // own, and this `throw` still passes on the one handled here; but one that it lets out
      // replaces the real error.
      if ((refused && refused->type() == "unauthorized") || hopeless()) throw;
      AXO_LOG(logger, WARNING, "%s: %s. What: %s. Attempt: %d of %d", what.c_str(), name.c_str(), error.what(), attempt,
              Attempts);
      if (attempt == Attempts) throw;
    }
    AXO_LOG(logger, EXTINFO, "Wait %d seconds before next attempt", Pause());
    // Three failures wait only twice, 120 seconds in all with the usual pause, since the last one
    // has left above.
    axo_proc::Sleep(Pause() * 1000UL);
  }
}

}  // namespace backup2_copy
