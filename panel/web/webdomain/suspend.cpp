#include <libaxo/axofile.h>
#include <libaxo/axouser.h>
#include <tvoapi/connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvodb/tvodb.h>
#include <web/web_misc.h>
#include <web/webdomain/certificate.h>
#include <web/webdomain/description.h>
#include <web/webdomain/events.h>
#include <web/webdomain/request.h>

#include <initializer_list>

// The sites of a group pass through one request. So each sets or removes every parameter that the one before has set.
namespace tvopriv_action_webdomain {
namespace {

// The parameter has the name of the column and its stored value, so the names given have to be
// columns of the site's table.
void DescribeColumns(Session& ses, const SiteCursor& site, std::initializer_list<const char*> columns) {
  for (const char* column : columns) ses.SetParam(column, site->FieldByName(column)->AsString());
}

// What the plug-ins need to find the site's files and its owner's pool of PHP-FPM.
void DescribeIdentity(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  ses.SetIParam("owner", owner->Id);
  ses.SetParam("owner", owner->Name);
  DescribeColumns(ses, site, {"name", "docroot", "php", "php_mode"});
  ses.SetParam("aliases", GetAliases(site));
  ses.SetParam("ssl", str::OnOff(HasSSL(site)));
}

void DescribeAddresses(Session& ses, const SiteCursor& site) {
  DropListenWishes(ses);
  const DomainAddrs addresses = GetAddrsDomain(site);
  const bool proxied = web::IsNginxProxyLocal(ses);
  ses.SetParam("listen_on", addresses.listen_on);
  ses.SetParam("listen_on_ssl", addresses.listen_on_ssl);
  ses.SetParam("nginx_listen_on", proxied ? "127.0.0.1:80" : addresses.listen_on);
  ses.SetParam("nginx_ssl_listen_on", proxied ? "127.0.0.1:" + site->SslPort.AsString() : addresses.listen_on_ssl);
}

void DescribeTls(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  // Removes "ssl" too, which DescribeIdentity sets for any site. This function therefore has to
  // run after it, or the parameter would come back.
  if (!site->Secure) {
    for (const char* name : {"ssl", "ssl_port", "ssl_crt_bundle_path", "ssl_crt", "ssl_key_path", "ssl_key",
                             "ssl_secure_chiphers", "ssl_secure_protocols", "SSL_BUNDLE"})
      ses.DelParam(name);
    return;
  }
  StringMap files = GetCertificateFiles(owner->Name, site->SslCert);
  ses.SetParam("ssl_port", site->SslPort);
  // Without a separate bundle file the certificate itself takes its place.
  ses.SetParam("ssl_crt_bundle_path",
               web::QuotePath(files[files.contains("ssl_crtbundle") ? "ssl_crtbundle" : "ssl_crt"]));
  ses.SetParam("ssl_crt", web::QuotePath(files["ssl_crt"]));
  for (const char* name : {"ssl_key_path", "ssl_key"}) ses.SetParam(name, web::QuotePath(files["ssl_key"]));
  ses.SetParam("ssl_secure_chiphers", axo_cf::GetParam("SSLSecureChiphers"));
  ses.SetParam("ssl_secure_protocols", web::GetSecureProtos());
  // Set to an empty text when there is no bundle, so that the one of the previous site doesn't
  // remain.
  ses.SetParam("SSL_BUNDLE", files.contains("ssl_bundle") ? web::QuotePath(files["ssl_bundle"]) : "");
}

// All that a stand-in is written from.
void DescribeWhole(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  DescribeIdentity(ses, site, owner);
  DescribeAddresses(ses, site);
  DescribeTls(ses, site, owner);
  DescribeColumns(ses, site,
                  {"active", "email", "dirindex", "charset", "foreground", "log_access", "log_error", "redirect_http",
                   "hsts", "autosubdomain"});
  ses.SetParam("owner_group", axo_user::GroupByGid(int(owner->Gid)));
  ses.SetParam("apacheitk", str::OnOff(axo_cf::FindOption("ApacheITK")));
  ses.SetParam("access_log_path", web::GetAccessLogPath(site->Name));
  ses.SetParam("error_log_path", web::GetErrorLogPath(site->Name));
  const auto [parent, folder] = axo_file::SplitPath(site->DocRoot);
  ses.SetParam("autosubdomain_subdomain_part", folder);
  // With autosubdomain_dir the virtual root is one level higher: for "/www/example.com/shop" the
  // parent is the root and "shop" the part for the subdomain. In the other modes it is the site's
  // folder itself.
  ses.SetParam("virtual_docroot", site->AutoSubdomain == "autosubdomain_dir" ? parent : site->DocRoot.AsString());
  // This comes from the panel's configuration, the same for all sites of a group, so there is
  // nothing to remove when it is empty.
  if (const std::string includes = axo_cf::GetPath("nginx-vhosts-includes"); !includes.empty())
    ses.SetParam("nginx_vhost_includes", axo_file::ConcatPath(includes, "*.conf"));
}

}  // namespace

void ActionWebDomain::TableSuspend(Session& ses, const Record& site) const {
  // An internal parameter "suspend" decides if it is there: "on" means together with the owner,
  // another value for the site's own sake. Without it, a call from the panel itself counts as one
  // for the owner.
  const bool with_owner = ses.IHas("suspend") ? ses.IParam("suspend") == "on" : ses.conn.isInternal();
  if (!site->Active) {
    // Example: the owner was suspended, and the site with him; now someone suspends the site
    // itself. IntSuspend turns false, and when the owner is resumed later the site stays off.
    if (site->IntSuspend && !with_owner) {  // from now on it also rests for its own sake
      site->IntSuspend = false;
      site->Post();
    }
    return ses.SetIParam("suspend_ignore", "on");
  }
  // An earlier site of the group may have left it.
  ses.DelIParam("suspend_ignore");
  // Described while the row is still active, before the suspension changes it.
  DescribeWhole(ses, site, GetOwner(site));

  site->IntSuspend = with_owner;
  ExtTableIdListAction::TableSuspend(ses, site);
  site->Post();
  AddFPMInfo(ses, site->User);
  tvo_api::NoteUnfinished("webdomain", site->Name);
}

void ActionWebDomain::TableResume(Session& ses, const Record& site) const {
  if (site->Active) return ses.SetIParam("resume_ignore", "on");
  ses.DelIParam("resume_ignore");
  DescribeIdentity(ses, site, GetOwner(site));

  // When the panel resumes an owner's sites, one that rests for its own sake goes to SkipOne
  // before its row is touched. A request from a user resumes the site whatever IntSuspend says.
  if (ses.conn.isInternal() && !site->IntSuspend) tvo_api::SkipOne();
  site->IntSuspend = false;
  ExtTableIdListAction::TableResume(ses, site);
  AddFPMInfo(ses, site->User);
  tvo_api::NoteUnfinished("webdomain", site->Name);
}

void EventUpdateWebdomainOnResume::AfterExecute(Session& ses) const {
  const auto wish = ses.GetNode("update_webdomain");
  if (wish.Str() != "on") return;
  // Cleared before the site is looked at, so a dropped one uses up the wish as well and doesn't
  // pass it on to the next.
  wish.SetContent("");  // it was for this site of the group
  // A dropped site has no files because its save fails. That must not keep its owner suspended.
  if (GetDomain(ses, ses.Param("elid"))->DroppedDown) return;
  tvo_api::Submit(ses, "webdomain.edit", {{"elid", ses.Param("elid")}});
}

}  // namespace tvopriv_action_webdomain
