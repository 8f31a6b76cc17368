/*
 * Stores a newly chosen PHP version in the rows of the sites concerned, and stops Apache after its
 * package was installed on CloudLinux 6. The three version events differ in the condition that
 * they give to StoreVersion; those for CGI and FPM add the user whom UserId finds.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/description.h>
#include <web/webdomain/events.h>
#include <web/webdomain/limits.h>

namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

// The id of the user whose version has changed.
std::string UserId(const Session& ses) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // A user is known by his session, whatever "user" says; at other levels the parameter must name
  // him.
  if (ses.auth.level() == axo_access::User) {
    user->Assert(ses.auth.ext("id"));
  } else {
    user->AssertByName(ses.Param("user"));
  }
  return user->Id;
}

void StoreVersion(const Session& ses, const std::string& sites) {
  const auto cache = tvo_db::GetCache();
  cache->Query("UPDATE webdomain SET php_cgi_version = ? WHERE " + sites, ses.Param("elid"));
  // The UPDATE goes past the cached rows of Domain, which could otherwise still show the former
  // version.
  cache->Get<Domain>()->ClearCache(false);
}

void KillApache() {
  const char* const names[] = {"httpd", "httpd.itk"};
  for (const char* name : names) {
    AXO_DEBUG(logger, "%s?", name);
    // The list serves the log; Kill below goes by the name again.
    std::vector<axo_proc::Pid_t> running;
    axo_proc::List(name, running, true);
    for (const auto& pid : running) AXO_DEBUG(logger, "We are going to kill '%s'", axo_proc::ToString(pid).c_str());
  }
  for (const std::string name : names) axo_proc::Kill(name);
}

}  // namespace

void EventApacheVerChange::AfterExecute(Session& ses) const {
  // No user is in the condition: the version of the Apache module changes for everybody's sites in
  // this mode.
  StoreVersion(ses, "php_mode = 'php_mode_mod'");
}

void EventCgiVerChange::AfterExecute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // AND binds more tightly than OR, so without the parentheses the sites of all users in
  // php_mode_cgi would change.
  StoreVersion(ses, "(php_mode = 'php_mode_cgi' OR php_mode = 'php_mode_fcgi_apache') AND users = " + UserId(ses));
}

void EventNginxFpmVerChange::AfterExecute(Session& ses) const {
  const std::string user = UserId(ses);
  StoreVersion(ses, Sql("php_mode = ? AND users = ?", PhpModeFpm, user));
  AddFPMInfo(ses, user);
}

bool IsCloudLinux6() {
  // The part before the dot is compared, so "6.10" counts as 6 too.
  return axo_env::GetOsType() == axo_env::CloudLinux && str::CGetWord(axo_env::GetOsVersion(), '.') == "6";
}

void EventApacheCloudLinux::AfterExecute(Session& ses) const {
  if (!ses.Param("elid").starts_with("panvera-pkg-httpd") || !IsCloudLinux6()) return;
  AXO_LOG(logger, TRACE, "%s Force stopping Apache after install for CloudLinux 6, pid exists: %s", "AfterExecute",
          axo_file::Exists("/var/run/httpd/httpd.pid") ? "true" : "false");
  try {
    KillApache();
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to force kill http or httpd.itk: %s", error.what());
  }
}

}  // namespace tvopriv_action_webdomain
