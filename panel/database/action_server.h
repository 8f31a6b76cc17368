#pragma once
#include <database/common.h>
#include <tvoapi/dbaction.h>

namespace tvopriv_action_database {

/// "db.server": the servers on which databases are made. Deleting one only forgets it, with the rows of its databases.
///
/// The internal parameter "docker" = "on" says that a request is about a server in a container.
class ActionDbServer : public tvo_api::TableNameListAction<DbServer> {
 public:
  // Its children.
  class Filter;
  class Settings;
  class DbUnassigned;
  class GetDefaultMysql;
  class UpdateVersion;
  class GetServerMaxUsernameLen;

  ActionDbServer();

  void List(tvo_api::Session& ses) const override;
  void TableDefaults(tvo_api::Session& ses) const override;
  void TableGet(tvo_api::Session& ses, const ServerCursor& server) const override;
  void FormSetValues(tvo_api::Session& ses, const std::string& field, const std::string& value) const override;
  /// Refuses a server that doesn't let its administrator in.
  void TableSet(tvo_api::Session& ses, const ServerCursor& server) const override;

  /// Puts a function into the flow "dbserver".
  static void JoinFlow(const std::string& func);

 private:
  void AddTools();
  static void FillBindSelect(tvo_api::Session& ses);
  static void CheckServer(const tvo_api::Session& ses, const ServerCursor& server);
  static void ChangeServerPasswd(const ServerCursor& server, axo_db::ConnectionParams& params);
};

}  // namespace tvopriv_action_database
