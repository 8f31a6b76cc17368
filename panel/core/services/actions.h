#pragma once
#include <tvoapi/session.h>

#include <string>

/// What the sources of the module "services" share.
namespace tvopriv_action_services {

/// Throws axo_err::Value unless the text can only mean one service to a service manager: no path, pattern or option. And
/// axo_err::Error for one that is a super administrator's.
void ValidateSrvElid(const tvo_api::Session& ses, const std::string& name);

/// Minutes between the monitor's runs; empty when monitoring is off.
std::string MonitoringPeriod();
/// Puts the monitor into root's crontab, or with the period "0" takes it out. A failure is only logged.
void InitAutosolveTask(const std::string& period);

/// Pauses the monitoring of a service, or goes on with it; false when it isn't monitored.
bool SetWatched(const std::string& name, bool watched);
/// Shows on the page whether it is paused.
void MarkPaused(const std::string& name, bool paused);

/// Puts a service under monitoring if the panel knows it.
void CheckDbAndAddToMon(const std::string& name);

void RegisterMonitoringPages();
/// The monitor itself, and the solvers of problems.
void RegisterMonitor();
void FixSpamassasinPostgreyBin();

}  // namespace tvopriv_action_services
