#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>

#include <array>
#include <cstring>

namespace {

constexpr char kBase64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr signed char kForeign = -1;
constexpr signed char kPadding = 64;

constexpr std::array<signed char, 256> Base64Values() {
  std::array<signed char, 256> values{};
  values.fill(kForeign);
  for (int i = 0; i < 64; ++i) values[static_cast<unsigned char>(kBase64[i])] = static_cast<signed char>(i);
  values['='] = kPadding;
  return values;
}

/// Digits of URL escapes are not checked: whatever stands there counts as this.
int LooseHexValue(char c) {
  if (c < 'A') return c - '0';
  return c < 'a' ? c - 'A' + 10 : c - 'a' + 10;
}

}  // namespace

namespace str::base64 {

std::string Encode(const std::string& data) {
  std::string text((data.size() + 2) / 3 * 4, '=');
  char* out = text.data();
  for (size_t i = 0; i < data.size(); i += 3, out += 4) {
    unsigned char bytes[3] = {};
    const size_t count = std::min<size_t>(3, data.size() - i);
    std::memcpy(bytes, data.data() + i, count);
    out[0] = kBase64[bytes[0] >> 2];
    out[1] = kBase64[(bytes[0] & 3) << 4 | bytes[1] >> 4];
    if (count > 1) out[2] = kBase64[(bytes[1] & 15) << 2 | bytes[2] >> 6];
    if (count > 2) out[3] = kBase64[bytes[2] & 63];
  }
  return text;
}

std::string Decode(const std::string& text) {
  static constexpr auto values = Base64Values();
  std::string data;
  data.reserve(text.size() / 4 * 3);
  unsigned group = 0;
  int length = 0, padding = 0;
  for (const unsigned char c : text) {
    const int value = values[c];
    if (value == kForeign) continue;
    if (value == kPadding) ++padding;
    group = group << 6 | (value & 63);
    if (++length < 4) continue;
    if (padding > 2) break;
    const char bytes[3] = {char(group >> 16), char(group >> 8), char(group)};
    data.append(bytes, 3 - padding);
    if (padding) break;
    group = length = 0;
  }
  return data;
}

}  // namespace str::base64

namespace str::url {

std::string Encode(const std::string& text) {
  static constexpr char digits[] = "0123456789ABCDEF";
  std::string result;
  result.reserve(text.size() * 3);
  for (const unsigned char c : text) {
    if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z')) {
      result += char(c);
    } else {
      result += {'%', digits[c >> 4], digits[c & 15]};
    }
  }
  return result;
}

std::string Decode(const std::string& text) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '+') {
      result += ' ';
    } else if (text[i] != '%') {
      result += text[i];
    } else {
      const bool character = i + 1 < text.size() && text[i + 1] == 'u';
      const size_t begin = i + (character ? 2 : 1), end = begin + (character ? 4 : 2);
      if (end > text.size()) break;
      int code = 0;
      for (size_t k = begin; k < end; ++k) code = code * 16 + LooseHexValue(text[k]);
      if (character) {
        result += utf8::Char(code & 0xFFFF);
      } else {
        result += char(code);
      }
      i = end - 1;
    }
  }
  return result;
}

}  // namespace str::url

namespace str::hex {

std::string Encode(const std::string& data) {
  static constexpr char digits[] = "0123456789abcdef";
  std::string text;
  text.reserve(data.size() * 2);
  for (const unsigned char c : data) text += {digits[c >> 4], digits[c & 15]};
  return text;
}

std::string Decode(const std::string& text) {
  if (text.size() % 2) throw Fail("hex_len", Str(long(text.size())));
  const auto value = [](char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    throw Fail("hex", std::string(1, c));
  };
  const std::string lower = Lower(text);
  std::string data;
  data.reserve(text.size() / 2);
  for (size_t i = 0; i < lower.size(); i += 2) {
    const int high = value(lower[i]);
    data += char(high << 4 | value(lower[i + 1]));
  }
  return data;
}

}  // namespace str::hex

namespace str::badchars {

std::string Escape(const std::string& text, const char* chars, char escape) {
  std::string result;
  result.reserve(text.size());
  for (const char c : text) {
    if (c && std::strchr(chars, c)) result += escape;
    result += c;
  }
  return result;
}

std::string Unescape(const std::string& text, char escape) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == escape && i + 1 < text.size()) ++i;
    result += text[i];
  }
  return result;
}

}  // namespace str::badchars
