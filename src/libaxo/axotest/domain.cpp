/*
 * Turns names as people type them into the form in which they are kept, or refuses them. Labels
 * cuts a name at its dots, and ReadLabel takes each piece to ASCII and back to text, so that both
 * forms can be tested. Domain and SubDomain put their result together from these pieces; the
 * checks for mail addresses, URLs and record names split off their own parts first and then rely
 * on these two.
 */
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <optional>
#include <string_view>
#include <vector>

namespace test {
namespace {

constexpr char kDigits[] = "0123456789";

// An empty text passes, so a caller that needs at least one character must ask for it, as IsNumber
// does.
bool OnlyOf(const std::string& text, const char* characters) {
  return text.find_first_not_of(characters) == std::string::npos;
}

bool IsLetter(unsigned char c) {
  return isAlphaDigit(c) && c >= 'A';
}

/// A decimal number up to `most`.
bool IsNumber(const std::string& text, long most) {
  return !text.empty() && OnlyOf(text, kDigits) && str::Int(text) <= most;
}

struct Label {
  std::string ascii;
  std::string readable;
};

/// What holds for a label of any name, but for its characters.
std::optional<Label> ReadLabel(const std::string& text) {
  const auto ascii = str::puny::TryEncode(text);
  if (!ascii || ascii->empty() || ascii->size() > 63) return {};
  const auto readable = str::puny::TryDecode(*ascii);
  // The hyphens are looked for in the decoded text: behind the prefix "xn--" one at the start
  // would not show.
  if (!readable || str::StartsWith(*readable, "-") || str::EndsWith(*readable, "-")) return {};
  return Label{*ascii, *readable};
}

bool HasHostCharacters(const std::string& ascii) {
  return std::all_of(ascii.begin(), ascii.end(), [](char c) { return isAlphaDigit(c) || c == '-' || c == '_'; });
}

/// The labels of a name, empty ones too.
std::vector<std::string> Labels(const std::string& name) {
  std::vector<std::string> labels;
  // The last round finds no dot, and substr then takes the rest. At least one label comes out, if
  // only an empty one, so callers may use the first and the last unasked.
  for (size_t begin = 0, end = 0; end != std::string::npos; begin = end + 1) {
    end = name.find('.', begin);
    labels.push_back(name.substr(begin, end - begin));
  }
  return labels;
}

/// `zone` without its ".in-addr.arpa": octets, or a part of a network: "128/25.2.0.192" holds its addresses from 128
/// on.
bool IsReverse4(const std::string& zone) {
  std::vector<std::string> octets = Labels(zone);
  const size_t slash = octets[0].rfind('/');
  if (slash != std::string::npos) {
    const std::string start = octets[0].substr(0, slash), prefix = octets[0].substr(slash + 1);
    if (!IsNumber(start, 255) || !IsNumber(prefix, 32)) return false;
    octets.erase(octets.begin());
    const long bits = str::Int(prefix);
    if (long(octets.size()) != bits / 8 || str::Int(start) % (256 >> bits % 8) != 0) return false;
  }
  return octets.size() <= 4 &&
         std::all_of(octets.begin(), octets.end(), [](const auto& octet) { return IsNumber(octet, 255); });
}

/// `zone` without its ".ip6.arpa".
bool IsReverse6(const std::string& zone) {
  const std::vector<std::string> nibbles = Labels(zone);
  return nibbles.size() <= 32 && std::all_of(nibbles.begin(), nibbles.end(), [](const auto& nibble) {
           return nibble.size() == 1 && OnlyOf(nibble, "0123456789abcdef");
         });
}

/// Names below "рф" are Russian: small letters, digits and "-", two or more.
bool IsRussian(const std::string& label) {
  size_t count = 0;
  for (size_t i = 0; i < label.size(); ++i, ++count) {
    if (label[i] == '-' || OnlyOf({label[i]}, kDigits)) continue;
    // A Cyrillic letter takes two bytes in UTF-8: the step here and the loop's own pass over both,
    // while count grows by one. "ё" is asked for by itself because its code lies outside the run
    // from "а" to "я".
    const std::string letter = label.substr(i++, 2);
    if (letter != "ё" && (letter < "а" || letter > "я")) return false;
  }
  return count >= 2;
}

}  // namespace

bool isDomainLabel(const std::string& label) {
  return !label.empty() && isAlphaDigit(label.front()) && isAlphaDigit(label.back()) &&
         std::all_of(label.begin(), label.end(), [](char c) { return isAlphaDigit(c) || c == '-'; });
}

bool isTopLabel(const std::string& label) {
  return isDomainLabel(label) && IsLetter(label.front());
}

bool Domain(std::string& value) {
  std::string name = str::Replace(str::Lower(value), "。", ".");  // a dot, as Chinese and Japanese keyboards have it
  name.erase(0, name.find_first_not_of('.'));
  name.erase(name.find_last_not_of('.') + 1);
  if (name.empty() || name.size() > 254) return false;

  static const std::string reverse4 = ".in-addr.arpa", reverse6 = ".ip6.arpa";
  const bool is_reverse4 = name.size() > reverse4.size() + 1 && str::EndsWith(name, reverse4);
  // Reverse zones are settled before the loop over labels, whose character test would refuse the
  // slash in "128/25".
  if (is_reverse4 || (name.size() > reverse6.size() && str::EndsWith(name, reverse6))) {
    const bool good = is_reverse4 ? IsReverse4(name.substr(0, name.size() - reverse4.size()))
                                  : IsReverse6(name.substr(0, name.size() - reverse6.size()));
    if (good) value = name;
    return good;
  }

  std::string readable, second, top;
  for (const std::string& text : Labels(name)) {
    const auto label = ReadLabel(text);
    if (!label || !HasHostCharacters(label->ascii)) return false;
    second = top;
    top = str::Lower(label->readable);
    str::inpl::Append(readable, top, ".");
  }
  // ReadLabel refuses empty labels, so an empty second means that the name had only one.
  // HasHostCharacters lets "_" through for SubDomain; here it is ruled out.
  if (second.empty() || readable.find('_') != std::string::npos) return false;
  const auto ascii = str::puny::TryEncode(readable);
  if (!ascii) return false;
  value = *ascii;
  return top != "рф" || IsRussian(second);
}

bool SubDomain(std::string& value) {
  std::string name = value;
  name.erase(name.find_last_not_of('.') + 1);
  const bool absolute = name.size() < value.size();
  if (name.empty()) return false;
  if (name == "@") {
    value = name;
    return true;
  }

  std::string result;
  for (const std::string& text : Labels(name)) {
    const auto label = ReadLabel(text);
    if (!label) return false;
    const size_t slash = label->readable.find('/');
    if (slash != std::string::npos) {
      const std::string start = label->readable.substr(0, slash), prefix = label->readable.substr(slash + 1);
      if (!OnlyOf(start + prefix, kDigits) || str::Int(prefix) > 32) return false;
      // From 24 on the network lies within the last octet: for "128/26" the start must be a
      // multiple of 1 << 6 = 64, so 128 is good and 32 is not.
      if (str::Int(prefix) >= 24 && str::Int(start) % (1L << (32 - str::Int(prefix))) != 0) return false;
    } else if (!HasHostCharacters(label->ascii)) {
      return false;
    }
    str::inpl::Append(result, str::Lower(label->ascii), ".");
  }
  value = result + (absolute ? "." : "");
  return true;
}

bool SrvRecordTarget(std::string& value) {
  return value == "." || SubDomain(value);
}

bool DomainRecordName(std::string& value) {
  std::string tail = value;
  // GetWord takes the part before the slash out of tail: "1.0/25.2.0.192.in-addr.arpa" becomes
  // "1.0" and "25.2.0.192.in-addr.arpa". Without a slash tail ends up empty.
  const std::string head = str::GetWord(tail, '/');
  if (tail.empty()) return WithAster<&SubDomain>(value);
  // No blanks between the numbers: a line feed would begin a record of its own in the zone file.
  if (!OnlyOf(head, "0123456789.") || !SubDomain(tail) || tail.find(".arpa") == std::string::npos) return false;
  value = head + "/" + tail;
  return true;
}

bool HostName(std::string& value) {
  if (value.size() < 2 || value.size() > 24) return false;
  const std::vector<std::string> labels = Labels(value);
  return std::all_of(labels.begin(), labels.end(), isDomainLabel) && isTopLabel(labels.back());
}

bool Email(std::string& value) {
  std::string domain = value;
  // The user is lowered like the domain, so that one address is not kept in two spellings.
  const std::string user = str::Lower(str::GetWord(domain, '@'));
  if (user.empty() || user == "_" || user.front() == '.' || user.back() == '.') return false;
  if (user.find("..") != std::string::npos) return false;
  if (!std::all_of(user.begin(), user.end(), [](char c) {
        return isAlphaDigit(c) || std::string_view("+-=_`.").find(c) != std::string_view::npos;
      })) {
    return false;
  }
  if (!Domain(domain)) return false;
  value = user + "@" + domain;
  return true;
}

bool Url(std::string& value) {
  if (value.find("://") == std::string::npos) return false;
  std::string path = value;
  const std::string scheme = str::Lower(str::GetWord(path, "://"));
  if (scheme.empty() || !std::all_of(scheme.begin(), scheme.end(), isAlphaDigit)) return false;

  // The first slash ends the host part, and the last "@" in that part ends the user, so a password
  // may itself contain "@".
  std::string user = str::GetWord(path, '/');
  std::string host = str::RGetWord(user, '@');
  if (!AsciiPrintable(user) || !AsciiPrintable(path)) return false;

  std::string port;
  const size_t colon = host.rfind(':');
  // In "[::1]" the last colon is followed by "1]", which is not all digits, so the address stays
  // whole. A colon with nothing behind it gives an empty port and is dropped.
  if (colon != std::string::npos && OnlyOf(host.substr(colon + 1), kDigits)) {
    port = host.substr(colon + 1);
    host.erase(colon);
  }

  // Domain wants two labels or more; HostName is asked last and lets in a single one such as
  // "localhost".
  if (host.size() >= 2 && host.front() == '[' && host.back() == ']') {
    std::string address = host.substr(1, host.size() - 2);
    if (!Ip6(address)) return false;
    host = "[" + address + "]";
  } else if (!Ip4(host) && !Domain(host) && !HostName(host)) {
    return false;
  }
  const auto readable = str::puny::TryDecode(host);
  if (!readable) return false;

  value = scheme + "://" + (user.empty() ? "" : user + "@") + *readable + (port.empty() ? "" : ":" + port) +
          (path.empty() ? "" : "/" + path);
  return true;
}

bool TsigKey(std::string& value) {
  str::inpl::Trim(value);
  if (!str::StartsWith(value, "key ")) return false;
  const std::string name = value.substr(4);
  // A second blank after "key" would begin the name and is refused, being no letter.
  return !name.empty() && IsLetter(name.front()) && isAlphaDigit(name.back()) &&
         std::all_of(name.begin(), name.end(),
                     [](char c) { return isAlphaDigit(c) || c == '-' || c == '.' || c == '_'; });
}

}  // namespace test
