#include <core/filemanager/avcheck.h>
#include <core/filemanager/place.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_group.h>
#include <tvoapi/autotask/command.h>
#include <tvoapi/autotask/crontab.h>
#include <tvoapi/update.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <unistd.h>

#include <sstream>

namespace filemanager {
namespace {

using tvo_api::Session;

const std::string Scanner = "clamscan", Task = "sbin/avcheck.sh", Queue = "avcheck#";
const std::string Options = " --recursive --infected --no-summary --follow-dir-symlinks=0 --follow-file-symlinks=0";

/// Each has one of his own: he may have terabytes to search, or halt the scanner. Its folder stays when the user has
/// gone, so it doesn't tell his name.
std::string QueueOf(const Session& ses) {
  const std::string id = ses.auth.ext("id");
  return Queue + (id.empty() ? axo_file::Name(ses.auth.name()) : id);
}

/// Queues had their users' names once. One in which a search runs goes at a later start.
void RemoveNamedQueues() {
  tvo_api::Fix fix("avcheck_queues_by_id", true);
  if (!fix) return;
  for (axo_file::Dir dir("var/run", axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasPrefix(Queue) && rmdir(dir.FullName().c_str())) fix.Fail();
}

/// Root's scheduled searches were written without regard to what cron does with backslashes: a file's name could end
/// the command.
void RewriteScheduledSearches() {
  tvo_api::Fix fix("avcheck_jobs_for_cron", true);
  if (!fix) return;
  axo_file::Lock lock;
  lock.DoLock("tmp/cron", true);
  const auto table = tvo_api::task::ReadCrontab();
  std::string text;
  std::istringstream lines(table.text);
  for (std::string line; std::getline(lines, line);) {
    constexpr size_t longest = 990;  // one that is longer would have cron refuse all of them
    const std::string safe = line.find(Options) == std::string::npos ? line : tvo_api::task::ForCron(line);
    text += (safe == line || safe.size() <= longest ? safe : "# " + line) + "\n";
  }
  if (table.status == tvo_api::task::Crontab::NoProgram || text == table.text) return;
  if (table.status || tvo_api::task::WriteCrontab({}, text).status) fix.Fail();
}

/// Its first line is the scanner's exit status, the rest what it said. It goes with the user.
std::string ReportFile(const Session& ses) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  return user->Name.Lookup(ses.auth.name()) ? axo_file::ConcatPath(user->GetAxoUserTmp(), "avreport")
                                            : "var/avreport." + axo_file::Name(ses.auth.name());
}

bool IsSearching(const Session& ses) {
  return axo_task::IsRuning(Task, ses.auth.name(), QueueOf(ses));
}

struct Search {
  std::string user, paths;  // these as words of a shell line
};

/// The chosen entries, or without any the folder.
Search ChosenFiles(const Session& ses) {
  StringVector names;
  axo_session::SplitElid(ses.Param("elid"), names);
  if (names.empty()) names.emplace_back();
  Search search;
  for (const auto& name : names) {
    const Place place = Place::Require(ses, CleanPath(ses.Param("plid"), name));
    if (!search.user.empty() && search.user != place.account().name) throw axo_err::Value("elid", name);
    // It would end the line of a scheduled job.
    if (place.Absolute().find('\n') != std::string::npos) throw axo_err::Value("elid", name);
    search.user = place.account().name;
    search.paths += " " + axo_proc::Escape(place.Absolute());
    const ActAs acting(place.account());
    if (!place.IsTop() && place.OpenParent().Info(place.name()).IsMissed()) throw axo_file::Fail("stat", name);
  }
  return search;
}

struct ActionAvCheck : tvo_api::Action {
  ActionAvCheck() : Action("file.avcheck", axo_access::AccessUser) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return HasFiles(who); }
  bool IsModify(const Session& ses) const override { return ses.IsSubmitted(); }

  void Execute(Session& ses) const override {
    const Search search = ChosenFiles(ses);
    std::string command = axo_file::GetFullPath(Scanner);
    if (!command.empty()) command += Options + search.paths;
    if (!ses.IsSubmitted()) {
      ses.NewNode("command", command);
      ses.NewNode("avname", Scanner);
      return;
    }

    if (command.empty()) throw axo_err::Error("fileaxo", "no_scanner", Scanner);
    if (IsSearching(ses)) throw axo_err::Error("fileaxo", "searching");
    const std::string report = ReportFile(ses);
    new axo_job::RemoveFile(report);
    axo_task::LongTask(Task, ses.auth.name(), QueueOf(ses))
        .SetParams({report, search.user, command})
        .Start(axo_task::AtCommit | axo_task::Reenter);
    ses.Ok();
  }
};

struct ActionDismissReport : tvo_api::Action {
  ActionDismissReport() : Action("file.avreport.dismiss", axo_access::AccessUser) {}

  void Execute(Session& ses) const override {
    if (ses.Param("id").starts_with("fileaxo_avreport")) new axo_job::RemoveFile(ReportFile(ses));
    ses.Ok();
  }
};

}  // namespace

void MakeAvCheck() {
  RemoveNamedQueues();
  RewriteScheduledSearches();
  new ActionAvCheck;
  new ActionDismissReport;
}

void ShowAvReport(Session& ses) {
  const std::string file = ReportFile(ses);
  if (!axo_file::Exists(file)) {
    if (IsSearching(ses)) ses.NewBanner("fileaxo_avsearching", Session::Banner::Info);
    return;
  }
  std::string words = axo_file::Read(file);
  const std::string status = str::GetWord(words, '\n');
  // It also ends with 0 where it had no room for its temporary files, and has searched nothing.
  const bool worked = words.find("LibClamAV Error") == std::string::npos;
  const std::string outcome = status == "1" ? "found" : status == "0" && worked ? "clean" : "failed";
  ses.NewBanner("fileaxo_avreport_" + outcome, Session::Banner::Warning)
      .SetParam("value", str::Replace(str::Trim(words), "\n", "; "));
}

}  // namespace filemanager
