/*
 * Sets up, renews and removes the script that runs a site's analyzer, together with its config and
 * its scheduled job. SetUpAnalyzer checks the request, fills the templates through MakeScript,
 * drops what another analyzer left, and lets Schedule fit the owner's job to the chosen period. It
 * returns the script's path, or an empty string when there is none to run. A script carries its
 * own records: the HASH line tells whether it has to be written again, and the DEPEND line names
 * the files that go when it goes.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <web/logs/web_logrotate.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>

// A site's analyzer is run by a script of its own: from logrotate, or as one of the owner's scheduled jobs.
namespace tvopriv_web_logrotate {
namespace {

using axo_file::Attrs;
using axo_file::ConcatPath;

const std::string HashKey = "\n# HASH ", DependKey = "\n# DEPEND ";

// ---- Templates

// Root runs the script, and removes what a line of it names.
bool IsPlainText(const std::string& value) {
  // A line break is among the refused characters, so a value can't begin a DEPEND line of its own.
  // The bytes are compared unsigned, which lets UTF-8 letters through.
  return value.find_first_of("\"'\\$`|") == std::string::npos &&
         std::ranges::none_of(value, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

// The caller's values win over parameters of the same name, because try_emplace keeps what is
// there: a "home" in the request doesn't displace the owner's. The passwords are left out, so
// their placeholders stay in the text.
std::string Render(const Session& ses, StringMap values, const std::string& text) {
  StringVector names;
  ses.GetParams(names);
  // A parameter "DOCROOT" must not stand in for the checked "docroot".
  for (const auto& name : names)
    if (name == str::Lower(name) && name != "analyzer_passwd" && name != "analyzer_confirm")
      values.try_emplace(name, ses.Param(name));

  StringMap places;
  for (const auto& [name, value] : values) {
    const std::string place = "__" + str::Upper(name) + "__";
    // A value is checked when the template uses it; an odd character in some other field doesn't
    // fail the request.
    if (text.find(place) == std::string::npos) continue;
    AXO_DEBUG(logger, "Env '%s'", place.c_str());
    if (!IsPlainText(value)) throw axo_err::Value(name, value, "analyzer_text", "");
    places[place] = value;
  }
  return str::Replace(text, places);
}

StringSet Dependents(const std::string& script) {
  StringSet paths;
  for (std::string words = GetInfo(axo_file::ReadE(script), DependKey); !words.empty();)
    if (const std::string path = str::GetWord(words); !path.empty()) paths.insert(path);
  return paths;
}

// ---- Scheduled jobs

// The scheduler's form puts a redirection behind the command when the owner saves the job.
StringVector JobsOf(const std::string& script, const std::string& owner) {
  // The space closes the path: a job for "/bob/a.example" is found with or without a redirection,
  // one for "/bob/a.example2" isn't.
  const std::string command = axo_xml::EscapePropValue(script + " ");
  const auto jobs = tvo_api::InternalCall("scheduler", StringMap{{"su", owner}, {"all_rights", "on"}});
  StringVector keys;
  for (const auto& key : jobs.GetNodes("/doc/elem[starts-with(concat(command, ' '), " + command + ")]/key"))
    keys.push_back(key.Str());
  return keys;
}

void Unschedule(const std::string& script, const std::string& owner) {
  if (!axo_user::Exists(owner)) return;  // his jobs went with his account
  const StringVector keys = JobsOf(script, owner);
  if (keys.empty()) return;
  tvo_api::Submit("scheduler.delete", {{"su", owner}, {"all_rights", "on"}, {"elid", str::Join(keys, ", ")}});
}

void Schedule(const Session& ses, const std::string& script, const std::string& site, const std::string& owner) {
  const std::string period = ses.Param("analyzer_period");
  if (period == "rotate") return Unschedule(script, owner);

  // Each site has a time of its own, and none begins at midnight together with logrotate.
  const size_t slot = std::hash<std::string>()(site);
  StringMap job = {{"su", owner},
                   {"description", "Panvera log rotate " + site},
                   {"command", script},
                   {"run_every", period},
                   {"time_min", std::to_string(slot % 60)},
                   {"time_hour", std::to_string(slot / 60 % 5 + 1)}};
  // With a key the scheduler changes that job instead of adding a second one.
  if (const StringVector keys = JobsOf(script, owner); !keys.empty()) job["elid"] = keys.front();
  // A plain user acts with his own rights, which is where the refusal caught below can come from.
  if (ses.auth.level() != axo_access::User) job["all_rights"] = "on";
  try {
    tvo_api::Submit("scheduler.edit", job);
  } catch (const axo_err::Access&) {
    // An owner who has lost the right to have jobs keeps the one that is there. Out of a backup his jobs come by
    // themselves, and his site must not be missing for them.
    if (period != ses.OldValue("analyzer_period") && !ses.Checked("backup2")) throw;
  }
}

// ---- The form

void CheckAnalyzerValues(Session& ses, const Description& analyzer) {
  static const StringSet periods = {"rotate", "every_hour", "every_day", "every_week", "every_month"};
  const std::string period = ses.Param("analyzer_period"), lang = ses.Param("analyzer_lang");
  if (!periods.contains(period)) throw axo_err::Value("analyzer_period", period);
  if (lang.empty() || std::ranges::count(analyzer.langs, lang)) return;
  // Which languages there are differs by server and by release. No site that stands or moves in fails for that.
  if (lang != ses.OldValue("analyzer_lang") && !ses.Checked("skip_wwwskel"))
    throw axo_err::Value("analyzer_lang", lang);
  // A language gets here when it was kept from before or moved in, and the analyzer lacks it. It
  // is emptied before Render reads the request, so the script is made without it.
  ses.SetParam("analyzer_lang", "");
}

void ReportMissed(Session& ses, const std::string& site, const std::string& analyzer) {
  ses.SetParam("analyzer_secure", "off");
  ses.SetIParam(AnalyzerMissed, "on");
  tvo_api::RegisterProblem("webdomain_edit", "web_analyzer", tvo_api::ProblemError, 60)
      .add_message("object", "missed_analyzer")
      .add_param("domain", site)
      .add_param("analyzer", analyzer)
      .Post();
}

// A caged user sees only his home.
std::string LogForOwner(const tvo_db::User& owner, const std::string& log) {
  const bool caged = tvo_limit::GetLimit(tvo_db::UserByName(owner.Name), "cl_cagefs") == "on";
  // In his cage /var/www/httpd-logs/a.log is logs/a.log under his home.
  return caged ? ConcatPath(owner.Home, "logs", axo_file::Name(log)) : log;
}

}  // namespace

// The value runs to the end of its line: "# HASH 12" gives "12". It is empty without the key, and
// also when no line break follows the value. A missing key makes begin meaningless, but then it
// isn't used.
std::string GetInfo(const std::string& text, const std::string& key) {
  const size_t found = text.find(key), begin = found + key.size();
  const size_t end = found == std::string::npos ? found : text.find('\n', begin);
  const std::string value = end == std::string::npos ? "" : text.substr(begin, end - begin);
  AXO_DEBUG(logger, "Analyzer info %s = '%s'", str::Trim(key).c_str(), value.c_str());
  return value;
}

void CreateFolder(const std::string& path, const Attrs& attrs) {
  if (axo_file::Exists(path)) return attrs.Set(path);
  new axo_job::CreateDir(path, &attrs);
}

void RemoveEmptyFolder(const std::string& path) {
  const axo_file::Info info(path, axo_file::IgnoreMissed);
  if (info.IsMissed() || !info.IsDir()) return;
  // Names with a leading dot don't count, neither "." and ".." nor hidden files.
  for (axo_file::Dir dir(path); dir.Read();)
    if (!dir.HasPrefix(".")) return;
  new axo_job::RemoveFile(path);
}

// Returns whether it wrote. The hash is what the template puts on its HASH line, so a change that
// leaves this line alone doesn't reach a script that exists. A text without such a line is written
// each time.
bool MakeScript(const Session& ses, const StringMap& values, const std::string& source, const std::string& target,
                const Attrs& attrs) {
  const std::string text = Render(ses, values, axo_file::Read(source)), hash = GetInfo(text, HashKey);
  if (!hash.empty() && GetInfo(axo_file::ReadE(target), HashKey) == hash) {
    AXO_DEBUG(logger, "Same hash '%s' leave script '%s' untouched", hash.c_str(), target.c_str());
    return false;
  }
  AXO_DEBUG(logger, "New file '%s' with hash '%s'", target.c_str(), hash.c_str());
  new axo_job::CreateFile(target, text, &attrs);
  return true;
}

std::string ScriptPath(const std::string& owner, const std::string& site) {
  return ConcatPath(axo_cf::GetPath("analyzer.d"), owner, site);
}

void DeleteAnalyzerScript(const std::string& script, const std::string& owner) {
  if (!axo_file::Exists(script)) return;
  // The list stands in the script, so it is read before the script is removed. The folder comes
  // last, when the script no longer fills it.
  for (const auto& path : Dependents(script)) new axo_job::RemoveFile(path);
  Unschedule(script, owner);
  new axo_job::RemoveFile(script);
  RemoveEmptyFolder(axo_file::SplitPath(script).first);
}

std::string SetUpAnalyzer(Session& ses, const std::string& site, const tvo_db::User& owner, const std::string& log) {
  const std::string name = ses.Param("analyzer"), script = ScriptPath(owner.Name, site);
  if (name.empty() || name == "off") {
    DeleteAnalyzerScript(script, owner.Name);
    return {};
  }
  const auto analyzer = FindAnalyzer(name);
  if (!analyzer) {
    ReportMissed(ses, site, name);
    return {};
  }
  // Comes before the first folder is made, so that a refused value leaves nothing behind.
  CheckAnalyzerValues(ses, *analyzer);

  // Root owns what is made here. The site's owner gets in through his group: he may read and run
  // the script, but not write it.
  const axo_file::GidType group = owner.Gid;
  const std::string config = str::Replace(analyzer->conf_path, "__NAME__", site);
  const std::string config_folder = axo_file::SplitPath(config).first;
  CreateFolder(axo_cf::GetPath("analyzer.d"), Attrs(0751, 0, 0));
  CreateFolder(axo_file::SplitPath(script).first, Attrs(0750, 0, group));
  CreateFolder(config_folder, Attrs(0751, 0, 0));

  // They aren't put into the request: the web servers read `home` there.
  const StringMap values = {{"config", config},
                            {"configdir", config_folder},
                            {"bin", analyzer->bin_path},
                            {"home", owner.Home},
                            {"logfile", LogForOwner(owner, log)},
                            {"owner", owner.Name},
                            {"docroot", tvopriv_action_webdomain::GetDomain(ses, site)->DocRoot}};
  const std::string source = "etc/templates/" + name;
  const StringSet before = Dependents(script);
  AXO_DEBUG(logger, "Create prerotate script '%s'", script.c_str());
  // The config depends on the script: while the script's hash stays the same, a changed config
  // template isn't looked at either.
  if (MakeScript(ses, values, source, script, Attrs(0750, 0, group))) {
    // Dependents reads the script again here, so the new text must already be in place. After a
    // change from awstats to webalizer, files that the new script doesn't name are removed.
    for (const auto& path : before)  // another analyzer's
      if (!Dependents(script).contains(path)) new axo_job::RemoveFile(path);
    AXO_DEBUG(logger, "Create analyzer config '%s'", config.c_str());
    if (axo_file::Exists(source + ".conf")) MakeScript(ses, values, source + ".conf", config, Attrs(0640, 0, group));
  }
  // Called even when the script stayed as it was, since the period alone may have changed.
  Schedule(ses, script, site, owner.Name);
  return script;
}

}  // namespace tvopriv_web_logrotate
