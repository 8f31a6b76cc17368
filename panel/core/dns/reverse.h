#pragma once
#include <string>

/// Reverse zones, which tell the names of addresses. A zone's name is as the table has it, without a final dot.
namespace tvopriv_action_dns {

bool IsArpa(const std::string& zone);

/// The addresses that the zone is about: "192.168.2/24", "192.168.2.0/26", "2001:db8::/32". "unknown arpa type" for
/// any other name.
std::string ArpaToSubnet(const std::string& zone);

/// Makes the name of a PTR record absolute, and checks that it stands for an address of the zone. Throws Fail:
/// "ptr_wrongname", "name" or "ptr_noip6".
void ValidateReversePTR(std::string& name, const std::string& zone);

/// Its steps: the name lies below the zone; and, being absolute, it names an IPv4 address of the zone.
void ValidatePTR(std::string& name, const std::string& zone);
void ValidateArpa(std::string& name, const std::string& zone);

}  // namespace tvopriv_action_dns
