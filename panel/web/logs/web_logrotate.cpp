#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <tvoapi/connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <web/logs/logrotate_conf.h>
#include <web/logs/web_logrotate.h>
#include <web/web_misc.h>
#include <web/web_server.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>

namespace tvopriv_web_logrotate {

axo_log::Module logger("web", "panvera");

namespace {

using axo_file::Attrs;
using axo_file::ConcatPath;
using axo_file::safe::Folder;
using log_rotate::Settings;
using tvo_db::User;

const std::string DefaultFolder = "/etc/logrotate.d/web";
const Attrs RootsFolder(0700, 0, 0);
const std::string Logs = "logs";

// logrotate tries every number up to the count, each night, while all other sites wait.
constexpr long MostArchives = 65530;

const StringMap Periods = {{"every_day", "daily"}, {"every_week", "weekly"}, {"every_month", "monthly"}};

// ---- The owner's folder

/// Empty when he has put something else there. That must not keep his sites from being saved or deleted.
Folder OpenLogs(const User& owner) {
  const Folder home = owner.GetHome();
  try {
    return home.GetFolder(Logs);
  } catch (const axo_file::Fail&) {
    AXO_LOG(logger, WARNING, "'%s' is no folder in this home", ConcatPath(owner.Home, Logs).c_str());
    return {};
  }
}

Folder ObtainLogs(const User& owner) {
  if (const Folder home = owner.GetHome(); home.Info(Logs).IsMissed())
    new axo_job::safe::CreateDir(home, Logs, Attrs(0770, owner.Uid, owner.Gid));
  return OpenLogs(owner);
}

// False where that can't be, as when the home lies on another file system.
bool LinkLog(const Folder& folder, const std::string& name, const Folder& logs) {
  const auto log = folder.GetFile(name);
  if (logs.Info(name).IsSame(log.Info())) return true;
  try {
    new axo_job::safe::HardLink(log, logs, name);
    return true;
  } catch (const axo_file::Fail&) {
    return false;
  }
}

void ShowLog(const std::string& path, const User& owner, const Folder& logs) {
  web::CreateLogFile(path, int(owner.Gid));
  const auto [parent, name] = axo_file::SplitPath(path);
  const Folder folder(parent);
  if (!folder.Info(name).IsFile()) return;
  folder.GetFile(name).Set(web::LogRights(int(owner.Gid)));
  if (logs && !LinkLog(folder, name, logs))
    AXO_LOG(logger, WARNING, "The log '%s' can't be shown in '%s'", path.c_str(), logs.name().c_str());
}

// NAME.1.gz
bool IsArchiveOf(const std::string& entry, const std::string& log) {
  const size_t number = log.size() + 1, end = entry.find_first_not_of("0123456789", number);
  return entry.starts_with(log + ".") && end != std::string::npos && end > number && entry[end] == '.';
}

// ---- Blocks

// logrotate reads a path as a pattern, and that of "*.example.com" would take in other sites' logs.
std::string Pattern(const std::string& path) {
  return str::Replace(path, "*", "[*]");
}

/// What a log's block has to say.
struct Rules {
  std::string rotate, olddir, su, size, prerotate;
  StringVector flags;
};

Rules AskedRules(const Session& ses, const User& owner) {
  const std::string count = ses.Param("rotation_count"), size = ses.Param("rotation_size");
  const std::string period = ses.Param("rotation_period");
  if (!test::Const<test::Numeric>(count) || count.size() > 9 || str::Int(count) > MostArchives)
    throw axo_err::Value("rotation_count", count, "rotation_count", "");
  if (!test::Const<test::Numeric>(size) || (period == "by_size" && str::Int(size) < 1))
    throw axo_err::Value("rotation_size", size, "rotation_size", "");

  Rules rules;
  rules.rotate = count.empty() ? axo_cf::GetParam("LogrotateInfiniteValue") : count;
  rules.olddir = ConcatPath(owner.Home, Logs);
  // Root would follow a link that the owner puts in place of his folder.
  rules.su = owner.Name.AsString() + " " + axo_user::GroupByGid(int(owner.Gid));
  if (period == "by_size") rules.size = size + "M";
  if (Periods.contains(period)) rules.flags.push_back(Periods.at(period));
  // Without the last but one, logrotate passes over a log that has a link in a home, and says nothing.
  rules.flags.insert(rules.flags.end(), {"copytruncate", "compress", "allowhardlink", "missingok"});
  return rules;
}

std::string BlockText(const std::string& log, const Rules& rules) {
  const auto field = [](const char* name, const std::string& value) {
    return value.empty() ? "" : Settings::Directive(name, value);
  };
  std::string text = Pattern(log) + " {\n" + field("rotate", rules.rotate) + field("olddir", rules.olddir) +
                     field("su", rules.su) + field("size", rules.size);
  for (const auto& flag : rules.flags) text += "\t" + flag + "\n";
  return text + field("prerotate", rules.prerotate) + "}\n";
}

/// Brings the current block in line, and leaves what was added by hand.
void FillLogRotateConf(Settings& block, const Rules& rules, bool with_script) {
  block.rotate.Set(rules.rotate);
  block.olddir.Set(rules.olddir);
  block.su.Set(rules.su);
  block.size.Set(rules.size);
  if (with_script) {
    if (const std::string found = block.prerotate.Str(); rules.prerotate.empty() && !found.empty())
      AXO_LOG(logger, WARNING, "Bad prerotate script:'%s' expected:'%s'", found.c_str(), "");
    block.prerotate.Set(rules.prerotate);
  }
  block.Post();
  for (const auto& [period, flag] : Periods)
    if (!std::ranges::count(rules.flags, flag)) block.DelParam(flag);
  for (const auto& flag : rules.flags) block.AddParam(flag);
}

// ---- A site's form

void AddSelect(Session& ses, const std::string& name, const char* kind, const StringVector& choices) {
  ses.NewSelect(name);
  for (const auto& choice : choices) ses.AddChildNode(kind, choice);
}

/// Runs before the web servers' hooks, which learn the paths of the logs from it.
class EventWebEdit : public tvo_api::Event {
 public:
  EventWebEdit() : Event("webdomain.edit", "rotate", After, "#500") {}

  void AfterExecute(Session& ses) const override {
    if (ses.IsSubmitted()) {
      DoSubmit(ses);
    } else if (ses.IsSetValues()) {
      DoSetValues(ses, ses.Param("sv_field"), ses.Param(ses.Param("sv_field")));
    } else if (ses.IsGet()) {
      DoFormTune(ses);
    }
  }

 private:
  static void DoFormTune(Session& ses) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    AddSelect(ses, "rotation_period", "msg", {"every_day", "every_week", "every_month", "by_size"});
    AddSelect(ses, "analyzer", "msg", {"off"});
    const StringVector analyzers = AnalyzerNames();
    if (analyzers.empty()) {
      ses.xml.RemoveNodes(
          "/doc/metadata/form//field[@name='analyzer' or @name='analyzer_period' or @name='analyzer_lang' or "
          "@name='analyzer_secure' or @name='analyzer_passwd' or @name='analyzer_confirm']");
      return;
    }
    for (const auto& name : analyzers) ses.AddChildNode("msg", name);
    for (const std::string field : {"rotation_period", "analyzer"})
      DoSetValues(ses, field, ses.Has(field) ? ses.Param(field) : ses.xml.GetNode("/doc/" + field).Str());
    if (!ses.Has("elid") && !ses.Checked("webreconfigure")) ses.NewNode("analyzer_secure", "on");
  }

  static void DoSetValues(Session& ses, const std::string& field, const std::string& value) {
    if (field == "analyzer") {
      AXO_LOG(logger, TRACE, "%s analyzer = '%s'", __func__, value.c_str());
      const auto analyzer = value == "off" ? std::nullopt : FindAnalyzer(value);
      if (!analyzer) return;
      AddSelect(ses, "analyzer_lang", "msg", analyzer->langs);
      if (const std::string own = ses.conn.lang();
          std::ranges::count(analyzer->langs, own) && !ses.xml.GetNode("/doc/analyzer_lang"))
        ses.NewNode("analyzer_lang", own);
    } else if (field == "rotation_period") {
      // It must run more often than the log is emptied.
      StringVector periods = {"rotate", "every_hour", "every_day", "every_week", "every_month"};
      if (Periods.contains(value)) periods.erase(std::ranges::find(periods, value), periods.end());
      AddSelect(ses, "analyzer_period", "msg", periods);
    }
  }

  static void DoSubmit(Session& ses) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string site = ses.Param("name");
    const auto owner = tvo_db::UserByName(ses.Param("owner"));
    Rules rules = AskedRules(ses, *owner);
    const std::string file = ConfigName(site);
    const bool is_new = !axo_file::Exists(file);
    if (is_new) tvo_api::NoteUnfinished("web_log", site, {{"owner", owner->Name}});
    const auto block = log_rotate::Conf::Get<Settings>(file, true);
    const Folder folder = ObtainLogs(*owner);

    const std::string access_log = web::GetAccessLogPath(site);
    const struct {
      const char *flag, *param;
      std::string path, script;
    } logs[] = {{"log_access", "access_log", access_log, SetUpAnalyzer(ses, site, *owner, access_log)},
                {"log_error", "error_log", web::GetErrorLogPath(site), ""}};
    std::string new_file;  // is written at once: each change of a block waits for the disk
    for (const auto& log : logs) {
      ses.SetIParam(log.param, log.path);
      const bool known = block->Find(Pattern(log.path));
      if (!ses.Checked(log.flag)) {
        if (!known) continue;
        block->Delete();
        RemoveLog(log.path, folder);
        continue;
      }
      rules.prerotate = log.script;
      if (known) {
        FillLogRotateConf(*block, rules, log.path == access_log);
      } else if (is_new) {
        new_file += BlockText(log.path, rules);
      } else {
        block->InsertRaw(BlockText(log.path, rules));
      }
      ShowLog(log.path, *owner, folder);
    }
    if (!new_file.empty()) new axo_job::CreateFile(file, new_file);
  }
};

// ---- A site's end

void RemoveAll(const std::string& site, const std::string& owner_name) {
  const auto owner = tvo_db::UserByName(owner_name);
  // Somebody may have removed his account, and left the home.
  const bool his = owner->HomeExists() && axo_user::Exists(owner->Name);
  const Folder folder = his ? OpenLogs(*owner) : Folder();
  // The next owner of the name must not find them, whatever the file says.
  StringSet logs = {web::GetAccessLogPath(site), web::GetErrorLogPath(site)};
  for (const auto& log : logs) new axo_job::RemoveFile(log + ".previous");
  if (const std::string file = ConfigName(site); axo_file::Exists(file)) {
    const ConfRef config = log_rotate::Conf::Config(file, false);
    const auto block = config.Get<Settings>();
    for (block->First(); !block->Eof(); block->Next()) logs.insert(str::Replace(block->path.Str(), "[*]", "*"));
    config.Drop();
    new axo_job::RemoveFile(file);
  }
  for (const auto& log : logs) RemoveLog(log, folder);
  DeleteAnalyzerScript(ScriptPath(owner_name, site), owner_name);
}

struct EventWebDelete : tvo_api::Event {
  EventWebDelete() : Event("webdomain.delete.one", "rotate", After, "") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (ses.Checked("webreconfigure")) {
      AXO_DEBUG(logger, "skipping event '%s' - web reconfigure in process", name().c_str());
      return;
    }
    RemoveAll(ses.Param("name"), ses.Param("owner"));
  }
};

/// The save that follows gives the new owner a script of his own, and new logs.
struct EventWebChown : tvo_api::Event {
  EventWebChown() : Event("webdomain.chown", "rotate", After, "") {}

  void AfterExecute(Session& ses) const override {
    DeleteAnalyzerScript(ScriptPath(ses.Param("old_owner"), ses.Param("elid")), ses.Param("old_owner"));
  }
};

// A site that has its row is saved again by its own module.
void DropUnfinished(const std::string& site, StringMap facts) {
  const auto cache = tvo_db::GetCache();
  if (!cache->Get<tvopriv_action_webdomain::Domain>()->Name.Lookup(site) &&
      cache->Get<User>()->Name.Lookup(facts["owner"]))
    RemoveAll(site, facts["owner"]);
}

// ---- The hourly look

/// A restore puts files in the place of the links to the live logs, and some owners delete the links. What stands there
/// would never change again.
struct ActionShowLogs : tvo_api::Action {
  ActionShowLogs() : Action("weblogs.show", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    StringMap sites;  // of each owner, between blanks
    for (auto row = tvo_db::GetCache()->Query("SELECT users, name FROM webdomain WHERE dropped_down<>'on'");
         !row->Eof(); row->Next())
      str::inpl::Append(sites[row->AsString(0)], row->AsString(1), " ");
    for (const auto& [id, names] : sites) {
      try {
        Show(*tvo_db::GetCache()->Get<User>(id), str::Split<StringVector>(names, " "));
      } catch (const axo_err::Error& error) {
        AXO_LOG(logger, WARNING, "The logs of user %s aren't looked after: %s", id.c_str(), error.what());
      }
    }
    ses.Ok();
  }

 private:
  static void Show(const User& owner, const StringVector& sites) {
    const Folder logs = owner.HomeExists() ? OpenLogs(owner) : Folder();
    for (const auto& site : sites)
      for (const auto& path : {web::GetAccessLogPath(site), web::GetErrorLogPath(site)}) {
        const auto [parent, name] = axo_file::SplitPath(path);
        const Folder folder(parent);
        if (!folder.Info(name).IsFile()) continue;
        // In the place of one that an administrator has deleted, as on a full disk, the server makes one that all
        // customers can read, and that its owner can't empty.
        folder.GetFile(name).Set(web::LogRights(int(owner.Gid)));
        if (logs) LinkLog(folder, name, logs);
      }
  }
};

// ---- The module

void FixHttpdLogsRights() {
  const tvo_api::Fix fix("fix_28292_httpd_logs_rights", true);
  const std::string folder = ConcatPath(axo_cf::GetPath("DefaultHomeDir"), "httpd-logs");
  if (fix && axo_file::Exists(folder)) Attrs(0711, 0, 0).Set(folder);
}

// For logrotate -1 means all, and costs no time.
bool IsCount(std::string& value) {
  return value == "-1" || test::Numeric(value);
}

TVO_MODULE(web_log, "webdomain periodic") {
  FixHttpdLogsRights();
  axo_cf::SetPathDefault("logrotate.d", DefaultFolder);
  axo_file::MkDir(DefaultFolder, &RootsFolder);
  axo_cf::SetPathDefault("analyzer.d", "/etc/webanalyzer.d");
  axo_cf::AddParam("LogrotateInfiniteValue", IsCount, str::Str(MostArchives));
  new EventWebEdit;
  new EventWebDelete;
  new EventWebChown;
  new ActionShowLogs;
  axo_cf::AddParam("WebLogsPeriod", "60");
  periodic::RegisterAction("weblogs.show", "", "WebLogsPeriod");
  MakeAnalyzerFunctions();
  tvo_api::OnUnfinished("web_log", DropUnfinished);
  web::GarbageCollect(axo_cf::GetPath("logrotate.d"));
}

}  // namespace

std::string ConfigName(const std::string& site) {
  const std::string folder = axo_cf::GetPath("logrotate.d"), path = ConcatPath(folder, site);
  axo_file::MkDir(folder, &RootsFolder);
  AXO_LOG(logger, TRACE, "%s result = '%s'", __func__, path.c_str());
  return path;
}

void RemoveLog(const std::string& path, const Folder& logs) {
  web::LockConfig();  // a reload would make the log again, for all to read
  new axo_job::RemoveFile(path);
  if (!logs) return;
  const std::string name = axo_file::Name(path);
  StringVector entries = {name};
  // He may have put millions of files there, and nobody can save a site meanwhile.
  constexpr size_t most = 10000;
  for (auto dir = logs.GetDir(); entries.size() < most && dir.Read();)
    if (IsArchiveOf(dir.name(), name)) entries.push_back(dir.name());
  for (const auto& entry : entries) new axo_job::safe::RemoveFile(logs, entry);
}

}  // namespace tvopriv_web_logrotate
