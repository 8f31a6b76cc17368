// FTP accounts, jobs, and the names of database users.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <scheduler/scheduler.h>
#include <tvoapi/stdconfig.h>

#include <map>

#include "remote5.h"

namespace tvopriv_action_userimport {

using axo_scheduler::WithoutSilence;  // as a job's form has it
using str::url::Encode;

// ---- FTP

void ImportCommonTools::PlanFtp(Session& ses, const axo_xml::XPath& accounts,
                                const std::function<StringMap(const axo_xml::XmlNode&)>& params_of) {
  const StringMap& here = GetLocalList("ftp.user", "name", "owner");
  GetStatPtr("stat_70ftp");
  for (const auto& account : accounts) {
    const std::string name = account.Text("name");
    const auto known = here.find(name);
    if (!MayMake(ses, {"FTP user",
                       name,
                       known == here.end() ? "" : known->second,
                       "stat_70ftp",
                       "ftpuser_alien",
                       "ftpuser_delete",
                       nullptr,
                       {}}))
      continue;
    StringMap params = params_of(account);
    if (known != here.end()) params["elid"] = name;
    params["sok"] = "ok";
    params["owner"] = user_;
    Call(ses, "stat_70ftp", "ftp.user.edit", params, "ftpuser_create", name);
    Rest(ses, account, "ftp.user", {{"elid", name}});
  }
}

void ImportAxo4Tools::PrepareFtp(Session& ses, axo_xml::XPath& accounts) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (accounts.empty()) return;
  PlanFtp(ses, accounts, [](const axo_xml::XmlNode& account) -> StringMap {
    const std::string name = account.Text("name"), hash = account.Text("hash"), dir = account.Text("dir");
    if (hash.empty())
      AXO_LOG(logger, WARNING, "no password imported for ftp user '%s', creating new one", name.c_str());
    const std::string passwd = hash.empty() ? userimport::NewPassword() : hash;
    return {{"name", name},
            {"passwd", passwd},
            {"confirm", passwd},
            {"hash", str::OnOff(!hash.empty())},
            {"home", dir.empty() ? "/" : dir},
            {"comment", account.Text("note")}};
  });
}

void ImportAxo5Remote::PrepareFtp5(Session& ses, axo_xml::XPath& accounts) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  PlanFtp(ses, accounts, [](const axo_xml::XmlNode& account) {
    StringMap params;
    userimport::FillParamsMap(account, params, "id,users,elid,passwd,confirm,active,enabled", false);
    const std::string password = params["password"];
    if (password.empty()) {
      params["passwd"] = userimport::NewPassword();
      params["hash"] = "off";
    } else {
      params["passwd"] = password;
      params["disablepasswordcheck"] = "yes";
    }
    params["confirm"] = params["passwd"];
    return params;
  });
}

// ---- Jobs

void ImportAxo4Tools::PrepareCron(Session& ses, axo_xml::XPath& jobs) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (jobs.empty()) return;
  static const StringMap periods = {{"hourly", "every_hour"},   {"daily", "every_day"},   {"weekly", "every_week"},
                                    {"monthly", "every_month"}, {"yearly", "every_year"}, {"reboot", "key_reboot"}};
  const std::string old_panel = "/usr/local/panvera/";
  StringSet here;
  for (const auto& [key, command] : GetLocalList("scheduler&su=" + Encode(user_), "key", "command"))
    here.insert(WithoutSilence(command));
  const auto stat = GetStatPtr("stat_80cron");
  for (const auto& job : jobs) {
    const std::string given = str::Replace(job.Text("name"), "\\%", "%");  // as the list here has it
    const std::string command = WithoutSilence(given), period = job.Text("period");
    if (command.empty() || (command.size() > old_panel.size() && command.starts_with(old_panel))) {
      AXO_LOG(logger, NOTE, "skip invalid imported cron task '%s'", command.c_str());
      ++stat->skipped;
      continue;
    }
    if (here.contains(command)) {
      AXO_LOG(logger, WARNING, "skip existing cron task '%s'", command.c_str());
      ++stat->skipped;
      continue;
    }
    const bool is_silent = job.FindNode("hideout") || command != given;
    StringMap params = {{"sok", "ok"}, {"command", command}, {"hideout", str::OnOff(is_silent)}};
    if (period == "custom") {
      params["schedule_type"] = "type_expert";
      const std::pair<const char*, const char*> fields[] = {{"input_min", "min"},
                                                            {"input_hour", "hour"},
                                                            {"input_dmonth", "mday"},
                                                            {"input_month", "month"},
                                                            {"input_dweek", "wday"}};
      for (const auto& [field, source] : fields) params[field] = job.Text(source);
    } else if (const auto known = periods.find(period); known != periods.end()) {
      params["schedule_type"] = "type_basic";
      params["run_every"] = known->second;
    } else {
      PushError(axo_err::Error("userimport", "cron_period", command));
      continue;
    }
    Call(ses, "stat_80cron", "scheduler.edit", params, "cron_create", command);
  }
}

void ImportAxo5Remote::PrepareCron5(Session& ses) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const char missed[] = "rmissed_cron";
  const auto stat = GetStatPtr("stat_80cron");
  const auto table = TryRemoteQuery(user_auth_id_, "func=scheduler.prop", missed).GetNode("/doc[*]");
  if (table && !keeps_settings_) {
    StringMap params;
    userimport::FillParamsMap(table, params, "metadata,messages", false);
    params["sok"] = "ok";
    Call(ses, nullptr, "scheduler.prop", params, "cronprop", user_);
  }

  const auto jobs = List("scheduler", missed);
  const auto rows = Completed(jobs, "scheduler.edit", "key");
  if (rows.empty()) return;
  const std::string home = GetUserHomeDir(user_);
  for (const auto& job : rows) MovePath(job.FindNode("command"), old_home_, home);
  const StringMap& here = GetLocalList("scheduler&su=" + Encode(user_), "key", "command");
  StringSet commands, theirs;
  std::multimap<std::string, std::string> changed;  // jobs whose time he may have changed here, by their commands
  for (const auto& job : rows) theirs.insert(userimport::KeyOf(job, "key"));
  for (const auto& [key, command] : here) {
    commands.insert(WithoutSilence(command));
    if (!theirs.contains(key)) changed.emplace(WithoutSilence(command), key);
  }
  // Sites make these themselves.
  const std::string own = axo_cf::GetPath("analyzer.d") + "/";
  for (const auto& job : rows) {
    if (own.size() > 1 && job.Text("command").starts_with(own)) continue;
    const std::string command = WithoutSilence(job.Text("command"));
    std::string known = userimport::KeyOf(job, "key");
    if (!replace_ && (here.contains(known) || commands.contains(command))) {
      ++stat->skipped;
      continue;
    }
    if (!here.contains(known)) {
      const auto same = changed.extract(command);
      known = same ? same.mapped() : "";
    }
    StringMap params;
    userimport::FillParamsMap(job, params, "removed_experience_tags,userexperience,elid", false);
    params["sok"] = "ok";
    if (!known.empty()) {
      // That one is changed: else it would run twice. It may rest here until his domains come.
      params["elid"] = known;
      if (params["active"] == "on") params.erase("active");
    }
    Call(ses, "stat_80cron", "scheduler.edit", params, "cron_create", str::url::Decode(params["key"]));
  }
}

// ---- Databases

void ImportCommonTools::TellLongNames(const std::string& database, const axo_xml::Xml& users, long room) {
  AXO_DEBUG(logger, "Max length dbuser = %i", static_cast<int>(room));
  if (room <= 0) return;
  StringSet too_long;
  for (const auto& user : users.GetNodes("/doc/elem/name"))
    if (user.Str().size() > static_cast<size_t>(room)) too_long.insert(user.Str());
  if (too_long.empty()) return;
  axo_err::Error error("userimport", "db_username_overmaxlen", database);
  PushError(error.add_param("users", str::Join(too_long, ", ")).add_param("maxlen", room));
}

void ImportAxo5Remote::PrepareDB5(Session& ses) {
  if (!ses.Checked("import_databases")) return;
  std::map<std::string, unsigned long> longest;
  GetUNameLenMap(ses, longest, import_type());
  const bool prefix = axo_cf::FindOption("DatabasePrefix");
  const auto databases = List("db", "rmissed_db");
  for (const auto& database : databases.GetNodes("/doc/elem")) {
    const std::string server = database.Text("server"), name = database.Text("name");
    // Only who was here before he first came can have another one of that name.
    if (!replace_ && same_users_.contains(user_)) {
      const StringMap& here = GetLocalList("db", "name", "owner");
      if (const auto same = here.find(name); same != here.end() && same->second == user_)
        PushError(axo_err::Error("userimport", "db_here", name));
    }
    const auto users =
        TryRemoteQuery(user_auth_id_, "func=db.users&elid=" + Encode(name + "->" + server), "rmissed_db");
    const auto known = longest.find(server);
    if (known == longest.end()) continue;
    const long room = static_cast<long>(known->second) - (prefix ? static_cast<long>(user_.size()) + 1 : 0);
    TellLongNames(name, users, room);
  }
}

}  // namespace tvopriv_action_userimport
