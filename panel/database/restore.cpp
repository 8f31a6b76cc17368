/*
 * Dumps a database into a file, and builds one from a dump under the same name. A restore first
 * holds the name against other requests, then goes one of two ways: a database that has a row is
 * renamed aside and replaced, one without a row is loaded and then recorded. Both ways fill the
 * new database through a temporary account. Notes on disk precede the changes that a kill could
 * leave half done, and jobs undo the work when the request fails, so the order of notes, jobs and
 * server calls matters throughout. The short functions at the end turn a refused hold into the
 * "restoring" error.
 */
#include "restore.h"

#include <libaxo/axojob_safe.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "accounts.h"
#include "holds.h"
#include "repair.h"

namespace tvopriv_action_database {
namespace {

using axo_file::safe::Folder;

/// The folder in which all files of a user lie.
std::string TopFolder(const OwnerCursor& owner) {
  // A home of /x/u1/data gives /x/u1, so that files beside "data" count as the user's too; a home
  // of /x/u1 is itself the top.
  const std::string home = axo_file::GoodPath(owner->Home);
  const auto [above, last] = axo_file::SplitPath(home);
  return last == "data" ? above : home;
}

/// The account as which a dump runs.
dbms::RestoreParams Loader(const std::string& owner, const std::string& name, const std::string& path) {
  // Nothing is created on the server here, that is left to Load. Each call draws a new name and
  // password, so one object has to serve a whole restore.
  dbms::RestoreParams params;
  params.dbuser = dbms::TemporaryUserName();
  params.dbpass = dbms::TemporaryPassword();
  params.dbname = name;
  params.filename = path;
  params.owner = owner;
  params.Validate();
  return params;
}

/// The repair counts on the order: as long as the loader's account exists, the old database is whole under its other
/// name.
void Load(const Driver& driver, dbms::RestoreParams& loader, const std::string& charset) {
  // The account comes before the database and goes after the last statement of the dump. When
  // Restore throws, DropUser is skipped, and the account still marks the new database as
  // unfinished.
  driver->CreateUser(loader.dbuser, loader.dbpass, false);
  // The name has to be free by now: Replace has renamed the old database away, and for Add it has
  // passed CheckNewDatabaseName.
  driver->CreateDatabase(loader.dbname, charset);
  StringSet privileges;
  driver->GetAllPermissions(privileges);
  driver->SetPermissions(loader.dbname, loader.dbuser, privileges, true, {});
  driver->Restore(loader);
  driver->DropUser(loader.dbname, loader.dbuser);
}

/// On PostgreSQL a database without another user stays its loader's. The owner can then rename that account, and give
/// it a password.
void RecordLoader(const Driver& driver, const DatabaseCursor& database, const dbms::RestoreParams& loader) {
  // Reached only on servers without multiuser access, and from Replace only when no account was
  // kept.
  const std::string server_id = database->Server.AsString();
  SetUserOwner(server_id, loader.dbuser, database->Owner.AsString());
  SetUserPassword(server_id, loader.dbuser, loader.dbpass);
  new jDropUserPassword(driver, server_id, loader.dbuser);
}

/// After the undo of what the loader has made, and before the old database gets its name back.
class jRestoreFailed : public axo_job::SafeJob {
 public:
  jRestoreFailed(std::string server_id, std::string name) : server_id_(std::move(server_id)), name_(std::move(name)) {}

 private:
  void onRollback() override { NoteFailedRestore(server_id_, name_); }

  const std::string server_id_, name_;
};

/// One that the server has lost: empty, and with the rights that its users had.
void MakeAgain(const Driver& driver, const DatabaseCursor& database) {
  // Leaves Replace a database that it can rename aside like any other. The rights are collected
  // before the creation and set again after it.
  const std::string name = database->Name;
  std::map<std::string, Rights> former;
  for (const auto& user : FormerUsers(driver, database)) {
    former[user] = RightsOf(driver, name, user);
    // A new database revokes them for good, and this is undone when its restore fails.
    if (driver->HasUserPermissions()) driver->SetPermissions(name, user, {}, false, {});
  }
  // The lost database can't be asked for its character set any more, so the server's best one is
  // taken.
  driver->CreateDatabase(name, BestCharset(driver));
  for (const auto& [user, rights] : former)
    driver->SetPermissions(name, user, rights.privileges, rights.remote, rights.hosts);
}

// Expects the database to exist on the server and its name to be held by this request. The old one
// stays whole under `aside` until the new one is loaded and has its rights.
void Replace(const Driver& driver, const DatabaseCursor& database, dbms::RestoreParams& loader, bool keep_users) {
  const std::string name = database->Name, server_id = database->Server.AsString();
  // Read before the renaming, while the name still means the old database.
  const std::string charset = driver->GetCharset(name);

  // Four random bytes make eight hex digits, as in "backup1f09a3c7".
  const std::string aside = "backup" + str::hex::Encode(str::Random(4));
  HoldName(Kind::Database, server_id, aside);
  // Has to be noted before the renaming: a kill between the two would otherwise leave the data
  // under a random name that nothing records.
  NoteRestore(driver, server_id, name, aside, loader.dbuser);
  driver->RenameDatabase(name, aside);
  // Jobs are rolled back last first. Created between the renaming and the load, this one runs at
  // just the point that its class needs.
  new jRestoreFailed(server_id, name);
  Load(driver, loader, charset.empty() ? BestCharset(driver) : charset);
  // Only now: meanwhile one may have got another name, by another database that it uses.
  const StringSet own = OwnUsers(driver, ServerOf(database), database->Owner.AsString(), {aside});
  // With own accounts A and B, of which only B fails IsValidName, `kept` is {B} without keep_users
  // and {A, B} with it.
  StringSet kept = own;
  if (!keep_users) std::erase_if(kept, IsValidName);  // nobody could make the others anew
  driver->GiveBack(loader, kept);
  // The first one gets the other triggers and routines, and they run with his rights.
  const std::string first = MostPrivileged(driver, aside, kept);
  // The others keep their order: A, B, C with C as the first become C, A, B.
  StringVector users(kept.begin(), kept.end());
  std::ranges::stable_partition(users, [&](const auto& user) { return user == first; });
  for (const auto& user : users) {
    // Read from the old database, since the new one has none of these rights yet.
    const Rights rights = RightsOf(driver, aside, user);
    driver->SetPermissions(name, user, rights.privileges, rights.remote, rights.hosts);
  }
  driver->PassGrants(aside, name, own);
  // The old database has to go last, as the rights and grants above are still read from it.
  driver->DropDatabaseAndUsers(aside, own);
  if (!keep_users) new jCheckAndDropUserPasswd(driver, aside, server_id, own);
  if (kept.empty() && !driver->HasMultiuserAccess()) RecordLoader(driver, database, loader);
}

// The row is posted only after the load, which may take very long. Until then the note alone tells
// that the database and its loader are the panel's.
DatabaseCursor Add(const Driver& driver, const ServerCursor& server, const OwnerCursor& owner,
                   dbms::RestoreParams& loader, const std::string& charset) {
  NoteDatabase(server->Id.AsString(), loader.dbname, {loader.dbuser});
  StringSet known;
  driver->GetCharsets(known);
  // A character set that the server doesn't list is replaced by an empty one, not refused.
  Load(driver, loader, known.contains(charset) ? charset : "");
  const auto database = tvo_db::GetCache()->Get<DbAssign>();
  database->New();
  database->Name = loader.dbname;
  database->Owner = owner->Id;
  database->Server = server->Id;
  database->Post();
  // Checked after Post, so that the new row is there to be counted.
  tvo_limit::CheckLimit(owner, "db");
  if (driver->HasMultiuserAccess()) return database;
  // Only here does the loader become an account of the owner, hence the second limit below.
  RecordLoader(driver, database, loader);
  tvo_limit::CheckLimit(owner, "db_users");
  return database;
}

// Reads the row afresh, because the caller's cursor dates from before the hold. Comparing the Id
// also catches a database that was dropped and made again under its name: row 5 was read, row 9 is
// there now. The owner is shared first, so that what is read next stays true.
void ShareOwner(const DatabaseCursor& database, const std::string& name) {
  const std::string server_id = database->Server.AsString(), owner_id = database->Owner.AsString();
  const auto now = tvo_db::GetCache()->Get<DbAssign>();
  if (!ShareName(Kind::Owner, server_id, owner_id) || !now->FindByName(name, server_id) ||
      now->Id.AsString() != database->Id.AsString() || now->Owner.AsString() != owner_id)
    throw axo_err::Error("dbms", "restoring", name);
}

}  // namespace

Folder DumpFolder(const OwnerCursor& owner) {
  const Folder top(TopFolder(owner));
  if (!top) throw axo_err::Error("no_dump_path");
  return top.MkFolder(".dumpfiles");
}

void DumpInto(const DatabaseCursor& database, const std::string& path) {
  const std::string name = database->Name, server_id = database->Server.AsString();
  RefuseWhileRestored(server_id, name);
  // Else a backup would keep the new one, which is half loaded.
  if (AwaitsOldDatabase(server_id, name)) throw axo_err::Error("dbms", "restoring", name);
  const auto driver = Connect(ServerOf(database));
  if (!driver->DatabaseExists(name)) throw axo_err::Missed("database", name);

  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(database->Owner.AsString());
  const auto [above, file] = axo_file::SplitPath(axo_file::GoodPath(path));
  const std::string top = TopFolder(owner);
  // The added slashes make only whole folder names match: with a top of /x/u1, /x/u1 and /x/u1/a
  // are his, /x/u10 isn't. An empty top is ruled out, as "/" would match every absolute path.
  const bool his = !top.empty() && (above + "/").starts_with(top + "/");
  // A folder below the top is opened by way of the top; the top itself needs no such step.
  const Folder folder = !his || above == top ? Folder(above) : Folder(top).GetFolder(above);
  if (!folder) throw axo_err::Missed("path", above);
  const auto attrs = his ? axo_file::Attrs(0600, owner->Uid, owner->Gid) : axo_file::Attrs(0600);
  const std::string reader = dbms::TemporaryUserName();
  // The reader is never recorded as anybody's account, so after a kill in the middle of a dump the
  // note gets it dropped.
  NoteAccount(database, reader);
  // Stands before the file is made, so that a dump that breaks off is covered as well.
  new axo_job::safe::RemoveFile(folder, file);
  driver->DumpTo(owner->Name, name, folder.MkFile(file, attrs).fd(), reader);
}

void RestoreDatabase(const ServerCursor& server, const OwnerCursor& owner, const std::string& name,
                     const std::string& path, bool keep_users, const std::string& charset) {
  const std::string server_id = server->Id.AsString();
  auto database = tvo_db::GetCache()->Get<DbAssign>();
  const bool known = database->FindByName(name, server_id);
  if (known && database->Owner.AsString() != owner->Id.AsString()) throw axo_err::Error("dbms", "db_exists", name);
  // With a row, the row is checked again under the hold. Without one only the name is held, and
  // CheckNewDatabaseName has to follow the hold for its answer to last.
  known ? KeepDatabase(database, name) : KeepDatabase(server_id, name);
  // Else the old database would come back in place of this one.
  if (AwaitsOldDatabase(server_id, name)) throw axo_err::Error("dbms", "restoring", name);
  const auto driver = Connect(server);
  if (!known) CheckNewDatabaseName(driver, name, server_id);

  // Validated before anything on the server changes.
  auto loader = Loader(owner->Name, name, path);
  if (known) {
    if (!driver->DatabaseExists(name)) MakeAgain(driver, database);
    Replace(driver, database, loader, keep_users);
  } else {
    database = Add(driver, server, owner, loader, charset);
  }
  // Both ways may have given rights to accounts, or made one. An owner who isn't active must not
  // get working accounts by a restore, so this comes last.
  if (!IsActive(owner->Id.AsString())) SwitchUsers(driver, database, false);
}

// Loads nothing: the parameters serve to describe the dump. It takes the owner's accounts as they
// are now, so those that are to get something back must exist before the call.
void GiveBackDefiners(const ServerCursor& server, const OwnerCursor& owner, const std::string& name,
                      const std::string& path) {
  const auto database = DatabaseByKey(DatabaseKey(name, server->Name));
  if (database->Owner.AsString() != owner->Id.AsString()) throw axo_err::Error("dbms", "db_exists", name);
  KeepDatabase(database, name);
  const auto driver = Connect(server);
  driver->GiveBack(Loader(owner->Name, name, path), OwnUsers(driver, database));
}

bool IsBeingRestored(const std::string& server_id, const std::string& name) {
  return IsHeldByAnother(Kind::Database, server_id, name);
}

void RefuseWhileRestored(const std::string& server_id, const std::string& name) {
  if (IsBeingRestored(server_id, name)) throw axo_err::Error("dbms", "restoring", name);
}

void KeepDatabase(const std::string& server_id, const std::string& name) {
  if (HoldName(Kind::Database, server_id, name) == Hold::Refused) throw axo_err::Error("dbms", "restoring", name);
}

void KeepDatabase(const DatabaseCursor& database, const std::string& name) {
  KeepDatabase(database->Server.AsString(), name);
  ShareOwner(database, name);
}

// The hold knows only server and account, so two requests exclude each other even when they come
// through different databases.
void KeepAccount(const DatabaseCursor& database, const std::string& user) {
  if (HoldName(Kind::Account, database->Server.AsString(), user) == Hold::Refused)
    throw axo_err::Error("dbms", "restoring", database->Name);
}

// The name is held before the row is read again; the other way round it could change between the
// two.
void ShareDatabase(const DatabaseCursor& database) {
  const std::string name = database->Name;
  if (!ShareName(Kind::Database, database->Server.AsString(), name)) throw axo_err::Error("dbms", "restoring", name);
  ShareOwner(database, name);
}

}  // namespace tvopriv_action_database
