/*
 * Applies the name and password of a request to a user's record, ends sessions that no longer fit
 * it, and adjusts what the forms show. SetPassword and DropSessions compare with old values, so
 * the record must already be in Edit(), as SetName leaves it. DropSessions looks at the hash that
 * SetPassword stores, and so comes after it.
 */
#include <core/accounts/account.h>
#include <core/accounts/forms.h>
#include <core/backup/state.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/connection.h>
#include <tvoapi/session.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>

namespace account {

void SetName(const tvo_limit::UserCursor& user) {
  const std::string name = user->Name;
  user->Edit();  // only then does it tell its old values
  if (!user->IsNew()) {
    if (name != user->Name.OldValue()) throw axo_err::Value("name", name);
    // An old account leaves before the search for taken names, which would find the account
    // itself.
    return;
  }
  user->Name = GoodName(name);
  if (tvo_api::UserExists(user->Name)) throw axo_err::Exists("user", user->Name);
}

void SetPassword(const tvo_api::Session& ses, const tvo_limit::UserCursor& user) {
  const std::string password = user->Passwd;
  if (!ses.Has("safepasswd") && !password.empty()) user->SafePasswd = str::Crypt(password, str::CryptDefault);
  // Below Super a new hash may not be a costly one. One that is already stored passes while it
  // stays unchanged.
  if (ses.auth.level() < axo_access::Super && user->SafePasswd != user->SafePasswd.OldValue() &&
      str::IsCostlyHash(user->SafePasswd))
    throw axo_err::Value("safepasswd", "");
  user->Passwd.SetNull();
}

void DropSessions(const tvo_api::Session& ses, const tvo_limit::UserCursor& user) {
  // The panel itself changes a password for the user, and looks after his sessions then.
  if (!user->Active || user->Level.AsString() != user->Level.OldValue()) return tvo_api::DropAuthen(user->Name);
  if (ses.auth.level() == axo_access::System || user->SafePasswd == user->SafePasswd.OldValue()) return;
  ses.auth.name() == user->Name.AsString() ? tvo_api::LeaveMeAlone(ses.auth) : tvo_api::DropAuthen(user->Name);
}

void TuneForm(tvo_api::Session& ses) {
  if (!backup2::HasBackup()) ses.xml.RemoveNodes("/doc/metadata/form//field[@name='backup']");
  if (!tvo_api::HasFeature("webmails")) return;
  auto others = str::Split<StringVector>(axo_cf::GetParam("WebMail"), " ");
  // Else an empty DefWebMail would match an empty piece and count as installed.
  std::erase(others, "");
  const std::string preferred = axo_cf::GetParam("DefWebMail");
  // With WebMail "a b c" and DefWebMail "b" the choice is b, a, c. With "b" alone there is nothing
  // to choose, so no list is made.
  const bool installed = std::erase(others, preferred);
  if (others.empty()) return;
  ses.NewSelect("limit_webmail");
  if (installed) ses.AddChildNode("msg", preferred);
  for (const auto& name : others) ses.AddChildNode("msg", name);
}

void SetEnabled(tvo_api::Session& ses, const std::string& field, const std::string& value) {
  // Only "0" counts as not granted: an empty value gives "on", too.
  if (str::StartsWith(field, "limit_")) ses.NewNode(field + "_enabled", value == "0" ? "" : "on");
}

void WarnOfLittleSpace(tvo_api::Session& ses) {
  constexpr long least = 100;  // MiB, for one WordPress
  const std::string typed = str::Trim(ses.Param("limit_quota"));
  const long space = str::Int(typed);
  // A newly typed 5 warns; 0, 100 or an unchanged 5 doesn't.
  if (ses.conn.isInternal() || space <= 0 || space >= least || typed == ses.OldValue("limit_quota")) return;
  ses.NewBanner("little_space", tvo_api::Session::Banner::Warning).SetParam("space", typed);
}

}  // namespace account
