#pragma once
#include <libaxo/axolog.h>
#include <libaxo/db/cache.h>
#include <tvoapi/rights.h>

#include <map>
#include <memory>
#include <string>

/// The tables behind the rights in the database, and what is remembered of them.
namespace tvo_api::rights {

extern axo_log::Module logger;

/// Subjects: users, and groups under "#" and their name.
struct TableUserAccess : axo_db::Table {
  TableUserAccess();
  axo_db::BoolField Super;
  axo_db::BoolField Policy;
  axo_db::IntField Level;
};

/// One rule of a subject for a function.
struct TableFuncAccess : axo_db::CustomTable {
  TableFuncAccess();
  axo_db::ReferenceField User;
  axo_db::StringField Name;
  axo_db::IntField Access;
};

struct TableGroupMembers : axo_db::Many2Many {
  TableGroupMembers();
};

/// What is remembered of each subject, so that a question needs no database.
///
/// A thread that has changed rights sees them at once, in a view of its own; the others see them after its commit.
class AccessPrivate {
 public:
  struct UserAccess {
    bool policy = false;
    bool super = false;
    StringVector groups;
    std::map<std::string, AccessRule> rules;

    /// Gives the rule to every function that is reached from this one and has none.
    void BuildAccess(const std::string& func, const AccessRule& rule);

   private:
    void Reach(const std::string& func, const AccessRule& rule);
  };
  using UserAccessPtr = std::shared_ptr<const UserAccess>;

  static UserAccessPtr GetUserAccess(const std::string& subject);
  /// To be called after each change of a subject's records. An empty name stands for all subjects.
  static void DropUserAccess(const std::string& subject);
};

}  // namespace tvo_api::rights
