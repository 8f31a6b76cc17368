#include "access.h"

#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc_dropbox.h>
#include <libaxo/axorpc_googledrive.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axorpc_yandex.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <storage/storage.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>
#include <mutex>

#include "form.h"

namespace backup2 {
namespace {

// A customer's own server, while he waits for the form.
constexpr int Patience = 60;  // seconds
constexpr size_t LargestList = 1 << 20;

axo_log::Module logger("main", "panvera");

/// Those who let the panel in with a code that their consent page has shown. `id` and `secret` are the settings in
/// which their clients too look for the panel's registration.
const struct Provider {
  std::string type, id, secret;
  std::string (*exchange)(const std::string& code, const std::string& id, const std::string& secret);
} Providers[] = {
    {"dropbox", "BackupDropboxAppKey", "BackupDropboxAppSecret", &axo_rpc::Dropbox::GetToken},
    {"yandex", "BackupYandexClientId", "BackupYandexClientSecret", &axo_rpc::Yandex::GetToken},
    {"googledrive", "BackupGoogleClientId", "BackupGoogleClientSecret", &axo_rpc::GoogleDrive::GetToken},
};

/// The page that shows the code, and the address under which the providers know it.
const std::string CodePage = "BackupOAuthCodeUrl", Redirect = "BackupOAuthRedirect";

const Provider* FindProvider(const std::string& type) {
  const auto found = std::find_if(std::begin(Providers), std::end(Providers), [&](auto& p) { return p.type == type; });
  return found == std::end(Providers) ? nullptr : found;
}

bool Holds(const std::string& folder, const std::string& path) {
  return folder == "/" || path == folder || str::StartsWith(path, folder + "/");
}

std::string InBrackets(std::string host) {
  std::string copy = host;
  return test::Ip6(copy) ? "[" + host + "]" : host;
}

/// What a token can't hold is refused at the form's field.
void Put(BackupToken& token, const std::string& param, const std::string& field, const std::string& value) {
  try {
    token.SetParam(param, value);
  } catch (const axo_err::Value&) {
    throw axo_err::Value(field, value);
  }
}

// -- Kinds of storages.

/// What lies in a customer's folder goes with him. Beside the homes, his backups would lie there.
bool GoesWithCustomers(const std::string& real) {
  const std::string homes = axo_file::GoodPath(axo_file::RealPath(axo_cf::GetPath("DefaultHomeDir")));
  if (real == homes) return true;
  if (!Holds(homes, real)) return false;
  const std::string name = str::CGetWord(real.substr(homes.size() + 1), '/');
  return axo_user::Exists(name) &&
         Holds(axo_file::ConcatPath(homes, name), axo_file::GoodPath(axo_file::RealPath(axo_user::GetHome(name))));
}

void SetLocal(const tvo_api::Session& ses, BackupToken& token) {
  std::string path = ses.Param("path_local");
  if (!str::StartsWith(path, "/") || !test::Path(path)) throw axo_err::Value("path_local", path);
  // The next change of the storage empties the panel's own folders.
  const std::string real = axo_file::GoodPath(axo_file::RealPath(path));
  for (const std::string own : {"var/backup/panvera", "var/backup/panvera.private"}) {
    const std::string there = axo_file::GoodPath(axo_file::RealPath(own));
    if (Holds(real, there) || Holds(there, real)) throw axo_err::Error("backup2", "own_folder", path);
  }
  if (path != BackupToken(axo_cf::GetParam("BackupToken")).GetParam("path") && GoesWithCustomers(real))
    throw axo_err::Error("backup2", "customers_folder", path);
  Put(token, "path", "path_local", path);
  if (axo_file::Exists(path)) return;
  const axo_file::Attrs attrs(0751);
  new axo_job::CreateDir(path, &attrs);
}

void SetS3(const tvo_api::Session& ses, bool amazon, BackupToken& token) {
  const std::string bucket = ses.Param("bucket_amazon");
  const std::string text = axo_rpc::S3::GetToken(
      ses.Param("id_amazon"), ses.Param("secret_amazon"), bucket == "*" ? ses.Param("bucket_name") : bucket,
      amazon ? "" : ses.Param("bucket_addressing_model"), amazon ? "" : ses.Param("url_s3"));
  if (bucket == "*") {
    std::string refusal = axo_rpc::S3(text).CreateBucket();
    const std::string code = str::GetWord(refusal, ':');
    // It may be there already, for a key that lists and makes none. The test of the storage tells.
    if (!code.empty() && code != "BucketAlreadyOwnedByYou" && code != "AccessDenied")
      throw axo_err::Error("amazon", code, refusal);
  }
  token.SetParam("token", text);
}

void SetFtp(const tvo_api::Session& ses, BackupToken& token) {
  const std::string host = ses.Param("url");
  if (str::StartsWith(host, "-")) throw axo_err::Value("url", host);
  Put(token, "url", "url", InBrackets(host));
  Put(token, "port", "port_ftp", ses.Param("port_ftp"));
  Put(token, "username", "username", ses.Param("username"));
  token.SetParam("password", str::base64::Encode(ses.Param("password")));
  Put(token, "mode", "mode_ftp", ses.Param("mode_ftp"));
}

// -- Keys on SSH servers.

struct Account {
  std::string file, host, login;  // the file of records, and whose record it is
};
struct KeyPair {
  std::string shared, secret;
};

std::mutex records;

axo_xml::XmlNode FindRecord(const axo_xml::Xml& keys, const Account& account) {
  using axo_xml::EscapePropValue;
  return keys.GetNode("/doc/key[@host=" + EscapePropValue(account.host) +
                      " and  @login=" + EscapePropValue(account.login) + "]");
}

KeyPair ReadKeys(const Account& account) {
  const std::lock_guard lock(records);
  if (!axo_file::Exists(account.file)) return {};
  const auto record = FindRecord(axo_xml::XmlFile(account.file), account);
  return {record.Text("public"), record.Text("private")};
}

/// Notes down whether the panel's own key is in use, and a new key.
void NoteKeys(const Account& account, bool used, const KeyPair* fresh = nullptr) {
  const std::lock_guard lock(records);
  axo_xml::Xml keys;
  if (axo_file::Exists(account.file)) keys.LoadFromFile(account.file);
  auto record = FindRecord(keys, account);
  if (fresh) {
    if (record) record.Unlink();
    record = keys.GetRoot().AppendChild("key").SetProp("host", account.host).SetProp("login", account.login);
    record.AppendChild("public", fresh->shared);
    record.AppendChild("private", fresh->secret);
  }
  if (!record) return;
  record.SetNotEmptyProp("disabled", used ? "" : "yes");
  const axo_file::Attrs attrs(0400, 0);
  axo_file::Replace(account.file, keys.Str(), &attrs);
}

KeyPair MakeKeys() {
  const axo_file::TmpDir folder("tmp/tmpfile");
  const std::string file = axo_file::ConcatPath(folder.path, "key");
  if (axo_proc::Execute({"ssh-keygen", "-t", "rsa", "-q", "-f", file, "-N", ""}, 0).Result() != 0)
    throw axo_err::Error("backup2_keygen");
  return {axo_file::Read(file + ".pub"), axo_file::Read(file)};
}

axo_rpc::SSHpass LogIn(const std::string& host, const std::string& login, const std::string& password,
                       const std::string& port) {
  axo_rpc::SSHpass ssh(host, login, password, static_cast<int>(str::Int(port)));
  ssh.SetDeadline(Patience);
  // The file that ssh itself looks into when backups are sent there.
  const std::string folder = axo_file::ConcatPath(axo_user::GetHome("root"), ".ssh");
  const axo_file::Attrs attrs(0700);
  axo_file::MkDir(folder, &attrs);
  ssh.EnableVerifyHostKey(axo_file::ConcatPath(folder, "known_hosts"), axo_rpc::HostKeyAddNew);
  return ssh;
}

void PutPublicKey(std::string key, const std::string& host, const std::string& login, const std::string& password,
                  const std::string& port) {
  axo_rpc::SSHpass ssh = LogIn(host, login, password, port);
  ssh.Execute("/bin/sh -c 'mkdir -p ~/.ssh && cat >> ~/.ssh/authorized_keys'");
  // The last line there may have no end, and must not lose its key.
  ssh.In() << "\n" << key;
  ssh.CloseIn();
}

bool HasPublicKey(const std::string& key, const std::string& host, const std::string& login,
                  const std::string& password, const std::string& port) {
  axo_rpc::SSHpass ssh = LogIn(host, login, password, port);
  const std::string known = ssh.Execute("/bin/sh -c 'cat ~/.ssh/authorized_keys'").Str(LargestList);
  return str::Split<StringSet>(known, "\n").contains(str::Trim(key));
}

/// A private key that opens the account there.
std::string GetKey(const tvo_api::Session& ses, const std::string& port) {
  const std::string way = ses.Param("auth_type"), password = ses.Param("passwd");
  const Account account{GetKeyFile(ses), ses.Param("url_sftp"), ses.Param("admname")};
  if (way == "bykey") {
    NoteKeys(account, false);
    return ses.Param("fmasterkey");
  }
  if (way != "bypassword") return {};
  KeyPair keys = ReadKeys(account);
  if (keys.secret.empty()) {
    keys = MakeKeys();
    PutPublicKey(keys.shared, account.host, account.login, password, port);
    NoteKeys(account, true, &keys);
  } else {
    if (!HasPublicKey(keys.shared, account.host, account.login, password, port))
      PutPublicKey(keys.shared, account.host, account.login, password, port);
    NoteKeys(account, true);
  }
  return keys.secret;
}

/// The same, with words beside the field that is wrong.
std::string AskForKey(const tvo_api::Session& ses, const std::string& port) {
  try {
    return GetKey(ses, port);
  } catch (const axo_rpc::ConnectErr& refusal) {
    if (refusal.value().find("getaddrinfo") != std::string::npos)
      throw axo_err::Value("url_sftp", ses.Param("url_sftp"));
    if (refusal.xml().Str().find("ssh_detail_pass_auth") != std::string::npos) throw axo_err::Value("passwd", "");
    throw;
  }
}

void SetSftp(const tvo_api::Session& ses, BackupToken& token) {
  const std::string url = GetSshUrl(ses), chosen = ses.Param("port_ssh"), port = chosen.empty() ? "22" : chosen;
  token.SetParam("url", url).SetParam("port", port).SetParam("key", EscapeKey(AskForKey(ses, port)));
}

/// A step that makes the folder or writes there. What the storage can't say in words of its own is told here.
template <class Step>
auto InFolder(Storage& storage, const BackupToken& token, Step step) {
  try {
    return step();
  } catch (const axo_err::Error&) {  // in words of its own
    throw;
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "%s", error.what());
  }
  const std::string type = token.Type();
  try {
    StringList names;
    storage.List(names, "");
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "%s", error.what());
    throw axo_err::Error("backup2", "notoken", type);
  }
  throw axo_err::Value("path_" + type, token.GetParam("path"));
}

bool StorageFind(StoragePtr& storage, const std::string& name) {
  StringList list;
  storage->List(list, "");
  for (const auto& entry : list) AXO_DEBUG(logger, "%s:%d list - %s", __FILE__, __LINE__, entry.c_str());
  return std::find(list.begin(), list.end(), name) != list.end();
}

}  // namespace

void AddProviderSettings() {
  for (const auto& setting : {CodePage, Redirect}) axo_cf::AddParam(setting, "");
  for (const auto& provider : Providers)
    for (const auto& setting : {provider.id, provider.secret}) axo_cf::AddParam(setting, "");
}

void ForgetLogin(const BackupToken& token) {
  // Clients of other storages keep nothing, and ask where they are when they are made.
  if (TakesCode(token.Type())) GetStorage(token)->DropToken();
}

bool TakesCode(const std::string& type) {
  return FindProvider(type);
}

bool IsOffered(const std::string& type) {
  const Provider* provider = FindProvider(type);
  if (!provider) return true;
  const auto needed = {CodePage, Redirect, provider->id, provider->secret};
  return std::ranges::none_of(needed, [](const std::string& setting) { return axo_cf::GetParam(setting).empty(); });
}

std::string GetKeyFile(const tvo_api::Session& ses) {
  const std::string owner = ses.auth.level() == axo_access::User ? "." + ses.auth.name() : "";
  return "tmp/backup2_sftpdata" + owner + ".xml";
}

std::string GetSshUrl(const tvo_api::Session& ses) {
  for (const std::string name : {"admname", "url_sftp"})
    if (str::StartsWith(ses.Param(name), "-")) throw axo_err::Value(name, ses.Param(name));
  return ses.Param("admname") + "@" + InBrackets(ses.Param("url_sftp"));
}

BackupToken GetToken(const tvo_api::Session& ses) {
  const std::string type = GetStorageType(ses.Param("storage_type"));
  BackupToken token("");
  if (type == "local") {
    // It is written as root, wherever the path leads.
    if (ses.auth.level() < axo_access::Admin) throw axo_err::Value("storage_type", ses.Param("storage_type"));
    SetLocal(ses, token);
    return token;
  }
  if (IsS3Type(type)) SetS3(ses, type == "amazon", token);
  if (const Provider* provider = FindProvider(type))
    token.SetParam("token", provider->exchange(ses.Param("code_" + type), axo_cf::GetParam(provider->id),
                                               axo_cf::GetParam(provider->secret)));
  if (type == "ftp") SetFtp(ses, token);
  if (type == "sftp") SetSftp(ses, token);
  if (token.Str().empty()) throw axo_err::Error("backup2", "notoken", type);
  Put(token, "path", "path_" + type, ses.Param("path_" + type));
  return token;
}

void _CheckStorage(tvo_api::Session& ses, const BackupToken& token) {
  StoragePtr storage = GetStorage(token);
  const axo_file::Tmp file("tmp/check#");
  axo_file::Write(file.path, "test");
  axo_file::Truncate(file.path, 1 << 20);
  const std::string name = axo_file::Name(file.path);

  ses.ProgressAddSteps(6);
  ses.ProgressSetComment("mkdir");
  InFolder(*storage, token, [&] { storage->MkDir(""); });
  ses.ProgressNextStep("upload");
  if (!InFolder(*storage, token, [&] { return storage->Put(name, file.path); })) {
    storage->Delete(name);
    throw axo_err::Error("backup2", "nospace");
  }
  ses.ProgressNextStep("check");
  if (!StorageFind(storage, name)) throw axo_err::Error("file_was_not_put", name);
  axo_file::Write(file.path, "");
  ses.ProgressNextStep("download");
  storage->Get(name, file.path);
  ses.ProgressNextStep("delete");
  storage->Delete(name);
  ses.ProgressNextStep("check");
  if (StorageFind(storage, name)) throw axo_err::Error("file_was_not_deleted", name);
  ses.ProgressAddDone(1);
}

}  // namespace backup2
