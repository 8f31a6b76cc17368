// Puts a domain on Cloudflare, and takes it off.
#include <dns/names.h>
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/action_group.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <ranges>
#include <sstream>

namespace tvopriv_cloudflare {
namespace {

// Connects a user's domain to Cloudflare, as "full" or "partial", and disconnects it. The domain's
// row carries the state between the steps: a successful request leaves it "pending", and a partial
// one then gets its DNS records from what the row holds. Deletion asks Cloudflare first and marks
// the row "off" only on success. The event after "cloudflare.delete" looks for that mark to decide
// whose tables are cleared, so the mark has to be saved before it runs.
axo_log::Module logger("ddos_security", "panvera");

using cloudflare_common::GetlocalizedMsg;
using cloudflare_db::CFDomainCur;
using tvo_api::Session;
using tvo_db::GetCache;

constexpr int MostForwards = 200;  // nobody can save anything while their records are made

const std::string ResolveTo = "cloudflare-resolve-to", ResolveA = "cloudflare-resolve-a";

/// Sets the records that lead visitors to Cloudflare, and Cloudflare to the site. One that can't be set, as beside an
/// address that the customer has there, is found missing by the periodic check.
void CreateRecords(const CFDomainCur& domain, const std::string& user) try {
  const std::string zone = domain->Name;
  // The catch belongs to the whole function, so the first record that fails also ends those after
  // it. If this one fails, no CNAME is tried. The caller doesn't learn of it and finishes
  // normally.
  cloudflare_common::CreateARecord({zone, ResolveA, GetDomainIp(user, zone), ""}, user);
  for (const auto& [name, target] : GetCnameList(domain))
    cloudflare_common::CreateCnameRecord({zone, name, target, ""}, user);
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, WARNING, "The records for Cloudflare are incomplete: %s", error.what());
}

class CFAddDomain : public Child<tvo_api::FormAction> {
 public:
  explicit CFAddDomain(const CloudFlare& list) : Child("add_domain", list) {}

  void Get(Session& ses, const std::string& elid) const override {
    if (!OwnDomain(ses, elid)) throw axo_err::Missed("name", str::puny::Decode(elid));
    ses.NewSelect("type");
    for (const char* type : {"full", "partial"}) ses.AddChildNode("msg", type);
    ses.NewNode("name", elid);
    ses.NewNode("cname", ResolveTo);
    const auto site = tvo_api::InternalCall(ses, "webdomain.edit", StringMap{{"elid", elid}});
    std::string aliases;
    for (const std::string& name : str::Words(site.GetRoot().Text("aliases")))
      if (name.find('*') == std::string::npos) str::inpl::Append(aliases, name, " ");
    ses.NewNode("aliases", aliases);
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string name = ses.Param("name"), type = ses.Param("type");
    AXO_LOG(logger, TRACE, "%s domain '%s' type '%s'", "Set", name.c_str(), type.c_str());
    const auto account = OwnAccount(ses);
    const auto domain = OwnDomain(ses, name);
    if (!account || !domain) return;
    const bool full = type == "full";
    std::stringstream reply;
    if (full) {
      cloudflare_common::FullZoneSet(account, domain, reply);
    } else {
      // The form asks for the first part only. With the suggested "cloudflare-resolve-to" and the
      // domain example.com, the row gets "cloudflare-resolve-to.example.com". It is set before the
      // request, which is given the row.
      domain->Cname = str::Append(ses.Param("cname"), name, ".");
      domain->Aliases = ses.Param("aliases");
      domain->CnameStatus = "created";
      cloudflare_common::ZoneSet(account, domain, reply);
    }
    StringMap answer;
    cloudflare_common::ParseCFResponse(reply.str(), answer);
    cloudflare_common::WriteCFLog(account->User.AsString(), name, answer);
    // The answer is already in the log here. The row is saved even so, with the Cname and Aliases
    // of a partial setup, but this method sets neither the type nor "pending", and no records are
    // made.
    if (answer["result"] != "success") {
      domain->Post();
      return AddBanner(account->User, name, "warning", "add_error");
    }

    if (full) {
      answer["msg"] = str::Append(GetlocalizedMsg(ses, "ns_require"), answer["msg"], " ");
    } else {
      answer["msg"] = str::Append(
          GetlocalizedMsg(ses, "cname_set") + domain->Cname + " : " + GetlocalizedMsg(ses, "main_resolve_to"),
          answer["forward_tos"], " ; ");
      // Cloudflare's "success" means only that the request was taken. The second log entry says
      // "pending" instead, and tells the user which names have to point where.
      answer["result"] = "pending";
    }
    cloudflare_common::WriteCFLog(account->User.AsString(), name, answer);
    domain->Type = type;
    domain->Status = "pending";
    // Must be set before CreateRecords, because GetCnameList reads the forwards from this same
    // row.
    domain->ForwardTos = answer["forward_tos"];
    domain->Post();
    if (full)
      AddBanner(account->User, name, "info", "pending_info");
    else
      CreateRecords(domain, ses.auth.name());
  }
};

class CFDeleteDomain : public Child<tvo_api::Action> {
 public:
  explicit CFDeleteDomain(const CloudFlare& list) : Child("delete", list) {}

  void Execute(Session& ses) const override {
    const auto account = OwnAccount(ses);
    if (!account) return;
    for (const auto& domain : Chosen(ses)) {
      GetCache()->Commit();  // the one before is gone there, and others want to write while Cloudflare is asked
      // A refusal leaves the row as it is, with a banner for the user, and the loop goes on to the
      // next domain.
      if (cloudflare_common::DeleteZone(account, domain))
        SwitchOff(domain);
      else
        AddBanner(account->User, domain->Name, "warning", "delete_error");
    }
  }
};

struct EventCFDomainDelete : tvo_api::Event {
  EventCFDomainDelete() : Event("cloudflare.delete", "cf_domain_delete", After, "") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    for (const auto& domain : Chosen(ses))
      if (domain->Status == "off") cloudflare_db::CleenUpTablesOnDelete(domain);  // else Cloudflare still has it all
  }
};

/// The panel's own zone of a domain goes, whose name servers are Cloudflare's, or the site: then changes of the zone no
/// longer get there.
struct EventDomainDelete : tvo_api::Event {
  explicit EventDomainDelete(const char* function) : Event(function, "cf_webdomain_delete", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (ses.Checked("just_clear_db") || ses.Checked("webreconfigure")) return;
    const std::string name = ses.Param("elid");
    const auto domain = GetCache()->Get<cloudflare_db::CFDomain>();
    const auto owner = GetCache()->Get<tvo_db::User>();
    if (domain->FindByName(name) && domain->Type == "full" && owner->Find(domain->User.AsString()))
      ReportRemovedDomain(owner->Name, name);
  }
};

}  // namespace

// Splits `elid`, which can hold several names. A name for which OwnDomain finds nothing is dropped
// without an error, so the result can be shorter than the selection, or empty.
std::vector<CFDomainCur> Chosen(const Session& ses) {
  StringVector names;
  axo_session::SplitElid(ses.Param("elid"), names);
  std::vector<CFDomainCur> domains;
  for (const auto& name : names)
    if (const auto domain = OwnDomain(ses, name)) domains.push_back(domain);
  return domains;
}

// Reads the list of sites as `user` would see it and picks the one with this name. The address
// then goes through PublicAddress. A name that isn't in the list gives an empty string.
std::string GetDomainIp(const std::string& user, const std::string& name) {
  const auto sites = tvo_api::InternalCall("webdomain", StringMap{{"su", user}, {"out", "xml"}});
  const auto address = sites.GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(name) + "]/ipaddr");
  return address ? tvo_api::PublicAddress(address.Str()) : "";
}

// Each pair is a record's name and its target, both with a final dot. For example.com the first
// pair leads from its Cname to "cloudflare-resolve-a.example.com.", the name that CreateRecords
// gives the site's address. The forwards follow, up to MostForwards, so there are at most 201
// pairs. If ForwardTos isn't a JSON object, the first pair stands alone.
std::vector<std::pair<std::string, std::string>> GetCnameList(const CFDomainCur& domain) {
  using tvo_dns::AppendLastDot;
  std::vector<std::pair<std::string, std::string>> records = {
      {AppendLastDot(domain->Cname), AppendLastDot(ResolveA + "." + domain->Name)}};
  const auto forwards = axo_rpc::ParseJson(domain->ForwardTos);
  if (forwards.isObject())
    for (const auto& name : forwards.getMemberNames() | std::views::take(MostForwards))
      records.emplace_back(AppendLastDot(name), AppendLastDot(axo_rpc::JsonMember(forwards, name.c_str())));
  return records;
}

// Keeps the row and its name but empties what the connection had filled in, so that a later setup
// doesn't start with old values. The "off" must be posted here: the event after the deletion and
// the administrators' list both go by it.
void SwitchOff(const CFDomainCur& domain) {
  domain->Status = "off";
  domain->Type = domain->Cname = domain->Subscription = domain->ZoneId = "";
  domain->ForwardTos = domain->Aliases = "";
  domain->AutoRecords = false;
  domain->Post();
}

void MakeAddAndDelete(const CloudFlare& list) {
  new CFAddDomain(list);
  new CFDeleteDomain(list);
  new EventCFDomainDelete;
  for (const char* function : {"domain.delete.one", "webdomain.delete.one"}) new EventDomainDelete(function);
}

}  // namespace tvopriv_cloudflare
