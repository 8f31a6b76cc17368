// Until the library of the backups has them.
#include <backup_common/kit/encode.h>
#include <stdexcept>
namespace backup2 {
// The two strings pair up by position: a tab, at index 1 of f, becomes a backslash and the t at
// index 1 of t. The backslash itself is escaped too, else decoding would be ambiguous.
std::string EncodeFileName(std::string name) {
  if (name.find_first_of("\\\t\n\f\v\r") == std::string::npos) return name;
  std::string r;
  for (char c : name) {
    const std::string f = "\\\t\n\f\v\r", t = "\\tnfvr";
    auto at = f.find(c);
    if (at == f.npos)
      r += c;
    else {
      r += '\\';
      r += t[at];
    }
  }
  return r;
}
std::string DecodeFileName(std::string text) {
  if (text.find('\\') == std::string::npos) return text;
  std::string r;
  const std::string f = "\\\t\n\f\v\r", t = "\\tnfvr";
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\') {
      r += text[i];
      continue;
    }
    // Steps onto the letter after the backslash; a backslash at the end, or an unknown letter,
    // throws.
    size_t at = ++i < text.size() ? t.find(text[i]) : t.npos;
    if (at == t.npos) throw std::runtime_error("Bad encoded filename '" + text + "'");
    r += f[at];
  }
  return r;
}
}  // namespace backup2
