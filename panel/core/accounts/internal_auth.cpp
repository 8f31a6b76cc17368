/*
 * Answers logins and password changes for administrators and resellers from the panel's user
 * table. Each request takes its own cursor; Lookup moves it to the account's row and decides
 * whether this class answers for it. A refused login leaves the reply without the "ok" that Fillup
 * adds.
 */
#include <core/accounts/internal_auth.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr_random.h>
#include <openssl/crypto.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

InternalAuth::Cursor InternalAuth::GetCursor() {
  return tvo_db::GetCache()->Get<tvo_db::User>();
}

bool InternalAuth::Lookup(const Cursor& user, const std::string& name) const {
  return user->Name.Lookup(name) && (user->Level == account::Admin || user->Level == account::Reseller);
}

void InternalAuth::Fillup(axo_xml::Xml& reply, const Cursor& user) const {
  const auto ok = reply.GetRoot().AppendChild("ok");
  ok.SetProp("level", user->Level).SetProp("name", user->Name).SetProp("method", name());
  ok.AppendChild("ext", user->Id.AsString()).SetProp("name", "id");
  ok.AppendChild("ext", user->Active.AsString()).SetProp("name", "active");
  // Lookup refuses this level here, so it only matters to a class that overrides Lookup.
  const bool super = user->Level == account::Super;
  ok.AppendChild("ext", super ? "on" : tvo_limit::GetLimit(user, "shell")).SetProp("name", "shell");
}

bool InternalAuth::IsOwner(const tvo_api::Authen& who, const std::string&) const {
  return who.level() >= account::Admin;
}

void InternalAuth::SetPassword(const std::string& name, const std::string& password) const {
  const auto user = GetCursor();
  if (!Lookup(user, name)) return;
  if (password.empty()) throw axo_err::Value("passwd", "");  // everybody could log in
  user->SafePasswd = str::Crypt(password, str::CryptDefault);
  user->Post();
}

// Unlike a login by password, this accepts an inactive account too; "active" in the reply tells.
void InternalAuth::AuthenByName(axo_xml::Xml& reply, const std::string& name) const {
  const auto user = GetCursor();
  if (Lookup(user, name)) Fillup(reply, user);
}

void InternalAuth::AuthenByPassword(axo_xml::Xml& reply, const std::string& name, const std::string& password) const {
  const auto user = GetCursor();
  if (!Lookup(user, name) || !user->Active) return;
  const std::string stored = user->SafePasswd;
  if (stored.empty()) return;
  // The stored hash brings its own salt and method, so the right password gives the same string
  // again.
  const std::string hash = str::Crypt(password, stored);
  // Sizes come first, for CRYPTO_memcmp reads that many bytes of both.
  if (hash.size() == stored.size() && !CRYPTO_memcmp(hash.data(), stored.data(), stored.size())) Fillup(reply, user);
}

bool InternalAuth::Find(const std::string& name) const {
  return Lookup(GetCursor(), name);
}
