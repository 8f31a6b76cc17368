#pragma once
#include <string>

/// The PHP of the system's own packages.
namespace tvopriv_php_native {

/// "8.2.7". Throws axo_err::Missed when there is none, and the error "execute" when it doesn't run.
std::string GetNativePHPVersion();

// For modules outside: nothing in this repository calls these.

/// Whether that is the operating system's major version, or empty.
bool ValidOSVersion(const std::string& version);

}  // namespace tvopriv_php_native
