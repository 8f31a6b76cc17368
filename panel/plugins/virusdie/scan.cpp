// How scans begin: one user's as a task of his own, the nightly round through a queue.
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/scanner.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvocommonbase/act_as.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <ctime>

namespace tvopriv_virusdie {

using plugin_virusdie::GetPropValue;
using tvo_api::Session;
using tvo_db::GetCache;

// The user's name ends the queue's name, as in "virusdie.userrun.bob", which gives each user a
// queue of his own. ScannedUsers cuts the name off again, so the prefix and this order have to
// stay.
TaskParams GetTaskParams(const std::string& user) {
  return {plugin_virusdie::ScanScript, "virusdie.scan", "virusdie.userrun." + user};
}

bool ScanActive(const std::string& user) {
  // Asks with the same three values with which UserRun starts the task; if they differed, a
  // running scan would go unnoticed.
  const TaskParams task = GetTaskParams(user);
  return axo_task::IsRuning(task.command, task.id, task.queue);
}

StringSet ScannedUsers() {
  StringSet users;
  // The folder is first made by RunAll, so it may be missing here, which counts as an empty queue.
  for (axo_file::Dir dir(QueueDir, axo_file::IgnoreMissed); dir.Read();)
    if (!dir.HasPrefix(".")) users.insert(dir.name());
  // Each task has a queue of its own, and each queue a folder.
  const TaskParams any = GetTaskParams("");
  // With an empty user the queue's name is the bare prefix. The info file's folder is then a
  // sibling of the real queues' folders, and its parent is the one to search.
  const auto folder = axo_file::SplitPath(axo_task::TaskInfoFile(any.command, any.id, any.queue)).first;
  // A folder may be there without a running task, so ScanActive decides: "virusdie.userrun.bob"
  // gives "bob", who is added only while his scan runs.
  for (axo_file::Dir dir(axo_file::SplitPath(folder).first, axo_file::IgnoreMissed); dir.Read();)
    if (const std::string name = dir.name(); name.starts_with(any.queue))
      if (const std::string user = name.substr(any.queue.size()); ScanActive(user)) users.insert(user);
  return users;
}

// Tells whether a waiting scan stands in the way of a new one. For an administrator who asks with
// remove on, a waiting file that can be locked is taken out of the queue and the answer is false,
// so his own scan replaces it. With remove off nothing changes.
bool InScanQueue(const Session& ses, const std::string& user, bool remove) {
  const std::string file = axo_file::ConcatPath(QueueDir, user);
  AXO_DEBUG(logger, "check for %s file", file.c_str());
  if (!axo_file::Exists(file)) return false;
  AXO_DEBUG(logger, "file %s exists, return true", file.c_str());
  // Below the administrators only the level User itself is told of the waiting scan; other levels
  // get false.
  if (ses.auth.level() < axo_access::Admin) return ses.auth.level() == axo_access::User;
  if (!remove || !axo_file::Lock().TryLock(file, true)) return true;  // his scan runs already
  new axo_job::RemoveFile(file);
  return false;
}

std::string TimeOffset() {
  std::string offset = axo_date::Format(std::time(nullptr), "%z");
  // "%z" gives "+0300", and the colon behind the third character makes it "+03:00", the form that
  // MaxAge needs behind date and time.
  offset.insert(3, ":");
  AXO_DEBUG(logger, "Timezone : %s", offset.c_str());
  return offset;
}

std::string DateToFilename(const axo_date::DateTime& time) {
  // Gives names such as "2024-05-01_03-10-00", which sort by time. Two calls within one second
  // give the same name.
  return axo_date::Format(static_cast<time_t>(long(time)), "%Y-%m-%d_%H-%M-%S");
}

namespace {

const std::string ExcludesFile = "userexcludes.txt";

// The scan script hands its line to the user's shell: there each value is one word again, unchanged.
std::string Quote(const std::string& value) {
  // These four characters keep a meaning for the shell inside double quotes, so each gets a
  // backslash: a$b"c becomes "a\$b\"c".
  return '"' + str::Replace(value, {{"\\", "\\\\"}, {"\"", "\\\""}, {"$", "\\$"}, {"`", "\\`"}}) + '"';
}

std::string ExcludesList(const UserCursor& user) {
  // The scans' own folder is always excluded, since the archives of earlier scans with their
  // infected files lie in it. As a set, the list names a path only once.
  StringSet paths = {axo_file::ConcatPath(user->Home, ScanFolder) + "/"};
  for (const auto row =
           GetCache()->Query("SELECT filename, is_directory FROM virusdie_userexcludes WHERE users=?", user->Id);
       !row->Eof(); row->Next())
    paths.insert(axo_file::ConcatPath(user->Home, row->AsString(0)) + (row->AsString(1) == "on" ? "/" : ""));
  return str::Join(paths, "\n") + "\n";
}

void NoteScan(const UserCursor& user, const std::string& archive, const axo_date::DateTime& now) {
  const auto report = GetCache()->Get<plugin_virusdie::VDReports>();
  // A row for this very archive exists if the user's last scan began in the same second; it is
  // used again instead of adding a second one.
  if (!report->DbFind("users=? AND filename=?", user->Id, archive)) {
    if (report->DbFind("users=? AND reported='off'", user->Id)) {
      report->Reported = true;  // what the new scan finds is told in its place
      report->Post();
    }
    report->New();
    report->User = user->Id;
    report->FileName = archive;
  }
  // Keeps the report out of the user's list, which shows processed ones only.
  report->Processed = false;
  report->Started = now;
  report->Post();
}

/// The scanner's arguments: words that are options, and values.
class Line {
 public:
  // The name goes in without quotes, so it has to be a fixed word of the code. Whatever comes from
  // settings or users belongs in Value.
  Line& Option(const char* name, bool wanted = true) {
    if (wanted) str::inpl::Append(text_, name, " ");
    return *this;
  }
  Line& Value(const std::string& value) {
    str::inpl::Append(text_, Quote(value), " ");
    return *this;
  }
  // Without a value the option is dropped as well; alone it would take the next word of the line
  // for its value.
  Line& Limit(const char* name, const std::string& value) { return value.empty() ? *this : Option(name).Value(value); }
  const std::string& text() const { return text_; }

 private:
  std::string text_;
};

std::string MaxAge(const axo_db::DateTimeField& age) {
  // An empty field gives an empty text, for which Limit leaves "--maxage" out.
  if (age.AsString().empty()) return {};
  const axo_date::DateTime time = age;
  return time.AsDate() + "T" + time.AsTime() + TimeOffset();
}

void AddUsersChoice(Line& line, const plugin_virusdie::VDUserSettings& user) {
  // "-d" is turned round: it is given when AutoDelete is off.
  line.Option("-r", user.AutoCure).Option("-d", !user.AutoDelete);
  line.Limit("--maxsize", user.MaxSize).Limit("--maxage", MaxAge(user.MaxAge));
}

// The counterpart of AddUsersChoice for sessions from administrator level up, with the same
// options filled from the Super fields of the same settings.
void AddAdminsChoice(Line& line, const plugin_virusdie::VDUserSettings& user) {
  line.Option("-r", user.SuperAutoCure).Option("-d", !user.SuperAutoDelete);
  line.Limit("--maxage", MaxAge(user.SuperMaxAge)).Limit("--maxsize", user.SuperMaxSize);
}

void AddServersChoice(Line& line) {
  const std::string version = plugin_virusdie::GetVDVersion(plugin_virusdie::VDVersion::Installed);
  const bool all_files = GetPropValue("scan_all_files", "on") == "on";
  // Given from 2.5.2 on, that version included. If the installed version is unknown, the option is
  // left out.
  line.Option("--more", !version.empty() && str::CompareVersion(version, "2.5.2") >= 0);
  line.Option("--threads").Value(GetPropValue("threads_count", "0"));
  line.Option("--unpack", GetPropValue("scan_archive", "off") == "on");
  // "--nobin" is only given along with "--allfiles". With nothing set, both are there, "--threads"
  // has the value "0" and "--unpack" is missing.
  line.Option("--allfiles", all_files).Option("--nobin", all_files && GetPropValue("no_bin", "on") == "on");
}

}  // namespace

std::string Virusdie::FlushExcludes(const UserCursor& user, const axo_file::safe::Folder& folder,
                                    const axo_file::Attrs& attrs) {
  axo_err::Assert(user && !user->Eof(), "Try to flush excludes on dummy user");
  // Put together before the change of account, so that only the work on the file is done with the
  // user's rights.
  const std::string list = ExcludesList(user);
  tvo_user::ChangeAs(tvo_user::Account(user->Name), [&] {
    // With a second hard link the same content is reachable under another name, which a write here
    // could change too. The scan is refused then.
    if (!folder.Info(ExcludesFile).IsMissed() && folder.GetFile(ExcludesFile).Info().HardLinkCount() > 1)
      throw axo_err::Access("file", "virusdie_userexcludes");
    new axo_job::safe::CreateFile(folder, ExcludesFile, list, attrs);
  });
  // Only the name; PrepareToScan puts the folder before it.
  return ExcludesFile;
}

// The folder is made with the user's rights: whatever he has put in the way is his own trouble.
std::string Virusdie::PrepareToScan(const Session& ses, const UserCursor& user) {
  // Does all that a scan needs before it starts and returns the scanner's arguments as one line.
  // UserRun hands that line to the task, and RunAll stores it in the queue's file.
  const auto settings = GetSettingsByUser(user->Name);
  const axo_file::Attrs attrs(0770, user->Uid, user->Gid);
  const axo_date::DateTime now;
  // One moment serves for the archive's name, the "--dump" path and the report's start, so that
  // the row and the scan's result belong together.
  const std::string stamp = DateToFilename(now), place = axo_file::ConcatPath(user->Home, ScanFolder);
  const axo_file::safe::Folder home = user->GetHome();
  axo_file::safe::Folder folder;
  tvo_user::ChangeAs(tvo_user::Account(user->Name), [&] {
    folder = home.MkFolder(ScanFolder, attrs);
    new axo_job::safe::RemoveFile(folder, stamp + ".tar.gz");
  });
  // The folder must exist by now, as the list of excludes is written into it.
  const std::string excludes = axo_file::ConcatPath(place, FlushExcludes(user, folder, attrs));
  NoteScan(user, axo_file::ConcatPath(place, stamp + ".tar.gz"), now);

  Line line;
  if (ses.auth.level() >= axo_access::Admin)
    AddAdminsChoice(line, *settings);
  else
    AddUsersChoice(line, *settings);
  AddServersChoice(line);
  // "--dump" gets the path without ".tar.gz", while NoteScan has stored it with that ending. The
  // home stands last, as a value without an option.
  line.Option("-x").Value(excludes).Option("--dump").Value(axo_file::ConcatPath(place, stamp)).Value(user->Home);
  return line.text();
}

class Virusdie::UserRun : public Below<tvo_api::Action> {
 public:
  explicit UserRun(const Virusdie* list) : Below("userrun", axo_access::AccessUser, list) {
    set_flow_flags(-1, "virusdie.userrun");
  }

  void Execute(Session& ses) const override {
    const UserCursor user = Subject(ses);
    const std::string name = user->Name;
    // Remove is on here: an administrator's scan takes the place of a waiting one, while a user's
    // own has to wait for it.
    if (ScanActive(name) || InScanQueue(ses, name, true)) {
      AXO_LOG(logger, WARNING, "Try to run new scan for user '%s' while active scan exists. Skip it", name.c_str());
      return;
    }
    const TaskParams task = GetTaskParams(name);
    axo_task::LongTask scan(task.command, task.id, task.queue);
    // The two become $1 and $2 of the scan script, so their order is fixed by VdscanContent.
    scan.SetParams({name, PrepareToScan(ses, user)}).SetEnv("STACK_RLIMIT", "8388608");
    scan.Start(axo_task::AtCommit | axo_task::Reenter);
    ses.Ok();
  }
};

class Virusdie::UserGroupRun : public Below<tvo_api::GroupAction> {
 public:
  explicit UserGroupRun(const Virusdie* list) : Below("group.userrun", axo_access::AccessAdmin, list) {
    set_one_per_proc(tvo_api::GroupModeOnePerProc);
  }

  void ProcessOne(Session& ses, const std::string& elid) const override {
    AXO_DEBUG(logger, "elid=%s", elid.c_str());
    // Each chosen user goes through the single action, with its check for a scan that runs
    // already.
    tvo_api::Submit(ses, "virusdie.userrun", {{"elid", elid}});
  }
};

/// The nightly round: each user gets a file in the queue, and sbin/virusdierun works through it.
class Virusdie::RunAll : public tvo_api::ConstAction {
 public:
  explicit RunAll(const Virusdie* list) : ConstAction("runall", axo_access::AccessAdmin, list) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!plugin_virusdie::VirusdieInstalled()) return;
    // Users without this property drop out in the join, just as those whose value isn't "on".
    const auto names = GetCache()->Column<StringSet>(
        "SELECT u.name FROM users u INNER JOIN userprops upa ON u.id=upa.users AND upa.name=? WHERE upa.value='on'",
        "limit_virusdie_autorun");
    if (!axo_file::Exists(QueueDir)) axo_file::MkDir(QueueDir);
    // Nobody's home keeps the others from being scanned, nor their pages from being saved meanwhile.
    for (const auto& name : names) plugin_virusdie::RunApart([&] { Enqueue(ses, name); });

    // Turns a setting into a number within its bounds: a chunk of 0 becomes 1, and one of 5000
    // becomes 1000.
    const auto number = [](const char* setting, const char* otherwise, int least, int most) {
      return str::Str(std::clamp(static_cast<int>(str::Int(GetPropValue(setting, otherwise))), least, most));
    };
    axo_task::LongTask("sbin/virusdierun", "vdrunall", "virusdietasks")
        .SetParams({number("virusdie_user_chunk", "5", 1, 1000), number("virusdie_scan_priority", "0", -20, 19)})
        .Start(axo_task::AtCommit | axo_task::Reenter);
  }

 private:
  static void Enqueue(const Session& ses, const std::string& name) {
    const std::string file = axo_file::ConcatPath(QueueDir, name);
    // Checked before PrepareToScan, which would otherwise note a new report and rewrite the
    // excludes for a scan that is waiting or running.
    if (axo_file::Exists(file) || ScanActive(name)) return;
    const axo_file::Attrs attrs(0750);
    // The file's name is the user and its content the line of arguments.
    new axo_job::CreateFile(file, PrepareToScan(ses, tvo_db::UserByName(name)), &attrs);
  }
};

void MakeScans(const Virusdie* list) {
  new Virusdie::UserGroupRun(list);
  new Virusdie::UserRun(list);
  new Virusdie::RunAll(list);
}

}  // namespace tvopriv_virusdie
