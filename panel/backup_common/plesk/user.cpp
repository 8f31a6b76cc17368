/*
 * Turns a Plesk account and all its domains into one user of the panel's document, with summed
 * limits, merged rights and a password. ConvertUser does this and leaves behind user_name_,
 * name_cut_, home_ and domain_; ArchiveName reads the first two, and Allows depends on domain_. A
 * password goes over as text where it can be read, as a hash where that is acceptable, and
 * otherwise a new one is generated.
 */
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <storage/names.h>

#include <algorithm>

#include "plesk.h"

namespace {

using axo_xml::XmlNode;

axo_log::Module logger("main", "panvera");

constexpr int PasswordLength = 9;

/// The value of the domain's limit or permission; empty when it has none.
std::string Setting(const XmlNode& domain, const std::string& kind, const std::string& name) {
  // A limit keeps its value as the element's text, a permission in its "value" attribute. The
  // first entry of that name decides.
  for (const XmlNode& setting : FindAll(domain, "limits-and-permissions/" + kind))
    if (setting.GetProp("name") == name) return kind == "limit" ? str::Trim(setting.Str()) : setting.GetProp("value");
  return {};
}

/// What all his domains together may have; empty is no limit.
std::string Limit(const std::vector<PleskDomain>& domains, const std::string& name, long long unit = 1) {
  long long sum = 0;
  for (const PleskDomain& domain : domains) {
    const std::string value = Setting(domain.node, "limit", name);
    // One domain without a limit lifts it for the whole user, whatever the others say.
    if (value.empty() || value == "-1") return {};
    sum += str::Int64(value);
  }
  // Divided only after summing, so that fractions add up: with a unit of 1048576, two domains of
  // 1572864 give 3, not 2. A remainder is dropped.
  return std::to_string(sum / unit);
}

}  // namespace

bool PleskConv::Allows(const std::string& permission) const {
  // Asks the current domain alone, so domain_ must be set; ConvertUser asks all of them instead.
  return Setting(domain_->node, "permission", permission) == "true";
}

std::string PleskConv::PlainText(const XmlNode& password) const {
  const std::string type = password ? password.GetProp("type") : "";
  // Others are hashes, or encrypted with a key of the old server.
  if (!password || !unencrypted_dump_ || !(type.empty() || type == "plain")) return {};
  return password.GetProp("encoding") == "base64" ? str::base64::Decode(password.Str()) : password.Str();
}

void PleskConv::AddPasswdParam(const XmlNode& elem, const std::string& name, const XmlNode& password) const {
  if (const std::string text = PlainText(password); text.empty())
    convert::AddGenerated(elem, name, PasswordLength);
  else
    convert::AddParam(elem, name, text);
}

std::string HashOf(const XmlNode& password) {
  // An empty result sends the callers to AddPasswdParam, and as PlainText refuses the type
  // "crypt", a rejected hash ends in a generated password.
  if (!password || password.GetProp("type") != "crypt") return {};
  std::string text = str::Trim(password.Str());
  if (password.GetProp("encoding") == "base64") text = str::base64::Decode(text);
  return str::IsCheapHash(text) ? text : "";
}

void PleskConv::AddPasswdOrHash(const XmlNode& elem, const XmlNode& password) const {
  const std::string hash = HashOf(password);
  if (hash.empty())
    AddPasswdParam(elem, "passwd", password);
  else
    convert::AddParam(elem, "passwd", hash);
  // Tells whether "passwd" holds a hash or plain text.
  convert::AddParam(elem, "hash", str::OnOff(!hash.empty()));
}

void PleskConv::ConvertUser() {
  AXO_LOG(logger, INFO, "Convert user");
  if (domains_.empty()) return;
  const auto allowed = [&](const std::string& permission) {
    return std::ranges::any_of(
        domains_, [&](const PleskDomain& domain) { return Setting(domain.node, "permission", permission) == "true"; });
  };
  const PleskDomain& first = domains_.front();
  // As users are called here.
  user_name_ = str::Lower(backup2::TruncateName(order_.as.empty() ? first.owner : order_.as));
  // Also true when only the case changed or another name was ordered: "Bob" becomes "bob".
  name_cut_ = user_name_ != first.owner;
  // Limits add up, while a permission on any one domain is enough. Subaccount limits of 2 and 3
  // give 5 here, and 7 once the two domains are counted below.
  convert::Rights rights{.databases = Limit(domains_, "max_db"),
                         .boxes = Limit(domains_, "max_box"),
                         .ftp_users = Limit(domains_, "max_subftp_users"),
                         .sites = Limit(domains_, "max_site"),
                         .quota = Limit(domains_, "disk_space", 1 << 20),
                         .shell = allowed("manage_sh_access"),
                         .ssl = allowed("manage_phosting_ssl"),
                         .cgi = allowed("manage_phosting_cgi"),
                         .php = allowed("manage_php_settings") || allowed("manage_phosting_php")};
  // What his sites have he has, though he may not change it there.
  for (const PleskDomain& domain : domains_) {
    // Stays on the last domain after the loop.
    domain_ = &domain;
    for (const XmlNode& site : Sites()) {
      rights.ssl |= !Certificates(site).empty();
      rights.php |= HasPhp(site);
    }
  }
  // Plesk doesn't count the account that each subscription has anyway.
  if (!rights.ftp_users.empty()) rights.ftp_users = std::to_string(str::Int64(rights.ftp_users) + domains_.size());
  // Needs user_name_ and name_cut_, which are set above.
  home_ = HomeOf(ArchiveName());
  const XmlNode user = convert::AddUser(meta_root_, user_name_, rights);

  if (first.account && !SuspendedBy(first.account).empty()) user.SetProp("active", "off");
  XmlNode password = Find(first.account, "properties/password");
  // The login that bears the owner's name overrides the account's own password.
  if (first.account)
    for (const XmlNode& login : FindAll(first.account, "users/user"))
      if (login.GetProp("name") == first.owner) password = Find(login, "properties/password");
  if (const std::string hash = HashOf(password); hash.empty()) {
    AddPasswdParam(user, "passwd", password);
  } else {
    // Here a hash goes into "safepasswd" and "passwd" stays empty, unlike in AddPasswdOrHash.
    convert::AddParam(user, "passwd", "");
    convert::AddParam(user, "safepasswd", hash);
  }
  if (!name_cut_) return;
  user.SetProp("original", convert::CleanText(first.owner));
  convert::FindParam(user, "name").SetProp("generated", "yes");
}

std::string PleskConv::ArchiveName() const {
  // Only an administrator's order can yield the new name; any other keeps order_.user, even if the
  // name was changed.
  return order_.admin && (order_.user.empty() || name_cut_) ? user_name_ : order_.user;
}
