/*
 * Decides who may touch a zone and gathers the addresses that go into its records. A zone is known
 * twice: as a row in the panel's database, which says whose it is, and as records in the view that
 * OpenView returns; its name joins the two. Requests about one zone go through OwnDomain, which
 * finds the row and has dns_db::MayReach compare owner and caller. Code that changes zones has to
 * take LockZones first.
 */
#include "dns_common.h"

#include <core/feature/catalog/change.h>
#include <dns/tables.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_action_dns {

axo_log::Module logger("dnsdomain", "panvera");

Fail::Fail(const std::string& object) : Error("dns", object) {
  set_report();
}

Fail::Fail(const std::string& object, const std::string& value) : Error("dns", object, value) {
  set_report();
}

bool ActionCheckAccess(const tvo_api::Authen& who) {
  if (who.level() != axo_access::User || tvo_api::HasAllRights(who)) return true;
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  return user->Find(who.ext("id")) && tvo_limit::GetLimit(user, "domains") != "0";
}

void CheckUserAccess(const tvo_api::Session& ses, const std::string& owner, bool ownerless, const std::string& name) {
  AXO_DEBUG(logger, "Check access level=%d uid=%s", ses.auth.level(), ses.auth.ext("id").c_str());
  // A zone without an owner is passed on with an empty one, which MayReach gives to administrators
  // alone, so neither users nor resellers get at it.
  if (!dns_db::MayReach(ses.auth.level(), ses.auth.ext("id"), ownerless ? "" : owner))
    throw axo_err::Access("domain", Readable(name));
}

void CheckUserAccess(const tvo_api::Session& ses, const Domain& domain) {
  CheckUserAccess(ses, domain->Owner.AsString(), domain->Owner.IsNull(), domain->Name);
}

Domain OwnDomain(const tvo_api::Session& ses, const std::string& name) {
  const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  if (!domain->FindByName(name)) throw axo_err::Missed("domain", Readable(name));
  CheckUserAccess(ses, domain);
  return domain;
}

void CheckPanelsZone(const tvo_api::Session& ses, const std::string& name) {
  if (!ses.conn.isInternal() && !tvo_api::AnswersForSuper(ses) && tvo_api::HoldsPanelsName(name))
    throw Fail("own_domain", Readable(name));
}

void CheckDnssecAccess(const tvo_api::Session& ses, const std::string& name) {
  OwnDomain(ses, name);
}

std::string GetDomainOwner(const Domain& domain) {
  if (domain->Eof() || domain->Owner.IsNull()) return "root";
  return tvo_db::GetCache()->Get<tvo_db::User>(domain->Owner.AsString())->Name;
}

void StoreOwner(const Domain& domain, const std::string& user_id) {
  if (user_id.empty()) {
    domain->Owner.SetNull();
  } else {
    domain->Owner.Set(user_id);
  }
  // Whoever stores an owner ends the state of a zone left behind. EventUserDelete therefore sets
  // Kept after this call and posts once more; set before, it would be lost here.
  domain->Kept = false;
  domain->Post();
  const auto signing = tvo_db::GetCache()->Get<tvo_dns::DnssecDomainTable>();
  if (!signing->FindZone(OpenView().Name(), domain->Name)) return;
  signing->User = GetDomainOwner(domain);
  signing->Post();
}

tvo_dns::View OpenView() {
  const auto server = tvo_dns::Connect("");
  const std::string name = axo_cf::GetParam("ViewName");
  return name.empty() ? server.DefaultView() : server.GetView(name);
}

void LockZones() {
  tvo_dns::LockZones();
  // With "named" as the parameter, the file looked for is panvera-pkg-bind.conf; other values are
  // used as they are. The conflict needs both: a replacement that isn't finished, and this file
  // missing.
  const std::string server = axo_cf::GetParam("DNS") == "named" ? "bind" : axo_cf::GetParam("DNS");
  if (axo_file::Exists(tvo_features::UnfinishedFile) &&
      !axo_file::Exists("etc/panvera.conf.d/panvera-pkg-" + server + ".conf"))
    throw axo_err::Conflict("name_server_is_replaced", "");
}

void RefuseWhileSigning(const tvo_api::Session& ses, const tvo_dns::View& view, const std::string& name) {
  if (!ses.conn.isInternal() && view.GetDnssecStatus() == "queue")
    throw axo_err::Conflict("domain_is_signing_with_dnssec", Readable(name));
}

std::string GetMasterIp() {
  std::string address = axo_cf::GetParam("DnsNsMasterIp");
  if (address.empty()) address = str::CGetWord(tvo_dns::Connect("").ListenAddress());
  if (!address.empty() && address != "0.0.0.0" && address != "::") return address;
  StringList own;
  axo_net::GetIpList(own);
  if (own.empty()) throw Fail("no_default_ip");
  return own.front();
}

void AllowTransfers() {
  StringVector peers = str::Words(axo_cf::GetParam("NsIps"));
  for (auto slaves = tvo_db::GetCache()->Query("SELECT addresses FROM core_slaveserver"); !slaves->Eof();
       slaves->Next())
    str::Split(slaves->AsString(0), " ", peers);
  tvo_dns::Connect("").AllowTransfer(peers);
}

StringMap SentFields(const tvo_api::Session& ses) {
  StringVector names;
  ses.GetParams(names);
  StringMap sent;
  for (const std::string& name : names) sent[name] = ses.Param(name);
  return sent;
}

bool IsAddress(const tvo_dns::RecordSmartPtr& record) {
  return record.Type() == "A" || record.Type() == "AAAA";
}

StringVector AddressesIn(tvo_dns::Zone& zone, const std::string& host) {
  StringVector addresses;
  // Moves the zone's own position and leaves it at the end, so a caller in the middle of a walk
  // would lose his place.
  for (zone.First(); !zone.Eof(); zone.Next())
    if (IsAddress(zone.Current()) && zone.Current().Name() == host) addresses.push_back(zone.Current().Addr());
  return addresses;
}

StringVector AddressesHere(const std::string& host, const std::string& neighbour) {
  const auto domain = tvo_db::GetCache()->Get<dns_db::DomainTable>(),
             other = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  std::string name = tvo_dns::DropLastDot(host);
  while (!name.empty() && !domain->FindByName(name)) str::GetWord(name, '.');
  if (name.empty() || domain->IsSlave()) return {};
  // The neighbour has to be a zone here itself, with the same owner; one that isn't found gets
  // nothing from a customer's zone. The second table keeps the first on the host's row.
  if (!neighbour.empty() && !domain->Owner.IsNull() &&
      !(other->FindByName(tvo_dns::DropLastDot(neighbour)) && other->Owner.AsString() == domain->Owner.AsString()))
    return {};
  try {
    auto zone = OpenView().GetZone(name);
    return AddressesIn(zone, host);
  } catch (const tvo_dns::Fail& error) {  // one that is damaged stops nothing that only asks
    AXO_LOG(logger, WARNING, "The address of '%s' is unknown: %s", host.c_str(), error.what());
    return {};
  }
}

std::string AddressType(const std::string& address) {
  return address.find(':') == std::string::npos ? "A" : "AAAA";
}

std::string Readable(const std::string& words) {
  if (words.find("xn--") == std::string::npos) return words;
  std::string readable;
  for (std::string rest = words; !rest.empty();) {
    const std::string word = str::GetWord(rest, ' ');
    readable += (word.find("xn--") == std::string::npos ? word : str::puny::TryDecode(word).value_or(word)) + ' ';
  }
  return str::Trim(readable);
}

std::string ToMailbox(const std::string& email) {
  return tvo_dns::AppendLastDot(str::Replace(str::Trim(email), "@", "."));
}

std::string ToNameServer(const std::string& name) {
  return name.find('.') == std::string::npos ? name : tvo_dns::AppendLastDot(name);
}

void RefuseMany(const std::string& zone, const StringVector& targets) {
  constexpr size_t most = 100;  // of one type; addresses have two
  // Both types come in one list and aren't told apart, so 200 different targets pass and 201 are
  // refused. Repeated ones count once.
  if (StringSet(targets.begin(), targets.end()).size() > 2 * most)
    throw axo_err::Error("dns", "too_many_records", zone).add_param("max", str::Str(most));
}

std::string MoveSpf(const std::string& text, const std::function<std::string(const std::string&)>& place) {
  if (!str::Lower(text).starts_with("v=spf1 ")) return text;
  StringVector words;
  for (std::string word : str::Words(text)) {
    std::string address = word;
    // Cut at the first colon only, so that "ip6:2001:db8::1" leaves "2001:db8::1" whole.
    const std::string kind = str::GetWord(address, ':');  // "ip4"
    if (test::Ip(address)) {
      const std::string moved = place(address);
      if (moved.empty()) continue;
      // The kind is kept, so `place` has to answer with an address of the same family.
      if (moved != address) word = kind + ":" + moved;
      if (std::ranges::count(words, word)) continue;
    }
    words.push_back(word);
  }
  return str::Join(words, " ");
}

}  // namespace tvopriv_action_dns

namespace dns_common {
namespace {

std::string Mechanisms(const std::string& addresses) {
  std::string mechanisms;
  for (const std::string& word : str::Words(addresses)) {
    std::string address = str::CGetWord(word, '/');
    if (test::Ip4(address) || test::Ip6(address)) {
      str::inpl::Append(mechanisms, (address.find(':') == std::string::npos ? "ip4:" : "ip6:") + word, " ");
    } else {
      AXO_LOG(tvopriv_action_dns::logger, WARNING, "Bad relay IP '%s'", word.c_str());
    }
  }
  return mechanisms;
}

}  // namespace

std::string GetSPFIpString() {
  // A parameter that holds nothing usable counts as empty, since bad words are left out; the
  // server's public address then takes its place.
  const std::string relays = Mechanisms(axo_cf::GetParam("SPFRelayIP"));
  return relays.empty() ? Mechanisms(tvo_api::PublicAddress(ip_bind::GetDefaultIP())) : relays;
}

}  // namespace dns_common
