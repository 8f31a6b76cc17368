// The wizard's last step. A package's script may run for minutes, and nobody could change anything in the panel while
// the request held its database. So the application's databases are committed first, and deleted again after a failure.
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <sys/file.h>
#include <tvoapi/problems.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/dbms.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <web/aps/step.h>
#include <web/webdomain/action_webdomain.h>

#include <ranges>

namespace tvopriv_action_aps {
namespace {

using axo_xml::EscapePropValue;
using tvo_api::InternalCall;
using tvo_api::Submit;

const char Unfinished[] = "aps_install";

/// What one installation has made: a database with what belongs to it, or else one more user of a database.
struct Made {
  std::string key;
  std::string user;
};

void Remove(const Session& ses, const std::string& owner, const Made& made) {
  if (made.user.empty()) {
    Submit(ses, "db.delete", {{"su", owner}, {"elid", made.key}});
  } else {
    Submit(ses, "db.users.delete", {{"su", owner}, {"plid", made.key}, {"elid", made.user}});
  }
}

bool IsOnThisMachine(const std::string& server) {
  const auto host = InternalCall("db.server").GetNode("/doc/elem[name=" + EscapePropValue(server) + "]/host");
  return str::CGetWord(host.Str(), ':') == "localhost";
}

/// Leaves in the request what the script is to be told.
void MakeDatabase(Session& ses, const UserCursor& owner, const DatabaseChoice& database, std::vector<Made>& made) {
  const std::string server = ChosenServer(ses, database.type);
  AXO_DEBUG(logger, "name = %s, user = %s, server = %s", database.name.c_str(), database.user.c_str(), server.c_str());
  StringMap params = {{"su", owner->Name}};
  // An account that exists isn't opened to other hosts unless the site could not reach it otherwise.
  if (database.is_new_user || !IsOnThisMachine(server)) params["remote_access"] = "on";
  if (database.is_new_user) {
    if (database.user.empty()) throw axo_err::Value(database.prefix + "newusername", "");
    params.insert({{"username", database.user}, {"password", database.password}});
    for (const auto& param : {database.prefix + "newusername", std::string("newuser")})
      ses.SetParam(param, dbms::NameInAllowedCase(database.user));
  } else if (const std::string stored = StoredPassword(ses, owner->Name, server, database.user); !stored.empty()) {
    ses.SetParam(database.prefix + "dbuser_passwd", stored);
  }

  // Calls inside the panel don't look at limits.
  if (database.is_new) {
    params.insert({{"server", server}, {"name", database.name}});
    if (!database.is_new_user) params["user"] = database.user;
    const std::string key = Submit(ses, "db.edit", params).GetNode("/doc/id").Str();
    for (const auto& param : {database.prefix + "newname", std::string("newdb")})
      ses.SetParam(param, str::CGetWord(key, "->"));  // as the server spells it
    made.push_back({key});
    tvo_limit::CheckLimit(owner, "db");
  } else if (database.is_new_user) {
    params["plid"] = database.name + "->" + server;
    Submit(ses, "db.users.edit", params);
    ses.SetParam("db_for_user", database.name);
    made.push_back({params["plid"], ses.Param("newuser")});
  }
  if (database.is_new_user) tvo_limit::CheckLimit(owner, "db_users");
}

/// Where the application goes: the site's id and a folder.
std::pair<std::string, std::string> FindTarget(const Session& ses, const UserCursor& owner) {
  const std::string name = ses.Param("webdomain"), path = ses.Param("path");
  if (name.empty()) throw axo_err::Value("webdomain", name);
  const auto site =
      tvo_db::GetCache()->Query("SELECT id, docroot FROM webdomain WHERE name=? AND users=?", name, owner->Id);
  if (site->Eof()) throw axo_err::Access("webdomain", name);
  const std::string folder = axo_file::ConcatPath(site->AsString(1), path);
  AXO_DEBUG(logger, "check usr_home %s and aps_path %s", owner->Home.AsString().c_str(), folder.c_str());
  if (folder.size() > MaxText) throw axo_err::Value("path", path);
  if (("/" + path + "/").find("/../") != std::string::npos || !axo_file::IsChild(owner->Home, folder))
    throw axo_err::Access("path", path);
  return {site->AsString(0), folder};
}

struct ActionAPSInstallExecute : Step {
  ActionAPSInstallExecute() : Step("aps.install.execute", "aps.install.settings") {}

  void WizGet(Session& ses) const override {
    Trace();
    SetWizardTitle(ses);
    if (const auto info = ses.xml.GetNode("/doc/messages/msg[@name='info']")) {
      const std::string folder = axo_file::ConcatPath(SiteForm(ses).Text("docroot"), ses.Param("path"));
      info.SetContent(str::Replace(info.Str(), "__value__", folder));
    }
  }

  void EndOfStep(Session& ses) const override {
    Trace();
    if (ses.Checked("requirements_failed")) throw axo_err::Error("requirements_failed").add_param("value", "");
  }

  void WizDone(Session& ses) const override {
    Trace();
    const auto version = GetVersionForWiz(ses);
    const auto owner = GetOwner(ses);
    tvo_limit::CheckLimit(owner, "quota");
    // One that failed would take away the files of another that was installed meanwhile. His home he can lock himself.
    const axo_file::safe::Folder locked(owner->GetAxoUserTmp());
    if (flock(locked.fd(), LOCK_EX | LOCK_NB) != 0) throw axo_err::Error("aps_install", "busy");
    const auto [site_id, folder] = FindTarget(ses, owner);
    const auto package = GetInstanceForWiz(ses);
    const std::string version_id = version->Id, source = GetPath(version), owner_name = owner->Name;

    std::vector<Made> made;
    StringList services;
    package->Services(services);
    for (const auto& service : services)
      if (const DatabaseChoice database(ses, service); !database.type.empty()) MakeDatabase(ses, owner, database, made);
    CommitSoFar(ses);

    try {
      const StringMap facts = {{"owner", owner_name}, {"name", version->Name}, {"folder", folder}};
      tvo_api::NoteUnfinished(Unfinished, site_id, facts);
      if (package->Install(ses, source)) {
        // Throws if the site has been deleted or handed over meanwhile.
        tvo_db::GetCache()->Get<APSAssign>()->Add(version_id, FindTarget(ses, GetOwner(ses)).first, folder);
        CommitSoFar(ses);  // the script has filled the databases: the files belong to them now
        return GoTo(ses, "aps.user_catalog", ses.Param("webdomain"), "", "");
      }
    } catch (...) {
      TakeBack(ses, owner_name, made);
      throw;
    }
    TakeBack(ses, owner_name, made);
    ses.Ok(Session::OkForm, AfterFailure);
  }

 private:
  static void TakeBack(const Session& ses, const std::string& owner, const std::vector<Made>& made) {
    axo_job::Rollback();
    for (const auto& one : made | std::views::reverse) {
      try {
        Remove(ses, owner, one);
        CommitSoFar(ses);
      } catch (const axo_err::Error& error) {
        axo_job::Rollback();
        AXO_LOG(logger, ERROR, "A failed installation leaves '%s' behind: %s", one.key.c_str(), error.what());
      }
    }
  }
};

}  // namespace

void CommitSoFar(const Session& ses) {
  tvo_api::InternalCall(ses, "dnsparam.ways", "");  // as at a request's end
  axo_db::CommitDatabases();
  axo_job::Commit();
}

void CleenUpDBData(const Session& ses, const std::string& type, const std::string& owner, const std::string& db,
                   const std::string& user) {
  AXO_DEBUG(logger, "cleen up type %s, owner %s, db %s, user %s", type.c_str(), owner.c_str(), db.c_str(),
            user.c_str());
  const std::string key = InternalCall(ses, "db", {{"su", owner}, {"out", "xml"}})
                              .GetNode("/doc/elem[name=" + EscapePropValue(db) + "]/pair")
                              .Str();
  if (key.empty()) return;
  if (type == "db") return Remove(ses, owner, {key});
  const auto users = InternalCall(ses, "db.users", {{"su", owner}, {"elid", key}, {"out", "xml"}});
  if (!user.empty() && users.GetNode("/doc/elem[name=" + EscapePropValue(user) + "]")) Remove(ses, owner, {key, user});
}

void CheckAndCleen(const Session& ses, const std::string& owner) {
  const std::string db = ses.Param("newdb"), user = ses.Param("newuser");
  if (!user.empty()) CleenUpDBData(ses, "user", owner, db.empty() ? ses.Param("db_for_user") : db, user);
  if (!db.empty()) CleenUpDBData(ses, "db", owner, db, "");
}

void AddExecuteStep() {
  new ActionAPSInstallExecute;
  // The note alone brings back the files that were set aside. The new databases are whole, and in their owner's list.
  // New files stay, for they could be visitors'.
  tvo_api::OnUnfinished(Unfinished, [](const std::string& site, StringMap facts) {
    const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!owner->Name.Lookup(facts["owner"]) || !owner->HomeExists()) return;
    if (const auto home = owner->GetHome(); home.Info(WorkDir).IsDir())
      DropTemporary(home.GetFolder(WorkDir), WorkPrefix);
    const auto done = tvo_db::GetCache()->Query("SELECT id FROM aps_assign WHERE webdomain = ? AND path = ?", site,
                                                facts["folder"]);
    if (!done->Eof()) return;
    tvo_api::RegisterProblem("aps_broken_off", facts["folder"], tvo_api::ProblemError, 60)
        .add_param("name", facts["name"])
        .add_param("folder", facts["folder"])
        .add_owner(owner->Name)
        .Post();
  });
}

}  // namespace tvopriv_action_aps
