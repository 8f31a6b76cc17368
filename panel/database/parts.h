#pragma once

/// What the module's constructor makes besides its three lists. Each stands in the source of that name.
namespace tvopriv_action_database {

/// Follows what is done to users and servers.
void AddEvents();
/// "passdb" and "db.adopt".
void AddPassDb();
/// Both kinds of backup.
void AddBackup();
/// The ways into phpMyAdmin and phpPgAdmin, and "get_dbuser_passwd".
void AddSignIn();
/// The thread that measures databases. It starts when the module's start is committed.
void AddSizeCache();

}  // namespace tvopriv_action_database
