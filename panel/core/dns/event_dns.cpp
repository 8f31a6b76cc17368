// What sites, mail domains and users do to zones.
#include "event_dns.h"

#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/name_owner.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

#include "delegation.h"

namespace tvopriv_event_dns {
namespace {

using tvo_api::Event;
using tvopriv_action_dns::logger;

/// The problem that tells of a zone that its owner has left behind.
constexpr char KeptZone[] = "dns_kept_zone";

/// Parents first: a name below one of them then finds its zone.
struct DomainLess {
  bool operator()(const std::string& a, const std::string& b) const {
    return std::pair(std::ranges::count(a, '.'), a) < std::pair(std::ranges::count(b, '.'), b);
  }
};
using Names = std::set<std::string, DomainLess>;

Names SiteNames(const Session& ses, const std::string& aliases) {
  const StringVector names = str::Words(ses.Param("name") + ' ' + aliases);
  return {names.begin(), names.end()};
}

/// Whether the name lies in somebody else's zone. The forms of sites and mail let only such pass as an administrator
/// has given away; their records are made by the zone's owner.
bool IsGivenName(const axo_err::Error& error) {
  return error.type() == "access" && error.object() == "domain";
}

/// Whoever has given it away would wait in vain for its visitors and letters.
void TellOfGivenName(Session& ses, const std::string& name) {
  ses.NewBanner("dns_given_name", Session::Banner::Warning).SetParam("domain", str::puny::Decode(name));
}

struct EventWebDomainEdit : Event {
  EventWebDomainEdit() : Event("webdomain.edit", "domain", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const std::string owner = ses.Param("owner"), ips = ses.Param("ipaddrs"), old_ips = ses.OldValue("ipaddrs");
    const Names now = SiteNames(ses, ses.Param("aliases"));
    const Names before = ses.Param("elid").empty() ? Names() : SiteNames(ses, ses.OldValue("aliases"));
    for (const std::string& name : before | std::views::reverse)
      if (!now.contains(name)) DeleteAutoDomain(owner, name, old_ips, ses);
    for (const std::string& name : now) {
      try {
        if (!before.contains(name)) {
          CreateAutoDomain(owner, name, ips, ses);
        } else if (str::Words(ips) != str::Words(old_ips)) {
          ChangeAutoDomain(owner, name, old_ips, ips, ses);
        }
      } catch (const axo_err::Error& error) {
        if (error.type() != "exists" && error.object() != "dns_cname_record" && !IsGivenName(error)) throw;
        AXO_LOG(logger, WARNING,
                "A and AAAA records for domain '%s' wasn't create, because it conflict with existing record '%s'",
                name.c_str(), error.value().c_str());
        // That of the name itself tells of its "www", too.
        if (IsGivenName(error) && (name == ses.Param("name") || !name.starts_with("www."))) TellOfGivenName(ses, name);
      }
    }
  }
};

struct EventWebDomainDelete : Event {
  EventWebDomainDelete() : Event("webdomain.delete.one", "domainwebdel", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (ses.Checked("just_clear_db")) return;
    if (ses.Checked("webreconfigure")) {
      AXO_DEBUG(logger, "skipping event '%s' - web reconfigure in process", name().c_str());
      return;
    }
    const Names names = SiteNames(ses, ses.Param("aliases"));
    for (const std::string& name : names | std::views::reverse)
      DeleteAutoDomain(ses.Param("owner"), name, ses.Param("ipaddrs"), ses);
  }
};

/// Sites and mail domains can outlive their zone. In the next one, a new one or that above it, they get their records
/// again.
void FindRecordsAgain(const std::string& zone, Session& ses) {
  struct Place {
    std::string owner, ips;
  };
  const auto call = [&](const std::string& query, auto create) {
    std::map<std::string, Place, DomainLess> places;
    for (auto rows =
             tvo_db::GetCache()->Query(query + tvo_db::Sql(" AND (n.name=? OR n.name LIKE ?)", zone, "%." + zone));
         !rows->Eof(); rows->Next()) {
      Place& place = places[rows->AsString(0)];
      place.owner = rows->AsString(2);
      str::inpl::Append(place.ips, rows->AsString(1), " ");
    }
    for (const auto& [name, of] : places) {
      // What lies in a zone further down has its records there, as its owner has left them.
      const std::string now = NearestZone(of.owner, name);
      if (!now.empty() && tvo_dns::IsSubDomainOf(zone, now)) create(of.owner, name, of.ips, ses);
    }
  };
  ses.SetParam("again", "on");  // what leads elsewhere stays
  if (tvo_api::HasAction("webdomain"))
    call(
        "SELECT n.name, i.value, u.name FROM webdomain_alias n, webdomain w, webdomain_ipaddr i, users u "
        "WHERE w.id=n.webdomain AND w.id=i.webdomain AND u.id=w.users",
        CreateAutoDomain);
  if (tvo_api::HasAction("emaildomain"))
    call("SELECT n.name, n.ipsrc, u.name FROM emaildomain n, users u WHERE u.id=n.users AND n.ipsrc<>''",
         CreateAutoMailDomain);
  ses.SetParam("again", "");
}

/// Tells the administrators which other customers have names in a zone: they may not know of them.
void TellOfStrangers(const std::string& problem, const std::string& zone, StringSet names) {
  if (names.empty()) return;
  while (names.size() > 20) names.erase(std::prev(names.end()));
  tvo_api::RegisterProblem(problem, zone, tvo_api::ProblemWarning, 0)
      .add_param("domain", zone)
      .add_param("names", str::Join(names, ", "))
      .Post();
}

struct EventDomainEdit : Event {
  EventDomainEdit() : Event("domain.edit", "domainagain", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted() || !ses.Param("elid").empty()) return;
    tvo_api::DeleteProblem(KeptZone, ses.Param("name"));
    const auto zone = tvo_db::GetCache()->Get<dns_db::DomainTable>();
    if (!zone->FindByName(ses.Param("name"))) return;
    if (!ses.Checked("backup2"))
      TellOfStrangers("dns_names_below", zone->Name, tvo_api::StrangersBelow(zone->Name, zone->Owner.AsString()));
    if (!zone->IsSlave()) FindRecordsAgain(zone->Name, ses);
  }
};

struct EventDomainDelete : Event {
  EventDomainDelete() : Event("domain.delete.one", "domaindel", After, "") {}

  void AfterExecute(Session& ses) const override {
    const std::string zone = ses.Param("elid");
    // A name that has a base lies in another zone, which may be somebody else's.
    tvo_db::GetCache()->Get<AutoDomain>()->DbDelete("base = ? OR (name = ? AND base IS NULL)", zone, zone);
    for (const char* problem : {"dns_names_below", KeptZone}) tvo_api::DeleteProblem(problem, zone);
    try {
      FindRecordsAgain(zone, ses);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Names below '%s' get no records in the zone above it: %s", zone.c_str(), error.what());
    }
  }
};

// These two run behind the hooks of DKIM, which say in the request what is to become of the key's record.

struct EventMailDomainEdit : Event {
  EventMailDomainEdit() : Event("emaildomain.edit", "domainauto.emaildomain.edit", After, "#5") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const std::string owner = ses.auth.level() == axo_access::User ? ses.auth.name() : ses.Param("owner");
    const std::string name = ses.Param("name"), ip = ses.Param("ipsrc");
    if (!ses.Param("elid").empty()) {
      if (!ip.empty()) ChangeAutoMailDomain(owner, name, ses.OldValue("ipsrc"), ip, ses);
    } else if (ses.conn.env("REMOTE_ADDR") != "installer") {
      try {
        CreateAutoMailDomain(owner, name, ip, ses);
      } catch (const axo_err::Error& error) {
        const bool is_there = error.type() == "exists" && error.object() == "name";
        if (!IsGivenName(error) && !(is_there && tvo_api::MayGiveNames(ses))) throw;
        AXO_LOG(logger, WARNING, "'%s' gets no records, for its zone isn't its owner's", name.c_str());
        if (IsGivenName(error)) TellOfGivenName(ses, name);
      }
    }
  }
};

struct EventMailDomainDelete : Event {
  EventMailDomainDelete() : Event("emaildomain.delete.one", "domainauto.emaildomain.delete", After, "#5") {}

  void AfterExecute(Session& ses) const override {
    if (ses.Checked("just_clear_db")) return;
    if (!tvo_api::HasFeature("email")) {
      AXO_DEBUG(logger, "skipping event '%s' - email reconfigure in process", name().c_str());
      return;
    }
    const std::string owner = ses.Param("owner").empty() ? ses.auth.name() : ses.Param("owner");
    if (!ses.Param("ipsrc").empty()) DeleteMailAutoDomain(owner, ses.Param("elid"), ses.Param("ipsrc"), ses);
  }
};

/// The names in a customer's zone that are needed without him: other customers', and the server's own.
StringSet NeededNames(const std::string& zone, const std::string& user_id) {
  StringSet names = tvo_api::StrangersBelow(zone, user_id, true);
  for (const std::string& server : tvo_api::GetServersNames())
    if (tvo_dns::IsSubDomainOf(server, zone)) names.insert(server);
  return names;
}

/// The rows would go with their owner by themselves, but not the zones. One in which others have names stays: nobody
/// would find their sites any more, and their mail would go back to its senders.
struct EventUserDelete : Event {
  EventUserDelete() : Event("user.delete.one", "domainuserdel", After, "") {}

  void BeforeExecute(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!user->Name.Lookup(ses.Param("elid"))) return;
    std::string zones, kept;
    for (const auto& name :
         tvo_db::GetCache()->Column<StringVector>("SELECT name FROM domain WHERE users=?", user->Id.AsString())) {
      if (NeededNames(name, user->Id).empty()) {
        zones = axo_session::AppendElid(zones, name);
        continue;
      }
      const auto zone = tvo_db::GetCache()->Get<dns_db::DomainTable>();
      zone->AssertByName(name);
      tvopriv_action_dns::StoreOwner(zone, "");
      zone->Kept = true;
      zone->Post();
      str::inpl::Append(kept, name, " ");
    }
    ses.SetIParam("kept_zones", kept);
    if (!zones.empty()) tvo_api::Submit("domain.delete", {{"elid", zones}});
  }

  void AfterExecute(Session& ses) const override {
    for (const std::string& zone : str::Words(ses.IParam("kept_zones")))
      TellOfStrangers(KeptZone, zone, NeededNames(zone, ""));
  }
};

struct EventAutoRecords : Event {
  EventAutoRecords() : Event("domain.autorecords", "domain_autorecords", After, "") {}

  void AfterExecute(Session& ses) const override {
    const bool create = ses.Param("type") == "create";
    if (!create && ses.Param("type") != "delete") return;
    // Refused later, he would be left with half of it.
    for (const char* func : {"domain.record", "domain.record.edit", "domain.record.delete"})
      if (!tvo_api::GetAction(func).Authorize(ses.auth)) throw axo_err::Access("function", ses.action.name());
    tvopriv_action_dns::LockZones();
    if (create && !ses.Has("old_ips"))
      tvopriv_action_dns::TakeBack(ses.Param("elid"), ses.Param(ses.Checked("web") ? "web_record" : "email_record"));
    if (ses.Checked("web")) {
      if (!create) {
        DeleteAutoRecords_s(ses);
      } else {
        ses.Has("old_ips") ? MoveAutoRecords_s(ses) : CreateAutoRecords_s(ses);
      }
    }
    if (!ses.Checked("email")) return;
    if (!create) return DeleteAutoMailRecords_s(ses);
    ses.Has("old_ips") ? MoveAutoAMailRecords_s(ses) : CreateAutoAMailRecords_s(ses);
    CreateAutoTXTRecords_s(ses);
  }
};

TVO_MODULE(dnsevent, "dnsdomain") {
  if (!tvo_api::HasFeature("dns")) return;
  tvo_db::GetCache()->Register<AutoDomain>();
  new EventWebDomainEdit;
  new EventWebDomainDelete;
  new EventDomainEdit;
  new EventDomainDelete;
  new EventMailDomainEdit;
  new EventMailDomainDelete;
  new EventUserDelete;
  new EventAutoRecords;
}

}  // namespace
}  // namespace tvopriv_event_dns
