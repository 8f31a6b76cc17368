// What the rest of the panel asks about zones, and their transfer to another owner.
#include <libaxo/axotest.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/objbusy.h>
#include <tvocommonbase/specstat.h>
#include <tvodb/tvodb.h>

#include "action_domain.h"
#include "event_dns.h"

namespace tvopriv_action_dns {
namespace {

using tvo_api::Session;
using tvo_db::GetCache;

// Both replies come from Related(), so the number in the first agrees with the zones that the
// second lists.
class DnsBusyEvent : public objbusy::BusyEvent {
 public:
  DnsBusyEvent() : BusyEvent("dns.busy", 0) {}

  void FillOccupyTypes(Session& ses, objbusy::BusyObjectType type, const std::string& name) const override {
    // Without related zones there is no entry at all, rather than one that says 0.
    if (const long count = std::ssize(Related(type, name))) AddOccupyType(ses, "domain", "", str::Str(count));
  }

  void FillOccupyObjects(Session& ses, objbusy::BusyObjectType type, const std::string& name) const override {
    for (const auto& zone : Related(type, name)) AddOccupyObject(ses, zone);
  }

 private:
  /// The zones below the name, then its own and those above it.
  static std::vector<objbusy::ObjectDesc> Related(objbusy::BusyObjectType type, std::string name) {
    std::vector<objbusy::ObjectDesc> zones;
    // Objects of other kinds have no zones to name, so both replies stay empty for them.
    if (type != objbusy::domainname) return zones;
    const auto add = [&](const std::string& condition) {
      for (auto row = GetCache()->Query("SELECT id, name, users FROM domain WHERE " + condition); !row->Eof();
           row->Next())
        zones.push_back({"domain", row->AsString(0), row->AsString(1), "", row->AsString(2)});
    };
    // The last loop uses up `name`, so the pattern needs a copy.
    std::string literal = name;
    for (const std::string sign : {"!", "%", "_"}) literal = str::Replace(literal, sign, "!" + sign);
    // The dot keeps out "notexample.com" when the name is "example.com", and also the name's own
    // zone, which the loop below adds. So no zone comes twice.
    add(tvo_db::Sql("name LIKE ? ESCAPE '!'", "%." + literal));
    // Each round drops the first label: "a.example.com", "example.com", "com".
    for (; !name.empty(); str::GetWord(name, '.')) add(tvo_db::Sql("name=?", name));
    return zones;
  }
};

struct EventPassDomain : datapass::EventProcessDatapass {
  EventPassDomain() : EventProcessDatapass("domain") {}

  // A zone that is no longer in the table is passed over, and the reply is "Done" all the same.
  datapass::PassResult OnCommit(Session&, const DatapassParams& params) const override {
    if (const auto domain = GetCache()->Get<dns_db::DomainTable>(); domain->FindByName(params.obj_elid)) {
      const auto owner = tvo_db::UserByName(params.new_owner);
      StoreOwner(domain, owner->Id);
    }
    return {GetDataType(), datapass::PassResultState::Done};
  }
};

struct DnsSpecStatEvent : specstat::EventSpecStat {
  DnsSpecStatEvent() : EventSpecStat("domains") {}

  void Collect(specstat::StatRawData& data) const override {
    // The administrators' zones have no user. An inner join would leave them out; this one gives
    // them an empty owner.
    FillFromQuery(
        data,
        "SELECT d.name AS name, u.name AS owner, d.dtype AS dtype FROM domain d LEFT JOIN users u ON d.users=u.id",
        {"name", "owner"});
  }
};

/// The panel forgets its zones; the name server keeps them.
class ActionDNSDrop : public tvo_api::Action {
 public:
  ActionDNSDrop() : Action("dnsconfigure.dropall", axo_access::AccessSuper) {}

  // Without "confirm" the request succeeds and changes nothing.
  void Execute(Session& ses) const override {
    if (ses.Checked("confirm")) {
      Clear(*GetCache()->Get<tvopriv_event_dns::AutoDomain>());
      Clear(*GetCache()->Get<dns_db::DomainTable>());
    }
    ses.Ok();
  }

 private:
  // An error ends in the log, so that one table's failure doesn't keep Execute() from clearing the
  // next. The reply is a success even then.
  static void Clear(axo_db::CustomTable& table) {
    try {
      table.DbDelete("1=1");
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Table %s was not cleared: %s", table.name().c_str(), error.what());
    }
  }
};

/// The address from which slaves fetch zones.
struct ActionIpParam : tvo_api::ConstAction {
  ActionIpParam() : ConstAction("ipparam", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    // The element's name tells the family. If the address is of neither, the reply has no element.
    if (std::string address = GetMasterIp(); test::Ip4(address)) {
      ses.NewNode("ip", address);
    } else if (test::Ip6(address)) {
      ses.NewNode("ip6", address);
    }
    ses.Ok();
  }
};

TVO_MODULE(dnsneighbours, "dnsdomain datapass") {
  if (!tvo_api::HasFeature("dns")) return;
  new ActionDNSDrop;
  new ActionIpParam;
  new DnsSpecStatEvent;
  new EventPassDomain;
  new DnsBusyEvent;
}

}  // namespace

// A zone that doesn't exist and one that the caller may not open give the same error, so the reply
// doesn't tell him which it was. FindByName() comes first because the access check is about the
// row it has found.
void DomainManagement::AutoRecords::Execute(Session& ses) const {
  const auto domain = GetCache()->Get<dns_db::DomainTable>();
  if (!domain->FindByName(ses.Param("elid")) || !domain->CheckAccess(ses.auth.level(), ses.auth.ext("id")))
    throw axo_err::Missed("elid", ses.Param("elid"));
}

void DomainManagement::PassRedirect::GetNameAndOwner(Session& ses, std::string& name, std::string& owner) const {
  const Domain domain = OwnDomain(ses, ses.Param("elid"));
  name = domain->Name;
  // The administrators' zones have no user to whom the request could be redirected.
  if (domain->Owner.IsNull()) throw axo_err::Error("dns", "pass_ownerless", Readable(name));
  owner = GetDomainOwner(domain);
}

}  // namespace tvopriv_action_dns
