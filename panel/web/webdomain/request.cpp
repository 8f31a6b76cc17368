#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/connection.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <web/php/php.h>
#include <web/webdomain/description.h>
#include <web/webdomain/limits.h>
#include <web/webdomain/request.h>

#include <algorithm>

namespace tvopriv_action_webdomain {
namespace {

// ---- Checks. Each leaves a good value in its normal form.

bool Switch(std::string& value) {
  return value == "on" || value == "off";
}

bool Word(std::string& value) {
  return std::ranges::all_of(value, [](char c) { return test::isAlphaDigit(c) || c == '.' || c == '_' || c == '-'; });
}

bool Words(std::string& value) {
  auto words = str::Split<StringVector>(value, " ");
  value = str::Join(words, " ");
  return std::ranges::all_of(words, Word);
}

template <long Least, long Most = 999'999'999>
bool Number(std::string& value) {
  const long number = str::Int(value);
  if (value.size() > 9 || !test::Numeric(value) || number < Least || number > Most) return false;
  value = str::Str(number);
  return true;
}

bool SslPort(std::string& value) {
  return Number<1, 65535>(value) && value != "80";
}

bool ArchiveCount(std::string& value) {
  return value.empty() || Number<0>(value);
}

bool Certificate(std::string& value) {
  return IsQuotable(value);
}

// A site's name is also that of its files, and a reverse zone can hold a slash.
bool SiteName(std::string& value) {
  return test::Domain(value) && value.find('/') == std::string::npos;
}

bool PhpMode(std::string& value) {
  return value.empty() || IsPhpMode(value);
}

// ---- The fields

struct Rule {
  const char* name;
  const char* otherwise;  // the default, unless OwnDefaults has one
  bool (*check)(std::string&);
  const char* desc = "";      // what the user is told
  StringVector choices = {};  // in place of a check
};

const Rule Rules[] = {
    {"email", "", test::Email, "email"},
    {"charset", "off", Word, "site_words"},
    {"dirindex", "index.php index.html", Words, "site_words"},
    {"secure", "off", Switch},
    {"ssl_port", "443", SslPort, "site_port"},
    {"ssl_cert", "selfsigned", Certificate, "site_certificate_name"},
    {"redirect_http", "off", Switch},
    {"hsts", "on", Switch},
    {"autosubdomain", "off", nullptr, "", {"off", "autosubdomain_dir", "autosubdomain_subdir"}},
    {"foreground", "off", Switch},
    {"ssi", "on", Switch},
    {"php", "off", Switch},
    {"php_mode", "", PhpMode},
    {"php_cgi_version", "native", Word},
    {"basedir", "on", Switch},
    {"cgi", "off", Switch},
    {"cgi_ext", ".cgi .pl", Words, "site_words"},
    {"log_access", "on", Switch},
    {"log_error", "on", Switch},
    {"rotation_period", "every_day", nullptr, "", {"every_day", "every_week", "every_month", "by_size"}},
    {"rotation_size", "100", Number<0>, "int"},
    {"rotation_count", "10", ArchiveCount, "int"},
    {"analyzer", "off", Word},
    {"analyzer_period", "rotate", Word},
    {"analyzer_lang", "", Word},
    {"srv_gzip", "off", Switch},
    {"gzip_level", "5", Number<1, 9>, "site_gzip"},
    {"srv_cache", "off", Switch},
    {"expire_period", "1", Number<0>, "int"},
    {"expire_times",
     "expire_times_d",
     nullptr,
     "",
     {"expire_times_s", "expire_times_m", "expire_times_h", "expire_times_d", "expire_times_max"}},
    {"ddosshield", "off", Switch},
    {"nginx_limitrequest", "25", Number<1>, "int"},
    {"nginx_burstrequest", "100", Number<0>, "int"},
    // No columns: the mode of PHP says which of them becomes the site's version, and what the addresses are.
    {"php_apache_version", "native", Word},
    {"php_fpm_version", "native", Word},
    {"php_cloudlinux_version", "native", Word},
    {"php_lsapi_version", "native", Word},
    {"php_native_version", "native", Word},
    {"ipsrc", "manual", nullptr, "", {"auto", "manual"}},
};

const Rule& RuleOf(const std::string& field) {
  const auto rule = std::ranges::find_if(Rules, [&field](const Rule& one) { return field == one.name; });
  axo_err::Assert(rule != std::end(Rules), "A site has no such field");
  return *rule;
}

bool Passes(const Rule& rule, std::string& value) {
  return rule.check ? rule.check(value) : std::ranges::find(rule.choices, value) != rule.choices.end();
}

// His default, else the first that he may use. Without any, the check of his limits is left to say no.
std::string DefaultPhpMode(const Session& ses, const UserCursor& owner) {
  StringVector modes = AllowedPhpModes(owner);
  if (modes.empty() && ses.Checked("php")) modes = ServerPhpModes();
  const std::string preferred = tvo_limit::GetLimit(owner, "php_mode");
  if (std::ranges::find(modes, preferred) != modes.end()) return preferred;
  return modes.empty() ? "" : modes.front();
}

StringMap OwnDefaults(const Session& ses, const SiteCursor& site, const UserCursor& owner) {
  StringMap defaults = {{"email", "webmaster@" + ses.Param("name")},
                        {"hsts", DefaultHsts(ses.Param("name") + ' ' + ses.Param("aliases"))},
                        {"php_mode", DefaultPhpMode(ses, owner)},
                        {"php_apache_version", php::GetApacheVersion()},
                        {"php_fpm_version", GetPreference(owner, "php_fpm_version", "native")},
                        {"php_cloudlinux_version", GetPreference(owner, "cl_php", "native")}};
  if (!site->Eof()) {
    defaults["php_lsapi_version"] = site->PhpCgiVersion;
    return defaults;
  }
  for (const char* field : {"charset", "dirindex", "php_cgi_version", "php_lsapi_version"})
    defaults[field] = GetPreference(owner, field, DefaultValue(field));
  if (ses.Param("ipaddrs").empty()) defaults["ipsrc"] = "auto";
  return defaults;
}

// Empty when the default is to hold.
std::string Asked(const Session& ses, const SiteCursor& site, const Rule& rule, const StringSet& unanswered) {
  const axo_db::Field* column = site->FieldByName(rule.name);
  // A site that runs no CGI scripts any more refuses those that it had, by their endings.
  const bool stays = rule.name == std::string("cgi_ext") && unanswered.contains(rule.name);
  if (!stays && (!column || column->info().access_write & 1u << ses.auth.level())) {
    if (unanswered.contains(rule.name)) return {};
    // A certificate's name is chosen as it stands, and may begin with a blank.
    const std::string sent = rule.check == Certificate ? ses.Param(rule.name) : str::Trim(ses.Param(rule.name));
    if (ses.Has(rule.name)) return sent.empty() && rule.check == Switch ? "off" : sent;
  }
  return column && !site->Eof() ? column->AsString() : "";
}

void CompleteFields(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  const auto unanswered = str::Split<StringSet>(ses.Param("hfields"), ",");
  ses.DelParam("hfields");  // or the row would get other values for them than the plug-ins
  const StringMap defaults = OwnDefaults(ses, site, owner);
  for (const Rule& rule : Rules) {
    std::string value = Asked(ses, site, rule, unanswered);
    // An empty count keeps all archives.
    const bool may_be_empty =
        rule.check == ArchiveCount && !unanswered.contains(rule.name) && (!site->Eof() || ses.Has(rule.name));
    if (value.empty() && !may_be_empty) value = defaults.contains(rule.name) ? defaults.at(rule.name) : rule.otherwise;
    if (const std::string asked = value; !Passes(rule, value)) throw axo_err::Value(rule.name, asked, rule.desc, "");
    ses.SetParam(rule.name, value);
  }
}

void CompleteName(Session& ses, const SiteCursor& site) {
  const std::string asked = site->Eof() || ses.Has("name") ? ses.Param("name") : site->Name.AsString();
  std::string name = str::Trim(asked);
  if (!SiteName(name)) throw axo_err::Value("name", asked, "domain", "");
  // Its files and logs would keep the old one.
  if (!site->Eof() && site->Name != name) throw axo_err::Value("name", asked, "site_rename", "");
  ses.SetParam("name", name);
}

// Each gets its records in a zone, and all other changes wait meanwhile: with thousands for hours. What an
// administrator imports for a customer may have some more, but it is a stranger's.
void RefuseManyNames(const Session& ses, const std::string& before, const StringSet& names) {
  const size_t most = tvo_api::AnswersForAdmin(ses) ? 1000 : 200;
  if (names.size() > std::max(most, str::Split<StringSet>(before, " ").size()) && !tvo_api::MayGiveNames(ses))
    throw axo_err::Error("web", "many_names", std::to_string(most));
}

void CompleteAliases(Session& ses, const SiteCursor& site) {
  const std::string before = site->Eof() ? "" : GetAliases(site);
  std::string aliases;
  StringSet names;  // a single one that is sent a million times would be looked up for hours
  for (const std::string& word : str::Words(site->Eof() || ses.Has("aliases") ? ses.Param("aliases") : before)) {
    const std::string star = word.starts_with("*.") ? "*." : "";
    std::string name = word.substr(star.size());
    if (!SiteName(name)) throw axo_err::Value("aliases", word, "domain", "");
    if (names.insert(star + name).second) str::inpl::Append(aliases, star + name, " ");
  }
  RefuseManyNames(ses, before, names);
  ses.SetParam("aliases", aliases);
}

// The plug-ins tell by them what has changed. The form's own are only there for requests from outside, and not whole.
void SetOldValues(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  const bool is_new = site->Eof();
  // A restore sends it too. Not refused, then, but said.
  const std::string home = str::Trim(ses.Param("home"));
  if (!is_new && !home.empty() && home != owner->Home && home != site->DocRoot &&
      axo_file::ConcatPath(owner->Home, home) != site->DocRoot)
    ses.NewBanner("webdomain_folder_stays", Session::Banner::Warning)
        .SetParam("domain", str::puny::Decode(site->Name))
        .SetParam("folder", str::Replace(site->DocRoot, owner->Home, ""));
  const auto set = [&](const std::string& name, const std::string& value) { ses.SetIParam("oldvalue_" + name, value); };
  for (const auto column : site->desc().fields)
    set(column->name, is_new ? "" : site->FieldByName(column->name)->AsString());
  set("aliases", is_new ? "" : GetAliases(site));
  set("ipaddrs", is_new ? "" : ActionWebDomain::GetIpAddrsById(site->Id));
  set("owner", is_new ? "" : owner->Name.AsString());
  set("home", is_new ? "" : owner->Home.AsString());
}

}  // namespace

void CompleteRequest(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  // With it the plug-ins take the site's names for unchanged, and would go on serving those that it gives up.
  if (!ses.conn.isInternal() && ses.auth.level() < axo_access::Super) ses.DelParam("webreconfigure");
  DropListenWishes(ses);
  SetOldValues(ses, site, owner);
  CompleteName(ses, site);
  CompleteAliases(ses, site);
  // A page that was open while another certificate came would bring the former one back, or none.
  if (ses.Has("ssl_cert_was")) {
    const std::string shown = ses.Param("ssl_cert_was");
    if (ses.Param("ssl_cert") == shown) ses.DelParam("ssl_cert");
    if (!site->Eof() && !ses.Checked("secure") && site->SslCert != shown) ses.DelParam("secure");
  }
  CompleteFields(ses, site, owner);
  // What comes back or moves in is not lost for a port that only an administrator gives.
  if (ses.Checked("skip_wwwskel") && !tvo_api::MayGiveNames(ses))
    ses.SetParam("ssl_port", site->Eof() ? DefaultValue("ssl_port") : site->SslPort.AsString());
  if (!ses.Has("ipaddrs")) ses.SetParam("ipaddrs", ses.OldValue("ipaddrs"));
  ses.SetParam("owner", owner->Name);
  // A box that these hide asks no web server for its feature. What is on must be served; the limits say who may.
  for (const char* flag : {"limit_ssl", "limit_cgi", "php_enable"}) ses.SetParam(flag, "on");
}

void DropListenWishes(Session& ses) {
  if (ses.auth.level() >= axo_access::Admin) return;
  for (const char* name : {"nginx_proxy_local", "nginx_proxy_local_old", "nginx_proxy_local_domains", "http2_on"})
    ses.DelParam(name);
}

std::string DefaultHsts(const std::string& names) {
  return std::ranges::any_of(str::Words(names), tvo_api::IsPanelsName) ? "off" : DefaultValue("hsts");
}

std::string DefaultValue(const std::string& field) {
  return RuleOf(field).otherwise;
}

StringVector Choices(const std::string& field) {
  return RuleOf(field).choices;
}

bool IsValidValue(const std::string& field, std::string& value) {
  return Passes(RuleOf(field), value);
}

bool IsQuotable(const std::string& text) {
  const auto is_control = [](unsigned char c) { return c < ' ' || c == 0x7F; };
  return std::ranges::none_of(text, is_control) && text.find_first_of("\"\\${}") == std::string::npos;
}

bool IsQuotablePath(const std::string& path) {
  return IsQuotable(path) && path.find_first_of("#*?[%") == std::string::npos && test::Const<test::Path>(path);
}

}  // namespace tvopriv_action_webdomain
