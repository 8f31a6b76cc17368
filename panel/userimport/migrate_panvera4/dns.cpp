#include <libaxo/axostr.h>

#include "oldpanel.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

/// "root.a.example." is "root@a.example" in a zone's file.
std::optional<std::string> Contact(std::string address) {
  if (address.ends_with('.')) address.pop_back();
  const size_t dot = address.find('.');
  if (dot == std::string::npos || address.find('.', dot + 1) == std::string::npos) return {};
  address[dot] = '@';
  return address;
}

const Field settingFields[] = {{"ns", "ns"},
                               {"mx", "mx"},
                               {"subdom", "subdom"},
                               {"email", "email", [](const std::string& contact) { return Contact(contact); }}};

const Field slaveFields[] = {{"addr", "url"}, {"user", "username"}, {"passwd", "password"}};

const Field domainFields[] = {{"name", "name"}, {"owner", "owner"}};

}  // namespace

void DnsDomains(const axo_xml::Xml& store) {
  const auto domains = CallFunc("domain").GetNodes("/doc/elem");
  if (!domains) return;
  const auto rows = AddData(store, "func", "load_dns_zone");
  for (const auto& domain : domains) {
    const auto row = rows.AppendChild("elem");
    TakeFields(domain, row, domainFields);
    const std::string type = LastText(domain, "type");
    row.AppendChild("type", type.empty() ? "master" : type);
  }
}

void SlaveNameServers(const axo_xml::Xml& store) {
  const auto servers = CallFunc("domain.slave").GetNodes("/doc/elem/addr");
  if (!servers) return;
  const auto rows = AddData(store, "func", "slaveserver.edit");
  for (const auto& address : servers) {
    const auto row = rows.AppendChild("elem");
    TakeFields(CallFunc("domain.slave.edit", {{"elid", address.Str()}}).GetRoot(), row, slaveFields);
    row.AppendChild("nocheck", "on");
  }
}

void DnsSettings(const axo_xml::Xml& store) {
  const auto settings = CallFunc("domain.prop");
  if (settings.GetNode("/doc/*"))
    TakeFields(settings.GetRoot(), AddData(store, "func", "dnsparam").AppendChild("elem"), settingFields);
}

}  // namespace migrate
