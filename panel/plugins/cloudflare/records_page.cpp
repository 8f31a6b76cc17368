// The DNS records that Cloudflare serves for a domain.
#include <dns/dns.h>
#include <dns/names.h>
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <plugins/cloudflare/sub_lists.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

namespace tvopriv_cloudflare {
namespace {

// Lets a user see, add, change and delete the DNS records of one of his domains at Cloudflare. The
// list and the form read rows of cloudflare_domain_record, which come from Cloudflare when the
// site has none yet or on refresh. Saving merges the stored fields with those sent, turns them
// into a name, a content and a JSON body, checks these against the zone and the panel's own names,
// and only then sends the command. ReadContent and ReadInfo on the way in and Content on the way
// out must agree on how each type's fields are stored.
axo_log::Module logger("ddos_security", "panvera");

using cloudflare_common::CFDomainCur;
using cloudflare_common::CFUserCur;
using tvo_api::Session;
using tvo_db::GetCache;

// A record type as the form offers it, in lower case, with the fields it uses. A type added to
// Kinds also needs its branches in ReadContent and Content, and in ReadInfo if its value alone
// doesn't hold everything.
struct Kind {
  const char *type, *priority;
  StringSet fields;
};
const Kind Kinds[] = {{"ns", "20", {"name", "domain"}},
                      {"a", "10", {"name", "ip", "proxied"}},
                      {"aaaa", "11", {"name", "ip", "proxied"}},
                      {"cname", "60", {"name", "domain", "proxied"}},
                      {"mx", "30", {"name", "domain", "priority"}},
                      {"srv", "50", {"service", "proto", "srvdomain", "priority", "weight", "port"}},
                      {"txt", "40", {"name", "value"}}};

void HideOtherFields(Session& ses) {
  const auto select = ses.xml.GetNode("/doc/metadata/form/field/select[@name='rtype']");
  if (!select) return;
  StringSet all;
  // The union of the fields of all types. For "a" each of them gets a rule except name, ip and
  // proxied. The ttl is in no set, so it gets none.
  for (const Kind& kind : Kinds) all.insert(kind.fields.begin(), kind.fields.end());
  Session::Field rtype(select.Parent(), select);
  for (const Kind& kind : Kinds)
    for (const auto& field : all)
      if (!kind.fields.contains(field)) rtype.NewIf(kind.type, field);
}

/// A name without its final dot lies in the zone.
void AddParentDomain(std::string& name, const std::string& parent) {
  name = tvo_dns::toFQDN(name, parent);
}

/// Adds what belongs to the record's type to the call. Returns the content.
std::string ReadContent(StringMap& fields, const std::string& type, const std::string& zone, std::string& name,
                        Json::Value& body) {
  const auto number = [&fields](const char* field) { return static_cast<int>(str::Int(fields[field])); };
  if (type == "A" || type == "AAAA") return fields["ip"];
  if (type == "TXT") return fields["value"];
  if (type == "SRV") {
    std::string service = fields["service"];
    // The form shows the underscore as a fixed prefix, so it is usually missing here: "sip" with
    // "_tcp" gives the name "_sip._tcp", which replaces the one passed in. An empty service gets
    // no underscore.
    if (!service.empty() && !service.starts_with('_')) service = "_" + service;
    name = str::Append(service, fields["proto"], ".");
    // Cloudflare reads the service from the name, and refuses it here.
    auto& data = body["data"];
    for (const char* field : {"weight", "port", "priority"}) data[field] = number(field);
    data["target"] = fields["srvdomain"];
    return fields["srvdomain"];
  }
  // A type that Kinds doesn't have ends up with empty content.
  if (type != "NS" && type != "CNAME" && type != "MX") return "";
  if (type == "MX") body["priority"] = number("priority");
  std::string host = fields["domain"];
  AddParentDomain(host, zone);
  return host;
}

// Keeps what doesn't fit into the record's value, in the form that Content splits again: an MX
// record gives "priority=10", an SRV record "weight=5 ; port=5060 ; priority=10". Other types give
// an empty text. The separator has to be the same in both places.
std::string ReadInfo(StringMap& fields, const std::string& type) {
  if (type == "MX") return "priority=" + fields["priority"];
  std::string info;
  if (type == "SRV")
    for (const char* field : {"weight", "port", "priority"})
      str::inpl::Append(info, std::string(field) + "=" + fields[field], " ; ");
  return info;
}

/// The fields of the form that hold what the record's type needs.
StringMap Content(const cloudflare_common::CFRecordCur& record) {
  const std::string type = record->Type;
  if (type == "A" || type == "AAAA") return {{"ip", record->Value}};
  auto fields = str::Split<StringMap>(record->Info, " ; ");
  if (type == "SRV") {
    std::string name = record->Name;
    // The order matters: the first call takes the service off the front of the copied name, so
    // that the next one finds the protocol. "_sip._tcp.example.com" gives "sip" and "_tcp";
    // ReadContent puts the underscore back.
    fields["service"] = str::CRGetWord(str::GetWord(name, '.'), '_');
    fields["proto"] = str::GetWord(name, '.');
    fields["srvdomain"] = record->Value;
  } else {
    fields[type == "MX" || type == "CNAME" || type == "NS" ? "domain" : "value"] = record->Value;
  }
  return fields;
}

/// As in the panel's own zones. What changes there comes here by calls of the panel's own.
void RefusePanelsName(const Session& ses, const std::string& name, const std::string& type) {
  const std::string host = tvo_dns::DropLastDot(name);
  if (ses.conn.isInternal() || tvo_api::MayGiveServersName(ses)) return;
  if (tvo_api::IsPanelsName(host)) throw axo_err::Error("dns", "own_name", host);
  if (tvo_dns::IsOnWay(host, type)) throw axo_err::Error("dns", "login_host", host);
}

// Unlike RefusePanelsName this depends on the content too, so it can be called only once
// ReadContent has run. The zone is looked at last, only for a record that IsProof recognises and a
// caller who is neither internal nor allowed to give the server's name.
void RefuseProof(const Session& ses, const std::string& zone, const std::string& name, const std::string& type,
                 const std::string& content) {
  if (!ses.conn.isInternal() && !tvo_api::MayGiveServersName(ses) && tvo_dns::IsProof(name, type, content) &&
      tvo_api::HoldsPanelsName(zone))
    throw axo_err::Error("dns", "own_domain", name);
}

class CFRecords : public cloudflare_common::CFListRefreshAction {
 public:
  explicit CFRecords(const CloudFlare& list) : CFListRefreshAction("records", list) {}

  void List(Session& ses, CFUserCur user, CFDomainCur domain) const override {
    list_.AddPlid(ses, domain->Name);
    const std::string site = domain->WebDomain.AsString();
    // Cloudflare is asked only while the table has no row for this site; later calls show the
    // stored rows until a refresh. A site without any records is therefore asked for each time.
    if (ShouldUpdateRecords("cloudflare_domain_record", site)) cloudflare_common::GetDnsRecords(user, domain);
    const auto row = GetCache()->Query(
        "SELECT name, ttl, type, value, info, rkey, rkey_name FROM cloudflare_domain_record WHERE webdomain=?", site);
    for (; !row->Eof(); row->Next()) {
      ses.NewElem();
      // Set stores the type in upper case, while the form and Kinds have it in lower case.
      ses.AddChildNode("rtype", str::Lower(row->AsString("type")));
      for (const char* column : {"name", "ttl", "value", "info", "rkey", "rkey_name"})
        ses.AddChildNode(column, row->AsString(column));
    }
  }

  void Get(Session& ses, const std::string& elid, CFUserCur, CFDomainCur domain) const override {
    ses.NewSelect("rtype");
    for (const Kind& kind : Kinds) ses.AddChildNode("msg", kind.type).SetProp("priority", kind.priority);
    HideOtherFields(ses);
    ses.NewSelect("proto");
    for (const char* proto : {"_tcp", "_udp", "_tls"}) ses.AddChildNode("val", proto);
    ses.NewNode("service_prefix", "_");
    // A new record has nothing stored to show, so the form gets only its defaults.
    if (elid.empty()) {
      ses.NewNode("ttl", tvo_dns::GetDefaultTTL());
      ses.NewNode("proxied", "on");
      return;
    }
    const auto record = Find(elid, domain);
    if (!record) return;
    if (const auto type = ses.xml.GetNode("/doc/metadata/form/field/select[@name='rtype']"))
      type.SetProp("readonly", "yes");
    ses.NewNode("name", record->Name);
    ses.NewNode("ttl", record->Ttl.AsString());
    ses.NewNode("rtype", str::Lower(record->Type));
    ses.NewNode("proxied", str::OnOff(record->Proxied));
    list_.AddPlid(ses, domain->Name);
    for (const auto& [field, value] : Content(record)) ses.NewNode(field, value);
  }

  void Set(Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const override {
    // A new record starts from an empty cursor, which gets its row below. If an existing one isn't
    // found in this domain, nothing is changed or sent.
    const auto record = elid.empty() ? GetCache()->Get<cloudflare_db::CFDomainRecords>() : Find(elid, domain);
    if (!record) return;
    StringMap fields;  // what isn't sent stays as it is
    if (!elid.empty()) {
      // The stored fields go in first and those sent overwrite them: a call with only ttl=300 for
      // an A record keeps its name and its ip.
      fields = Content(record);
      fields.insert({{"name", record->Name}, {"ttl", record->Ttl.AsString()}});
    }
    for (const char* field :
         {"name", "ttl", "ip", "value", "domain", "priority", "service", "proto", "srvdomain", "weight", "port"})
      if (ses.Has(field)) fields[field] = ses.Param(field);
    if (elid.empty()) {
      record->New();
      record->WebDomain = domain->WebDomain;
      record->Account = user->Id;
    }
    const std::string zone = domain->Name, type = ses.Has("rtype") ? str::Upper(ses.Param("rtype")) : record->Type;
    Json::Value body;
    std::string name = fields["name"];
    // This must come before the name is completed, because for an SRV record it replaces the name
    // with service and protocol.
    const std::string content = ReadContent(fields, type, zone, name, body);
    AddParentDomain(name, zone);
    name = str::puny::Encode(name);
    // A name typed with its final dot doesn't get the zone added, so it may lie elsewhere. It is
    // compared in punycode; only the message shows the zone decoded.
    if (!tvo_dns::IsSubDomainOf(name, zone)) throw axo_err::Error("cloudflare", "subdomain", str::puny::Decode(zone));
    RefusePanelsName(ses, name, type);
    // The former name counts as well, or a protected record could be removed by renaming it or
    // changing its type.
    if (!elid.empty()) RefusePanelsName(ses, record->Name, record->Type);
    RefuseProof(ses, zone, name, type, content);

    record->Name = name;
    record->Type = type;
    record->Ttl = static_cast<int>(str::Int(fields["ttl"]));
    record->Value = content;
    record->Info = ReadInfo(fields, type);
    // Cloudflare stands before web servers only, and refuses it for other records.
    const bool web = type == "A" || type == "AAAA" || type == "CNAME";
    // For a TXT record this is false even if "on" is sent. For web records a call without the
    // field leaves the flag as it was.
    record->Proxied = web && (ses.Has("proxied") ? ses.Param("proxied") == "on" : bool(record->Proxied));
    body["name"] = name;
    body["type"] = type;
    body["content"] = content;
    body["ttl"] = int(record->Ttl);
    body["proxied"] = bool(record->Proxied);
    // Only SRV records have "data"; for the others the whole body is passed, so it has to be
    // complete by now. Asking isMember first keeps operator[] from adding an empty "data" to the
    // body.
    cloudflare_common::AddRKey(record, body.isMember("data") ? body["data"] : body);
    AXO_DEBUG(logger, "CF domain record request data '%s'", body.toStyledString().c_str());
    cloudflare_common::DnsRecordsCommand(user, domain, record, elid.empty() ? "create" : "update",
                                         cloudflare_common::JsonToNonstyledString(body));
  }

  void Del(Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const override {
    const auto record = Find(elid, domain);
    if (!record) return;
    // The stored name and type are checked, since a deletion sends neither.
    RefusePanelsName(ses, record->Name, record->Type);
    // Cloudflare comes first: if the command throws, the row stays.
    cloudflare_common::DnsRecordsCommand(user, domain, record, "delete", "");
    record->Delete();
  }

  void Refresh(Session&, CFUserCur user, CFDomainCur domain) const override {
    cloudflare_common::GetDnsRecords(user, domain);
  }

 private:
  // The key alone isn't enough: with the site in the condition, a key from another domain finds
  // nothing. Callers take null as nothing to do.
  static cloudflare_common::CFRecordCur Find(const std::string& key, const CFDomainCur& domain) {
    const auto record = GetCache()->Get<cloudflare_db::CFDomainRecords>();
    return record->DbFind("rkey=? AND webdomain=?", key, domain->WebDomain.AsString()) ? record : nullptr;
  }
};

}  // namespace

void MakeRecords(const CloudFlare& list) {
  new CFRecords(list);
}

}  // namespace tvopriv_cloudflare
