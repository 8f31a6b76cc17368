// Free certificates are renewed by the server that they live on: the plug-in here has to know them.
#include <libaxo/axoclient.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr_codec.h>

#include "importer.h"

namespace userimport_bin {

using str::url::Encode;

namespace {

axo_log::Module logger("userimport", "panvera");

bool CheckLetsencrypt(const axo_xml::Xml& actions, const char* label) {
  if (actions.GetNode("/doc/elem[action='letsencrypt.periodic']")) {
    AXO_DEBUG(logger, "%s server has letsencrypt. proceed letsencrypt import", label);
    return true;
  }
  AXO_DEBUG(logger, "no letsencrypt on %s server. stop letsencrypt import", label);
  return false;
}

}  // namespace

bool Import5Mintu::IsRenewedHere(const std::string& certificate) const {
  try {
    Here("func=letsencrypt.backup.get", {{"su", username_}, {"cert_name", certificate}});
    return true;
  } catch (const axo_err::Error&) {
    return false;
  }
}

void Import5Mintu::LetsencryptImport() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (!CheckLetsencrypt(source_.Query(SourcePanel::Admin, "func=actionlist&out=xml"), "remote")) return;
  if (!CheckLetsencrypt(Here("func=actionlist&out=xml"), "local")) return;
  const auto list = source_.List("sslcert");
  for (const auto& row :
       list.GetNodes("/doc/elem[letsencrypt='on' or letsencrypt_verifying='on' or letsencrypt_norenew='on']")) {
    if (!Checked("overwrite") && IsRenewedHere(row.Text("name"))) continue;
    const auto answer =
        source_.Query(SourcePanel::User, "func=letsencrypt.backup.get&cert_name=" + Encode(row.Text("name")));
    AXO_DEBUG(logger, "result xml '%s'", axo_client::MaskedText(answer).c_str());
    const auto backup = answer.GetNode("/doc/backup");
    if (!backup) continue;
    StringMap params = {{"sok", "ok"}, {"su", username_}, {"user_name", username_}};
    for (const char* field : {"cert_name", "domain_name", "csr_req", "acme_key", "modulus", "verified", "time_started",
                              "check_type", "can_renew", "aliases", "kind"})
      params[field] = backup.Text(field);
    try {
      Here("func=letsencrypt.backup.set", params);
    } catch (const axo_err::Error& error) {
      Tell("no_renewal", {{"value", username_}, {"name", params["cert_name"]}}, GetError(error));
    }
  }
}

}  // namespace userimport_bin
