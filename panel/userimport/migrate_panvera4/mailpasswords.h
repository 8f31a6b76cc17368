#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace migrate {

/// Adds the passwords of the SASL database, by mail address. `program` dumps Berkeley databases; without one, or
/// without a database, nothing is added.
void CacheEmailPasswords(StringMap& passwords, const std::string& program);

}  // namespace migrate
