// People log in to the panel under the server's own name, and the panel to the hosts that keep its backups and send its
// mail. Whoever leads such a name elsewhere gets the passwords.
#include <libaxo/axonet_host.h>
#include <storage/token.h>
#include <tvoapi/action.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>

#include "dns_common.h"

namespace tvopriv_action_dns {
namespace {

/// Looks at all that a request has done to zones, by whatever function, before it is committed.
struct KeepOwnName : tvo_api::GlobalEvent {
  KeepOwnName() : GlobalEvent("dns.own_name", After, "") {}

  void AfterAction(tvo_api::Session& ses) const override {
    if (ses.conn.isInternal() || tvo_api::MayGiveServersName(ses)) return;
    if (tvo_dns::LeadServerAway(ip_bind::GetDefaultIP())) throw Fail("own_name", axo_net::GetHostName());
    if (tvo_dns::LeadLoginsAway()) throw Fail("login_host");
  }
};

/// By SSH and HTTPS a host has to prove who it is, by FTP and SMTP it hasn't.
StringSet LoginHosts() {
  StringSet hosts = {axo_cf::GetParam("SMTPServer")};
  if (const backup2::BackupToken storage(axo_cf::GetParam("BackupToken")); storage.Type() == "ftp")
    hosts.insert(storage.GetParam("url"));
  return hosts;
}

TVO_MODULE(dnsownname, "dnsdomain") {
  if (!tvo_api::HasFeature("dns")) return;
  tvo_dns::KeepWaysTo(LoginHosts);
  new KeepOwnName;
}

}  // namespace
}  // namespace tvopriv_action_dns
