#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <string>

/// The few places where characters count, not bytes. Text is UTF-8 everywhere else.

namespace str::utf8 {

/// A place in UTF-8 text that ends with a zero byte, as every std::string does. It knows neither end of the text:
/// compare it with the end before reading. Characters above U+FFFF are refused with str::Fail "utf8".
class iterator {
 public:
  explicit iterator(const char* place) : place_(place) {}

  iterator& operator++();
  iterator& operator--();
  /// The bytes of the character.
  std::string operator*() const;
  /// Its code point.
  unsigned code() const;

  const char* place() const { return place_; }
  auto operator<=>(const iterator&) const = default;

 private:
  const char* place_;
};

/// The character with that code point.
std::string Char(unsigned code);

/// Number of characters.
size_t len(const std::string& text);

/// Throws std::out_of_range "utf8" when there is no such character.
std::string at(const std::string& text, size_t index);

/// The text for comparing without regard to case, in any alphabet.
std::string toCasefold(const std::string& text);

}  // namespace str::utf8

/// Internationalised domain names. Names that cannot be converted throw an error of type "str", object "punyencode" or
/// "punydecode". "*" stays as it is.
namespace str::puny {

/// "пример" to "xn--e1afmkfd".
std::string Encode(const std::string& name);
std::string Decode(const std::string& name);

/// The same for names that may well be bad: nothing in place of an error.
std::optional<std::string> TryEncode(const std::string& name);
std::optional<std::string> TryDecode(const std::string& name);

}  // namespace str::puny

namespace str {

/// Converts text from one character set to another, whole or in pieces. Copies share one converter, for one thread at a
/// time. Errors have type "conv": "iconv_open" for an unknown set, "badseq" with the bytes that mean nothing in it.
class Conv {
 public:
  Conv(const std::string& from, const std::string& to);

  /// Converts a whole text.
  std::string Convert(const char* text, size_t size);
  std::string Convert(const char* text);
  std::string Convert(const std::string& text);

  /// Converts a piece of a longer text; a character cut off at its end waits for the next piece.
  std::string ConvertChunk(const char* text, size_t size);
  std::string ConvertChunk(const char* text);
  std::string ConvertChunk(const std::string& text);
  /// Ends a text given in pieces: "badseq" when half a character is left over.
  void ConvertFinish();

  /// Forgets what waits from an unfinished text.
  void Clear();

 private:
  struct Data;
  std::shared_ptr<Data> data_;
};

/// Text in UTF-16, for files and peers that want it.
class u16string {
 public:
  using Units = std::basic_string<unsigned short>;

  u16string() = default;
  /// From UTF-8. A null pointer throws std::logic_error.
  u16string(const char* text);
  u16string(const char* text, size_t size);
  u16string(const std::string& text);
  /// From code units, up to the first zero when no count is given.
  u16string(const unsigned short* units) : units_(units) {}
  u16string(const unsigned short* units, size_t count) : units_(units, count) {}
  u16string(const Units& units) : units_(units) {}

  /// Back to UTF-8.
  operator std::string() const;
  operator Units() const { return units_; }

 private:
  Units units_;
};

}  // namespace str
