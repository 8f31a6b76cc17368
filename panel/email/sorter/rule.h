#pragma once
#include <email/private.h>

#include <string>
#include <vector>

/// The rules by which a box's mail is sorted. Dovecot follows them whichever server hands it the mail: each is a Sieve
/// script in the box's folder ".sieve", and ".dovecot.sieve" includes them in their order.
namespace tvopriv_email {

using RuleRow = std::shared_ptr<tvo_db::EmailFilterTable>;

/// A condition or an action, as the fields of its form. The id stays when others are deleted.
struct Clause {
  int id = 0;
  StringMap fields;

  std::string operator[](const std::string& field) const;
};
using Clauses = std::vector<Clause>;

/// What the column `rule` holds.
struct Rule {
  explicit Rule(const std::string& stored = {});
  /// Never empty.
  std::string Stored() const;

  /// Until it has both it does nothing: else a rule that is half entered would throw all mail away.
  bool IsComplete() const { return !conditions.empty() && !actions.empty(); }

  Clauses conditions, actions;
};

/// A row without a rule names a script that came from elsewhere. That is included, and never written or removed.
inline bool IsForeign(const RuleRow& row) {
  return row->Rule == "";
}

/// The ids of a box's rules, in the order in which they run.
StringVector RuleIds(const Box& box);

}  // namespace tvopriv_email
