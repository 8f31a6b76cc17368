#pragma once
#include <string>
#include <vector>

namespace tvopriv_services_linux {

/// A unit that systemd holds in memory, in its own words: "nginx.service", "loaded", "active", "running".
struct LoadedUnit {
  std::string name, load, active, sub;
};

/// Asks systemd at its own socket, as systemctl does: a page would wait longer for the start of that program than for
/// the answer. Throws axo_err::Error.
std::vector<LoadedUnit> GetLoadedUnits();

}  // namespace tvopriv_services_linux
