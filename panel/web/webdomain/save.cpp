#include <core/feature/catalog/change.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotask.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/bulk_change.h>
#include <web/site_children.h>
#include <web/web_misc.h>
#include <web/web_server.h>
#include <web/webdomain/certificate.h>
#include <web/webdomain/description.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/limits.h>
#include <web/webdomain/repairs.h>
#include <web/webdomain/request.h>

#include <algorithm>
#include <sstream>

// The save of a site. The request is whole and checked by now, and the row has its values.
namespace tvopriv_action_webdomain {
namespace {

using tvo_api::HasFeature;

// The plug-ins and the limits read the request, everybody else the row.
void Override(Session& ses, axo_db::Field& field, const std::string& value) {
  field.Set(value);
  ses.SetParam(field.info().name, value);
}

// A site that comes from another owner keeps what the new one may use.
void KeepToRights(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  AXO_DEBUG(logger, "%s", "Check owner limits for datapass");
  if (tvo_limit::GetLimit(owner, "ssl") != "on") Override(ses, site->Secure, "off");
  if (tvo_limit::GetLimit(owner, "cgi") != "on") Override(ses, site->Cgi, "off");
  if (!std::ranges::count(AllowedPhpModes(owner), site->PhpMode.AsString())) Override(ses, site->Php, "off");
}

// Settings that exclude each other, or that this server can't serve.
void Reconcile(Session& ses, const SiteCursor& site) {
  if (site->Foreground) Override(ses, site->AutoSubdomain, "off");
  // Such a mode has no limit either, which would say no.
  if (site->Php && !std::ranges::count(ServerPhpModes(), site->PhpMode.AsString()))
    throw axo_err::Error("web", "php_mode", site->PhpMode);
  const bool fpm = site->Php && site->PhpMode == PhpModeFpm;
  if (fpm) Override(ses, site->Cgi, "off");
  site->ApacheUsed = site->Php && !fpm;
  if (!site->Cgi && !site->Php && !HasFeature("nginx")) {
    Override(ses, site->SrvCache, "off");
    site->ExpirePeriod = 0;
    site->ExpireTimes.SetNull();
  }
}

void SetPhpVersion(Session& ses, const SiteCursor& site) {
  const std::string mode = site->PhpMode;
  const bool cgi = mode == "php_mode_cgi" || mode == "php_mode_fcgi_apache";
  if (!site->Php) {
    site->PhpCgiVersion = "native";
  } else if (HasFeature("altphp")) {
    if (cgi) site->PhpCgiVersion = ses.Param("php_cgi_version");
    if (mode == "php_mode_mod") site->PhpCgiVersion = ses.Param("php_apache_version");
    if (mode == PhpModeFpm) site->PhpCgiVersion = ses.Param("php_fpm_version");
  } else if (HasFeature("php_cl")) {
    const char* other = mode == "php_mode_lsapi" ? "php_lsapi_version" : "php_native_version";
    site->PhpCgiVersion = ses.Param(cgi ? "php_cloudlinux_version" : other);
  } else {
    Override(ses, site->PhpCgiVersion, "native");
  }
}

void Describe(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  ses.SetIParam("owner", owner->Id);
  ses.SetParam("uid", owner->Uid);
  ses.SetParam("gid", owner->Gid);
  ses.SetParam("preset", owner->Preset);
  ses.SetParam("home", owner->Home);
  ses.SetParam("docroot", site->DocRoot);
  ses.SetParam("active", site->Active);
  ses.SetParam("enabled", site->Active);
  if (site->Secure && ses.OldValue("secure") == "off") ses.SetIParam("enable_ssl", "on");
  if (ses.OldValue("secure") == "on") ses.SetIParam("old_ssl_port", ses.OldValue("ssl_port"));
  AddFPMInfo(ses, owner->Id);
}

const char Rules[] = R"(RewriteEngine On
RewriteCond %{REQUEST_FILENAME} !-f
RewriteCond %{REQUEST_FILENAME} !-d
RewriteCond %{DOCUMENT_ROOT}/$1/index.php -f
RewriteRule ^((?!wp-)[^/]+)/(?!.*[.](?!(?:html?|xml|txt|json)$)[^/.]*$) /$1/index.php [L]
RewriteCond %{REQUEST_FILENAME} !-f
RewriteCond %{REQUEST_FILENAME} !-d
RewriteCond %{DOCUMENT_ROOT}/index.php -f
RewriteRule !\.ph(p\d*|tml)$ /index.php [L]
)";

/// Where a network of WordPress has its sites in folders, they share its files. On nginx htaccess.php knows that.
std::string ReadableAddresses(const axo_file::safe::Folder& root) {
  const std::string config = "wp-config.php";
  const auto info = root.Info(config);
  if (!info.IsFile() || info.Size() > 1 << 20) return Rules;
  const std::string text = root.GetFile(config).Read(1 << 20);
  const size_t way = text.find("SUBDOMAIN_INSTALL");
  if (way == text.npos || text.substr(way, 30).find("false") == text.npos) return Rules;
  return str::Replace(Rules, "RewriteEngine On\n", R"(RewriteEngine On
RewriteCond %{REQUEST_FILENAME} !-f
RewriteCond %{REQUEST_FILENAME} !-d
RewriteRule ^[\w-]+/(wp-(content|admin|includes)/.*|[^/]+\.php)$ /$1 [L]
)");
}

/// Whether a ".htaccess" says which page answers for addresses that are none. WordPress answers for what others don't.
bool NamesPage(const std::string& text, bool is_wordpress) {
  std::istringstream lines(str::Lower(text));
  for (std::string line; std::getline(lines, line);) {
    const StringVector words = str::Words(line);
    if (words.size() < 2) continue;
    const bool is_rule = words[0] == "rewriterule" || words[0] + words[1] == "errordocument404";
    const std::string page = words[0] == "fallbackresource" ? words[1] : is_rule && words.size() > 2 ? words[2] : "";
    const auto names = [&page](const char* part) { return page.find(part) != page.npos; };
    if (!names("://") && (names("index.php") || (!is_wordpress && (names(".php") || names(".htm"))))) return true;
  }
  return false;
}

/// nginx hands out pages and pictures whatever its .htaccess files say, and without PHP all else, too. Plug-ins keep
/// orders and dumps in folders that one closes: those stay so when a site leaves Apache.
void KeepFoldersClosed(const Session& ses, const SiteCursor& site, const UserCursor& owner) {
  const bool stays = site->ApacheUsed || site->Cgi || !HasFeature("nginx");
  if (ses.OldValue("apache_used") == "on" && !stays) RepairDirAccess(site->Name, owner);
}

/// Leaves the site one row of that table for each wanted value, and returns the values that it had.
template <class Table, class Column>
StringSet StoreValues(const SiteCursor& site, Column Table::*column, StringSet wanted) {
  const auto cache = tvo_db::GetCache();
  const auto row = cache->Get<Table>();
  Column& value = (*row).*column;
  StringSet before;
  const auto stored =
      cache->Query("SELECT id, " + value.info().name + " FROM " + row->name() + " WHERE webdomain=" + site->Id);
  for (; !stored->Eof(); stored->Next()) {
    before.insert(stored->AsString(1));
    if (wanted.erase(stored->AsString(1))) continue;
    row->Assert(stored->AsString(0));
    row->Delete();
  }
  for (const auto& text : wanted) {
    row->New();
    row->WebDomain = site->Id;
    value = text;
    row->Post();
  }
  return before;
}

void StoreAliases(Session& ses, const SiteCursor& site) {
  auto names = str::Split<StringSet>(ses.Param("aliases"), " ");
  names.erase(site->Name);
  ses.SetParam("aliases", str::Join(names, " "));
  names.insert(site->Name);
  StoreValues(site, &Alias::Name, names);
}

void StoreAddresses(Session& ses, const SiteCursor& site, const std::string& list) {
  const auto addresses = str::Split<StringSet>(list, " ");
  const StringSet before = StoreValues(site, &IPAddr::Value, addresses);
  const std::string old_list = str::Join(before, " ");
  std::string freed;
  for (const auto& ip : before)
    if (!addresses.contains(ip)) str::inpl::Append(freed, ip, " ");
  AXO_DEBUG(logger, "old_ipaddrs = '%s', ipaddrs = '%s', ip_to_free = '%s'", old_list.c_str(), list.c_str(),
            freed.c_str());

  // Only a site that had HTTPS has held its port.
  const std::string old_port = ses.IParam("old_ssl_port");
  std::string unused = ActionWebDomain::GetUnusedIp(freed);
  if (!old_port.empty()) str::inpl::Append(unused, ActionWebDomain::GetUnusedBind(old_list, old_port), " ");
  if (!unused.empty()) ses.SetIParam("unused_bind", unused);
  ses.SetIParam("listen_on", web::ListenList(list, "80"));
  ses.SetIParam("old_listen_on", web::ListenList(old_list, "80"));
  ses.SetIParam("listen_ips", str::Join(addresses, " "));
  ActionWebDomain::CheckSslPort(site, before, addresses, old_port);

  // Any user can occupy a high port before the web server has opened it, which then fails to reload, for everybody. And
  // a mail server that is just being started anew would not get its own back. That the server has lost an address is
  // nothing that he has asked for.
  const std::string port = site->SslPort;
  StringVector server;
  tvo_api::GetIpAddrList(server);
  const bool moved = std::ranges::any_of(before, [&](const auto& ip) { return !std::ranges::count(server, ip); });
  // In the list of addresses a click takes all others away.
  const auto is_old = [](const std::string& ip) { return ip.find(':') == ip.npos; };
  if (const auto ip = std::ranges::find_if(server, is_old);
      ip != server.end() && addresses != before && std::ranges::none_of(addresses, is_old))
    ses.NewBanner("webdomain_ipv6_only", Session::Banner::Warning)
        .SetParam("domain", str::puny::Decode(site->Name))
        .SetParam("ip", *ip);
  const bool held = port == old_port && (moved || std::ranges::includes(before, addresses));
  // At the panel's port, where that listens on some addresses only, a site would get its log-ins.
  const bool may =
      tvo_api::PanelPorts().contains(str::Int(port)) ? tvo_api::MayGiveServersName(ses) : tvo_api::MayGiveNames(ses);
  if (site->Secure && !held && port != DefaultValue("ssl_port") && !may)
    throw axo_err::Value("ssl_port", port, "site_own_port", "");

  // A default site answers for bare addresses in the panel's place: on others than it was given it is an ordinary one.
  if (site->Foreground && !moved && !std::ranges::includes(before, addresses) && !tvo_api::MayGiveServersName(ses)) {
    Override(ses, site->Foreground, "off");
    site->Post();
  }
}

/// While "Software" replaces the web servers all sites are down, and the panel knows the next ones only when it starts
/// anew. The old one would take the ports that they need. One that is down among others only failed to come back.
void RefuseWhileServersChange(const Session& ses, const SiteCursor& site, bool is_down) {
  if (web::BulkChange::IsOn() || ses.IHas("handed_from") || !axo_file::Exists(tvo_features::UnfinishedFile)) return;
  const auto others = "SELECT dropped_down FROM webdomain WHERE id<>? ORDER BY dropped_down='on' LIMIT 1";
  if (is_down || tvo_db::GetCache()->Query(others, site->Id)->Str() == "on")
    throw axo_err::Error("web", "servers_are_replaced");
}

// An address has one site that answers for unknown names.
void DisplaceForegroundSites(Session& ses, const SiteCursor& site) {
  const std::string id = site->Id;
  const auto other = tvo_db::GetCache()->Query(
      "SELECT DISTINCT w1.name, w1.name_idn FROM webdomain AS w1 LEFT JOIN webdomain_ipaddr AS ip1 ON ip1.webdomain = "
      "w1.id WHERE w1.foreground = 'on' AND w1.id <> " +
      id + " AND exists(SELECT ip2.id FROM webdomain_ipaddr AS ip2 WHERE ip2.webdomain = " + id +
      " AND ip2.value = ip1.value)");
  std::string displaced;
  for (; !other->Eof(); other->Next()) {
    str::inpl::Append(displaced, other->AsString(1), ", ");
    tvo_api::Submit(ses, "webdomain.edit", {{"foreground", "off"}, {"elid", other->AsString(0)}});
  }
  if (displaced.empty()) return;
  ses.NewBanner("webdomain_foreground_off", Session::Banner::Warning)
      .SetParam("domain", str::puny::Decode(site->Name))
      .SetParam("value", displaced);
}

/// Where a site lies is settled when it is made. Who moves in may have the site here: it follows his files. But it
/// doesn't leave a folder of theirs, unless that is empty: what lies beside it may be for nobody.
void ChoosePlace(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  const bool moves = ses.Checked("skip_wwwskel") && !site->IsNew();
  const bool is_empty = site->IsNew() || (moves && DropFirstPage(site, owner));
  if (!is_empty && !(moves && ses.Checked("follows_files"))) return;
  const std::string before = site->DocRoot, root = ChooseDocRoot(owner, site->Name, str::Trim(ses.Param("home")));
  if (before == root || (!is_empty && before.starts_with(root + "/"))) return;
  site->DocRoot = root;
  if (moves) web::RewriteAllChildren(ses);  // Apache knows protected folders by their whole path
}

}  // namespace

void KeepReadableAddresses(const axo_file::safe::Folder& root, const UserCursor& owner) {
  const std::string name = ".htaccess", mark = "\xEF\xBB\xBF";
  const auto info = root.Info(name);
  if (info.IsMissed()) new axo_job::safe::CreateFile(root, name, ReadableAddresses(root), OwnedBy(owner, 0644));
  if (!info.IsFile() || info.Size() > 1 << 20) return;
  const std::string old = root.GetFile(name).Read(1 << 20);
  std::string text = old.substr(old.starts_with(mark) ? mark.size() : 0);  // of some editors, with which Apache fails
  if (!NamesPage(text, root.Info("wp-load.php").IsFile())) text += "\n" + ReadableAddresses(root);
  if (text != old) PutAtOnce(root, name, text, owner, info.GetAttrs().mode());
}

void ActionWebDomain::TableSet(Session& ses, const Record& site) const {
  web::LockConfig();  // the owner of a new one may just be suspended
  const UserCursor owner = site->IsNew() ? ChooseOwner(ses, ses.Param("owner")) : GetOwner(site);
  ChoosePlace(ses, site, owner);
  if (site->IsNew()) {
    site->User = owner->Id;
    if (!owner->Active || ses.Checked("awaits_files")) {  // it rests and wakes with him, or by "webdomain.wake"
      site->Active = false;
      site->IntSuspend = true;
    }
  } else if (ses.Checked("datapass")) {
    KeepToRights(ses, site, owner);
  }
  const bool is_new = site->IsNew(), was_down = site->DroppedDown;
  site->DroppedDown = false;
  Reconcile(ses, site);
  SetPhpVersion(ses, site);

  // These two count sites as they were: a bind that only this save asks for is a new one.
  Describe(ses, site, owner);
  const std::string addresses = GetIpAddrs(ses);
  if (addresses.empty()) throw axo_err::Error("web", "ipaddrs");

  site->Post();
  if (is_new || was_down) RefuseWhileServersChange(ses, site, was_down);
  CheckNames(ses, site->Id, owner);  // once more: only now no other request can take one
  CheckLimits(ses, site, owner);
  StoreAliases(ses, site);
  StoreAddresses(ses, site, addresses);

  tvo_api::NoteUnfinished("webdomain", site->Name);
  const auto root = ObtainDocRoot(site, owner, ses.Checked("skip_wwwskel"));
  PrepareStatistics(ses, site, owner, root);
  const bool had_fpm = ses.OldValue("php") == "on" && ses.OldValue("php_mode") == PhpModeFpm;
  if (had_fpm && site->Php && site->PhpMode != PhpModeFpm) KeepReadableAddresses(root, owner);
  KeepFoldersClosed(ses, site, owner);
  if (site->Secure) ObtainCertificate(ses, site, owner);
  if (!site->Secure && ses.OldValue("secure") == "on" && ses.OldValue("hsts") == "on")
    ses.NewBanner("webdomain_hsts", Session::Banner::Warning).SetParam("domain", str::puny::Decode(site->Name));
  AXO_DEBUG(logger, "foreground %s %s", ses.Checked("foreground") ? "true" : "false",
            site->Foreground ? "true" : "false");
  if (site->Foreground && ses.auth.level() >= axo_access::Admin) DisplaceForegroundSites(ses, site);
  ses.NewNode("docroot", site->DocRoot);
}

}  // namespace tvopriv_action_webdomain
