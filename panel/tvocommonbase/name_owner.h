#pragma once
#include <tvodb/limit.h>

#include <string>

namespace tvo_api {

/// Whose a name is: that of who has a DNS zone, a site or a mail domain at it or, if nobody has, nearest above it. What
/// its visitors send there and what its records lead here is meant for him, so only an administrator gives such a name
/// to somebody else; and who was given one has all below it, as has the one who had it before.
///
/// Returns the domain by which the name is not that user's, or nothing. `name` is in lower-case ASCII form, and can
/// begin with "*."; a null user stands for the administrators.
std::string StrangersDomain(const std::string& name, const tvo_limit::UserCursor& user);

}  // namespace tvo_api
