#pragma once
#include <string>

/// What the panel remembers of those who have moved in.
namespace tvopriv_action_userimport {

/// Who somebody is on the server with that panel, as his account here remembers it.
std::string Origin(const std::string& user, const std::string& url);

/// All of him has come, or he is deleted: the problems of his earlier imports are over.
void EndProblems(const std::string& user);

/// Makes "userimport.origin", which lists the accounts that have come from elsewhere, with their origins. With `elid`
/// and `origin` it notes one. Only the panel itself can call it, for whoever comes from there gets into that account.
/// And "userimport.arrived", which is EndProblems.
void MakeMemory();

}  // namespace tvopriv_action_userimport
