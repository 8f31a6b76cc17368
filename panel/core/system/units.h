#pragma once
#include <string>

namespace system_pages {

/// The message that names the unit of a limit such as "limit_quota". The usage pages count the resources of lightweight
/// containers in pieces; the start page knows their units.
std::string Unit(const std::string& limit, bool containers);

}  // namespace system_pages
