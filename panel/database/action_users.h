#pragma once
#include <database/common.h>

namespace tvopriv_action_database {

/// The names of the form's check boxes, which are also the drivers'.
extern const StringVector Privileges;

/// "db.users": the accounts that have rights on one database, whose DatabaseKey is the list's "elid" and the form's
/// "plid". Those that aren't the owner's own (accounts.h) are listed and can be taken off the database, and no more.
///
/// A request that names none of the privileges gives a new or joining user all of them, and leaves those of another as
/// they are. Hooks after the form find the internal parameters "user_owner_id", "server_id" and "db_user_name".
class ActionDbUsers : public tvo_api::StdListAction {
 public:
  // Its children. The CheckAccess of each is MayUseDatabases.
  class Redirect;
  class Identity;

  ActionDbUsers() : StdListAction("db.users", axo_access::AccessUser) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return MayUseDatabases(who); }
  void List(tvo_api::Session& ses) const override;
  void Get(tvo_api::Session& ses, const std::string& user) const override;
  void Set(tvo_api::Session& ses, const std::string& user) const override;
  void Del(tvo_api::Session& ses, const std::string& user) const override;
};

}  // namespace tvopriv_action_database
