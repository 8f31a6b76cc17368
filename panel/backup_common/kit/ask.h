#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axotypes.h>

#include <string>

namespace backup2 {

/// Asks the panel, and waits while it is locked. A question whose answer is cut off is asked again, for the panel may
/// be restarted at any time: only for those that may come twice.
axo_client::Result Ask(const std::string& manager, const std::string& query, const StringMap& params);

}  // namespace backup2
