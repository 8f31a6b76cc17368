#include <core/feature/catalog/change.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <web/panel_host.h>
#include <web/web_misc.h>
#include <web/web_server.h>

#include <cstring>
#include <regex>
#include <sstream>
#include <vector>

namespace web {
namespace {

using axo_file::ConcatPath;

const struct Place {
  const char *server, *folder, *file, *source;
  const char *between, *between_tls;  // its addresses
  std::string (*protocols)();
} Places[] = {
    // Both are read before the sites, and Apache's behind the "Default site".
    {"nginx", "nginx-conf.d", "panel-host.conf", "nginx-panel-host.conf", ";\n\tlisten ", " ssl;\n\tlisten ",
     [] { return axo_cf::GetParam("SSLSecureProtocols"); }},
    {"apache", "apache-vhosts-default", "~panel-host.conf", "apache2-panel-host.conf", " ", " ", GetSecureProtos},
};

const Place& PlaceOf(const WebServer& server) {
  for (const auto& place : Places)
    if (!std::strcmp(place.server, server.name)) return place;
  throw axo_err::Missed("webserver", server.name);
}

std::string FileOf(const Place& place) {
  return ConcatPath(GetValidConfPath(place.folder), place.file);
}

bool Write(const std::string& file, const std::string& text, int mode) {
  if (axo_file::ReadE(file) == text) return false;
  const axo_file::Attrs attrs(mode);
  new axo_job::CreateFile(file, text, &attrs);
  return true;
}

std::string CertificateFile() {
  return ConcatPath(axo_file::GetCurrentDir(), "etc/panel-host.pem");
}

/// That of the panel, with its key. A copy: the web servers wouldn't start if it went away.
bool PutCertificate() {
  const std::string file = CertificateFile();
  std::string text = tvo_api::PanelCertificate();
  if (text.empty() && !axo_file::Exists(file)) {  // the front server hasn't run yet
    axo_crypto::SelfSignCert own(2048);
    own.AddToSubject("CN", axo_net::GetHostName().substr(0, 64)).SetNotAfter(3650).Sign();
    text = axo_crypto::x509::Encode(own) + axo_crypto::pem_private::Encode(own.key());
  }
  return !text.empty() && Write(file, text, 0600);
}

/// The server's name, unless a site has been given it.
std::string OwnName() {
  const std::string name = str::Lower(axo_net::GetHostName());
  const auto site = tvo_db::GetCache()->Query("SELECT 1 FROM webdomain_alias WHERE name=?", name);
  return name.empty() || !site->Eof() ? "panel.invalid" : name;
}

struct Addresses {
  StringSet plain, tls;
};

/// The single addresses on which another program than nginx listens at that port. Without `programs` nginx counts too.
StringSet Listeners(const std::string& port, bool programs) {
  StringSet held;
  axo_proc::Execute ss({"ss", programs ? "-Hltnp" : "-Hltn", "sport", "=", ":" + port}, axo_proc::Execute::OutPipe);
  // LISTEN 0 511 192.0.2.1:443 0.0.0.0:* users:(("openvpn",pid=7,fd=6))
  for (auto& line : str::Split<StringVector>(ss.Str(), "\n")) {
    std::string address;
    for (int column = 0; column < 4; ++column) address = str::GetWord(line);
    if (address.find_first_of("*[") && !address.starts_with("0.0.0.0:") && line.find("\"nginx\"") == line.npos)
      held.insert(address);
  }
  return held;
}

/// The single addresses that nginx's host has at that port; none when it has a wildcard.
StringSet SingleAddresses(const std::string& port) {
  StringSet single;
  std::istringstream words(axo_file::ReadE(FileOf(Places[0])));
  for (std::string word; words >> word;)
    if (word = str::CGetWord(word, ';'); word.ends_with(":" + port)) single.insert(word);
  return single.contains("*:" + port) ? StringSet() : single;
}

/// "*:443", or this server's single addresses where another program has that port on some: nginx doesn't start with a
/// wildcard then.
StringSet EveryAddress(const std::string& port) {
  // To name the programs, ss looks at every open file of the server: the logs of all sites, in each worker. There is
  // nobody to name where nginx has the wildcard.
  StringSet held = Listeners(port, false);
  if (!held.empty()) held = Listeners(port, true);
  if (held.empty()) {
    // At a boot that program may come later than the panel. nginx takes no wildcard beside its own addresses, so it
    // would be restarted, and not start any more.
    const StringSet single = SingleAddresses(port);
    return single.empty() ? StringSet{"*:" + port} : single;
  }
  StringSet free;
  StringVector own;
  tvo_api::GetIpAddrList(own);
  for (const auto& ip : own)
    if (ip.find(':') == std::string::npos && !held.contains(ip + ":" + port)) free.insert(ip + ":" + port);
  return free.empty() ? StringSet{"*:" + port} : free;
}

Addresses AddressesOf(const WebServer& server) {
  if (!std::strcmp(server.name, "apache") && tvo_api::HasFeature("nginx"))
    return {{axo_cf::GetParam("BackendBind")}, {"*:443"}};
  const bool shares = !std::strcmp(server.name, "apache");  // these are hosts' addresses, and open no port
  Addresses addresses{shares ? StringSet{"*:80"} : EveryAddress("80"),
                      shares ? StringSet{"*:443"} : EveryAddress("443")};
  // Dropped sites come back one by one. Without their addresses the first one that is back would get the visitors of
  // all others there, with their cookies and passwords. A port of their own may be another program's by now.
  const auto row = tvo_db::GetCache()->Query(
      "SELECT DISTINCT i.value, CASE WHEN w.dropped_down='off' OR w.ssl_port='443' THEN w.secure ELSE 'off' END, "
      "w.ssl_port FROM webdomain w JOIN webdomain_ipaddr i ON i.webdomain=w.id");
  for (; !row->Eof(); row->Next()) {
    const std::string ip = DecorateIp(row->AsString(0));
    addresses.plain.insert(ip + ":80");
    if (row->AsString(1) == "on") addresses.tls.insert(ip + ":" + row->AsString(2));
  }
  return addresses;
}

/// Apache refuses these lines of an administrator's when it reads them again.
bool CanBeReadTwice(const std::string& text) {
  return text.find("WSGIDaemonProcess ") == text.npos && text.find("Listen ") == text.npos;
}

/// Apache takes the first host that matches: a site "shop.example.com" has to come before "*.example.com" of another.
std::string SitesBelowWildcards() {
  const std::string names =
      "SELECT a.name, w.name, u.name FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain "
      "JOIN users u ON u.id=w.users WHERE w.dropped_down='off'";
  StringMap wildcards;
  auto row = tvo_db::GetCache()->Query(names + " AND a.name LIKE '*%'");
  for (; !row->Eof(); row->Next()) wildcards[row->AsString(0)] = row->AsString(1);
  if (wildcards.empty()) return {};
  std::string lines;
  row = tvo_db::GetCache()->Query(names + " ORDER BY LENGTH(w.name) DESC, w.name");
  for (; !row->Eof(); row->Next()) {
    const std::string name = row->AsString(0), site = row->AsString(1);
    const std::string file = ConcatPath(axo_cf::GetPath("apache-vhosts"), row->AsString(2), site);
    const std::string line = "IncludeOptional " + file + "\n";
    for (auto dot = name.find('.'); dot != name.npos; dot = name.find('.', dot + 1)) {
      const auto wide = wildcards.find("*" + name.substr(dot));
      if (wide == wildcards.end() || wide->second == site || lines.find(line) != lines.npos) continue;
      if (CanBeReadTwice(axo_file::ReadE(file))) lines += line;
    }
  }
  return lines;
}

/// The hosts of the site that is called like the server, once more where Debian's /etc/hosts leads that name:
/// applications call their own site, as WordPress does for its jobs. nginx has that address in the site's file.
std::string OwnPlace() {
  const auto row = tvo_db::GetCache()->Query(
      "SELECT u.name, w.name FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain JOIN users u ON u.id=w.users "
      "WHERE w.dropped_down='off' AND a.name=?",
      str::Lower(axo_net::GetHostName()));
  if (row->Eof() || tvo_api::HasFeature("nginx")) return {};
  const std::string file = ConcatPath(axo_cf::GetPath("apache-vhosts"), row->AsString(0), row->AsString(1));
  const std::string text = axo_file::ReadE(file);
  if (!CanBeReadTwice(text)) return {};
  // What they name, such as a certificate, may go with the site.
  std::string hosts = "<IfFile " + QuotePath(file) + ">\n";
  bool is_host = false;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    const std::string start = str::Trim(line);  // an administrator may have commented a host out
    if (start.starts_with("<VirtualHost ")) {
      is_host = true;
      line = std::regex_replace(line, std::regex("<VirtualHost [^>]*:"), "<VirtualHost 127.0.1.1:");
    }
    if (is_host) hosts += line + "\n";
    if (start.starts_with("</VirtualHost>")) is_host = false;
  }
  return hosts + "</IfFile>\n";
}

std::vector<WebServer> servers;

/// Whether "Software" has still to bring sites back. With hundreds that takes minutes, and search engines drop what is
/// not found.
bool AreSitesComing() {
  return axo_file::Exists(tvo_features::UnfinishedFile) &&
         !tvo_db::GetCache()->Query("SELECT 1 FROM webdomain WHERE dropped_down='on'")->Eof();
}

void Renew() {
  LockConfig();
  const bool certified = PutCertificate();  // which all of them show
  for (const auto& server : servers) {
    if (!PutPanelHost(server) && !certified) continue;
    server.test(FileOf(PlaceOf(server)));
    server.ReloadOnCommit();
  }
}

struct EventServersChanged : tvo_api::Event {
  EventServersChanged() : Event("webreconfigure.webserver", "panel_host", After, "") {}
  void AfterExecute(tvo_api::Session&) const override { Renew(); }
};

/// The last site of an address may have gone with him.
struct EventUserGone : tvo_api::Event {
  EventUserGone() : Event("user.delete", "panel_host", After, "") {}
  void AfterExecute(tvo_api::Session&) const override { Renew(); }
};

/// Programs such as certbot renew the panel's certificate while it runs.
struct EventCertificate : tvo_api::Event {
  EventCertificate() : Event("sslcert.endings", "panel_host", After, "") {}
  void AfterExecute(tvo_api::Session&) const override {
    LockConfig();
    if (!PutCertificate()) return;
    for (const auto& server : servers) server.ReloadOnCommit();
  }
};

/// The server's name or certificate may be another one.
class AtStart : public axo_thread::SafeThread {
  void Process() override { Renew(); }
};

TVO_MODULE(panel_host, "web_last periodic") {
  new EventServersChanged;
  new EventUserGone;
  new EventCertificate;
  axo_thread::GetAutoThreadList().Start("", AtStart());
}

}  // namespace

void KeepPanelHost(const WebServer& server) {
  servers.push_back(server);
}

bool PutPanelHost(const WebServer& server, bool all_are_back) {
  const Place& place = PlaceOf(server);
  const Addresses addresses = AddressesOf(server);
  std::string source = axo_file::Read(ConcatPath("etc/templates/default", place.source));
  if (!all_are_back && AreSitesComing())
    source = str::Replace(
        source, {{" 404 \"", " 503 \""}, {"There is no site here.", "This site will be back in a few minutes."}});
  const std::string text = str::Replace(source, {{"__NAME__", OwnName()},
                                                 {"__ADDRESSES__", str::Join(addresses.plain, place.between)},
                                                 {"__TLS_ADDRESSES__", str::Join(addresses.tls, place.between_tls)},
                                                 {"__PROTOCOLS__", place.protocols()},
                                                 {"__CIPHERS__", axo_cf::GetParam("SSLSecureChiphers")},
                                                 {"__CERTIFICATE__", CertificateFile()},
                                                 {"__APACHE__", str::OnOff(tvo_api::HasFeature("apache"))},
                                                 {"__SITES_BELOW_WILDCARDS__", SitesBelowWildcards()},
                                                 {"__OWN_PLACE__", OwnPlace()},
                                                 {"__BACKEND__", axo_cf::GetParam("BackendBind")}});
  PutCertificate();
  return Write(FileOf(place), text, 0600);  // as the sites' files
}

void ClosePanelHost(const WebServer& server) {
  const Place& place = PlaceOf(server);
  const std::string text = axo_file::Read("etc/templates/default/nginx-closed-host.conf");
  Write(FileOf(place), str::Replace(text, "__ADDRESSES__", str::Join(AddressesOf(server).plain, place.between)), 0644);
}

}  // namespace web
