/*
 * Keeps named values in the props table, where a name has a plain, an encrypted and a text column.
 * Database parameters are looked up there first and then among the defaults registered in memory
 * under a lock. The private key is read from its file, and UpdateToCryptoField uses it to turn a
 * plain column of another table into an encrypted one, once. A job at commit then clears the old
 * plain text out of the database file.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/private.h>
#include <tvodb/tvodb.h>

namespace tvo_db {

using tvopriv_tvodb::logger;

namespace {

/// SQLite leaves what was overwritten in free places of its file and in the log beside it. This writes both anew, which
/// must wait until the transaction has ended.
class WipeOverwritten : public axo_job::SafeJob {
 protected:
  void onCommit() override {
    // SQLite refuses VACUUM inside a transaction, so the open one ends first.
    GetCache()->Commit();
    GetCache()->Prepare("VACUUM").Execute();
    // Comes last because in WAL mode VACUUM itself writes through the log; TRUNCATE then moves the
    // pages to the file and cuts the log to zero bytes.
    GetCache()->Prepare("PRAGMA wal_checkpoint(TRUNCATE)").Execute();
  }
};

}  // namespace

Props::Props()
    : CustomTable("props"),
      Name(this, "name", 255),
      Value(this, "value", 255),
      CryptedValue(this, "crypted_value", GetPrivateKey()),
      TextValue(this, "text_value") {
  Name.info().primary = true;
  Name.info().nullable = false;
}

bool Props::Set(const std::string& name, const std::string& value) {
  // An empty value deletes the whole row, and with it the encrypted and text values under the same
  // name.
  return StoreValue(*this, FindForUpdate(name), value, [&] { Name = name; });
}

std::string GetProp(const std::string& name) {
  const auto props = GetCache()->Get<Props>();
  return props->Find(name) ? props->Value.AsString() : std::string();
}

void SetProp(const std::string& name, const std::string& value) {
  GetCache()->Get<Props>()->Set(name, value);
}

std::string GetTextProp(const std::string& name) {
  const auto props = GetCache()->Get<Props>();
  return props->Find(name) ? props->TextValue.AsString() : std::string();
}

void SetTextProp(const std::string& name, const std::string& text) {
  const auto props = GetCache()->Get<Props>();
  // Unlike Set, an empty text keeps the row, so a plain value beside it stays.
  if (!props->FindForUpdate(name)) {
    props->New();
    props->Name = name;
  }
  props->TextValue = text;
  props->Post();
}

void RegisterDbParam(const std::string& name, const std::string& value) {
  AXO_LOG(logger, EXT, "Registering db param '%s' with value '%s'", name.c_str(), value.c_str());
  auto& params = *GetConfParams();
  axo_thread::LockWrite guard(params.lock);
  // The first default wins: try_emplace leaves a known one as it is.
  const auto [known, added] = params.defaults.try_emplace(name, value);
  if (!added)
    AXO_LOG(logger, WARNING, "\tdb param '%s' already registered with value '%s'", name.c_str(), known->second.c_str());
}

std::string GetDbParam(const std::string& name) {
  // An empty result counts as not set, so SetDbParam with an empty value brings the registered
  // default back.
  if (const std::string value = GetProp(name); !value.empty()) return value;
  auto& params = *GetConfParams();
  axo_thread::LockRead guard(params.lock);
  const auto known = params.defaults.find(name);
  return known == params.defaults.end() ? std::string() : known->second;
}

void SetDbParam(const std::string& name, const std::string& value) {
  SetProp(name, value);
}

bool FindDbOption(const std::string& name) {
  return GetProp(name) == "on";
}

void SetDbOption(const std::string& name, bool on) {
  SetProp(name, str::OnOff(on));
}

axo_crypto::RsaPrivateKey GetPrivateKey() {
  return axo_crypto::pem_private::Decode(axo_file::ReadE(axo_cf::GetPath("secure-private-key")));
}

std::string Decode(const std::string& stored) {
  return GetCache()->Get<Props>()->CryptedValue.Decrypt(stored);
}

void UpdateToCryptoField(const std::string& table, const std::string& column, const std::string& backup_column) {
  const std::string marker = "cryptconvert_" + table + "_" + column;
  const auto props = GetCache()->Get<Props>();
  if (props->Find(marker)) return;
  // First all of them are encrypted: a value that can't be leaves the column as it is, and none is ever done twice.
  StringMap encrypted;
  const auto key = GetPrivateKey();
  for (auto rows = GetCache()->Query("SELECT id, " + column + " FROM " + table); !rows->Eof(); rows->Next()) {
    const std::string plain = rows->AsString(1);
    encrypted[rows->AsString(0)] = plain.empty() ? plain : str::base64::Encode(axo_crypto::crypt::Crypt(key, plain));
  }
  // Both columns get the encrypted value, so the backup column holds no plain text either.
  for (const auto& [id, value] : encrypted)
    GetCache()->Query("UPDATE " + table + " SET " + column + "=?, " + backup_column + "=? WHERE id=?", value, value,
                      id);
  if (!encrypted.empty()) {
    // The updates went past the record cache, which may still hold plain values.
    GetCache()->ClearCache(table);
    new WipeOverwritten;
  }
  // Set last: after an exception there is no marker, and the next call begins anew.
  props->Set(marker, "on");
}

}  // namespace tvo_db
