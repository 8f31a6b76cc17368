// What the panel's pages of users get from the plug-in.
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

namespace tvopriv_virusdie {
namespace {

using plugin_virusdie::VirusdieInstalled;
using tvo_api::Session;
using tvo_db::GetCache;

/// A right that is on or off.
class Permission : public tvo_limit::Limit {
 public:
  // The mask has a single bit set, the one at the position of the User level.
  explicit Permission(const std::string& name) : Limit(name, 1u << axo_access::User) {}
  // A right has no amount that could be used up, so the figure is constant.
  std::string GetUsed(const UserCursor&) const override { return "0"; }
};

struct VirusdieLimit : Permission {
  VirusdieLimit() : Permission("virusdie") {}
};

struct VirusdieAutoRunLimit : Permission {
  VirusdieAutoRunLimit() : Permission("virusdie_autorun") {}
};

struct EventUserList : tvo_api::Event {
  EventUserList() : Event("user", "virusdieusers", After, "") {}

  // Marks the rows of the finished user list. The names are fetched in two queries for all users,
  // not one per row, and nothing is added when nobody has either right.
  void AfterExecute(Session& ses) const override {
    if (!VirusdieInstalled()) return;
    const auto with = [](const char* limit) {
      return GetCache()->Column<StringSet>(
          "SELECT u.name FROM userprops p JOIN users u ON u.id=p.users WHERE p.name=? AND p.value='on'", limit);
    };
    const StringSet autorun = with("limit_virusdie_autorun"), enabled = with("limit_virusdie");
    if (autorun.empty() && enabled.empty()) return;
    // The node found is the name inside a row, so the mark goes to its parent. A user without the
    // right gets no node at all, not an "off".
    for (const auto& name : ses.xml.GetNodes("/doc/elem/name")) {
      if (autorun.contains(name.Str())) name.Parent().AppendChild("virusdie_autorun", "on");
      if (enabled.contains(name.Str())) name.Parent().AppendChild("virusdie_enabled", "on");
    }
  }
};

struct EventLimitsEdit : tvo_api::Event {
  explicit EventLimitsEdit(const char* form) : Event(form, "virusdieuseredit", After, "") {}

  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // Without the scanner the two rights would have no effect, so their fields are taken out of
    // the form.
    if (!VirusdieInstalled())
      ses.xml.RemoveNodes("/doc/metadata/form/page/field[@name='limit_virusdie' or @name='limit_virusdie_autorun']");
  }
};

/// The page with a user's address has a box for the mails about his scans.
struct EventUserParam : tvo_api::Event {
  EventUserParam() : Event("usrparam", "usrparam_virusdie", After, "") {}

  void BeforeExecute(Session& ses) const override {
    // Internal calls and requests that merely refresh form values neither read nor store the
    // setting.
    if (ses.conn.isInternal() || ses.IsSetValues()) return;
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // The box is for a user himself who has the right to the scanner. For others it is removed,
    // and the return keeps a submitted value from being stored.
    if (ses.auth.level() != axo_access::User || !VirusdieInstalled() ||
        !plugin_virusdie::CheckUserVDLimit(ses.auth.ext("id"))) {
      ses.xml.RemoveNodes("/doc/metadata/form//field[@name='sendvdemail']");
      return;
    }
    const auto settings = Virusdie::GetSettingsByUser(ses.auth.name());
    if (ses.IsGet()) {
      ses.NewNode("sendvdemail", settings->SendEmail.AsString());
    } else if (ses.IsSubmitted() && ses.Has("sendvdemail")) {
      settings->SendEmail = ses.Checked("sendvdemail");
      settings->Post();
    }
  }
};

/// Only the name of a user who was found becomes a path.
struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.delete.one", "virusdieuserdel", After, "") {}

  // Runs before the deletion, because the paths are built from the user's record. An unknown name
  // ends it with nothing removed.
  void BeforeExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const UserCursor user = GetCache()->Get<tvo_db::User>();
    if (!user->Name.Lookup(ses.Param("elid"))) return;
    // Both the user's secure folder and his entry in the queue go; either may be absent, for
    // instance if he never used the scanner.
    for (const auto& path : {UserSecureDir(user), axo_file::ConcatPath(QueueDir, user->Name)})
      if (axo_file::Exists(path)) new axo_job::RemoveFile(path);
  }
};

}  // namespace

// The form for users and the one for presets hold the same two fields, so one event type serves
// both under different form names.
void MakeUserEvents() {
  new EventUserList;
  new EventLimitsEdit("user.edit");
  new EventLimitsEdit("preset.edit");
  new EventUserDelete;
  new VirusdieLimit;
  new VirusdieAutoRunLimit;
  new EventUserParam;
}

}  // namespace tvopriv_virusdie
