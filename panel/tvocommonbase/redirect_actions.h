#pragma once
#include <tvoapi/action.h>

namespace common_redirect_actions {

/// Tells where the video tutorials are, by the settings VideoTutorials and VideoTutorials_ru.
class VideoTutorials : public tvo_api::Action {
 public:
  VideoTutorials(const std::string& name, axo_access::AccessMask access, const Action* parent = nullptr);
  bool IsModify(const tvo_api::Session&) const override { return false; }
  void Execute(tvo_api::Session& ses) const override;
};

}  // namespace common_redirect_actions
