/*
 * Writes the FTP logins, certificates and web sites into the metadata, out of what reading the
 * backup has left in sites_, docroots_ and cp_. ConvertSSL has to run before ConvertWebDomain,
 * because it fills certificates_, where a site finds its certificate. Such look-ups go by the name
 * in the backup, while site.name is the one that the new panel gets.
 */
#include <backup_common/convert/unpack.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>

#include "cpanel.h"

namespace {

axo_log::Module logger("backup2_from_cpanel", "panvera");

constexpr size_t LongestLogin = 64;

/// Makes a login different from those before it, by a number at its end.
std::string Unique(std::string login, const StringSet& used) {
  login.resize(std::min(login.size(), LongestLogin));
  // Leaves room for one digit after 63 characters. A login of 64 that is taken becomes its first
  // 63 and "1"; with "10" that would be 65, so keep drops to 62 and the result has 64 again. The
  // cut thus falls on the login and not on the number.
  size_t keep = LongestLogin - 1;
  for (int number = 1; used.contains(login); ++number) {
    const std::string end = std::to_string(number);
    std::string next = login.substr(0, keep) + end;
    if (next.size() > LongestLogin) next = login.substr(0, --keep) + end;
    login = next;
  }
  return login;
}

/// Key, certificate and chain stand in one file.
convert::Certificate Split(const std::string& name, const std::string& text) {
  convert::Certificate parts{.name = name};
  for (size_t at = text.find("-----BEGIN "); at != std::string::npos;) {
    const size_t next = text.find("-----BEGIN ", at + 1);
    const std::string part = text.substr(at, next == std::string::npos ? next : next - at);
    // The first line of a part tells its kind, and "BEGIN RSA PRIVATE KEY" counts as a key too. Of
    // the others the first is taken as the certificate and the later ones join the chain, so their
    // order in the file matters.
    if (part.substr(0, part.find('\n')).find("PRIVATE KEY") != std::string::npos)
      parts.key = part;
    else
      (parts.certificate.empty() ? parts.certificate : parts.chain) += part;
    at = next;
  }
  return parts;
}

}  // namespace

void CpanelConv::ConvertFtpUser() {
  AXO_LOG(logger, INFO, "Convert ftp user");
  const axo_xml::XmlNode list = convert::AddList(meta_root_, "ftp.user");
  StringSet used;
  for (std::string line : convert::ReadLines(backup_, "proftpdpasswd")) {
    std::string login = str::GetWord(line, ':');
    AXO_LOG(logger, EXTINFO, "Process: '%s'", login.c_str());
    if (const size_t domain = login.rfind('@'); domain != std::string::npos)
      login = User() + "_" + login.substr(0, domain);
    login = Unique(login, used);
    const std::string hash = str::GetWord(line, ':');
    if (hash.empty() || hash == "*") {  // "ftp" and "anonymous" have that
      AXO_LOG(logger, WARNING, "Ftp user '%s' has empty password. Skip", login.c_str());
      continue;
    }
    for (int ids_and_comment = 0; ids_and_comment < 3; ++ids_and_comment) str::GetWord(line, ':');
    std::string home = str::GetWord(line, ':');
    // "/home/acct/public_html/shop.test" loses the old home, is followed through links, and
    // docroots_ makes "/www/shop.test" of it. The home itself leaves an empty path, for which "/"
    // is written below.
    convert::UpdateDocrootPath({{old_home_, ""}}, home);
    home = convert::NewPlace(docroots_, BehindLinks(old_home_, home));
    for (const char* logs : {"usr/local/apache/domlogs/", "etc/apache2/logs/domlogs/"})
      str::inpl::Replace(home, logs + cp_user_, "logs");

    const axo_xml::XmlNode user = convert::AddElem(list, "ftp.user.edit", login);
    convert::AddParam(user, "name", login);
    convert::AddParam(user, "passwd", hash);
    convert::AddParam(user, "home", home.empty() ? "/" : home);
    convert::AddParam(user, "hash", "on");
    // Not done before, so a skipped line leaves its name free for a later user.
    used.insert(login);
  }
}

void CpanelConv::ConvertSSL() {
  AXO_LOG(logger, INFO, "Convert SSL cert and CSR");
  const axo_xml::XmlNode certificates = convert::AddList(meta_root_, "sslcert"),
                         requests = convert::AddList(meta_root_, "sslcert.csr");
  const auto add = [&](const convert::Certificate& given) {
    AXO_LOG(logger, EXTINFO, "Process: '%s'", given.name.c_str());
    convert::AddCertificate(certificates, requests, given);
    // A signing request brings no certificate, and ConvertWebDomain mustn't find its name here.
    if (given.request.empty()) certificates_[given.name] = given.certificate;
  };
  for (std::string name : convert::Names(backup_, "apache_tls")) {
    const auto given = Split(name, Text("apache_tls/" + name));
    // The name is that of a file in the archive, so it has to prove a domain, and a server can't
    // use a certificate without its key.
    if (test::Domain(name) && !given.certificate.empty() && !given.key.empty()) add(given);
  }
  // As older versions have them.
  for (const std::string& file : convert::Names(backup_, "sslcerts")) {
    std::string name = file.substr(0, file.rfind('.'));
    const auto text = [&](const std::string& path) { return convert::ReadText(backup_, path); };
    if (str::EndsWith(file, ".csr")) {
      add({.name = name, .key = text("sslkeys/" + name + ".key"), .request = text("sslcerts/" + file)});
    } else if (str::EndsWith(file, ".crt") && test::Domain(name) && !certificates_.contains(name)) {
      add({.name = name,
           .key = text("sslkeys/" + name + ".key"),
           .certificate = text("sslcerts/" + file),
           .chain = text("sslkeys/" + name + ".cabundle")});
    }
  }
}

void CpanelConv::ConvertWebDomain() {
  AXO_LOG(logger, INFO, "Convert Web domain");
  const axo_xml::XmlNode list = convert::AddList(meta_root_, "webdomain");
  // Begins with the main address, which Init has added already. The insert below then lets a
  // further one through once, however many sites share it.
  StringSet addresses{cp_["IP"]};
  for (const auto& [name, site] : sites_) {
    AXO_LOG(logger, EXTINFO, "Process %s", name.c_str());
    const auto setting = [&site = site](const std::string& key) {
      const auto found = site.settings.find(key);
      return found == site.settings.end() ? "" : found->second;
    };
    std::string ip6 = setting("ipv6");
    if (!test::Ip6(ip6)) ip6.clear();
    for (const std::string& address : {setting("ip"), ip6})
      if (!address.empty() && addresses.insert(address).second) AddAddress(address);

    auto aliases = str::Split<StringVector>(setting("serveralias"), " ");
    const std::string own = str::Replace(name, "_wildcard_", "*");
    // Taken out and put in at the front, so that it stands there once. For a plain site it equals
    // site.name and goes again below, while for "shop.test" the subdomain "shop.main.test" stays
    // as the first alias.
    std::erase(aliases, own);
    aliases.insert(aliases.begin(), own);
    std::erase(aliases, site.name);
    convert::Site made{.name = site.name,
                       .aliases = str::Join(aliases, " "),
                       .addresses = str::Append(setting("ip"), ip6, " "),
                       // Of an added domain there, it names the subdomain behind that.
                       .email = str::Replace(setting("serveradmin"), "@" + name, "@" + site.name),
                       .certificate = certificates_.contains(name) ? name : "",
                       .only_https = setting("ssl_redirect") == "1",
                       .home = site.folder,
                       // As there: many an old site begins with one of the last.
                       .start_pages =
                           "index.php index.shtml index.html index.htm default.html default.htm home.html "
                           "home.htm",
                       .php = true,  // as all sites there
                       .cgi = setting("hascgi") == "1"};
    if (const std::string version = setting("phpversion"); convert::IsOldPhp(version))
      Missing("phpversions", site.name + ": " + version);
    // The HTTPS settings have a file of their own, such as "main.test_SSL", which ReadSites passes
    // over.
    if (const std::string port = ReadSettings(name + "_SSL")["port"]; !port.empty()) made.ssl_port = port;
    if (!made.certificate.empty()) convert::AddRenewal(List("sslcert"), made, certificates_[made.certificate]);
    const axo_xml::XmlNode elem = convert::AddSite(list, made);
    if (!home_.empty() && !site.docroot.empty())
      CloseFolders(elem, {setting("homedir"), home_}, site.docroot, docroots_);
  }
}
