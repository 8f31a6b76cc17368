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

}  // namespace

void AddSoa(const XmlNode& list, const std::string& email, const std::string& ttl) {
  const XmlNode elem = AddElem(list, "domain.record.edit", "SOA");
  AddParam(elem, "email", email);
  AddParam(elem, "ttl", ttl);
}

void AddRecord(const XmlNode& list, const std::string& zone, const Record& record, MailPolicies& policies) {
  const auto kind = Kinds.find(record.type);
  if (kind == Kinds.end()) {
    AXO_LOG(logger, WARNING, "The panel has no records like '%s' of '%s'", record.type.c_str(), record.name.c_str());
    return;
  }
  if (record.type == "TXT")
    for (const auto& [mark, zones] : {std::pair("v=DMARC1", &policies.dmarc), std::pair("v=DKIM1", &policies.dkim)})
      if (record.target.find(mark) != std::string::npos) {
        zones->insert(zone);
        return;
      }

  const std::string name = Absolute(record.name, zone), apex = zone + ".";
  const std::string target = kind->second.is_name ? Absolute(record.target, zone) : record.target;
  const bool usual = record.type == "CNAME" && str::EndsWith(name, "." + apex) &&
                     Usual.contains(name.substr(0, name.size() - apex.size() - 1));
  if (usual && target == apex) return;

  // As the panel names records: "mail.main.test. MX 10 main.test.", "www.main.test. A  192.0.2.1".
  StringMap values = {{kind->second.target, target}};
  std::string key = name + " " + record.type + " ", rest = record.before;
  for (const std::string& field : kind->second.before) key += (values[field] = str::GetWord(rest)) + " ";
  key += (record.type == "MX" ? "" : " ") + target;

  const XmlNode elem = AddElem(list, "domain.record.edit", key);
  // The zone has another record of that name until all others are restored.
  if (usual) elem.SetProp("restoreafterdelete", "yes");
  values.insert({{"name", name}, {"rtype", str::Lower(record.type)}, {"ttl", record.ttl}});
  for (const char* field :
       {"domain", "email", "ip", "name", "port", "priority", "rtype", "srvdomain", "ttl", "value", "weight"})
    AddParam(elem, field, values[field]);
}

}  // namespace convert
