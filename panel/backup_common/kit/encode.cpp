#include <backup_common/kit/encode.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <stdexcept>
#include <string_view>

namespace backup2 {
namespace {

const std::string Separator = "||";

// What is escaped, and the letters behind the backslash.
constexpr std::string_view Escaped = "\\\t\n\f\v\r", Letters = "\\tnfvr";

bool IsControl(unsigned char c) {
  return c < ' ';
}

/// How many bytes a UTF-8 character has that begins with this one; 1 for those of one and two, which stay.
size_t LongCharacter(unsigned char lead) {
  if ((lead & 0xF0) == 0xE0) return 3;
  if ((lead & 0xF8) == 0xF0) return 4;
  if ((lead & 0xFC) == 0xF8) return 5;
  if ((lead & 0xFE) == 0xFC) return 6;
  return 1;
}

/// Whether a page can show the bytes: names in old encodings can't be read as UTF-8.
bool IsText(std::string name) {
  std::size_t kept = 0;
  int sequence = 0, expected = 0;
  const std::size_t length = name.size();
  axo_xml::RemoveBadChars(name.data(), length, kept, sequence, expected);
  return kept == length && expected == 0;
}

}  // namespace

std::string EncodeFileName(std::string name) {
  std::string text;
  for (const char c : name) {
    const size_t which = Escaped.find(c);
    if (which != Escaped.npos) text += '\\';
    text += which == Escaped.npos ? c : Letters[which];
  }
  return text;
}

std::string DecodeFileName(std::string text) {
  std::string name;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\') {
      name += text[i];
      continue;
    }
    const size_t which = ++i < text.size() ? Letters.find(text[i]) : Letters.npos;
    if (which == Letters.npos) throw std::runtime_error("Bad encoded filename '" + text + "'");
    name += Escaped[which];
  }
  return name;
}

std::pair<std::string, std::string> EncodeBadFileName(const std::string& name) {
  const bool text = IsText(name);
  std::string key, shown;
  for (const unsigned char c : name) {
    str::inpl::Append(key, std::to_string(c), Separator);
    shown += IsControl(c) || (!text && c >= 0x80) ? '?' : static_cast<char>(c);
  }
  // A name that looks like a key needs one too, and one of a single number must look like a key.
  if (shown == name && name.find(Separator) == std::string::npos) return {"", shown};
  return {name.size() == 1 ? key + Separator : key, shown};
}

std::string DecodeBadFileName(const std::string& key) {
  if (key.find(Separator) == std::string::npos) return key;
  std::string name;
  for (std::string rest = key; !rest.empty();) name += static_cast<char>(str::Int(str::GetWord(rest, Separator)));
  return name;
}

std::string DecodeBadPath(const std::string& keys) {
  std::string path;
  for (std::string rest = keys; !rest.empty();)
    str::inpl::Append(path, DecodeBadFileName(str::GetWord(rest, '/')), "/");
  return path;
}

std::string ReplaceBadChars(const std::string& text) {
  std::string shown;
  for (size_t i = 0; i < text.size();) {
    const char c = text[i];
    const size_t length = LongCharacter(c);
    const bool bad = length > 1 || (IsControl(c) && c != '\t' && c != '\n' && c != '\r');
    shown += bad ? '?' : c;
    i += length;
  }
  return shown;
}

std::string TreeEncode(const std::string& path) {
  return path.empty() ? "" : "t_" + str::hex::Encode(path);
}

std::string TreeDecode(const std::string& id) {
  if (!str::StartsWith(id, "t_") || id.find_first_not_of("0123456789abcdefABCDEF", 2) != std::string::npos) return id;
  return str::hex::Decode(id.substr(2));
}

}  // namespace backup2
