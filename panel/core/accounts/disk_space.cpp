#include <core/accounts/account.h>
#include <core/accounts/forms.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/user_events.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace account {
namespace {

using tvo_api::Session;

// Stored names; other programs and old installations know the first one as it is written.
const std::string Period = "DickSpaceCheckPeriod";
const std::string Threshold = "DiskSpaceNotify";
const std::string Total = "DiskSpaceTotal";
const std::string Used = "DiskSpaceUsed";

/// Remembers how full the server is, so that pages needn't ask.
class ActionCollectDiskData : public tvo_api::Action {
 public:
  ActionCollectDiskData() : Action("collect_disk_data", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    const auto reply = tvo_api::InternalCall(ses, "sysinfo.disk", "out=xml");
    const auto root = reply.GetNode("/doc/elem[mount='/']");
    if (!root) return;
    const std::string total = root.Text("value_total"), used = root.Text("value_used");
    AXO_DEBUG(logger, "Disk space: total '%s', used '%s'", total.c_str(), used.c_str());
    tvo_db::SetProp(Total, total);
    tvo_db::SetProp(Used, used);
  }
};

/// Warns on lists when space runs out: super administrators of the server's, users of their own.
class DiskSpace : public tvo_api::GlobalEvent {
 public:
  DiskSpace() : GlobalEvent("diskspace", After, "") {}
  void BeforeAction(Session& ses) const override {
    const int level = ses.auth.level();
    if (ses.action.type() != "list" || ses.conn.isInternal() || level < User) return;
    const bool server = level >= Super, own = level == User && tvo_api::HasFeature("quota");
    if ((!server && !own) || !common_user_space_events::CheckBannerHideDate(ses)) return;
    std::string total, used;
    if (server) {
      total = tvo_db::GetProp(Total);
      used = tvo_db::GetProp(Used);
    } else {
      const auto user = tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id"));
      total = tvo_limit::GetLimit(user, "quota");
      used = tvo_limit::GetUsed(user, "quota");
    }
    common_user_space_events::ShowDiskSpaceBanner(ses, total, used, axo_cf::GetParam(Threshold));
  }
};

/// The notices about full disks, on servers that limit them.
class EventDiskSpaceEmailNotify : public common_user_space_events::EventDiskSpaceEmailNotify {
 public:
  using Base = common_user_space_events::EventDiskSpaceEmailNotify;
  using Base::Base;
  void BeforeExecute(Session& ses) const override {
    if (tvo_api::HasFeature("quota")) Base::BeforeExecute(ses);
  }
};

}  // namespace

void MakeDiskSpace() {
  // Old installations kept the figures among the settings.
  if (const tvo_api::Fix fix("fix_29432_remove_diskspace_from_conf", true); fix)
    for (const auto& name : {Total, Used})
      if (!axo_cf::GetParam(name).empty()) axo_cf::SetParam(name, "");
  axo_cf::AddParam(Period, "3");
  axo_cf::AddParam(Threshold, "10");
  periodic::RegisterAction("collect_disk_data", "", Period);
  new ActionCollectDiskData;
  new DiskSpace;
  const auto after = tvo_api::Event::After;
  new EventDiskSpaceEmailNotify("free_space_notify", "free_space_notify.disk", after, "");
  new common_user_space_events::EventHideDiskSpace("dismiss", "dismiss_diskspace_notify", after, "");
}

}  // namespace account
