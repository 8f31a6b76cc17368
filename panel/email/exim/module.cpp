/*
 * Registers Exim as the panel's mail server and ties saved changes to reloads. At start, if the
 * MTA setting is "exim", path defaults are set, then the interface is built from them, then the
 * reload command is defined. Saving the passwd table asks for that reload through AfterSave.
 */
#include <email/exim/exim.h>
#include <libaxo/axoproc.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>

namespace tvopriv_mxmod_exim {

using axo_cf::GetPath;

EximInterface::EximInterface()
    : passwd_(GetPath("exim-passwd")),
      domains_(GetPath("exim-domains")),
      aliases_(GetPath("exim-aliases")),
      domainips_(GetPath("exim-domainips")),
      owners_(GetPath("exim-owners")),
      whitelist_(GetPath("exim-whitelist")),
      blacklist_(GetPath("exim-blacklist")),
      dnsbllist_(GetPath("exim-dnsbllist")) {
  apistat::ModuleInterface("mail", "exim");
}

void EmailsConfig::AfterSave(const ConfRef&, SaveReason reason) {
  // Saves for other reasons ask for no reload.
  if (reason != SaveReason::Ordinary) return;
  AXO_DEBUG(logger, "reload exim config");
  tvo_api::InternalCall("exim.reload", "");
}

namespace {

TVO_MODULE(email_mta, "email_interface") {
  // With another mail server nothing here is registered, neither paths nor interface nor reload.
  if (axo_cf::GetParam("MTA") != "exim") return;
  tvo_api::AddFeature("exim");
  axo_cf::SetPathDefault("exim-config", "/etc/exim4/exim4.conf.template");
  for (const std::string table : {"domains", "passwd", "aliases", "domainips", "owners"})
    axo_cf::SetPathDefault("exim-" + table, "/etc/exim4/" + table);
  axo_cf::SetPathDefault("exim-test", "exim4 -bV");
  axo_cf::SetPathDefault("exim-pid", "/var/run/exim4/exim.pid");
  // Must follow the defaults above, as the constructor reads the paths once.
  email::RegisterMta(std::make_shared<EximInterface>());
  // Exim's own user may write that file, so only one plain number is taken from it.
  const std::string pid = "\"$(grep -x -m1 '[1-9][0-9]*' " + axo_proc::Escape(GetPath("exim-pid")) + ")\"";
  // The test runs before the signal, joined by "&&": a configuration that Exim refuses never
  // reaches the running daemon. Without a number in the pid file, kill gets an empty argument and
  // fails.
  const std::string test = GetPath("exim-test");
  new email::EmailReload("email.reload", "exim.reload", "EmailReloadDelay", test + " && kill -HUP " + pid,
                         reloader::UnlessOff("exim4", GetPath("exim-restart")), test);
}

}  // namespace
}  // namespace tvopriv_mxmod_exim
