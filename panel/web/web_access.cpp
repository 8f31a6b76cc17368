// The password files of protected folders: one for each, in its owner's home, with a line for every active user.
//
// The web servers read a copy that is out of his reach: at a named pipe in its place their workers would hang, for all
// sites. They read it at each request, so nothing is reloaded.
#include <conf/config.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axouser.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <web/site_children.h>
#include <web/webdomain/docroot.h>

namespace tvopriv_web_access {
namespace {

namespace sites = tvopriv_action_webdomain;
using axo_file::ConcatPath;
using sites::logger;
using sites::UserCursor;
using tvo_api::Event;
using tvo_api::Session;

/// Of a line that is about to change. Its key is NAME:SITE/PATH.
const std::string LineNote = "webdomain.diraccess.user";

/// Of a folder whose password files are about to go. Its key is SITE/PATH.
const std::string FolderNote = "webdomain.diraccess";

struct Passwd : UnixDataSet {
  dd::Field name{this, "name"}, password{this, "password"};
};

struct PasswdConf : AxoCachedConfig<PasswdConf> {
  PasswdConf() : AxoCachedConfig(UnixConfParams()) { Add<Passwd>(); }
};

/// `key` is the site's name with the folder's path behind it. The tag in the file's name can have slashes.
std::string FileName(std::string key) {
  const std::string site = str::puny::Encode(str::GetWord(key, '/'));
  const std::string tag = str::base64::Encode(axo_hash::Hash(axo_hash::htMd5).Update(key).Str()).substr(0, 8);
  return "access." + site + "." + tag + ".passwd";
}

std::string PasswordFile(const UserCursor& owner, const std::string& key) {
  return ConcatPath(owner->Home, "etc", FileName(key));
}

std::string ServedFile(const std::string& key) {
  return ConcatPath(axo_cf::GetPath("web-passwords"), str::Replace(FileName(key), "/", "_"));
}

/// What a new file begins with. `key` is the site's name with the folder's path behind it.
std::string AllLines(std::string key) {
  const std::string site = str::puny::Encode(str::GetWord(key, '/'));
  const auto user = tvo_db::GetCache()->Query(
      "SELECT u.name, u.pwhash, u.passwd FROM webdomain_access_users u JOIN webdomain_access_dir d ON "
      "u.webdomain_access_dir = d.id JOIN webdomain w ON d.webdomain = w.id WHERE u.active = 'on' AND w.name = ? AND "
      "d.path = ?",
      site, "/" + key);
  std::string lines;
  for (; !user->Eof(); user->Next()) {
    std::string hash = user->AsString(1);
    const std::string password = user->AsString(2);  // in place of a hash, from older installations
    if (hash.empty() && !password.empty()) hash = str::Crypt(password, str::CryptDefault);
    if (!hash.empty()) lines += user->AsString(0) + ":" + hash + "\n";
  }
  return lines;
}

/// For the servers' account, and for the owner's group: Apache with ITK reads it as him. One of another group is left
/// from an earlier owner of the site.
void ObtainServedFile(const UserCursor& owner, const std::string& key) {
  const std::string path = ServedFile(key), web_user = axo_cf::GetParam("WebUser");
  const axo_file::Attrs passable(0711);
  const axo_file::Attrs attrs(0440, web_user.empty() ? 0 : axo_user::Uid(web_user), sites::OwnedBy(owner).group());
  if (const axo_file::Info old(path, axo_file::IgnoreMissed); !old.IsMissed() && old.Group() == attrs.group()) return;
  axo_file::MkDir(axo_file::SplitPath(path).first, &passable);
  new axo_job::CreateFile(path, AllLines(key), &attrs);
}

/// The owner's copy. It is written anew each time: he can have put thousands of lines for a name there, and these would
/// go one by one, for minutes, while nobody could save a site or suspend him.
void WriteFileInHome(const UserCursor& owner, const std::string& key) {
  const auto [parent, name] = axo_file::SplitPath(PasswordFile(owner, key));
  const auto folder = safe_file::JobCreateOddDirAbs(owner, parent, sites::OwnedBy(owner, 0751));
  new axo_job::safe::CreateFile(folder, name, AllLines(key), sites::OwnedBy(owner, 0644));
}

Cursor<Passwd> OpenPasswords(const UserCursor& owner, const std::string& path) {
  return PasswdConf::Config(owner->GetHome(), owner->GetHomeRelPath(path), false).Get<Passwd>();
}

Cursor<Passwd> OpenServed(const std::string& key) {
  return PasswdConf::Get<Passwd>(ServedFile(key), false);
}

UserCursor Owner(const Session& ses) {
  return tvo_db::GetCache()->Get<tvo_db::User>(ses.IParam("owner"));
}

/// The file in the home. Also leaves its path in the internal parameter `conf_path`; and for the web servers' hooks
/// that of the copy in `served_path`, and of the whole site's copy in `site_served_path`.
std::string AccessConfigPath(Session& ses, const std::string& key, bool create) {
  const UserCursor owner = Owner(ses);
  const std::string path = PasswordFile(owner, key);
  if (create) {
    WriteFileInHome(owner, key);
    ObtainServedFile(owner, key);
  }
  ses.SetIParam("conf_path", path);
  ses.SetIParam("served_path", ServedFile(key));
  ses.SetIParam("site_served_path", ServedFile(str::CGetWord(key, '/')));
  ses.SetParam("owner", owner->Name);
  return path;
}

// ---- Folders

struct EventAccessEdit : Event {
  EventAccessEdit() : Event("webdomain.diraccess.edit", "unix", Before, "") {}
  void AfterExecute(Session& ses) const override {
    if (ses.IsSubmitted() && ses.IHas("owner")) AccessConfigPath(ses, ses.Param("plid") + ses.Param("path"), true);
  }
};

struct EventAccessDelete : Event {
  EventAccessDelete() : Event("webdomain.diraccess.delete.one", "unix", Before, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IHas("int_checked") || !ses.IHas("owner")) return;
    const std::string path = AccessConfigPath(ses, ses.Param("plid") + ses.Param("path"), false);
    // Only what is set aside after a note comes back after a kill.
    tvo_api::NoteUnfinished(FolderNote, ses.Param("plid") + ses.Param("path"));
    new axo_job::RemoveFile(ses.IParam("served_path"));
    if (const auto folder = Reach(Owner(ses), path)) new axo_job::safe::RemoveFile(folder, axo_file::Name(path));
  }

  // Whatever the owner has made of the way to the file must not keep his site from being deleted.
  static axo_file::safe::Folder Reach(const UserCursor& owner, const std::string& path) {
    try {
      return safe_file::SplitAbsPath(owner, path).first;
    } catch (const axo_err::Error&) {
      AXO_LOG(logger, WARNING, "The password file '%s' is out of reach, and is left alone", path.c_str());
      return {};
    }
  }
};

/// Whether WordPress's public script is open in a folder depends on those around it: see web::HasPublicScript.
struct EventAccessAround : Event {
  explicit EventAccessAround(const std::string& function) : Event(function, "inner_folders", After, "#5") {}

  void AfterExecute(Session& ses) const override {
    // A save of the site writes them all.
    if (!web::HasChangedChild(ses) || ses.IHas("site_going") || ses.Checked("child_restore")) return;
    const std::string site = ses.Param("plid");
    const auto inner = tvo_db::GetCache()->Query(
        "SELECT d.path FROM webdomain_access_dir d JOIN webdomain w ON w.id = d.webdomain WHERE w.name = ? AND "
        "d.path LIKE ?",
        str::puny::Encode(site), ConcatPath(ses.Param("path"), "%wp-admin"));
    for (; !inner->Eof(); inner->Next())
      tvo_api::Submit("webdomain.diraccess.edit", {{"plid", site}, {"elid", inner->AsString(0)}});
  }
};

/// A site keeps its name: whoever changes his domain makes a new one on its folder, and counts on what is closed there.
/// Not on the password of the whole site, which a copy has until it opens under its real name.
struct EventSiteOnSameFolder : Event {
  EventSiteOnSameFolder() : Event("webdomain.edit", "folders_stay_closed", After, "#9") {}

  void AfterExecute(Session& ses) const override {
    // Who comes back or moves in brings his own.
    if (!ses.IsSubmitted() || !ses.Param("elid").empty() || ses.Checked("skip_wwwskel")) return;
    const auto site = sites::GetDomain(ses, ses.Param("name"));
    const auto cache = tvo_db::GetCache();
    const auto closed = cache->Query(
        "SELECT MAX(d.id), d.path FROM webdomain_access_dir d JOIN webdomain w ON w.id = d.webdomain WHERE w.users = ? "
        "AND w.docroot = ? AND w.id <> ? AND d.path NOT IN ('/', '/webstat') GROUP BY d.path",
        site->User, site->DocRoot, site->Id);
    for (; !closed->Eof(); closed->Next()) {
      const auto folder = cache->Get<sites::AccessDir>();
      folder->New();
      folder->WebDomain = site->Id;
      folder->Path = closed->AsString(1);
      folder->Post();
      const auto known = cache->Query(
          "SELECT name, passwd, pwhash, active FROM webdomain_access_users WHERE webdomain_access_dir = ?",
          closed->AsString(0));
      for (const auto user = cache->Get<sites::AccessUsers>(); !known->Eof(); known->Next()) {
        user->New();
        user->Dir = folder->Id;
        user->Name = known->AsString(0);
        user->Passwd = known->AsString(1);
        user->PwHash = known->AsString(2);
        user->Active.Set(known->AsString(3));
        user->Post();
      }
      tvo_api::Submit("webdomain.diraccess.edit", {{"plid", site->Name}, {"elid", folder->Path}});
    }
  }
};

// ---- Their users

/// The served file of the folder `plid`, in which the lines of these users are about to change.
Cursor<Passwd> BeginChange(Session& ses, const StringSet& names) {
  const std::string key = ses.Param("plid");
  for (const auto& name : names) tvo_api::NoteUnfinished(LineNote, name + ":" + key);
  AccessConfigPath(ses, key, true);
  return OpenServed(key);
}

std::string Hash(const Session& ses) {
  return ses.Checked("hash") ? ses.Param("passwd") : str::Crypt(ses.Param("passwd"), str::CryptDefault);
}

void PutLine(Passwd& lines, const std::string& old_name, const std::string& name, const std::string& hash) {
  if (old_name == name && lines.Find(name) && lines.password.Str() == hash) return;
  lines.Create(old_name);
  lines.name.Set(name);
  lines.password.Set(hash);
  lines.Post();
}

void DropLine(Passwd& lines, const std::string& name) {
  while (lines.Find(name)) lines.Delete();
}

struct EventAccessEditUser : Event {
  EventAccessEditUser() : Event("webdomain.diraccess.user.edit", "unix", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || ses.IParam("active") != "on") return;
    const std::string name = ses.Param("name"), old = ses.Param("elid").empty() ? name : ses.Param("elid");
    const std::string hash = Hash(ses);
    PutLine(*BeginChange(ses, {old, name}), old, name, hash);
  }
};

struct EventAccessResumeUser : Event {
  EventAccessResumeUser() : Event("webdomain.diraccess.user.resume.one", "unix", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("elid"), hash = Hash(ses);
    PutLine(*BeginChange(ses, {name}), name, name, hash);
  }
};

struct EventAccessDeleteUser : Event {
  explicit EventAccessDeleteUser(const std::string& function) : Event(function, "unix", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("elid");
    DropLine(*BeginChange(ses, {name}), name);
  }
};

/// After a kill: the user has the line that his row says, or none.
void RepairLine(std::string key, StringMap) {
  const std::string name = str::GetWord(key, ':');
  std::string path = key;
  const auto site = tvo_db::GetCache()->Get<sites::Domain>();
  if (!site->Name.Lookup(str::puny::Encode(str::GetWord(path, '/')))) return;
  const UserCursor owner = sites::GetOwner(site);
  const auto user = tvo_db::GetCache()->Query(
      "SELECT u.pwhash FROM webdomain_access_users AS u JOIN webdomain_access_dir AS d ON u.webdomain_access_dir = "
      "d.id WHERE u.active = 'on' AND u.pwhash <> '' AND d.webdomain = ? AND d.path = ? AND u.name = ?",
      site->Id, "/" + path, name);
  if (!axo_file::Exists(ServedFile(key))) return;  // the folder has gone
  const auto lines = OpenServed(key);
  user->Eof() ? DropLine(*lines, name) : PutLine(*lines, name, name, user->AsString(0));
  WriteFileInHome(owner, key);
}

// ---- Reading back

/// Adds their users to the folders that Apache's library has found.
struct EventRecacheWebdomainDirAccess : Event {
  EventRecacheWebdomainDirAccess() : Event("recache.webdomain", "recache.webdomain.diraccess", After, "#80") {}

  void BeforeExecute(Session& ses) const override {
    for (const auto& dir : ses.xml.GetNodes("/doc/webdomain/diraccess")) {
      const auto site = tvo_db::GetCache()->Get<sites::Domain>(dir.Parent().GetProp("id"));
      const UserCursor owner = sites::GetOwner(site);
      const std::string key = site->Name.AsString() + dir.Text("auth_dir");
      std::string file = dir.Text("auth_file");
      if (file == ServedFile(key)) file = PasswordFile(owner, key);
      try {
        AddUsers(dir, *OpenPasswords(owner, file));
      } catch (const axo_err::Error&) {
        // The owner gets to see what is read here, so it is only a file of his home. One site doesn't stop the others.
        AXO_LOG(logger, WARNING, "No users are taken from '%s'", file.c_str());
      }
    }
  }

  static void AddUsers(const axo_xml::XmlNode& dir, Passwd& lines) {
    for (lines.First(); !lines.Eof(); lines.Next()) {
      const auto user = dir.AppendChild("user");
      user.AppendChild("name", lines.name.Str());
      user.AppendChild("pwhash", lines.password.Str());
    }
  }
};

TVO_MODULE(web_access, "") {
  axo_cf::AddParam("AuthRealm", "Access limited by Panvera");
  axo_cf::SetPathDefault("web-passwords", "/var/lib/panvera-passwords");
  new EventAccessEditUser;
  new EventAccessResumeUser;
  new EventAccessDeleteUser("webdomain.diraccess.user.delete.one");
  new EventAccessDeleteUser("webdomain.diraccess.user.suspend.one");
  new EventAccessEdit;
  new EventAccessDelete;
  new EventSiteOnSameFolder;
  new EventAccessAround("webdomain.diraccess.edit");
  new EventAccessAround("webdomain.diraccess.delete.one");
  new EventRecacheWebdomainDirAccess;
  tvo_api::OnUnfinished(LineNote, RepairLine);
  tvo_api::OnUnfinished(FolderNote, [](const std::string&, const StringMap&) {});  // its files are back, or gone
}

}  // namespace
}  // namespace tvopriv_web_access
