#pragma once
#include <core/feature/catalog/catalog.h>

/// A package's set-up script and its switch. `on` names the packages that are on when the whole change is done.
/// Failures are thrown as Failure.
namespace tvo_features {

/// Runs the script, and makes what it prints the package's settings. After a failure the settings are as they were.
void SwitchOn(const Catalog& catalog, const PackageInfo& package, const StringSet& on);

/// Takes the settings away, and then runs the script.
void SwitchOff(const Catalog& catalog, const PackageInfo& package, const StringSet& on);

/// Has the script of a database server give its administrator this password.
void SetPassword(const PackageInfo& package, const std::string& password);

}  // namespace tvo_features
