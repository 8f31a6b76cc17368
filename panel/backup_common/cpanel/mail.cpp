#include <backup_common/convert/unpack.h>
#include <json/json.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>

#include "cpanel.h"

namespace {

axo_log::Module logger("backup2_from_cpanel", "panvera");

constexpr int PasswordLength = 8;

struct Account {
  std::string quota;  // in bytes
  std::string hash;
};

/// What isn't a key that the panel takes would cost the whole domain.
std::string KeyLength(const std::string& pem) {
  try {
    const size_t bits = axo_crypto::pem_private::Decode(pem).size();
    return bits >= 1024 && bits <= 4096 ? std::to_string(bits) : "";
  } catch (const axo_err::Error&) {
    return {};
  }
}

}  // namespace

/// The world knows its other half, also where the domain's DNS is somewhere else.
void CpanelConv::AddMailKey(const axo_xml::XmlNode& domain) const {
  const std::string key = convert::ReadText(backup_, "domainkeys/private/" + domain.GetProp("elid"));
  const std::string bits = key.empty() ? "" : KeyLength(key);
  if (bits.empty()) return;
  convert::AddParam(domain, "dkim_selector", "default");
  convert::AddParam(domain, "dkim_keylen", bits);
  convert::AddParam(domain, "dkim_key", key);
}

StringMap CpanelConv::ReadMailRules() const {
  const std::string kind = "addsorter";
  StringMap catch_all;
  for (const std::string& domain : convert::Names(backup_, "va"))
    for (std::string line : convert::ReadLines(backup_, "va/" + domain)) {
      const std::string address = str::Trim(str::GetWord(line, ':'));
      if (address == "*" && test::Email(str::inpl::Trim(line)))
        catch_all[domain] = line;
      else if (address == "*" && line.find('@') == std::string::npos)
        continue;  // it is refused, or the account's own
      else if (!address.empty())
        Missing(kind, address == "*" ? "*@" + domain : address);
    }
  for (const std::string& domain : convert::Names(backup_, "vf"))
    if (!Text("vf/" + domain).empty()) Missing(kind, domain);
  for (const std::string& mailing_list : convert::Names(backup_, "mm")) Missing("email", mailing_list);
  return catch_all;
}

void CpanelConv::ConvertEmail() {
  AXO_LOG(logger, INFO, "Convert emaildomain and email");
  StringMap catch_all = ReadMailRules();
  const axo_xml::XmlNode list = convert::AddList(meta_root_, "emaildomain");
  if (home_.empty()) return;
  const auto home = work_.GetFolder(home_);

  // Boxes by domain. The list is a cache: the accounts themselves are those with a password.
  std::map<std::string, std::map<std::string, Account>> domains;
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
        domains[domain][box].quota = axo_rpc::JsonMember(accounts[box], "diskquota");
    }
  for (const std::string& domain : convert::Names(home, "etc"))
    for (std::string line : convert::ReadLines(home, "etc/" + domain + "/shadow")) {
      const std::string box = str::GetWord(line, ':');
      if (!box.empty()) domains[domain][box].hash = str::CGetWord(line, ':');
    }

  for (const auto& [domain, unused] : catch_all) domains.try_emplace(domain);
  for (const auto& [domain, boxes] : domains) {
    AXO_LOG(logger, EXTINFO, "Process: '%s'", domain.c_str());
    const axo_xml::XmlNode emails = convert::AddMailDomain(list, domain, cp_["IP"], policies_, catch_all[domain]);
    if (policies_.dkim.contains(domain)) AddMailKey(emails.Parent());
    for (const auto& [box, account] : boxes) {
      AXO_LOG(logger, EXTINFO, "Process: '%s@%s'", box.c_str(), domain.c_str());
      const axo_xml::XmlNode email = convert::AddMailbox(
          emails, {.name = box, .domain = domain, .quota = std::to_string(str::Int64(account.quota) / (1 << 20))});
      if (str::IsQuickHash(account.hash))
        convert::AddParam(email, "passwd", "{CRYPT}" + account.hash);
      else
        convert::AddGenerated(email, "passwd", PasswordLength);
      mail_moves_.emplace_back("data/mail/" + domain + "/" + box, "data/email/" + domain + "/" + box + "/.maildir");
    }
  }
}
