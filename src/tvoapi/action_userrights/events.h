#pragma once

namespace tvo_api::userrights {

/// Makes the hooks of this module.
void MakeEvents();
void MakeFilterEvents();

}  // namespace tvo_api::userrights
