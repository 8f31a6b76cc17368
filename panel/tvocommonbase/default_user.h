#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace tvo_api {

/// The panel makes the user "www-root" by itself, for an administrator who has no customers, and nobody is asked for
/// his limits. This lifts those of one module, such as "limit_db": for a user who is made later, and for one who was
/// there before the module. What an administrator has set stays. For a module's constructor.
void GrantDefaultUser(const std::string& module, const StringVector& limits);

}  // namespace tvo_api
