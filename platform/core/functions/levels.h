#pragma once
#include <libaxo/axoaccess.h>

/// Whom the functions here let in: all of that level, and everybody above.
namespace core {

inline constexpr axo_access::AccessMask LoggedIn = 0xFFFFFFFC, Users = 0xFFFF0000, Admins = axo_access::AccessAdmin,
                                        Super = 0xC0000000;

}  // namespace core
