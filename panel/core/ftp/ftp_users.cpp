/*
 * Keeps the FTP server's accounts in step with the rows of "ftp_users". Publish, RenameOnServer
 * and Withdraw note a login on disk before they touch the server, and RepairAccountsAtStart
 * settles from the rows whatever a kill left half done. NoteUnserved and CatchUpWithOwners bridge
 * a time without a server through a file of logins. Except for NoteUnserved, whatever changes the
 * server needs a registered back-end, for interface() is used without a null check.
 */
#include "ftp_users.h"

#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/execute.h>
#include <tvoapi/unfinished.h>
#include <tvodb/tvodb.h>

#include "backend.h"

namespace tvopriv_action_ftp_user {
namespace {

constexpr char NoteKind[] = "ftp_user", Unserved[] = "var/ftp_unserved";

}  // namespace

FTPUsers::FTPUsers()
    : Table("ftp_users"),
      Active(this, "active"),
      Enabled(this, "enabled"),
      Home(this, "home", 255),
      Password(this, "password", tvo_db::GetPrivateKey()),
      DeprPassword(this, "depr_password", 64),
      Hash(this, "hash"),
      Users(this, "users", axo_db::ReferenceType::Cascade) {
  Name.SetGlobalSearchIndex();
  AddIndex(axo_db::IndexType::Plain, Users);
  using Columns = std::initializer_list<axo_db::Field*>;
  // Name, Home and Active are left out, as a form may fill them.
  for (const auto column : Columns{&Id, &Enabled, &Password, &DeprPassword, &Hash, &Users})
    column->info().access_write = axo_access::AccessNone;
  for (const auto column : Columns{&Id, &Password, &DeprPassword, &Hash})
    column->info().access_read = axo_access::AccessNone;
}

bool FTPUsers::CheckAccess(int level, const std::string& user) {
  if (level >= axo_access::Admin) return true;
  const auto caller = tvo_db::GetCache()->Get<tvo_db::User>();
  // Digits alone are taken as an id, so "1001" is never looked up as a name.
  if (user.find_first_not_of("0123456789") == std::string::npos) {
    caller->Assert(user);
  } else {
    caller->AssertByName(user);
  }
  return level == axo_access::User && caller->Id == Users;
}

std::shared_ptr<tvo_db::User> FTPUsers::Owner() const {
  return tvo_db::GetCache()->Get<tvo_db::User>(Users.AsString());
}

// `rest` enters the statement as it stands, so values in it have to be put in by tvo_db::Sql. The
// names are collected before returning, so callers can change rows while they go through them.
StringVector Logins(const std::string& rest) {
  StringVector names;
  for (auto rows = tvo_db::GetCache()->Query("SELECT name FROM ftp_users " + rest); !rows->Eof(); rows->Next())
    names.push_back(rows->AsString(0));
  return names;
}

void Publish(const Account& account) {
  auto owner = account->Owner();
  tvo_api::NoteUnfinished(NoteKind, account->Name);
  ftp_user::interface()->Update(owner, account->Name, account->Password, account->Hash, account->Home);
}

void RenameOnServer(const std::string& old_name, const std::string& new_name) {
  // Both names are noted because a kill can leave either on the server. If the row still has the
  // old name, the repair publishes that one and deletes the new; if the rename was committed, the
  // other way round.
  tvo_api::NoteUnfinished(NoteKind, old_name);
  tvo_api::NoteUnfinished(NoteKind, new_name);
  ftp_user::interface()->Rename(old_name, new_name);
}

// Whoever is just logging in is named in a process's title only a moment later, so the command runs after a second.
// Titles can be anybody's: the owner can lose none but his own processes.
void CutOff(const Account& account, const std::string& name) {
  const int uid = account->Owner()->Uid;
  const std::string title = axo_proc::Escape("^" + ftp_user::interface()->Title(name));
  // Uid 0 would aim at root's processes. The final "|| :" is there because pkill reports failure
  // when nothing matches.
  if (uid > 0) tvo_api::ExecuteOnCommit("pkill -KILL -U " + str::Str(uid) + " -f " + title + " || :");
}

void Withdraw(const Account& account, const std::string& name) {
  auto owner = account->Owner();
  tvo_api::NoteUnfinished(NoteKind, name);
  ftp_user::interface()->Delete(owner, name, account->Home);
  CutOff(account, name);
}

void DropFormerAccounts(const std::string& home) {
  const std::string inside = axo_file::GoodPath(home) + "/";
  auto nobody = tvo_db::GetCache()->Get<tvo_db::User>();
  for (const auto& [name, folder] : ftp_user::interface()->Folders()) {
    // The slash at both ends keeps neighbours apart: for "/home/ann", the folders "/home/ann" and
    // "/home/ann/www" match, but "/home/anna" doesn't.
    if (!(axo_file::GoodPath(folder) + "/").starts_with(inside)) continue;
    if (tvo_db::GetCache()->Get<FTPUsers>()->Name.Lookup(name)) continue;
    AXO_LOG(ftp_user::logger, WARNING, "The FTP account '%s' to '%s' is from before its owner, and goes", name.c_str(),
            folder.c_str());
    ftp_user::interface()->Delete(nobody, name, "/");
  }
}

// A statement that fails is logged as an error, and where there has never been an FTP server there is no such table.
void NoteUnserved() try {
  // An earlier list is kept, for logins whose rows have gone since then would be missing from a
  // new one.
  if (axo_file::Exists(Unserved)) return;
  const auto cache = tvo_db::GetCache();
  const std::string tables = cache->params().type == "sqlite"
                                 ? "SELECT 1 FROM sqlite_master WHERE name='ftp_users'"
                                 : "SELECT 1 FROM information_schema.tables WHERE table_name='ftp_users'";
  if (!cache->Query(tables)->Eof()) axo_file::Replace(Unserved, str::Join(Logins(), "\n"));
} catch (const axo_err::Error& error) {
  AXO_LOG(ftp_user::logger, ERROR, "No FTP accounts are noted: %s", error.what());
}

void CatchUpWithOwners() try {
  auto nobody = tvo_db::GetCache()->Get<tvo_db::User>();
  for (const auto& name : str::Split<StringVector>(axo_file::ReadE(Unserved), "\n")) {
    const auto account = tvo_db::GetCache()->Get<FTPUsers>();
    const bool known = account->Name.Lookup(name);
    // An account stays if it is inactive anyway or its owner is active. One without a row is only
    // deleted on the server; one with a suspended owner also becomes inactive, while Enabled stays
    // as it was, so that resuming the owner brings it back.
    if (known && (!account->Active || account->Owner()->Active)) continue;
    ftp_user::interface()->Delete(nobody, name, "/");
    if (!known) continue;
    account->Active = false;
    account->Post();
  }
  // Reached only when every login is settled. After an error the file remains and the next start
  // repeats the work, which is harmless since deleting an absent account is no error.
  axo_file::Remove(Unserved);
} catch (const axo_err::Error& error) {
  AXO_LOG(ftp_user::logger, ERROR, "FTP accounts may be open whose owners aren't: %s", error.what());
}

void RepairAccountsAtStart() {
  tvo_api::OnUnfinished(NoteKind, [](const std::string& name, StringMap) {
    const auto account = tvo_db::GetCache()->Get<FTPUsers>();
    // A note can be old, and somebody be making a new account of this name: he holds the row.
    if (account->DbFindForUpdate("name=?", name) && account->Active) return Publish(account);
    auto nobody = tvo_db::GetCache()->Get<tvo_db::User>();
    // Serves both a login without a row and one whose row is inactive.
    ftp_user::interface()->Delete(nobody, name, "/");
  });
}

}  // namespace tvopriv_action_ftp_user
