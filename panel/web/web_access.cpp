// The password files of protected folders: one for each, in its owner's home, with a line for every active user. The
// web servers read them at each request, so nothing is reloaded.
#include <conf/config.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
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

struct Passwd : UnixDataSet {
  dd::Field name{this, "name"}, password{this, "password"};
};

struct PasswdConf : AxoCachedConfig<PasswdConf> {
  PasswdConf() : AxoCachedConfig(UnixConfParams()) { Add<Passwd>(); }
};

/// `key` is the site's name with the folder's path behind it. The tag in the file's name can have slashes.
std::string PasswordFile(const UserCursor& owner, std::string key) {
  const std::string site = str::puny::Encode(str::GetWord(key, '/'));
  const std::string tag = str::base64::Encode(axo_hash::Hash(axo_hash::htMd5).Update(key).Str()).substr(0, 8);
  return ConcatPath(owner->Home, "etc", "access." + site + "." + tag + ".passwd");
}

void CreateIfMissing(const UserCursor& owner, const std::string& path) {
  const auto [parent, name] = axo_file::SplitPath(path);
  const auto folder = safe_file::JobCreateOddDirAbs(owner, parent, sites::OwnedBy(owner, 0751));
  if (folder.Info(name).IsMissed()) new axo_job::safe::CreateFile(folder, name, "", sites::OwnedBy(owner, 0644));
}

Cursor<Passwd> OpenPasswords(const UserCursor& owner, const std::string& path) {
  return PasswdConf::Config(owner->GetHome(), owner->GetHomeRelPath(path), false).Get<Passwd>();
}

UserCursor Owner(const Session& ses) {
  return tvo_db::GetCache()->Get<tvo_db::User>(ses.IParam("owner"));
}

/// Also leaves the path in the internal parameter `conf_path`, for the web servers' hooks, and that of the whole site's
/// file in `site_conf_path`.
std::string AccessConfigPath(Session& ses, const std::string& key, bool create) {
  const UserCursor owner = Owner(ses);
  const std::string path = PasswordFile(owner, key);
  if (create) CreateIfMissing(owner, path);
  ses.SetIParam("conf_path", path);
  ses.SetIParam("site_conf_path", PasswordFile(owner, str::CGetWord(key, '/')));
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

// ---- Their users

/// The file of the folder `plid`, in which the lines of these users are about to change.
Cursor<Passwd> BeginChange(Session& ses, const StringSet& names) {
  for (const auto& name : names) tvo_api::NoteUnfinished(LineNote, name + ":" + ses.Param("plid"));
  return OpenPasswords(Owner(ses), AccessConfigPath(ses, ses.Param("plid"), true));
}

std::string Hash(const Session& ses) {
  return ses.Checked("hash") ? ses.Param("passwd") : str::Crypt(ses.Param("passwd"), str::CryptDefault);
}

void PutLine(Passwd& lines, const std::string& old_name, const std::string& name, const std::string& hash) {
  // Each save of a site on nginx comes here for all its users.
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
    PutLine(*BeginChange(ses, {old, name}), old, name, Hash(ses));
  }
};

struct EventAccessResumeUser : Event {
  EventAccessResumeUser() : Event("webdomain.diraccess.user.resume.one", "unix", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("elid");
    PutLine(*BeginChange(ses, {name}), name, name, Hash(ses));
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
  using tvo_db::Escape;
  const std::string name = str::GetWord(key, ':');
  std::string path = key;
  const auto site = tvo_db::GetCache()->Get<sites::Domain>();
  if (!site->Name.Lookup(str::puny::Encode(str::GetWord(path, '/')))) return;
  const UserCursor owner = sites::GetOwner(site);
  const std::string file = PasswordFile(owner, key);
  if (!axo_file::Exists(file)) return;
  const auto user = tvo_db::GetCache()->Query(
      "SELECT u.pwhash FROM webdomain_access_users AS u JOIN webdomain_access_dir AS d ON u.webdomain_access_dir = d.id"
      " WHERE u.active = 'on' AND u.pwhash <> '' AND d.webdomain = " +
      site->Id + " AND d.path = " + Escape("/" + path) + " AND u.name = " + Escape(name));
  const auto lines = OpenPasswords(owner, file);
  user->Eof() ? DropLine(*lines, name) : PutLine(*lines, name, name, user->AsString(0));
}

// ---- Reading back

/// Adds their users to the folders that Apache's library has found.
struct EventRecacheWebdomainDirAccess : Event {
  EventRecacheWebdomainDirAccess() : Event("recache.webdomain", "recache.webdomain.diraccess", After, "#80") {}

  void BeforeExecute(Session& ses) const override {
    for (const auto& dir : ses.xml.GetNodes("/doc/webdomain/diraccess")) {
      const std::string file = dir.FindNode("auth_file").Str();
      const UserCursor owner = sites::GetOwner(tvo_db::GetCache()->Get<sites::Domain>(dir.Parent().GetProp("id")));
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
  new EventAccessEditUser;
  new EventAccessResumeUser;
  new EventAccessDeleteUser("webdomain.diraccess.user.delete.one");
  new EventAccessDeleteUser("webdomain.diraccess.user.suspend.one");
  new EventAccessEdit;
  new EventAccessDelete;
  new EventRecacheWebdomainDirAccess;
  tvo_api::OnUnfinished(LineNote, RepairLine);
}

}  // namespace
}  // namespace tvopriv_web_access
