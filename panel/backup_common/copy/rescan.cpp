#include "rescan.h"

#include <backup_common/kit/side_files.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <storage/names.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <cstdint>
#include <future>
#include <mutex>
#include <stdexcept>
#include <utility>
#include <vector>

#include "deletion.h"
#include "fetch.h"
#include "frame.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

constexpr rlim_t LargestFile = 1 << 30;      // bytes; the listing of ten million files is smaller
constexpr std::int64_t MostLists = 1 << 30;  // of a customer's own storage, all together
constexpr size_t MostWorkers = 4;            // small servers take no more from one address

class Scanner {
 public:
  Scanner(const std::string& path, const std::string& user, bool others = false)
      : path_(path),
        user_(user),
        others_(others),
        base_(backup2::IsAdminData(path) ? path : axo_file::SplitPath(path).first) {}

  void Run() {
    const StringList top = List("", user_.empty() ? base_ : path_, false);
    others_ = top.size() > 1;
    if (user_.empty()) RemoveMissedDirs(top, base_);
    ScanUsers({top.begin(), top.end()});
    // Of thousands of small files a server refuses some that it gives a moment later. What has come stays.
    if (std::exchange(failed_, 0)) ScanUsers({top.begin(), top.end()});
    NoteEncrypted();
    if (failed_) throw std::runtime_error(std::to_string(failed_) + " folders or files of the storage can't be read");
  }

 private:
  /// The names in a folder. A server that has lost its disk looks empty: where we know of backups, that is only
  /// believed when there is something else beside the folder.
  StringList List(const std::string& folder, const std::string& local, bool others) {
    StringList names = ListFolder(*storage_, folder);
    if (!names.empty() || others) return names;
    for (axo_file::Dir dir(local, axo_file::IgnoreMissed); dir.Read();)
      if (!IsOwn(dir.name())) throw std::runtime_error("The storage shows nothing in '" + folder + "'");
    return names;
  }

  /// Several at once: nearly all of the time goes into waiting for a distant server.
  void ScanUsers(const StringSet& users) {
    std::mutex lock;
    auto next = users.begin();
    const auto work = [&] {
      Scanner worker(path_, user_, others_);
      std::unique_lock section(lock);
      while (next != users.end()) {
        const std::string& user = *next++;
        section.unlock();
        if (!IsOwn(user)) worker.ScanUser(user);
        section.lock();
      }
      failed_ += worker.failed_;
      encrypted_.merge(worker.encrypted_);
    };
    std::vector<std::future<void>> workers;
    for (size_t count = std::min(MostWorkers, users.size()); count > 0; --count)
      workers.push_back(std::async(std::launch::async, work));
    for (auto& worker : workers) worker.get();
  }

  void Download(const std::string& folder, const std::string& name) {
    // Side files that lie in the top folder come before those of the same backup in its own.
    if (axo_file::Exists(axo_file::ConcatPath(base_, backup2::GetPath(name)))) return;
    const bool has_room = taken_ <= MostLists && !axo_file::IsFull(base_);
    if (!has_room) AXO_LOG(logger, WARNING, "There is no room for '%s'", name.c_str());
    if (!has_room || !DownloadInfoFile(folder, *storage_, encrypted_, name)) ++failed_;
  }

  void ScanUser(const std::string& user) {
    StringList days;
    try {
      days = List(user, axo_file::ConcatPath(base_, user), others_);
      if (days.size() == 1 && days.front() == user) return Download(path_, user);  // a file
      if (!user_.empty() && user != user_) return;
      RemoveMissedDirs(days, axo_file::ConcatPath(base_, user));
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "Cant list storage directory. What: '%s'. Try download file", error.what());
      ++failed_;
      return Download(path_, user);
    }
    days.sort();  // somebody may restore what he sees meanwhile, and that can need an earlier one
    for (const auto& day : days) try {
        ScanBackup(user, day, others_ || days.size() > 1);
      } catch (const std::exception& error) {
        AXO_LOG(logger, WARNING, "Cant list date directory. What: '%s'", error.what());
        ++failed_;
      }
  }

  void ScanBackup(const std::string& user, const std::string& day, bool others) {
    const std::string folder = axo_file::ConcatPath(user, day);
    const StringList listed = List(folder, axo_file::ConcatPath(base_, folder), others);
    backup2::MkLocalDir(path_, user, day);
    StringSet missing(listed.begin(), listed.end());
    for (axo_file::Dir dir(axo_file::ConcatPath(base_, folder), axo_file::IgnoreMissed); dir.Read();) {
      const std::string name = dir.name();
      const bool known = missing.erase(name) || (str::EndsWith(name, ".tgz") && missing.erase(name + ".aes"));
      if (!known && !IsOwn(name)) axo_file::RemoveFile(dir.FullName());
    }
    for (const auto& name : missing) Download(base_, axo_file::ConcatPath(folder, name));
    if (user_.empty()) return;
    for (axo_file::Dir dir(axo_file::ConcatPath(base_, folder), axo_file::IgnoreMissed); dir.Read();)
      taken_ += dir.Info(axo_file::NoFollow).Size();
  }

  void NoteEncrypted() {
    if (encrypted_.empty()) return;
    axo_file::Lock lock;
    lock.DoLock(axo_file::ConcatPath(path_, ".encrypted_indexes"), true);
    auto entries = str::Split<StringMap>(lock.Read(), "\n");
    // The names there begin in the folder of the list.
    for (const auto& [name, hash] : encrypted_)
      entries[base_ == path_ ? name : name.substr(std::min(name.size(), user_.size() + 1))] = hash;
    lock.Write(str::Join(entries, "\n"));
  }

  const backup2::StoragePtr storage_ = GetStorageByEnv();
  const std::string path_;
  const std::string user_;  // whose own storage it is
  bool others_;             // whether its top shows more than one name
  const std::string base_;  // below it lies USER/DATE
  StringMap encrypted_;
  std::int64_t taken_ = 0;  // bytes here, of a customer's own storage
  int failed_ = 0;
};

}  // namespace

void Rescan(int argc, char** argv, const axo_args::Result& args) {
  const std::string user = args.Param("storage");
  axo_task::Emulate(argc, argv, user, "", "panvera");  // goes on in a child process: first of all
  // All that is fetched here is small, unless a customer's own server wants to fill our disk.
  std::signal(SIGXFSZ, SIG_IGN);
  const rlimit size{LargestFile, LargestFile};
  setrlimit(RLIMIT_FSIZE, &size);
  const std::string path = axo_file::GoodPath(GetArgPath(args["path"]));
  const ResHandle lock = Backup2Lock(ServerFile("lock", user), true);
  AXO_LOG(logger, INFO, "Rescan storage and place indexes to '%s'", path.c_str());
  Scanner(path, user).Run();
}

}  // namespace backup2_copy
