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
  bool keeps = false;  // else it only forwards
  std::string quota;   // in bytes
  std::string hash;
};

/// Who gets an address's mail by such a line, between blanks. `whole` is false when it names anything else, too, such
/// as the program that answers by itself.
std::string Targets(const std::string& line, const std::string& address, bool& whole) {
  std::string targets;
  for (std::string target : str::Split<StringVector>(line, ",")) {
    whole &= str::inpl::Trim(target).empty() || test::Email(target);
    if (target != address && test::Email(target)) str::inpl::Append(targets, target, " ");
  }
  return targets;
}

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

void CpanelConv::ReadMailRules() {
  const std::string kind = "addsorter";
  for (const std::string& domain : convert::Names(backup_, "va"))
    for (std::string line : convert::ReadLines(backup_, "va/" + domain)) {
      bool whole = true;
      const std::string address = str::Trim(str::GetWord(line, ':')), targets = Targets(line, address, whole);
      if (address == "*" && test::Email(str::inpl::Trim(line)))
        others_[domain] = line;
      else if (address == "*" && line.find('@') == std::string::npos)
        continue;  // it is refused, or the account's own
      else if (address.ends_with("@" + domain) && !targets.empty())
        forwards_[address] = targets;
      else
        whole = address.empty();
      if (!whole) Missing(kind, address == "*" ? "*@" + domain : address);
    }
  // A domain that only points to another one has its mail there.
  for (const std::string& domain : convert::Names(backup_, "vad"))
    for (std::string line : convert::ReadLines(backup_, "vad/" + domain))
      if (str::Trim(str::GetWord(line, ':')) == domain && test::Domain(str::inpl::Trim(line))) others_[domain] = line;
  for (const std::string& domain : convert::Names(backup_, "vf"))
    if (!Text("vf/" + domain).empty()) Missing(kind, domain);
  for (const std::string& mailing_list : convert::Names(backup_, "mm")) Missing("email", mailing_list);
}

void CpanelConv::ConvertEmail() {
  AXO_LOG(logger, INFO, "Convert emaildomain and email");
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
        domains[domain][box] = {.keeps = true, .quota = axo_rpc::JsonMember(accounts[box], "diskquota")};
    }
  for (const std::string& domain : convert::Names(home, "etc"))
    for (std::string line : convert::ReadLines(home, "etc/" + domain + "/shadow")) {
      const std::string box = str::GetWord(line, ':');
      if (box.empty()) continue;
      domains[domain][box].keeps = true;
      domains[domain][box].hash = str::CGetWord(line, ':');
    }

  try {
    if (!convert::Names(home, "mail/cur").empty() || !convert::Names(home, "mail/new").empty())
      Missing("email", cp_user_ + "@" + cp_["DNS"]);  // the account's own letters: it has no box here
  } catch (const axo_file::Fail&) {                   // a link that leads elsewhere
  }

  for (const auto& [domain, unused] : others_) domains.try_emplace(domain);
  for (const auto& [address, unused] : forwards_)
    domains[str::CRGetWord(address, '@')].try_emplace(str::CGetWord(address, '@'));
  for (const auto& [domain, boxes] : domains) {
    AXO_LOG(logger, EXTINFO, "Process: '%s'", domain.c_str());
    // What its site sends to its owner goes to another server. Here it would lie in a box that he no longer reads.
    const std::string routing = cp_["MXCHECK-" + domain];
    const bool away =
        routing == "remote" || routing == "secondary" || (routing != "local" && mail_away_.contains(domain));
    const axo_xml::XmlNode emails = convert::AddMailDomain(list, domain, cp_["IP"], policies_, others_[domain]);
    if (policies_.dkim.contains(domain)) AddMailKey(emails.Parent());
    for (const auto& [box, account] : boxes) {
      AXO_LOG(logger, EXTINFO, "Process: '%s@%s'", box.c_str(), domain.c_str());
      const axo_xml::XmlNode email =
          convert::AddMailbox(emails, {.name = box,
                                       .domain = domain,
                                       .forward = forwards_[box + "@" + domain],
                                       .quota = std::to_string(str::Int64(account.quota) / (1 << 20)),
                                       .keeps = account.keeps});
      if (!account.keeps) continue;
      // It may send letters on that nobody else gets.
      if (!convert::ReadText(home, "etc/" + domain + "/" + box + "/filter").empty())
        Missing("addsorter", box + "@" + domain);
      if (str::IsQuickHash(account.hash))
        convert::AddParam(email, "passwd", "{CRYPT}" + account.hash);
      else
        convert::AddGenerated(email, "passwd", PasswordLength);
      // Boxes are called in lower case here.
      mail_moves_.emplace_back("data/mail/" + domain + "/" + box,
                               "data/email/" + domain + "/" + str::Lower(box) + "/.maildir");
    }
    if (!away) continue;
    emails.Parent().Unlink();
    Missing("emaildomain", domain);
  }
}

// There a letter is called "UID2-1798492501" over POP3. Programs that leave theirs on the server know them by that, and
// would fetch all of them again. Dovecot's list of the inbox can name them: "2 PUID2-1798492501 :FILE".
void CpanelConv::KeepPop3Names() const {
  for (const auto& [box, unused] : mail_moves_) try {
      StringVector letters = convert::ReadLines(work_, box + "/dovecot-uidlist");
      if (letters.empty() || !letters.front().starts_with("3 V")) continue;
      const std::string made = str::CGetWord(letters.front().substr(3));
      for (size_t i = 1; i < letters.size(); ++i) {
        const size_t end = letters[i].find(' ');
        if (letters[i].find(" P") >= letters[i].find(" :"))
          letters[i].insert(end, " PUID" + letters[i].substr(0, end) + "-" + made);
      }
      work_.GetFolder(box).GetFile("dovecot-uidlist").Write(str::Join(letters, "\n") + "\n");
    } catch (const std::exception& error) {  // a link stands there, or another text
      AXO_LOG(logger, WARNING, "POP3 programs fetch all of '%s' again: %s", box.c_str(), error.what());
    }
}
