// The installation of a package: what its script is told, and how it is run.
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/problems.h>
#include <tvodb/tvodb.h>
#include <web/aps/package.h>
#include <web/webdomain/tables.h>

#include <istream>
#include <limits>

namespace aps_common {
namespace {

using axo_xml::XmlNode;
using tvopriv_action_webdomain::Domain;

// Installs a package into a site and runs its script. AppStd1::Install copies the package to a
// temporary folder in the owner's home, gathers the script's environment from the site, the
// settings and the databases, and lets Mapping lay the files into the site and add their folders.
// Configure then runs the script as the owner. False means that the script failed and
// ReportFailure has noted it; other errors are thrown. The caller has to undo the changes in both
// cases.
constexpr int ScriptSeconds = 5 * 60;
constexpr size_t MaxOutput = 1 << 20;

void AddBaseUrl(const Domain& site, const std::string& path, StringMap& environment) {
  environment["BASE_URL_SCHEME"] = site.Secure ? "https" : "http";
  environment["BASE_URL_HOST"] = site.Name;
  // People write "blog" too, and scripts put it right behind the host.
  const std::string folder = axo_file::ConcatPath("/", path);
  // Ends with exactly one added slash: "blog" becomes "/blog/", and a path that already ends with
  // a slash keeps it.
  environment["BASE_URL_PATH"] = folder.ends_with('/') ? folder : folder + "/";
  // The port is told only when a secure site uses another than 443.
  if (site.Secure && site.SslPort.AsString() != "443") environment["BASE_URL_PORT"] = site.SslPort.AsString();
}

// With the prefix "app_", the parameter "app_title" becomes SETTINGS_title. The confirmation of a
// password is passed on in the same way, which is why Masks looks for it too.
void AddSettings(const Session& ses, const std::string& service, StringMap& environment) {
  const std::string prefix = EscapeApsField(service) + "_";
  StringVector params;
  ses.GetParams(params);
  for (const auto& name : params)
    if (name.starts_with(prefix)) environment["SETTINGS_" + name.substr(prefix.size())] = ses.Param(name);
}

void AddDatabase(Session& ses, const DatabaseChoice& database, const XmlNode& service, StringMap& environment) {
  for (const auto& alternative : Children(Descend(service, {"requirements", "choice"}), "requirements")) {
    if (Descend(alternative, {"db:db", "db:server-type"}).Str() != database.type) continue;
    // Tells the script which alternative was taken: the first whose server type is the chosen one.
    // The id is both in the name and in the value.
    environment["CHOICE_" + alternative.GetProp("id")] = alternative.GetProp("id");
    break;
  }
  StringMap server;
  AppStd1::DBParams(ses, database.type, server);
  std::string host = server["host"];
  // RGetWord also cuts the port off host, so this must come before host is stored:
  // "localhost:3306" leaves "localhost" and gives 3306. Without a colon no port variable is set.
  const std::string port = host.find(':') == std::string::npos ? "" : str::RGetWord(host, ':');
  // The id in the variable's name comes from the request, so that several databases don't
  // overwrite each other's variables.
  const std::string name = "DB_" + ses.Param(EscapeApsField(database.prefix + database.type + "_id"));
  environment[name + "_TYPE"] = database.type;
  environment[name + "_NAME"] = database.name;
  environment[name + "_LOGIN"] = database.user;
  environment[name + "_PASSWORD"] = database.password;
  environment[name + "_HOST"] = host;
  environment[name + "_VERSION"] = server["version"];
  if (!port.empty()) environment[name + "_PORT"] = port;
}

/// For str::Replace: the passwords among the variables, each with what stands in its place.
StringMap Masks(const Application& package, const StringMap& environment) {
  StringSet secret;
  // Built and escaped like the names in the environment, or a password would not be recognised
  // there.
  for (const auto& id : package.GetNodes("//*[local-name()='setting'][@type='password']/@id"))
    for (const char* end : {"", "_confirm"}) secret.insert(EscapeApsField("SETTINGS_" + id.Str() + end));
  StringMap masks;
  // Empty values are left out, for there is nothing in them to hide or to search for.
  for (const auto& [name, value] : environment)
    if (!value.empty() && (secret.contains(name) || (name.starts_with("DB_") && name.ends_with("_PASSWORD"))))
      masks[value] = "***";
  return masks;
}

/// The beginning of what it prints, as far as that is text. The rest is read too, or the script would wait forever.
std::string ReadOutput(axo_proc::Execute& script) {
  std::string output(MaxOutput, '\0');
  // Waits until the buffer is full or the script closes its output; gcount tells how much really
  // came.
  size_t length = script.Out().read(output.data(), output.size()).gcount();
  script.Out().ignore(std::numeric_limits<std::streamsize>::max());
  int sequence = 0, expected = 0;
  axo_xml::RemoveBadChars(output.data(), length, length, sequence, expected);
  output.resize(length);
  return output;
}

// The output goes into the log and into the reports as it is, so the caller must mask the
// passwords first.
void ReportFailure(const Session& ses, const std::string& application, const std::string& owner,
                   const std::string& output) {
  AXO_LOG(logger, ERROR, "Failed to install aps: '%s'", output.c_str());
  const auto report = [&](const char* type, const std::string& whose) {
    // The random key, eight bytes as 16 hexadecimal digits, keeps the failures of one application
    // apart.
    tvo_api::RegisterProblem problem(type, str::hex::Encode(str::Random(8)), tvo_api::ProblemError, 60);
    if (!whose.empty()) problem.add_owner(whose);
    problem.add_param("name", application).add_info(output).Post();
  };
  report("aps_install", "");
  // The owner gets a report of his own only if the session's level is below that of an
  // administrator.
  if (ses.auth.level() < axo_access::Admin) report("aps_install_for_user", owner);
}

}  // namespace

bool AppStd1::Install(Session& ses, const std::string& package) const {
  const auto owner = GetOwner(ses);
  const auto site = tvo_db::GetCache()->Get<Domain>();
  // Asking for the owner too keeps a request from naming somebody else's site.
  if (!site->DbFind("name = ? AND users = ?", ses.Param("webdomain"), owner->Id))
    throw axo_err::Access("webdomain", "");
  // Configure reads this parameter to choose the interpreter, so it has to be set before.
  if (ses.Param("php_elid").empty()) ses.SetParam("php_elid", site->PhpCgiVersion);

  // The script runs as the owner, who can't read var/aps.
  const axo_file::Attrs folders(02770, owner->Uid, owner->Gid), copies(-1, folders.owner(), folders.group());
  // The folder's name begins with WorkPrefix, by which a later cleaning finds it if the
  // installation breaks off.
  const auto work = owner->GetHome().MkFolder(WorkDir, folders).MkTmpFolder(WorkPrefix, folders);
  work.CopyIn(axo_file::GoodPath(package), "aps_dist", copies);
  const std::string dist = axo_file::ConcatPath(work.RealName(), "aps_dist");
  AXO_DEBUG(logger, "Install from source '%s' to dest '%s'", package.c_str(), dist.c_str());

  StringMap environment;
  AddBaseUrl(*site, ses.Param("path"), environment);
  StringList services;
  Services(services);
  for (const auto& service : services) {
    AddSettings(ses, service, environment);
    if (const DatabaseChoice database(ses, service); !database.type.empty())
      AddDatabase(ses, database, GetServiceNode(service), environment);
  }
  // Has to come before Configure, because it puts the files into the site that the script is to
  // set up, and adds the WEB_ variables.
  Mapping(FromToDesc(owner, package, axo_file::ConcatPath(site->DocRoot, ses.Param("path"))), copies, environment);

  // The masks go by value, so a variable that merely repeats a password is hidden in the log as
  // well.
  const StringMap masks = Masks(*this, environment);
  for (const auto& [name, value] : environment)
    AXO_DEBUG(logger, "export %s='%s'", name.c_str(), masks.contains(value) ? "***" : value.c_str());
  return Configure(ses, dist, environment, GetRoot(), owner);
}

bool AppStd1::Configure(Session& ses, const std::string& dist, const StringMap& environment, const XmlNode& element,
                        const UserCursor& owner) const {
  // Turns the path of the CGI binary into that of the command-line one, "php-cgi" into "php".
  const std::string php = str::Replace(GetPhpBinPath(ses.Param("php_elid")), "-cgi", "");
  AXO_DEBUG(logger, "current php_path %s", php.c_str());
  const std::string line = GetScript(element, php), folder = axo_file::ConcatPath(dist, "scripts");
  // A package without a script is finished once its files are in place.
  if (line.empty()) return true;
  AXO_DEBUG(logger, "Dest dir: '%s'", folder.c_str());

  // HOME and PATH are set last, so they win over variables of the same name from the package.
  StringMap variables = environment;
  variables["HOME"] = owner->Home;
  variables["PATH"] = "/usr/local/bin:/usr/bin:/bin";
  // The line begins with the interpreter's path and one separator: if the path has 12 characters,
  // the script starts at index 13. All that follows is passed as a single argument.
  axo_proc::Execute script({php, line.substr(php.size() + 1), "install"}, axo_proc::Execute::OutAndErr);
  script.SetUser(owner->Name).SetDir(folder).SetEnv(variables).SetTimeout(ScriptSeconds);
  const std::string output = ReadOutput(script);
  // Asked only after the output has been read to its end, since a script blocked on a full pipe
  // would not finish.
  if (script.Result() == 0) return true;
  ReportFailure(ses, GetRoot().Text("name"), owner->Name, str::Replace(output, Masks(*this, environment)));
  return false;
}

// Runs one script for each service that has a provision part and skips the others. The first
// failure ends the loop, and what earlier scripts did is not undone here. Without any such service
// the result is true.
bool AppStd1_1::Configure(Session& ses, const std::string& dist, const StringMap& environment, const XmlNode& element,
                          const UserCursor& owner) const {
  for (const auto& [path, service] : ServicesBelow(element))
    if (const auto provision = service.FindNode("provision"))
      if (!AppStd1::Configure(ses, dist, environment, provision, owner)) return false;
  return true;
}

}  // namespace aps_common
