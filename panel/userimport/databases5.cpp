// The source is the same panel: what its forms tell is what the functions here take.
#include <libaxo/axoclient.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr_codec.h>

#include "importer.h"

namespace userimport_bin {

using str::url::Encode;

namespace {

axo_log::Module logger("userimport", "panvera");

}  // namespace

void Import5Mintu::LoadRemoteDatabases() {
  const auto list = source_.List("db");
  if (!list.GetNode("/doc/elem")) return;
  Local local;
  GetLocalDBInfo(local.databases, local.server_users);
  StringMap types;
  for (const auto& server : source_.Query(SourcePanel::Admin, "func=db.server&filter=off").GetNodes("/doc/elem"))
    types[server.Text("name")] = server.Text("type");

  for (const auto& row : list.GetNodes("/doc/elem")) {
    const std::string name = row.Text("name"), key = Encode(row.Text("pair"));
    const auto type = types.find(row.Text("server"));
    if (type == types.end()) {
      TellLeft(name, "The other panel doesn't tell on which server it is.");
      continue;
    }
    // Before anything is made here: a database that had come without them would be skipped at the next try.
    ForDatabase(name, [&] {
      const std::string charset =
          source_.Query(SourcePanel::User, "func=db.edit&elid=" + key).GetRoot().Text("charset");
      ImportDatabase(local, {name, type->second, Param("url"), "func=db.dump&elid=" + key, charset}, ReadLogins(key));
      // Its site goes on asking there, as for one in a container.
      if (const std::string address = row.Text("server_host"); !address.empty() && address != "localhost")
        Tell("db_address", {{"username", username_}, {"value", name}, {"address", address}}, "");
    });
  }
  TryAgain(local);
}

Import4::Logins Import5Mintu::ReadLogins(const std::string& key) {
  const auto users = source_.Query(SourcePanel::User, "func=db.users&elid=" + key);
  source_.Detalize(SourcePanel::User, "db.users.edit&needhash=on&plid=" + key, "name", users.GetNodes("/doc/elem"));
  AXO_DEBUG(logger, "imported db users xml:\n%s", axo_client::MaskedText(users).c_str());
  Logins logins;
  for (const auto& user : users.GetNodes("/doc/elem")) {
    if (user.Text("foreign") == "on") continue;  // somebody else's: his own import brings it
    StringMap params;
    userimport::FillParamsMap(user, params, "plid,elid,name,username", false);
    logins.emplace_back(user.Text("name"), params);
  }
  return logins;
}

}  // namespace userimport_bin
