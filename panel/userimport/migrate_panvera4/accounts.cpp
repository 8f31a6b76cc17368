/*
 * Copies presets, users and administrators from the old panel into the store, and looks names up
 * among nodes of such records. PresetsAndUsers asks for a list, then asks again for each name in
 * it, and TakeFields renames the limits in the answer by one table that presets and users share. A
 * user gets two rows: his account, completed from the system's password database, and his limits.
 * AdminStore writes account rows of the same kind, with another level and no system account.
 */
#include <pwd.h>

#include "messages.h"
#include "oldpanel.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

// No value is not the same as an empty text: "custom" gives nothing, while another preset's name
// passes as it is.
std::optional<std::string> NotCustom(const std::string& preset) {
  if (preset == "custom") return {};
  return preset;
}

// A limit of "0" becomes an empty text, while "500" stays "500"; a value comes back in both cases.
std::optional<std::string> Quota(const std::string& limit) {
  return limit == "0" ? "" : limit;
}

// One old field may fill several new ones: "phpfcgi" stands here twice, for the apache and the
// nginxfpm limit. Entries without a function have no conversion.
const Field limits[] = {{"preset", "preset", NotCustom},
                        {"disklimit", "limit_quota", Quota},
                        {"bandwidthlimit", "limit_bandwidth"},
                        {"baselimit", "limit_db"},
                        {"baseuserlimit", "limit_db_users"},
                        {"domainlimit", "limit_domains"},
                        {"webdomainlimit", "limit_webdomains"},
                        {"ftplimit", "limit_ftp_users"},
                        {"maildomainlimit", "limit_emaildomains"},
                        {"maillimit", "limit_emails"},
                        {"shell", "limit_shell"},
                        {"ssl", "limit_ssl"},
                        {"cgi", "limit_cgi"},
                        {"wsgi", "limit_wsgi"},
                        {"phpmod", "limit_php_mode_mod"},
                        {"phpcgi", "limit_php_mode_cgi"},
                        {"phpfcgi", "limit_php_mode_fcgi_apache"},
                        {"phpfcgi", "limit_php_mode_fcgi_nginxfpm"}};

// Expects the name node of a list entry and looks beside it: a "disabled" element turns the
// account "off", whatever text it holds.
std::string Active(const axo_xml::XmlNode& name) {
  return name.Parent().FindNode("disabled") ? "off" : "on";
}

}  // namespace

void PresetsAndUsers(const axo_xml::Xml& store) {
  if (const auto presets = CallFunc("preset").GetNodes("/doc/elem/name")) {
    const auto settings = AddData(store, "func", "preset.edit");
    for (const auto& name : presets) {
      const auto row = settings.AppendChild("elem");
      row.AppendChild(name);
      TakeFields(CallFunc("preset.edit", {{"elid", name.Str()}}).GetRoot(), row, limits);
    }
  }

  const auto users = CallFunc("user").GetNodes("/doc/elem/name");
  if (!users) return;
  const auto records = AddData(store, "db", "users"), settings = AddData(store, "func", "user.edit");
  Progress progress("users", users.size());
  for (const auto& name : users) {
    progress.Step();
    const std::string user = name.Str();
    // getpwnam returns storage that a later lookup may overwrite, so the account is read out
    // before the next user's turn.
    const passwd* account = getpwnam(user.c_str());
    if (!account || account->pw_uid == 0) {
      OutLogError("User '%s' is left out: %s", user.c_str(),
                  account ? "his account is the server's administrator" : "the server has no account of that name");
      continue;
    }
    const auto record = records.AppendChild("elem");
    record.AppendChild(name);
    record.AppendChild("level", "16");
    record.AppendChild("uid", std::to_string(account->pw_uid));
    record.AppendChild("gid", std::to_string(account->pw_gid));
    record.AppendChild("home", account->pw_dir);
    record.AppendChild("shell", account->pw_shell);
    record.AppendChild("active", Active(name));
    const auto row = settings.AppendChild("elem");
    row.AppendChild("elid", user);
    TakeFields(CallFunc("user.edit", {{"elid", user}}).GetRoot(), row, limits);
  }
}

void AdminStore(const axo_xml::Xml& store) {
  // Entries with a uid0 element are passed over.
  const auto admins = CallFunc("axoadmin").GetNodes("/doc/elem[count(uid0)=0]/name");
  if (!admins) return;
  const auto records = AddData(store, "db", "users");
  for (const auto& name : admins) {
    const auto record = records.AppendChild("elem");
    record.AppendChild(name);
    record.AppendChild("level", "29");
    record.AppendChild("active", Active(name));
  }
}

bool UserExists(const axo_xml::XPath& nodes, const std::string& name) {
  for (const auto& node : nodes)
    if (node.Text("name") == name) return true;
  return false;
}

// Unlike UserExists, it passes over an administrator who is "off", so a stored name can still give
// false.
bool AdminExists(const axo_xml::XPath& nodes, const std::string& name) {
  for (const auto& node : nodes)
    if (node.Text("active") == "on" && node.Text("name") == name) return true;
  return false;
}

}  // namespace migrate
