/*
 * Adapts an installation's options, paths and account records, each function behind a tvo_api::Fix
 * with a name of its own: nothing is changed unless that converts to true. The functions share no
 * state and none needs another to run first. The two for rights and hosts on MySQL servers only
 * pass ids and names from the panel's tables to the Note functions.
 */
#include "fixes.h"

#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvodb/tvodb.h>

#include "accounts.h"
#include "local_files.h"
#include "repair.h"

namespace tvopriv_action_database {
namespace {

// A statement that fails is logged as an error, and a new installation has no such table.
bool MayHaveOldAccounts() {
  const auto cache = tvo_db::GetCache();
  // sqlite_master exists only in SQLite, so with any other type the table is taken to be there
  // without a look.
  return cache->params().type != "sqlite" ||
         !cache->Query("SELECT 1 FROM sqlite_master WHERE name='db_account'")->Eof();
}

void TakeOverAccounts() {
  // Inner joins: an account whose database or server has no row any more is left out.
  const auto rows = tvo_db::GetCache()->Query(
      "SELECT dbp.name, dbp.password, dba.users, dbs.id FROM db_assign dba"
      " INNER JOIN db_server dbs ON dba.db_server = dbs.id INNER JOIN db_account dbp ON dba.id = dbp.db_assign");
  for (; !rows->Eof(); rows->Next()) {
    const std::string user = rows->AsString(0), server_id = rows->AsString(3);
    // Each of an account's databases had a password for it, and nothing says which one holds.
    const bool again = !GetUserPassword(server_id, user).empty();
    SetUserPassword(server_id, user, again ? "" : tvo_db::Decode(rows->AsString(1)));
    SetUserOwner(server_id, user, rows->AsString(2));
  }
}

}  // namespace

void DockerOptionFix() {
  const tvo_api::Fix fix("fix_28392_docker_option_rename", true);
  if (!fix || !axo_cf::FindOption("EnableAltMySQL")) return;
  // Set before the old option is cleared, so that a stop in between leaves both on rather than
  // neither.
  axo_cf::SetOption("DockerInstalled", true);
  axo_cf::SetOption("EnableAltMySQL", false);
}

void ExtActionFix() {
  const tvo_api::Fix fix("fix_24292_extaction_off", true);
  if (!fix) return;
  for (const std::string tool : {"phpmyadmin", "phppgadmin"})
    if (const std::string url = tvo_api::ExtAction(tool); !url.empty()) axo_cf::SetPath(tool + "-redirect", url);
}

void MysqlExtDbFix() {
  if (const tvo_api::Fix fix("fix_25761_remotedb", true); fix) FillConfigIni();
}

void UserPasswordsFix() {
  const tvo_api::Fix fix("fix_26680_userpass", true);
  try {
    if (fix && MayHaveOldAccounts()) TakeOverAccounts();
  } catch (const axo_err::Error& error) {
    AXO_DEBUG(logger, "Old database accounts are left: %s", error.what());
  }
}

void GrantingFix() {
  const tvo_api::Fix fix("fix_db_granting", true);
  if (!fix) return;
  // IN instead of a join gives a server once, however many databases it has: 40 databases, one
  // note. Servers without any are left out.
  const auto servers = tvo_db::GetCache()->Query(
      "SELECT id FROM db_server WHERE type = 'mysql' AND id IN (SELECT db_server FROM db_assign)");
  for (; !servers->Eof(); servers->Next()) NoteGranting(servers->AsString(0));
}

void HostsFix() {
  const tvo_api::Fix fix("fix_db_hosts", true);
  if (!fix) return;
  const auto databases = tvo_db::GetCache()->Query(
      "SELECT db_server, db_assign.name FROM db_assign JOIN db_server ON db_server.id = db_server"
      " WHERE type = 'mysql' AND host <> 'localhost'");
  for (; !databases->Eof(); databases->Next()) NoteHosts(databases->AsString(0), databases->AsString(1));
}

}  // namespace tvopriv_action_database
