#include <backup_common/convert/unpack.h>
#include <json/json.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>

#include "cpanel.h"

namespace {

axo_log::Module logger("backup2_from_cpanel", "panvera");

constexpr int PasswordLength = 8;

}  // namespace

void CpanelConv::TellMailRules() const {
  const std::string kind = "addsorter";
  for (const std::string& domain : convert::Names(backup_, "va"))
    for (std::string line : convert::ReadLines(backup_, "va/" + domain)) {
      const std::string address = str::Trim(str::GetWord(line, ':'));
      // What goes to no box is refused, or the account's own.
      const bool usual = address == "*" && line.find('@') == std::string::npos;
      if (!address.empty() && !usual) Missing(kind, address == "*" ? "*@" + domain : address);
    }
  for (const std::string& domain : convert::Names(backup_, "vf"))
    if (!Text("vf/" + domain).empty()) Missing(kind, domain);
  for (const std::string& mailing_list : convert::Names(backup_, "mm")) Missing("email", mailing_list);
}

void CpanelConv::ConvertEmail() {
  AXO_LOG(logger, INFO, "Convert emaildomain and email");
  TellMailRules();
  const axo_xml::XmlNode list = convert::AddList(meta_root_, "emaildomain");
  if (home_.empty()) return;
  const auto home = work_.GetFolder(home_);

  // Boxes by domain, with their limits in bytes. The list is a cache: the accounts themselves are those with a
  // password.
  std::map<std::string, StringMap> domains;
  const Json::Value cache = axo_rpc::ParseJson(convert::ReadText(home, ".cpanel/email_accounts.json"));
  if (cache.isObject())
    for (const std::string& domain : cache.getMemberNames()) {
      const Json::Value& entry = cache[domain];
      if (!entry.isObject()) continue;
      const Json::Value& accounts = entry["accounts"];
      if (!accounts.isObject() || accounts.empty()) {
        AXO_LOG(logger, WARNING, "Email domain '%s' not contain emails. Skip", domain.c_str());
        continue;
      }
      for (const std::string& box : accounts.getMemberNames())
        domains[domain][box] = axo_rpc::JsonMember(accounts[box], "diskquota");
    }
  for (const std::string& domain : convert::Names(home, "etc"))
    for (const std::string& line : convert::ReadLines(home, "etc/" + domain + "/shadow")) {
      const std::string box = str::CGetWord(line, ':');
      if (!box.empty()) domains[domain].try_emplace(box);
    }

  for (const auto& [domain, boxes] : domains) {
    AXO_LOG(logger, EXTINFO, "Process: '%s'", domain.c_str());
    const axo_xml::XmlNode emails = convert::AddMailDomain(list, domain, cp_["IP"], policies_);
    for (const auto& [box, quota] : boxes) {
      AXO_LOG(logger, EXTINFO, "Process: '%s@%s'", box.c_str(), domain.c_str());
      const axo_xml::XmlNode email = convert::AddMailbox(
          emails, {.name = box, .domain = domain, .quota = std::to_string(str::Int64(quota) / (1 << 20))});
      convert::AddGenerated(email, "passwd", PasswordLength);
      mail_moves_.emplace_back("data/mail/" + domain + "/" + box, "data/email/" + domain + "/" + box + "/.maildir");
    }
  }
}
