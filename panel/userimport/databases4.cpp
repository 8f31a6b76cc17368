// The previous version names its databases' fields in its own way.
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include "importer.h"

namespace userimport_bin {

using str::url::Encode;

namespace {

axo_log::Module logger("userimport", "panvera");

StringMap Login(const axo_xml::XmlNode& user) {
  StringMap params = userimport::OldLoginRights(user);
  params.insert({{"hash", "on"}, {"password", user.Text("dbuserhash")}, {"confirm", user.Text("dbuserhash")}});
  return params;
}

}  // namespace

void Import4::LoadRemoteDatabases() {
  const auto list = source_.List("db");
  if (!list.GetNode("/doc/elem")) return;
  Local local;
  GetLocalDBInfo(local.databases, local.server_users);
  const auto servers = source_.Query(SourcePanel::Admin, "func=dbconf");
  source_.Detalize(SourcePanel::Admin, "dbconf.edit", "name", servers.GetNodes("/doc/elem"));
  StringMap types;
  for (const auto& server : servers.GetNodes("/doc/elem")) {
    const std::string name = server.Text("name");
    const bool is_local = server.Text("contype") == "local";
    if (is_local) types[name] = ConvertDBType(server.Text("type"));
    AXO_DEBUG(logger, "DB server '%s' connected as %s", name.c_str(),
              is_local ? "local, using for import" : "remote, do not using for import");
  }

  std::string program = GetDBDownloadUrl(Param("url"));
  program.pop_back();  // the mark before the query
  for (const auto& row : list.GetNodes("/doc/elem")) {
    const std::string name = row.Text("name"), key = Encode(row.Text("dbkey"));
    const auto type = types.find(row.Text("dbtype"));
    if (type == types.end()) {
      TellLeft(name, "It is on a database server elsewhere, to which the other panel is only connected.");
      continue;
    }
    ForDatabase(name, [&] {
      const auto users = source_.Query(SourcePanel::User, "func=db.users&elid=" + key);
      source_.Detalize(SourcePanel::User, "db.users.edit&needhash=on&plid=" + key, "name", users.GetNodes("/doc/elem"));
      Logins logins;
      for (const auto& user : users.GetNodes("/doc/elem")) logins.emplace_back(user.Text("dbusername"), Login(user));
      if (logins.empty()) return TellLeft(name, "It has no login of its own on the other server.");
      ImportDatabase(local, {name, type->second, program, "elid=" + key}, logins);
    });
  }
  TryAgain(local);
}

}  // namespace userimport_bin
