/*
 * Tests text byte by byte and tidies some of it. The character tests go through All, which is true
 * for an empty value, so a check that refuses emptiness asks for it separately. Path and
 * FileNameList split their value, give each piece to FileName and assign the rebuilt text at the
 * end.
 */
#include <libaxo/axodate.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <set>
#include <vector>

namespace test {
namespace {

template <class Check>
bool All(const std::string& value, Check check) {
  return std::all_of(value.begin(), value.end(), check);
}

bool IsDigit(unsigned char c) {
  return c >= '0' && c <= '9';
}

}  // namespace

bool NotEmpty(std::string& value) {
  return !value.empty();
}

bool Numeric(std::string& value) {
  return All(value, IsDigit);
}

bool AsciiPrintable(std::string& value) {
  return All(value, [](char c) { return c >= ' ' && c <= '~'; });
}

bool FileName(std::string& value) {
  static const std::string forbidden = ";<>|&\\/'`";
  // The parameter is unsigned so that the bytes of UTF-8 letters count as 128 and more; as signed
  // characters they would be negative and fail.
  return value.size() <= 256 &&
         All(value, [](unsigned char c) { return c >= ' ' && forbidden.find(char(c)) == std::string::npos; });
}

bool Path(std::string& value) {
  if (value.empty()) return false;
  std::string path, name;
  for (const char c : value) {
    if (c != '/') {
      name += c;
      continue;
    }
    if (!FileName(name)) return false;
    // An empty name counts only at the very start, where it stands for the root: "/a//b/" grows as
    // "/", "/a/", "/a/b/".
    if (!name.empty() || path.empty()) path += name + "/";
    name.clear();
  }
  if (!FileName(name)) return false;
  value = path + name;
  return true;
}

bool FileNameList(std::string& value) {
  std::set<std::string> names;
  for (std::string rest = value; !rest.empty();) {
    std::string name = str::GetWord(rest);
    if (!FileName(name)) return false;
    names.insert(name);
  }
  value = str::Join(names, " ");
  return true;
}

bool UnixUserName(std::string& value) {
  if (value.empty() || value.size() > 32 || value == "_") return false;
  if (value.front() == '-' || value.front() == '.' || value.back() == '.') return false;
  if (!All(value, [](char c) { return isAlphaDigit(c) || c == '-' || c == '_' || c == '.'; })) return false;
  // A name of digits alone could be taken for a numeric ID by system tools.
  if (Numeric(value)) return false;
  str::inpl::Lower(value);
  return true;
}

bool Date(std::string& value) {
  try {
    // The assignment comes after everything that can reject the text, so a bad date leaves value
    // alone.
    value = axo_date::Date(value).AsDate();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

bool MultiLine(std::string& value) {
  std::erase(value, '\r');
  return true;
}

bool DotNumberSequence(std::string& value) {
  auto pieces = str::Split<std::vector<std::string>>(value, ".");
  return std::all_of(pieces.begin(), pieces.end(), [](std::string& piece) { return Numeric(piece); });
}

bool isAlphaDigit(unsigned char c) {
  return IsDigit(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

}  // namespace test
