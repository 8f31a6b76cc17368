#include "gate.h"

#include <libaxo/axoerr.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/userconf.h>

#include <algorithm>

namespace core {
namespace {

// Whether a page of another site made the browser send this; users keep theirs on the same server. Browsers say so
// themselves; programs don't. Over plain HTTP they tell less: of a GET at most the page from which it comes, and a page
// can forbid them that. It matters only when the user isn't asked anyway.
bool IsForeign(const tvo_api::BaseConnection& connection, bool asked) {
  const std::string site = connection.env("HTTP_SEC_FETCH_SITE");
  if (!site.empty()) return site != "same-origin" && site != "none";
  std::string sender = connection.env("HTTP_ORIGIN");
  if (sender.empty()) {
    if (asked || !connection.env("HTTP_USER_AGENT").starts_with("Mozilla/")) return false;
    sender = connection.env("HTTP_REFERER");
  }
  str::GetWord(sender, std::string("://"));
  return str::GetWord(sender, '/') != connection.env("HTTP_HOST");
}

}  // namespace

void CheckAddress(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who) {
  if (connection.isAdmin()) return;
  const std::string address = connection.env("REMOTE_ADDR");
  bool allowed = true;
  if (who.has_id()) {
    allowed = !who.has_allowed_ip_ranges() || who.is_allowed_ip_range(address);
  } else if (const auto ranges = user_cf::GetAccessIps(who.name()); !ranges.empty()) {
    const axo_net::Ip ip(address);
    allowed = std::any_of(ranges.begin(), ranges.end(), [&](auto& range) { return axo_net::IpRange(range).Has(ip); });
  }
  if (!allowed) throw axo_err::Access("ip", address);
}

std::string Admit(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who) {
  const bool known = who.level() > 1;
  if (known) CheckAddress(connection, who);
  const std::string func = connection.param("func");
  // Until the second factor is there, only the page that asks for it works.
  if (who.real("totp_status") == "on" && func != "logout") return "totp.confirm";
  if (func.empty()) return known ? "desktop" : "auth";

  // A browser sends the session along wherever a link comes from.
  const bool by_cookie = known && connection.hasCookie() && !connection.isAdmin() && !connection.has_param("auth") &&
                         !connection.has_param("authinfo");
  if (!by_cookie || !tvo_api::HasAction(func)) return func;
  const auto& action = tvo_api::GetAction(func);
  if (!action.IsModify(tvo_api::Session(connection, who, action))) return func;
  const bool page = connection.format().IsHtml() && connection.env("REQUEST_METHOD") == "GET";
  if (IsForeign(connection, page)) throw axo_err::Access("site", "");
  return page ? "confirm" : func;
}

}  // namespace core
