// Databases: what is the same whichever version they come from.
#include <backup_common/kit/import.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream.h>

#include <algorithm>
#include <functional>

#include "importer.h"

namespace userimport_bin {

using str::url::Encode;

namespace {

axo_log::Module logger("userimport", "panvera");

/// Adds the fields that depend on who is here already.
void Complete(StringMap& params, const std::string& user, bool is_known, bool is_in_database) {
  // Who gets no right by name gets all of them.
  for (const char* right :
       {"select", "insert", "update", "delete", "create", "drop", "alter", "index", "grant", "references", "lock"})
    params.emplace(right, "off");
  // An account that exists on the server is only named, and elid is added when it has access to
  // this database already. Returning here skips the password steps, so none is made up for it.
  if (is_known) {
    params["name"] = user;
    if (is_in_database) params["elid"] = user;
    return;
  }
  // "*" asks for a new account, whose name then goes into username.
  params["name"] = "*";
  params["username"] = user;
  // The index operator makes a missing password an empty one, so both cases end here. The new
  // password is plain text, hence hash is turned off.
  if (params["password"].empty()) {
    AXO_LOG(logger, WARNING, "resetting password for DB user '%s' (no hash imported)", user.c_str());
    params["password"] = params["confirm"] = userimport::NewPassword();
    params["hash"] = "off";
  } else if (params["hash"] != "on") {
    // A plain password must be given twice as in the form; a hash goes without confirmation.
    params["confirm"] = params["password"];
  }
}

}  // namespace

// Records every database, other owners' too, so that a clash of names can be noticed later.
// Accounts are asked for only where this user is the owner, and are collected both by database and
// by server, since one account can serve several databases of a server.
void ImportAbstract::GetLocalDBInfo(std::map<std::string, DBInfo>& databases,
                                    std::map<std::string, StringSet>& server_users) const {
  for (const auto& row : Here("func=db&filter=off").GetNodes("/doc/elem")) {
    DBInfo info{row.Text("pair"), row.Text("owner"), row.Text("server"), {}};
    if (info.owner == username_) {
      AXO_DEBUG(logger, "checking db users for database '%s' server '%s'", info.pair.c_str(), info.server.c_str());
      try {
        for (const auto& user : Here("func=db.users&elid=" + Encode(info.pair)).GetNodes("/doc/elem/name")) {
          AXO_DEBUG(logger, "add user '%s'", user.Str().c_str());
          info.users.insert(user.Str());
          server_users[info.server].insert(user.Str());
        }
      } catch (const axo_err::Error& e) {
        // The database stays in the map, with the accounts found so far.
        if (e.type() != "missed") throw;  // he has deleted it past the panel
      }
    }
    databases.emplace(info.pair, info);
  }
}

void Import4::TellLeft(const std::string& database, const std::string& why) const {
  AXO_LOG(logger, NOTE, "Skipping database '%s' (owner '%s'): %s", database.c_str(), username_.c_str(), why.c_str());
  Tell("db_restore", {{"username", username_}, {"value", database}}, why);
}

// Work that runs from here must not add to the list it is taken from. ImportDatabase keeps to
// that: its key is in tried by then, so a second failure is final.
void Import4::TryAgain(const Local& local) const {
  for (const auto& [name, work] : local.again) ForDatabase(name, work);
}

void Import4::ForDatabase(const std::string& name, const std::function<void()>& work) const {
  try {
    work();
  } catch (const axo_err::Error& e) {
    if (e.type() == "client") throw;  // nobody answers for the others either
    TellLeft(name, GetError(e));
  }
}

// Brings one database over in steps: fetch the dump into the user's home, restore it, create or
// extend the logins, then hand triggers and views back to their owners. A failed dump or restore
// ends it before any login is touched; a failed login doesn't stop the next.
void Import4::ImportDatabase(Local& local, const Database& database, Logins logins) {
  const std::string& name = database.name;
  const std::string server = Param(database.type == "mysql" ? "mysql_server" : "pgsql_server");
  const std::string key = name + "->" + server;
  // By its place here: the servers may have other names than there.
  const auto found = local.databases.find(key);
  const DBInfo* known = found == local.databases.end() ? nullptr : &found->second;
  if (known && known->owner != username_) {
    AXO_LOG(logger, NOTE, "Skipping existing database '%s' (owner '%s')", name.c_str(), known->owner.c_str());
    return Tell("db_alien", {{"value", name}}, "");
  }
  // It would take the other one's place.
  if (local.imported.contains(key))
    return TellLeft(name, "He has another one of that name, on another server there, which has come already.");
  // The data then remains untouched, but logins that the database lacks are still added below.
  const bool stays = known && !Checked("overwrite");
  if (stays) AXO_LOG(logger, NOTE, "Skipping existing database '%s'", name.c_str());

  // Runs one step and returns whether it worked. A failure that isn't the last chance is queued
  // with copies of database and logins, since it runs after this call has ended; local is held by
  // reference and must live until then. A full disk is reported at once, as another try would meet
  // it again.
  const auto attempt = [&](const char* step, const char* problem, const std::function<void()>& work,
                           bool is_last = true) {
    try {
      work();
      return true;
    } catch (const axo_err::Error& e) {
      AXO_LOG(logger, WARNING, "failed to %s database '%s'", step, name.c_str());
      const bool is_full = e.type() == "file" && e.object() == "write";
      if (!is_last && !is_full) {
        local.again.emplace_back(name, [=, this, &local] { ImportDatabase(local, database, logins); });
        return false;
      }
      Tell(problem, {{"username", username_}, {"value", name}},
           is_full ? "This server's disk has no room for it." : GetError(e));
      return false;
    }
  };
  axo_file::safe::File dump;
  StringMap restore;
  if (!stays) {
    AXO_LOG(logger, INFO, "Restoring database '%s'", name.c_str());
    const std::string home = Param("userhomedir");
    const auto folder = axo_file::safe::OpenHome(username_, home);
    // Declared outside this block, the file stays open until the second restore at the end has
    // used the same path.
    dump = folder.MkTmpFile("userimport_dump." + name, axo_file::Attrs(0700));
    const auto fetch = [&] {
      axo_stream::Stream file(axo_stream::Stream::Desc{dump.fd()}, std::ios::out);
      // Root could fill the disk to its end.
      source_.Download(database.url, database.dump, file, backup2::RoomIn(home));
      // The last buffered bytes may fail only here. As a "write" error it is taken for a full disk
      // by attempt.
      if (!file.flush()) throw axo_file::Fail("write", dump.name());
    };
    // Without a server for it the panel says so.
    if (!server.empty() && !attempt("fetch dump of", "db_dump", fetch)) return;
    restore = {{"sok", "ok"},
               {"userimport_import", "on"},
               {"su", username_},
               {"server", server},
               {"name", name},
               {"type", "db"},
               {"path", home + "/" + dump.name()},
               {"charset", database.charset}};
    // The first try inserts the key, so is_last is false and a failure is queued; on the second
    // the key is there and the failure is reported.
    const bool is_last = !local.tried.insert(key).second;
    if (!attempt(
            "restore", "db_restore", [&] { Here("func=db.restore", restore); }, is_last))
      return;
  }
  // Set only after the restore has worked, or when the existing database stays, so a failed one
  // doesn't block a namesake.
  local.imported.insert(key);

  // The first one gets the database's triggers and routines, and must be allowed to run them. They can also reach into
  // others, and mostly the database's namesake may.
  std::ranges::stable_sort(logins, std::greater(), [&name](const auto& login) {
    return std::pair(std::ranges::count(login.second, "on", &StringMap::value_type::second), login.first == name);
  });
  StringSet& users = local.server_users[server];
  for (auto& [user, params] : logins) {
    const bool is_in_database = known && known->users.contains(user);
    if (stays && is_in_database) continue;
    Complete(params, user, users.contains(user), is_in_database);
    params.insert({{"sok", "ok"}, {"userimport_import", "on"}, {"su", username_}, {"plid", key}});
    try {
      Here("func=db.users.edit", params);
      // Inserted only once the panel has accepted the account, so that the next database on this
      // server finds it known. The warning about an old hash thus comes once, for a new account
      // only.
      if (users.insert(user).second && params["hash"] == "on" && userimport::IsOldSqlHash(params["password"]))
        Tell("db_old_password", {{"dbusername", user}, {"username", username_}, {"value", name}}, "");
    } catch (const axo_err::Error& e) {
      AXO_LOG(logger, WARNING, "failed to create database user '%s'", user.c_str());
      Tell("db_user_create", {{"dbusername", user}, {"username", username_}, {"value", name}}, GetError(e));
    }
  }
  // With a single login there is nobody else to give anything back to. When the database stays,
  // restore was never filled.
  if (stays || logins.size() < 2) return;
  // Each gets back what was his there.
  restore["type"] = "db.definers";
  try {
    Here("func=db.restore", restore);
  } catch (const axo_err::Error& e) {
    // Only logged: the data and the logins are in place by now.
    AXO_LOG(logger, WARNING, "All triggers and views of '%s' have one account's rights: %s", name.c_str(), e.what());
  }
}

}  // namespace userimport_bin
