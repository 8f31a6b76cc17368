// The box "maildomain" on the forms of DNS: a mail domain of the same name comes or goes with a zone.
#include <email/claims.h>
#include <email/private.h>
#include <tvoapi/userrights.h>
#include <tvodb/tvodb.h>

namespace tvopriv_email {
namespace {

bool IsWanted(const Session& ses) {
  return ses.IsSubmitted() && ses.Param("elid").empty() && ses.Checked("maildomain");
}

/// Asks before the zone is written. The hook below asks nobody again.
struct EventBeforeZone : tvo_api::Event {
  EventBeforeZone() : Event("domain.edit", "email.mayhave", Before, "") {}

  void BeforeExecute(Session& ses) const override {
    std::string name = ses.Param("name");
    if (IsWanted(ses) && IsDomain(name)) RefuseMailOfOthers(ses, name);
  }
};

struct EventZoneCreate : tvo_api::Event {
  EventZoneCreate() : Event("domain.edit", "email.autocreate", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!IsWanted(ses)) return;
    StringMap params = Usual;
    params["name"] = ses.Param("name");
    params["owner"] = ses.Param("owner");
    params["ipsrc"] = ses.Param("ip_existing");
    tvo_api::Submit(ses, "emaildomain.edit", params);
  }
};

struct EventZoneDelete : tvo_api::Event {
  EventZoneDelete() : Event("domain.delete.request", "email.autodelete", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || !ses.Checked("maildomain")) return;
    const std::string managed = "SELECT d.name FROM emaildomain d JOIN users u ON u.id=d.users WHERE " + Managed(ses);
    const std::string zones = ses.Param("elid");
    for (size_t place = 0; place < zones.size();)
      for (const std::string& name : Column(managed + " AND d.name=?", axo_session::GetElid(zones, place)))
        tvo_api::Submit(ses, "emaildomain.delete", {{"elid", name}});
  }
};

}  // namespace

void MakeZoneHooks() {
  new EventBeforeZone;
  new EventZoneCreate;
  new EventZoneDelete;
}

}  // namespace tvopriv_email
