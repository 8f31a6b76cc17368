#pragma once

namespace tvo_features {

/// Tells administrators under "Problems" what settings, jobs and files of theirs let customers get root's rights, or
/// others' data, until they are gone.
void LookForOpenDoors();

}  // namespace tvo_features
