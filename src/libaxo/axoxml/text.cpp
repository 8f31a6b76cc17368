#include <libaxo/axoxml.h>

#include <algorithm>

namespace axo_xml {

std::string EscapePropValue(const std::string& text) {
  // A query can't hold a control character, and no document does: in its place stands one that matches nothing.
  std::string value;
  for (const char c : text) {
    const bool control = static_cast<unsigned char>(c) < ' ' && c != '\t' && c != '\n' && c != '\r';
    value += control ? std::string_view("\uFFFD") : std::string_view(&c, 1);
  }
  if (value.find('\'') == std::string::npos) return "'" + value + "'";
  if (value.find('"') == std::string::npos) return '"' + value + '"';

  // XPath has no escapes: pieces that each lack one of the quotes are joined.
  const auto other = [](char quote) { return quote == '\'' ? '"' : '\''; };
  std::size_t cut = std::max(value.find('\''), value.find('"'));
  std::string result = "concat(" + (value[cut] + value.substr(0, cut) + value[cut]);
  while (cut != std::string::npos) {
    const char quote = other(value[cut]);
    const auto next = value.find(quote, cut);
    result += ',' + (quote + value.substr(cut, next - cut) + quote);
    cut = next;
  }
  return result + ')';
}

namespace {

// Whether a byte can follow those of an unfinished character: none that a shorter form has, and none that XML refuses.
bool Continues(const char* begun, int count, unsigned char byte) {
  const auto lead = static_cast<unsigned char>(begun[0]);
  if (count == 1) {
    return !(lead == 0xE0 && byte < 0xA0) && !(lead == 0xED && byte > 0x9F) && !(lead == 0xF0 && byte < 0x90) &&
           !(lead == 0xF4 && byte > 0x8F);
  }
  return !(count == 2 && lead == 0xEF && static_cast<unsigned char>(begun[1]) == 0xBF && byte >= 0xBE);
}

}  // namespace

void RemoveBadChars(char* buffer, std::size_t count, std::size_t& length, int& sequence, int& expected) {
  length = sequence - expected;
  const char* in = buffer + length;
  for (const char* end = in + count; in != end; ++in) {
    const auto byte = static_cast<unsigned char>(*in);
    if ((byte & 0xC0) == 0x80) {
      if (expected == 0) continue;
      if (!Continues(buffer + length - (sequence - expected), sequence - expected, byte)) {
        length -= sequence - expected;
        sequence = expected = 0;
        continue;
      }
      if (--expected == 0) sequence = 0;
      buffer[length++] = *in;
      continue;
    }
    if (expected > 0) length -= sequence - expected;  // cut short: its bytes go
    sequence = expected = 0;
    if (byte >= 0xF5 || byte == 0xC0 || byte == 0xC1 || (byte < 0x20 && byte != '\t' && byte != '\n' && byte != '\r'))
      continue;
    if (byte >= 0xC0) {
      sequence = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : 2;
      expected = sequence - 1;
    }
    buffer[length++] = *in;
  }
}

}  // namespace axo_xml
