#include <backup_common/convert/objects.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <map>

namespace convert {
namespace {

using axo_xml::XmlNode;

axo_log::Module logger("objects", "panvera");

/// Where a type's data stand in the form: the numbers in front, and the target.
struct Kind {
  StringVector before;
  const char* target;
  bool is_name;
};
const std::map<std::string, Kind> Kinds = {
    {"A", {{}, "ip", false}},
    {"AAAA", {{}, "ip", false}},
    {"NS", {{}, "domain", true}},
    {"MX", {{"priority"}, "domain", true}},
    {"CNAME", {{}, "domain", true}},
    {"DNAME", {{}, "domain", true}},
    {"PTR", {{}, "domain", true}},
    {"TXT", {{}, "value", false}},
    {"SRV", {{"priority", "weight", "port"}, "srvdomain", true}},
};

/// Names that the panel gives to each zone.
const StringSet Usual = {"mail", "www", "ftp", "smtp", "pop"};

std::string Absolute(const std::string& name, const std::string& zone) {
  if (name == "@" || name.empty()) return zone + ".";
  return str::EndsWith(name, ".") ? name : name + "." + zone + ".";
}

/// The mail domain makes these by itself. Other selectors are those of senders elsewhere, whose keys nobody here has.
bool IsMailPolicy(const Record& record, const std::string& zone, MailPolicies& policies) {
  if (record.type != "TXT") return false;
  const auto has = [&record](const char* word) { return record.target.find(word) != std::string::npos; };
  // The panel's policy only watches. An owner's that refuses forged letters, or has them reported, is his own record.
  if (has("v=DMARC1") && (has("=reject") || has("=quarantine") || has("mailto:"))) return false;
  for (const auto& [mark, zones] : {std::pair("v=DMARC1", &policies.dmarc), std::pair("v=DKIM1", &policies.dkim)})
    if (has(mark)) {
      zones->insert(zone);
      return record.name.find("._domainkey.") == std::string::npos || record.name.starts_with("default.");
    }
  return false;
}

/// The address of the domain to which the records belong.
std::string AddressOf(const XmlNode& list) {
  const auto address = FindParam(list.Parent(), "ip");
  return address ? str::CGetWord(address.Str()) : "";
}

}  // namespace

void AddSoa(const XmlNode& list, const std::string& email, const std::string& ttl) {
  const XmlNode elem = AddElem(list, "domain.record.edit", "SOA");
  AddParam(elem, "email", email);
  AddParam(elem, "ttl", ttl);
}

void AddRecord(const XmlNode& list, const std::string& zone, const Record& given, MailPolicies& policies) {
  const std::string apex = zone + ".";
  Record record = given;
  record.name = Absolute(record.name, zone);
  auto kind = Kinds.find(record.type);
  if (kind == Kinds.end()) {
    AXO_LOG(logger, WARNING, "The panel has no records like '%s' of '%s'", record.type.c_str(), record.name.c_str());
    return;
  }
  if (kind->second.is_name) record.target = Absolute(record.target, zone);
  const bool policy = IsMailPolicy(record, zone, policies);
  // The old server's name servers don't know the zone as it is here.
  if (record.type == "NS" && record.name == apex && !str::EndsWith(record.target, "." + apex)) return;

  const bool usual = record.type == "CNAME" && str::EndsWith(record.name, "." + apex) &&
                     Usual.contains(record.name.substr(0, record.name.size() - apex.size() - 1));
  if (usual && record.target == apex) {
    // The panel has these names as addresses, and takes away what the document lacks.
    record.target = AddressOf(list);
    record.type = record.target.find(':') == std::string::npos ? "A" : "AAAA";
    kind = Kinds.find(record.type);
    if (record.target.empty()) return;
  }

  // As the panel names records: "mail.main.test. MX 10 main.test.", "www.main.test. A  192.0.2.1".
  StringMap values = {{kind->second.target, record.target}};
  std::string key = record.name + " " + record.type + " ", rest = record.before;
  for (const std::string& field : kind->second.before) key += (values[field] = str::GetWord(rest)) + " ";
  key += (record.type == "MX" ? "" : " ") + record.target;

  const XmlNode elem = AddElem(list, "domain.record.edit", key);
  if (policy) elem.SetProp("policy", zone);
  // Until all others are restored the zone has an address at that name.
  if (usual && record.type == "CNAME") elem.SetProp("restoreafterdelete", "yes");
  values.insert({{"name", record.name}, {"rtype", str::Lower(record.type)}, {"ttl", record.ttl}});
  for (const char* field :
       {"domain", "email", "ip", "name", "port", "priority", "rtype", "srvdomain", "ttl", "value", "weight"})
    AddParam(elem, field, values[field]);
}

}  // namespace convert
