#pragma once
#include <tvoapi/session.h>

#include <functional>

namespace tvo_api {

/// For a form that is stored as a whole: each field that the caller hasn't sent gets the value with which the form
/// opens, and so stays as it is. `open` is the form's Get.
void KeepUnsent(Session& ses, const std::function<void(Session&)>& open);

}  // namespace tvo_api
