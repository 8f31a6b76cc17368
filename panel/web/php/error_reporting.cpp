#include <libaxo/axostr.h>
#include <web/php/error_reporting.h>
#include <web/php/log.h>
#include <web/php/rules.h>

namespace tvopriv_action_php {
namespace {

using php::logger;

constexpr char Operators[] = "&~|";

const ErrorFlags BuiltIn = {.constants = {{"E_ERROR", 1},
                                          {"E_WARNING", 2},
                                          {"E_PARSE", 4},
                                          {"E_NOTICE", 8},
                                          {"E_CORE_ERROR", 16},
                                          {"E_CORE_WARNING", 32},
                                          {"E_COMPILE_ERROR", 64},
                                          {"E_COMPILE_WARNING", 128},
                                          {"E_USER_ERROR", 256},
                                          {"E_USER_WARNING", 512},
                                          {"E_USER_NOTICE", 1024},
                                          {"E_STRICT", 2048},
                                          {"E_RECOVERABLE_ERROR", 4096},
                                          {"E_DEPRECATED", 8192},
                                          {"E_USER_DEPRECATED", 16384},
                                          {"E_ALL", 32767}},
                            .not_in_e_all = {}};

std::uint32_t Bits(const std::string& number) {
  return static_cast<std::uint32_t>(str::Int64(number));
}

/// A constant, perhaps with "~" before it.
std::optional<std::uint32_t> ConvertToVal(const std::string& token, const ErrorFlags& flags) {
  const bool inverted = token.starts_with('~');
  const std::string name = token.substr(inverted);
  if (const auto found = flags.constants.find(name); found != flags.constants.end())
    return inverted ? ~found->second : found->second;
  AXO_LOG(logger, WARNING, "Unknown value '%s' is in error_reporting string. Return default", name.c_str());
  return {};
}

}  // namespace

ErrorFlags GetErrorFlags(const std::string& number) {
  std::string rest = number;
  const std::string major = str::GetWord(rest, '.');
  auto values = php::ReadRules("error_reporting", major + "." + str::CGetWord(rest, '.'), "value");
  if (values.empty()) values = php::ReadRules("error_reporting", "default", "value");
  if (values.empty()) return BuiltIn;

  ErrorFlags flags;
  for (const auto& value : values) {
    flags.constants[value.GetProp("name")] = Bits(value.Str());
    if (value.GetProp("not_in_e_all") == "on") flags.not_in_e_all.insert(value.GetProp("name"));
  }
  const std::string usual = values.front().Parent().GetProp("default_value");
  if (!usual.empty()) flags.default_value = Bits(usual);
  return flags;
}

std::optional<std::uint32_t> ErrorRepToInt(const std::string& text, const ErrorFlags& flags) {
  AXO_DEBUG(logger, "error_reporting strval '%s', defval %u", text.c_str(), flags.default_value);
  if (!text.empty() && text.find_first_not_of("0123456789") == std::string::npos) return Bits(text);
  const std::string rest = str::Trim(str::Replace(text, " ", ""));
  std::optional<std::uint32_t> result;
  for (size_t begin = 0, name; (name = rest.find_first_not_of(Operators, begin)) != std::string::npos;) {
    const size_t end = rest.find_first_of(Operators, name);
    const std::string token = rest.substr(begin, end - begin);
    AXO_DEBUG(logger, "lex: '%s'", token.c_str());
    if (result && token.front() == '~') return {};
    const auto operand = ConvertToVal(result ? token.substr(1) : token, flags);
    if (!operand) return {};
    result = !result ? *operand : token.front() == '&' ? *result & *operand : *result | *operand;
    begin = end;
  }
  return result;
}

void SplitErrorRep(std::uint32_t value, const ErrorFlags& flags, StringSet& included, StringSet& excluded) {
  for (const auto& [name, bits] : flags.constants)
    if (name != "E_ALL") ((value & bits) == bits ? included : excluded).insert(name);
}

}  // namespace tvopriv_action_php
