/*
 * Works out values for a site's configuration: where its logs go, and which certificate files it
 * names. A certificate that Certbot has put into the existing text is recognised by
 * CertbotsCertificate, and NextCertificate decides whether it outlasts a save or gives way to the
 * panel's own. PreviousCertificate finds the files that the site had before the save.
 */
#include <libaxo/axocrypto.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvocommonbase/cert_accept.h>
#include <web/site_values.h>
#include <web/web_misc.h>
#include <web/webdomain/certificate.h>

#include <sstream>

namespace web {

void PrepareLogs(tvo_api::Session& ses, const tvo_db::User& owner, axo_template::ParserTemplate& parser) {
  const struct {
    const char *flag, *path_param, *path_value;
    std::string (*standard_path)(const std::string&);
  } logs[] = {{"log_error", "error_log", "ERROR_LOG_PATH", GetErrorLogPath},
              {"log_access", "access_log", "ACCESS_LOG_PATH", GetAccessLogPath}};
  for (const auto& log : logs) {
    const std::string chosen = ses.IParam(log.path_param);
    const std::string path = chosen.empty() ? log.standard_path(Trusted(ses, "name")) : chosen;
    parser.SetValue(log.path_value, axo_template::NullValue(), SafeInQuotes(path));
    parser.SetValue(str::Upper(log.flag), axo_template::NullValue(), str::OnOff(ses.Checked(log.flag)));
    if (ses.Checked(log.flag)) CreateLogFile(path, int(owner.Gid));
  }
  // Only an explicit "off" counts: a request without log_access leaves the analyzer as it is.
  if (ses.Param("log_access") == "off") ses.SetParam("analyzer", "off");
}

CertificateFiles PreviousCertificate(const tvo_api::Session& ses, const tvo_db::User& owner) {
  const std::string previous = ses.OldValue("ssl_cert");
  // A new site, one that had no HTTPS and one with a self-signed certificate have no previous
  // files to name.
  if (ses.Param("elid").empty() || ses.OldValue("secure") != "on" || previous.empty() || previous == "selfsigned")
    return {};
  try {
    const StringMap files = tvopriv_action_webdomain::GetCertificateFiles(owner.Name, previous);
    return {QuotePath(files.at("ssl_crt")), QuotePath(files.at("ssl_key"))};
  } catch (const axo_err::Error& error) {
    // A site whose certificate is gone must be able to get another one.
    if (error.type() != "missed") throw;
    return {};
  }
}

CertificateFiles CertbotsCertificate(const std::string& text) {
  StringSet certs, keys;
  std::istringstream lines(text);
  for (std::string line, name, path; std::getline(lines, line);) {
    // The first word must be the directive itself, so lines commented out with # don't count, nor
    // do those with fewer than two words.
    if (!(std::istringstream(line) >> name >> path)) continue;
    if (name == "ssl_certificate" || name == "SSLCertificateFile") certs.insert(str::CGetWord(path, ';'));
    if (name == "ssl_certificate_key" || name == "SSLCertificateKeyFile") keys.insert(str::CGetWord(path, ';'));
  }
  // Sets count a path once however often it is repeated, so several server blocks with one
  // certificate pass. Two different ones leave no clear answer and give an empty result.
  if (certs.size() != 1 || keys.size() != 1 || !certs.begin()->starts_with("/etc/letsencrypt/live/")) return {};
  const std::string crt = axo_file::ReadE(*certs.begin());
  // A check without an answer counts as a key that doesn't fit.
  const bool fits = sslcert::KeyFits(crt, axo_file::ReadE(*keys.begin())).value_or(false);
  if (!fits || axo_crypto::x509::Decode(crt).GetNotAfter() < axo_date::DateTime()) return {};
  return {*certs.begin(), *keys.begin()};
}

CertificateFiles NextCertificate(const tvo_api::Session& ses, const std::string& text, const CertificateFiles& own) {
  const std::string name = ses.Param("ssl_cert");
  // Saving "shop" over "shop" or choosing "selfsigned" keeps Certbot's certificate while it is
  // valid. Going from "selfsigned" to "shop" is a deliberate choice and takes the panel's files.
  const bool is_same = ses.OldValue("secure") == "on" && ses.OldValue("ssl_cert") == name;
  if (!is_same && name != "selfsigned") return own;
  const CertificateFiles certbots = CertbotsCertificate(text);
  return certbots.crt.IsNull() ? own : certbots;
}

}  // namespace web
