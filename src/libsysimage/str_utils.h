#pragma once
#include <libaxo/axostr.h>

#include <concepts>
#include <cstdint>
#include <string>

namespace axo_db {
class StringField;
}

/// Texts of small files and command lines: into maps and back, and templates with places to fill.
namespace str {

/// The last one needs no line end.
StringVector Lines(const std::string& text);

/// Adds "key value" lines to the map, a later one in place of an earlier one. Blanks around both are dropped.
void SplitConfig(const std::string& text, StringMap& map);
/// The same with a separator, and without the lines that begin with the comment prefix, unless that is empty.
void SplitConfig(const std::string& text, StringMap& map, const std::string& separator, const std::string& comment);

/// Nothing is trimmed or decoded, nothing escaped.
StringMap SplitParamsRaw(std::string text, const std::string& pairs, const std::string& values);
std::string JoinParams(const StringMap& map, const std::string& pairs, const std::string& values);

/// Trimmed, and without the quotes when it has both. An empty closing quote is the same as the opening one.
std::string Unquote(const std::string& text, const std::string& open, const std::string& close = {});

inline bool HasTail(const std::string& text, const std::string& tail) {
  return EndsWith(text, tail);
}
inline void ITrim(std::string& text) {
  inpl::Trim(text);
}

/// The low 32 bits of what strtoul reads; `rest` is what it left.
std::uint32_t ToUInt32(const std::string& text, std::string& rest, int base);
std::uint32_t ToUInt32(const std::string& text, int base);

inline std::string ToStr(std::string text) {
  return text;
}
std::string ToStr(const axo_db::StringField& field);
template <std::integral Value>
std::string ToStr(Value value) {
  if constexpr (std::same_as<Value, bool>) return value ? "true" : "false";
  return std::to_string(value);
}

/// Puts the values in place of the "?" of a template, from left to right.
std::string FillPlaces(const std::string& form, const StringVector& values);
template <class... Values>
std::string Fmt(const std::string& form, const Values&... values) {
  return FillPlaces(form, {ToStr(values)...});
}

namespace formater {

template <class Value>
struct NamedVar {
  std::string name;
  Value value;
};

template <class Value>
NamedVar<Value> MkNamed(const std::string& name, const Value& value) {
  return {name, value};
}

template <class Value>
void AddReplacerPair(StringMap& map, int /*position*/, const NamedVar<Value>& var) {
  map["{" + Upper(var.name) + "}"] = ToStr(var.value);
}

}  // namespace formater

/// Puts each value in place of its name, which stands in the template in capital letters between braces:
///
///   str::Fmt2("ping {HOST}", str::formater::MkNamed("host", host))
template <class... Values>
std::string Fmt2(const std::string& form, const formater::NamedVar<Values>&... vars) {
  StringMap map;
  int position = 0;
  (formater::AddReplacerPair(map, ++position, vars), ...);
  return Replace(form, map);
}

}  // namespace str
