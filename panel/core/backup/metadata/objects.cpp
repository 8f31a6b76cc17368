#include <core/backup/metadata/kinds.h>

namespace tvopriv_action_metadata {

void AddObjects(Kinds&) {}

}  // namespace tvopriv_action_metadata
