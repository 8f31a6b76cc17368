/*
 * Sets Dovecot up as the panel's POP3 back-end and keeps its certificate files for domains usable.
 * Nothing is registered unless the POP3 parameter names Dovecot; then one password store serves
 * the back-end and, when Dovecot also checks the passwords, is registered as the password
 * interface too. A periodic action renames a domain's file while its certificate or key is missing
 * and renames it back later, which calls the reload action registered here.
 */
#include <email/dovecot/dovecot.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/safethread.h>

namespace tvopriv_mxmod_dovecot {
namespace {

/// Dovecot doesn't start while a domain's certificate or key is gone: such a domain falls back to the server's until
/// they are back, as when the disk with all of them wasn't mounted.
class ActionDovecotCertsCheck : public tvo_api::Action {
 public:
  ActionDovecotCertsCheck() : Action("dovecot.certs.check", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session&) const override {
    const std::string away = ".away";
    for (axo_file::Dir dir(axo_cf::GetPath("dovecot-certconf")); dir.Read();) {
      const bool is_away = dir.HasExt(".conf" + away);
      if (!is_away && !dir.HasExt(".conf")) continue;
      // For "a.conf.away" this cuts the last extension and gives "a.conf"; for "a.conf" nothing is
      // cut and both names are equal.
      const std::string path = dir.FullName(), live = path.substr(0, path.size() - (is_away ? away.size() : 0));
      std::string text = axo_file::ReadE(path);
      // The first line is dropped; the certificate's line and the key's must follow in this order,
      // or IsGone answers false for them.
      str::GetWord(text, '\n');
      const std::string cert = str::GetWord(text, '\n'), key = str::GetWord(text, '\n');
      const bool is_gone = IsGone(cert, "ssl_cert") || IsGone(key, "ssl_key");
      // Both true means that it is set aside already, both false that it is in use with its files
      // in place.
      if (is_gone == is_away) continue;
      if (is_away && axo_file::Exists(live)) {  // the domain has got another one
        axo_file::RemoveFile(path);
        continue;
      }
      AXO_LOG(logger, WARNING, "The certificate in '%s' is %s", live.c_str(), is_gone ? "gone" : "back");
      axo_file::Move(path, is_gone ? live + away : live);
      if (is_away) new axo_job::CallOnCommit("dovecot.reload", "");
    }
  }

 private:
  // From "\tssl_cert = </etc/a.crt" the path is "/etc/a.crt". A line of another form counts as not
  // gone.
  static bool IsGone(const std::string& line, const std::string& setting) {
    const std::string from_file = " = <", path = str::CRGetWord(line, from_file);
    return line.starts_with("\t" + setting + from_file) && !path.empty() &&
           axo_file::Info(path, axo_file::IgnoreMissed).IsMissed();
  }
};

TVO_MODULE(email_pop3, "email_interface") {
  if (axo_cf::GetParam("POP3") != "dovecot") return;
  axo_cf::SetPathDefault("dovecot-passwd", "/etc/dovecot/dovecot.passwd");
  axo_cf::SetPathDefault("dovecot-doveadm", "/usr/bin/doveadm");
  axo_cf::SetPathDefault("dovecot-restart", "service dovecot restart");
  axo_cf::AddParam("DovecotPwScheme", "");

  const std::string passwd = axo_cf::GetPath("dovecot-passwd"), doveadm = axo_cf::GetPath("dovecot-doveadm");
  const bool registered = axo_cf::GetParam("EmailAuth") == "dovecot";
  const auto store = std::make_shared<DovecotInterface::DovPwdInterface>(passwd, doveadm);
  apistat::ModuleInterface("mail", "dovecot");
  email::RegisterPop3(std::make_shared<DovecotInterface>(passwd, doveadm, registered, store));
  if (registered) email::RegisterPwdInterface(store);

  // A configuration that doveconf can't parse makes this fail, and the "&&" below then keeps the
  // reload from running.
  const std::string test = "doveconf -n >/dev/null";
  new email::EmailReload("email.reload", "dovecot.reload", "EmailReloadDelay",
                         test + " && " + axo_proc::Escape(doveadm) + " reload",
                         reloader::UnlessOff("dovecot", axo_cf::GetPath("dovecot-restart")), test);
  new ActionDovecotCertsCheck;
  axo_cf::AddParam("DovecotCheckPeriod", "5");
  periodic::RegisterAction("dovecot.certs.check", "", "DovecotCheckPeriod");
}

}  // namespace
}  // namespace tvopriv_mxmod_dovecot
