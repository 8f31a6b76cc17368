#pragma once
#include <libaxo/db/table.h>

#include <string>

namespace tvo_api {
class Session;
}

/// The second factor of a login: a code of six digits that changes every 30 seconds.
namespace tvo_api::totp {

/// Who has one, and the secret that his device shares.
class TotpTable : public axo_db::IdTable {
 public:
  TotpTable();
  /// Makes the user's row current; false when he has none.
  virtual bool FindByUser(const std::string& user);

  axo_db::StringField User;
  axo_db::StringField Login;
  axo_db::StringField Secret;
  /// The half minute of the last code that was accepted: neither it nor an older one opens anything again.
  axo_db::IntField LastStep;
};

// Secrets are 40 bytes, written as 64 letters and digits. For other lengths the answer is empty; a block is 5 bytes or
// 8 characters, and one that is too short throws std::out_of_range.
std::string Encode(const std::string& data);
std::string Decode(const std::string& text);
std::string Encode32Block(const std::string& data);
std::string Decode32Block(const std::string& text);

/// The current code for a secret, or for the user's own one when it is empty. Empty when there is no good secret: never
/// accept an empty code.
std::string GetHashPassword(const std::string& user, const std::string& secret);

/// The half minute, counted since 1970, to which a typed code belongs. The one before and the one after the present
/// count, too, as clocks differ. 0 for a wrong code and for a bad secret.
int FindStep(const std::string& secret, const std::string& code);

// For modules outside: nothing in this repository calls these.

/// Whether the request needn't wait for a code.
bool IsConfirm(const Session& ses);

}  // namespace tvo_api::totp
