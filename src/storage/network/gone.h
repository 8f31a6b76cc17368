#pragma once
#include <libaxo/axotypes.h>

#include <functional>
#include <string>

namespace backup2 {

/// Whether a server that answers has nothing under a path: then it isn't the failure of a deletion that nothing was
/// deleted. `list` gives the names in a folder; a missing one may throw.
bool IsGone(const std::function<StringVector(const std::string& folder)>& list, const std::string& path);

}  // namespace backup2
