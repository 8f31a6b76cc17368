#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>
#include <storage/storage.h>
#include <tvoapi/autotask.h>
#include <tvoapi/convert.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unsent.h>
#include <tvoapi/userrights.h>
#include <tvodb/tvodb.h>

#include "access.h"
#include "folder.h"
#include "form.h"

namespace backup2 {
namespace {

using tvo_api::Session;

/// A storage that is left: what is kept of its log-in goes once that is final.
class LeaveStorage : public axo_job::SafeJob {
 public:
  explicit LeaveStorage(const BackupToken& token) : token_(token) {}

 private:
  void onCommit() override { ForgetLogin(token_); }

  const BackupToken token_;
};

/// Users whose backups go to a storage of their own.
StringVector OwnStorages() {
  StringVector names;
  for (const auto rows =
           tvo_db::GetCache()->Query("SELECT name, backup_token FROM users WHERE backup_token IS NOT NULL");
       !rows->Eof(); rows->Next())
    if (BackupToken(rows->AsString("backup_token"))) names.push_back(rows->AsString("name"));
  return names;
}

template <class... Args>
void DropQueue(const std::string& condition, const Args&... args) {
  const auto db = tvo_db::GetCache();
  db->Query("DELETE FROM backup_queue" + condition, args...);
  db->ClearCache("backup_queue");
}

void SwitchOff(Session& ses, const Choice& now) {
  if (now.token) new LeaveStorage(now.token);
  if (now.user) {
    if (!now.user->Backup) DropQueue(" WHERE name = ?", now.user->Name);
    now.user->BackupType.SetNull();
    now.user->BackupToken.SetNull();
    now.user->Post();
  } else {
    const auto others = OwnStorages();
    DropQueue(others.empty() ? "" : tvo_db::Sql(" WHERE name NOT IN (?)", others));
    // Whoever goes on one day may have no other copy of the password, and the older backups open by nothing else.
    BackupToken left("");
    left.SetParam("arch_password", now.token.GetParam("arch_password"));
    axo_cf::SetParam("BackupToken", left.Str());
    ses.Ok(Session::OkTop);
  }
  if (!HasBackup() && OwnStorages().empty()) tvo_api::task::Remove(BackupCommand());
}

// -- What the form says. A field that isn't sent stays as it is.

std::string Sent(const Session& ses, const std::string& name, const std::string& old) {
  return ses.Has(name) ? ses.Param(name) : old;
}

/// In bytes; empty for no limit.
std::string GetSizeLimit(const Session& ses, const std::string& old) {
  const auto bytes = tvo_api::GetConverter("bytes", ses.conn.lang());
  const std::string text = str::Trim(Sent(ses, "size_limit", old));
  // The page shows a rounded one, which isn't another one.
  if (text.empty() || text == bytes->Decode(old)) return old == "0" || text.empty() ? "" : old;
  std::string limit = bytes->Encode(text);
  // "1.000 GiB" are a thousand to half of the world. Taken for one, they would have the oldest backups deleted. So
  // would "200", which are bytes.
  const size_t point = text.find('.');
  const bool grouped = point != text.npos && text.find_first_not_of("0123456789", point + 1) == point + 4;
  const bool lacks_unit = limit != "0" && str::Int64(limit) < 1 << 20;
  if (grouped || !test::Numeric(limit) || lacks_unit) throw axo_err::Value("size_limit", text);
  return limit == "0" ? "" : limit;
}

std::string GetCountLimit(const Session& ses, const std::string& old) {
  std::string daily = old, full = str::GetWord(daily, ':');
  full = str::Trim(Sent(ses, "full_count", full));
  daily = str::Trim(Sent(ses, "daily_count", daily));
  for (const auto& [name, count] : {std::pair{"full_count", full}, {"daily_count", daily}})
    if (std::string copy = count; !copy.empty() && !test::Numeric(copy)) throw axo_err::Value(name, count);
  // Without the colon it would be the number of full ones.
  return full.empty() && !daily.empty() ? ":" + daily : str::Append(full, daily, ":");
}

/// Whether the form means the log-in that the storage has: a code of a consent page is good only once, and a password
/// that has put our key on an SSH server isn't kept.
bool KeepsLogin(const Session& ses, const std::string& type, const BackupToken& old) {
  if (old.Type() != type) return false;
  if (TakesCode(type)) return !old.GetParam("token").empty() && ses.Param("code_" + type).empty();
  const std::string port = ses.Param("port_ssh");
  return type == "sftp" && ses.Param("auth_type") == "bypassword" && ses.Param("passwd").empty() &&
         GetSshUrl(ses) == old.GetParam("url") && (port.empty() ? "22" : port) == old.GetParam("port");
}

BackupToken ReadToken(const Session& ses, const std::string& type, const BackupToken& old) {
  BackupToken token = old;
  if (KeepsLogin(ses, type, old)) {
    token.DropParam("path");
    token.SetParam("path", ses.Param("path_" + type));
  } else {
    token = GetToken(ses);
  }
  token.SetParam("type", type);
  if (type == "ftp" && old.Type() == type && token.GetParam("mode").empty())
    token.SetParam("mode", old.GetParam("mode"));
  const std::string password = str::base64::Encode(ses.Param("arch_password"));
  if (!ses.Has("arch_password"))
    token.SetParam("arch_password", old.GetParam("arch_password"));
  else if (password.empty())
    token.DropParam("arch_password");
  else
    token.SetParam("arch_password", password);
  return token;
}

void TestStorage(Session& ses, BackupToken& token) {
  if (token.Type() == "ftp") {
    token.SetParam("mode", "passive");
    try {
      return _CheckStorage(ses, token);
    } catch (const std::exception&) {  // it is in the log
      token.SetParam("mode", "active");
    }
  }
  _CheckStorage(ses, token);
}

// -- What lies here of the backups in a storage.

std::string ListFolder(const Choice& now) {
  const std::string panels = "var/backup/panvera";
  return now.user ? axo_file::ConcatPath(panels + ".private", now.user->Name) : panels;
}

void ForgetDownloads(const std::string& folder) {
  StringVector entries;
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (str::EndsWith(dir.name(), ".tar.gz")) entries.push_back(dir.FullName());
  for (const auto& entry : entries) new axo_job::RemoveFile(entry);
}

void StartCopyServer(const Choice& now, const Choice& next, const std::string& folder, bool rescan) {
  const std::string user = now.user ? std::string(now.user->Name) : "";
  StringVector params{"--server"};
  const auto add = [&](const std::string& option, const std::string& value) {
    if (!value.empty()) params.insert(params.end(), {option, value});
  };
  add("--storage", user);
  if (rescan) params.push_back("--rescan");
  add("--size-limit", next.size_limit);
  add("--count-limit", next.count_limit);
  add("--path", folder);
  // A customer's own server may be as slow as he likes: nobody but he waits for it.
  axo_task::LongTask("sbin/backup2_copy", user, str::Append("backup2", user, "#"))
      .SetEnv("BACKUP_TOKEN", next.token.Str())
      .SetEnv("BACKUP_COMMAND_PREFIX", axo_cf::GetParam("BackupCommandPrefix"))
      .SetParams(params)
      .Start(axo_task::AtCommit | axo_task::Restart);
}

// -- Storing.

void KeepExcluded(const Session& ses, const std::string& field, const std::string& path) {
  if (!ses.Has(field)) return;
  if (const std::string text = ses.Param(field); text.empty())
    new axo_job::RemoveFile(path);
  else
    new axo_job::CreateFile(path, text);
}

void Store(Session& ses, const Choice& now, const Choice& next) {
  std::string list = "backup2.superlist";
  if (now.user) {
    list = "backup2.list";
    if (next.size_limit.empty())
      now.user->BackupSizeLimit.SetNull();
    else
      now.user->BackupSizeLimit.Set(next.size_limit);
    now.user->BackupCountLimit = next.count_limit;
    now.user->BackupToken = next.token.Str();
    now.user->Post();
  } else {
    axo_cf::SetParam("BackupCountLimit", next.count_limit.empty() ? Unlimited : next.count_limit);
    axo_cf::SetParam("BackupSizeLimit", next.size_limit);
    axo_cf::SetParam("BackupToken", next.token.Str());
    KeepExcluded(ses, "exclude_files", "etc/panvera_backup2.exclude");
    KeepExcluded(ses, "exclude_db", "etc/panvera_backup2.exclude_db");
  }
  if (tvo_api::HasAction(list)) ses.Ok(Session::OkList, "func=" + list);
}

void SwitchOn(Session& ses, const Choice& now) {
  if (const std::string files = ses.Param("exclude_files"); !now.user && !AreRelativePaths(files))
    throw axo_err::Value("exclude_files", files, "relativepath", "");
  Choice next = now;
  next.size_limit = GetSizeLimit(ses, now.size_limit);
  next.count_limit = GetCountLimit(ses, now.count_limit);
  ScheduleBackups();
  next.token = ReadToken(ses, GetStorageType(ses.Param("storage_type")), now.token);
  if (!now.user) KeepClaim(now.token, next.token);

  // Each looks only for what it has itself.
  const bool moved = !(now.token == next.token && next.token == now.token);
  if (moved) TestStorage(ses, next.token);
  if (moved && !now.user) ClaimFolder(ses, next.token);
  const std::string folder = ListFolder(now);
  if (moved) {
    ForgetLists(folder);
    if (now.token) new LeaveStorage(now.token);
  }
  const axo_file::Attrs attrs(0700);
  if (!axo_file::Exists(folder)) new axo_job::CreateDir(folder, &attrs);

  const bool rescan = moved || ses.Checked("rescan");
  const bool resized = !next.size_limit.empty() && next.size_limit != now.size_limit;
  if (rescan || resized || next.count_limit != now.count_limit) {
    StartCopyServer(now, next, folder, rescan);
    // Those who wait, or are being saved now, stay: the night's run goes on.
    if (moved && !now.user) DropQueue(" WHERE status = 1 AND in_queue = 'off'");
  }
  if (now.token.Hash() != next.token.Hash()) ForgetDownloads(folder);
  Store(ses, now, next);
}

}  // namespace

void ActionBackupSettings::Set(Session& ses, const std::string&) const {
  const Choice now(ses);
  // "backup2.rescan" asks for this alone.
  if (ses.conn.isInternal() && ses.Checked("rescan") && !ses.Has("enabled"))
    return StartCopyServer(now, now, ListFolder(now), true);
  // What is kept, and what is left out, holds for the backups of the server itself, too.
  if (!ChoosesStorage(ses)) throw axo_err::Access("function", name());
  tvo_api::RequireAllSeen(ses);
  // A slip in it would show only when the server is lost, and no backup can be opened.
  if (ses.Has("arch_confirm") && ses.Has("arch_password") && ses.Param("arch_confirm") != ses.Param("arch_password"))
    throw axo_err::Value("arch_confirm", "");
  if (ses.Checked("take_over"))
    for (const char* limit : Limits)
      if (!ses.Has(limit)) ses.SetParam(limit, "");
  if (now.token) tvo_api::KeepUnsent(ses, [this](Session& form) { Get(form, ""); });
  if (ses.Checked("enabled"))
    SwitchOn(ses, now);
  else
    SwitchOff(ses, now);
}

}  // namespace backup2
