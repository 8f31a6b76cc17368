#include "gate.h"

#include <libaxo/axoaccess_site.h>
#include <libaxo/axoerr.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvoapi/action_group.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/userconf.h>
#include <tvoapi/xmlcache.h>

#include "page.h"

#include <algorithm>

namespace core {
namespace {

// What is open to everybody may take its time over a long text. Nobody has to write that much to log in.
constexpr size_t MostOfStrangers = 64 << 10;
// Nor into a field of one line, where some have a list of thousands of names, nor into a row's key, which can be a
// path. With megabytes in it, whatever looks for each word among the others would keep everybody waiting for hours.
constexpr size_t LongestLine = 256 << 10;
// A page shows 5,000 unless somebody sets more. Nobody else can save anything while a group of them is deleted.
constexpr size_t MostRows = 20'000;

bool SaysMuch(const tvo_api::BaseConnection& connection) {
  StringVector names;
  connection.GetParams(names);
  size_t size = 0;
  for (const auto& name : names) size += name.size() + connection.param(name).size();
  return size > MostOfStrangers;
}

// Texts of several lines may be as long as a request.
void CheckLines(const tvo_api::BaseConnection& connection, const std::string& func) {
  const auto check = [](const std::string& name, const std::string& value) {
    if (value.size() > LongestLine) throw axo_err::Error("field_data_too_long", name, str::Str(LongestLine));
  };
  StringVector names = {"plid"}, keys;
  for (const auto& line : tvo_api::GetMetadata(func).GetNodes("/metadata/form//input[@type='text']"))
    names.push_back(line.GetProp("name"));
  for (const auto& name : names) check(name, connection.param(name));
  axo_session::SplitElid(connection.param("elid"), keys);
  if (keys.size() > MostRows) throw axo_err::Error("field_data_too_long", "elid", str::Str(MostRows));
  for (const auto& key : keys) check("elid", key);
}

// What somebody opens in his browser. Some programs say that they take HTML, too, but not XHTML.
bool IsOpened(const tvo_api::BaseConnection& connection) {
  return connection.env("HTTP_ACCEPT").find("application/xhtml") != std::string::npos;
}

// A browser sends its user's session along wherever a link comes from. Whoever names another login uses none of his.
bool MayBeLed(const tvo_api::BaseConnection& connection) {
  return !connection.isAdmin() && !connection.has_param("auth") && !connection.has_param("authinfo");
}

// The browser sends a page's forms in the name of whoever is logged in there. If the page was another user's, his text
// would get into the file that has the same name here. A link may have opened it by that user's password, or another
// log-in has taken the place of his.
void CheckName(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who) {
  const std::string name = connection.param("made_for");
  if (!connection.isAdmin() && !name.empty() && name != who.name()) throw axo_err::Access("made_for", name);
}

}  // namespace

std::string BareAddress(tvo_api::BaseConnection& connection) {
  const auto header = [&](const char* name) { return connection.env(name); };
  if (!MayBeLed(connection) || !connection.format().IsHtml() || !IsOpened(connection) ||
      !axo_access::IsForeignSite(header, false))
    return {};
  connection.del_param("wanted");  // or the panel's own log-in page would lead to it
  const std::string func = connection.param("func");
  const std::string type = tvo_api::HasAction(func) ? tvo_api::GetAction(func).type() : "";
  if (type.empty()) return {};  // without fields of its own; some live by what they are sent, such as a one-time key
  const auto fills_in = [list = type == "list"](const std::string& name) {
    if (list && (name == "path" || name.starts_with("p_"))) return false;  // its folder, and how it is sorted
    return name != "func" && name != "elid" && name != "plid" && name != "lang";
  };
  StringVector names;
  connection.GetParams(names);
  const auto dropped = std::erase_if(names, fills_in);
  if (!dropped && header("REQUEST_METHOD") == "GET") return {};
  std::string address;
  for (const auto& name : names) str::inpl::Append(address, name + "=" + str::url::Encode(connection.param(name)), "&");
  return "?" + address;
}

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
  if (known) CheckName(connection, who);
  const std::string func = connection.param("func");
  // A program whose variable is empty means a customer, and would change what is the administrator's own. Local ones of
  // the panel name nobody for what is the server's.
  if (known && !connection.isAdmin() && connection.has_param("su") && connection.param("su").empty())
    throw axo_err::Value("su", "");
  // A restore or an import acts for the customer, who may have written what it brings. Only with all rights it is the
  // panel's own backup, in which he has what an administrator gave him.
  const bool for_other = !connection.param("su").empty() && connection.param("all_rights") != "on";
  if ((who.level() < axo_access::Admin || for_other) && SaysMuch(connection)) {
    if (!known) throw axo_err::Access("function", func);
    CheckLines(connection, func);
  }
  // Until the second factor is there, only the page that asks for it works.
  if (who.real("totp_status") == "on" && func != "logout") {
    // A program would take the page for its answer.
    if (func != "totp.confirm" && !connection.format().IsHtml()) throw axo_err::Error("auth", "second_factor", "");
    return "totp.confirm";
  }
  if (func.empty()) {
    // Who may use only a few pages begins with the first of them.
    if (known && !tvo_api::GetAction("desktop").Authorize(who))
      if (const auto first = UserMenu(connection, who).GetNode("/mainmenu/node/node/@name")) return first.Str();
    return known ? "desktop" : "auth";
  }

  if (!known || !connection.hasCookie() || !MayBeLed(connection) || !tvo_api::HasAction(func)) return func;
  const auto& action = tvo_api::GetAction(func);
  if (!tvo_api::IsModify(tvo_api::Session(connection, who, action))) return func;
  const auto header = [&](const char* name) { return connection.env(name); };
  // What somebody opens counts as a page, whatever format the address asks for.
  const bool page = header("REQUEST_METHOD") == "GET" && (connection.format().IsHtml() || IsOpened(connection));
  // It matters only when the user isn't asked anyway.
  if (axo_access::IsForeignSite(header, page)) throw axo_err::Access("site", "");
  return page ? "confirm" : func;
}

}  // namespace core
