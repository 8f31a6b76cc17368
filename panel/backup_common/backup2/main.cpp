// sbin/backup2: makes the backups of the night, whose users the panel names one after another. With --user and --date
// it makes a single one. ../README.md tells the steps.
#include <backup_common/kit/journal.h>
#include <backup_common/kit/run.h>
#include <backup_common/kit/side_files.h>
#include <libaxo/axoargs.h>
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <storage/coming_back.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <fstream>
#include <future>
#include <iostream>
#include <list>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <thread>
#include <utility>

#include "one.h"

namespace backup2 {
namespace {

axo_log::Module logger("main", "panvera");

constexpr char PanelBackups[] = "var/backup/panvera";
constexpr std::time_t LongAgo = 2 * 24 * 60 * 60;

bool IsRunning(const std::string& user) {
  const std::string path = StateFile(user);
  axo_file::Lock lock;
  return axo_file::Exists(path) && !lock.TryLock(path, true);
}

/// When anything in a folder was last written: a large copy adds nothing to the folder itself for days.
std::time_t LastChange(const axo_file::Dir& entry) {
  const axo_file::Info info = entry.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
  std::time_t last = info.Time();
  if (!info.IsDir()) return last;
  for (axo_file::Dir dir(entry.FullName(), axo_file::IgnoreMissed); dir.Read();) last = std::max(last, LastChange(dir));
  return last;
}

/// Removes what killed runs have left in the local folder of a storage.
void ClearUp(const std::string& local) {
  for (axo_file::Dir dir(axo_file::ConcatPath(local, ".run"), axo_file::IgnoreMissed); dir.Read();)
    if (!IsRunning(dir.name())) axo_file::Remove(dir.FullName());
  for (axo_file::Dir dir(local, axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasPrefix(".backup2_") && LastChange(dir) < std::time(nullptr) - LongAgo) axo_file::Remove(dir.FullName());
}

/// One question that fails must not end the night: the panel may be starting again, or a request holds its database for
/// minutes. It is given up after six hours.
axo_client::Result Query(const std::string& function, const StringList& args = {}, int tries = 6 * 60 * 6) {
  for (;; --tries) {
    try {
      axo_client::Local panel("panvera", "backup2");
      panel.WaitLocked(true);
      return panel.Query("func=" + function, args);
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "The panel doesn't answer: %s", error.what());
      if (!tries) throw;
    }
    std::this_thread::sleep_for(std::chrono::seconds(10));
  }
}

axo_client::Result Ask(const std::string& query, const StringList& args = {}) {
  return Query("backup2.item" + query, args);
}

/// Tests have none to wait.
std::chrono::seconds Hour() {
  const std::string test = axo_env::GetEnv("BACKUP2_TEST_HOUR");
  return std::chrono::seconds(test.empty() ? 3600 : str::Int(test));
}

/// Also looks whose the folder of the panel's storage is by now. A folder whose disk is missing isn't there.
bool IsStorageThere(int& tries, std::chrono::seconds pause) {
  for (;; --tries) {
    try {
      if (Query("backup2.storage", {}, 0).value("lost").empty()) return true;
    } catch (const std::exception& error) {
      AXO_LOG(logger, WARNING, "The storage can't be looked at: %s", error.what());
    }
    if (!tries) return false;
    std::this_thread::sleep_for(pause);
  }
}

/// Backups that go to customers' own storages, or copies there. One that stalls must hold up nobody but its like.
class OwnStorages {
 public:
  struct Item {
    std::string user, date;
    bool incomplete;  // the panel's own backup stands, and it is reported what it lacks
  };

  void Add(const Item& item) {
    const std::lock_guard section(lock_);
    items_.push_back(item);
  }
  std::optional<Item> Next() {
    const std::lock_guard section(lock_);
    if (items_.empty()) return {};
    Item item = items_.front();
    items_.pop_front();
    return item;
  }

 private:
  std::mutex lock_;
  std::list<Item> items_;
};

/// How many backups are made at once: half of the processors are left to the sites.
unsigned Workers() {
  return std::max(1U, std::thread::hardware_concurrency() / 2);
}

/// What others feel of a night is how many programs start in it, and most customers have changed nothing: their backups
/// would follow one another without pause. So a worker begins the next one when the processor time of the last one is a
/// small part of what has passed since; a larger one when he works alone. Large backups are held back by their
/// priority.
class Pace {
 public:
  void Wait() {
    std::this_thread::sleep_until(next_);
    began_ = Clock::now();
    next_ = began_ + Longest;
  }
  void Note(std::chrono::milliseconds used) { next_ = began_ + std::min(used * share_, Longest); }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::milliseconds Longest{2300};  // a thousand on eight processors take ten minutes

  const int share_ = 4 * (static_cast<int>(Workers()) + 1);
  Clock::time_point began_, next_;
};

/// The processor time of this process and its children.
std::chrono::milliseconds Used() {
  std::chrono::microseconds sum{0};
  for (const int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
    rusage usage;
    getrusage(who, &usage);
    for (const timeval& time : {usage.ru_utime, usage.ru_stime})
      sum += std::chrono::seconds(time.tv_sec) + std::chrono::microseconds(time.tv_usec);
  }
  return std::chrono::duration_cast<std::chrono::milliseconds>(sum);
}

/// Starts one, as far behind the sites as its archiver.
axo_proc::Execute Start(const std::string& user, const std::string& date, const StringVector& options) {
  static const StringVector prefix = Cmdline2Vector(Query("backup2.item.info&userdata=off").value("command_prefix"));
  StringVector line = prefix;
  line.insert(line.end(), {"sbin/backup2", "--user", user, "--date", date});
  line.insert(line.end(), options.begin(), options.end());
  return axo_proc::Execute(line, axo_proc::Execute::OutPipe);
}

/// `nice` only counts within a session: the kernel weighs whole sessions against each other, and cron's would get as
/// much as the web server's.
void StepBack() {
  if (const int nice = getpriority(PRIO_PROCESS, 0); nice > 0 && setsid() > 0)
    std::ofstream("/proc/self/autogroup") << nice;
}

/// Its state file tells the reason of a failure.
void Report(const std::string& user, int status) {
  AXO_LOG(logger, INFO, "Backup of '%s': %s", user.c_str(), status ? "failed" : "done");
  Ask("&user=?&finish=?", {user, status ? "3" : "1"});
}

void WorkForOwn(OwnStorages& own) {
  Pace pace;
  while (const auto item = own.Next()) {
    pace.Wait();
    const int status = Start(item->user, item->date, {}).Result();
    if (status || !item->incomplete) Report(item->user, status);
  }
}

/// Each worker calls it.
template <class Function>
void SideBySide(Function work) {
  std::vector<std::future<void>> workers;
  for (unsigned count = Workers(); count > 0; --count) workers.push_back(std::async(std::launch::async, work));
  for (auto& worker : workers) worker.get();
}

/// Makes all backups that are due.
class Round {
 public:
  Round(std::string today, OwnStorages& own) : today_(std::move(today)), own_(own) {}

  /// False when another run is at that. Its lock goes as soon as nothing is left to begin: a backup that hangs must not
  /// hold up a later night. `others` tells whether some were of another day.
  bool Run(bool& others) {
    if (!lock_.TryLock("var/backup2.pid", true)) return false;
    lock_.Write(axo_proc::ToString(axo_proc::Id()));
    Ask("&start=on&date=?", {today_});
    SideBySide([this] { Work(); });
    others = others_;
    return true;
  }

  /// The panel or the storage may have been away for a while: one who was handed out with an answer that got lost, or
  /// whose backup has failed whole, is saved now, or as soon as the storage is back.
  void MakeUp() {
    constexpr int enough = 10;  // so many have another reason, such as a full storage
    int waits = 6 * 12;         // six hours, but not so often that it takes us for an attacker
    Pace pace;
    for (int failed = 0; failed < enough;) {
      if (!again_.empty() && !IsStorageThere(waits, Hour() / 12)) return;
      const axo_client::Result told = Ask("&handed_out=on");
      for (const auto& row : told.elems())
        if (const std::string user = row.Text("name"); Take(user)) again_.emplace_back(user, row.Text("date"));
      if (again_.empty() || told.value("open") != "on") return;
      const auto next = Next();
      const auto [user, date] = *next;
      again_.erase(next);
      if (IsRunning(user)) continue;
      pace.Wait();
      const std::size_t before = again_.size();
      Make(user, date, pace);
      const bool has_failed = again_.size() > before;
      if (int once = 0; has_failed && waits && !IsStorageThere(once, {})) {
        --waits;  // it has gone away again, and he waits for it too
        continue;
      }
      failed = has_failed ? failed + 1 : 0;
      again_.resize(before);
    }
  }

 private:
  using Item = std::pair<std::string, std::string>;  // a user and a date

  /// One backup after another until none is left.
  void Work() {
    Pace pace;
    for (;;) {
      pace.Wait();  // now: whoever is handed out counts as being saved
      const axo_client::Result next = Ask("");
      const std::string user = next.value("item"), date = next.value("date");
      if (user.empty()) return std::call_once(all_begun_, [this] { lock_.Release(); });
      if (date != today_) others_ = true;
      if (IsComingBack(user)) continue;  // that can take hours: MakeUp waits for him
      Take(user);
      if (IsRunning(user)) continue;  // since an earlier night, whose run tells the end
      if (Make(user, date, pace)) return;
    }
  }

  /// Whom to make up for. Who still comes back holds up no other one; after six hours that may never end.
  std::list<Item>::iterator Next() {
    for (int tries = 6 * 60 * 30;; --tries) {
      const auto next = std::ranges::find_if_not(again_, IsComingBack, &Item::first);
      if (next != again_.end()) return next;
      if (!tries) return again_.begin();
      std::this_thread::sleep_for(std::chrono::seconds(2));
    }
  }

  bool Take(const std::string& user) {
    const std::lock_guard section(taken_lock_);
    return taken_.insert(user).second;
  }

  /// Whether another one has gone on with the others meanwhile, to their end.
  bool Make(const std::string& user, const std::string& date, Pace& pace) {
    axo_proc::Execute backup = Start(user, date, {"--later"});
    auto said = std::async(std::launch::async, [&] { return backup.Str(); });
    std::future<void> stand_in;
    // A customer can halt what reads his files, for days, and a small server makes one backup at a time.
    if (said.wait_for(Hour()) == std::future_status::timeout && stand_ins_-- > 0)
      stand_in = std::async(std::launch::async, [this] { Work(); });
    const std::string text = said.get();
    const bool later = text.starts_with(Later);
    const int status = backup.Result();
    pace.Note(std::chrono::milliseconds(str::Int(text.substr(text.rfind(' ') + 1))));
    if (status || !later) Report(user, status);
    const bool made = axo_file::Exists(GetInfoFile(PanelBackups, user, date));
    if (status && !made) {
      const std::lock_guard section(taken_lock_);
      again_.emplace_back(user, date);
    } else if (later) {  // a copy needs the backup
      own_.Add({user, date, status != 0});
    }
    if (!stand_in.valid()) return false;
    stand_in.get();
    return true;
  }

  const std::string today_;
  OwnStorages& own_;
  axo_file::Lock lock_;
  std::once_flag all_begun_;
  std::atomic<bool> others_ = false;
  std::atomic<int> stand_ins_ = 4;  // each takes from the sites
  std::mutex taken_lock_;
  StringSet taken_;
  std::list<Item> again_;
};

void Night() {
  axo_file::Lock working;  // by which the panel knows that somebody will tell how the backups end
  working.DoLock(NightLock, false);
  ClearUp(PanelBackups);
  for (axo_file::Dir dir("var/backup/panvera.private", axo_file::IgnoreMissed); dir.Read();) ClearUp(dir.FullName());
  const std::string today = axo_date::Date().AsDate();
  // One that is down holds up the customers' own storages for minutes only.
  int waits = 3;
  IsStorageThere(waits, Hour() / 360);
  OwnStorages own;
  std::optional<Round> round;
  bool others;
  if (!round.emplace(today, own).Run(others)) throw std::runtime_error("The nightly run is still at work");
  if (others && !round.emplace(today, own).Run(others)) round.reset();  // those were left from an earlier night
  auto rest = std::async(std::launch::async, [&] {
    if (round) round->MakeUp();
  });
  SideBySide([&] { WorkForOwn(own); });
  rest.get();
  SideBySide([&] { WorkForOwn(own); });
}

void Work() {
  try {
    Night();
  } catch (const axo_err::Error&) {
    try {
      Query("backup2.item&user=&finish=3", {}, 0);
    } catch (const std::exception&) {  // it is in the log
    }
    throw;
  }
}

void One(const std::string& user, std::string date, bool later) {
  const struct Bill {
    ~Bill() {
      if (wanted) std::cout << ' ' << Used().count() << std::flush;
    }
    const bool wanted;
  } bill{later};
  StepBack();
  if (!CheckDate(date) || date == "custom") throw std::runtime_error("No date: " + date);
  const std::string path = StateFile(user);
  axo_file::MkDir(axo_file::SplitPath(path).first);
  axo_file::Lock state;
  if (!state.TryLock(path, true)) throw std::runtime_error("A backup of '" + user + "' is running");
  state.Write("status=RUN\npid=" + axo_proc::ToString(axo_proc::Id()) + "\n");
  try {
    BackupOne(user, date, later);
  } catch (const std::exception& error) {
    state.Write(std::string("status=ERR\n[result]\n") + WithOutput(error));
    throw;
  }
  axo_file::RemoveFile(path);
}

}  // namespace
}  // namespace backup2

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("backup2", axo_log::INFO);
  try {
    axo_args::Args args("Makes backups: all that are due, or one");
    args.AddOption("user", ' ', "whose backup").SetParam();
    args.AddOption("date", ' ', "of which day").SetParam();
    args.AddOption(
        "later", ' ',
        "leave out what goes to the user's own storage; tell whether there is any, and the milliseconds used");
    args.Parse(argc, argv);
    if (args->Has("user"))
      backup2::One(args["user"], args["date"], args->Has("later"));
    else
      backup2::Work();
    return 0;
  } catch (const std::exception& error) {
    AXO_LOG(backup2::logger, ERROR, "%s", error.what());
    std::cerr << "backup2: " << error.what() << std::endl;
    return 1;
  }
}
