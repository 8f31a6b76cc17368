#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <set>

#include "oldpanel.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

std::string Action(const std::string& word) {
  return word == "drop" || word == "reject" ? "deny" : word == "accept" ? "allow" : word;
}

/// What tells a rule from the others.
StringVector Rule(const axo_xml::XmlNode& row) {
  return {row.Text("action"), row.Text("proto"), row.Text("port"), row.Text("src_ip")};
}

}  // namespace

void FirewallRules(const axo_xml::Xml& store) {
  const auto rules = CallFunc("firewallexpert").GetNodes("/doc/elem");
  if (!rules) return;
  auto rows = store.GetNode("/doc/data[@name='firewall.edit']");
  if (!rows) rows = AddData(store, "func", "firewall.edit");
  std::set<StringVector> known;
  for (auto row = rows.FirstChild(); row; row = row.Next()) known.insert(Rule(row));
  StringList addresses;
  axo_net::GetIpList(addresses);
  if (addresses.empty()) addresses.push_back("127.0.0.1");

  for (const auto& rule : rules) {
    std::string ports = rule.Text("port");
    const std::string port = str::RGetWord(ports, ':'), protocol = str::Lower(rule.Text("protocol"));
    const auto row = rows.AppendChild("elem");
    row.AppendChild("action", Action(str::Lower(rule.Text("action"))));
    row.AppendChild("proto", protocol == "all" ? "any" : protocol);
    row.AppendChild("port", port == "*" ? "" : port);
    row.AppendChild("src_ip", str::url::Decode(rule.Text("from")));
    for (const char* unused : {"src_net", "deny_ips", "allow_ips"}) row.AppendChild(unused, "");
    row.AppendChild("_coretest", "on");
    row.AppendChild("_local_ip", addresses.front());
    if (known.contains(Rule(row))) row.Unlink();
  }
}

void DeleteFirewallRules() {
  for (size_t left = CallFunc("firewallexpert").GetNodes("/doc/elem").size(); left > 0; --left)
    CallFunc("firewallexpert.delete", {{"elid", "1"}});
}

}  // namespace migrate
