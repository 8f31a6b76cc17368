/*
 * Keeps one record for each account with its mail address, language and notification choices, and
 * works out the panel's address for links in mails. Reading goes through Find, which leaves the
 * table alone; writing goes through GetCursor, which begins a record if need be, and is stored
 * only by Post. An address counts as confirmed once its Confirm key is empty. Events keep the
 * records in step when accounts are deleted or renamed, and at start the module takes over
 * addresses from the older account files.
 */
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/stddb.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/update.h>
#include <tvoapi/userconf_file.h>

#include <algorithm>

namespace tvo_api {
namespace email_notify {

UserParamTable::UserParamTable()
    : IdTable("core_usrparam"),
      Name(this, "name", 255),
      Email(this, "email", 64),
      Confirm(this, "confirm", 64),
      RestorePasswd(this, "restore_passwd"),
      Lang(this, "lang", 5),
      ConfirmDismiss(this, "confirm_dismiss"),
      DnssecNotify(this, "dnssec_notify") {
  // The column's default is "on", while CanRestorePasswd says no for an account that has no record
  // at all.
  RestorePasswd.info().default_value = "on";
  // Records are found by account name, so there may be only one for each.
  AddIndex(axo_db::IndexType::Unique, Name);
}

namespace {

/// The account's record, or no pointer.
std::shared_ptr<UserParamTable> Find(const std::string& user) {
  auto record = GetDb()->Get<UserParamTable>();
  if (!record->Name.Lookup(user)) record.reset();
  return record;
}

// Changes a single field, named by a pointer to member, and stores the record. The other fields of
// an existing record keep their values.
template <class Field, class Value>
void Set(const std::string& user, Field UserParamTable::*field, const Value& value) {
  const auto record = GetCursor(user);
  (*record).*field = value;
  record->Post();
}

std::string Text(const std::string& user, axo_db::StringField UserParamTable::*field) {
  const auto record = Find(user);
  return record ? ((*record).*field).AsString() : "";
}

bool Allows(const std::string& user, axo_db::BoolField UserParamTable::*field) {
  const auto record = Find(user);
  return record && (*record).*field;
}

}  // namespace

// A new record has only its name set and isn't stored yet: the caller has to Post it.
std::shared_ptr<UserParamTable> GetCursor(const std::string& user) {
  if (auto record = Find(user)) return record;
  auto record = GetDb()->Get<UserParamTable>();
  record->New();
  record->Name = user;
  return record;
}

void SetEmail(const std::string& user, const std::string& email) {
  Set(user, &UserParamTable::Email, email);
}
void SetConfirmKey(const std::string& user, const std::string& key) {
  Set(user, &UserParamTable::Confirm, key);
}
void SetLang(const std::string& user, const std::string& lang) {
  Set(user, &UserParamTable::Lang, lang);
}
void SetAllowRestorePasswd(const std::string& user, bool allow) {
  Set(user, &UserParamTable::RestorePasswd, allow);
}
void SetDnssecNotify(const std::string& user, bool notify) {
  Set(user, &UserParamTable::DnssecNotify, notify);
}

std::string GetEmail(const std::string& user) {
  return Text(user, &UserParamTable::Email);
}
std::string GetConfirmKey(const std::string& user) {
  return Text(user, &UserParamTable::Confirm);
}
std::string GetLang(const std::string& user) {
  return Text(user, &UserParamTable::Lang);
}
bool CanRestorePasswd(const std::string& user) {
  return Allows(user, &UserParamTable::RestorePasswd);
}
bool CanDnssecNotify(const std::string& user) {
  return Allows(user, &UserParamTable::DnssecNotify);
}

bool AllowShowConfirmEmail(const std::string& user) {
  const auto record = Find(user);
  if (!record || record->ConfirmDismiss == "") return true;
  // The stored day is that of the refusal: after one on the 10th the question comes back on the
  // 10th of the next month, that day included.
  return record->ConfirmDismiss.AsDate().AddMonth(1) <= axo_date::Date();
}

void SetAllowShowConfirmEmail(const std::string& user, bool allow) {
  const auto record = GetCursor(user);
  if (allow) {
    // Without a day AllowShowConfirmEmail says yes at once, instead of waiting for the month to
    // pass.
    record->ConfirmDismiss.SetNull();
  } else {
    record->ConfirmDismiss = axo_date::Date();
  }
  record->Post();
}

// Only the account name is unique, so several accounts may share an address. Addresses that still
// wait for confirmation are found too.
StringVector GetUsersByEmail(const std::string& email) {
  StringVector users;
  auto select = GetDb()->Prepare("SELECT name FROM core_usrparam WHERE email=?");
  for (auto row = select.Execute(email); !row->Eof(); row->Next()) users.push_back(row->Str());
  return users;
}

}  // namespace email_notify

// Unlike GetEmail, this gives nothing while a key is still waiting in Confirm.
std::string GetVerifiedEmail(const std::string& user) {
  const auto record = email_notify::Find(user);
  return record && record->Confirm == "" ? record->Email.AsString() : "";
}

std::string GetNotifyLang(const std::string& user, const std::string& fallback) {
  const std::string lang = email_notify::GetLang(user);
  return lang.empty() ? fallback : lang;
}

std::string GetNotifyAxoUrl(const Session& ses) {
  const auto known = str::Split<StringVector>(axo_cf::GetParam("ServerNameParam"), " ");
  // A name that only the request claims may be anybody's.
  std::string host = ses.conn.env("SERVER_NAME");
  if (known.empty()) {
    // At its address the browser would warn of the certificate; behind a router nobody reaches that.
    if (host != axo_net::GetHostName()) host = ses.conn.env("SERVER_ADDR");
  } else if (std::find(known.begin(), known.end(), host) == known.end()) {
    // The request's name is used only if it is among the configured ones; otherwise the first of
    // them takes its place, so their order matters.
    host = known.front();
  }
  // An IPv6 address has colons itself and needs brackets, or its end would be read as the port.
  if (host.find(':') != std::string::npos) host = "[" + host + "]";
  return "https://" + host + ":" + ses.conn.env("SERVER_PORT") + "/" + GetAxoName();
}

namespace email_notify {
namespace {

// The records follow their accounts.

class EventUserDelete : public Event {
 public:
  EventUserDelete() : Event("user.ondelete", "emailnotify", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (const auto record = Find(ses.Param("user"))) record->Delete();
  }
};

class EventUserRename : public Event {
 public:
  EventUserRename() : Event("user.onrename", "emailnotify", After, "") {}
  void AfterExecute(Session& ses) const override {
    const auto record = Find(ses.Param("user"));
    if (!record) return;
    // The account is already renamed, but its record is still found by the old name in "user".
    // Changing the name in place keeps the other settings.
    record->Name = ses.Param("newname");
    record->Post();
  }
};

/// Until an account chooses one, it is written to in the language of its first pages.
class EventNotifyLang : public Event {
 public:
  EventNotifyLang() : Event("desktop", "notifylang", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (ses.auth.ext("ext_internal") == "on") return;  // somebody else looks at what the account has
    const auto record = Find(ses.auth.name());
    // Only an existing record with an empty language is filled in; a language once chosen stays.
    if (!record || !(record->Lang == "")) return;
    record->Lang = ses.conn.lang();
    record->Post();
  }
};

axo_log::Module logger("core_module", "core");

// Addresses once stood in the accounts' own files, a key that was still to come back behind a ":".

void ConvertAddress(const std::string& user) {
  const auto params = user_cf::UserConf::ByUser(user).Get<user_cf::Params>();
  if (!params->Find("NoticeEmail")) return;
  std::string key = params->value.Str();
  // A record that is already there wins over the file, whose old value is then left as it is.
  if (key.empty() || Find(user)) return;
  const auto record = GetCursor(user);
  record->Email = str::GetWord(key, ':');
  record->Confirm = key;
  record->Post();
  // Deleted only after Post, so that a failure to store leaves the address in the file.
  params->Delete();
}

void ConvertAddresses() {
  const Fix fix("fix_27462_email_conv", true);
  if (!fix) return;
  try {
    StringVector files;
    // The names are collected before the first conversion, since that changes the files in this
    // directory.
    for (axo_file::Dir dir("var/userconf/", axo_file::IgnoreMissed); dir.Read();) files.push_back(dir.name());
    for (const auto& file : files) {
      std::string user = file;
      // File names have the form PANEL.ACCOUNT. GetWord takes off the part before the first dot,
      // so an account name may contain dots itself. Files of other panels and saved dashboards are
      // passed over.
      if (str::GetWord(user, '.') != GetAxoName() || user.empty() || str::EndsWith(user, ".dashboard.xml")) continue;
      // A file that can't be converted is logged and the rest go on; the outer handler keeps other
      // failures, such as in reading the directory, from stopping the module's start.
      try {
        ConvertAddress(user);
      } catch (const std::exception&) {
        AXO_LOG(logger, WARNING, "Cant convert notice email. Config: var/userconf/%s", file.c_str());
      }
    }
  } catch (const std::exception&) {
    AXO_LOG(logger, WARNING, "%s", "Cant convert notice emails");
  }
}

// The table has to be registered before ConvertAddresses, which already reads and writes its
// records.
TVO_MODULE(notify_param, "") {
  GetDb()->Register<UserParamTable>();
  new EventUserDelete;
  new EventUserRename;
  new EventNotifyLang;
  ConvertAddresses();
}

}  // namespace
}  // namespace email_notify
}  // namespace tvo_api
