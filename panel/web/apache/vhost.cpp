/*
 * Builds, changes and removes the Apache file of one site. The constructor reads the stored text
 * into a parser, the steps of Create set values in it, and the template then merges them into the
 * text, which is staged for writing. Many values go in together with their previous ones, so that
 * a line can be found and replaced and the rest of the file kept. The session carries the site's
 * data in and results such as apache_used out. The site that answers for unknown names has a link
 * besides, which is noted before it is made so that it can be repaired after a break.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <web/apache/vhost.h>
#include <web/bulk_change.h>
#include <web/httpdtools/httpdtools.h>
#include <web/own_lines.h>
#include <web/site_values.h>
#include <web/web_misc.h>

namespace tvopriv_template_apache {

axo_log::Module logger("web", "panvera");

namespace {

using axo_file::ConcatPath;
using axo_template::NullValue;
using axo_template::Value;
using httpdtools::Apache;
using tvo_api::Session;
using web::QuotePath;
using web::RegularizeIPAddr;
using web::Trusted;

/// Sets the link aside, so that it also comes back after a kill.
using RemoveSymLink = axo_job::RemoveFile;

// Joins the note made in Foreground to the repair in RegisterLinkRepair, so both have to use the
// same name.
const std::string LinkNote = "apache.default";

// Tells "there was none" apart from a value that is empty.
Value OrNull(const std::string& text) {
  return text.empty() ? Value(NullValue()) : text;
}

std::string Addresses(const std::string& ipaddrs) {
  return RegularizeIPAddr(str::Replace(ipaddrs, ",", " "));
}

// The result also serves to find a host by its first line, so old and new binds have to be formed
// in the same way.
std::string Binds(const std::string& addresses, const std::string& port) {
  return RegularizeIPAddr(web::ListenList(addresses, port));
}

/// The saved copy of a site's file that a restore begins with. Apache loads it as root, so only root's equals name one.
std::string CopyToRestore(const Session& ses) {
  // If any of the conditions fails, the result is empty and the caller goes on with the stored
  // text.
  const std::string copy = ses.Param("backup_apache_conf");
  const bool asked = ses.Checked("restore") && !ses.Checked("without_kept") && !copy.empty();
  return asked && ses.auth.level() >= axo_access::Super && axo_file::Exists(copy) ? copy : "";
}

/// The text into which a save merges.
std::string StoredText(Session& ses, bool deleting) {
  const std::string stored = Apache.ReadConfig(ses);
  // This is the constructor's skip_no_file_: the live file is missing and the caller allows for
  // that. An empty text is enough then, and none of the parameters below is set.
  if (deleting) return {};
  if (stored.empty() || ses.IHas("handed_from")) ses.SetIParam("apache_create_config", "on");
  // Until this change of the servers, it may have been behind nginx.
  const std::string behind_nginx = axo_cf::GetParam("BackendBind");
  if (web::BulkChange::IsOn() && stored.find("<VirtualHost " + behind_nginx + ">") != std::string::npos)
    ses.SetIParam("old_listen_on", behind_nginx);
  const std::string copy = CopyToRestore(ses);
  // The line is formed from the old addresses and port, because the stored text still has those. A
  // restored copy is taken as it is.
  if (copy.empty() && ses.IParam("enable_ssl") == "on" && !ses.Checked("nginx_frontend"))
    return web::WithTlsHost(
        stored, Apache, Trusted(ses, "name"),
        "<VirtualHost " + Binds(Addresses(ses.OldValue("ipaddrs")), ses.OldValue("ssl_port")) + ">");
  if (copy.empty()) return stored;
  AXO_DEBUG(logger, "restoring apache config from '%s'", copy.c_str());
  return axo_file::Read(copy);
}

/// Whether an administrator keeps some addresses from being led to HTTPS. His condition counts for the next rule only,
/// and another one for what is sent would lead it there.
bool KeepsFromHttps(const std::string& text) {
  // The search backwards starts at the line break before the rule, so it finds the last "Rewrite"
  // above and not the rule's own. Remarks in between don't matter. "RewriteCond" has the 11
  // characters compared; without a rule or anything above it the answer is no.
  const size_t rule = text.find("\n\tRewriteRule \"^\" \"https:");
  const size_t before = rule == text.npos ? rule : text.rfind("Rewrite", rule);
  return before != text.npos && text.compare(before, 11, "RewriteCond") == 0;
}

}  // namespace

// StoredText needs skip_no_file_, and members are initialized in the order of their declaration,
// so the class has to declare skip_no_file_ before parser_.
VHost::VHost(Session& ses, bool skip_no_file)
    : ses_(ses),
      owner_(tvo_db::GetCache()->Get<tvo_db::User>(ses.IParam("owner"))),
      name_(Trusted(ses, "name")),
      skip_no_file_(skip_no_file && !axo_file::Exists(Apache.LiveFile(ses))),
      parser_(Apache.Parser(StoredText(ses, skip_no_file_))) {
  AXO_LOG(logger, TRACE, "%s config = '%s'", "VHost", Apache.LiveFile(ses).c_str());
}

// Takes each feature that Apache serves out of the set, so what is left afterwards is for others
// to serve. If it takes none, the site doesn't need Apache and its file is deleted.
void VHost::Create(StringSet& features) {
  axo_err::Assert(!skip_no_file_, "Misuse Create() and vhost(skip_no_file=true) functions");
  const size_t offered = features.size();
  // erase() gives 1 or 0, so it tells whether the feature is wanted and removes it at once. The
  // step runs in both cases, since "off" has to reach the template too.
  const auto serve = [&](const char* feature, void (VHost::*build)(bool)) {
    const bool on = features.erase(feature);
    AXO_LOG(logger, TRACE, "%s name = '%s' (is on = %s)", "ProcessFeature", feature, on ? "true" : "false");
    (this->*build)(on);
  };
  serve("http", &VHost::BaseConfig);
  CreateLogs();
  ProcessSSI(ses_.Param("ssi") != "off");
  serve("cgi", &VHost::ProcessCGI);
  serve("php", &VHost::ProcessPHP);
  serve("subdomain", &VHost::ProcessSubdomain);
  serve("ssl", &VHost::ProcessSSL);

  web::ApplyTemplate(parser_, "apache2-vhosts.template");
  RemoveDirectory();
  CreateDirectory();
  RemoveWebstatDir();
  CreateWebstatDir();
  AXO_LOG(logger, EXT, "Features before = %d, after = %d", static_cast<int>(offered),
          static_cast<int>(features.size()));
  // For instance, three features offered and three left. What the parser holds by now is dropped
  // without being staged.
  if (features.size() == offered) return Delete();

  Foreground(ses_.Checked("foreground"));
  Apache.StageEdit(ses_, parser_);
  ses_.SetIParam("apache_used", "on");
}

void VHost::Delete() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  Foreground(false);
  const bool ownersLast = Apache.Remove(ses_);
  httpdtools::DropNameVirtualHost(ses_.IParam("unused_bind"));
  // Without a live file Apache never had the site, and a reload would change nothing.
  if (!skip_no_file_) Apache.ReloadOnCommit();
  // Apache counts as unused only when Remove reports the owner's last file and the folder shows no
  // entry of anybody else either.
  if (!ownersLast || !web::FirstVisibleEntry(web::GetValidConfPath("apache-vhosts")).empty()) return;
  AXO_LOG(logger, EXTINFO, "Last VirtualHost was deleted");
  ses_.SetIParam("apache_used", "off");
}

// For values that are set without regard to what the file had before.
void VHost::Set(const std::string& name, const std::string& value) {
  parser_.SetValue(name, NullValue(), value);
}

axo_file::Attrs VHost::Owners(int mode) const {
  return axo_file::Attrs(mode, owner_->Uid, owner_->Gid);
}

// ---- What every site has

void VHost::BaseConfig(bool) {
  AXO_LOG(logger, TRACE, "%s '%s'", "BaseConfig", name_.c_str());
  web::FillParserValues(ses_, parser_);
  const std::string binds = RegularizeIPAddr(ses_.IParam("listen_on"));
  // StoredText may have set old_listen_on, so this relies on the constructor having read the file.
  parser_.SetValue("LISTEN_ON", OrNull(RegularizeIPAddr(ses_.IParam("old_listen_on"))), binds);
  parser_.SetValue("IPADDRS", OrNull(Addresses(ses_.OldValue("ipaddrs"))), Addresses(Trusted(ses_, "ipaddrs")));
  Set("NAME", name_);
  Set("OWNER", owner_->Name);
  Set("OWNER_GROUP", axo_user::GroupByGid(int(owner_->Gid)));
  Set("APACHEITK", str::OnOff(axo_cf::FindOption("ApacheITK")));
  parser_.SetValue("ALIASES", ses_.OldValue("aliases"), Trusted(ses_, "aliases"));
  parser_.SetValue("DOCROOT", web::OldOrNull(ses_, "docroot"), web::SafeInQuotes(Trusted(ses_, "docroot")));

  httpdtools::CreateNameVirtualHost(binds);
  // Comes after the new binds are in place. Delete drops the same parameter, for a site that goes
  // altogether.
  httpdtools::DropNameVirtualHost(ses_.IParam("unused_bind"));
}

void VHost::CreateLogs() {
  web::PrepareLogs(ses_, *owner_, parser_);
}

void VHost::ProcessSSI(bool on) {
  Set("SSI", str::OnOff(on));
}

void VHost::ProcessCGI(bool on) {
  const std::string docroot = Trusted(ses_, "docroot"), scripts = "cgi-bin";
  Set("CGI", str::OnOff(on));
  Set("CGI_EXT_PATH", ConcatPath(docroot, scripts) + "/");
  // Made only when scripts are on, and not removed when they go off. Mode 0751 lets others enter
  // the directory but not list it.
  if (on) safe_file::JobCreateOddDir(owner_->GetHomeSubdirAbs(docroot), scripts, Owners(0751));
}

/// Apache reads the links first, and the first host of an address answers for unknown names.
void VHost::Foreground(bool on) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // With an empty name the path below would be that of the folder itself.
  if (name_.empty()) return;
  const std::string folder = web::GetValidConfPath("apache-vhosts-default"), link = ConcatPath(folder, name_);
  axo_file::MkDir(folder);
  // An old link is removed in both cases and made anew if wanted, so it can't keep pointing to a
  // former place. Something else of that name stops switching on with an error and is left alone
  // when switching off.
  if (const axo_file::Info old(link, axo_file::NoFollow | axo_file::IgnoreMissed); !old.IsMissed()) {
    // Other files lie there too, and a site can be called like one of them.
    if (!old.IsLink() && on) throw axo_err::Exists("file", link);
    if (!old.IsLink()) return;
    AXO_DEBUG(logger, "removing '%s'", link.c_str());
    new RemoveSymLink(link);
  }
  if (!on) return;
  const std::string live = Apache.LiveFile(ses_);
  AXO_DEBUG(logger, "creating link '%s' -> '%s'", live.c_str(), link.c_str());
  // Has to come before the link is made: if the work breaks off after it, the note still tells
  // which file the link needs.
  tvo_api::NoteUnfinished(LinkNote, link, {{"file", live}});
  new axo_job::SymLink(live, link);
}

// The file was noted first, so it has been put right by then.
void RegisterLinkRepair() {
  tvo_api::OnUnfinished(LinkNote, [](const std::string& link, StringMap facts) {
    // A link whose file exists is kept, even if the work around it was not finished.
    if (!axo_file::Exists(facts["file"])) new RemoveSymLink(link);
  });
}

// ---- TLS

void VHost::ProcessSSL(bool on) {
  const std::string addresses = Addresses(Trusted(ses_, "ipaddrs")), port = Trusted(ses_, "ssl_port");
  const std::string oldAddresses = Addresses(ses_.OldValue("ipaddrs")), oldPort = ses_.OldValue("ssl_port");
  const std::string oldBinds = Binds(oldAddresses.empty() ? addresses : oldAddresses, oldPort.empty() ? port : oldPort);
  Set("SSL", str::OnOff(on));
  if (!on) {
    // The host is found by its first line, to be taken out.
    if (ses_.OldValue("secure") == "on") Set("LISTEN_ON_SSL", oldBinds);
    return;
  }

  const auto previous = web::PreviousCertificate(ses_, *owner_);
  const std::string binds = Binds(addresses, port);
  Set("REDIRECT_HTTP", Trusted(ses_, "redirect_http"));
  const std::string own = QuotePath(ses_.IParam("ssl_crt")), chain = ses_.IParam("ssl_bundle");
  // Without HTTPS the site had that in a file beside its own.
  const std::string text = Apache.ReadConfig(ses_) + axo_file::ReadE(Apache.LiveFile(ses_) + web::CertbotsEnding);
  Set("RESEND", str::OnOff(!KeepsFromHttps(text)));
  // The choice depends on the certificate that the text already names, which is why certbot's file
  // was added to it. The result can therefore differ from the panel's own pair, and the chain
  // below is set only if it doesn't.
  const auto [crt, key] = web::NextCertificate(ses_, text, {own, QuotePath(ses_.IParam("ssl_key"))});
  parser_.SetValue("SSL_CRT", previous.crt, crt);
  parser_.SetValue("SSL_KEY", previous.key, key);
  // It would take the place of certbot's.
  Set("SSL_BUNDLE", crt.Str() == own && !chain.empty() ? QuotePath(chain) : "");
  // For a site that just got HTTPS the old bind is made of the new values, so it is seldom null
  // here.
  parser_.SetValue("LISTEN_ON_SSL", OrNull(oldBinds), binds);
  Set("SSL_SECURE_PROTOCOLS", web::GetSecureProtos());
  Set("SSL_SECURE_CHIPHERS", axo_cf::GetParam("SSLSecureChiphers"));
  httpdtools::CreateNameVirtualHost(binds);
  AXO_LOG(logger, TRACE, "%s Bind list '%s'", "ProcessSSL", binds.c_str());
}

// ---- For all hooks of the plug-in

void FillSiteValues(Session& ses, axo_template::ParserTemplate& parser) {
  web::FillParserValues(ses, parser);
  // The parameter listen_on fills LISTEN_ON and listen_on_ssl fills LISTEN_ON_SSL. An empty one
  // becomes null.
  for (const char* name : {"listen_on", "listen_on_ssl"})
    parser.SetValue(str::Upper(name), NullValue(), OrNull(RegularizeIPAddr(Trusted(ses, name))));
}

std::string ReadConfig(Session& ses, const std::string& site) {
  // The lock comes before the read, so that the text is still the current one when a change is
  // built on it.
  web::LockConfig();
  return axo_file::ReadE(web::GetStashApacheConfigPath(ses, site));
}

void GetApacheConfigPath(Session& ses) {
  // Takes the site from elid, so it fits calls that name the site there.
  ses.SetIParam("apache_path_filled", web::GetStashApacheConfigPath(ses, ses.Param("elid")));
}

}  // namespace tvopriv_template_apache
