#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>

#include <concepts>
#include <string>
#include <utility>

/// Texts as bytes. "Blank" is a space, tab, line feed or carriage return; letters are those of ASCII.
namespace str {

/// An error of type "str".
class Fail : public axo_err::Error {
 public:
  Fail(const std::string& object, const std::string& value);
};

/// Cuts the first word off a text, and the delimiter behind it. Without a delimiter in the text, all of it is the word.
/// The first form cuts at a run of blanks; a text that begins with blanks gives an empty word.
std::string GetWord(std::string& text);
std::string GetWord(std::string& text, char delim);
std::string GetWord(std::string& text, const std::string& delim);

/// The same from the end.
std::string RGetWord(std::string& text);
std::string RGetWord(std::string& text, char delim);
std::string RGetWord(std::string& text, const std::string& delim);

/// The same words of a text that stays as it is.
inline std::string CGetWord(std::string text) {
  return GetWord(text);
}
inline std::string CGetWord(std::string text, char delim) {
  return GetWord(text, delim);
}
inline std::string CGetWord(std::string text, const std::string& delim) {
  return GetWord(text, delim);
}
inline std::string CRGetWord(std::string text) {
  return RGetWord(text);
}
inline std::string CRGetWord(std::string text, char delim) {
  return RGetWord(text, delim);
}
inline std::string CRGetWord(std::string text, const std::string& delim) {
  return RGetWord(text, delim);
}

std::string Str(long value);
/// At most 31 characters.
std::string Str(double value, int precision);

/// The number at the start of a text, after blanks and a sign; 0 when there is none, the nearest possible one when it
/// is too large.
long Int(const std::string& text);
long long Int64(const std::string& text);
double Double(const std::string& text);

/// What printf would print. Throws Fail("format", format).
[[gnu::format(printf, 1, 2)]] std::string Format(const char* format, ...);

std::string Trim(const std::string& text);
std::string Upper(const std::string& text);
std::string Lower(const std::string& text);

/// From left to right; what was put in is not searched again.
std::string Replace(const std::string& text, const std::string& from, const std::string& to);
/// All keys in one pass; where several match, the first one in the map's order wins.
std::string Replace(const std::string& text, const StringMap& replacements);

/// Both texts, with the separator between them only when neither is empty.
std::string Append(const std::string& a, const std::string& b, const std::string& separator);

bool StartsWith(const std::string& text, const std::string& prefix);
bool EndsWith(const std::string& text, const std::string& suffix);

/// Negative, 0 or positive: "1.2.9" comes before "1.2.10", "1.01" equals "1.1", "1.0" comes before "1.0.1".
int CompareVersion(const std::string& a, const std::string& b);

/// The same on the given text itself, which is returned.
namespace inpl {

std::string& Trim(std::string& text);
std::string& Upper(std::string& text);
std::string& Lower(std::string& text);
std::string& Replace(std::string& text, const std::string& from, const std::string& to);
std::string& Replace(std::string& text, const StringMap& replacements);
std::string& Append(std::string& a, const std::string& b, const std::string& separator);

}  // namespace inpl

/// Elements with the separator between them, entries of a map as key=value. Empty elements leave no separator.
template <class Container>
std::string Join(const Container& container, const std::string& separator) {
  std::string result;
  for (const auto& item : container) {
    if constexpr (requires { typename Container::mapped_type; }) {
      inpl::Append(result, item.first + "=" + item.second, separator);
    } else {
      inpl::Append(result, item, separator);
    }
  }
  return result;
}

template <class T>
concept TextContainer = !std::convertible_to<T, std::string>;

/// Adds the pieces of a text to a container. Empty pieces are dropped, the others trimmed; into a map go "key=value"
/// pieces as they stand, a later one in place of an earlier one.
template <TextContainer Container>
void Split(std::string text, const std::string& delimiter, Container& out) {
  for (std::size_t at = 0; at < text.size();) {
    const auto end = delimiter.empty() ? std::string::npos : text.find(delimiter, at);
    std::string piece = text.substr(at, end == std::string::npos ? end : end - at);
    at = end == std::string::npos ? end : end + delimiter.size();
    if constexpr (requires { typename Container::mapped_type; }) {
      const std::string name = GetWord(piece, '=');
      if (!name.empty()) out[name] = piece;
    } else if (!piece.empty()) {
      out.insert(out.end(), Trim(piece));
    }
  }
}

template <TextContainer Container>
void Split(std::string text, Container& out, const std::string& delimiter) {
  Split(std::move(text), delimiter, out);
}

/// The same into a new container: str::Split<StringSet>(text, ",").
template <TextContainer Container>
Container Split(std::string text, const std::string& delimiter) {
  Container pieces;
  Split(std::move(text), delimiter, pieces);
  return pieces;
}

/// What stands between blanks.
StringVector Words(const std::string& text);
/// The same of a list, in which commas and semicolons can stand, too.
StringVector Listed(const std::string& text);

/// What check boxes, and most settings, hold.
inline std::string OnOff(bool flag) {
  return flag ? "on" : "off";
}

/// A set of allowed names: Enum("on", "off", nullptr).
class Enum {
 public:
  Enum() = default;
  /// The names up to a null pointer.
  template <std::convertible_to<const char*>... Names>
  explicit Enum(const char* first, Names... others) {
    for (const char* name : {first, static_cast<const char*>(others)...}) {
      if (!name) break;
      names_.insert(name);
    }
  }

  void Add(const std::string& name) { names_.insert(name); }
  bool Has(const std::string& name) const { return names_.contains(name); }
  StringSet::const_iterator begin() const { return names_.begin(); }
  StringSet::const_iterator end() const { return names_.end(); }

 private:
  StringSet names_;
};

}  // namespace str
