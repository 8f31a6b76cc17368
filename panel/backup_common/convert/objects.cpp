/*
 * Turns accounts, sites, certificates, mail domains, databases and cron jobs into the elements and
 * parameters of a backup's XML tree. Values go in through AddParam, which cleans their text first.
 * A function that opens a deeper level returns the list or element to be filled next, so callers
 * build from the outside in. A second group moves paths: MovedFolders and MovedBelow build maps
 * from old folders to new ones, UpdateDocrootPath applies such a map to free text, and NewPlace
 * looks up a single path. Elements refer to each other by equal names alone, so both sides must
 * derive a name in the same way.
 */
#include <backup_common/convert/objects.h>
#include <backup_common/kit/arrival.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <scheduler/scheduler.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstring>
#include <regex>
#include <string_view>
#include <vector>

namespace convert {
namespace {

using axo_xml::XmlNode;

void AddParams(const XmlNode& elem, std::initializer_list<std::pair<const char*, std::string>> params) {
  for (const auto& [name, value] : params) AddParam(elem, name, value);
}

/// A right that isn't sent is none, so one without a limit goes as an empty text.
void AddLimit(const XmlNode& elem, const std::string& name, const std::string& value, bool can_be_off) {
  // "limit_db" with "10" that can be off gives limit_db=10, limit_db_enabled=on and an empty
  // limit_db_inaccess.
  AddParam(elem, name, value);
  if (can_be_off) AddParam(elem, name + "_enabled", "on");
  AddParam(elem, name + "_inaccess", "");
}

/// Whether a path goes on behind that place with the same name.
bool IsNameCharacter(const std::string& text, size_t at) {
  // The end of the text ends a name, too. The cast is needed because isalnum is undefined for
  // negative values, which bytes of UTF-8 can be where char is signed.
  return at < text.size() && (std::isalnum(static_cast<unsigned char>(text[at])) || std::strchr("._-", text[at]));
}

/// The other panels' own names for PHP.
std::string UsualPhp(const std::string& command) {
  // Built once, since compiling a pattern is slow. The group in front demands the start of a word,
  // and the lookahead at the end its end: "/usr/local/bin/php74 x.php" becomes "php x.php", but
  // "/usr/local/bin/php-cgi" stays. A plain "/usr/bin/php" isn't matched and stays as well.
  static const std::regex names(
      R"((^|[\s;&|(`'"])(/usr/local/bin/(ea-)?php\d{0,3}|(/usr/bin/)?ea-php\d{1,3})"
      R"(|/opt/(cpanel/ea-php\d{1,3}/root|alt/php\d{1,3})/usr/bin/php|/opt/plesk/php/[\d.]{1,6}/bin/php)(?![\w./-]))");
  return std::regex_replace(command, names, "$1php");
}

/// Many of their servers run jobs in bash, where "&>FILE" and ">&FILE" send all output to a file. Debian's shell runs a
/// command with the first in the background, and refuses one with the second.
std::string UsualRedirection(const std::string& command) {
  // "a.sh &> /dev/null" becomes "a.sh >/dev/null 2>&1", and "&>>log" becomes ">>log 2>&1", as the
  // second group keeps the sign for appending. A digit or "-" behind ">&" means a descriptor, so
  // "2>&1" and ">&-" are left alone. So is a file name with other characters, such as "$LOG": the
  // last lookahead refuses to match just a part of it.
  static const std::regex both(R"((^|[^&>\\\d])(?:&>(>?)|>&(?!\s{0,9}[\d-]))\s{0,9}([\w./~-]{1,200})(?![^\s;&|)'"`]))");
  return std::regex_replace(command, both, "$1>$2$3 2>&1");
}

/// As the panel stores a certificate under that name, and then knows it by.
std::string CertificateName(const std::string& name) {
  // "xn--bcher-kva.example" becomes "bücher.example"; a name that can't be decoded is kept.
  // AddSite, AddCertificate and AddRenewal all go through here, or a site would name a certificate
  // that no element has.
  return str::puny::TryDecode(name).value_or(name);
}

// The length of what both have in common: 3 for "/ab" and "/abc", 0 when one is empty.
size_t SameBeginning(std::string_view a, std::string_view b) {
  return static_cast<size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
}

}  // namespace

std::string CleanText(const std::string& text) {
  std::string clean = text;
  try {
    // Called only for its exception: converting UTF-8 to itself fails on invalid bytes, and the
    // result isn't used.
    str::Conv("UTF-8", "UTF-8").Convert(text);
  } catch (const axo_err::Error&) {
    // One invalid byte has the whole text read as Latin-1, so any valid UTF-8 characters in it
    // turn into two or more each.
    clean = str::Conv("ISO-8859-1", "UTF-8").Convert(text);
  }
  // XML 1.0 can't hold control characters other than these three. The parameter is unsigned so
  // that bytes from 0x80 on don't count as less than a blank.
  std::erase_if(clean, [](unsigned char c) { return c < ' ' && c != '\t' && c != '\n' && c != '\r'; });
  return clean;
}

// Returns the new node, to which AddGenerated adds one more property.
XmlNode AddParam(const XmlNode& elem, const std::string& name, const std::string& value) {
  return elem.AppendChild("param", CleanText(value)).SetProp("name", CleanText(name));
}

// Looks at direct children only, so parameters of nested lists and elements aren't found. Of
// several with the same name the first counts.
XmlNode FindParam(const XmlNode& elem, const std::string& name) {
  for (auto param = elem.FirstChild(); param; param = param.Next())
    if (param.Name() == "param" && param.GetProp("name") == name) return param;
  return {};
}

// Only the elid is cleaned, as it comes from the backup; the name is one of the form names written
// in the code.
XmlNode AddElem(const XmlNode& list, const std::string& name, const std::string& elid) {
  return list.AppendChild("elem").SetProp("name", name).SetProp("elid", CleanText(elid));
}

XmlNode AddList(const XmlNode& parent, const std::string& name) {
  return parent.AppendChild("list").SetProp("name", name);
}

void UpdateDocrootPath(const StringMap& docroots, std::string& text) {
  // A stranger chooses how many folders there are, and how long the text is: they aren't compared one by one.
  struct Place {
    // Views into the map's own strings, which must stay unchanged until the end of the call.
    std::string_view old, fresh;
    int above;  // the next longest one with which this begins, or -1
  };
  std::vector<Place> places;  // sorted
  for (const auto& [old, fresh] : docroots) {
    // An empty folder would match everywhere without moving on, and the loop below would never
    // end.
    if (old.empty() || old.size() > PATH_MAX) continue;
    // In sorted order a folder's beginnings come before it, so going up from the last place finds
    // the longest. With "/a", "/a/b" and "/a/c", the third starts at "/a/b", doesn't begin with
    // it, and gets "/a" as its `above`.
    int above = static_cast<int>(places.size()) - 1;
    while (above >= 0 && !old.starts_with(places[above].old)) above = places[above].above;
    places.push_back({old, fresh, above});
  }
  std::string result;
  for (size_t at = 0; at < text.size();) {
    // Cut so that one comparison has a bounded cost however long the text is. No place is longer
    // than PATH_MAX, so none is missed by it.
    const std::string_view rest = std::string_view(text).substr(at, PATH_MAX);
    // The last place that doesn't come behind the rest in their order, or one above it, if the rest begins with any.
    int found = static_cast<int>(std::ranges::upper_bound(places, rest, {}, &Place::old) - places.begin()) - 1;
    // Places higher up are beginnings of the found one, so comparing lengths with `same` is enough
    // for them. With "/home/u" and "/home/u/public_html" in the map, "/home/u/public_html2" shares
    // 19 characters with the longer one, but "2" continues the name; the search goes up to
    // "/home/u", which is followed by "/" and fits.
    const auto fits = [&, same = found < 0 ? 0 : SameBeginning(places[found].old, rest)](const Place& place) {
      return place.old.size() <= same && !IsNameCharacter(text, at + place.old.size());
    };
    while (found >= 0 && !fits(places[found])) found = places[found].above;
    if (found < 0) {
      result += text[at++];
    } else {
      // New text goes to the result and isn't searched again, so a new folder that contains an old
      // one isn't moved twice.
      result += places[found].fresh;
      at += places[found].old.size();
    }
  }
  text = result;
}

// From "/home/joe" to "/var/www/joe/data", with "/public_html" now "/www/a.com", it maps
// "/home/joe/public_html" to "/var/www/joe/data/www/a.com" and the home itself for all the rest.
// Without a former home there is nothing to look for, and the map is empty.
StringMap MovedFolders(const std::string& from, const std::string& to, const StringMap& docroots) {
  if (from.empty()) return {};
  StringMap folders = {{from, to}};
  for (const auto& [root, folder] : docroots) folders[from + root] = to + folder;
  return folders;
}

// For "public_html" the entry "/public_html" to "/www/a.com" becomes " public_html" to "
// www/a.com". The blank in front lets only a word that begins with the folder match. The slashes
// added for the comparison keep "/public_html2" out. New folders must begin with "/", as their
// first character is dropped.
StringMap MovedBelow(const std::string& top, const StringMap& docroots) {
  StringMap folders;
  for (const auto& [root, folder] : docroots)
    if ((root + "/").starts_with("/" + top + "/")) folders[" " + root.substr(1)] = " " + folder.substr(1);
  return folders;
}

// Empty if the document has an "external" element or no user record. A record without a home gets
// the path made from its elid: "/var/www/joe/data" for "joe".
std::string FormerHome(const axo_xml::Xml& document) {
  const XmlNode record = document.GetNode("/doc[not(external)]/elem[@name='user.edit']");
  // Backups of before don't tell it.
  const std::string home = record ? record.GetProp("home") : "";
  return record && home.empty() ? axo_file::ConcatPath("/var/www", record.GetProp("elid"), "data") : home;
}

// Tries the path itself, then one parent after another, so the innermost moved folder wins: with
// "/public_html" moved to "/www/a.com", "/public_html/img/x.png" becomes "/www/a.com/img/x.png".
// Whole names are compared, and a path with no moved parent comes back as it was.
std::string NewPlace(const StringMap& folders, const std::string& path) {
  for (std::string above = path; above.size() > 1; above = axo_file::SplitPath(above).first)
    if (const auto moved = folders.find(above); moved != folders.end())
      return moved->second + path.substr(above.size());
  return path;
}

bool IsTooDeep(const std::string& path) {
  return std::ranges::count(path, '/') > 100;
}

// Goes by the first digit alone: '7' in "ea-php74" is below '8'. A text without digits isn't old.
bool IsOldPhp(const std::string& version) {
  const size_t major = version.find_first_of("0123456789");
  return major != std::string::npos && version[major] < '8';
}

std::string GenPasswd(int length) {
  const std::string letters = "1234567890abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  std::string password;
  // One letter for each random byte: 200 % 62 is 14, which is "e". A negative length counts as 0
  // and gives an empty password.
  for (const unsigned char byte : str::Random(length > 0 ? length : 0)) password += letters[byte % letters.size()];
  return password;
}

XmlNode AddGenerated(const XmlNode& elem, const std::string& name, int length) {
  return AddParam(elem, name, GenPasswd(length)).SetProp("generated", "yes");
}

// Rights that are numbers go in as they are, the others as "on" or "off". PHP needs several
// parameters, because each of its modes has a limit of its own besides "php_enable".
XmlNode AddUser(const XmlNode& root, const std::string& name, const Rights& rights) {
  const XmlNode user = AddElem(root, "user.edit", name).SetProp("norestore", "yes");
  AddParams(user, {{"backup", "on"}, {"fullname", ""}});
  AddLimit(user, "limit_db", rights.databases, true);
  AddLimit(user, "limit_db_users", "", false);
  AddLimit(user, "limit_domains", "", false);
  AddLimit(user, "limit_emaildomains", "", true);
  AddLimit(user, "limit_emails", rights.boxes, false);
  AddLimit(user, "limit_ftp_users", rights.ftp_users, false);
  AddLimit(user, "limit_quota", rights.quota, false);
  AddLimit(user, "limit_shell", str::OnOff(rights.shell), false);
  AddLimit(user, "limit_ssl", str::OnOff(rights.ssl), false);
  AddParam(user, "limit_cgi", str::OnOff(rights.cgi));
  // Whichever of these the server has.
  for (const std::string mode : {"mod", "cgi", "fcgi_apache", "fcgi_nginxfpm"})
    AddLimit(user, "limit_php_mode_" + mode, str::OnOff(rights.php), false);
  AddParam(user, "php_enable", str::OnOff(rights.php));
  AddLimit(user, "limit_webdomains", rights.sites, true);
  AddParams(user, {{"name", name}, {"preset", "#custom"}});
  return user;
}

XmlNode AddSite(const XmlNode& list, const Site& site) {
  const XmlNode elem = AddElem(list, "webdomain.edit", site.name);
  // Used for both the site's right and its setting, so that the two can't disagree.
  const std::string secure = str::OnOff(!site.certificate.empty()), php = str::OnOff(site.php),
                    cgi = str::OnOff(site.cgi);
  AddParams(elem, {{"aliases", site.aliases},
                   {"autosubdomain", "off"},
                   {"charset", "off"},
                   {"currname", site.name},
                   {"ddosshield", "off"},
                   {"dirindex", site.start_pages},
                   {"email", site.email},
                   {"expire_period", "0"},
                   {"expire_times", "expire_times_s"},
                   {"gzip_level", "1"},
                   {"hsts", "off"},  // unless its own files send it: some shops lead visitors back to HTTP
                   {"ipaddrs", site.addresses},
                   {"ipsrc", "manual"},
                   {"limit_cgi", cgi},
                   {"limit_ssl", secure},
                   {"log_access", "on"},
                   {"log_error", "on"},
                   {"name", site.name},
                   {"nginx_burstrequest", ""},
                   {"nginx_limitrequest", ""},
                   {"php_enable", php},
                   {"php", php},
                   {"redirect_http", str::OnOff(site.only_https)},
                   {"rotation_count", "10"},
                   {"rotation_period", "every_day"},
                   {"secure", secure},
                   {"show_cache", ""},
                   {"show_params", "yes"},
                   {"srv_cache", "off"},
                   {"srv_gzip", "off"},
                   {"ssi", "on"},
                   {"ssl_cert", site.certificate.empty() ? "selfsigned" : CertificateName(site.certificate)},
                   {"ssl_port", site.ssl_port},
                   {"strict_ssl", "on"},
                   {"cgi", cgi},
                   {"home", site.home.empty() ? "www/" + site.name : site.home}});
  return elem;
}

// Can be called again for the same path: it then returns the list that is already there, and users
// from several sources end up in one folder.
XmlNode AddClosedFolder(const XmlNode& site, const std::string& path) {
  XmlNode folders = site.FindNode("list");  // its only one
  if (!folders) folders = AddList(site, "webdomain.diraccess");
  for (XmlNode known = folders.FirstChild(); known; known = known.Next())
    if (known.GetProp("elid") == path) return known.FindNode("list");
  const XmlNode folder = AddElem(folders, "webdomain.diraccess.edit", path);
  AddParams(folder, {{"mode", "manual"}, {"path", path}});
  return AddList(folder, "webdomain.diraccess.user");
}

XmlNode AddFolderUser(const XmlNode& users, const std::string& name) {
  const XmlNode user = AddElem(users, "webdomain.diraccess.user.edit", name);
  AddParam(user, "name", name);
  return user;
}

void AddCertificate(const XmlNode& certificates, const XmlNode& requests, const Certificate& given) {
  const std::string name = CertificateName(given.name);
  // The request decides: with one, only the key and the request are written, and the certificate
  // and its chain are ignored.
  if (!given.request.empty()) {
    AddParams(AddElem(requests, "sslcert.csr.restore", name),
              {{"csr_pk", given.key}, {"csr_req", given.request}, {"name", name}});
    return;
  }
  AddParams(AddElem(certificates, "sslcert.setcrt", name), {{"crtname", name},
                                                            {"crt", given.certificate},
                                                            {"key", given.key},
                                                            {"cacrt", given.chain},
                                                            {"crttype", "existing"}});
}

// `site.certificate` must be the name that AddCertificate got, since the renewal finds its
// certificate by it. `certificate` is the text that is examined.
void AddRenewal(const XmlNode& certificates, const Site& site, const std::string& certificate) {
  if (!backup2::IsFree(certificate)) return;
  StringVector names{site.name};
  for (const std::string& alias : str::Split<StringVector>(site.aliases, " ")) names.push_back(alias);
  // Domain names go in their ASCII form, unlike the certificate's name below, which is decoded.
  // One that can't be encoded is kept as it is.
  for (std::string& name : names) name = str::puny::TryEncode(name).value_or(name);
  const std::string name = CertificateName(site.certificate);
  // "aliases" begins with the site's own name, as the joined list still has it in front.
  AddParams(AddElem(certificates, "letsencrypt.backup.set", name), {{"cert_name", name},
                                                                    {"domain_name", names.front()},
                                                                    {"aliases", str::Join(names, " ")},
                                                                    {"kind", "webdomain"},
                                                                    {"verified", "on"},
                                                                    {"can_renew", "on"}});
}

XmlNode AddMailDomain(const XmlNode& list, const std::string& domain, const std::string& address,
                      const MailPolicies& policies, const std::string& others) {
  const bool whole = others.find('@') == std::string::npos;
  const XmlNode elem = AddElem(list, "emaildomain.edit", domain);
  // The policies are read here and now, so they must be complete for this domain before the call.
  AddParams(elem, {{"defaction", others.empty() ? "error"
                                 : whole        ? "redir_domain"
                                                : "redir_email"},
                   {"dkim", str::OnOff(policies.dkim.contains(domain))},
                   {"dmarc", str::OnOff(policies.dmarc.contains(domain))},
                   {"greylist", "off"},
                   {"ipsrc", address},
                   {"name", domain},
                   {"redirval", others},
                   {"avcheck", "on"},  // where such a filter is installed, as for all who were here before
                   {"spamassassin", "on"}});
  return AddList(elem, "email");
}

// "dontsave" is the opposite of `keeps`: a box that only forwards has it "on".
XmlNode AddMailbox(const XmlNode& list, const Mailbox& box) {
  const XmlNode elem = AddElem(list, "email.edit", box.name + "@" + box.domain);
  AddParams(elem, {{"aliases", box.aliases},
                   {"dontsave", str::OnOff(!box.keeps)},
                   {"forward", box.forward},
                   {"maxsize", box.quota},
                   {"note", box.note},
                   {"name", box.name},
                   {"domainname", box.domain},
                   {"spamassassin", "on"}});
  return elem;
}

// The elid joins the database with its server's name, "shop->MySQL", and that must be the same as
// "server" below. An unknown charset is left out rather than sent empty.
XmlNode AddDatabase(const XmlNode& list, const std::string& name, const std::string& charset) {
  const XmlNode elem = AddElem(list, "db.edit", name + "->MySQL");
  AddParams(elem, {{"server", "MySQL"}, {"name", name}});
  if (!charset.empty()) AddParam(elem, "charset", charset);
  return AddList(elem, "db.users");
}

StringMap AllPrivileges(const std::string& granted) {
  StringMap all;
  for (const char* known :
       {"select", "insert", "update", "delete", "create", "drop", "alter", "index", "grant", "references", "lock",
        "trigger", "create_view", "show_view", "alter_routine", "create_routine", "execute", "event"})
    all[known] = granted;
  return all;
}

// Writes just the privileges that the map has. A caller who starts with AllPrivileges("off") and
// turns some on gives a value for each.
XmlNode AddDatabaseUser(const XmlNode& users, const std::string& name, const StringMap& privileges, bool hash) {
  const XmlNode user = AddElem(users, "db.users.edit", name);
  for (const auto& [privilege, granted] : privileges) AddParam(user, privilege, granted);
  AddParams(user, {{"remote_access", "off"}, {"username", name}, {"hash", str::OnOff(hash)}, {"addr_list", ""}});
  return user;
}

void AddJob(const XmlNode& list, const std::string& time, const std::string& given, const std::string& mailto,
            bool silent) {
  const std::string fields = axo_scheduler::Scheduler::InFields(time);
  // Tables of cron have "\%" for "%". The panel's pages don't, and a job that differs would come with each import.
  const std::string command = UsualRedirection(UsualPhp(str::Replace(CleanText(given), "\\%", "%")));
  const std::string key = str::url::Encode(fields + "\t" + command);
  const XmlNode job = AddElem(list, "scheduler.edit", key);
  // "hideout" is also on when the command silences itself, which shows in WithoutSilence returning
  // something else.
  AddParams(job, {{"active", "on"},
                  {"command", command},
                  {"description", ""},
                  {"hideout", str::OnOff(silent || axo_scheduler::WithoutSilence(command) != command)}});
  if (fields == "@reboot") {
    AddParams(job, {{"schedule_type", "type_basic"}, {"run_every", "key_reboot"}});
  } else {
    std::string rest = fields;
    for (const char* field : {"input_min", "input_hour", "input_dmonth", "input_month", "input_dweek"})
      AddParam(job, field, str::GetWord(rest));
    AddParam(job, "schedule_type", "type_expert");
  }
  // The address stands in an element inside the job, under the same key.
  if (!mailto.empty()) AddParam(AddElem(job, "scheduler.prop", key), "mailto", mailto);
}

}  // namespace convert
