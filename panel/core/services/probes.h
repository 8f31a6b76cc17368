#pragma once
#include <core/services/services.h>

/// Whether a service answers on its port: one short exchange, of five seconds at most for each step.
namespace services::check {

/// The host is an address, a name, or "*" for this server.
using Validator = bool (*)(const std::string& host, int port);

bool CheckFtp(const std::string& host, int port);
bool CheckHttp(const std::string& host, int port);
bool CheckPOP3(const std::string& host, int port);
bool CheckIMAP(const std::string& host, int port);
bool CheckSMTP(const std::string& host, int port);
/// Asks nothing, and passes.
bool CheckDNS(const std::string& host, int port);
/// Never passes.
bool nullCheck(const std::string& host, int port);

/// nullCheck for what is no protocol.
Validator GetValidator(ServicesType type);

/// Appends the addresses of a name, those of IPv4 first.
void ResolveHostname(const std::string& host, StringList& addresses);

constexpr bool IsPort(long port) {
  return port >= 1 && port <= 65535;
}

}  // namespace services::check
