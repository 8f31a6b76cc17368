#pragma once
#include <libaxo/axotypes.h>

#include <map>
#include <string>

/// How far the slave name servers have got with the zones. A status is the digit of a tvo_dns::SlaveStatus.
namespace tvopriv_action_dns {

/// The addresses of their panels, by their ids.
StringMap SlaveUrls();

/// The status on each of these; grouped, those with each status, with ", " between them.
StringMap StatusOnSlaves(const std::string& zone, const StringMap& urls, bool grouped);

// For modules outside: nothing in this repository calls these.

/// StatusOnSlaves for each zone that has one.
void GetStatusOnSlaves(std::map<std::string, StringMap>& zones, bool grouped);

}  // namespace tvopriv_action_dns
