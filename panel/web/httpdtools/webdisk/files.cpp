/*
 * Creates and removes what makes up a disk: the link and password file in the user's home, one
 * Apache file per user, and the common files webdisk.conf and dav_params.conf. Requests reach a
 * home by the alias /webdav/<user>, a root-owned link to "/", and the user's own link to his
 * chosen folder. Changes go through jobs, under the configuration lock and with a note of what is
 * being changed. If a change is left unfinished, the repair at the end uses the note to bring the
 * files in line with the database. Homes belong to their users, so they are accessed through
 * folder handles and their contents are not relied on.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/httpdtools.h>
#include <web/httpdtools/webdisk/webdisk.h>
#include <web/web_misc.h>

namespace webdisk {

axo_log::Module logger("web", "panvera");

namespace {

using axo_file::ConcatPath;

const std::string LinkName = "webdav", PasswordFile = "passwd.dav", ParamsFile = "dav_params.conf";

/// A link to "/", by which Apache reaches all disks. It obeys each .htaccess on the path that it is told, and a disk is
/// there under every name: by one in his home a user would get the visitors' cookies for the panel and for other sites.
const std::string Way = "/var/lib/apache2/webdav";

/// The key of a note is a user's name, or this for the whole disk.
const std::string NoteKind = "webdisk", WholeDisk = "*";

// Has to precede the first job of a change, so that the note is there if the change breaks off
// midway. The key tells PutRight how much to make anew.
void BeginChange(const std::string& key) {
  web::LockConfig();
  tvo_api::NoteUnfinished(NoteKind, key);
}

/// The user can put anything there, and the panel reads it whole.
bool IsPasswordFile(const axo_file::Info& info) {
  // The size may be up to 1048576 bytes, that amount included. A link fails the test, because the
  // info describes the link itself and not its target.
  return !info.IsMissed() && info.IsFile() && info.Size() <= 1 << 20;
}

/// What a user has done to his home must not keep the administrator from changing the disk, or from suspending him.
template <class Step>
void InHome(const UserCursor& user, Step step) {
  // GetHome is inside the try block too, so a home that is missing or cannot be opened is logged
  // just like a step that throws.
  try {
    step(user->GetHome());
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The WebDAV link of '%s' is left as it is: %s", user->Name.AsString().c_str(),
            error.what());
  }
}

template <class Set>
void AddRecord(const ConfRef& conf, const std::string& key) {
  const auto set = conf.Get<Set>();
  set->Create(key);
  set->Post();
}

/// The address that most sites have, of those with HTTPS or those without.
std::string CommonAddress(const std::string& secure) {
  const auto row = tvo_db::GetCache()->Query(
      "SELECT wi.value, count(wi.value) FROM webdomain w INNER JOIN webdomain_ipaddr wi ON w.id=wi.webdomain WHERE "
      "secure=? GROUP BY wi.value ORDER BY 2 DESC",
      secure);
  return row->Eof() ? "" : row->AsString(0);
}

// Looks only at the present settings and not at what the broken-off change wanted, so it fits a
// change of any kind. A disk that is off is cleared away; otherwise the key leads to a full
// rebuild, to one user's update, or to a removal if that user no longer exists.
void PutRight(const std::string& key) {
  if (!IsOn() || !axo_cf::FindOption("ApacheITK")) return DeconfigureWebdav();
  if (key == WholeDisk) return ApacheDav::Rebuild();
  ApacheDav dav;
  tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(key) ? dav.Update(key) : dav.Delete(key);
  dav.Save();
}

}  // namespace

// Stores the chosen folder, relative to the home. A user without a row shows his whole home. The
// cascading reference removes the row together with the user.
WebDiskUsers::WebDiskUsers()
    : IdTable("webdisk_settings"),
      Home(this, "home", 255),
      User(this, "users", "users", axo_db::ReferenceType::Cascade) {
  Id.info().access_read = Id.info().access_write = 0;
}

// Also moves the cursor: after true, Home and User belong to this user's row, which the callers
// rely on.
bool WebDiskUsers::FindOf(const UserCursor& user) {
  return DbFind("users = ?", user->Id);
}

bool IsOn() {
  return axo_cf::FindOption("WebDisk");
}

bool CheckUserStatus(const std::string& user, const std::string& value) {
  return tvo_db::UserByName(user)->Active.AsString() == value;
}

std::string GetDavIP(const std::string& user) {
  std::string address = CommonAddress("on");
  const char* scheme = address.empty() ? "http://" : "https://";
  if (address.empty()) address = CommonAddress("off");
  if (address.empty()) {
    std::list<std::string> own;
    axo_net::GetIpList(own);
    if (!own.empty()) address = own.front();
  }
  return scheme + web::DecorateIp(tvo_api::PublicAddress(address)) + "/webdav/" + user;
}

// ---- Passwords

AxoConfDav::AxoConfDav() : AxoCachedConfig(UnixConfParams()) {
  Add<UserDav>();
}

// A proper file is kept with its passwords. A missing file, a link or an oversized file gives way
// to an empty one that belongs to the user. A folder is left alone, and GetCursorUserDav then
// refuses it.
void ObtainPasswordFile(const UserCursor& user) {
  const auto home = user->GetHome();
  const auto old = home.Info(PasswordFile);
  if (IsPasswordFile(old) || (!old.IsMissed() && old.IsDir())) return;
  new axo_job::safe::CreateFile(home, PasswordFile, "", axo_file::Attrs(0644, user->Uid, user->Gid));
}

Cursor<UserDav> GetCursorUserDav(const std::string& user) {
  const auto home = tvo_db::UserByName(user)->GetHome();
  const std::string path = ConcatPath(home.name(), PasswordFile);
  AXO_DEBUG(logger, "Path dav passwd file : %s", path.c_str());
  // A missing file is no error here, so a user without a password simply has no record. Something
  // that exists but is not a proper password file throws.
  if (const auto info = home.Info(PasswordFile); !info.IsMissed() && !IsPasswordFile(info))
    throw axo_file::Fail("open", path);
  return AxoConfDav::Config(home, PasswordFile, true).Get<UserDav>();
}

// ---- Apache's files

std::string GetConfUserPath(const std::string& user) {
  const std::string folder = web::GetValidConfPath("apache-webdav");
  axo_file::MkDir(folder);
  return ConcatPath(folder, axo_file::Name(user) + ".conf");
}

std::string GetParamsConfPath() {
  return ConcatPath(web::GetValidConfPath("apacheroot"), ParamsFile);
}

// The realm written here must be the one that ActionFileAuth puts into its hashes, or no stored
// password would match.
void CreateParamsConf() {
  std::string text = axo_file::ReadE("etc/templates/default/webdav_defaults.template");
  str::inpl::Replace(text, "[% $DAV_REALM %]", Realm);
  str::inpl::Replace(text, "[% $DAV_PASSWD_PATH %]", axo_cf::GetPath("DAVPasswordFile"));
  const axo_file::Attrs attrs(0640);
  new axo_job::CreateFile(GetParamsConfPath(), text, &attrs);
}

void CreateUserDirectoryConf(const std::string& user, const std::string& link) {
  if (!axo_cf::FindOption("ApacheITK")) return;
  const std::string path = GetConfUserPath(user);
  // The old file goes first, so that the records below start from an empty one and nothing of a
  // former state stays beside them.
  new axo_job::RemoveFile(path);
  const auto conf = apache::Conf::Config(path, true);

  const auto directory = conf.Get<apache::Directory>();
  // The link is an absolute path, so it can be appended to Way as it is. For bob both the section
  // and the alias lead to /var/lib/apache2/webdav/var/www/bob/data/webdav. The two must be the
  // same path, or the section's user and login rule would not apply to what the alias serves.
  directory->Create(web::QuotePath(Way + link));
  directory->AssignUserID.Set(user + " " + user);
  directory->Require.Set("user " + user);
  directory->Post();
  // Apache resolves a relative include from its server root, which is where GetParamsConfPath puts
  // the file.
  directory->include.Create(ParamsFile);
  directory->include.Post();
  // Behind the shared file, whose passwords it replaces.
  directory->IfModule.Create("auth_digest_module");
  directory->IfModule.AuthUserFile.Set(web::QuotePath(ConcatPath(tvo_db::UserByName(user)->Home, PasswordFile)));
  directory->IfModule.Post();

  const auto alias = conf.Get<apache::Alias>();
  alias->Create("/webdav/" + user);
  alias->path.Set(web::QuotePath(Way + link));
  alias->Post();
}

std::string SetSymlink(const std::string& name) {
  const UserCursor user = tvo_db::UserByName(name);
  const std::string link = ConcatPath(user->Home, LinkName);
  BeginChange(name);
  // A user who is not active only loses his Apache file. That way a new folder chosen during a
  // suspension does not open the disk; the resume builds link and file from the stored setting.
  if (!CheckUserStatus(name, "on")) {
    new axo_job::RemoveFile(GetConfUserPath(name));
    return link;
  }

  const auto settings = tvo_db::GetCache()->Get<WebDiskUsers>();
  // With the stored path "pub/in" ann's target is /var/www/ann/data/pub/in; with none it is her
  // home.
  const std::string target = ConcatPath(user->Home, settings->FindOf(user) ? settings->Home.AsString() : "");
  InHome(user, [&](const axo_file::safe::Folder& home) {
    // Something of the user's own by that name is never replaced. The exception ends only this
    // step, since InHome logs it, and the Apache file below is still made; the disk then shows the
    // user's real folder.
    if (const auto old = home.Info(LinkName); !old.IsMissed() && !old.IsLink()) throw axo_err::Exists("file", link);
    // Apache follows a link only when it belongs to the owner of its target.
    new axo_job::safe::SymLink(home, LinkName, target, axo_file::Attrs(-1, user->Uid, user->Gid));
  });
  CreateUserDirectoryConf(name, link);
  return link;
}

// Takes away the Apache files but leaves links and passwords in the homes, so switching on again
// needs no new passwords. The main file goes first because it includes the users' files. Paths are
// read without insisting on them, so that a server lacking some of them can still be cleaned up.
void DeconfigureWebdav() {
  web::LockConfig();
  if (const std::string main = ApacheDav::GetConfPath(false); !main.empty() && axo_file::Exists(main)) {
    BeginChange(WholeDisk);
    AXO_DEBUG(logger, "%s", "Removing webdisk.conf");
    new axo_job::RemoveFile(main);
    httpdtools::Apache.ReloadOnCommit();
  }
  const std::string root = axo_cf::GetPath("apacheroot"), users = axo_cf::GetPath("apache-webdav");
  if (root.empty()) return;
  AXO_DEBUG(logger, "%s", "Removing dav_params.conf");
  new axo_job::RemoveFile(GetParamsConfPath());
  // The folder is deleted as a whole, so it must lie below Apache's root: /etc/apache2/webdav
  // under /etc/apache2 is removed, while a setting that points elsewhere leaves that folder
  // untouched.
  if (users.empty() || !axo_file::Exists(users) || !axo_file::IsChild(root, users)) return;
  AXO_DEBUG(logger, "%s", "Removing webdav-users directory");
  new axo_job::RemoveFile(users);
}

ApacheDav::ApacheDav() : conf_(apache::Conf::Config(GetConfPath(true), true)) {
  web::LockConfig();
}

// With `required` false a missing setting gives an empty string, which the caller has to test
// before using the path.
std::string ApacheDav::GetConfPath(bool required) {
  const std::string setting = "apache-vhosts-default";
  const std::string folder = required ? web::GetValidConfPath(setting) : axo_cf::GetPath(setting);
  return folder.empty() ? "" : ConcatPath(folder, "webdisk.conf");
}

void ApacheDav::Rebuild() {
  BeginChange(WholeDisk);
  const std::string users = web::GetValidConfPath("apache-webdav");
  axo_file::MkDir(users);
  // Those of deleted users may have come back with a backup, and keep Apache from starting.
  StringVector old;
  // The names are gathered first, so that the jobs do not change the folder while it is being
  // read. Hidden files are passed over, since removed files wait there under such names until the
  // commit.
  for (axo_file::Dir dir(users); dir.Read();)
    if (const std::string name = dir.name(); name.ends_with(".conf") && !name.starts_with('.')) old.push_back(name);
  for (const std::string& name : old) new axo_job::RemoveFile(ConcatPath(users, name));
  // Must happen before `dav` is built, because its constructor opens this file and would carry the
  // old records over.
  new axo_job::RemoveFile(GetConfPath(true));
  ApacheDav dav;
  dav.Update();
  dav.Save();
}

void ApacheDav::CreateDirectoryConf() {
  const auto directory = conf_.Get<apache::Directory>();
  directory->Create(web::QuotePath(ConcatPath(axo_cf::GetPath("DefaultHomeDir"), "*", LinkName)));
  directory->Dav.Set("on");
  directory->Post();

  new axo_job::SymLink("/", Way);
  directory->Create(web::QuotePath(Way));
  // Apache follows a link under this option only if link and target have the same owner. Root's
  // link to "/" meets that, and a user's link meets it only for files of his own, so a link in his
  // folder to a neighbour's file leads nowhere.
  directory->Options.Set("SymLinksIfOwnerMatch");
  directory->Post();
}

// Writes the main file and, through the other Update, a file and a link for each active user that
// the query finds; suspended ones stay out. IncludeOptional accepts a pattern without a match, so
// Apache also starts when there is no such user.
void ApacheDav::Update() {
  AddRecord<apache::DavLock>(conf_, "/var/lock/apache2/lockdb");
  const auto users = tvo_db::GetCache()->Query("SELECT name FROM users WHERE active = 'on' AND level = '16'");
  for (; !users->Eof(); users->Next()) Update(users->AsString(0));
  CreateDirectoryConf();
  CreateParamsConf();
  // The bare folder would bring in hidden files too: that of a user who is being deleted waits there for the commit.
  AddRecord<apache::IncludeOptional>(conf_,
                                     web::QuotePath(ConcatPath(web::GetValidConfPath("apache-webdav"), "*.conf")));
}

void ApacheDav::Update(const std::string& user) {
  SetSymlink(user);
}

void ApacheDav::Delete(const std::string& name) {
  BeginChange(name);
  if (const auto alias = conf_.Get<apache::Alias>(); alias->Find("webdav/" + name)) alias->Delete();
  new axo_job::RemoveFile(GetConfUserPath(name));
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // Without an account there is no home to look into, and removing the Apache file was enough. The
  // repair comes here with names of deleted users.
  if (!user->Name.Lookup(name)) return;
  InHome(user, [](const axo_file::safe::Folder& home) {
    // Only a link is removed. A folder that the user made under this name is his and stays.
    if (const auto link = home.Info(LinkName); !link.IsMissed() && link.IsLink())
      new axo_job::safe::RemoveFile(home, LinkName);
  });
}

void ApacheDav::Save() {
  conf_.Save();
}

void RegisterRepair() {
  tvo_api::OnUnfinished(NoteKind, [](const std::string& key, StringMap) { PutRight(key); });
}

}  // namespace webdisk
