/*
 * Puts together the form of a new site or of a stored one: TableDefaults gives the values of the
 * first, TableGet those of the second, and TableFormTune the lists for both, where a cursor at its
 * end means a new site. NewNode writes what the form shows, while SetParam changes the request,
 * which the methods called later read. TableFormTune takes the charset from the node that TableGet
 * sets. The event at the end gives the same charsets to another form.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/output.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/events.h>
#include <web/webdomain/request.h>

#include <algorithm>

// A site's form as it opens. What depends on the owner is filled in as if he had just been chosen: form_values.cpp.
namespace tvopriv_action_webdomain {
namespace {

using tvo_api::HasFeature;

void RemoveField(Session& ses, const std::string& name) {
  ses.xml.RemoveNodes("/doc/metadata/form//field[@name='" + name + "']");
}

void AddSelect(Session& ses, const std::string& name, const char* kind, const StringVector& choices) {
  ses.NewSelect(name);
  for (const auto& choice : choices) ses.AddChildNode(kind, choice);
}

// The form shows the folder as seen from the owner's home: "/home/ann/www/a.com" with the home
// "/home/ann" becomes "/www/a.com". For one outside the home the node isn't written, and only the
// log tells of it.
void ShowDocRoot(Session& ses, const SiteCursor& site) {
  const std::string docroot = site->DocRoot, home = GetOwner(site)->Home;
  if (docroot.starts_with(home)) {
    ses.NewNode("docroot", docroot.substr(home.size()));
  } else {
    AXO_LOG(logger, WARNING, "Document root '%s' outside user home folder '%s'", docroot.c_str(), home.c_str());
  }
}

// The password of the statistics is asked for until their folder has one.
void ShowStatisticsProtection(Session& ses, const SiteCursor& site) {
  // While there are no statistics, the protection is shown as on and the fields for the password
  // stay, ready for when they are turned on. The table isn't asked then.
  const bool unused = site->Analyzer == "off";
  const bool has_password =
      !unused && tvo_db::GetCache()->Get<AccessDir>()->DbFind("path = '/webstat' AND webdomain = " + site->Id);
  ses.NewNode("analyzer_secure", str::OnOff(unused || has_password));
  if (has_password)
    ses.xml.RemoveNodes("/doc/metadata/form//field[@name='analyzer_passwd' or @name='analyzer_confirm']");
}

// A stored site has just its own owner, and a hosting user can only choose himself. Below the
// administrator, the list holds the users whose `users` is the caller's id.
StringVector PossibleOwners(Session& ses, const SiteCursor& site) {
  if (!site->Eof()) return {GetOwner(site)->Name};
  if (ses.auth.level() <= axo_access::User) return {ses.auth.name()};
  std::string sql = "SELECT name FROM users WHERE level=16";
  if (ses.auth.level() < axo_access::Admin) sql += tvo_db::Sql(" AND users=?", ses.auth.ext("id"));
  StringVector owners;
  for (const auto row = tvo_db::GetCache()->Query(sql); !row->Eof(); row->Next()) owners.push_back(row->AsString(0));
  // TableFormTune takes the first entry without a check, so the list must not be empty.
  if (owners.empty()) owners.push_back(tvo_api::UserCheckNotConfigured(ses, "limit_webdomains=1"));
  return owners;
}

// The file has one name on a line, and empty lines are skipped. Without the file UTF-8 is the only
// charset besides "off". The names are put in capitals here and in TableGet, so that a stored
// "utf-8" meets its choice.
void OfferCharsets(Session& ses, const std::string& field) {
  ses.NewSelect(field);
  ses.AddChildNode("msg", "charset_off").SetProp("key", "off");
  const std::string file = "etc/charset";
  for (std::string lines = axo_file::Exists(file) ? axo_file::Read(file) : "UTF-8"; !lines.empty();)
    if (const std::string name = str::Trim(str::GetWord(lines, '\n')); !name.empty())
      ses.AddChildNode("val", str::Upper(name));
}

// A browser can only send one of the choices: without this one, any save would change the field.
void OfferStored(Session& ses, const std::string& field, const std::string& value) {
  const std::string text = axo_xml::EscapePropValue(value);
  const std::string path = "/doc/slist[@name='" + field + "']";
  const auto choices = ses.xml.GetNode(path);
  // A choice can match by its key, as "off" does among the charsets, or by its text, as an address
  // does. Without a list or a value nothing is added.
  if (choices && !value.empty() && !ses.xml.GetNode(path + "/*[@key=" + text + " or .=" + text + "]"))
    choices.AppendChild("val", value);
}

// There is one choice at most, as this version belongs to the server and not to the site. With
// both features, "altphp" decides which field is filled.
void OfferServerPhpVersion(Session& ses) {
  if (HasFeature("altphp")) {
    const std::string version = php::GetApacheVersion();
    ses.NewSelect("php_apache_version");
    ses.AddChildNode("val", php::GetVersionRepr(version)).SetProp("key", version);
  } else if (HasFeature("php_cl")) {
    StringMap versions;
    php::GetPHPVersions(versions);
    if (!versions.contains("native")) return;
    ses.NewSelect("php_native_version");
    ses.AddChildNode("val", versions["native"]).SetProp("key", "native");
  }
}

}  // namespace

void ActionWebDomain::TableDefaults(Session& ses) const {
  for (const char* field : {"ssl_port", "ssi", "basedir", "hsts", "log_access", "log_error", "rotation_size", "cgi_ext",
                            "gzip_level", "expire_period", "expire_times", "nginx_limitrequest", "nginx_burstrequest"})
    ses.NewNode(field, DefaultValue(field));
  ses.NewNode("srv_gzip", "on");  // a program that doesn't name it gets none
  if (!ses.Has("elem")) ses.NewNode("rotation_count", DefaultValue("rotation_count"));
  if (const auto input = ses.xml.GetNode("//input[@name='name']")) input.DropProp("readonly");
  // A new site gets its folder through `home`, a stored one shows its `docroot`: TableGet removes
  // the other field.
  RemoveField(ses, "docroot");

  // A request can bring the name along. `currname` keeps it, so that OnName can later find it in
  // the aliases and the address and put the new one in its place. Aliases and a home that came
  // with it are not replaced.
  if (ses.Has("name")) {
    const std::string name = ses.Param("name");
    ses.NewNode("currname", name);
    if (ses.Param("aliases").empty()) ses.NewNode("aliases", DefaultAliases(name));
    if (!ses.Has("home")) ses.NewNode("home", axo_file::ConcatPath("www", name));
  }
  // A log that the request doesn't name counts as on, so the parameters stay hidden only when both
  // are named and off.
  const auto logs = [&ses](const char* log) { return !ses.Has(log) || ses.Checked(log); };
  if (logs("log_access") || logs("log_error")) ses.NewNode("show_params", "yes");
}

void ActionWebDomain::TableGet(Session& ses, const Record& site) const {
  const std::string name = site->Name, aliases = GetAliasesById(site->Id, name);
  ses.NewNode("currname", name);
  if (ses.conn.format().IsHtml()) ses.NewNode("ssl_cert_was", site->SslCert);  // programs say what they want
  // The certificates are listed for the name and the aliases in the request, so the stored ones
  // are put there. Aliases that the request brings win over the stored ones.
  ses.SetParam("name", name);
  ses.NewNode("aliases", aliases);
  if (!ses.Has("aliases")) ses.SetParam("aliases", aliases);
  // Here the stored setting counts when the request doesn't name the log.
  const auto logs = [&ses](const char* log, bool stored) { return ses.Has(log) ? ses.Checked(log) : stored; };
  if (logs("log_error", site->LogError) || logs("log_access", site->LogAccess)) ses.NewNode("show_params", "yes");

  ses.NewNode("ipsrc", "manual");
  for (std::string addresses = GetIpAddrsById(site->Id); !addresses.empty();)
    ses.NewNode("ipaddrs", str::GetWord(addresses));
  // The port is suggested only where SSL is off and none was ever stored; otherwise the stored
  // value stays.
  if (!site->Secure && site->SslPort.IsNull()) ses.NewNode("ssl_port", DefaultValue("ssl_port"));

  RemoveField(ses, "home");
  ShowDocRoot(ses, site);
  if (!ses.Checked("webreconfigure")) ShowStatisticsProtection(ses, site);
  // "off" is the key of a choice and has to keep its small letters.
  ses.GetNode("charset").SetContent(site->Charset == "off" ? "off" : str::Upper(site->Charset));
  ses.NewNode("show_cache", site->Cgi || site->Php || HasFeature("nginx") ? "on" : "");
  // The version for this mode is stored in the same column as the one for CGI, but has a field of
  // its own in the form.
  if (site->PhpMode == "php_mode_lsapi") ses.NewNode("php_lsapi_version", site->PhpCgiVersion);
}

void ActionWebDomain::TableFormTune(Session& ses, const Record& site) const {
  const StringVector owners = PossibleOwners(ses, site);
  // An owner who isn't among the possible ones, or none at all, gives way to the first of them.
  const auto asked = std::ranges::find(owners, ses.Param("owner"));
  const std::string owner = asked == owners.end() ? owners.front() : *asked;
  AddSelect(ses, "owner", "val", owners);
  ses.NewNode("owner", owner);
  ses.SetParam("owner", owner);
  FormSetValues(ses, "owner", owner);
  // The owner is emptied only after the fields that depend on one have been filled in for him.
  if (tvo_api::AskForOwner(ses, "owner")) ses.SetParam("owner", "");

  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  AddSelect(ses, "ipaddrs", "msg", addresses);
  for (const char* field : {"ipsrc", "autosubdomain", "expire_times"}) AddSelect(ses, field, "msg", Choices(field));
  if (ses.auth.level() == axo_access::User && !site->Eof() && site->Foreground) ses.NewNode("hide_autosubdomain", "on");
  OfferCharsets(ses, "charset");
  // OfferStored can only add to a list that is there, so this comes after the addresses and
  // charsets above, and after FormSetValues, which lists the certificates.
  if (!site->Eof()) {
    OfferStored(ses, "charset", ses.GetNode("charset").Str());
    for (std::string stored = GetIpAddrsById(site->Id); !stored.empty();)
      OfferStored(ses, "ipaddrs", str::GetWord(stored));
    if (site->Secure) OfferStored(ses, "ssl_cert", site->SslCert);
  }
  OfferServerPhpVersion(ses);
  ses.NewNode("show_cache", HasFeature("nginx") ? "on" : "");
}

// Runs before the action, and only for a request that reads, to add the list for `limit_charset`.
void EventFillEncode::BeforeExecute(Session& ses) const {
  if (!ses.IsGet()) return;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  OfferCharsets(ses, "limit_charset");
}

}  // namespace tvopriv_action_webdomain
