/*
 * Keeps a column's text RSA-encrypted: Set cuts it into blocks that the key can take, encrypts
 * each and joins their base64 forms with "|", and Decrypt reverses that on each read.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/db/crypted.h>

namespace axo_db {

// 11 bytes of each block are padding.
CryptedField::CryptedField(CustomTable* table, const std::string& name, const axo_crypto::RsaPrivateKey& key)
    : TextField(table, name), key_(key), block_(key.sigsize() - 11) {}

void CryptedField::Set(const std::string& value) {
  // A step of 0 would keep the loop below from ending.
  axo_err::Assert(block_ != 0, "Max block length = 0");
  std::string stored;
  // With a sigsize of 256, block_ is 245, so 300 bytes become blocks of 245 and 55. An empty text
  // makes no block and is stored empty.
  for (size_t i = 0; i < value.size(); i += block_) {
    const std::string block = axo_crypto::crypt::Crypt(key_, value.substr(i, block_));
    str::inpl::Append(stored, str::base64::Encode(block), "|");
  }
  TextField::Set(stored);
}

std::string CryptedField::Decrypt(std::string stored) const {
  std::string value;
  while (!stored.empty()) {
    const std::string block = str::GetWord(stored, '|');
    if (!block.empty()) value += axo_crypto::crypt::Decrypt(key_, str::base64::Decode(block));
  }
  return value;
}

std::string CryptedField::AsString() const {
  return Decrypt(TextField::AsString());
}
std::string CryptedField::OldValue() const {
  return Decrypt(TextField::OldValue());
}
CryptedField& CryptedField::operator=(const std::string& value) {
  Set(value);
  return *this;
}
CryptedField& CryptedField::operator=(const CryptedField& other) {
  Field::operator=(other);
  return *this;
}

}  // namespace axo_db
