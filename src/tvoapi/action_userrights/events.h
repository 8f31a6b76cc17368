#pragma once

namespace tvo_api::userrights {

/// Makes the hooks of this module.
void MakeEvents();

}  // namespace tvo_api::userrights
