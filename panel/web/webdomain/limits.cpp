/*
 * Counts a user's sites, in total or with one switch or PHP mode on, and works out from limits and
 * server features which PHP modes he may choose. The counting methods differ in the condition that
 * CountSites appends to one query on the webdomain table. PhpModes ties a mode's name to the
 * feature that the server must have and to the way in which the user's right is found out.
 * CheckLimits asks for the limits that a requested site would touch.
 */
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/limits.h>

#include <algorithm>

namespace tvopriv_action_webdomain {
namespace {

constexpr struct PhpMode {
  const char *name, *feature;
  bool (*has_rights)(const UserCursor&);  // none: the limit of the mode's name tells
} PhpModes[] = {{"php_mode_mod", "php_mod", nullptr},
                {"php_mode_cgi", "php_cgi", nullptr},
                {"php_mode_fcgi_apache", "php_fcgi_apache", nullptr},
                {"php_mode_fcgi_nginxfpm", "has_any_php_fpm", php::UserHasFpmRights},
                {"php_mode_lsapi", "php_lsapi", php::UserHasLsApiRights}};

// The condition goes into the query as it stands, so it must be empty or begin with " AND ".
std::string CountSites(const UserCursor& user, const std::string& condition) {
  return tvo_db::GetCache()->Query("SELECT COUNT(*) FROM webdomain WHERE users = " + user->Id + condition)->Str();
}

}  // namespace

std::string WebDomainsLimit::GetUsed(const UserCursor& user) const {
  return CountSites(user, "");
}

tvo_limit::UsedByUser WebDomainsLimit::GetUsedByAll() const {
  return ByUser("SELECT users, COUNT(*) FROM webdomain GROUP BY users");
}

std::string CheckboxLimit::GetUsed(const UserCursor& user) const {
  return CountSites(user, " AND " + column_ + " = 'on'");
}

std::string PhpLimit::GetUsed(const UserCursor& user) const {
  return CountSites(user, tvo_db::Sql(" AND php = 'on' AND php_mode = ?", mode_));
}

void EventSSLLimitWebDomain::AfterExecute(Session& ses) const {
  const auto user = tvo_db::UserByName(ses.Param("elid"));
  ses.GetNode("ssl_limit").AppendChild("webdomain", CountSites(user, " AND secure = 'on'"));
}

bool IsPhpMode(const std::string& mode) {
  return std::ranges::any_of(PhpModes, [&mode](const PhpMode& known) { return mode == known.name; });
}

StringVector ServerPhpModes() {
  StringVector modes;
  for (const auto& mode : PhpModes)
    if (tvo_api::HasFeature(mode.feature)) modes.push_back(mode.name);
  return modes;
}

StringVector AllowedPhpModes(const UserCursor& user) {
  StringVector modes;
  for (const auto& mode : PhpModes) {
    if (!tvo_api::HasFeature(mode.feature)) continue;
    // With has_rights set, the limit of the mode's name isn't looked at. So php_mode_lsapi is
    // decided by the function, while php_mode_cgi needs the limit "php_mode_cgi" to be "on".
    if (mode.has_rights ? mode.has_rights(user) : tvo_limit::GetLimit(user, mode.name) == "on")
      modes.push_back(mode.name);
  }
  return modes;
}

std::string GetPreference(const UserCursor& user, const std::string& name, const std::string& otherwise) {
  const std::string value = tvo_limit::GetLimit(user, name);
  // An unset limit and "0" both count as no preference.
  return value.empty() || value == "0" ? otherwise : value;
}

bool BeginsWithPhp(const UserCursor& user) {
  // Without a preference the fallback is "php_mode_none", so the site begins without PHP. A stored
  // "php_mode_mod" is enough as long as some mode is open to the user, and it needn't be that one.
  return !AllowedPhpModes(user).empty() && GetPreference(user, "php_mode", "php_mode_none") != "php_mode_none";
}

void ActionWebDomain::CheckLimits(const Session& ses, const Record& site, const UserCursor& owner) {
  // With an elid the site exists already and takes no further place in the count.
  if (!ses.Has("elid")) tvo_limit::CheckLimit(ses, owner, "webdomains");
  if (site->Php && IsPhpMode(site->PhpMode)) tvo_limit::CheckLimit(owner, site->PhpMode);
  if (ses.Checked("secure")) tvo_limit::CheckLimit(owner, "ssl");
  if (ses.Checked("cgi")) tvo_limit::CheckLimit(owner, "cgi");
}

}  // namespace tvopriv_action_webdomain
