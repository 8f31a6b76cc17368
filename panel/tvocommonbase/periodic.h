#pragma once
#include <string>

/// Panel functions that run by themselves. One entry of the server's crontab drives them all, each minute.
namespace periodic {

/// Has the function called as the panel itself, in a thread and a transaction of its own. `period` names the setting
/// with the minutes between two calls; below 2 it is called every minute, unless the last call still runs. For
/// modules that depend on "periodic", at any time.
void RegisterAction(const std::string& func, const std::string& params, const std::string& period);

}  // namespace periodic
