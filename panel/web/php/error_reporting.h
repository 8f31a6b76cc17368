#pragma once
#include <libaxo/axotypes.h>

#include <cstdint>
#include <map>
#include <optional>
#include <string>

// The directive error_reporting: a number, or PHP's constants with "&", "|" and "~" between them.
namespace tvopriv_action_php {

struct ErrorFlags {
  std::map<std::string, std::uint32_t> constants;
  StringSet not_in_e_all;
  std::uint32_t default_value = 22527;  // all but E_DEPRECATED and E_STRICT
};

/// Those of a version such as "8.2.7", as the file of rules.h has them; else those of PHP since 5.4.
ErrorFlags GetErrorFlags(const std::string& number);

/// Works a value out, from left to right. Nothing for an empty one, and for one with brackets, other operators or
/// unknown names.
std::optional<std::uint32_t> ErrorRepToInt(const std::string& text, const ErrorFlags& flags);

/// Adds each constant but E_ALL to one of the sets.
void SplitErrorRep(std::uint32_t value, const ErrorFlags& flags, StringSet& included, StringSet& excluded);

}  // namespace tvopriv_action_php
