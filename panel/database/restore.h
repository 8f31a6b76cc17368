#pragma once
#include <database/common.h>

#include <string>

/// Dump files, and loading them in place of a database.
namespace tvopriv_action_database {

/// ".dumpfiles" beside or in a user's home; it is made when it is missing.
axo_file::safe::Folder DumpFolder(const OwnerCursor& owner);

/// Dumps a database into a new file, which goes with a rollback. Among the owner's own files it becomes his, and no
/// link leads out of them; any other place is trusted.
void DumpInto(const DatabaseCursor& database, const std::string& path);

/// Makes the database anew from a dump that lies among its owner's files. With `keep_users` his accounts get the rights
/// that they had; other accounts never do. A database that has no row gets one, within the owner's limits, and has that
/// character set if the server knows it. After a failure or a kill the old database is back.
///
/// It takes as long as the dump likes: write no row before it.
void RestoreDatabase(const ServerCursor& server, const OwnerCursor& owner, const std::string& name,
                     const std::string& path, bool keep_users, const std::string& charset = "");

/// What ran with the rights of one of the owner's accounts when the dump was made does so again. RestoreDatabase does
/// it for accounts that the database has.
void GiveBackDefiners(const ServerCursor& server, const OwnerCursor& owner, const std::string& name,
                      const std::string& path);

/// By another request. Also true for the old database that is set aside meanwhile, and for one that is just being made,
/// renamed, handed over or dropped.
bool IsBeingRestored(const std::string& server_id, const std::string& name);
/// Throws "dbms" with "restoring" for such a one.
void RefuseWhileRestored(const std::string& server_id, const std::string& name);
/// The same, and keeps all other requests away until this one's last job has ended. Only what is read of the database
/// after this stays true.
void KeepDatabase(const std::string& server_id, const std::string& name);
/// For a row that was read, and checked, before: also throws when it has got another name or owner since, or when
/// something of its owner's is just being handed over. `name` is the one with which it was read.
void KeepDatabase(const DatabaseCursor& database, const std::string& name);
/// For a change of its accounts: only keeps others from restoring, renaming, handing over or dropping it meanwhile.
void ShareDatabase(const DatabaseCursor& database);
/// For an account that is to change, or to join or leave the database: it may do the same on another one.
void KeepAccount(const DatabaseCursor& database, const std::string& user);

}  // namespace tvopriv_action_database
