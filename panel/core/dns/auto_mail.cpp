// The records of a mail domain: the addresses of its hosts, SPF, DKIM and DMARC.
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <optional>

#include "event_dns.h"

namespace tvopriv_event_dns {
namespace {

using tvopriv_action_dns::AddressType;
using tvopriv_action_dns::logger;

/// With the final dot, as all names below.
std::string MailDomain(const Session& ses) {
  return tvo_dns::AppendLastDot(ses.Param("email_record"));
}

/// Those that the administrators have set for all, or have ever set: records of those are still there. Where a name has
/// no final dot, each domain has a host of its own.
StringVector MailServers(bool ever) {
  StringVector servers;
  const std::string former = ever ? axo_cf::GetParam("FormerMailServers") : "";
  for (std::string server : str::Words(axo_cf::GetParam("MailServers") + ' ' + former)) {
    test::SrvRecordTarget(server);
    if (server == "@") server = "mail";  // a domain below a zone may have no address itself
    if (!std::ranges::count(servers, server)) servers.push_back(server);
  }
  return servers;
}

StringVector UsualExchangers(const std::string& domain, bool ever) {
  StringVector exchangers = MailServers(ever);
  for (std::string& server : exchangers)
    if (!server.ends_with('.')) server += '.' + domain;
  return exchangers;
}

/// Those and the exchangers below the domain.
StringSet MailHosts(ZoneRecords& records, const std::string& domain) {
  StringSet hosts = UsualHosts(domain, false);
  for (const auto& exchanger : records.Find(domain, {"MX"}))
    if (tvo_dns::IsSubDomainOf(exchanger.value, domain)) hosts.insert(exchanger.value);
  return hosts;
}

/// How the table "domain_auto" names the address of a host.
std::string HostRow(const ZoneRecords::Row& row) {
  return row.name + '-' + row.value;
}

/// Says in the reply what has changed.
void SettleHost(Session& ses, ZoneRecords& records, const std::string& host, const ZoneRecords::Rows& leaving) {
  const auto rows = [&] {
    StringSet rows;
    for (const auto& row : records.Find(host, {"A", "AAAA"})) rows.insert(HostRow(row));
    return rows;
  };
  const StringSet before = rows();
  records.Settle(host, leaving, ses.Param("email_ips"));
  const StringSet after = rows();
  for (const std::string& row : before)
    if (!after.contains(row)) SesAddAutoDomainDel(ses, records.zone(), row);
  for (const std::string& row : after)
    if (!before.contains(row)) SesAddAutoDomain(ses, records.zone(), row);
}

/// The zone itself has its exchangers from the beginning.
bool IsBelowZone(const ZoneRecords& records, const std::string& domain) {
  return domain != tvo_dns::AppendLastDot(records.zone());
}

/// Without an exchanger or an address of its own, the domain would get no mail from other servers.
void AddExchanger(ZoneRecords& records, const std::string& domain, const std::string& address) {
  const auto present = records.Find(domain, {"MX", "A", "AAAA", "CNAME", "DNAME", "NS"});
  if (!IsBelowZone(records, domain) || present.size() != records.LeadingHere(domain, address).size()) return;
  int priority = 0;
  for (const std::string& host : UsualExchangers(domain, false))
    if (records.Find(host, {"CNAME"}).empty()) records.Add(domain, "MX", host, priority += 10);
}

void DropLostExchanger(ZoneRecords& records, const std::string& domain) {
  if (!IsBelowZone(records, domain)) return;
  const StringSet hosts = UsualHosts(domain, true);
  const StringVector usual = UsualExchangers(domain, true);
  auto exchangers = records.Find(domain, {"MX"});
  std::erase_if(exchangers, [&](const ZoneRecords::Row& row) {
    return hosts.contains(row.value) ? !records.Find(row.value, {"A", "AAAA", "CNAME"}).empty()
                                     : !std::ranges::count(usual, row.value);
  });
  records.Delete(exchangers);
}

// SPF. What the owner has added to the record stays, and so do the name's other texts.

std::string Mechanism(const std::string& address) {
  return (AddressType(address) == "A" ? "ip4:" : "ip6:") + address;
}

/// Empty for a word that allows no single address.
std::string AllowedAddress(std::string word) {
  const std::string kind = str::Lower(str::GetWord(word, ':'));
  return StringSet{"ip4", "ip6", "+ip4", "+ip6"}.contains(kind) && test::Ip(word) ? word : "";
}

std::string GetSPFAutoRecord(const StringSet& addresses) {
  std::string mechanisms;
  for (const std::string& address : addresses) str::inpl::Append(mechanisms, Mechanism(address), " ");
  return str::Replace(axo_cf::GetParam("DefaultSPF"), "_ip_", mechanisms);
}

/// The name's SPF record. The addresses that it allows are added to the set.
std::optional<ZoneRecords::Row> GetSPFAddress(ZoneRecords& records, const std::string& name, StringSet& addresses) {
  for (const auto& row : records.Find(name, {"TXT"})) {
    if (str::Lower(str::CGetWord(row.value)) != "v=spf1") continue;
    for (const std::string& word : str::Words(row.value))
      if (const std::string address = AllowedAddress(word); !address.empty()) addresses.insert(address);
    return row;
  }
  return {};
}

void AddToSpf(ZoneRecords& records, const std::string& domain, const StringSet& addresses) {
  StringSet listed;
  const auto spf = GetSPFAddress(records, domain, listed);
  if (!spf) {
    const std::string text = GetSPFAutoRecord(addresses);
    if (!text.empty() && !std::ranges::count(records.Find(domain, {"TXT"}), text, &ZoneRecords::Row::value))
      records.Add(domain, "TXT", text);
    return;
  }
  // The administrator wants no addresses in these records, as when all mail goes through a relay.
  if (axo_cf::GetParam("DefaultSPF").find("_ip_") == std::string::npos) return;
  if (std::ranges::includes(listed, addresses)) return;

  StringVector words = str::Words(spf->value);
  for (const std::string& address : addresses) {
    if (listed.contains(address)) continue;
    auto place = words.begin() + 1;
    while (place != words.end() && !AllowedAddress(*place).empty() && AllowedAddress(*place) < address) ++place;
    words.insert(place, Mechanism(address));
  }
  records.Change(*spf, str::Join(words, " "));
}

/// "sends": a site here goes on to send from that address. Others would take its letters for spam where the record
/// names only the provider that has the mail now.
void DropFromSpf(ZoneRecords& records, const std::string& domain, const std::string& address, bool sends = false) {
  StringSet listed;
  const auto spf = GetSPFAddress(records, domain, listed);
  if (!spf) return;
  StringVector words = str::Words(spf->value);
  std::erase_if(words, [&](const std::string& word) { return AllowedAddress(word) == address; });
  if (words == str::Words(GetSPFAutoRecord({}))) return records.Delete({*spf});
  if (listed.contains(address) && !sends) records.Change(*spf, str::Join(words, " "));
}

// DKIM and DMARC.

/// Never the domain itself, whose texts are about other things.
std::string Below(const std::string& domain, const std::string& labels) {
  if (labels.empty()) throw axo_err::Value("dkim_domkey", labels);
  return labels + '.' + domain;
}

void DeleteTXTAutorecord(ZoneRecords& records, const std::string& name) {
  records.Delete(records.Find(name, {"TXT"}));
}

/// Leaves the name this one text.
void Publish(ZoneRecords& records, const std::string& name, const std::string& text) {
  auto others = records.Find(name, {"TXT"});
  const bool stands = std::erase_if(others, [&](const ZoneRecords::Row& row) { return row.value == text; });
  records.Delete(others);
  if (!stands) records.Add(name, "TXT", text);
}

void DropTexts(const Session& ses, ZoneRecords& records) {
  if (ses.Checked("drop_dkim")) {
    AXO_DEBUG(logger, "dkim_domkey %s", ses.Param("dkim_domkey.delete").c_str());
    DeleteTXTAutorecord(records, Below(MailDomain(ses), ses.Param("dkim_domkey.delete")));
  }
  if (ses.Checked("drop_dmarc")) {
    AXO_DEBUG(logger, "drop dmarc");
    DeleteTXTAutorecord(records, Below(MailDomain(ses), "_dmarc"));
  }
}

/// With the texts that the request wants removed.
StringMap MailRequest(const Session& ses, const std::string& type, const std::string& owner, const std::string& zone,
                      const std::string& domain, const std::string& ip) {
  StringMap params = {{"email", "on"},          {"type", type},    {"elid", zone},
                      {"email_record", domain}, {"email_ips", ip}, {"owner", owner}};
  if (ses.Has("dkim.autotxt.delete"))
    params.insert({{"drop_dkim", "on"}, {"dkim_domkey.delete", ses.Param("dkim_domkey.delete")}});
  if (ses.Has("dmarc.autotxt.delete")) params["drop_dmarc"] = "on";
  return params;
}

}  // namespace

StringSet UsualHosts(const std::string& domain, bool ever) {
  StringSet hosts = {"mail." + domain, "smtp." + domain, "pop." + domain};
  for (const std::string& server : MailServers(ever))
    if (!server.ends_with('.')) hosts.insert(server + '.' + domain);
  return hosts;
}

bool LeadElsewhere(const StringVector& exchangers, const std::string& zone) {
  const StringVector server = ServerAddresses();
  const auto is_here = [&](const std::string& ip) { return std::ranges::count(server, ip) > 0; };
  return !exchangers.empty() && std::ranges::none_of(exchangers, [&](const std::string& host) {
    return tvo_dns::IsSubDomainOf(host, zone) || IsCommonHost(host) ||
           std::ranges::any_of(tvopriv_action_dns::AddressesHere(host), is_here);
  });
}

std::string MailAddress(ZoneRecords& records, const std::string& host) {
  if (!tvo_api::HasAction("emaildomain")) return {};
  for (std::string domain = tvo_dns::DropLastDot(host); !domain.empty(); str::GetWord(domain, '.')) {
    const auto row = tvo_db::GetCache()->Query("SELECT ipsrc FROM emaildomain WHERE name=?", domain);
    if (!row->Eof() && MailHosts(records, domain + '.').contains(host)) return row->AsString(0);
  }
  return {};
}

void CreateAutoMailRecords(const std::string& owner, const std::string& zone, const std::string& domain, std::string ip,
                           Session& ses, const std::string& old_ip) {
  AXO_LOG(logger, TRACE, "%s owner = '%s', name = '%s', record = '%s', ips = '%s'", __func__, owner.c_str(),
          zone.c_str(), domain.c_str(), ip.c_str());
  // A key can come and another go in one request, when the selector changes. The two texts arrive URL-encoded.
  StringMap params = MailRequest(ses, "create", owner, zone, domain, ip);
  if (!old_ip.empty()) params["old_ips"] = old_ip;
  for (const std::string name : {"again", "backup2"}) params[name] = ses.Param(name);
  if (ses.Has("dkim.autotxt"))
    params.insert(
        {{"add_dkim", str::url::Decode(ses.Param("dkim.autotxt"))}, {"dkim_domkey", ses.Param("dkim_domkey")}});
  if (ses.Has("dmarc.autotxt")) params["add_dmarc"] = str::url::Decode(ses.Param("dmarc.autotxt"));
  const auto reply = CallAutoRecords(ses, owner, std::move(params));
  SesCatchAutoDomain(reply);
  // Who moves here has entered his records from before first, as the README says.
  if (old_ip.empty() && reply.GetNode("/doc/mail_leaves"))
    ses.NewBanner("mailboxes_left", Session::Banner::Warning).SetParam("value", tvopriv_action_dns::Readable(domain));
}

void DeleteAutoMailRecords(const std::string& owner, const std::string& zone, const std::string& domain,
                           const std::string& ip, Session& ses) {
  CallAutoRecords(ses, owner, MailRequest(ses, "delete", owner, zone, domain, ip));
}

void CreateAutoAMailRecords_s(Session& ses) {
  ZoneRecords records(ses);
  const std::string domain = MailDomain(ses), address = NormalAddress(ses.Param("email_ips"));
  AXO_LOG(logger, TRACE, "%s owner = '%s', name = '%s', record = '%s', ips = '%s'", __func__, records.owner().c_str(),
          records.zone().c_str(), ses.Param("email_record").c_str(), address.c_str());
  for (const std::string& host : MailHosts(records, domain)) {
    const auto present = records.Find(host, {"A", "AAAA", "CNAME"});
    const auto here = records.LeadingHere(host);
    if (!present.empty() && (ses.Checked("backup2") || !records.SiteAddresses(host).empty())) {
      // Its zone has come before it. A restore from an older backup would else delete what that doesn't know.
      for (const auto& row : here) SesAddAutoDomain(ses, records.zone(), HostRow(row));
      continue;
    }
    const auto count = [&](const char* type) { return std::ranges::count(present, type, &ZoneRecords::Row::type); };
    // What its owner has led elsewhere stays, but a new mail domain takes a single address of each family back.
    const bool stays =
        ses.Checked("again") || IsCommonHost(host) || count("CNAME") || count("A") > 1 || count("AAAA") > 1;
    auto leaving = stays ? here : present;
    // Mail also comes by the other family.
    std::erase_if(leaving, [&](const ZoneRecords::Row& row) {
      return row.type != AddressType(address) && std::ranges::count(here, row.key, &ZoneRecords::Row::key);
    });
    if (leaving.empty() && present.size() > here.size()) continue;
    SettleHost(ses, records, host, leaving);
  }
  AddExchanger(records, domain, address);
  StringVector exchangers;
  for (const auto& row : records.Find(domain, {"MX"})) exchangers.push_back(row.value);
  if (LeadElsewhere(exchangers, tvo_dns::AppendLastDot(records.zone()))) ses.NewNode("mail_leaves");
}

void MoveAutoAMailRecords_s(Session& ses) {
  if (NormalAddress(ses.Param("old_ips")) == NormalAddress(ses.Param("email_ips"))) return;
  ZoneRecords records(ses);
  StringSet hosts = MailHosts(records, MailDomain(ses));
  hosts.merge(records.NamesAtLost(ses.Param("old_ips")));
  for (const std::string& host : hosts)
    if (const auto old = records.LeadingTo(host, ses.Param("old_ips")); !old.empty())
      SettleHost(ses, records, host, old);
}

void CreateAutoTXTRecords_s(Session& ses) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  ZoneRecords records(ses);
  const std::string domain = MailDomain(ses);
  AddToSpf(records, domain, NormalAddresses(ses.Param("email_ips")));
  // Whoever gets an address that the server has lost must not send in the domain's name.
  if (std::string before = ses.Param("old_ips"); test::Ip(before))
    if (before = NormalAddress(before); !std::ranges::count(ServerAddresses(), before))
      DropFromSpf(records, domain, before);
  SesAddAutoDomain(ses, records.zone(), domain + '-' + ses.Param("email_ips"));
  SesAddAutoDomain(ses, records.zone(), EmailAutoRecordsName(domain));

  DropTexts(ses, records);
  if (ses.Has("add_dkim")) {
    AXO_DEBUG(logger, "dkim_domkey %s", ses.Param("dkim_domkey").c_str());
    Publish(records, Below(domain, ses.Param("dkim_domkey")), ses.Param("add_dkim"));
  }
  if (ses.Has("add_dmarc")) {
    AXO_DEBUG(logger, "Add dmarc %s", ses.Param("add_dmarc").c_str());
    Publish(records, Below(domain, "_dmarc"), ses.Param("add_dmarc"));
  }
}

void DeleteAutoMailRecords_s(Session& ses) {
  ZoneRecords records(ses);
  const std::string domain = MailDomain(ses);
  if (std::string address = ses.Param("email_ips"); test::Ip(address)) {
    address = NormalAddress(address);
    // Whatever address visitors reach the site at.
    const bool sends = !records.SiteAddresses(domain).empty() && std::ranges::count(ServerAddresses(), address);
    DropFromSpf(records, domain, address, sends);
  }
  // Whoever has led the domain to another server before has moved its mail there too.
  std::string elsewhere;
  if (records.LeadingHere(domain, ses.Param("email_ips")).empty())
    for (const auto& row : records.Find(domain, {"A", "AAAA"})) str::inpl::Append(elsewhere, row.value, " ");
  // His MX may name one that he has led to another server.
  for (const std::string& host : UsualHosts(domain, true)) records.Leave(host, ses.Param("email_ips"), elsewhere);
  DropLostExchanger(records, domain);
  DropTexts(ses, records);
}

}  // namespace tvopriv_event_dns
