/*
 * Reads parts of a site's description from the tables by queries of its own, not from the cursor's
 * fields, except for the port for HTTPS. Lists come back as one text with blanks between the
 * values.
 */
#include <libaxo/axostr.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/web_misc.h>
#include <web/webdomain/description.h>
#include <web/webdomain/limits.h>

namespace tvopriv_action_webdomain {
namespace {

// The arguments fill the question marks in their order. No rows give an empty text.
template <class... Args>
std::string FirstColumn(const std::string& sql, const Args&... args) {
  return str::Join(tvo_db::GetCache()->Column(sql, args...), " ");
}

}  // namespace

std::string ActionWebDomain::GetIpAddrsById(const std::string& id) {
  return FirstColumn("SELECT value FROM webdomain_ipaddr WHERE webdomain = ?", id);
}

std::string ActionWebDomain::GetAliasesById(const std::string& id, const std::string& name) {
  return FirstColumn("SELECT name FROM webdomain_alias WHERE webdomain = ? AND name != ?", id, name);
}

DomainAddrs GetAddrsDomain(const SiteCursor& site) {
  const std::string addresses = ActionWebDomain::GetIpAddrsById(site->Id), port = site->SslPort;
  return {web::ListenList(addresses, "80"), port.empty() ? "" : web::ListenList(addresses, port)};
}

// A row that is gone gives an empty text, and so false.
bool HasSSL(const SiteCursor& site) {
  return FirstColumn("SELECT secure FROM webdomain WHERE id=?", site->Id) == "on";
}

std::string GetAliases(const SiteCursor& site) {
  // The set does the sorting, and drops duplicates.
  const auto names = str::Split<StringSet>(ActionWebDomain::GetAliasesById(site->Id, site->Name), " ");
  return str::Join(names, " ");
}

void AddFPMInfo(Session& ses, const std::string& owner_id) {
  if (!tvo_api::HasFeature("has_any_php_fpm")) return;
  // COUNT(*) gives a row in any case, so a user without such sites gets "0", not an empty value.
  ses.SetIParam("php_fcgi_nginxfpm", FirstColumn("SELECT COUNT(*) FROM webdomain WHERE users = ? AND php = 'on' AND "
                                                 "php_mode = ? AND dropped_down = 'off' AND active = 'on'",
                                                 owner_id, PhpModeFpm));
}

}  // namespace tvopriv_action_webdomain
