#pragma once
#include <string>

namespace web {

/// Whether somebody has written into a site's file by hand: it has a line that none of the templates has in such a
/// section whose names begin so.
bool HasOwnLines(const std::string& text, const std::string& templates);

}  // namespace web
