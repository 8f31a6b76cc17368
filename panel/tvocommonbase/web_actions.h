#pragma once
#include <tvoapi/action_kinds.h>

#include <string>

/// The question before web sites are deleted. Names of sites come with ", " between them, as a list sends them.
namespace common_web_actions {

/// Asks whether the sites' folders go too, and proposes it only where that can't hit anything else. Sent, it calls
/// "webdomain.delete" with the caller's rights.
class DomainDelConfirm : public tvo_api::FormAction {
 public:
  using FormAction::FormAction;
  void Get(tvo_api::Session& ses, const std::string& elid) const override;
  void Set(tvo_api::Session& ses, const std::string& elid) const override;
};

/// The names as the values of an SQL IN.
std::string EscapeDbSet(std::string names);
/// Whether each of the sites has its root at www/NAME in its owner's home.
bool IsHomeDefault(const std::string& names);
/// False when the root of another site begins like one of theirs.
bool IsNotUsedByAnotherDomain(const std::string& names);

}  // namespace common_web_actions
