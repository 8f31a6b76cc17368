#include <core/feature/catalog/catalog.h>
#include <core/feature/catalog/in_use.h>
#include <libaxo/db/driver.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include "common.h"
#include "local_files.h"

// The database servers that the page "Software" installs and removes.
namespace tvopriv_action_database {
namespace {

/// The rows of this machine's own server of a type. Another port is another server's, such as a container's.
std::vector<ServerCursor> InstalledServers(const std::string& type) {
  const int usual_port = type == "mysql" ? 3306 : 5432;
  std::vector<ServerCursor> servers;
  const auto rows = tvo_db::GetCache()->Query("SELECT id, host FROM db_server WHERE type = ?", type);
  for (; !rows->Eof(); rows->Next()) {
    const auto address = axo_db::SplitHost(rows->AsString("host"));
    if ((address.port == 0 || address.port == usual_port) && dbms::IsLocalHost(address.host))
      servers.push_back(tvo_db::GetCache()->Get<DbServer>(rows->AsString("id")));
  }
  return servers;
}

void AddDatabases(const ServerCursor& server, StringVector& names) {
  const auto rows = tvo_db::GetCache()->Query("SELECT name FROM db_assign WHERE db_server = " + server->Id.AsString() +
                                              " ORDER BY name");
  for (; !rows->Eof(); rows->Next()) names.push_back(rows->Str());
}

bool Answers(const ServerCursor& server) {
  try {
    Connect(server);
    return true;
  } catch (const axo_err::Error&) {
    return false;
  }
}

/// Forgets a server that was removed.
struct EventServerRemoved : tvo_api::Event {
  EventServerRemoved() : Event("feature.check", "db.server.removed", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    const tvo_features::Catalog catalog;
    const auto package = catalog.FindSysname(ses.Param("elid"));
    if (!package || !package->dbserver.contains("type") || catalog.On().contains(package->name)) return;
    for (const auto& server : InstalledServers(package->dbserver.at("type"))) {
      // Removed by force, it has left its data on the disk, and they are their owners' again when it comes back. One
      // that still answers was installed by hand.
      StringVector databases;
      AddDatabases(server, databases);
      if (databases.empty() && !Answers(server))
        tvo_api::Submit("db.server.delete", {{"elid", axo_session::AppendElid("", server->Name)}});
    }
  }
};

TVO_MODULE(database_software, "database") {
  for (const auto& package : tvo_features::GetFeaturesXml().GetNodes("//package[dbserver]"))
    tvo_features::KeepWhileInUse({package.GetProp("name")}, [type = package.FindNode("dbserver").GetProp("type")] {
      StringVector names;
      for (const auto& server : InstalledServers(type)) AddDatabases(server, names);
      return names;
    });
  new EventServerRemoved;
  // The set-up of phpMyAdmin leaves its list of servers empty.
  if (axo_file::ReadE(axo_cf::GetPath("phpmyadmin-servers")).empty()) FillConfigIni();
}

}  // namespace
}  // namespace tvopriv_action_database
