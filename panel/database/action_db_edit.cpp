/*
 * Makes, renames and drops databases, on their servers as well as in the panel's own rows.
 * TableDefaults opens the form for a new one, FormSetValues refills what depends on the chosen
 * server and owner, and TableGet serves a database that exists. TableSet then connects and goes on
 * to Create for a new row or to Rename for an old one. Both claim a new name through TakeName and
 * leave a note before they change anything on the server, so the order of their steps must be
 * kept.
 */
#include <libaxo/axostr.h>
#include <tvocommonbase/dbms.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include "accounts.h"
#include "action_db.h"
#include "holds.h"
#include "repair.h"
#include "restore.h"

namespace tvopriv_action_database {
namespace {

using tvo_api::Session;

bool IsHostingUser(const Session& ses) {
  return ses.auth.level() <= axo_access::User;
}

/// Returns the one to propose.
std::string FillOwners(Session& ses) {
  // Above Super, all accounts can be chosen as owner, and at Super too if the call comes from
  // "installer". Others choose among the accounts of level 16 that they may see.
  const int level = ses.auth.level();
  const bool anybody =
      level > axo_access::Super || (level == axo_access::Super && ses.conn.env("REMOTE_ADDR") == "installer");
  const std::string where = anybody ? "" : " WHERE level = 16 AND " + tvo_api::IsSeenUser(ses, "name");
  const auto owners = tvo_db::GetCache()->Query("SELECT name, name FROM users" + where + " ORDER BY name");
  if (owners->Eof()) {
    const std::string made = tvo_api::UserCheckNotConfigured(ses, "limit_db=1&limit_db_users=1");
    ses.NewSelect("owner");
    ses.AddChildNode("val", made);
    return made;
  }
  const std::string first = owners->Str();
  tvo_api::DbSelect(ses, "owner", owners, "");
  return first;
}

void FillCharsets(Session& ses, const Driver& driver) {
  StringSet charsets;
  driver->GetCharsets(charsets);
  ses.NewSelect("charset");
  for (const auto& charset : charsets) ses.AddChildNode("val", charset);
  if (const std::string best = BestCharset(driver); !best.empty()) ses.NewNode("charset", best);
}

/// For a new database, or one that is to be renamed.
void TakeName(const Driver& driver, const std::string& server_id, const std::string& name) {
  CheckNewDatabaseName(driver, name, server_id);  // first, or anybody could keep its owner from his database
  // Whose restore died with the server comes back, in place of whatever has its name by then.
  if (HoldName(Kind::Database, server_id, name) == Hold::Refused || AwaitsOldDatabase(server_id, name))
    throw axo_err::Exists("name", name);
  // Repeated because the name could have been taken between the first check and the hold.
  CheckNewDatabaseName(driver, name, server_id);
}

void Rename(const Driver& driver, const DatabaseCursor& database) {
  const std::string from = database->Name.OldValue(), to = database->Name;
  if (from == to) {
    // Saving without a new name changes nothing, but still fails if the server no longer has the
    // database.
    if (!driver->DatabaseExists(to)) throw axo_err::Missed("name", to);
    AXO_DEBUG(logger, "Database name not changed, skip");
    return;
  }
  KeepDatabase(database, from);
  // Else the old one would come back without a row, and this one be half loaded.
  if (AwaitsOldDatabase(database->Server.AsString(), from)) throw axo_err::Error("dbms", "restoring", from);
  TakeName(driver, database->Server.AsString(), to);
  // The note goes first: if the process ends between these two lines, there is a note without a
  // rename, and not a rename that nobody knows of.
  NoteDatabaseRename(driver, database->Server.AsString(), from, to);
  driver->RenameDatabase(from, to);
}

void AddFirstUser(const Session& ses, const std::string& key) {
  const auto box = [&](const char* name) { return str::OnOff(ses.Checked(name)); };
  // The database goes in by its key, so its row must be stored by now. "user" names an account to
  // attach, "username" one to make.
  StringMap user = {{"plid", key},
                    {"name", ses.Param("user")},
                    {"username", ses.Param("username")},
                    {"password", ses.Param("password")},
                    {"hash", box("hash")},
                    {"remote_access", box("remote_access")},
                    {"addr_list", ses.Param("addr_list")}};
  for (const char* origin : {"backup2", "userimport_import"})
    if (ses.Has(origin)) user[origin] = "on";
  // Passed on only from internal connections. Sent by others, the field is dropped here.
  if (ses.conn.isInternal() && ses.Has("inner_dump_restore")) user["inner_dump_restore"] = "on";
  tvo_api::Submit(ses, "db.users.edit", user);
}

void Create(const Session& ses, const Driver& driver, const ServerCursor& server, const DatabaseCursor& database) {
  const std::string name = database->Name;
  TakeName(driver, server->Id.AsString(), name);
  const auto owner = IsHostingUser(ses) ? tvo_db::UserByName(ses.auth.name()) : tvo_api::ChosenUser(ses, "owner");
  const std::string chosen = ses.Param("user"), username = NameInRightCase(ses, ses.Param("username"));
  // An empty "user" or "*" means a new account. Its name is claimed before the database is made,
  // so a refused name leaves no database behind.
  if (!username.empty() && (chosen.empty() || chosen == "*"))
    TakeUserName(ses, driver, server->Id.AsString(), owner->Id.AsString(), username);
  NoteDatabase(server->Id.AsString(), name);
  driver->CreateDatabase(name, ses.Param("charset"));

  database->Owner = owner->Id;
  database->Server = server->Id;
  database->Post();
  // Internal calls skip both limits. For others, each limit is tested only after the thing it
  // counts has been stored.
  const bool limited = !ses.conn.isInternal();
  if (limited) tvo_limit::CheckLimit(ses, owner, "db");

  if (!ses.Param("user").empty() || !ses.Param("username").empty()) AddFirstUser(ses, DatabaseKey(name, server->Name));
  if (limited) tvo_limit::CheckLimit(ses, owner, "db_users");  // only now is the new one counted
}

}  // namespace

void ActionDatabase::TableDefaults(Session& ses) const {
  const auto servers = cache().Query("SELECT name, name FROM db_server ORDER BY id");
  // Without a choice in the request, the server with the lowest id is taken, and FormSetValues
  // reads it from the same param.
  if (!ses.Has("server")) ses.SetParam("server", servers->Str());
  tvo_api::DbSelect(ses, "server", servers, "");
  // The form may have the charset locked, and a new database is the one that can still choose.
  if (const auto charset = ses.xml.GetNode("/doc/metadata/form/field[@name='charset']/select[@name='charset']"))
    charset.DropProp("readonly");
  if (!IsHostingUser(ses)) {
    const std::string proposed = FillOwners(ses);
    if (!tvo_api::AskForOwner(ses, "owner") && !ses.Has("owner")) ses.SetParam("owner", proposed);
  }
  FormSetValues(ses, "", "");
}

// TableDefaults calls this with an empty field for the first filling, and the remote access flag
// is then left blank here.
void ActionDatabase::FormSetValues(Session& ses, const std::string& field, const std::string& value) const {
  AXO_DEBUG(logger, "name='%s', value='%s'", field.c_str(), value.c_str());
  const auto server = ServerByName(ses.Param("server"));
  ses.NewNode("server", server->Name);
  ses.NewNode("hide_remote_access", !field.empty() && HidesRemoteAccess(server) ? "on" : "");
  // Whatever a hosting user sends: he must not learn the names of another's accounts.
  const std::string owner = IsHostingUser(ses) ? ses.auth.name() : ses.Param("owner");
  const std::string owner_id = owner.empty() ? "" : tvo_db::UserByName(owner)->Id.AsString();
  if (!owner.empty()) ses.NewNode("owner", owner);

  ses.NewSelect("user");
  // Create reads this choice as a wish for a new account.
  ses.AddChildNode("msg", "*");
  const auto driver = ConnectIfPossible(server);
  if (!driver) return;  // the form must open, or nobody could choose another server
  for (const auto& user : OwnUsers(driver, server, owner_id, DatabasesOf(owner_id, server->Id.AsString())))
    ses.AddChildNode("val", user);
  FillCharsets(ses, driver);
}

// For an existing database only the name and the charset stay on the form, and the charset offers
// a single choice, the one the server reports.
void ActionDatabase::TableGet(Session& ses, const DatabaseCursor& database) const {
  ses.xml.RemoveNodes("/doc/metadata/form/field[not(@name='name' or @name='charset')]");
  const auto server = ServerOf(database);
  const std::string charset = Connect(server)->GetCharset(database->Name);
  ses.NewNode("charset", charset);
  ses.NewSelect("charset");
  ses.AddChildNode("val", charset);
  ses.NewNode("type", server->Type);
}

void ActionDatabase::TableFormTune(Session& ses, const DatabaseCursor& database) const {
  const auto server =
      ses.Param("server").empty() && !database->Eof() ? ServerOf(database) : ServerByName(ses.Param("server"));
  ses.NewNode("hide_remote_access", HidesRemoteAccess(server) ? "on" : "");
}

void ActionDatabase::TableSet(Session& ses, const DatabaseCursor& database) const {
  // One that was made by hand keeps its capitals until it gets another name.
  if (database->Name.AsString() != database->Name.OldValue()) database->Name = NameInRightCase(ses, database->Name);
  // An existing database stays on its server, whatever "server" the request names.
  const auto server = database->IsNew() ? ServerByName(ses.Param("server")) : ServerOf(database);
  const auto driver = Connect(server);
  ValidateUserName(ses.Param("username"), driver->GetMaxUsernameLen());
  if (database->IsNew()) return Create(ses, driver, server, database);
  Rename(driver, database);
}

// Works from the row, which tells the server and the name, so it must run while the row is still
// there.
void ActionDatabase::TableBeforeDelete(Session&, const DatabaseCursor& database) const {
  DropDatabase(Connect(ServerOf(database)), database);
}

}  // namespace tvopriv_action_database
