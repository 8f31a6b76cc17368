#include <libaxo/axocrypto.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <ctime>

#include "plesk.h"

namespace {

using axo_xml::XmlNode;

axo_log::Module logger("main", "panvera");

/// Where Plesk has a domain's main site if the dump doesn't tell.
constexpr char UsualRoot[] = "httpdocs";

std::string Ascii(const std::string& name) {
  return str::puny::TryEncode(name).value_or(name);
}

bool HasEnded(const std::string& certificate) {
  try {
    return long(axo_crypto::x509::Decode(certificate).GetNotAfter()) <= std::time(nullptr);
  } catch (const axo_err::Error&) {  // nobody can use it
    return true;
  }
}

/// Whether it is valid for all of these domains.
bool Covers(const std::string& certificate, const std::vector<XmlNode>& domains) {
  try {
    StringMap extensions = axo_crypto::x509::Decode(certificate).GetExtensions();
    const std::string names = extensions["subjectAltName"] + ",";
    return std::ranges::all_of(domains, [&names](const XmlNode& domain) {
      const std::string host = domain.GetProp("name"), above = host.substr(host.find('.') + 1);
      return names.find("DNS:" + host + ",") != names.npos || names.find("DNS:*." + above + ",") != names.npos;
    });
  } catch (const axo_err::Error&) {
    return false;
  }
}

}  // namespace

std::vector<XmlNode> PleskConv::Sites() const {
  std::vector<XmlNode> sites = FindAll(domain_->node, "phosting/sites/site");
  sites.insert(sites.begin(), domain_->node);
  return sites;
}

/// All but the usual name, which each site has.
std::vector<XmlNode> PleskConv::Aliases(const XmlNode& site) {
  std::vector<XmlNode> aliases = FindAll(site, "preferences/domain-alias");
  std::erase_if(aliases, [&](const XmlNode& alias) { return alias.GetProp("name") == "www." + site.GetProp("name"); });
  return aliases;
}

std::string PleskConv::RootOf(const XmlNode& site) const {
  std::string root = Find(site, "phosting").GetProp("www-root");
  if (root.empty() || convert::IsTooDeep(root)) root = site == domain_->node ? UsualRoot : site.GetProp("name");
  return axo_file::GoodPath("/" + root);
}

void PleskConv::ReadSites() {
  addresses_.clear();
  for (const XmlNode& ip : FindAll(domain_->node, "properties/ip"))
    for (const XmlNode& address : FindAll(ip, "ip-address")) {
      addresses_.push_back(str::Trim(address.Str()));
      if (old_addresses_.insert(addresses_.back()).second) AddAddress(addresses_.back());
    }
  docroots_.clear();
  one_stays_ = false;
  const std::string files = UserFiles();
  StringSet accounts, roots;
  sites_.clear();
  // Of several sites with one folder the first one keeps it.
  for (const XmlNode& site : Sites()) {
    sites_.insert(site.GetProp("name"));
    if (!Find(site, "phosting")) continue;
    const std::string root = RootOf(site);
    roots.insert(root);
    if (!files.empty() && StaysThere(files, root))
      one_stays_ = true;
    else
      docroots_.emplace(root, "/www/" + site.GetProp("name"));
  }
  for (const XmlNode& site : Sites())
    for (const char* path : {"databases/database/dbuser", "databases/dbusers/dbuser",
                             "phosting/applications/sapp-installed/database/dbuser"})
      for (const XmlNode& user : FindAll(site, path))
        if (PlainText(Find(user, "password")).empty()) accounts.insert(user.GetProp("name"));
  passwords_ = files.empty() ? StringMap() : FindPasswords(files, roots, accounts);
}

std::string PleskConv::PlaceOf(const std::string& root) const {
  const std::string place = convert::NewPlace(docroots_, root);
  return place == root ? "/" + domain_->node.GetProp("name") + root : place;
}

void PleskConv::ConvertDns(const XmlNode& site) {
  const std::string name = site.GetProp("name");
  const XmlNode zone = Find(site, site.Name() == "domain-alias" ? "dns-zone" : "properties/dns-zone");
  // Its records stand in the zone of the site above, where one of its own would hide them.
  for (std::string above = name; !zone && !above.empty();)
    if (str::GetWord(above, '.'); sites_.contains(above)) return;
  AXO_LOG(logger, INFO, "Convert domain '%s'", name.c_str());
  const XmlNode domain = convert::AddElem(List("domain"), "domain.edit", name);
  convert::AddParam(domain, "ip", addresses_.empty() ? "" : addresses_.front());
  convert::AddParam(domain, "name", name);
  if (!zone) return;  // the panel makes one with the usual records

  const XmlNode records = convert::AddList(domain, "domain.record");
  std::string ttl;
  for (const XmlNode& param : FindAll(zone, "dns-zone-param"))
    if (param.GetProp("name") == "refresh") ttl = param.GetProp("value");
  convert::AddSoa(records, zone.GetProp("email"), ttl);
  for (const XmlNode& record : FindAll(zone, "dnsrec")) {
    // The old server itself. Behind a router it knows only its inner address, and the world goes by this one.
    if (record.GetProp("src") == "ipv4." + name + ".") AddAddress(record.GetProp("dst"));
    convert::AddRecord(
        records, name,
        {.name = Ascii(record.GetProp("src")),
         .type = record.GetProp("type"),
         .before = record.GetProp("opt"),
         .target = record.GetProp("type") == "TXT" ? record.GetProp("dst") : Ascii(record.GetProp("dst"))},
        policies_);
  }
}

std::vector<XmlNode> PleskConv::Certificates(const XmlNode& site) const {
  std::vector<XmlNode> certificates = FindAll(site, "certificates/certificate");
  if (!certificates.empty() || site == domain_->node) return certificates;
  certificates = FindAll(domain_->node, "certificates/certificate");
  // Each site looks at them all, and a stranger can have thousands of both.
  constexpr long most = 10;
  if (std::ssize(certificates) > most) certificates.erase(certificates.begin(), certificates.end() - most);
  std::erase_if(certificates,
                [&](const XmlNode& certificate) { return !Covers(TextOf(certificate, "certificate-data"), {site}); });
  return certificates;
}

void PleskConv::ConvertSSL(const XmlNode& site) {
  AXO_LOG(logger, INFO, "Convert SSL and CRT");
  for (const XmlNode& node : Certificates(site)) {
    convert::Certificate given{.name = CertificateName(site, node),
                               .key = TextOf(node, "private-key"),
                               .certificate = TextOf(node, "certificate-data"),
                               .chain = TextOf(node, "ca-certificate")};
    // Plesk keeps the request of a certificate that has come.
    if (given.certificate.empty()) given.request = TextOf(node, "signing-request");
    if (given.certificate.empty() && given.request.empty()) continue;
    AXO_LOG(logger, EXTINFO, "Process: '%s'", given.name.c_str());
    convert::AddCertificate(List("sslcert"), List("sslcert.csr"), given);
  }
}

/// All users' certificates share their names, and others may have one called "Lets Encrypt" too.
std::string PleskConv::CertificateName(const XmlNode& site, const XmlNode& certificate) const {
  const std::string name = certificate.GetProp("name"), domain = site.GetProp("name");
  return name.find(domain) != std::string::npos && test::Const<&test::FileName>(name) ? name : domain + " " + name;
}

bool PleskConv::IsSuspended(const XmlNode& node) const {
  const XmlNode customer = domains_.front().account;  // of several the first one becomes the user
  StringSet with_customer = customer ? SuspendedBy(customer) : StringSet();
  if (!with_customer.empty()) with_customer.insert("parent");
  return !std::ranges::includes(with_customer, SuspendedBy(node));
}

/// Older dumps only tell whether its owner may change PHP's settings.
bool PleskConv::HasPhp(const XmlNode& site) const {
  const XmlNode scripting = Find(site, "phosting/limits-and-permissions/scripting");
  return scripting ? scripting.GetProp("php") == "true"
                   : Allows("manage_php_settings") || Allows("manage_phosting_php");
}

void PleskConv::ConvertWebDomain(const XmlNode& site) {
  const std::string name = site.GetProp("name");
  AXO_LOG(logger, INFO, "Convert Web domain '%s'", name.c_str());
  convert::Site made{.name = name,
                     .aliases = "www." + name,
                     .addresses = str::Join(addresses_, " "),
                     .php = HasPhp(site),
                     .cgi = Allows("manage_phosting_cgi")};
  // Mostly its owner's, who can have his mail elsewhere: what the site sends as such an address fails its DMARC.
  if (const XmlNode zone = Find(site, "properties/dns-zone"); zone && zone.GetProp("email").ends_with("@" + name))
    made.email = zone.GetProp("email");
  if (const XmlNode scripting = Find(site, "phosting/limits-and-permissions/scripting"); scripting && made.php)
    if (const std::string version = scripting.GetProp("php_handler_id"); convert::IsOldPhp(version))
      Missing("phpversions", name + ": " + version);
  std::string text;
  for (const XmlNode& certificate : Certificates(site)) {
    const std::string next = TextOf(certificate, "certificate-data");
    if (next.empty() || !(text.empty() || HasEnded(text))) continue;  // those of earlier years stand first
    text = next;
    made.certificate = CertificateName(site, certificate);
  }
  for (const XmlNode& alias : Aliases(site)) {
    const std::string other = alias.GetProp("name");
    str::inpl::Append(made.aliases, other, " ");
    if (!other.starts_with("www.")) str::inpl::Append(made.aliases, "www." + other, " ");
    ConvertDns(alias);
  }
  AXO_LOG(logger, EXTINFO, "Domain %s aliases: %s", name.c_str(), made.aliases.c_str());
  const XmlNode hosted = Find(site, "phosting");
  made.only_https = hosted && hosted.GetProp("ssl-redirect") == "true";
  if (hosted) made.home = PlaceOf(RootOf(site)).substr(1);
  if (!text.empty()) convert::AddRenewal(List("sslcert"), made, text);
  const XmlNode elem = convert::AddSite(List("webdomain"), made);
  if (IsSuspended(site) || IsSuspended(domain_->node)) elem.SetProp("active", "off");
  for (const char* forwarding : {"shosting", "fhosting"}) {  // the second one in a frame
    const std::string url = hosted ? "" : str::Trim(TextOf(site, forwarding));
    if (url.empty()) continue;
    const XmlNode redirect =
        convert::AddElem(convert::AddList(elem, "webdomain.redirect"), "webdomain.redirect.edit", "/");
    for (const auto& [field, value] : StringMap{{"path", "/"}, {"status", "302"}, {"url", url}})
      convert::AddParam(redirect, field, value);
  }
  ConvertClosedFolders(site, elem);
  if (const std::string files = hosted ? UserFiles() : ""; !files.empty())
    CloseFolders(elem, {OldHome(), files}, RootOf(site), docroots_);
  // Each name is sent to HTTPS as it stands: the visitors of an alias that the certificate lacks would meet a warning.
  if (!text.empty() && !Covers(text, Aliases(site))) convert::FindParam(elem, "redirect_http").SetContent("off");
}

/// Plesk keeps them in the web server's settings: no file of the customer's tells of them.
void PleskConv::ConvertClosedFolders(const XmlNode& site, const XmlNode& made) const {
  for (const XmlNode& folder : FindAll(site, "phosting/preferences/pdir")) {
    const XmlNode users = convert::AddClosedFolder(made, axo_file::GoodPath("/" + folder.GetProp("name")));
    for (const XmlNode& user : FindAll(folder, "pduser"))
      AddPasswdOrHash(convert::AddFolderUser(users, user.GetProp("name")), Find(user, "password"));
  }
}

void PleskConv::ConvertFtpUser() {
  AXO_LOG(logger, INFO, "Convert ftp user");
  const auto add = [&](const std::string& name, const XmlNode& system, std::string home) {
    AXO_LOG(logger, EXTINFO, "Process: %s", name.c_str());
    const XmlNode user = convert::AddElem(List("ftp.user"), "ftp.user.edit", name);
    convert::AddParam(user, "name", name);
    AddPasswdOrHash(user, system ? Find(system, "password") : XmlNode());
    convert::UpdateDocrootPath({{OldHome(), ""}}, home);
    convert::AddParam(user, "home", convert::NewPlace(docroots_, axo_file::GoodPath("/" + home)));
  };
  // The subscription's own one saw all its folders. Where the main site stays, they go on lying beside it, in a folder
  // of the domain's name. Where they lie among those of others here, it gets that of the main site.
  if (const XmlNode own = Find(domain_->node, "phosting/preferences/sysuser")) {
    const std::string root = RootOf(domain_->node);
    add(own.GetProp("name"), own, IsOnly() ? "" : docroots_.contains(root) ? root : domain_->node.GetProp("name"));
  }
  for (const XmlNode& node : FindAll(domain_->node, "phosting/ftpusers/ftpuser")) {
    const XmlNode system = Find(node, "sysuser");
    add(node.GetProp("name"), system, system ? system.GetProp("home") : "");
  }
}

std::string PleskConv::UserFiles() {
  const auto contents = FindAll(domain_->node, "phosting/content/cid");
  const auto files = std::ranges::find(contents, "user-data", [](const XmlNode& cid) { return cid.GetProp("type"); });
  return contents.empty() ? "" : UnpackContent(files == contents.end() ? contents.front() : *files);
}

bool PleskConv::IsOnly() const {
  return domains_.size() == 1 && domain_->account && !one_stays_;
}

void PleskConv::FileOperations() {
  AXO_LOG(logger, INFO, "Extract and move user files");
  const std::string name = domain_->node.GetProp("name");
  const StringMap roots = docroots_;
  if (Find(domain_->node, "phosting/content/cid")) {
    const std::string unpacked = UserFiles();
    if (unpacked.empty()) Missing("webdomain", name);
    // A site can lie in the folder of another one.
    convert::Moves moves;
    for (const auto& [root, folder] : docroots_) moves.emplace_back(unpacked + root, "data" + folder);
    std::ranges::sort(moves, std::ranges::greater(), [](const auto& move) { return move.first.size(); });
    const axo_file::Attrs open(0755);
    if (!unpacked.empty()) {
      const convert::Moves rest = PlanRest(unpacked, name);
      MovePaths(unpacked, convert::MovedFolders(OldHome(), home_, docroots_));
      MoveFiles(moves, "web domain", &open);
      MoveFiles(rest, "user");
    }
  }
  MoveMail(mail_moves_);
  mail_moves_.clear();
  if (IsOnly()) LinkFormerPlaces(roots, home_);
}

/// What isn't a site's lies beside them, or, where another domain has such files too, or a site stays among them, in a
/// folder of the domain's name.
convert::Moves PleskConv::PlanRest(const std::string& from, const std::string& domain) {
  const auto data = work_.GetFolder("data");
  convert::Moves moves;
  for (auto dir = work_.GetFolder(from).GetDir(); dir.Read();) {
    if (docroots_.contains("/" + dir.name())) continue;
    const bool stays = one_stays_ && dir.name() != ".ssh";  // his log-in's keys are only looked for in his home
    const bool apart = stays || !data.Info(dir.name()).IsMissed() || dir.name() == "email";
    const std::string folder = (apart ? "/" + domain + "/" : "/") + dir.name();
    moves.emplace_back(from + "/" + dir.name(), "data" + folder);
    if (apart) docroots_.emplace("/" + dir.name(), folder);
  }
  return moves;
}
