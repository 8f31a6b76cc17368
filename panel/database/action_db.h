#pragma once
#include <database/common.h>
#include <tvoapi/dbaction.h>

namespace tvopriv_action_database {

/// "db": the databases, by their DatabaseKey. A new one gets its first user from "db.users.edit"; a request with
/// neither "user" nor "username" makes none. Calls inside the process aren't held to the owner's limits.
class ActionDatabase : public tvo_api::TableIdListAction<DbAssign> {
 public:
  // Its children. The CheckAccess of each is MayUseDatabases.
  class DumpPath;
  class Dump;
  class Restore;
  class Upload;
  class LocalUpload;
  class Filter;
  class HappyFilter;

  ActionDatabase();

  /// The list is hidden while there is no server, and from a user who may have no database.
  bool Authorize(const tvo_api::Authen& who) const override;
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayUseDatabases(who); }
  void List(tvo_api::Session& ses) const override;

  void FormSetValues(tvo_api::Session& ses, const std::string& field, const std::string& value) const override;
  void TableFormTune(tvo_api::Session& ses, const DatabaseCursor& database) const override;
  void TableGet(tvo_api::Session& ses, const DatabaseCursor& database) const override;
  void TableDefaults(tvo_api::Session& ses) const override;
  void TableSet(tvo_api::Session& ses, const DatabaseCursor& database) const override;
  void TableBeforeDelete(tvo_api::Session& ses, const DatabaseCursor& database) const override;

  bool Find(tvo_api::Session& ses, const DatabaseCursor& database, const std::string& key) const override;
  std::string KeyValue(const DatabaseCursor& database) const override;

 private:
  void AddDumps();
};

}  // namespace tvopriv_action_database
