// Whether a site and the database servers have what a package needs.
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <web/aps/package.h>
#include <web/php/php.h>

#include <climits>

namespace aps_common {
namespace {

using axo_xml::EscapePropValue;
using axo_xml::XmlNode;
using tvo_api::InternalCall;
using ProblemList = Application::ProblemList;

// Collects the requirements that aren't met, instead of stopping at the first. Validate opens the
// site as its owner, ends early when PHP is off, and otherwise lets CheckAll go through the
// requirements: SitePhp judges those about PHP, CheckDatabase those about databases, and
// CheckChoice returns to CheckAll for the alternatives. Problems go into one ProblemList, under
// keys that name their kind, and values found on the way are left in the request. Versions are
// compared by starting a php process, which may take ProbeSeconds.
constexpr int ProbeSeconds = 30;

// Builds a line such as echo version_compare('7.4', '8.0'); and returns the number it prints.
// Quotes and backslashes are escaped, so a text taken from a package remains a string. PHP prints
// true as 1 and false as nothing.
long AskPhp(const std::string& function, const StringVector& texts) {
  StringVector arguments;
  for (const auto& text : texts) arguments.push_back("'" + str::badchars::Escape(text, "\\'", '\\') + "'");
  return str::Int(AppStd1::PHPExecuteFunc("echo " + function + "(" + str::Join(arguments, ", ") + ");", ""));
}

/// "128m" in bytes, or as much as a number holds.
long long Amount(const std::string& value) {
  const auto unit = value.find_first_of("kmg");
  // Only lower case units are recognised, so the caller has to lower the value first. A number
  // without a unit counts as bytes.
  const int shift = unit == std::string::npos ? 0 : value[unit] == 'k' ? 10 : value[unit] == 'm' ? 20 : 30;
  const long long number = str::Int64(value);
  // The size is tested before the shift, since shifting first could overflow: "128m" gives 128 <<
  // 20, or 134217728, and what wouldn't fit becomes LLONG_MAX. Negative numbers drop their unit,
  // so -1 can still be recognised as no limit.
  return number < 0 ? number : number > LLONG_MAX >> shift ? LLONG_MAX : number << shift;
}

/// One site's PHP, held against the requirements that begin with "php:".
class SitePhp {
 public:
  /// Leaves "php_elid" and "current_php" in the request.
  SitePhp(Session& ses, const axo_xml::XmlNode& site) : ses_(ses), site_(site) {
    const std::string mode = site.Text("php_mode"), owner = OwnerName(ses);
    if (mode.empty()) throw axo_err::Error("aps_install", "missed_php_mode", str::puny::Decode(ses.Param("webdomain")));
    StringMap fields;
    GetPhpModeMap(fields);
    // The map tells which field of the site's form holds the PHP for this mode. An unknown mode
    // gives an empty field, and id then stays empty.
    const std::string field = fields[mode];
    std::string id = field.empty() ? "" : site.Text(field);
    // Apache has one module for all sites, whatever a site's row remembers.
    if (field == "php_apache_version") id = php::GetApacheVersion();
    ses.SetParam("php_elid", id);
    ses.GetNode("php_elid").SetContent(id);

    // The request's version is only a start: the label of the choice selected in the site's form
    // replaces it. The lookup by id is for the case that both leave nothing.
    version_ = ses.Param("php_version");
    for (const auto& list : Children(site, "slist"))
      for (const auto& choice : Children(list, "val"))
        if (list.GetProp("name") == field && choice.GetProp("key") == id) version_ = choice.Str();
    if (version_.empty() && php::GetPHPVersionKeys().contains(id)) version_ = php::GetVersionNumber(id);
    version_ = str::CGetWord(version_);
    AXO_DEBUG(logger, "domain php version %s", version_.c_str());
    ses.SetParam("current_php", version_);

    is_module_ = mode == "php_mode_mod";
    StringMap query = {{"elid", id}, {"out", "xml"}};
    // The module's settings belong to the server and are asked for without a user; in the other
    // modes they are the owner's.
    settings_ = is_module_ ? InternalCall("phpconf", query)
                           : InternalCall(ses, "phpconf.settings", {{"plid", id}, {"out", "xml"}, {"su", owner}});
    // The query is used a second time, for the extensions. The module and php_mode_fcgi_nginxfpm
    // are asked without an owner, the other modes as the owner.
    if (!is_module_ && mode != "php_mode_fcgi_nginxfpm") query["su"] = owner;
    extensions_ = InternalCall("phpextensions", query);
  }

  // The order of the branches matters, since what is neither version nor extension is taken for a
  // setting. Its name loses the four characters of "php:" and gets underscores, so
  // php:memory-limit becomes memory_limit.
  void Check(const XmlNode& requirement, ProblemList& problems) const {
    if (requirement.Name() == "php:version") {
      const std::string min = requirement.GetProp("min"), max = requirement.GetProp("max-not-including");
      // The lower bound is included and the upper one isn't: 8.0 meets a min of 8.0 but fails a
      // max-not-including of 8.0.
      if (!min.empty() && AppStd1::PHPCompareVersion(version_, min) < 0) problems["php:version:min"].insert(min);
      if (!max.empty() && AppStd1::PHPCompareVersion(version_, max) >= 0)
        problems["php:version:max-not-including"].insert(max);
    } else if (requirement.Name() == "php:extension") {
      const std::string name = str::Lower(requirement.Str());
      // An extension counts as present under its "nd_" name too, so nd_mysqli satisfies a
      // requirement for mysqli.
      if (!ChekcExtension(extensions_, name) && !ChekcExtension(extensions_, "nd_" + name))
        problems["php:extension"].insert(requirement.Str());
    } else if (!site_.FindNode("php")) {
      // Without a php field in the site's form there are no settings to compare, so the site is
      // reported instead of the setting.
      problems["web:php"].insert(ses_.Param("webdomain"));
    } else if (const std::string name = str::Replace(requirement.Name().substr(4), "-", "_");
               !Meets(requirement, name)) {
      problems["php:settings"].insert(name);
    }
  }

 private:
  XmlNode Setting(const std::string& name) const {
    if (!is_module_) return settings_.GetRoot().FindNode(name);
    const auto row = settings_.GetNode("/doc/elem[name=" + EscapePropValue(name) + "]");
    // Where a row has both columns, the one for Apache wins over the general one.
    const auto value = Descend(row, {"apache_value"});
    return value ? value : Descend(row, {"value"});
  }

  /// A setting that isn't known passes. The site's value is left in the request, under the requirement's name.
  bool Meets(const XmlNode& requirement, const std::string& name) const {
    const auto setting = Setting(name);
    if (!setting) return true;
    std::string current = str::Lower(setting.Str());
    AXO_DEBUG(logger, "add current value[php:%s]%s", name.c_str(), current.c_str());
    if (const std::string wanted = requirement.Str(); wanted == "true" || wanted == "false") {
      // For a switch only "on" counts as true. The value goes into the request just when it
      // differs from the one wanted.
      current = current == "on" ? "true" : "false";
      if (current != wanted) ses_.SetParam(requirement.Name(), current);
      return current == wanted;
    }
    // The user's form counts memory in megabytes.
    if (name == "memory_limit" && !is_module_ && current.find_first_of("kmg") == std::string::npos) current += "m";
    // By now "256" from the user's form is "256m". A "-1" has become "-1m", which Amount still
    // returns as -1.
    const long long amount = Amount(current);
    ses_.SetParam(requirement.Name(), str::Str(amount));
    // In PHP a negative memory_limit and a max_execution_time of 0 mean no limit, so they pass
    // although they are smaller than the number wanted.
    const bool unlimited = (name == "memory_limit" && amount < 0) || (name == "max_execution_time" && amount == 0);
    return unlimited || amount >= str::Int64(requirement.Str());
  }

  // Written to even from const methods, as Meets leaves the current values in it. The request has
  // to outlive this object.
  Session& ses_;
  const XmlNode site_;
  std::string version_;
  bool is_module_;
  axo_xml::Xml settings_;
  axo_xml::Xml extensions_;
};

void CheckDatabase(Session& ses, const XmlNode& database, ProblemList& problems) {
  const std::string type = database.Text("db:server-type"), min = database.Text("db:server-min-version");
  StringMap server;
  AppStd1::DBParams(ses, type, server);
  AXO_DEBUG(logger, "db params %s", str::Join(server, ", ").c_str());
  // A missing server is a problem even when the package names no minimum version.
  if (server.empty()) problems["db:server-min-version"].insert(type);
  if (!min.empty() && AppStd1::PHPCompareVersion(server["version"], min) < 0)
    problems["db:server-min-version"].insert(type + " >= " + min);
  // Without a server this sets an empty value, so the version from an earlier database requirement
  // doesn't linger.
  ses.SetParam("current_db", server["version"]);
}

// Declared ahead because CheckChoice and CheckAll call each other, which also lets choices be
// nested.
void CheckAll(Session& ses, const SitePhp& php, const XmlNode& requirements, ProblemList& problems);

/// One alternative that passes is enough.
void CheckChoice(Session& ses, const SitePhp& php, const XmlNode& choice, ProblemList& problems) {
  // The random mark keeps the keys of this choice apart from those of another, which could
  // otherwise meet in the merge below.
  const std::string mark = str::hex::Encode(str::Random(8));
  const auto alternatives = Children(choice, "requirements");
  ProblemList all;
  for (const auto& alternative : alternatives) {
    // A list of its own for each alternative, so that the problems of those that failed earlier
    // are dropped once one passes.
    ProblemList own;
    CheckAll(ses, php, alternative, own);
    if (own.empty()) return;
    // An alternative with the id mysql that lacks an extension is filed under "choice:", the mark
    // and ":mysql:php:extension".
    for (const auto& [key, values] : own) all["choice:" + mark + ":" + alternative.GetProp("id") + ":" + key] = values;
  }
  // Tells whoever reads the list how many alternatives belong to this mark. A choice without
  // alternatives adds nothing and so passes.
  if (!all.empty()) all["choices:" + mark + ":COUNT"] = {str::Str(std::ssize(alternatives))};
  problems.merge(all);
}

void CheckAll(Session& ses, const SitePhp& php, const XmlNode& requirements, ProblemList& problems) {
  // Elements with other names are passed over and cause no problem.
  for (const auto& requirement : Children(requirements)) {
    if (requirement.Name().starts_with("php:")) php.Check(requirement, problems);
    if (requirement.Name() == "db:db") CheckDatabase(ses, requirement, problems);
    if (requirement.Name() == "choice") CheckChoice(ses, php, requirement, problems);
  }
}

}  // namespace

// ---- Questions to the server

std::string AppStd1::PHPExecuteFunc(const std::string& expression, const std::string& extra) {
  const std::string php = axo_file::GetFullPath("php");
  // No php on the server, a script that fails and one that prints nothing look the same to the
  // caller: an empty string.
  if (php.empty()) return {};
  StringVector argv = {php, "-r", expression};
  // The two dashes end php's own options, so extra reaches the script even if it begins with a
  // dash.
  if (!extra.empty()) argv.insert(argv.end(), {"--", extra});
  axo_proc::Execute probe(argv, axo_proc::Execute::OutPipe);
  const std::string output = probe.SetTimeout(ProbeSeconds).Str();
  return probe.Result() == 0 ? output : "";
}

// Returns what version_compare does: below zero when a is older than b, zero when they are equal,
// above zero when a is newer.
long AppStd1::PHPCompareVersion(const std::string& a, const std::string& b) {
  return AskPhp("version_compare", {a, b});
}

bool AppStd1::PHPExtensionLoaded(const std::string& name) {
  return AskPhp("extension_loaded", {name}) == 1;
}

bool AppStd1::PHPFunctionExists(const std::string& name) {
  return AskPhp("function_exists", {name}) == 1;
}

// Leaves params as it was when there is no fitting server, which CheckDatabase recognises by the
// empty map. An error on the way is logged and not passed on, so it looks the same.
void AppStd1::DBParams(Session& ses, const std::string& type, StringMap& params) try {
  const auto servers = InternalCall("db.server");
  const std::string of_type = "/doc/elem[type=" + EscapePropValue(type) + "]";
  // Asked before ChosenServer, so that a type without servers returns before one has to be chosen.
  if (!servers.GetNode(of_type)) return;
  const auto row = servers.GetNode(of_type + "[name=" + EscapePropValue(ChosenServer(ses, type)) + "]");
  if (!row) return;
  params["type"] = type == "microsoft:sqlserver" ? "mssql" : type;
  params["host"] = row.Text("host");
  // "PostgreSQL 15.4 (Debian)" first loses its name and is then cut to the first word, 15.4, which
  // can be compared.
  params["version"] = str::CGetWord(str::Replace(row.Text("savedver"), "PostgreSQL ", ""));
} catch (const axo_err::Error& error) {
  AXO_DEBUG(logger, "No version of a %s server: %s", type.c_str(), error.what());
}

// ---- The requirements

void AppStd1::Validate(Session& ses, const XmlNode& requirements, ProblemList& problems) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto site =
      InternalCall(ses, "webdomain.edit", {{"elid", ses.Param("webdomain")}, {"su", OwnerName(ses)}, {"out", "xml"}})
          .GetRoot();
  if (site.Text("php") == "off") {
    // Nothing else is examined in this case, so the list names the one cause and not what follows
    // from it.
    problems["domain_php"].insert("off");
    return;
  }
  CheckAll(ses, SitePhp(ses, site), requirements, problems);
}

void AppStd1::Validate(Session& ses, ProblemList& problems) const {
  // A package without requirements passes without the site being opened.
  if (const auto requirements = GetRoot().FindNode("requirements")) Validate(ses, requirements, problems);
}

void AppStd1_1::Validate(Session& ses, ProblemList& problems) const {
  RealValidate(ses, GetRoot(), problems);
}

void AppStd1_1::RealValidate(Session& ses, const XmlNode& element, ProblemList& problems) const {
  // Here the requirements belong to the services. One that has any goes through the base class's
  // Validate, which opens the site again, and the problems of all of them gather in the same list.
  for (const auto& [path, service] : ServicesBelow(element))
    if (const auto requirements = service.FindNode("requirements")) Validate(ses, requirements, problems);
}

}  // namespace aps_common
