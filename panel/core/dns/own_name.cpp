// People log in to the panel under the server's own name. Whoever leads it elsewhere gets their passwords.
#include <libaxo/axonet_host.h>
#include <tvoapi/action.h>
#include <tvoapi/ipdb/ipbind.h>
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
  }
};

TVO_MODULE(dnsownname, "dnsdomain") {
  if (tvo_api::HasFeature("dns")) new KeepOwnName;
}

}  // namespace
}  // namespace tvopriv_action_dns
