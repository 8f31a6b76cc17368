/*
 * Turns access expressions into masks with one bit for each level. GetAccessByName takes an
 * expression word by word, cuts off a trailing "+" or "-", has Lookup find the word's mask and
 * joins the results with OR. The names are in one map for the whole process, which AddAccessName
 * extends, so a name has to be added before an expression uses it.
 */
#include <libaxo/axoaccess.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <bit>
#include <map>
#include <optional>

namespace axo_access {
namespace {

axo_log::Module logger("libaxo", "core");

std::map<std::string, AccessMask>& Names() {
  // Never freed: modules ask until the process ends.
  static auto& names = *new std::map<std::string, AccessMask>{
      {"nobody", 0x1},   {"super", 0x40000000}, {"admin", 0x20000000},      {"reseller", 0x1000000},
      {"user", 0x10000}, {"all", AccessAll},    {"registered", 0xFFFFFFFC}, {"public", 0xFFFFFFFE}};
  return names;
}

bool IsNumber(const std::string& word) {
  return std::all_of(word.begin(), word.end(), [](char c) { return c >= '0' && c <= '9'; });
}

std::optional<AccessMask> Lookup(const std::string& word) {
  // The remainder keeps the shift below 32: "24" gives 0x1000000, "33" the bit of level 1.
  if (IsNumber(word)) return AccessMask{1} << (str::Int64(word) % 32);
  const auto known = Names().find(word);
  if (known == Names().end()) return std::nullopt;
  return known->second;
}

}  // namespace

AccessMask GetAccessByName(const std::string& expression) {
  AccessMask result = AccessNone;
  for (std::string rest = str::Trim(expression); !rest.empty();) {
    std::string word = str::GetWord(rest);
    const char range = word.back() == '+' || word.back() == '-' ? word.back() : '\0';
    if (range) word.pop_back();
    const auto mask = Lookup(word);
    if (!mask) {
      AXO_LOG(logger, WARNING, "Unknown level name '%s'", word.c_str());
      // The other words still count: "user nosuch" gives 0x80010000.
      result |= AccessSystem;
      continue;
    }
    // A range grows from a single level: "reseller+" turns 0x1000000 into 0xFF000000, "user-"
    // turns 0x10000 into 0x1FFFF. A name for several levels, such as "all", drops the whole
    // expression.
    if (range && !std::has_single_bit(*mask)) {
      AXO_LOG(logger, WARNING, "Bad access '%s': try to use group access mask with '+'", word.c_str());
      return AccessSystem;
    }
    result |= range == '+' ? MinLevel(*mask) : range == '-' ? MaxLevel(*mask) : *mask;
  }
  return result;
}

void AddAccessName(const std::string& name, AccessMask mask) {
  const auto [entry, added] = Names().emplace(str::Lower(name), mask);
  if (!added && entry->second != mask) {
    AXO_LOG(logger, WARNING, "Level '%s' already defined with code %x (new code %x)", entry->first.c_str(),
            entry->second, mask);
  }
}

}  // namespace axo_access
