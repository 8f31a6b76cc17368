#pragma once
#include <tvodb/limit_totals.h>

/// Databases that are marked as unaccounted count for neither limit.
namespace tvopriv_action_database {

class DatabaseLimit : public tvo_limit::Limit, public tvo_limit::CountsAll {
 public:
  DatabaseLimit() : Limit("db", 1u << axo_access::User) {}
  std::string GetUsed(const tvo_limit::UserCursor& user) const override;
  tvo_limit::UsedByUser GetUsedByAll() const override;
};

/// An account counts once on each server. The servers are asked, and what they throw is passed on.
class DbUsersLimit : public tvo_limit::Limit, public tvo_limit::CountsAll {
 public:
  DbUsersLimit() : Limit("db_users", 1u << axo_access::User) {}
  std::string GetUsed(const tvo_limit::UserCursor& user) const override;
  tvo_limit::UsedByUser GetUsedByAll() const override;
};

}  // namespace tvopriv_action_database
