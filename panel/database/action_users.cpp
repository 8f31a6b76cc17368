#include "action_users.h"

#include <libaxo/axostr.h>
#include <tvocommonbase/dbms.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "accounts.h"
#include "repair.h"
#include "restore.h"

namespace tvopriv_action_database {

const StringVector Privileges = {"select",        "insert",     "update",  "delete",      "create",    "drop",
                                 "alter",         "index",      "trigger", "create_view", "show_view", "create_routine",
                                 "alter_routine", "references", "lock",    "execute",     "event"};

namespace {

using tvo_api::Session;

// The list's columns, and the privileges that each sums up.
const struct {
  const char* name;
  StringSet privileges;
} Columns[] = {
    {"read", {"select"}},
    {"write", {"insert", "update", "delete"}},
    {"manage", {"create", "drop", "index", "alter", "trigger", "create_view", "create_routine", "alter_routine"}}};

/// What the request asks for, with the present rights where it says nothing. A new user has all privileges, or those
/// that are named.
Rights Asked(const Session& ses, const Rights* present) {
  const bool named = std::ranges::any_of(Privileges, [&](const auto& name) { return ses.Has(name); });
  Rights rights = present ? *present : Rights();
  if (!present && !named) rights.privileges.insert(Privileges.begin(), Privileges.end());
  for (const auto& name : Privileges) {
    if (ses.Has(name)) rights.privileges.erase(name);
    if (ses.Checked(name)) rights.privileges.insert(name);
  }
  if (ses.Checked("hide_remote_access")) return rights;  // others may come by what an administrator has done by hand
  if (ses.Has("remote_access")) rights.remote = ses.Checked("remote_access");
  if (ses.Has("addr_list")) rights.hosts = ReadAddresses(ses.Param("addr_list"));
  if (!rights.remote) rights.hosts.clear();
  return rights;
}

/// A database that the caller may work on, and its server.
struct Place {
  explicit Place(const DatabaseCursor& row)
      : database(row),
        server(ServerOf(row)),
        driver(Connect(server)),
        name(row->Name),
        server_id(row->Server.AsString()) {
    RefuseWhileRestored(server_id, name);
  }

  StringSet Users() const {
    StringSet users;
    driver->GetDatabaseUsers(name, users);
    return users;
  }

  /// The accounts of the owner's other databases, which can be given this one too.
  StringSet Candidates() const {
    const std::string owner_id = database->Owner.AsString();
    StringSet accounts = OwnUsers(driver, server, owner_id, DatabasesOf(owner_id, server_id));
    for (const auto& user : Users()) accounts.erase(user);
    return accounts;
  }

  void TakeName(const Session& ses, const std::string& user) const {
    TakeUserName(ses, driver, server_id, database->Owner.AsString(), user);
  }

  const DatabaseCursor database;
  const ServerCursor server;
  const Driver driver;
  const std::string name;
  const std::string server_id;
};

/// One whose accounts are to change. It keeps its name and owner until the request's last job has ended.
DatabaseCursor DatabaseToChange(const Session& ses) {
  const auto database = DatabaseByKey(ses.Param("plid"));
  ShareDatabase(database);
  return database;
}

Place Enter(const Session& ses, const DatabaseCursor& database) {
  CheckUserAccess(ses, database);
  return Place(database);
}

// ---- The form

void ShowNewUser(Session& ses, const Place& place) {
  if (place.driver->HasUserPermissions())
    for (const auto& privilege : Privileges) ses.NewNode(privilege, "on");
  ses.NewSelect("name");
  ses.AddChildNode("msg", "*");
  for (const auto& user : place.Candidates()) ses.AddChildNode("val", user);
}

void ShowPassword(Session& ses, const Place& place, const std::string& user) {
  const std::string stored = PasswordInUse(place.driver, place.server_id, user);
  const bool need_hash = ses.Checked("needhash");
  if (!need_hash && !ses.Checked("backup2")) {
    ses.NewNode("password", stored);
    return;
  }
  ses.NewNode("password", stored.empty() ? place.driver->GetPasswordHash(user) : stored);
  ses.NewNode("hash", str::OnOff(stored.empty()));
  if (need_hash && !stored.empty()) ses.NewNode("passw_hash", place.driver->GetPasswordHash(user));
}

void ShowUser(Session& ses, const Place& place, const std::string& user) {
  ses.xml.RemoveNodes("/doc/metadata/form//field[@name='name']");
  if (const auto input = ses.xml.GetNode("/doc/metadata/form//field/input[@name='password']")) {
    input.DropProp("checkpasswd");
    input.DropProp("required");  // the page doesn't carry the stored one, and an empty field keeps it
  }
  if (!place.Users().contains(user)) throw axo_err::Missed("name", user);
  ses.NewNode("username", user);
  const Rights rights = RightsOf(place.driver, place.name, user);
  for (const auto& privilege : rights.privileges) ses.NewNode(privilege, "on");
  if (rights.remote) {
    ses.NewNode("remote_access", HidesRemoteAccess(place.server) ? "off" : "on");
    ses.NewNode("addr_list", str::Join(rights.hosts, " "));
  }
  if (IsOwnAccount(place.database, user)) return ShowPassword(ses, place, user);
  ses.NewNode("foreign", "on");
  ses.NewBanner("foreign_user", Session::Banner::Info);
  if (const auto form = ses.xml.GetNode("/doc/metadata/form")) form.SetProp("nosubmit", "yes");
}

// ---- Storing it. Each of the three returns the account's name.

std::string Create(const Session& ses, const Place& place) {
  const std::string user = NameInRightCase(ses, ses.Param("username")), password = ses.Param("password");
  place.TakeName(ses, user);
  if (password.empty()) throw axo_err::Value("password", "");
  NoteAccount(place.database, user);
  place.driver->CreateUser(user, password, ses.Checked("hash"));
  return user;
}

std::string Join(const Place& place, const std::string& user) {
  KeepAccount(place.database, user);
  if (!place.Candidates().contains(user)) throw axo_err::Missed("name", user);
  NoteAccount(place.database, user);
  return user;
}

std::string Change(const Session& ses, const Place& place, const std::string& old_name) {
  const std::string sent = ses.Has("username") ? ses.Param("username") : old_name;
  // An account that was made by hand keeps its capitals until it gets another name.
  const std::string user = sent == old_name ? old_name : NameInRightCase(ses, sent);
  // Of two changes at once the record would tell one's, and the server the other's. And whoever took the old name
  // before the last job would get the renamed account's record.
  KeepAccount(place.database, old_name);
  if (!place.Users().contains(old_name)) throw axo_err::Missed("elid", old_name);
  if (!IsOwnAccount(place.database, old_name)) throw axo_err::Error("dbms", "foreign_user", old_name);
  if (user != old_name) place.TakeName(ses, user);
  NoteAccountChange(place.driver, place.database, old_name, user);
  if (user != old_name) place.driver->RenameUser(old_name, user);
  if (const std::string password = ses.Param("password"); !password.empty()) {
    place.driver->SetPassword(user, password, ses.Checked("hash"));
    if (IsPassed(place.server_id, old_name)) EndHandOver(place.driver, place.database, user);
  } else if (user != old_name && place.driver->UserRenameRequirePasswd() &&
             place.driver->GetPasswordHash(user).empty()) {
    // The hash held the old name, so the server has cleared it.
    const std::string stored = GetUserPassword(place.server_id, old_name);
    if (stored.empty()) throw axo_err::Error("required", "password", "");
    place.driver->SetPassword(user, stored, false);
  }
  return user;
}

/// What the panel keeps of an account that was made or changed. `old_name` is empty for one that was made.
void Record(const Session& ses, const Place& place, const std::string& old_name, const std::string& user) {
  if (old_name.empty()) {
    SetUserOwner(place.server_id, user, place.database->Owner.AsString());
  } else if (user != old_name) {
    RenameStoredUser(place.server_id, old_name, user);
  }
  const std::string password = ses.Param("password");
  if (!password.empty()) SetUserPassword(place.server_id, user, ses.Checked("hash") ? "" : password);
}

}  // namespace

void ActionDbUsers::List(Session& ses) const {
  std::string database = ses.Param("elid");
  ses.NewNode("plid", database);
  const auto server = ServerByName(str::RGetWord(database, "->"));
  ses.NewNode("plname", database);
  if (ses.auth.level() < axo_access::Admin) CheckUserAccess(ses, DatabaseByKey(ses.Param("elid")));
  RefuseHidden(database, server->Id.AsString());
  const auto driver = Connect(server);
  if (!driver->DatabaseExists(database)) throw axo_err::Missed("elid", database);
  // Its users are with the old database then, and a backup that found none would lock its site out one day.
  RefuseWhileRestored(server->Id.AsString(), database);
  StringSet users;
  driver->GetDatabaseUsers(database, users);

  const auto remove = [&](const std::string& button) {
    ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='" + button + "']");
  };
  if (!users.empty() && !driver->HasMultiuserAccess())
    for (const char* button : {"new", "delete"}) remove(button);
  if (server->Type == "mysql") remove("pgadmin");
  if (server->Type == "postgresql") remove("myadmin");
  if (!driver->HasUserPermissions()) ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='rights']");

  for (const auto& user : users) {
    const Rights rights = RightsOf(driver, database, user);
    ses.NewElem();
    ses.AddChildNode("name", user);
    for (const auto& column : Columns)
      if (std::ranges::find_first_of(rights.privileges, column.privileges) != rights.privileges.end())
        ses.AddChildNode(column.name, "");
  }
}

void ActionDbUsers::Get(Session& ses, const std::string& user) const {
  ses.NewNode("plid", ses.Param("plid"));
  const Place place = Enter(ses, DatabaseByKey(ses.Param("plid")));
  ses.NewNode("plname", place.name);
  ses.NewNode("has_perms", place.driver->HasUserPermissions() ? "on" : "");
  if (HidesRemoteAccess(place.server)) ses.NewNode("hide_remote_access", "on");
  user.empty() ? ShowNewUser(ses, place) : ShowUser(ses, place, user);
}

void ActionDbUsers::Set(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto database = DatabaseToChange(ses);
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(database->Owner.AsString());
  if (ses.auth.level() == axo_access::User && owner->Name != ses.auth.name())
    throw axo_err::Access("plid", ses.Param("plid"));
  CheckUserAccess(ses, database);
  const Place place(database);
  const Driver& driver = place.driver;
  ValidateUserName(ses.Param("username"), driver->GetMaxUsernameLen());
  ses.SetIParam("user_owner_id", owner->Id.AsString());
  ses.SetIParam("server_id", place.server_id);

  const Rights present = elid.empty() ? Rights() : RightsOf(driver, place.name, elid);
  const Rights rights = Asked(ses, elid.empty() ? nullptr : &present);
  // Where a database has one user, that of a backup takes his place, and any that of the account which loaded a dump.
  // Else the sites that use him would be locked out.
  const StringSet replaced = elid.empty() && !driver->HasMultiuserAccess() ? OwnUsers(driver, database) : StringSet();
  if (!std::ranges::all_of(replaced, dbms::IsTemporaryUser) && !ses.conn.isInternal() && !ses.Checked("backup2"))
    throw axo_err::Error("dbms", "one_user", *replaced.begin());
  for (const auto& account : replaced) NoteAccountChange(driver, database, account, account);

  const std::string chosen = ses.Param("name");
  const bool joins = elid.empty() && !chosen.empty() && chosen != "*";
  const std::string user = joins ? Join(place, chosen) : elid.empty() ? Create(ses, place) : Change(ses, place, elid);
  driver->SetPermissions(place.name, user, rights.privileges, rights.remote, rights.hosts);
  for (const auto& account : replaced) new jDropUserPassword(driver, place.server_id, account);
  if (!IsActive(owner->Id.AsString())) driver->DisableUser(place.name, user);

  ses.SetIParam("db_user_name", user);
  if (!ses.conn.isInternal()) tvo_limit::CheckLimit(ses, owner, "db_users");
  if (!joins) Record(ses, place, elid, user);
  ses.NewNode("id", user);
}

void ActionDbUsers::Del(Session& ses, const std::string& user) const {
  const Place place = Enter(ses, DatabaseToChange(ses));
  if (!place.driver->HasMultiuserAccess()) return;
  if (IsOwnAccount(place.database, user)) KeepAccount(place.database, user);
  if (!place.Users().contains(user)) throw axo_err::Missed("elid", user);
  StringSet heirs = OwnUsers(place.driver, place.database);
  if (!heirs.erase(user)) return place.driver->RevokeUser(place.name, user);
  place.driver->PassObjects(place.name, user, MostPrivileged(place.driver, place.name, heirs));
  AXO_DEBUG(logger, "Drop %s user and his passwrd", user.c_str());
  NoteAccount(place.database, user);
  LeaveOthers(place.driver, place.database, {user});
  place.driver->DropUser(place.name, user);
  new jDropUserPassword(place.driver, place.server_id, user);
}

}  // namespace tvopriv_action_database
