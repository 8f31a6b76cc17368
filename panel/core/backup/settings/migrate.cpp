/*
 * Rewrites backup settings of older forms at the start of the panel and retires one kind of
 * storage. MigrateSettings runs the steps in a fixed order; what they hand on to each other lies
 * in the panel's settings, above all in "BackupToken", which one step builds and the next
 * corrects. Named fixes guard the steps that may not simply be repeated, and failures of most
 * steps end in the log. Separately, the module at the end switches a Yandex storage off and sets a
 * property, by which one event shows a banner until another one turns it off.
 */
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/token.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include "form.h"

namespace backup2 {
namespace {

axo_log::Module logger("main", "panvera");

using str::GetWord;
using str::inpl::Trim;

/// Lets the panel start whatever an old setting holds. `words` has a place for the reason.
template <class F>
void Try(const char* words, const F& step) {
  try {
    step();
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, words, error.what());
  }
}

// The exception is caught inside the scope of the Fix, so to the Fix a failed step ends like one
// that worked.
template <class F>
void Once(const std::string& name, const char* words, const F& step) {
  if (tvo_api::Fix fix(name, true); fix) Try(words, step);
}

/// A storage as it was kept in two settings, its kind and a text whose parts each kind had in its own order.
class TokenConverter : public BackupToken {
 public:
  // The base starts without parameters: Str() gives the storage only after ProcessItem().
  TokenConverter(std::string type, std::string text)
      : BackupToken(""), old_type_(std::move(type)), old_token_(std::move(text)) {}

  // Cuts the old text from a copy, piece by piece, as GetWord takes its word off the string. The
  // chained calls count on C++17, which finishes one link before it evaluates the arguments of the
  // next: "path" gets what GetWord has left over.
  void ProcessItem() {
    Erase();
    SetParam("type", old_type_);
    std::string rest = old_token_;
    if (old_type_ == "local") {
      SetParam("path", rest);
    } else if (old_type_ == "ftp" || old_type_ == "ftps") {
      ReadFtp(rest);
    } else if (old_type_ == "yandex" || old_type_ == "dropbox") {
      SetParam("token", GetWord(rest, ':')).SetParam("path", rest);
    } else if (old_type_ == "amazon") {
      // Cut from the end, since the token has colons of its own: "a:b:c" gives the path "c" and
      // the token "a:b".
      SetParam("path", str::RGetWord(rest, ':')).SetParam("token", rest);
    } else if (old_type_ == "sftp") {
      // An IPv6 address has colons itself, so it ends at "]:" instead. "[::1]:22:k:/d" gives the
      // url "[::1]", with its bracket put back, then port "22", key "k" and path "/d".
      const bool ip6 = rest.find('[') != std::string::npos && rest.find(']') != std::string::npos;
      SetParam("url", ip6 ? GetWord(rest, "]:") + "]" : GetWord(rest, ':')).SetParam("port", GetWord(rest, ':'));
      SetParam("key", GetWord(rest, ':')).SetParam("path", rest);
    } else {
      AXO_LOG(logger, WARNING, "Unknown storage type: '%s'", old_type_.c_str());
    }
  }

 private:
  // The port stands behind the host after a space, not a colon: "h 2121:u:p:/d" gives host "h",
  // port "2121", user name "u", password "p" and path "/d". The scheme comes off first, as its
  // colon would end the host, and is put back into the url.
  void ReadFtp(std::string rest) {
    const std::string scheme = str::StartsWith(rest, "ftp://") ? "ftp://" : "";
    rest.erase(0, scheme.size());
    std::string host, port;
    if (str::StartsWith(rest, "[")) {
      host = GetWord(rest, ']') + "]";
      // Between the bracket and the next colon there is only the port, or nothing: "[::1]:u:p:/d"
      // leaves it empty.
      port = str::Trim(GetWord(rest, ':'));
    } else {
      host = str::Trim(GetWord(rest, ':'));
      if (host.find(' ') != std::string::npos) port = str::RGetWord(host);
    }
    SetParam("username", GetWord(rest, ':')).SetParam("password", GetWord(rest, ':')).SetParam("path", rest);
    SetParam("url", scheme + host).SetParam("port", port);
  }

  const std::string old_type_, old_token_;
};

// An empty old value ends it early, so that a window already stored under the new name isn't
// overwritten with nothing.
void RenameWindow() {
  const std::string old = "BackupTimeIterval";
  axo_cf::AddParam(old, "");
  const std::string window = axo_cf::GetParam(old);
  if (window.empty()) return;
  axo_cf::SetParam("BackupTimeInterval", window);
  axo_cf::SetParam(old, "");
}

// Needs no Fix: an emptied "BackupType" is the sign that the storage has been joined, and later
// starts return at once. Nothing is written before the conversion is through, so an exception in
// it leaves both settings as they were.
void JoinStorage() {
  const std::string type = axo_cf::GetParam("BackupType");
  if (type.empty()) return;
  TokenConverter token(type, axo_cf::GetParam("BackupToken"));
  token.ProcessItem();
  axo_cf::SetParam("BackupType", "");
  axo_cf::SetParam("BackupToken", token.Str());
}

/// An address that began with "ftp://" had been cut at each ":".
void ShiftFtp() {
  const BackupToken old(axo_cf::GetParam("BackupToken"));
  std::string host = old.GetParam("username"), path = old.GetParam("path");
  if (old.Type() != "ftp" || old.GetParam("url") != "ftp" || !str::StartsWith(host, "//")) return;
  BackupToken token("");
  token.SetParam("type", "ftp").SetParam("url", "ftp:" + GetWord(host)).SetParam("port", host);
  token.SetParam("username", old.GetParam("password"));
  token.SetParam("password", GetWord(path, ':')).SetParam("path", path);
  axo_cf::SetParam("BackupToken", token.Str());
}

/// Each account has a file of its own by now.
void NameDriveToken() {
  const std::string folder = "var/tokens", file = axo_file::ConcatPath(folder, "googledrive.token");
  if (!axo_file::Exists(file)) return;
  std::string text = axo_file::Read(file);
  // The account stands in base64 behind the last blank line. Only the copy in memory is cut; the
  // file moves with its whole content.
  const std::string account = str::base64::Decode(str::Trim(str::RGetWord(text, "\n\n")));
  const std::string digest = axo_hash::Hash(axo_hash::htMd5).Update(account);
  axo_file::Move(file, axo_file::ConcatPath(folder, "googledrive." + str::hex::Encode(digest)));
}

/// One number of backups becomes one of full and one of daily ones.
void SplitCount() {
  const std::string count = axo_cf::GetParam("BackupCountLimit");
  // A value with a colon is already split and stays.
  if (count.find_first_not_of("0123456789") != std::string::npos) return;
  const long number = str::Int(count);
  // The odd one goes to the full backups: 7 becomes "4:3", and 1 becomes "1:0", so that a single
  // backup is a full one.
  axo_cf::SetParam("BackupCountLimit", str::Format("%ld:%ld", number - number / 2, number / 2));
}

/// A customer's own storage is never a folder of this server: it is read and written as root.
void CloseFolders() {
  const auto db = tvo_db::GetCache();
  StringVector users;
  for (const auto rows = db->Query("SELECT name, backup_token FROM users WHERE backup_token IS NOT NULL"); !rows->Eof();
       rows->Next()) {
    const std::string type = BackupToken(rows->AsString("backup_token")).Type();
    if (type == "local" || type == "node") users.push_back(rows->AsString("name"));
  }
  // An IN with an empty list would not be valid SQL.
  if (users.empty()) return;
  AXO_LOG(logger, WARNING, "Folders of this server no longer hold backups of: %s", str::Join(users, ", ").c_str());
  db->Query("UPDATE users SET backup_token = NULL, backup_type = NULL WHERE name IN (?)", users);
  // The UPDATE went past the cached records, which would still show the old storage.
  db->ClearCache("users");
}

// -- A storage that was given up.

const std::string Banner = "yandex_disable_banner", Property = "show_yandex_banner";

int UserId(const tvo_api::Session& ses) {
  return static_cast<int>(str::Int(ses.auth.ext("id")));
}

// Administrators go by the property of the server, customers by their own; levels between them see
// nothing. The cheap checks come first and spare other calls the query.
class EventShowYandexBanner : public tvo_api::GlobalEvent {
 public:
  EventShowYandexBanner() : GlobalEvent("show_yandex_banner", Before, "banner") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    const int level = ses.auth.level();
    if (ses.conn.isInternal() || ses.action.type() != "list") return;
    if (level < axo_access::Admin && level != axo_access::User) return;
    if ((level == axo_access::User ? tvo_db::GetUserProp(UserId(ses), Property) : tvo_db::GetProp(Property)) != "on")
      return;
    ses.NewBanner(Banner, tvo_api::Session::Banner::Error)
        .SetLink("backup2.settings&enabled=on", tvo_api::Session::Banner::FormFunc);
    // Has to follow NewBanner directly, as it marks whichever banner is the last in the document.
    ses.xml.GetLastNode("/doc/banner").SetProp("dismiss", "yes");
  }
};

// An administrator's click clears the property of the server, so the banner goes for all
// administrators. A customer clears only his own.
class EventHideYandexBanner : public tvo_api::Event {
 public:
  EventHideYandexBanner() : Event("dismiss", "hide_yandex_banner", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.Param("id") != Banner) return;
    if (ses.auth.level() >= axo_access::Admin) tvo_db::SetProp(Property, "off");
    if (ses.auth.level() == axo_access::User) tvo_db::SetUserProp(UserId(ses), Property, "off");
  }
};

TVO_MODULE(backup2_fix, "backup2_settings axo:services") {
  new EventShowYandexBanner;
  new EventHideYandexBanner;
  if (tvo_api::Fix fix("fix_TVO-1105_yandex_disk", true); fix) {
    try {
      if (BackupToken(axo_cf::GetParam("BackupToken")).Type() != "yandex") return;
      // Set before the call, so the banner appears even if switching off fails. Afterwards the
      // type is no longer "yandex", though the archive password stays in the settings.
      tvo_db::SetProp(Property, "on");
      tvo_api::InternalCall("backup2.settings", "enabled=off&sok=ok");
    } catch (const std::exception&) {  // it is in the log, and the panel starts
    }
  }
}

}  // namespace

// JoinStorage has to come before ShiftFtp, which reads the parts of the joined token and would not
// find them in the older text.
void MigrateSettings() {
  Once("fix_tvo170_rename_backup_interval", "Failed to convert BackupTimeInterval parameter: %s", RenameWindow);
  Try("Cant convert admin backup token: '%s'", JoinStorage);
  Once("fix_28789_backup2_ftp_token", "Error apply fix_28789_backup2_ftp_token: '%s'", ShiftFtp);
  Once("fix_QERN-382_gd_token", "Error fix googledrive token '%s'", NameDriveToken);
  // Here Try stands outside, unlike in Once: an exception leaves the scope of the Fix before it is
  // caught.
  Try("Customers' storages on this server are still open: %s", [] {
    if (tvo_api::Fix fix("close_folders_of_customers", true); fix) CloseFolders();
  });
  if (tvo_api::Fix fix("fix_tvo190_backup_count", true); fix) SplitCount();
}

}  // namespace backup2
