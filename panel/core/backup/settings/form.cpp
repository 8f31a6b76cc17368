#include "form.h"

#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <storage/storage.h>
#include <sys/vfs.h>
#include <tvoapi/autotask.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <sstream>

#include "access.h"
#include "folder.h"

namespace backup2 {
namespace {

using tvo_api::Session;

const std::string UsualFolder = "/var/backup";

/// For those who compute other fields from it, before the form is sent for the first time.
void AddPreset(Session& ses, const std::string& name, const std::string& value) {
  ses.NewNode(name, value);
  if (!ses.Has(name)) ses.SetParam(name, value);
}

void AddChoices(Session& ses, const std::string& name, const StringList& choices) {
  ses.NewSelect(name);
  for (const auto& choice : choices) ses.AddChildNode("msg", choice);
}

bool HoldsBackups(const std::string& folder) {
  StringVector found;
  if (axo_file::Info(folder, axo_file::IgnoreMissed).IsDir()) GetInfoFiles(found, folder, true, "", "");
  return !found.empty();
}

std::string WithoutBrackets(const std::string& host) {
  return str::StartsWith(host, "[") && str::EndsWith(host, "]") ? host.substr(1, host.size() - 2) : host;
}

/// The address of a page elsewhere, which the form shows as a link.
void AddLink(Session& ses, const std::string& name, const std::string& url) {
  ses.NewNode(name, url);
  const auto text = ses.xml.GetNode("/doc/metadata/form//textdata[@name='" + name + "']");
  if (!text || url.empty()) return;
  const std::string words = tvo_api::Messages(ses.conn.lang(), ses.action.name(), false).Msg("words_" + name);
  text.SetProp("href", url).SetProp("words", words);
}

void AddLinks(Session& ses) {
  const std::string pages = axo_cf::GetParam("BackupOAuthCodeUrl");
  for (const std::string network : {"yandex", "dropbox", "googledrive"})
    AddLink(ses, "codedesc_" + network,
            pages.empty() ? ""
                          : pages + "/oauth_code?network=" + network +
                                "&backup=1&in_hostname=" + str::url::Decode(ses.GetManagerUrl()));
  AddLink(ses, "codedesc_amazon", axo_cf::GetParam("BackupAwsConsoleUrl"));
}

void AddS3(Session& ses, const BackupToken& token) {
  std::string rest = token.GetParam("token");
  AddPreset(ses, "id_amazon", str::GetWord(rest, ':'));
  AddPreset(ses, "secret_amazon", str::GetWord(rest, ':'));
  ses.NewNode("bucket_amazon", str::GetWord(rest, ':'));
  if (token.Type() != "s3") return;
  AddPreset(ses, "bucket_addressing_model", str::GetWord(rest, ':'));
  AddPreset(ses, "url_s3", rest);
}

void AddFtp(Session& ses, const BackupToken& token) {
  ses.NewNode("url", WithoutBrackets(token.GetParam("url")));
  ses.NewNode("port_ftp", token.GetParam("port"));
  ses.NewNode("username", token.GetParam("username"));
  ses.NewNode("password", str::base64::Decode(token.GetParam("password")));
  ses.NewNode("mode_ftp", token.GetParam("mode"));
}

std::string OneLine(const std::string& key) {
  return str::Replace(key, StringMap{{"\r", ""}, {"\n", ""}});
}

/// The record of a key that the panel itself has put on the server, unless another one is used by now.
axo_xml::XmlNode FindOwnKey(const Session& ses, const std::string& key) {
  const std::string file = GetKeyFile(ses);
  if (!axo_file::Exists(file)) return {};
  for (const auto& known : axo_xml::XmlFile(file).GetNodes("/doc/key/private"))
    if (OneLine(known.Str()) == OneLine(key))
      return known.Parent().GetProp("disabled") == "yes" ? axo_xml::XmlNode() : known.Parent();
  return {};
}

void AddSftp(Session& ses, const BackupToken& token) {
  std::string host = token.GetParam("url");
  const std::string login = str::GetWord(host, '@'), key = UnescapeKey(token.GetParam("key"));
  ses.NewNode("url_sftp", WithoutBrackets(host));
  ses.NewNode("port_ssh", token.GetParam("port"));
  if (const auto own = FindOwnKey(ses, key)) {
    ses.NewNode("auth_type", "bypassword");
    ses.NewNode("admname", own.GetProp("login"));
  } else {
    ses.NewNode("auth_type", "bykey");
    ses.NewNode("admname", login);
    ses.NewNode("fmasterkey", key);
  }
}

/// What tells where backups go, and opens nothing.
BackupToken WithoutSecrets(BackupToken token) {
  std::string rest = token.GetParam("token");
  for (const char* secret : {"arch_password", "password", "key", "token"}) token.DropParam(secret);
  if (!IsS3Type(token.Type())) return token;
  const std::string id = str::GetWord(rest, ':');
  str::GetWord(rest, ':');
  return token.SetParam("token", id + "::" + rest);
}

/// All can be seen but the secrets, and nothing changed.
void LockAll(Session& ses) {
  const std::string form = "/doc/metadata/form";
  for (const std::string name :
       {"arch_password", "arch_confirm", "secret_amazon", "password", "auth_type", "passwd", "fmasterkey"})
    ses.xml.RemoveNodes(form + "/page/field[@name='" + name + "']");
  ses.xml.RemoveNodes(form + "/page/field[starts-with(@name, 'code') or @name='rescan']");
  for (const auto& input : ses.xml.GetNodes(form + "/field/input | " + form + "/page/field/*[@name]"))
    for (const char* prop : {"required", "setvalues"}) input.SetProp("readonly", "yes").DropProp(prop);
  if (const auto page = ses.xml.GetNode(form)) page.SetProp("nosubmit", "yes");
}

void AddStorage(Session& ses, const BackupToken& token) {
  const std::string type = token.Type();
  const bool admin = ses.auth.level() >= axo_access::Admin;
  StringList types;
  for (const std::string each : {"local", "dropbox", "googledrive", "amazon", "s3", "ftp", "sftp"})
    if (each == "local" ? admin : each == type || IsOffered(each)) types.push_back("stype_" + each);
  AddChoices(ses, "storage_type", types);
  AddChoices(ses, "auth_type", {"bypassword", "bykey"});
  AddPreset(ses, "storage_type", "stype_" + type);
  if (type.empty())
    ses.NewNode("path_local", UsualFolder);
  else
    ses.NewNode("path_" + type, token.GetParam("path"));
  AddLinks(ses);
  AddChoices(ses, "bucket_addressing_model", {"subdomain", "urlpath"});
  if (!token.GetParam("token").empty())
    ses.xml.RemoveProps("/doc/metadata/form/page/field/input[@name='code_" + type + "']", "required");
  if (IsS3Type(type)) AddS3(ses, token);
  if (type == "ftp") AddFtp(ses, token);
  if (type == "sftp") AddSftp(ses, token);
}

}  // namespace

ActionBackupSettings::ActionBackupSettings()
    // Resellers have no backups.
    : FormAction("backup2.settings", axo_access::AccessAdmin | 1u << axo_access::User) {
  // Not for the log. The last two are the descriptions of backups.
  for (const char* name :
       {"secret_amazon", "fmasterkey", "code_dropbox", "code_googledrive", "code_yandex", "storage", "user_storage"})
    axo_client::ParamHide(name);
}

Choice::Choice(const Session& ses) : token("") {
  if (ses.auth.level() >= axo_access::Admin) {
    token.Reset(axo_cf::GetParam("BackupToken"));
    size_limit = axo_cf::GetParam("BackupSizeLimit");
    count_limit = axo_cf::GetParam("BackupCountLimit");
    if (count_limit == Unlimited) count_limit.clear();
    return;
  }
  user = tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id"));
  token.Reset(user->BackupToken);
  size_limit = user->BackupSizeLimit.AsString();
  count_limit = user->BackupCountLimit;
}

bool ChoosesStorage(const Session& ses) {
  return ses.auth.level() < axo_access::Admin || ses.auth.level() >= axo_access::Super;
}

std::string GetStorageType(const std::string& word) {
  const std::string prefix = "stype_";
  if (word.size() < prefix.size()) throw axo_err::Value("storage_type", word);
  return word.substr(prefix.size());
}

void SetSizeLimit(Session& ses, const std::string& storage, const std::string& path) {
  std::string suggestion;
  if (!HasBackup() && storage == "stype_local" && !HoldsBackups(path.empty() ? UsualFolder : path)) {
    std::string there = path;
    while (!there.empty() && !axo_file::Exists(there)) there = axo_file::SplitPath(there).first;
    struct statfs disk;
    if (statfs(there.empty() ? "/" : there.c_str(), &disk) == 0)
      suggestion = str::Str(static_cast<unsigned long>(disk.f_bsize) * disk.f_bavail >> 1);
  }
  ses.NewNode("size_limit", suggestion);
}

void ActionBackupSettings::Get(Session& ses, const std::string&) const {
  Choice now(ses);
  // For a new server after a fire, and for whom the folder was refused.
  if (now.user || !ChoosesStorage(ses) ||
      (now.token && ses.Param("internal_error").find("take_over") == std::string::npos))
    ses.xml.RemoveNodes("/doc/metadata/form/page/field[@name='take_over']");
  if (ChoosesStorage(ses)) {
    ses.xml.RemoveNodes("/doc/metadata/form/field[@name='only_super']");
  } else {
    now.token = WithoutSecrets(now.token);
    LockAll(ses);
  }
  // After backups were switched off, what lies there is as large as that limit, and half of what it leaves is less.
  if (!now.user && !HasBackup() && now.size_limit.empty()) {
    const std::string storage = ses.Param("storage_type");
    SetSizeLimit(ses, storage.empty() ? "stype_local" : storage, "");
  } else {
    ses.NewNode("size_limit", now.size_limit);
  }
  for (const char* field : {"arch_password", "arch_confirm"})
    ses.NewNode(field, str::base64::Decode(now.token.GetParam("arch_password")));
  if (!now.user) {
    ses.NewNode("exclude_files", axo_file::ReadE("etc/panvera_backup2.exclude"));
    ses.NewNode("exclude_db", axo_file::ReadE("etc/panvera_backup2.exclude_db"));
  }
  ses.NewNode("enabled", str::OnOff(bool(now.token)));
  std::string daily = now.count_limit;
  ses.NewNode("full_count", str::GetWord(daily, ':'));
  ses.NewNode("daily_count", daily);
  ses.NewNode("local_dir", GetLocalDir(ses.auth));
  AddStorage(ses, now.token);
  const std::string storage = ses.Param("storage_type");
  if (storage.size() > 5 && IsS3Type(GetStorageType(storage))) SetValues(ses, "secret_amazon", "dummy");
}

bool AreRelativePaths(const std::string& lines) {
  std::istringstream text(lines);
  for (std::string line; std::getline(text, line);) {
    if (line.ends_with('\r')) line.pop_back();
    if (line.starts_with('/') || !test::Path(line)) return false;
  }
  return true;
}

std::string BackupCommand() {
  return axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/backup2");
}

void ScheduleBackups() {
  const std::string window = axo_cf::GetParam("BackupTimeInterval"), command = BackupCommand();
  std::string hour, minute = str::CGetWord(window, '-');
  hour = str::GetWord(minute, ':');
  std::string old = tvo_api::task::GetSchedule(command);
  if (!old.empty() && !axo_cf::FindOption("DoNotRestoreTasks")) {
    const long minutes = str::Int(str::GetWord(old)), hours = str::Int(str::GetWord(old));
    // A run outside of the window makes no backup.
    if (!IsOpen(window, hours * 3600 + minutes * 60)) tvo_api::task::Remove(command);
  }
  tvo_api::task::Schedule(command,
                          window.empty() ? "0 3 * * *" : str::Format("%ld %ld * * *", str::Int(minute), str::Int(hour)),
                          "Panvera backup task");
}

namespace {

struct CheckRelativePath : tvo_api::CheckValue {
  CheckRelativePath() : CheckValue("relativepath", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return AreRelativePaths(value); }
};

TVO_MODULE(backup2_settings, "tvodb") {
  // The others stand beside the description of a backup.
  axo_cf::AddParam("BackupAwsConsoleUrl", "");
  AddProviderSettings();
  // First: the nightly run needs the window and the storage in their present form.
  MigrateSettings();
  if (HasBackup()) ScheduleBackups();
  new ActionBackupSettings;
  new CheckRelativePath;
  AddStorageCheck();
}

}  // namespace
}  // namespace backup2
