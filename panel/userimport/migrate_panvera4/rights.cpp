#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <array>
#include <set>

#include "messages.h"
#include "oldpanel.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

const StringMap renamedFunctions = {{"backup", "backups"},
                                    {"backuponeclick", "backupdata"},
                                    {"backupplan", "backup.plan"},
                                    {"bandwidth", "usage_resources"},
                                    {"cert", "sslcert"},
                                    {"cron", "scheduler"},
                                    {"dbconf", "db.server"},
                                    {"diraccess", "webdomain.diraccess"},
                                    {"domain.prop", "dnsparam"},
                                    {"emailresponder", "email.responder"},
                                    {"errpage", "webdomain.error"},
                                    {"feature", "software"},
                                    {"ftp", "ftp.user"},
                                    {"iplist", "ipaddrlist"},
                                    {"log", "authlog"},
                                    {"axoadmin", "admin"},
                                    {"myadmin", "phpmyadmin"},
                                    {"rebootwarn", "reboot_confirm"},
                                    {"services", "netsrv"},
                                    {"webaps.collection", "aps.catalog"},
                                    {"wwwdomain", "webdomain"},
                                    {"wwwredirect", "webdomain.redirect"}};

const StringSet keptFunctions = {
    "blacklist",     "brand",        "db",           "dnsbl",    "domain",   "domain.slave", "email",    "email.sorter",
    "emaildomain",   "errorjournal", "file",         "firewall", "greylist", "journal",      "longtask", "phpconf",
    "phpextensions", "session",      "spamassassin", "srvparam", "sysinfo",  "user",         "usermenu", "usrparam",
    "whitelist",     "wishlist"};

const StringMap policies = {
    {"allow", "allow"}, {"deny", "deny"}, {"allow_partial", "part_allow"}, {"deny_partial", "part_deny"}};

std::string Find(const StringMap& map, const std::string& key) {
  const auto found = map.find(key);
  return found == map.end() ? "" : found->second;
}

/// The function's name today; empty when there is none.
std::string NewName(const std::string& old) {
  return keptFunctions.contains(old) ? old : Find(renamedFunctions, old);
}

using Right = std::array<std::string, 3>;  // function, action, users

/// Adds rights to the store. One that begins with an earlier run's rights gets only what was denied since then: the old
/// panel allows everything after that run.
class Rights {
 public:
  explicit Rights(const axo_xml::Xml& store) : rows_(store.GetNode("/doc/data[@name='userrights']")) {
    again_ = bool(rows_);
    if (!again_) rows_ = AddData(store, "custom", "userrights");
    for (auto row = rows_.FirstChild(); row; row = row.Next())
      known_.insert({row.Text("name"), row.Text("action"), row.Text("users")});
  }

  void Add(const std::string& function, const std::string& policy, const std::string& users) const {
    const Right right = {NewName(function), Find(policies, policy), users};
    AXO_DEBUG(logger, "-------------------------------TVO4: '%s' TVO5: '%s'", function.c_str(), right[0].c_str());
    if (again_ && (right[1] == "allow" || known_.contains(right))) return;
    if (right[0].empty() && right[1] != "allow" && !users.empty())
      OutLogError("The right to '%s' is left out for '%s': Panvera 5 has no such function", function.c_str(),
                  users.c_str());
    const auto row = rows_.AppendChild("elem");
    row.AppendChild("name", right[0]);
    row.AppendChild("action", right[1]);
    row.AppendChild("users", right[2]);
  }

 private:
  axo_xml::XmlNode rows_;
  bool again_;
  std::set<Right> known_;
};

}  // namespace

OldCalls UserRights(const axo_xml::Xml& store) {
  const Rights rights(store);
  OldCalls lifting;
  for (const auto& row : CallFunc("access").GetNodes("/doc/elem")) {
    const std::string function = row.Text("name");
    rights.Add(function, row.Text("status"), CallFunc("access.edit", {{"elid", function}}).GetRoot().Text("userlist"));
    lifting.push_back({"access.edit", {{"elid", function}, {"ftype", "allow"}, {"sok", "ok"}}});
  }
  for (const auto& row : CallFunc("axoadmin").GetNodes("/doc/elem")) {
    const std::string admin = row.Text("name");
    const auto settings = CallFunc("axoadmin.edit", {{"elid", admin}});
    const auto policy = settings.GetNode("/doc/atype"), functions = settings.GetNode("/doc/fname");
    if (!policy || !functions) continue;
    for (const auto& function : str::Split<StringSet>(functions.Str(), " ")) rights.Add(function, policy.Str(), admin);
    lifting.push_back({"axoadmin.edit", {{"elid", admin}, {"atype", "allow"}, {"sok", "ok"}}});
  }
  return lifting;
}

}  // namespace migrate
