#pragma once
#include <libaxo/axocrypto.h>
#include <libaxo/db/field.h>

namespace axo_db {

/// A text that the database holds encrypted with an RSA key. Every reading decrypts, which takes about a millisecond:
/// not for lists. The same text is stored differently each time.
class CryptedField : public TextField {
 public:
  CryptedField(CustomTable* table, const std::string& name, const axo_crypto::RsaPrivateKey& key);

  void Set(const std::string& value) override;
  std::string AsString() const override;
  std::string OldValue() const override;

  /// The plain text of a stored one. Throws when it was encrypted with another key.
  std::string Decrypt(std::string stored) const;

  CryptedField& operator=(const std::string& value);
  CryptedField& operator=(const CryptedField& other);

 private:
  axo_crypto::RsaPrivateKey key_;
  size_t block_;
};

}  // namespace axo_db
