#include "newserver.h"

#include <libaxo/axofile.h>
#include <libaxo/axolog.h>

#include "messages.h"
#include "store.h"
#include "zones.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

}  // namespace

NewServer::NewServer(const axo_xml::Xml& store, axo_client::Client& panel) : store_(store), panel_(panel) {
  for (const auto& site : store.GetNodes("/doc/data[@name='webdomain']/elem[php]"))
    phpOwners_.emplace(site.Text("users_name"), site.Text("php_mode"));
}

bool NewServer::Fit(const std::string& name, StringMap& params) {
  if (name == "db.server.edit") return !DatabaseServers().contains(params["name"]);
  if (name == "db_assign" || name == "db.adopt") {
    std::string& named = params[name == "db_assign" ? "db_server_name" : "elid"];
    if (const auto server = DatabaseServers().find(named); server != DatabaseServers().end()) named = server->second;
  }
  if (name == "webdomain") FitSite(params);
  if (name == "load_dns_zone" && !zonesMoved_) {
    zonesMoved_ = true;
    MoveZones(store_);
  }
  if (name == "webreconfigure.restore") OpenHomes();
  return true;
}

/// Whoever has sites with PHP may have had the right to a way that there is no more, and his new sites are to run it,
/// too. Once the sites are his, the panel would refuse the change for a user who has more of anything than he may.
void NewServer::Made(const std::string& name, const StringMap& params) {
  const auto owner = name == "user.edit" ? phpOwners_.find(params.at("elid")) : phpOwners_.end();
  if (owner == phpOwners_.end()) return;
  StringMap all = params;  // a limit that isn't sent is none
  if (OfferedPhp(owner->first).empty()) {
    for (const char* mode : {"apache", "nginxfpm"}) all[std::string("limit_php_mode_fcgi_") + mode] = "on";
    panel_.Query("func=user.edit", all);
  }
  all["limit_php_mode"] = PhpMode(owner->first, owner->second);
  panel_.Query("func=user.edit", all);
}

void NewServer::Refused(const std::string& name, const StringMap& params) {
  if (name == "sslcert.add") lostCertificates_.emplace(params.at("username"), params.at("crtname"));
}

/// The installation of a database server's software has made the panel know it already, under a name of its own.
const StringMap& NewServer::DatabaseServers() {
  if (databaseServers_) return *databaseServers_;
  databaseServers_.emplace();
  try {
    const auto servers = panel_.Query("func=db.server");
    const auto host = [](const axo_xml::XmlNode& row) {
      const std::string text = row.Text("host");
      return text == "127.0.0.1" ? "localhost" : text;
    };
    for (const auto& row : store_.GetNodes("/doc/data[@name='db.server.edit']/elem")) {
      const std::string name = row.Text("name");
      std::string twin;
      for (const auto& server : servers.elems()) {
        if (server.Text("type") != row.Text("type") || host(server) != host(row)) continue;
        twin = server.Text("name");
        if (twin == name) break;
      }
      if (!twin.empty()) (*databaseServers_)[name] = twin;
    }
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The panel's database servers are not known: %s", error.what());
  }
  return *databaseServers_;
}

void NewServer::FitSite(StringMap& site) {
  const std::string owner = site["users_name"];
  if (const auto mode = site.find("php_mode"); mode != site.end()) mode->second = PhpMode(owner, mode->second);
  const auto certificate = site.find("ssl_cert");
  if (certificate == site.end() || !lostCertificates_.contains({owner, certificate->second})) return;
  OutLogError("The web domain '%s' gets a self-signed certificate: the panel has refused the certificate '%s'",
              site["name"].c_str(), certificate->second.c_str());
  certificate->second = "selfsigned";
}

StringSet NewServer::OfferedPhp(const std::string& owner) {
  StringSet modes;
  const auto form = panel_.Query("func=webdomain.edit&sv_field=owner&owner=?", owner);
  for (const auto& mode : form.xml.GetNodes("/doc/slist[@name='php_mode']/*"))
    modes.insert(mode.GetProp("key").empty() ? mode.Str() : mode.GetProp("key"));
  return modes;
}

/// That way to run PHP, or the nearest one that the owner may use here.
std::string NewServer::PhpMode(const std::string& owner, const std::string& wanted) {
  const auto [known, isNew] = phpModes_.try_emplace(owner);
  StringSet& modes = known->second;
  if (isNew) modes = OfferedPhp(owner);
  if (modes.contains(wanted)) return wanted;
  std::string mode = modes.empty() ? "php_mode_fcgi_apache" : *modes.begin();
  for (const char* better : {"php_mode_fcgi_nginxfpm", "php_mode_fcgi_apache"})
    if (modes.contains(better)) mode = better;
  if (replacedModes_.insert(wanted + mode).second)
    OutLogError("PHP of the mode '%s' isn't offered here. Its web domains get the mode '%s'", wanted.c_str(),
                mode.c_str());
  return mode;
}

/// Apache answers only from folders that its configuration opens, and the package opens /var/www.
void NewServer::OpenHomes() {
  const auto folder = panel_.Query("func=pathlist").xml.GetNode("/doc/elem/apache-conf.d");
  if (!folder) return;
  // As the package has it: with ITK, PHP's module is switched off by another word, which a site's file can outvote.
  std::string rules = axo_file::ReadE(axo_file::ConcatPath(folder.Str(), "panvera.conf"));
  const std::string opening = "<Directory /var/www/>", end = "</Directory>\n";
  const size_t begin = rules.find(opening);
  if (begin == std::string::npos) return;
  rules = rules.substr(begin + opening.size(), rules.find(end, begin) + end.size() - begin - opening.size());

  StringVector homes{GetStoredPath(store_, "DefaultHomeDir")};  // where new users get theirs
  for (const auto& home : store_.GetNodes("/doc/data[@name='users']/elem/home")) homes.push_back(home.Str());
  std::erase(homes, "");
  std::string text;
  for (const std::string& given : homes) {
    const std::string home = axo_file::GoodPath(given) + "/";
    // An account may have any folder. The server's own stay closed.
    const bool own = home.starts_with("/home/") || home.find('/', 1) + 1 < home.size();
    if (home.starts_with("/var/www/") || !own || home.find_first_of("\"\\\n") != std::string::npos) continue;
    text += "<Directory \"" + home + "\">" + rules;
  }
  if (text.empty()) return;
  const axo_file::Attrs readable(0644);
  axo_file::Replace(axo_file::ConcatPath(folder.Str(), "panvera-homes.conf"),
                    "# Homes that were here before the panel. They have the same rules as those in /var/www.\n" + text,
                    &readable);
}

}  // namespace migrate
