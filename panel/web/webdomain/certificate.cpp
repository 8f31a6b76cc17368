#include <libaxo/axocrypto.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/connection.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/cert_accept.h>
#include <tvocommonbase/common_functions.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/certificate.h>

namespace tvopriv_action_webdomain {
namespace {

bool HasCertificate(const Session& ses, const SiteCursor& site, const std::string& owner, const std::string& name) {
  const auto choices = ListCertificates(ses, owner, site->Name);
  for (auto choice = choices ? choices.FirstChild() : choices; choice; choice = choice.Next())
    if (choice.GetProp("key") == name) return true;
  return false;
}

bool IsWeak(const std::string& owner, const std::string& name) {
  return GetCertificateFiles(owner, name).contains("ssl_weak");
}

// It is called like the site, if it can be. One of that name that covers the site serves again, unless it ends soon.
std::string MakeSelfSigned(const Session& ses, const SiteCursor& site, const std::string& owner) {
  std::string name = str::puny::Decode(site->Name);
  if (HasCertificate(ses, site, owner, name) && !sslcert::EndsSoon(owner, name) && !IsWeak(owner, name)) return name;
  name = sslcert::GetSelfsignedCertName(name, owner);
  StringMap params = {{"su", owner},
                      {"end_date", sslcert::SelfsignedEndDate()},
                      {"crttype", "selfsigned"},
                      {"name", name},
                      {"domain", str::Append(site->Name, ses.Param("aliases"), " ")},
                      {"email", site->Email}};
  for (const char* unknown : {"code", "state", "city", "org", "department"}) params[unknown] = "XX";
  tvo_api::NoteUnfinished("webdomain", site->Name, {{"certificate", owner + "%#%" + name}});
  try {
    tvo_api::Submit(ses, "sslcert.add", params);
  } catch (const axo_err::Access&) {  // in the words of the site's form
    throw axo_err::Value("ssl_cert", name, "site_certificate", "");
  }
  return name;
}

/// Browsers stop all visitors there, also those who came to http:// and were served until now.
void WarnOfSelfSigned(Session& ses, const SiteCursor& site) {
  if (ses.conn.isInternal() || !site->RedirectHttp) return;
  const auto cert = axo_crypto::x509::Decode(axo_file::Read(ses.IParam("ssl_crt")));
  if (cert.GetSubject() == cert.GetIssuer())
    ses.NewBanner("webdomain_untrusted", Session::Banner::Warning).SetParam("domain", str::puny::Decode(site->Name));
}

/// Browsers on computers often find the authority's own certificate by themselves, so the site's owner sees nothing
/// amiss. One that doesn't tell where that lies needs none, such as those that only Cloudflare's servers trust.
void WarnOfMissingChain(Session& ses, const SiteCursor& site) {
  if (ses.conn.isInternal()) return;
  const std::string crt = axo_file::Read(ses.IParam("ssl_crt")), chain = axo_file::ReadE(ses.IParam("ssl_bundle"));
  const StringMap extensions = axo_crypto::x509::Decode(crt).GetExtensions();
  const auto places = extensions.find("authorityInfoAccess");
  const bool has_issuer = places != extensions.end() && places->second.find("CA Issuers") != std::string::npos;
  if (has_issuer && !sslcert::HoldsIssuer(crt + "\n" + chain, crt))
    ses.NewBanner("webdomain_unchained", Session::Banner::Warning).SetParam("domain", str::puny::Decode(site->Name));
}

/// As when somebody enters last year's again.
void WarnOfEnded(Session& ses, const SiteCursor& site) {
  if (ses.conn.isInternal()) return;
  const auto end = axo_crypto::x509::Decode(axo_file::Read(ses.IParam("ssl_crt"))).GetNotAfter();
  if (end > axo_date::DateTime()) return;
  ses.NewBanner("webdomain_ended", Session::Banner::Warning)
      .SetParam("domain", str::puny::Decode(site->Name))
      .SetParam("end", end.AsDate());
}

/// As by a second domain that leads here later. Their visitors came to http:// before, and see a warning now.
void WarnOfMissingNames(Session& ses, const SiteCursor& site, bool all) {
  if (ses.conn.isInternal() || !site->RedirectHttp) return;
  const StringMap extensions = axo_crypto::x509::Decode(axo_file::Read(ses.IParam("ssl_crt"))).GetExtensions();
  const auto names = extensions.find("subjectAltName");
  if (names == extensions.end()) return;
  const auto covered = str::Split<StringSet>(str::Lower(names->second), ",");
  const auto known = str::Split<StringSet>(all ? "" : site->Name.AsString() + " " + ses.OldValue("aliases"), " ");
  std::string missing;
  for (const auto& name : str::Words(site->Name.AsString() + " " + ses.Param("aliases"))) {
    const std::string wildcard = "dns:*" + name.substr(std::min(name.find('.'), name.size()));
    if (!known.contains(name) && !covered.contains("dns:" + name) && !covered.contains(wildcard))
      str::inpl::Append(missing, str::puny::Decode(name), ", ");
  }
  if (!missing.empty()) ses.NewBanner("webdomain_missing_names", Session::Banner::Warning).SetParam("domain", missing);
}

}  // namespace

axo_xml::XmlNode ListCertificates(const Session& ses, const std::string& owner, const std::string& names) {
  const StringMap params = {{"domain_name", names}, {"su", owner}, {"slist_name", "ssl_cert"}, {"sok", "ok"}};
  return tvo_api::InternalCall(ses, "sslcert.domain.getlist", params).GetNode("/doc/slist[@name='ssl_cert']");
}

StringMap GetCertificateFiles(const std::string& owner, const std::string& name) {
  const auto reply = tvo_api::InternalCall("sslcert.edit", StringMap{{"elid", owner + "%#%" + name}});
  StringMap files;
  for (const std::string file : {"ssl_key", "ssl_crt", "ssl_bundle", "ssl_crtbundle", "ssl_weak"})
    if (const auto path = reply.GetNode("/doc/" + file); path && !path.Str().empty()) files[file] = path.Str();
  if (!files.contains("ssl_key") || !files.contains("ssl_crt"))
    throw axo_err::Value("ssl_cert", name, "site_certificate", "");
  return files;
}

void ObtainCertificate(Session& ses, const SiteCursor& site, const UserCursor& owner) {
  if (site->SslCert == "selfsigned") site->SslCert = MakeSelfSigned(ses, site, owner->Name);
  const std::string name = site->SslCert;
  ses.SetIParam("ssl_cert_name", name);
  // Apache's own test reads none: at the next reload it would end, and all sites with it.
  const bool is_chosen = ses.OldValue("secure") != "on" || ses.OldValue("ssl_cert") != name;
  if (is_chosen && IsWeak(owner->Name, name)) throw axo_err::Error("cert_weak").add_param("input", "ssl_cert");

  for (const auto& [file, path] : GetCertificateFiles(owner->Name, name)) ses.SetIParam(file, path);
  if (is_chosen || ses.OldValue("redirect_http") != "on") WarnOfSelfSigned(ses, site);
  if (is_chosen) WarnOfMissingChain(ses, site);
  if (is_chosen) WarnOfEnded(ses, site);
  WarnOfMissingNames(ses, site, is_chosen || ses.OldValue("redirect_http") != "on");

  const std::string http2 = tvo_db::GetProp("http2_global");
  AXO_DEBUG(logger, "Set webdomain HTTP2 %s", http2.c_str());
  ses.SetParam("http2_on", http2);
  AXO_LOG(logger, EXT, "SSL key = '%s' crt = '%s'", ses.IParam("ssl_key").c_str(), ses.IParam("ssl_crt").c_str());
}

void DropUnfinishedCertificate(const std::string& id) {
  if (id.empty()) return;
  try {
    tvo_api::Submit("sslcert.delete", {{"elid", id}});
  } catch (const axo_err::Error& error) {
    // A site uses it, or there is only half of it, which the store takes away.
    AXO_LOG(logger, INFO, "The certificate '%s' of an unfinished change is left: %s", id.c_str(), error.what());
  }
}

}  // namespace tvopriv_action_webdomain
