// What a server with the previous version tells of its users, and what becomes of it here.
#include "remote4.h"

#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/stdconfig.h>

namespace tvopriv_action_userimport {

using axo_xml::XmlNode;
using str::url::Encode;

namespace {

/// Rights. There the field is missing for whoever hasn't got it.
const std::multimap<std::string, const char*> Rights = {
    {"shell", "limit_shell"},
    {"ssl", "limit_ssl"},
    {"phpmod", "limit_php_mode_mod"},
    {"phpcgi", "limit_php_mode_cgi"},
    {"cgi", "limit_cgi"},
    {"phpfcgi", "limit_php_mode_fcgi_apache"},
    {"phpfcgi", "limit_php_mode_fcgi_nginxfpm"},
};

/// Amounts. Of objects, "0" means none; of resources it means any.
struct Amount {
  const char* limit;
  bool of_objects;
};
const std::map<std::string, Amount> Amounts = {
    {"baselimit", {"limit_db", true}},
    {"baseuserlimit", {"limit_db_users", true}},
    {"domainlimit", {"limit_domains", true}},
    {"ftplimit", {"limit_ftp_users", true}},
    {"ip6limit", {"limit_ipv6addrs", true}},
    {"iplimit", {"limit_ipv4addrs", true}},
    {"maildomainlimit", {"limit_emaildomains", true}},
    {"maillimit", {"limit_emails", true}},
    {"userlimit", {"limit_users", true}},
    {"webdomainlimit", {"limit_webdomains", true}},
    {"bandwidthlimit", {"limit_traff", false}},
    {"cpulimit", {"limit_cpu", false}},
    {"disklimit", {"limit_quota", false}},
    {"memlimit", {"limit_memory", false}},
    {"mysqlconnectlimit", {"limit_mysql_maxconn", false}},
    {"mysqlquerieslimit", {"limit_mysql_query", false}},
    {"mysqlupdateslimit", {"limit_mysql_update", false}},
    {"mysqluserconnectlimit", {"limit_mysql_maxuserconn", false}},
    {"proclimit", {"limit_process", false}},
};

void AddLimits(const XmlNode& account, StringMap& params) {
  for (auto field = account.FirstChild(); field; field = field.Next()) {
    if (!field.IsNode()) continue;
    const auto [first, last] = Rights.equal_range(field.Name());
    for (auto right = first; right != last; ++right) params[right->second] = "on";
    const auto amount = Amounts.find(field.Name());
    if (amount != Amounts.end() && (field.Str() != "0" || amount->second.of_objects))
      params[amount->second.limit] = field.Str();
  }
}

}  // namespace

// ---- The source

void ImportAxo4Remote::CheckProduct() {
  const auto desktop = userimport::RemoteQuery(url_, auth_id_, "func=desktop");
  has_resellers_ = bool(desktop.GetNode("/doc/mainmenu/node/node[@name='reseller']"));
  AXO_LOG(logger, NOTE, "Remote Panvera %s", has_resellers_ ? "Drelm" : "Mintu");
}

void ImportAxo4Remote::ReadSource(Session& ses) {
  const auto form = Panel()
                        .Query(
                            "func=user.edit&out=devel&limit_php_mode_mod=on&limit_php_mode_cgi=on&"
                            "limit_php_mode_fcgi_apache=on&limit_php_mode_fcgi_nginxfpm=on")
                        .xml;
  charsets_ = Choices(form, "limit_charset");
  php_modes_ = Choices(form, "limit_php_mode");
  CheckDatabaseUsers(ses);
  ReadNameServers();
}

void ImportAxo4Remote::CheckDatabaseUsers(Session& ses) {
  if (!ses.Checked("import_databases")) return;
  try {
    std::map<std::string, unsigned long> longest;
    GetUNameLenMap(ses, longest, import_type());
    const bool prefix = axo_cf::FindOption("DatabasePrefix");
    const auto servers = userimport::RemoteQuery(url_, auth_id_, "func=dbconf");
    for (const auto& database : userimport::RemoteQuery(url_, auth_id_, "func=db").GetNodes("/doc/elem")) {
      const std::string server = database.Text("dbtype"), name = database.Text("name");
      const auto users = userimport::RemoteQuery(url_, auth_id_, "func=db.users&elid=" + Encode(server + "->" + name));
      const auto type = servers.GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(server) + "]/type");
      const auto known = longest.find(type ? type.Str() : "");
      if (known != longest.end()) TellLongNames(name, users, static_cast<long>(known->second) - prefix);
    }
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, INFO, "The names of database users were not checked: %s", e.what());
  }
}

void ImportAxo4Remote::ReadNameServers() {
  try {
    NoteNameServers(userimport::RemoteQuery(url_, auth_id_, "func=domain.prop&lang=en").GetRoot().Text("ns"));
    has_dns_ = true;
  } catch (const axo_err::Error& e) {
    if (e.type() != "remote" || e.object() != "query" || e.value().find("Invalid action") == std::string::npos)
      throw axo_err::Error("userimport", "dns_prop", e.what());
    PushError(axo_err::Error("userimport", "dns_unavailable", "func=domain.prop"));
  }
}

// ---- The account

StringMap ImportAxo4Remote::AccountFrom(const axo_xml::Xml& form) {
  const XmlNode account = form.GetRoot();
  StringMap params = {{"limit_php_mode_mod", "off"}, {"comment", account.Text("note")}};
  if (const std::string hash = account.Text("hash"); !hash.empty()) params["safepasswd"] = hash;
  const auto preset = PresetOf(account).GetRoot();
  if (const std::string charset = preset.Text("wwwcharset"); charsets_.contains(charset))
    params["limit_charset"] = charset;
  if (const std::string mode = PhpModeOf(preset, account); php_modes_.contains(mode)) params["limit_php_mode"] = mode;
  if (const auto index = preset.FindNode("wwwindexpage")) params["limit_dirindex"] = index.Str();
  AddLimits(account, params);
  return params;
}

axo_xml::Xml ImportAxo4Remote::PresetOf(const XmlNode& account) {
  const std::string name = account.Text("preset"), owner = account.Text("owner");
  if (name.empty() || name == "custom") return {};
  const std::string query = "func=preset.edit&elid=" + Encode(name);
  // A reseller's users have his presets, or the server's.
  StringVector ways = {query};
  if (has_resellers_ && !owner.empty() && owner != "root") ways.insert(ways.begin(), query + "&su=" + Encode(owner));
  for (const std::string& way : ways) {
    try {
      return userimport::RemoteQuery(url_, auth_id_, way);
    } catch (const axo_err::Error&) {  // it is in the log
    }
  }
  AXO_LOG(logger, WARNING, "failed to retrieve preset information");
  return {};
}

std::string ImportAxo4Remote::PhpModeOf(const XmlNode& preset, const XmlNode& account) const {
  const std::string handler = preset.Text("phphandler"), fpm = "php_mode_fcgi_nginxfpm";
  if (handler.empty() || account.Text(handler) != "on") return {};
  if (handler == "phpmod") return "php_mode_mod";
  if (handler == "phpcgi") return "php_mode_cgi";
  if (handler == "phpfcgi") return php_modes_.contains(fpm) ? fpm : "php_mode_fcgi_apache";
  return "php_mode_none";
}

// ---- What belongs to it

axo_xml::Xml ImportAxo4Remote::List(const std::string& func, const char* missed_key, const char* here) {
  const auto list = TryRemoteQuery(user_auth_id_, "func=" + func, missed_key);
  if (list.GetNode("/doc/elem") && !Knows(here)) return {};
  return list;
}

void ImportAxo4Remote::PlanObjects(Session& ses, bool certificates) {
  zones_ = {};
  if (has_dns_) {
    zones_ = List("domain", "rmissed_domain", "domain");
    auto domains = Completed(zones_, "domain.edit");
    AddRecords(domains);
    PrepareDNS(ses, domains, name_servers_);
  }
  PlanSites(ses, certificates);
  PlanMail(ses);
  const auto ftp = List("ftp", "rmissed_ftp", "ftp.user");
  auto accounts = Completed(ftp, "ftp.edit&needhash=on");
  for (const auto& account : accounts) MovePath(account.FindNode("dir"), old_home_, "");
  PrepareFtp(ses, accounts);
  PlanJobs(ses);
}

void ImportAxo4Remote::AddRecords(const axo_xml::XPath& domains) {
  const char missed[] = "rmissed_domain_sublist";
  size_t kept = 0;
  for (const auto& domain : domains) {
    const std::string id = Encode(domain.Text("elid"));
    const auto list = TryRemoteQuery(user_auth_id_, "func=domain.sublist&elid=" + id, missed);
    long number = 0;
    for (const auto& row : list.GetNodes("/doc/elem")) {
      const auto form = TryRemoteQuery(
          user_auth_id_, "func=domain.sublist.edit&plid=" + id + "&elid=" + Encode(row.Text("key")), missed);
      userimport::Keep(form, kept);
      const auto record = domain.AppendChild("record").SetProp("number", str::Str(number++));
      for (const auto& field : form.GetNodes("/doc/*[count(*)=0]")) record.AppendChild(field);
    }
  }
}

void ImportAxo4Remote::PlanZoneRecords(Session& ses) {
  auto records = zones_.GetNodes("/doc/elem/record");
  if (records.empty()) return;
  std::string addresses;
  for (const auto& name : TryRemoteQuery(auth_id_, "func=iplist&out=xml", "rmissed_iplist").GetNodes("/doc/elem/name"))
    str::inpl::Append(addresses, name.Str(), " ");
  // Behind a router, as in a cloud, it doesn't know the address that its records have.
  for (const auto& ip : axo_net::GetHostIp(userimport::HostOf(url_))) str::inpl::Append(addresses, ip, " ");
  ImportDNSRecords(ses, records, addresses);
}

void ImportAxo4Remote::PlanSites(Session& ses, bool certificates) {
  const auto site_list = List("wwwdomain", "rmissed_wwwdomain", "webdomain");
  auto sites = Completed(site_list, "wwwdomain.edit");
  for (const auto& site : sites) MovePath(site.FindNode("docroot"), old_home_, "");
  StringSet skip, known_certs;
  DeleteWWW(ses, sites, "domain", skip);
  if (certificates) {
    const auto list = List("cert", "rmissed_ssl", "sslcert");
    auto certs = Completed(list, "cert.edit&needkey=yes");
    PrepareSSL(ses, certs, known_certs);
  }
  PrepareWWW(ses, sites, skip, known_certs);
  if (sites.empty()) return;
  const auto redirect_list = TryRemoteQuery(user_auth_id_, "func=wwwredirect", "rmissed_wwwredirect");
  auto redirects = Completed(redirect_list, "wwwredirect.edit");
  PrepareWWWRedirect(ses, redirects, sites, skip);
  const auto page_list = TryRemoteQuery(user_auth_id_, "func=errpage", "rmissed_errpage");
  auto pages = Completed(page_list, "errpage.edit", "key");
  PrepareWWWErrPage(ses, pages, sites, skip);
}

void ImportAxo4Remote::PlanMail(Session& ses) {
  const char missed[] = "rmissed_email";
  const auto domain_list = List("emaildomain", "rmissed_emaildomain", "emaildomain");
  auto domains = Completed(domain_list, "emaildomain.edit");
  if (domains.empty()) return;
  StringMap known;
  PrepareEmailDom(ses, domains, known);

  const auto list = TryRemoteQuery(user_auth_id_, "func=email", missed);
  const auto groups = TryRemoteQuery(user_auth_id_, "func=emailgroup", missed);
  for (const auto& box : Completed(list, "email.edit&needhash=on")) {
    const auto name = box.FindNode("name");
    if (!box.FindNode("elid")) box.AppendChild("elid", name.Str());
    name.SetContent(str::CGetWord(name.Str(), '@'));
  }
  for (const auto& group : groups.GetNodes("/doc/elem")) {
    std::string domain = group.Text("name");
    const std::string name = str::GetWord(domain, '@');
    AddGroup(list.GetRoot(), "elem", {group.Text("name"), name, domain, str::Replace(group.Text("members"), ",", " ")});
  }
  auto boxes = list.GetNodes("/doc/elem");
  StringMap homes;  // the task brings the mail
  StringVector files;
  PrepareEmailBox(ses, boxes, homes, files, known);
}

void ImportAxo4Remote::PlanJobs(Session& ses) {
  const char missed[] = "rmissed_cron";
  const auto list = List("cron", missed, "scheduler");
  auto jobs = Completed(list, "cron.edit", "key");
  const auto table = TryRemoteQuery(user_auth_id_, "func=cron.prop", missed).GetRoot();
  if (!keeps_settings_ && table.FindNode("email") && table.FindNode("path"))
    Call(ses, nullptr, "scheduler.prop", {{"sok", "ok"}, {"mailto", table.Text("email")}, {"path", table.Text("path")}},
         "cronprop", user_);
  const std::string home = GetUserHomeDir(user_);
  for (const auto& job : jobs) MovePath(job.FindNode("name"), old_home_, home);
  PrepareCron(ses, jobs);
}

}  // namespace tvopriv_action_userimport
