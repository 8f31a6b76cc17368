/*
 * Helpers around the panel's database: they make passwords, turn report periods into time stamps
 * and decide whether cached data has to be read again. The second half limits what a session sees
 * of the users, through SQL conditions, refusals and select lists, and can make the user www-root.
 * The cache checks also write: a positive answer from Renew has already noted the new time, so the
 * caller must then really refresh its data.
 */
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/dbdata.h>
#include <tvoapi/error.h>
#include <tvoapi/output.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/private.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <ctime>

namespace tvo_db {

// Gives an empty password when no characters are configured, so callers can't count on getting
// `length` characters.
std::string GenPasswd(int length) {
  const std::string chars = axo_cf::GetParam("PWGenCharacters");
  std::string password;
  if (chars.empty()) return password;
  // Numbers above the last whole round would make the first characters more likely.
  const std::uint32_t limit = UINT32_MAX - UINT32_MAX % static_cast<std::uint32_t>(chars.size());
  while (static_cast<int>(password.size()) < length) {
    // With 10 characters the limit is 4294967290. The six numbers from there on are drawn again,
    // so each character stands for exactly 429496729 numbers.
    const auto number = str::Random<std::uint32_t>();
    if (number < limit) password += chars[number % chars.size()];
  }
  return password;
}

namespace {

std::string Stamp(const std::string& date, const char* time) {
  return str::Str(static_cast<long>(axo_date::DateTime(date + time)));
}

// The last day counts in full, so a period of a single day runs from its first second to its last.
// Compare the second stamp inclusively.
std::pair<std::string, std::string> Stamps(const std::string& first, const std::string& last) {
  return {Stamp(first, " 00:00:00"), Stamp(last, " 23:59:59")};
}

// Notes the new time of an entry that has changed. Nothing is said when it hasn't.
bool Renew(Source& source, const std::string& name, bool known, std::int64_t time, std::string& id) {
  // `known` must come from a Lookup on this same cursor, which then stands on the entry to update.
  // The id is read after Post, when a new entry has been saved.
  if (!known) {
    source.New();
    source.Name = name;
  }
  source.Mtime = time;
  source.Post();
  id = source.Id.AsString();
  return true;
}

}  // namespace

std::pair<std::string, std::string> GetPeriodStamp(const std::string& period) {
  const auto [first, last] = axo_date::GetPeriod(period, axo_date::Date());
  return Stamps(first.AsDate(), last.AsDate());
}

// Both ends must be given. If one is empty, `stamps` stays as it was.
bool GetSesReportStamp(const tvo_api::Session& ses, const std::string& prefix,
                       std::pair<std::string, std::string>& stamps) {
  const std::string first = ses.IParam(prefix + "start"), last = ses.IParam(prefix + "end");
  if (first.empty() || last.empty()) return false;
  stamps = Stamps(first, last);
  return true;
}

// The order of the tests matters: ForceRecache beats everything, while DisableCacheCheck spares
// only entries that are known, so a new file is still noted once.
bool FileIsChanged(const std::string& path, std::string& id) {
  if (axo_cf::FindOption("ForceRecache")) return true;
  const auto source = GetCache()->Get<Source>();
  const bool known = source->Name.Lookup(path);
  if (known && axo_cf::FindOption("DisableCacheCheck")) return false;
  const axo_file::Info info(path, axo_file::IgnoreMissed);
  if (info.IsMissed()) {
    AXO_LOG(tvopriv_tvodb::logger, WARNING, "%s file missed", path.c_str());
    return false;
  }
  // Any other time counts as a change, even an older one, as a file restored from a copy may have.
  return !(known && source->Mtime == info.Time()) && Renew(*source, path, known, info.Time(), id);
}

// For data without a file: Mtime holds the time of the last renewal here. With 5 minutes, an entry
// noted 300 seconds ago is still good and one of 301 is not. Asking renews it, so the next call
// gets false until the time is up again.
bool IsInvalid(const std::string& name, int minutes, std::string& id) {
  const auto source = GetCache()->Get<Source>();
  const bool known = source->Name.Lookup(name);
  if (known && axo_cf::FindOption("DisableCacheCheck")) return false;
  const std::int64_t now = time(nullptr);
  return !(known && source->Mtime >= now - minutes * 60) && Renew(*source, name, known, now, id);
}

}  // namespace tvo_db

namespace tvo_api {

// Gives a condition to put after WHERE or AND. When Seen gives no list nothing is filtered, and
// "1=1" keeps the query valid. Rows without a user stay visible. `column` goes into the SQL as it
// stands, so it must be a name from the code and not input.
std::string IsSeenUser(const Session& ses, const std::string& column) {
  HiddenUsers hidden(ses);
  const auto& seen = hidden.Seen(axo_access::User);
  return seen ? tvo_db::Sql("(" + column + " IS NULL OR " + column + " IN (?))", *seen) : "1=1";
}

std::shared_ptr<tvo_db::User> ChosenUser(const Session& ses, const std::string& param) {
  const auto user = tvo_db::UserByName(ses.Param(param));
  RequireReachable(ses, *user);
  return user;
}

// Below Super only plain users can be reached, and hidden ones can't be reached at all. Both cases
// give the error for a missing user, so the answer doesn't tell that the name exists.
void RequireReachable(const Session& ses, const tvo_db::User& user) {
  const bool reachable = user.Level == axo_access::User || ses.auth.level() >= axo_access::Super;
  if (!reachable || HiddenUsers(ses).Has(user.Name, axo_access::User)) throw axo_err::Missed("users", user.Name);
}

void GetUsersSelectForFilter(Session& ses, const std::string& field, bool by_id) {
  std::string query = "SELECT DISTINCT id, name FROM users WHERE level=16 AND " + IsSeenUser(ses, "name");
  // A reseller is offered only the users that belong to him.
  if (ses.auth.level() == axo_access::Reseller) query += tvo_db::Sql(" AND users=?", ses.auth.ext("id"));
  const auto users = tvo_db::GetCache()->Query(query);
  if (by_id) {
    DbSelect(ses, field, users, "*");
    return;
  }
  ses.NewSelect(field);
  ses.AddChildNode("msg", "*");
  for (; !users->Eof(); users->Next()) ses.AddChildNode("val", users->AsString(1));
}

// Asks only where there is a choice, which takes at least two entries in the list, and only on an
// HTML page whose request names no owner. In other cases it changes nothing.
bool AskForOwner(Session& ses, const std::string& field) {
  const auto owners = ses.xml.GetNode("/doc/slist[@name='" + field + "' and *[2]]");
  if (!owners || !ses.conn.format().IsHtml() || !ses.conn.param(field).empty()) return false;
  // Puts an empty entry first and then drops the value already chosen, so the form opens without
  // an owner and "required" makes the person pick one.
  owners.FirstChild().AddPrevSibling(owners.AppendChild("val").Unlink());
  ses.xml.RemoveNodes("/doc/" + field);
  if (const auto choice = ses.xml.GetNode("//form//select[@name='" + field + "']")) choice.SetProp("required", "yes");
  return true;
}

// Only the name is returned; the random password is neither returned nor logged here.
std::string UserCheckNotConfigured(Session& ses, const std::string& params) {
  const std::string name = "www-root", password = tvo_db::GenPasswd(16);
  StringMap user = {{"name", name},         {"passwd", password}, {"confirm", password},
                    {"limit_shell", "off"}, {"limit_ssl", "on"},  {"limit_cgi", "on"}};
  // Each mode the system has is allowed, and try_emplace keeps the first of them as
  // limit_php_mode, so the order here is the order of preference. The feature's name lacks
  // "mode_": php_mode_cgi is looked up as php_cgi.
  for (const std::string mode : {"php_mode_mod", "php_mode_fcgi_apache", "php_mode_cgi", "php_mode_fcgi_nginxfpm"}) {
    if (!HasFeature(str::Replace(mode, "mode_", ""))) continue;
    user["limit_" + mode] = "on";
    user.try_emplace("limit_php_mode", mode);
  }
  // Without the limits that the caller names he could not have what he is made for.
  for (std::string rest = params; !rest.empty();) user.try_emplace(str::CGetWord(str::GetWord(rest, '&'), '='), "");
  try {
    Submit(ses, "user.edit", user);
  } catch (const axo_err::Error& error) {
    // The log is the one place that gets the cause, as NotConfigured isn't handed it.
    AXO_LOG(tvopriv_tvodb::logger, WARNING, "Failed to create dfroot user: %s", error.what());
    NotConfigured("nouser", "user.edit", params);
  }
  return name;
}

}  // namespace tvo_api
