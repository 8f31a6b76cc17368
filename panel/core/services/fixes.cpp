// Repairs of the monitoring data of older installations.
#include <core/services/actions.h>
#include <core/services/log.h>
#include <core/services/monitored.h>
#include <libaxo/axoenv.h>
#include <tvoapi/action.h>
#include <tvoapi/update.h>

namespace tvopriv_action_services {
namespace {

using services::logger;
using services::monitoring::ServMonitor;

bool IsRedHat() {
  return axo_env::IsRedHatFamily(axo_env::GetOsType());
}

/// Counts as done whatever comes of it.
void Once(const char* name, void (*steps)()) {
  const tvo_api::Fix fix(name, true);
  // A repair that was made before ends here, which lets the module call these at each start.
  if (!fix) return;
  // An exception must not leave this function, or one failed repair would keep the module's
  // remaining steps from running.
  try {
    steps();
  } catch (const std::exception& error) {
    AXO_LOG(logger, INFO, "The repair '%s' was not made: %s", name, error.what());
  }
}

// The process names are held twice, in the row and in the monitor's entry, and both have to
// change. Without a row neither is touched.
void ChangeServiceBin(const std::string& name, const std::string& bin) {
  const auto row = services::FindRow(name);
  if (!row) return;
  row->Bin = bin;
  row->Post();
  ServMonitor monitored;
  if (ServMonitor::iterator entry; monitored.Find(name, entry)) {
    entry->second.process_name = bin;
    monitored.Save();
  }
}

void FixApacheMonitoring() {
  CheckDbAndAddToMon(IsRedHat() ? "httpd" : "apache2");
}

void FixAutoMonitoring() {
  // Made for what a listing does on its way; the answer itself is dropped.
  tvo_api::InternalCall("services");
}

// The kernel keeps 15 characters of a name.
void FixApacheRestartedByMonitoring() {
  if (axo_env::IsDebianFamily(axo_env::GetOsType())) {
    // The last name is already cut: "/usr/sbin/apache2" has 17 characters, and the first 15 are
    // "/usr/sbin/apach".
    ChangeServiceBin("apache2", "apache2, /usr/sbin/apach");
  } else if (IsRedHat()) {
    ChangeServiceBin("httpd", "httpd, httpd.itk, /usr/sbin/httpd");
  }
}

TVO_MODULE(srvcheck, "axo:services") {
  // Returns before any repair is counted as done, so they remain for a start with a service
  // manager.
  if (!services::interface()) return;
  Once("fix_TVO-31_apache_monitoring", FixApacheMonitoring);
  Once("fix_TVO-375_services_monitoring", FixAutoMonitoring);
  Once("fix_TVO-439_apache_restarted_by_monitoring", FixApacheRestartedByMonitoring);
}

}  // namespace

void FixSpamassasinPostgreyBin() {
  Once("fix_TVO-1102_spamassassin_and_postgrey_bin", [] {
    ChangeServiceBin("spamassassin", "spamd, /usr/bin/spamd");
    if (IsRedHat()) ChangeServiceBin("postgrey", "postgrey, /usr/sbin/postg");
  });
}

}  // namespace tvopriv_action_services
