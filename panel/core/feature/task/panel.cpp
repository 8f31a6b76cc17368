/*
 * Has the running panel core follow a change of software, through local queries. ShutSitesDown
 * belongs before the daemons are swapped and TakeUp after it: the core checks each changed
 * package, is restarted, and then fills in sites, FTP and database servers. A step of TakeUp that
 * fails leaves its message in the result and the next one still runs. Tell registers the outcome
 * as a problem, or clears it.
 */
#include "panel.h"

#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>

#include <algorithm>
#include <optional>

#include "run.h"
#include "setup.h"

namespace tvo_features::panel {
namespace {

axo_client::Local Core() {
  return {"panvera", "feature"};
}

/// Empty when no module has that function.
std::optional<axo_client::Result> Call(const std::string& func, const StringMap& params = {}) {
  try {
    return Core().Query("func=" + func, params);
  } catch (const axo_err::Error& error) {
    // A "missed" error about anything but the function itself is a real failure and goes on to the
    // caller.
    if (error.type() == "missed" && error.value() == func) return {};
    throw;
  }
}

/// The old core first finishes the requests that it has, which may take longer than a client waits for a new one. It
/// still sends downloads when it has given up its place, for hours. Nobody waits for these: all sites can be down now.
void RestartCore() {
  const std::string old = Core().Query("func=exit").value("pid"), place = axo_proc::SingleInstance::PidFile("panvera");
  const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(30);
  // Either is enough to go on: the pid file no longer names the old core, or that process has
  // ended and merely left its pid behind.
  while (axo_file::ReadE(place) == old && axo_proc::Exists(axo_proc::FromString(old))) {
    if (std::chrono::steady_clock::now() > limit) throw Failure("The panel is too busy to start anew.");
    axo_proc::Sleep(20);
  }
  // The answer isn't used; that the query returns without throwing shows that a core takes
  // requests again before the later steps need it.
  Core().Query("func=whoami");
}

void RestoreSites() {
  const auto answer = Call("webreconfigure.restore");
  if (answer && !answer->value("bad_domains").empty())
    throw Failure("These sites did not come back: " + answer->value("bad_domains"));
}

void AddDatabaseServer(const PackageInfo& package) {
  StringMap row = package.dbserver;
  const auto servers = Call("db.server");
  const std::string local = "(host='localhost' or host='127.0.0.1') and type=" + axo_xml::EscapePropValue(row["type"]);
  const std::string named = "name=" + axo_xml::EscapePropValue(row["name"]);
  // A local server of the same type, or any server of the same name, is left alone, and so is its
  // password.
  if (!servers || servers->xml.GetNode("/doc/elem[" + local + " or " + named + "]")) return;
  // insert keeps the keys that the package's description already sets, so a host given there wins
  // over "localhost".
  row.insert({{"sok", "ok"}, {"host", "localhost"}, {"password", str::hex::Encode(str::Random(16))}});
  // The password is set before the entry is made: if this throws, the panel lists no server that
  // it can't log in to, and a later run tries again.
  SetPassword(package, row["password"]);
  Call("db.server.edit", row);
}

}  // namespace

void ShutSitesDown() {
  const auto sites = Call("webdomain");
  if (sites && sites->elems()) Call("webreconfigure.initialize", {{"shutdown", "on"}});
}

StringVector TakeUp(const Catalog& catalog, const StringSet& changed, const StringSet& on) {
  StringVector failures;
  const auto attempt = [&](const auto& step) {
    try {
      step();
    } catch (const std::exception& error) {
      failures.push_back(error.what());
    }
  };
  const auto any = [&](const StringSet& names, const auto& test) {
    // The result of Find isn't checked, so each name passed in must be in the catalog.
    return std::ranges::any_of(names, [&](const auto& name) { return test(*catalog.Find(name)); });
  };
  const auto web = [](const PackageInfo& package) { return !package.web.empty(); };
  const auto ftp = [](const PackageInfo& package) { return package.feature == "ftp"; };

  for (const auto& name : changed) attempt([&] { Call("feature.check", {{"elid", catalog.Find(name)->sysname}}); });
  attempt(RestartCore);
  // When nginx gives way to httpd, both are in `changed` and httpd is on, so the sites return.
  // When the last web server goes, nothing could serve them and the step is skipped.
  if (any(changed, web) && any(on, web)) attempt(RestoreSites);
  if (any(changed, ftp) && any(on, ftp)) attempt([] { Call("ftp.reconfigure"); });
  for (const auto& name : changed)
    if (const auto package = catalog.Find(name); on.contains(name) && !package->dbserver.empty())
      attempt([&] { AddDatabaseServer(*package); });
  return failures;
}

void Tell(const StringVector& failures) try {
  // Type and id are the same on each call, so a run that succeeds clears what an earlier one
  // registered.
  const std::string type = "feature_upkeep", id = "software";
  if (failures.empty()) {
    Core().Query("func=problems.delete&elid=?", type + " " + id);
    return;
  }
  Core().Query("func=problems.register", StringMap{{"name", type},
                                                   {"id", id},
                                                   {"level", "error"},
                                                   {"param_reason", str::Join(failures, "\n")},
                                                   {"param_home", axo_file::GetCurrentDir()}});
} catch (const axo_err::Error&) {  // it is in the log
}

}  // namespace tvo_features::panel
