#pragma once
#include <libaxo/axoaccess.h>
#include <libaxo/axotypes.h>

#include <map>
#include <optional>
#include <string>

namespace axo_db {
class CustomTable;
}

/// Which functions and fields a user may use. An answer is a word of bits.
namespace tvo_api {

class Authen;
class Session;

enum AccessBits {
  AccessRead = 1,
  AccessWrite = 2,
  AccessCreate = 4,
  AccessGroup = 8,     // a group of the user decided
  AccessDirect = 16,   // there is a rule for this very function
  AccessDefault = 32,  // there is none: the user's policy decided
  AccessInherit = 64,  // the rule holds for the functions below too
  AccessUser = 128     // it is the user's own rule
};

/// Access to the fields of a form: that of the named ones, and of all others.
struct FieldAccessList {
  int access = 0;
  std::map<std::string, int> fields;
};

/// Whether a user may call what no rule forbids, or only what a rule allows.
bool GetAccessPolicy(const std::string& user);
void SetAccessPolicy(const std::string& user, bool allow);

/// The user's own rule; AccessGroup alone when there is none.
int _GetAccess(const std::string& user, bool policy, const std::string& func);
/// `level` is the user's; 0 leaves his groups out.
int GetFuncAccess(const std::string& user, int level, const std::string& func);
/// Whether nothing of a function is forbidden, to the user or to those who act as him: what somebody may not do he may
/// not do as another user either. That holds also for what isn't offered to his own level.
bool HasFuncAccess(const Authen& who, axo_access::AccessMask levels, const std::string& func);
void SetFuncAccess(const std::string& user, const std::string& func, int access);
void GetFieldAccess(const std::string& user, int level, const std::string& func, FieldAccessList& list);
void SetFieldAccess(const std::string& user, const std::string& func, const std::string& field, int access);

/// Whether the panel acts in somebody's name for all that he has, whatever he may open: nothing is forbidden or hidden
/// then but what isn't offered to his level, nor by a limit that is lower than what he has. The panel's own programs
/// ask for it, and its steps that nobody's session runs, with "su" and "all_rights=on".
bool HasAllRights(const Authen& who);

/// Whether a filter is imposed in that list on the caller, or on somebody who acts as him.
bool HasImposedFilter(const Session& ses, const std::string& list);
/// Throws axo_err::Missed when such a filter hides that record. Needed only for what a request reaches without a look
/// for its record in the panel's database: by a folder, say, or by a query of all that belongs to something.
void RequireSeen(const Session& ses, const std::string& list, const std::string& key);

/// Throws axo_err::Access for an administrator who is shown only some users. For functions that reach what all of them
/// have, such as the password of a database server.
void RequireAllSeen(const Session& ses);

/// The users whom an imposed filter hides from an administrator. For functions that reach users by other roads than
/// their list.
class HiddenUsers {
 public:
  explicit HiddenUsers(const Session& ses);
  /// Whether there can be any: for functions that show what all users have.
  bool Any() const { return filtered_; }
  bool Has(const std::string& name, int level);
  bool Has(const std::string& name);
  /// Whether a record is that of such a user, or belongs to something of his.
  bool HasRecord(axo_db::CustomTable& table, const std::string& id);
  /// Those of a level whom he does see; nothing when no filter decides that.
  const std::optional<StringSet>& Seen(int level);

 private:
  const Session& ses_;
  const bool filtered_;
  std::map<int, std::optional<StringSet>> seen_;  // by level; nothing for one without a list
  std::map<std::string, int> levels_;             // by name
};

/// Functions that belong to another one without standing on its toolbar, as the steps of a wizard: a right that spreads
/// from that function reaches them too. Groups change only while modules are made.
void AddActionToGroup(const std::string& action, const std::string& group);
const StringList& GetActionGroup(const std::string& group);

// For modules outside: nothing in this repository calls these.

void DropActionFromGroup(const std::string& action, const std::string& group);

}  // namespace tvo_api
