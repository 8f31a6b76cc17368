#pragma once
#include <string>

/// Bytes as text of a narrower alphabet, and back.

namespace str::base64 {

/// One line of RFC 4648 text with padding.
std::string Encode(const std::string& data);

/// Never fails: characters outside the alphabet are skipped, text after the padding and an unfinished group are
/// ignored.
std::string Decode(const std::string& text);

}  // namespace str::base64

namespace str::url {

/// Escapes every byte that is not an ASCII letter or digit.
std::string Encode(const std::string& text);

/// Never fails. Also reads "+" as a space and "%u20AC" as a character; an escape cut off by the end is dropped.
std::string Decode(const std::string& text);

}  // namespace str::url

namespace str::hex {

/// Two lower-case digits for each byte.
std::string Encode(const std::string& data);

/// Throws str::Fail "hex_len" for an odd length and "hex" for a character that is no digit.
std::string Decode(const std::string& text);

}  // namespace str::hex

namespace str::badchars {

/// Puts `escape` before every character of the set `chars`.
std::string Escape(const std::string& text, const char* chars, char escape);

/// Takes every `escape` away and keeps what follows it. A last one with nothing behind it stays.
std::string Unescape(const std::string& text, char escape);

}  // namespace str::badchars
