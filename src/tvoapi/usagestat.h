#pragma once
#include <string>

/// Which functions and settings are used, as lines in var/usagestat for the makers. Ask IsAgree before AddInfo.
namespace tvo_api::stat {

bool IsAgree();
void AddInfo(const std::string& text);
/// Counts a call.
void CallFunction(const std::string& func);

}  // namespace tvo_api::stat
