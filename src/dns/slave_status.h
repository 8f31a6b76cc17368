#pragma once
#include <string>

/// How far each slave name server has got with each zone. None of this needs a running panel.
namespace tvo_dns {

enum class SlaveStatus {
  Accepted = 0,
  InProgress = 1,
  Failed = 2,
  Late = 3,  // the awaited serial number did not come in time
};

/// The zone's folder. It holds a file for each slave server, named by its id, with the digit of its status alone.
/// Throws Fail("zone_name") for a name that is no zone's.
std::string SlaveStatusDir(const std::string& domain);

void SetStatus(const std::string& domain, SlaveStatus status, const std::string& slave_id);

}  // namespace tvo_dns
