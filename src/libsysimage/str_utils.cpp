#include <libaxo/db/field.h>
#include <libsysimage/str_utils.h>

#include <cstdlib>

namespace str {

StringVector Lines(const std::string& text) {
  StringVector lines;
  for (std::size_t at = 0; at < text.size(); at += lines.back().size() + 1)
    lines.push_back(text.substr(at, text.find('\n', at) - at));
  return lines;
}

void SplitConfig(const std::string& text, StringMap& map) {
  for (std::string line : Split<StringVector>(text, "\n")) {
    const std::string key = GetWord(line);
    if (!key.empty()) map[key] = line;
  }
}

void SplitConfig(const std::string& text, StringMap& map, const std::string& separator, const std::string& comment) {
  for (std::string line : Split<StringVector>(text, "\n")) {
    if (line.empty() || (!comment.empty() && StartsWith(line, comment))) continue;
    const std::string key = Trim(GetWord(line, separator));
    map[key] = Trim(line);
  }
}

StringMap SplitParamsRaw(std::string text, const std::string& pairs, const std::string& values) {
  StringMap map;
  while (!text.empty()) {
    std::string value = GetWord(text, pairs);
    const std::string key = GetWord(value, values);
    map[key] = value;
  }
  return map;
}

std::string JoinParams(const StringMap& map, const std::string& pairs, const std::string& values) {
  std::string text;
  for (const auto& [key, value] : map) {
    if (key != map.begin()->first) text += pairs;
    text += key + values + value;
  }
  return text;
}

std::string Unquote(const std::string& text, const std::string& open, const std::string& close) {
  const std::string& end = close.empty() ? open : close;
  const std::string bare = Trim(text);
  if (bare.size() < open.size() + end.size() || !StartsWith(bare, open) || !EndsWith(bare, end)) return bare;
  return bare.substr(open.size(), bare.size() - open.size() - end.size());
}

std::uint32_t ToUInt32(const std::string& text, std::string& rest, int base) {
  char* end = nullptr;
  const auto value = std::strtoul(text.c_str(), &end, base);
  rest = text.substr(end - text.c_str());
  return static_cast<std::uint32_t>(value);
}

std::uint32_t ToUInt32(const std::string& text, int base) {
  std::string rest;
  return ToUInt32(text, rest, base);
}

std::string ToStr(const axo_db::StringField& field) {
  return field.AsString();
}

std::string FillPlaces(const std::string& form, const StringVector& values) {
  std::string text;
  auto value = values.begin();
  for (const char c : form) {
    if (c == '?' && value != values.end())
      text += *value++;
    else
      text += c;
  }
  return text;
}

}  // namespace str
