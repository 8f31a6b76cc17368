/*
 * Holds the panel's actions for the WebDAV disks: storing a user's password, choosing the folder
 * he sees, switching the disk on or off, and the dashboard rows. The actions check input and
 * rights and store the settings; links and Apache files are left to ApacheDav and
 * DeconfigureWebdav. The module start at the end decides which actions exist: without ApacheITK or
 * the needed Apache modules only the password action, the repair and the reconfiguration event are
 * registered.
 */
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <web/httpdtools/webdisk/webdisk.h>
#include <web/web_misc.h>

#include <algorithm>

namespace webdisk {
namespace {

using tvo_api::Authen;
using tvo_api::Session;

const std::string LimitProp = "webdisk_maxbodysize";

std::string NamedOrCaller(const Session& ses, const std::string& param) {
  return ses.Param(param).empty() ? ses.auth.name() : ses.Param(param);
}

/// Stores or removes a user's password. Apache reads the file at each request.
struct ActionFileAuth : tvo_api::Action {
  ActionFileAuth() : Action("webdav.remoteip", 0xC0000000) {}

  void Execute(Session& ses) const override {
    const std::string name = NamedOrCaller(ses, "elid"), command = ses.Param("command"), password = ses.Param("passwd");
    // Must come first: it puts an empty file in place of a link or an oversized file, which
    // GetCursorUserDav would refuse with an exception.
    ObtainPasswordFile(tvo_db::UserByName(name));
    const auto record = GetCursorUserDav(name);
    if (command == "delete" && record->Find(name)) record->Delete();
    // "add" without a password stops here, so a new user gets his empty file but no record that
    // could log in.
    if (command != "add" || password.empty()) return;
    record->Create(name);
    record->realm.Set(Realm);
    // Apache's digest files hold the hex MD5 of "name:realm:password", for bob that of "bob:" +
    // Realm + ":" + his password. Name and realm are part of the hash, so a change of either makes
    // the stored value useless.
    record->md5.Set(
        str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(name + ":" + Realm + ":" + password).Str()));
    record->Post();
  }
};

/// Which folder of his home a user's disk shows.
struct WebdiskUser : tvo_api::FormAction {
  explicit WebdiskUser(const Action* parent) : FormAction("user", axo_access::AccessUser, parent) {}

  // Open to administrators too, since they may set the folder of another user through `owner`.
  bool CheckAccess(const Authen& who) const override { return who.level() >= axo_access::User && IsOn(); }

  void Get(Session& ses, const std::string&) const override {
    const auto settings = tvo_db::GetCache()->Get<WebDiskUsers>();
    const std::string stored = settings->FindOf(tvo_db::UserByName(ses.auth.name())) ? settings->Home.AsString() : "";
    // A path in the request wins over the stored one and arrives URL-encoded. No row for the user
    // gives an empty path, which stands for the whole home.
    ses.NewNode("path", str::Trim(ses.Param("path")).empty() ? stored : str::url::Decode(ses.Param("path")));
  }

  void Set(Session& ses, const std::string&) const override {
    if (ses.Checked("backup2") && axo_cf::GetParam("WebDisk").empty()) return;
    const std::string path = axo_file::GoodPath(str::Trim(str::url::Decode(ses.Param("path"))));
    // 255 is the width of the Home column, so a longer path is refused here. Characters below the
    // space, such as a line break, are refused too.
    if (path.size() > 255 || std::ranges::any_of(path, [](unsigned char c) { return c < ' '; }))
      throw axo_err::Value("path", path);

    const std::string name = NamedOrCaller(ses, "owner");
    // A user may change his own disk only; naming somebody else takes an administrator.
    if (name != ses.auth.name() && ses.auth.level() < axo_access::Admin) throw axo_err::Access("owner", name);
    const UserCursor user = tvo_db::UserByName(name);
    // Nobody else has a disk; root's would be served with root's rights.
    if (user->Level != axo_access::User) throw axo_err::Access("owner", name);

    const auto settings = tvo_db::GetCache()->Get<WebDiskUsers>();
    if (!settings->FindOf(user)) {
      settings->New();
      settings->User = user->Id;
    }
    settings->Home = path;
    // The folder is made before the setting is posted, so a failure here stores nothing. Post in
    // turn must precede Update, which reads the stored path to find the link's target.
    safe_file::JobCreateOddDir(user->GetHome(), path, axo_file::Attrs(0755, user->Uid, user->Gid));
    settings->Post();
    ApacheDav dav;
    dav.Update(name);
    dav.Save();
  }
};

/// Switches the disk on and off.
class ActionWebDisk : public tvo_api::FormAction {
 public:
  ActionWebDisk() : FormAction("webdisk", axo_access::AccessUser) {}

  bool CheckAccess(const Authen& who) const override {
    // The users' Apache files contain AssignUserID, a directive of mpm-itk, so the disk makes no
    // sense without it.
    return axo_cf::FindOption("ApacheITK") && who.level() >= axo_access::Admin;
  }

  void Get(Session& ses, const std::string&) const override {
    // A syncquery wants the real state: a disk that is switched on but has lost one of its two
    // common files is reported as off.
    const bool on = IsOn() && (!ses.Checked("syncquery") || HasFiles());
    ses.NewNode("enable", str::OnOff(on));
    const std::string limit = tvo_db::GetProp(LimitProp);
    ses.NewNode("maxbodysize", limit.empty() ? "0" : limit);
  }

  void Set(Session& ses, const std::string&) const override {
    tvo_api::RequireAllSeen(ses);  // everybody's disk goes with it
    web::GetValidConfPath("apache-webdav");
    const std::string limit = ses.Param("maxbodysize");
    // Eighteen digits stay below 10^18 and so fit a signed 64-bit number, which the dashboard
    // needs later. An empty value passes and is shown as 0, meaning no limit row on the dashboard.
    if (limit.size() > 18 || limit.find_first_not_of("0123456789") != std::string::npos)
      throw axo_err::Value("maxbodysize", limit);
    const bool on = ses.Checked("enable");
    on ? ApacheDav::Rebuild() : DeconfigureWebdav();
    // The limit and the option are stored only after the files have been dealt with, so an
    // exception there leaves both settings as they were.
    tvo_db::SetProp(LimitProp, limit);
    axo_cf::SetOption("WebDisk", on);
  }

 private:
  static bool HasFiles() {
    return axo_file::Exists(ApacheDav::GetConfPath(true)) && axo_file::Exists(GetParamsConfPath());
  }

  // Being built with this action as its parent makes it "webdisk.user".
  WebdiskUser user_{this};
};

/// Tells a user where his disk is, or that he has no password for it.
struct DashboardWebdisk : tvo_api::StdListAction {
  DashboardWebdisk() : StdListAction("dashboard.webdisk", 0x10000) {}

  bool CheckAccess(const Authen& who) const override { return who.level() == axo_access::User && IsOn(); }

  // The form brings rows for both cases, and those that do not apply are dropped. Without a
  // password record the warning stays alone; with one the address is shown, and the limit only if
  // it is neither empty nor 0.
  void List(Session& ses) const override {
    const auto drop = [&ses](const std::string& row) {
      ses.xml.RemoveNodes("/doc/metadata/rowdata/rowgroup/row[@name='" + row + "']");
    };
    if (!GetCursorUserDav(ses.auth.name())->Find(ses.auth.name())) {
      drop("webdisk_name");
      return drop("webdisk_limit");
    }
    drop("webdisk_warning");
    ses.NewElem();
    ses.AddChildNode("webdisk_name", GetDavIP(ses.auth.name()));
    const std::string limit = tvo_db::GetProp(LimitProp);
    if (limit.empty() || limit == "0") return drop("webdisk_limit");
    ses.NewElem();
    // Shifting by 20 divides by 1048576: 104857600 becomes 100.
    ses.AddChildNode("webdisk_limit", std::to_string(str::Int64(limit) >> 20) + " Mb");
  }
};

// The order matters. The table is registered before anything reads it. The reconfiguration event
// and the repair come before the early return, so that leftover files can be removed even where
// the disk cannot run; that event takes the absence of the action "webdisk" as a sign of this
// return.
TVO_MODULE(mywebdisk, "tvodb apache") {
  tvo_db::GetCache()->Register<WebDiskUsers>();
  axo_cf::SetPathDefault("DAVPasswordFile", "/var/www/passwd.dav");
  new ActionFileAuth;
  MakeReconfigureEvent();
  RegisterRepair();
  if (!axo_cf::FindOption("ApacheITK") || !CheckDavConfiguration()) return;
  new ActionWebDisk;
  MakeUserEvents();
  FixWebDAVPasswdFile();
  FixWays();
  new DashboardWebdisk;
}

}  // namespace
}  // namespace webdisk
