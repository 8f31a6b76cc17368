#pragma once
#include <template/template.h>
#include <tvoapi/session.h>
#include <tvodb/user.h>

#include <string>

/// Values of a site's template that the builders of all web servers find in the same way.
namespace web {

/// A parameter whose text goes into a server's file: it counts only as the site's function has set it, after its check.
inline std::string Trusted(const tvo_api::Session& ses, const std::string& name) {
  return ses.BaseSession::Param(name);
}

/// Sets LOG_ACCESS, LOG_ERROR, ACCESS_LOG_PATH and ERROR_LOG_PATH, and makes the logs that are on. Without an access
/// log there are no statistics: the request's `analyzer` is switched off.
void PrepareLogs(tvo_api::Session& ses, const tvo_db::User& owner, axo_template::ParserTemplate& parser);

/// The quoted paths of the certificate that a site had before this save; null when it had none, or that one is gone.
struct CertificateFiles {
  axo_template::Value crt = axo_template::NullValue();
  axo_template::Value key = axo_template::NullValue();
};
CertificateFiles PreviousCertificate(const tvo_api::Session& ses, const tvo_db::User& owner);

/// The files of certbot's certificate that a site's text names, as long as browsers take it; null when there is none,
/// or another one beside it. certbot goes on renewing it.
CertificateFiles CertbotsCertificate(const std::string& text);

/// What a save puts into the site's text: that one, unless the save chooses another that browsers may know, else the
/// panel's `own`. certbot leads visitors to https://, where browsers would stop them at a self-signed one.
CertificateFiles NextCertificate(const tvo_api::Session& ses, const std::string& text, const CertificateFiles& own);

}  // namespace web
