/*
 * Offers versions of PHP in the selects of forms and marks, in the finished list of versions, what
 * the caller may choose. The list event reads the flags that rows carry under the name of a mode,
 * adds flags of its own beside them, and removes columns and buttons for which the caller has no
 * right. The form events fill their select before the function runs, and leave it alone on
 * submission.
 */
#include <tvoapi/xmlcache.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>
#include <web/php/version_events.h>

namespace tvo_api {
namespace {

/// Those that serve the mode; all when it is empty.
void OfferVersions(Session& ses, const std::string& field, const std::string& mode) {
  if (ses.IsSubmitted()) return;
  StringMap versions;
  php::GetPHPVersions(versions);
  ses.NewSelect(field);
  for (const auto& [key, text] : versions) {
    StringSet duty;
    php::GetDutyByVersion(key, duty);
    if (!mode.empty() && !duty.contains(mode)) continue;
    const auto entry = ses.AddChildNode("val", text).SetProp("key", key);
    if (key == php::Native) entry.SetProp("priority", "-1");
  }
}

// The mode becomes an element name inside the XPath, so it has to be a plain name such as cgi.
axo_xml::XPath Serving(const Session& ses, const std::string& mode) {
  return ses.xml.GetNodes("/doc/elem[" + mode + "='on']");
}

void DropColumn(Session& ses, const std::string& mode) {
  ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='mod_" + mode + "']");
}

// A row gets one of two flags: for fpm, the row whose key is the current one gets default_fpm, the
// others that serve it set_fpm.
void MarkChoice(Session& ses, const std::string& mode, const std::string& current) {
  for (const auto& row : Serving(ses, mode))
    row.AppendChild((row.Text("key") == current ? "default_" : "set_") + mode, "on");
}

void MarkForUser(Session& ses) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id"));
  for (const auto& row : Serving(ses, "cgi")) row.AppendChild("show_cgi", "on");
  if (!php::UserHasCgiRights(user)) DropColumn(ses, "cgi");

  if (tvo_limit::GetLimit(user, "php_mode_mod") == "on") {
    for (const auto& row : Serving(ses, "apache"))
      if (row.Text("key") == php::GetApacheVersion()) row.AppendChild("show_apache", "on");
  } else {
    DropColumn(ses, "apache");
  }

  // The two lines below only take away, so a user with the right to a pool has to leave before
  // them.
  if (php::UserHasFpmRights(user)) return MarkChoice(ses, "fpm", php::GetUserFPMVersion(user));
  DropColumn(ses, "fpm");
  ses.xml.RemoveNodes("/doc/metadata//toolbtn[@name='setuserfpm']");
}

}  // namespace

void AltPhpVersionsEvent::AfterExecute(Session& ses) const {
  if (ses.auth.level() == axo_access::User) return MarkForUser(ses);
  if (ses.auth.level() < axo_access::Admin) return;
  const std::string current = php::GetApacheVersion();
  if (current == "tvo-php52" && HasFeature("php_mod")) ses.NewBanner("old_php_apps", Session::Banner::Warning);
  MarkChoice(ses, "apache", current);
}

void PhpCgiLimitFillEvent::BeforeExecute(Session& ses) const {
  OfferVersions(ses, field_, "");
}

void PhpFpmLimitFillEvent::BeforeExecute(Session& ses) const {
  OfferVersions(ses, "limit_php_fpm_version", "fpm");
}

}  // namespace tvo_api
