#pragma once
#include <core/services/services.h>

/// The two service managers.
namespace tvopriv_services_linux {

/// Throws "sytemctl_not_found".
std::unique_ptr<services::ServiceList> MakeSystemd();
/// Throws "srv_not_existst" or "autostart_not_existst".
std::unique_ptr<services::ServiceList> MakeSysV();

/// Runs one of a manager's programs. When it fails, the warning is logged, if there is one.
services::Outcome RunTool(const StringVector& argv, const char* warning = nullptr);

/// The words of the service's row that stand for "restart"; mostly none.
StringVector RestartWords(const std::string& name);

/// The scripts that have a start link in a run level from 1 to 5. The flags are those of axo_file::Dir.
StringSet StartLinks(int flags);

}  // namespace tvopriv_services_linux
