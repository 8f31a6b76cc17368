/*
 * Picks out the server that the parameter "FTP" names, registers its back-end, and handles the
 * delicate parts of editing user files. HashFor and Store fit together: a hash that the first
 * keeps is no change to the second, so nothing is written. CheckLogin and CheckHome hold back
 * values that would split a line.
 */
#include "backend.h"

#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/notloaded.h>

#include <algorithm>

namespace ftp_user {

axo_log::Module logger("ftp", "panvera");

std::optional<std::string> ChosenStorage(const std::string& server) {
  std::string value = axo_cf::GetParam("FTP");
  // GetWord also takes the word off `value`: "proftpd file" leaves "file" to return.
  if (str::GetWord(value) != server) return {};
  return value;
}

void Start(const std::string& server, const std::string& storage, const std::function<Interface*()>& make) {
  if (storage != "file") return;
  try {
    apistat::ModuleInterface("ftp", server);
    RegisterInterface(make());
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "There are no FTP pages, for %s is not set up: %s", server.c_str(), error.what());
    const auto* missed = dynamic_cast<const axo_err::Missed*>(&error);
    if (missed && missed->object() == "program") return;  // somebody has removed it: nobody can log in there
    tvo_api::AddNotLoaded("ftp.user", "start", server + ": " + error.what());
  }
}

void CheckLogin(const std::string& name) {
  if (name.empty() || name.find_first_of(":\r\n") != std::string::npos) throw axo_err::Value("name", name);
}

void CheckHome(const std::string& home) {
  if (home.find_first_of(":\r\n") != std::string::npos) throw axo_err::Value("home", home);
}

bool IsHashOf(const std::string& password, const std::string& hash) {
  const bool des = hash.size() == 13 &&
                   std::ranges::all_of(hash, [](unsigned char c) { return std::isalnum(c) || c == '.' || c == '/'; });
  // DES looks at eight characters only, so it says nothing about a longer password.
  const bool telling = str::IsCheapHash(hash) || (des && password.empty());
  // The hash itself supplies the salt, so the right password reproduces it exactly.
  return telling && str::Crypt(password, hash) == hash;
}

std::string HashFor(const std::string& password, bool is_hash, const std::string& present) {
  if (is_hash) return password;
  return IsHashOf(password, present) ? present : str::Crypt(password, str::CryptDefault);
}

void Store(ConfDataSet& record, std::initializer_list<std::pair<dd::Field*, std::string>> values) {
  // One differing value is enough for all of them to be set and posted together.
  if (std::ranges::all_of(values, [](const auto& value) { return value.first->Str() == value.second; })) return;
  for (const auto& [field, value] : values) field->Set(value);
  record.Post();
}

void RenameLine(ConfDataSet& lines, dd::Field& login, const std::string& old_name, const std::string& new_name) {
  // Throws before anything is deleted if the old login is absent.
  lines.Assert(old_name);
  // Without this return, the search below would find the account's own line and delete it.
  if (old_name == new_name) return;
  if (lines.Find(new_name)) lines.Delete();
  // The search and the deletion may have moved the cursor, so it goes back to the old line.
  lines.Assert(old_name);
  login.Set(new_name);
  lines.Post();
}

}  // namespace ftp_user
