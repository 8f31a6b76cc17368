#include <libaxo/axotest.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include "accounts.h"
#include "local_files.h"
#include "parts.h"
#include "repair.h"
#include "restore.h"

namespace tvopriv_action_database {
namespace {

using tvo_api::Session;

struct EventHideLimits : tvo_api::Event {
  EventHideLimits() : Event("user.edit", "db.hide.limit", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (tvo_db::GetCache()->Query("SELECT COUNT(*) FROM db_server")->Int() != 0) return;
    ses.xml.RemoveNodes("//field[@name='db' or @name='dbsize' or @name='db_users']");
    // They stay as they are: who has moved in gets his databases once there is a server.
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!tvo_limit::SendsLimits(ses) || !user->Name.Lookup(ses.Param("elid"))) return;
    for (const std::string limit : {"db", "db_users"})
      if (!ses.Has("limit_" + limit)) ses.SetParam("limit_" + limit, tvo_limit::GetLimit(user, limit));
  }
};

/// Keeps the tools' lists of servers.
class EventDbServerExt : public tvo_api::Event {
 public:
  explicit EventDbServerExt(const std::string& func) : Event(func, "db.server.ext", After, ""), func_(func) {}

  void AfterExecute(Session& ses) const override {
    if (func_ == "db.server.delete.one") return FillConfigIni();
    if (!ses.IsSubmitted() || ses.Param("name").empty()) return;
    const auto server = ServerByName(ses.Param("name"));
    if (server->Type == "mysql") FillConfigIni();
    if (server->Type == "postgresql") FillPgAdminConfig();
  }

 private:
  const std::string func_;
};

/// A MySQL server is open to other hosts as long as it listens to them.
struct EventMySQLBind : tvo_api::Event {
  EventMySQLBind() : Event("db.server.settings.edit", "event_server_settings", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || ses.Param("elid") != "bind-address") return;
    const auto server = ServerByName(ses.Param("plid"));
    if (server->Type != "mysql") return;
    const bool by_default = ses.Checked("use_default");
    std::string address = ses.Param(by_default ? "default_value" : "str_value");
    if (by_default && !test::Ip(address)) address = Connect(server)->GetDefaultBind();
    AXO_DEBUG(logger, "bind address %s", address.c_str());
    const bool remote = address != "127.0.0.1" && address != "::1";
    if (bool(server->RemoteAccess) == remote) return;
    server->RemoteAccess = remote;
    server->Post();
  }
};

/// Does something to each database of the user whom a function is about.
class EventUserBase : public tvo_api::Event {
 public:
  explicit EventUserBase(const std::string& func) : Event(func, "db." + func, After, "") {}

  void BeforeExecute(Session& ses) const override {
    const auto cache = tvo_db::GetCache();
    const auto user = cache->Get<tvo_db::User>();
    if (!user->Name.Lookup(ses.Param("elid")) || IsDone(user->Active)) return;
    const auto rows = cache->Query(
        "SELECT db_server.name, db_assign.id FROM db_assign JOIN db_server ON db_assign.db_server = db_server.id"
        " WHERE db_assign.users = " +
        user->Id.AsString() + " ORDER BY db_server.name");
    Driver driver;
    for (std::string server; !rows->Eof(); rows->Next()) {
      if (rows->AsString(0) != server) driver = ConnectIfPossible(ServerByName(server = rows->AsString(0)));
      const auto database = cache->Get<DbAssign>(rows->AsString(1));
      if (driver) {
        RealExec(driver, database);
        continue;
      }
      // Nobody has to wait for one server: "db.unfinished" does it as soon as that answers. Of the owner's accounts
      // only those go that have no other database.
      NoteDatabase(database->Server.AsString(), database->Name,
                   AccountsOf(database->Owner.AsString(), ServerOf(database)));
      KeepNotes();
    }
  }

 protected:
  virtual bool IsDone(bool /*active*/) const { return false; }
  virtual void RealExec(const Driver& driver, const DatabaseCursor& database) const = 0;
};

void Switch(const Driver& driver, const DatabaseCursor& database, bool on) {
  const std::string server_id = database->Server.AsString(), name = database->Name;
  // Who just changes one of his accounts may still take him for what he was: "db.unfinished" switches them once more.
  NoteOwner(server_id, database->Owner.AsString());
  if (!IsBeingRestored(server_id, name)) return SwitchUsers(driver, database, on);
  // Its users are with the old database now, and that may come back.
  for (const auto& user : AccountsOf(database->Owner.AsString(), ServerOf(database)))
    if (driver->UserExists(user))
      on ? driver->EnableUser(database->Name, user) : driver->DisableUser(database->Name, user);
}

struct EventUserSuspend : EventUserBase {
  EventUserSuspend() : EventUserBase("user.suspend.one") {}

  bool IsDone(bool active) const override {
    if (!active) AXO_DEBUG(logger, "user already suspended");
    return !active;
  }
  void RealExec(const Driver& driver, const DatabaseCursor& database) const override {
    Switch(driver, database, false);
  }
};

struct EventUserResume : EventUserBase {
  EventUserResume() : EventUserBase("user.resume.one") {}

  bool IsDone(bool active) const override {
    if (active) AXO_DEBUG(logger, "user already resumed");
    return active;
  }
  void RealExec(const Driver& driver, const DatabaseCursor& database) const override { Switch(driver, database, true); }
};

/// The rows go with the user's own.
struct EventUserDelete : EventUserBase {
  EventUserDelete() : EventUserBase("user.delete.one") {}

  void RealExec(const Driver& driver, const DatabaseCursor& database) const override { DropDatabase(driver, database); }
};

}  // namespace

void AddEvents() {
  new EventDbServerExt("db.server.edit");
  new EventDbServerExt("db.server.delete.one");
  new EventMySQLBind;
  new EventUserDelete;
  new EventUserResume;
  new EventUserSuspend;
  new EventHideLimits;
}

}  // namespace tvopriv_action_database
