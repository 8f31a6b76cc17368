#pragma once
#include <libaxo/axotypes.h>

#include "oldpanel.h"

namespace migrate {

/// The packages that take the place of the old panel's features. They are installed from the last to the first.
StringList ChoosePackages(const OldPanel& old);

}  // namespace migrate
