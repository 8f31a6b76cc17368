/*
 * Remembers in a file under "var" which description each table last had, as a hash, so that a
 * changed description can be told from a known one. Knows loads the file, Set notes a new hash in
 * memory, and Save writes them all back. Knows has to come before the first Set, since Set doesn't
 * load what the file holds.
 */
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/db/cache_impl.h>

namespace axo_db {

Fingerprints::Fingerprints(const ConnectionParams& params) {
  axo_hash::Hash hash(axo_hash::htMd5);
  for (const auto& part : {params.type, params.db, params.host, params.user}) hash.Update(part);
  const std::string label = params.label.empty() ? "" : params.label + ".";
  path_ = axo_file::ConcatPath("var", ".db.cache." + label + str::hex::Encode(hash.Str()));
}

// Fields count in their order. Settings left out here, such as save_history, can change without
// changing the fingerprint.
std::string Fingerprints::Of(const TableDesc& desc) {
  axo_hash::Hash hash(axo_hash::htMd5);
  const auto raw = [&hash](const auto& value) { hash.Update(reinterpret_cast<const char*>(&value), sizeof(value)); };
  hash.Update(desc.name);
  for (const auto field : desc.fields) {
    hash.Update(field->name).Update(field->reserved_text);
    raw(field->type);
    raw(field->size);
    raw(field->precision);
    raw(field->has_default);
    hash.Update(field->default_value);
    raw(field->nullable);
    raw(field->primary);
    hash.Update(field->ref_table);
    raw(field->on_delete);
    raw(field->on_update);
  }
  for (const auto& [columns, unique] : desc.indexes) {
    hash.Update(columns);
    raw(unique);
  }
  return str::hex::Encode(hash.Str());
}

bool Fingerprints::Knows(const std::string& table) {
  if (known_.empty()) str::Split(axo_file::ReadE(path_), "\n", known_);
  return known_.contains(table);
}

bool Fingerprints::Knows(const std::string& table, const std::string& fingerprint) {
  // The first test loads the file and keeps operator[] from adding an empty entry for an unknown
  // table.
  return Knows(table) && known_[table] == fingerprint;
}

void Fingerprints::Set(const std::string& table, const std::string& fingerprint) {
  known_[table] = fingerprint;
  changed_ = true;
}

void Fingerprints::Save() {
  if (!changed_) return;
  axo_file::Write(path_, str::Join(known_, "\n"));
  // Cleared only after writing, so a Write that throws leaves the changes to be saved later.
  changed_ = false;
}

}  // namespace axo_db
