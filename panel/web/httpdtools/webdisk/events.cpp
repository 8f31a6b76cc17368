/*
 * Keeps the WebDAV disks in step with the rest of the panel. Handlers follow the creation, edit,
 * suspension, resumption and deletion of users, and another one restores or removes the disk when
 * the web server is reconfigured. Passwords go through the action "webdav.remoteip", files and
 * links through ApacheDav. Two fixes run at the module's start: one moves passwords from the
 * former shared file into the homes, the other rebuilds the Apache files.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvodb/tvodb.h>
#include <web/httpdtools/httpdtools.h>
#include <web/httpdtools/webdisk/webdisk.h>

namespace webdisk {
namespace {

using tvo_api::Event;
using tvo_api::Session;

// As the panel itself: an administrator may not call that function.
void ChangePassword(const char* command, const std::string& user, const std::string& password = {}) {
  tvo_api::Submit("webdav.remoteip", {{"command", command}, {"elid", user}, {"passwd", password}});
}

// Makes the user's link and Apache file anew from the database. SetSymlink underneath looks at his
// status, so for a suspended user the Apache file is removed instead.
void Publish(const std::string& user) {
  ApacheDav dav;
  dav.Update(user);
  dav.Save();
}

struct EventUserOnEdit : Event {
  EventUserOnEdit() : Event("user.edit", "user.edit.webdav", After, "") {}

  void AfterExecute(Session& ses) const override {
    // The same function also shows the form, which must change nothing.
    if (!ses.IsSubmitted() || !IsOn()) return;
    // An empty elid means that the user is being created, and only then is his name in `name`.
    const bool is_new = ses.Param("elid").empty();
    const std::string name = ses.Param(is_new ? "name" : "elid");
    if (name.empty()) throw axo_err::Missed("user", "");
    // Beside a hash the field holds no password: a backup sends "*".
    const std::string password = ses.Has("safepasswd") ? "" : ses.Param("passwd");
    // A new user is passed on even without a password, because "add" then still creates his empty
    // password file. For an existing user an empty field means "unchanged": an edit of his limits
    // alone must not touch the password. His Apache file does not depend on the password, so only
    // a new user is published.
    if (is_new || !password.empty()) ChangePassword("add", name, password);
    if (is_new) Publish(name);
  }
};

struct EventUserOnSuspend : Event {
  EventUserOnSuspend() : Event("user.suspend.one", "user.suspsend.webdav", After, "") {}

  // Taking a file away needs no test.
  void AfterExecute(Session& ses) const override {
    // Removes the Apache file and the link but leaves passwd.dav, so after a resume the old
    // password works again.
    ApacheDav().Delete(ses.Param("elid"));
    // Apache keeps its configuration in memory and would serve the disk until it reads the files
    // again.
    httpdtools::Apache.ReloadOnCommit();
  }
};

// Runs after the resume, because Publish opens the disk only for a user who is already active.
struct EventUserOnResume : Event {
  EventUserOnResume() : Event("user.resume.one", "user.resume.webdav", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (IsOn()) Publish(ses.Param("elid"));
  }
};

// Runs before the deletion, while the user's record and home can still be looked up.
struct EventUserOnDelete : Event {
  EventUserOnDelete() : Event("user.delete.one", "user.delete.webdav", Before, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!IsOn()) return;
    const auto user = tvo_db::UserByName(ses.Param("elid"));
    try {
      ChangePassword("delete", user->Name);
    } catch (const axo_err::Error& error) {  // nothing in his home keeps a user from being deleted
      AXO_LOG(logger, WARNING, "The WebDAV password of '%s' is left: %s", ses.Param("elid").c_str(), error.what());
    }
    // Outside the try block on purpose: trouble in the home is already caught inside Delete, but
    // an Apache file that cannot be removed names a user who is about to vanish, and so it stops
    // the deletion.
    ApacheDav().Delete(user->Name);
    httpdtools::Apache.ReloadOnCommit();
  }
};

struct EventBackup : Event {
  EventBackup() : Event("backup.list", "webdisk.user", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.Has("username")) return;
    const UserCursor user = tvo_db::UserByName(ses.Param("username"));
    const auto settings = tvo_db::GetCache()->Get<WebDiskUsers>();
    if (!settings->FindOf(user)) return;
    const auto elem = ses.NewNode("elem");
    const auto backup = elem.AppendChild("backup"), data = elem.AppendChild("data");
    backup.AppendChild("type", "webdisk.user");
    backup.AppendChild("owner", user->Name);
    data.AppendChild("name", ses.Param("username"));
    data.AppendChild("path", str::url::Encode(settings->Home));
    data.AppendChild("owner", user->Name);
  }
};

/// Never fails the change of the web servers: the sites matter more.
struct EventWebdiskReconfigureFinalize : Event {
  EventWebdiskReconfigureFinalize()
      : Event("webreconfigure.webserver", "webdisk.webreconfigure.restore", After, "#90") {}

  void AfterExecute(Session&) const override {
    // Tested from left to right, so Configure runs only if the disk is wanted and possible.
    // HasAction is false when the module's start found Apache unfit. In the other cases the files
    // are removed below, while the option "WebDisk" is left alone, so a later reconfiguration can
    // bring the disk back.
    if (axo_cf::FindOption("ApacheITK") && IsOn() && tvo_api::HasAction("webdisk") && Configure()) return;
    AXO_DEBUG(logger, "%s", "Configuring webdiask as disabled");
    try {
      DeconfigureWebdav();
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Failed to deconfigure webdisk: %s", error.what());
    }
  }

  /// After a failure its files must go, or Apache would refuse every site.
  static bool Configure() {
    AXO_DEBUG(logger, "%s", "Configuring webdiask as enabled");
    try {
      // The stored limit has to be sent along, since the form saves what it receives and would
      // otherwise replace it with an empty one.
      tvo_api::Submit("webdisk", {{"enable", "on"}, {"maxbodysize", tvo_db::GetProp("webdisk_maxbodysize")}});
      return true;
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Failed to configure webdisk: %s", error.what());
      return false;
    }
  }
};

// Moves one record of the shared file into the user's home. Names without an account are skipped,
// and so is a user whose own file already has a record, because that one is newer than the shared
// one.
void MovePassword(const UserDav& old) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!user->Name.Lookup(old.user.Str())) return;
  ObtainPasswordFile(user);
  const auto own = GetCursorUserDav(user->Name);
  if (!own->Create(user->Name)) return;
  const std::string former = axo_file::ConcatPath(axo_cf::GetPath("DefaultHomeDir"), user->Name, "webdav");
  const axo_file::Info link(former, axo_file::NoFollow | axo_file::IgnoreMissed);
  // The former link lay in the folder above the present home, for instance /var/www/bob/webdav
  // beside /var/www/bob/data. The file is examined without following it, and anything but a link
  // stays.
  if (!link.IsMissed() && link.IsLink()) new axo_job::RemoveFile(former);
  own->realm.Set(old.realm.Str());
  own->md5.Set(old.md5.Str());
  own->Post();
}

}  // namespace

void MakeReconfigureEvent() {
  new EventWebdiskReconfigureFinalize;
}

void MakeUserEvents() {
  new EventBackup;
  new EventUserOnSuspend;
  new EventUserOnResume;
  new EventUserOnDelete;
  new EventUserOnEdit;
}

void FixWebDAVPasswdFile() {
  if (!IsOn()) return;
  try {
    const std::string shared = "/var/www/passwd.dav";
    const tvo_api::Fix fix("fix_webdav_passwdfile_tvo_380", true);
    if (!fix || !axo_file::Exists(shared)) return;
    AXO_DEBUG(logger, "%s", "Fix run");
    const auto old = AxoConfDav::Get<UserDav>(shared, false);
    for (old->First(); !old->Eof(); old->Next()) MovePassword(*old);
    // The users' Apache files must point to the new password files before the shared one goes. Its
    // removal is the last change, so an exception earlier leaves the old passwords in place for
    // another try.
    ApacheDav::Rebuild();
    new axo_job::RemoveFile(shared);
    AXO_DEBUG(logger, "Remove file old pass %s", axo_file::Exists(shared) ? "on" : "off");
  } catch (const std::exception&) {  // it is tried again at the next start
  }
}

// Rebuilds the Apache files once for disks that are switched on. An error is only logged, so that
// the start of the module goes on.
void FixWays() {
  if (!IsOn()) return;
  try {
    if (const tvo_api::Fix fix("webdav_past_user_ini", true); fix) ApacheDav::Rebuild();
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "The WebDAV disks are made anew at the next start: %s", error.what());
  }
}

}  // namespace webdisk
