/*
 * Decides who may use which stored backup, and deletes backups through a helper program. The
 * questions of access are answered from the caller's level, the name of the side file and what is
 * written in it. Begin starts a deletion and Finish waits for its result, logs a failure and drops
 * the kept download; DeleteUserBackups runs several such pairs at once. DeletedToCreatedInfo
 * changes side files instead, to give a returned user his backups again.
 */
#include "stored.h"

#include <backup_common/kit/journal.h>
#include <backup_common/kit/side_files.h>
#include <core/backup/pieces.h>
#include <core/backup/state.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <deque>

namespace tvopriv_action_backup2 {

const std::string AdminData = "var/backup/panvera";

namespace {

axo_log::Module logger("backup", "panvera");

/// A storage far away answers slowly, and a day may have thousands of backups.
constexpr std::size_t DeletedAtOnce = 8;

// A deletion under way. The side file's name is kept with it because Finish takes the user and the
// date from that name.
struct Deletion {
  std::string info_file;
  axo_proc::Execute program;
};

Deletion Begin(const backup2::BackupToken& token, const std::string& info_file) {
  axo_proc::Execute program({"sbin/backup2_copy", "--delete", info_file, "--force"}, axo_proc::Execute::OutAndErr);
  // The token goes by the environment, not among the arguments.
  return {info_file, program.SetEnv("BACKUP_TOKEN", token.Str()).Run()};
}

bool Finish(Deletion deletion) {
  const std::string output = deletion.program.Str();
  const int status = deletion.program.Result();
  if (status != 0) AXO_LOG(logger, WARNING, "Cant delete backup %d. Output: %s", status, output.c_str());
  const std::string name = axo_file::Name(deletion.info_file);
  const std::string user = backup2::GetUserName(name), date = backup2::GetDate(name);
  // The kept download goes whatever the status was.
  DeleteCache(date, user);
  // The download of a "custom" backup can be kept under today's date too, so that name is cleared
  // as well.
  if (date == "custom") DeleteCache(axo_date::Date().AsDate(), user);
  return status == 0;
}

}  // namespace

std::string GetOwner(const tvo_api::Authen& caller) {
  // Administrators below Super keep their own name here, and so don't reach the server's backups.
  return caller.level() >= axo_access::Super ? "root" : caller.name();
}

// A customer with a storage of his own gets that token. With an empty one he falls through to the
// panel's, as everybody else does.
backup2::BackupToken GetStorageToken(const tvo_api::Authen& caller) {
  if (caller.level() == axo_access::User) {
    const backup2::BackupToken own(tvo_db::GetCache()->Get<tvo_db::User>(caller.ext("id"))->BackupToken);
    if (own) return own;
  }
  return backup2::BackupToken(axo_cf::GetParam("BackupToken"));
}

bool IsForSuper(const tvo_api::Session& ses, const std::string& user) {
  return user == "root" && ses.auth.level() < axo_access::Super;
}

bool IsHidden(tvo_api::HiddenUsers& hidden, const std::string& user, const std::string& info_file) {
  // The side file is read only if the caller has hidden users at all, which spares the others a
  // file access for each row.
  return hidden.Has(user, axo_access::User) || (hidden.Any() && !backup2::IsHis(backup2::GetInfo(info_file)));
}

// "2026-01-04/ann" gives that date and ann; a plain "ann" takes its date from plid. Both parts are
// checked before InfoFile makes a path of them. A hidden user is reported as missing, not as
// forbidden, so the answer doesn't tell that he exists.
Chosen::Chosen(const tvo_api::Session& ses, const std::string& elid) : user(elid), date(ses.Param("plid")) {
  if (elid.find('/') != std::string::npos) date = str::GetWord(user, '/');
  if (!backup2::IsSafeName(user)) throw axo_err::Value("elid", elid);
  if (!backup2::CheckDate(date)) throw axo_err::Value("plid", date);
  if (tvo_api::HiddenUsers hidden(ses); IsHidden(hidden, user, InfoFile())) throw axo_err::Missed("elid", elid);
  if (IsForSuper(ses, user)) throw axo_err::Access("backup", user);
}

std::string Chosen::InfoFile() const {
  return backup2::GetInfoFile(AdminData, user, date);
}

bool IsShown(const std::string& info_file) {
  const std::string name = axo_file::Name(info_file);
  const std::size_t mark = name.find('#');
  // A name without "#" is shown, and so is one with "#." as in "ann#.info"; "ann#node2.info" is
  // not. A "#" at the very end compares an empty piece with "." and gives false.
  return mark == std::string::npos || name.compare(mark + 1, 1, ".") == 0;
}

bool IsDar(const StringMap& info) {
  const auto last = info.find("last-slice");
  return last != info.end() && str::EndsWith(last->second, ".dar");
}

// Without a recorded hash the answer is no: nothing says that another password was used.
bool NeedsPassword(const StringMap& info, const std::string& hash) {
  const auto made_with = info.find("key_hash");
  return made_with != info.end() && made_with->second != hash;
}

void CheckUserAccess(const tvo_api::Session& ses, const std::string& backup) {
  if (ses.auth.level() >= axo_access::Admin) return;
  std::string date = backup;
  if (!backup2::CheckDate(date)) throw axo_err::Missed("backup", ses.Param("elid"));
  const std::string user = ses.auth.name();
  const std::string info_file = backup2::GetInfoFile(backup2::GetLocalDir(ses.auth), user, backup);
  // Not const, since the lookup of "last-slice" below may add an empty entry.
  StringMap info = backup2::GetInfo(info_file);
  if (info.empty() || !backup2::IsHis(info)) throw axo_err::Missed("backup", ses.Param("elid"));
  const std::string archive = axo_file::Name(info["last-slice"]);
  // The side file may lie in the caller's folder and still name an archive of somebody else, so
  // the owner is read from the archive's name too.
  if (backup2::GetUserName(archive) != user) throw axo_err::Access("backup", ses.Param("elid"));
}

bool DeleteUserBackup(const backup2::BackupToken& token, const std::string& info_file) {
  return Finish(Begin(token, info_file));
}

// Keeps at most DeletedAtOnce programs running and always waits for the oldest. An empty list
// gives true.
bool DeleteUserBackups(const backup2::BackupToken& token, const StringVector& info_files) {
  std::size_t deleted = 0, failed = 0;
  std::deque<Deletion> running;
  const auto wait = [&] {
    // The condition picks the counter that is raised, and Finish has ended before pop_front drops
    // the moved entry.
    ++(Finish(std::move(running.front())) ? deleted : failed);
    running.pop_front();
  };
  for (const std::string& info_file : info_files) {
    // With 20 files and a dead storage, the ninth file waits for the first. At the sixteenth 8
    // have failed, so the loop ends with 15 started and 5 never tried. A single success before
    // that lifts the limit.
    if (running.size() == DeletedAtOnce) wait();
    // A storage that can't be reached would keep the request for a minute each.
    if (!deleted && failed == DeletedAtOnce) break;
    running.push_back(Begin(token, info_file));
  }
  while (!running.empty()) wait();
  return failed == 0;
}

void DeleteCache(const std::string& date, const std::string& user) {
  // Has to match the name under which the download is kept: for ann and 2026-01-04 the digest is
  // that of "ann2026-01-04", and the file lies in her folder of that date.
  const std::string digest = str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(user + date).Str());
  axo_file::RemoveFile(axo_file::ConcatPath(AdminData, user, date) + "/" + user + "." + digest + ".tar.gz");
}

void DeletedToCreatedInfo(const std::string& user, const std::string& deleted) {
  if (user.empty()) return;  // it stands for all
  const std::string now = axo_date::DateTime().AsDateTime();
  const backup2::BackupToken token(axo_cf::GetParam("BackupToken"));
  StringVector info_files;
  backup2::GetInfoFiles(info_files, AdminData, false, user, "");
  for (const std::string& info_file : info_files) {
    const StringMap old = backup2::GetInfoToChange(info_file);
    StringMap info = old;
    // The brackets add an empty entry where there is none, so with an empty `deleted` files
    // without a mark pass too. The erase takes the entry out again.
    if (info["deleted"] != deleted) continue;
    info.erase("deleted");
    // Keeps a "created" that is there already. A file that had it and no mark is then equal to
    // `old` and isn't written.
    info.try_emplace("created", now);
    if (info == old) continue;
    backup2::ChangeInfo(info_file, info);
    if (token.Type() != "node") backup2::StartCopy("--update", info_file);
  }
}

}  // namespace tvopriv_action_backup2
