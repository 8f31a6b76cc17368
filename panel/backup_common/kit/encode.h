#pragma once
#include <string>
#include <utility>

/// File names from backups may hold any byte. These forms carry them through lists, pages and reports.
namespace backup2 {

/// For listings of one line each: backslash, tab and the characters that end lines are escaped. A bad escape throws
/// std::runtime_error.
std::string EncodeFileName(std::string name);
std::string DecodeFileName(std::string text);

/// For rows of a page: the key that stands for the name, empty when the name does so itself, and the name to show.
std::pair<std::string, std::string> EncodeBadFileName(const std::string& name);
/// The name behind a key; any other text is a name.
std::string DecodeBadFileName(const std::string& key);
/// The same for each step of a way through folders.
std::string DecodeBadPath(const std::string& keys);

/// For reports: what may not be readable everywhere becomes "?".
std::string ReplaceBadChars(const std::string& text);

/// For elements of a tree on a page. A text that is no such id comes back as it is.
std::string TreeEncode(const std::string& path);
std::string TreeDecode(const std::string& id);

}  // namespace backup2
