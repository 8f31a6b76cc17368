#pragma once
#include <database/common.h>

#include <string>

/// What a change of a database server notes on disk first (tvoapi/unfinished.h), and what becomes of it at the next
/// start when the panel was killed meanwhile. What is noted counts as the panel's: check before that the name is free.
namespace tvopriv_action_database {

/// Without a row the database is dropped, and with it those of `own_users` that have no other. With one, its owner's
/// accounts are switched on or off as he is.
void NoteDatabase(const std::string& server_id, const std::string& name, const StringSet& own_users = {});
/// The next "db.unfinished" switches all of a customer's accounts on the server as he is: another request may just have
/// gone by what he was, or had, before.
void NoteOwner(const std::string& server_id, const std::string& owner_id);
/// It gets the one of the two names that has a row. Nothing that holds data is dropped.
void NoteDatabaseRename(const Driver& driver, const std::string& server_id, const std::string& from,
                        const std::string& to);
/// For databases that somebody gets with these accounts: others lose their rights on them.
void NoteHandOver(const std::string& server_id, const std::string& owner_id, const StringSet& databases,
                  const StringSet& accounts);
/// For a database that is renamed to `aside` while the account `loader` fills a new one. Unless the restore had begun
/// to commit, the old one comes back.
void NoteRestore(const Driver& driver, const std::string& server_id, const std::string& name, const std::string& aside,
                 const std::string& loader);
/// For the undo of a restore. Should it fail, the loader can be gone, and the new database still stand.
void NoteFailedRestore(const std::string& server_id, const std::string& name);
/// Whether the old database is yet to come back after such a restore or a renaming, which had failed together with its
/// server.
bool AwaitsOldDatabase(const std::string& server_id, const std::string& name);

/// For an account that is made for a database, or joins or leaves it. One that isn't recorded is dropped, and so is one
/// that is left without a database.
void NoteAccount(const DatabaseCursor& database, const std::string& user);
/// For an account of the owner that stays, perhaps under a new name. It gets the recorded name and password, and the
/// rights that it has now.
void NoteAccountChange(const Driver& driver, const DatabaseCursor& database, const std::string& from,
                       const std::string& to);

/// For a server on which customers could let others in by GRANT. The next "db.unfinished" ends that.
void NoteGranting(const std::string& server_id);
/// For a database whose server knew its accounts by this machine's name alone. The next "db.unfinished" lets them in
/// also from its address.
void NoteHosts(const std::string& server_id, const std::string& database);

/// For a row that holds a new password and isn't posted yet. The server gets the one that the row ends up with.
void NoteServerPassword(const ServerCursor& server);

/// For a job that fails after the panel has committed: the notes of its request stay, and are worked off once the
/// server does what it is told.
void KeepNotes();
/// The same for a change that perhaps couldn't be taken back, as when the server was restarted meanwhile.
void KeepNotesOfFailure();

/// For the module's constructor.
void RegisterRepairs();

}  // namespace tvopriv_action_database
