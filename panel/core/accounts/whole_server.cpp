// Who may change what all customers have in common.
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>
#include <tvoapi/filter.h>
#include <tvoapi/module.h>
#include <tvoapi/userrights.h>

#include <algorithm>

namespace {

using tvo_api::Session;

/// What a change there does, it does to everybody. Each stands for the functions below it too.
const StringSet Shared = {
    // sites, and the PHP that runs them
    "aps.catalog", "perlext", "phpconf", "phpextensions", "pythonext", "setapache", "websettings",
    // mail and names
    "blacklist", "dnsbl", "greylist", "slaveserver", "spamassassin", "whitelist",
    // the server itself
    "docker.install", "feature.edit", "feature.suspend", "firewall", "ipaddrlist", "ipdb", "monitoring", "plugin",
    "services.deletemon", "services.disable", "services.exclude", "services.setbin", "services.suspend",
    // services elsewhere
    "cloudflare.settings", "virusdie.settings"};

bool IsShared(const std::string& func) {
  return std::ranges::any_of(Shared,
                             [&](const std::string& name) { return func == name || func.starts_with(name + "."); });
}

/// An administrator who is shown only some customers changes nothing of it, though he may look.
struct EventShared : tvo_api::GlobalEvent {
  EventShared() : GlobalEvent("whole_server", After, "") {}

  void BeforeAction(Session& ses) const override {
    const bool asks = ses.conn.isInternal() || dynamic_cast<const tvo_api::FilterAction*>(&ses.action);
    if (!asks && IsShared(ses.action.name()) && tvo_api::IsModify(ses)) tvo_api::RequireAllSeen(ses);
  }
};

TVO_MODULE(whole_server, "tvodb") {
  new EventShared;
}

}  // namespace
