#pragma once
#include <string>

/// Versions of programs, and checks that only the panel's modules need.
namespace test {

struct Version {
  int major = 0;
  int minor = 0;
  int third = 0;
};

/// The first three parts between dots; one that isn't a number counts as 0. "10.3.22-MariaDB" is 10, 3, 0.
void SplitVersion(const std::string& text, Version& version);
/// 1 when the first is greater, -1 when it is smaller, else 0.
int VersionsCompare(const std::string& a, const std::string& b);
/// 0 unless the text is all digits.
int GetIntValue(std::string& text);

/// Whether people read the domain name otherwise than it is written. Throws str::Fail for one that can't be converted.
bool IsPuny(const std::string& domain);
bool IsRegEx(const std::string& pattern);

}  // namespace test
