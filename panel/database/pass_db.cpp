#include <libaxo/axostr.h>
#include <tvoapi/dbdata.h>
#include <tvoapi/error.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "accounts.h"
#include "holds.h"
#include "parts.h"
#include "repair.h"
#include "restore.h"

namespace tvopriv_action_database {
namespace {

using tvo_api::Session;

/// The databases of the server that a key names, and their users.
struct Survey {
  explicit Survey(std::string key)
      : name(str::GetWord(key, "->")), server(ServerByName(key)), server_id(server->Id.AsString()) {
    RefuseHidden(name, server_id);
    driver = Connect(server);
    StringSet unassigned;
    GetUnassignedDbList(driver, server, unassigned);
    for (const auto& database : unassigned) owners[database] = "owner*none";
    const auto rows = tvo_db::GetCache()->Query(
        "SELECT dba.name, u.name FROM db_assign dba INNER JOIN users u ON u.id=dba.users WHERE db_server=" + server_id);
    for (; !rows->Eof(); rows->Next()) owners[rows->AsString(0)] = rows->AsString(1);
    driver->GetAllDatabaseUsers(users);
    for (const auto& [database, unused] : owners)
      for (const auto& user : users[database]) databases[user].insert(database);
  }

  /// Throws Missed("db") when there is no such database.
  const std::string& OwnerOf(const std::string& database) const {
    const auto owner = owners.find(database);
    if (owner == owners.end()) throw axo_err::Missed("db", database);
    return owner->second;
  }

  /// Adds the databases of the same owner that share a user with one of these, be it through others. Returns the users
  /// of all. Anybody's account may have got rights in SQL, so those of another owner stay out.
  StringSet Link(StringSet& linked) {
    StringSet reached;
    for (StringVector next(linked.begin(), linked.end()); !next.empty();) {
      const std::string database = next.back();
      next.pop_back();
      for (const auto& user : users[database]) {
        if (!reached.insert(user).second) continue;
        for (const auto& other : databases[user])
          if (OwnerOf(other) == OwnerOf(name) && linked.insert(other).second) next.push_back(other);
      }
    }
    return reached;
  }

  /// Those of them who have rights on the database in which MySQL keeps all rights.
  StringSet InSystemDatabase(const StringSet& reached) {
    StringSet found;
    if (server->Type != "mysql") return found;
    AXO_DEBUG(logger, "Check system database");
    for (const auto& user : users["mysql"]) {
      AXO_DEBUG(logger, "\tCheck MYSQL database user: '%s'", user.c_str());
      if (reached.contains(user)) found.insert(user);
    }
    return found;
  }

  bool HasRoot(const StringSet& reached) const {
    if (server->Type == "mysql") return reached.contains("root");
    const auto own = users.find(name);
    return own != users.end() && own->second.contains("postgres");
  }

  const std::string name;
  const ServerCursor server;
  const std::string server_id;
  Driver driver;
  StringMap owners;                            // of all databases, by their names
  std::map<std::string, StringSet> users;      // by database
  std::map<std::string, StringSet> databases;  // by user
};

/// The accounts that go along: the owner's own, and of a database that is nobody's those that are nobody's. Any other
/// may have got its rights in SQL. One that keeps a database of its owner's stays too.
StringSet AccountsToPass(Survey& survey, const StringSet& passed) {
  StringSet accounts;
  const auto database = tvo_db::GetCache()->Get<DbAssign>();
  const auto account = tvo_db::GetCache()->Get<DbUsersPasswords>();
  for (const auto& name : passed) {
    const std::string owner_id = database->FindByName(name, survey.server_id) ? database->Owner.AsString() : "";
    for (const auto& user : survey.users[name]) {
      const bool recorded = account->FindByName(user, survey.server_id) && !account->Owner.IsNull();
      const auto stays = [&](const auto& other) {
        return !passed.contains(other) && survey.OwnerOf(other) == survey.OwnerOf(name);
      };
      if ((recorded ? account->Owner.AsString() : "") == owner_id &&
          std::ranges::none_of(survey.databases[user], stays))
        accounts.insert(user);
    }
  }
  accounts.erase(survey.server->UserName);
  return accounts;
}

bool HasAdministrator(const Survey& survey, const StringSet& reached, const StringSet& accounts) {
  return survey.HasRoot(reached) ||
         std::ranges::any_of(accounts, [&](const auto& user) { return survey.driver->IsAdministrator(user); });
}

void Pass(const Survey& survey, const std::string& name, const tvo_limit::UserCursor& owner) {
  const auto database = tvo_db::GetCache()->Get<DbAssign>();
  const bool known = database->FindByName(name, survey.server_id);
  const bool was_active = !known || IsActive(database->Owner.AsString());
  if (!known) {
    if (name.find('/') != name.npos) throw axo_err::Value("dbadd", name);  // files are called like it
    database->New();
    database->Name = name;
    database->Server = survey.server->Id;
  }
  database->Owner = owner->Id;
  database->Post();
  // Who suspends the former owner at this moment may still take its accounts for his.
  NoteOwner(survey.server_id, owner->Id.AsString());
  const bool active = IsActive(owner->Id.AsString());
  if (was_active == active) return;
  if (known) NoteDatabase(survey.server_id, name);  // without a row the repair would drop it
  SwitchUsers(survey.driver, database, active);
}

class ActionPassDb : public tvo_api::FormAction {
 public:
  ActionPassDb() : FormAction("passdb", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string& key) const override {
    Survey survey(key);
    if (!survey.owners.contains(survey.name)) throw axo_err::Missed("elid", key);
    CheckRight(ses, survey);
    ses.NewNode("dbname", survey.name);
    StringSet linked = {survey.name};
    const StringSet reached = survey.Link(linked), accounts = AccountsToPass(survey, linked);
    linked.erase(survey.name);
    ses.NewNode("has_additional", linked.empty() ? "" : "on");
    if (!linked.empty()) ShowLinked(ses, linked, survey.owners);

    const StringSet system_users = survey.InSystemDatabase(reached);
    ses.NewNode("sysdb_used", system_users.empty() ? "" : "on");
    if (survey.server->Type == "mysql") ses.NewNode("sysdbusers", str::Join(system_users, " "));
    ses.NewNode("root_used", HasAdministrator(survey, reached, accounts) ? "on" : "");

    const auto owners = tvo_db::GetCache()->Query("SELECT name FROM users WHERE level=16 ORDER BY name");
    if (owners->Eof()) tvo_api::NotConfigured("nouser", "user.edit", "limit_db=1");
    ses.NewSelect("new_owner");
    for (; !owners->Eof(); owners->Next()) ses.AddChildNode("val", owners->Str());
    ses.NewNode("new_owner", survey.OwnerOf(survey.name));  // who forgets to choose gives it to nobody else
  }

  void Set(Session& ses, const std::string& key) const override {
    std::string server = key;
    const std::string first = str::GetWord(server, "->");
    StringSet passed = {first};
    str::Split(ses.Param("dbadd"), " ", passed);
    passed.erase("");
    const std::string server_id = ServerByName(server)->Id.AsString();
    for (const auto& name : passed) KeepDatabase(server_id, name);
    KeepOwner(server_id, first);
    Survey survey(key);  // only now do their owners and accounts stay as they are
    CheckRight(ses, survey);
    for (const auto& name : passed)
      if (survey.OwnerOf(name) != survey.OwnerOf(survey.name)) throw axo_err::Value("dbadd", name);
    StringSet linked = passed;
    const StringSet reached = survey.Link(linked);
    // There a database belongs to its user, who can't stay behind.
    if (!survey.driver->HasMultiuserAccess()) passed = linked;
    for (const auto& name : passed) {
      KeepDatabase(server_id, name);
      // Else the old one would come back with the former owner's accounts.
      if (AwaitsOldDatabase(server_id, name)) throw axo_err::Error("dbms", "restoring", name);
    }
    if (ses.Checked("sysdb_used") || !survey.InSystemDatabase(reached).empty()) Refuse("sysdb_used");
    const StringSet accounts = AccountsToPass(survey, passed);
    if (ses.Checked("root_used") || HasAdministrator(survey, reached, accounts)) Refuse("root_used");

    const auto owner = tvo_api::ChosenUser(ses, "new_owner");
    const std::string owner_id = owner->Id.AsString();
    if (survey.OwnerOf(survey.name) != owner->Name.AsString()) {
      NoteHandOver(survey.server_id, owner_id, passed, accounts);
      HandOver(survey.driver, passed, accounts);
    }
    for (const auto& account : accounts) SetUserOwner(survey.server_id, account, owner_id);
    for (const auto& name : passed) Pass(survey, name, owner);
    tvo_limit::CheckLimit(owner, "db");
    tvo_limit::CheckLimit(owner, "db_users");
  }

 private:
  /// What is nobody's may be what root has made for programs of his own.
  static void CheckRight(const Session& ses, const Survey& survey) {
    if (survey.OwnerOf(survey.name) == "owner*none" && ses.auth.level() < axo_access::Super)
      RefuseCall(ses.action.name());
  }

  /// One who has several databases keeps the accounts that they share, and they don't show while one is being restored.
  static void KeepOwner(const std::string& server_id, const std::string& name) {
    const auto database = tvo_db::GetCache()->Get<DbAssign>();
    if (database->FindByName(name, server_id) &&
        HoldName(Kind::Owner, server_id, database->Owner.AsString()) == Hold::Refused)
      throw axo_err::Error("dbms", "owner_busy", name);
  }

  static void Refuse(const char* reason) { throw axo_err::Error("passdb", "check_conditions", reason); }

  static void ShowLinked(Session& ses, const StringSet& linked, const StringMap& owners) {
    auto list = ses.NewNode("list");
    list.SetProp("name", "dbaddlist");
    for (const auto& name : linked) {
      auto row = list.AppendChild("elem");
      row.AppendChild("dbname", name);
      row.AppendChild("dbowner", owners.at(name));
      row.AppendChild("name_d", "name_d");
      row.AppendChild("owner_d", "owner_d");
    }
    ses.NewNode("dbadd", str::Join(linked, " "));
  }
};

/// "db.adopt", for who has told the panel of a server's databases: accounts that it doesn't know become their owners'.
/// Those that reach anything else stay nobody's: anybody's account may have got rights in SQL.
struct ActionAdopt : tvo_api::Action {
  ActionAdopt() : Action("db.adopt", axo_access::AccessSuper) {}
  bool IsModify(const Session&) const override { return true; }

  void Execute(Session& ses) const override {
    const Survey survey("->" + ses.Param("elid"));
    std::map<std::string, StringSet> owners;  // of all that an account reaches; some databases are the server's own
    for (const auto& [database, users] : survey.users) {
      const auto owner = survey.owners.find(database);
      for (const auto& user : users) owners[user].insert(owner == survey.owners.end() ? "" : owner->second);
    }
    const auto account = tvo_db::GetCache()->Get<DbUsersPasswords>();
    StringSet adopted;
    for (const auto& [user, found] : owners) {
      const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
      if (found.size() > 1 || !owner->Name.Lookup(*found.begin()) || survey.driver->IsAdministrator(user)) continue;
      if (account->FindByName(user, survey.server_id)) continue;
      SetUserOwner(survey.server_id, user, owner->Id.AsString());
      adopted.insert(user);
    }
    survey.driver->EndGranting(adopted);
    ses.Ok();
  }
};

}  // namespace

void AddPassDb() {
  new ActionPassDb;
  new ActionAdopt;
}

}  // namespace tvopriv_action_database
