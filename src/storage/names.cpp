/*
 * Takes the names of backup files apart and builds storage paths from the parts. GetPath cuts its
 * input down to the file name and puts the results of GetUserName and GetDate before it, while
 * GetPieces counts up to the number in the last piece's name. Malformed names fail an assertion
 * where a slice number is stripped.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <storage/names.h>
#include <storage/token.h>

namespace backup2 {
namespace {

/// Names come from storages and side files too. A part of one becomes a folder, and must not lead out of its parent.
std::string Folder(const std::string& part) {
  return part == "." || part == ".." ? std::string() : part;
}

// The length must not exceed the name's: the subtraction would wrap, and nothing would be cut.
std::string CutLast(const std::string& name, size_t length) {
  return name.substr(0, name.size() - length);
}

}  // namespace

std::string StripSliceNumber(const std::string& name) {
  // The ending alone: a user may be called "x.tgz".
  for (const std::string ending : {".tgz", ".tgz.aes"})
    if (str::EndsWith(name, ending)) return CutLast(name, ending.size());
  if (str::EndsWith(name, ".dar")) return DarStripSliceNumber(name);
  const size_t at = name.rfind(".tgz.");
  axo_err::Assert(at != std::string::npos && at >= 6, "Bad backup filename");
  return name.substr(0, at);
}

std::string DarStripSliceNumber(const std::string& name) {
  axo_err::Assert(name.size() >= 6, "Bad backup filename");
  // The search starts just before ".dar": in "abc.12.dar" it begins at index 5, finds the dot at 3
  // and leaves "abc".
  const size_t at = name.rfind('.', name.size() - 5);
  axo_err::Assert(at != std::string::npos, "Bad backup filename");
  return name.substr(0, at);
}

std::string GetDate(const std::string& name) {
  if (str::StartsWith(name, "custom")) return "custom";
  if (name.empty()) return {};
  // Another character may stand before the date: "F2024-05-01.bob.tgz" gives "2024-05-01".
  const bool digit = name[0] >= '0' && name[0] <= '9';
  return Folder(name.substr(digit ? 0 : 1, 10));
}

std::string GetUserName(std::string name) {
  str::GetWord(name, '.');
  // Endings go one by one until "tgz" or "info" has gone, so a user "x.tgz" stays whole. Without
  // either the name is used up and the result is empty.
  while (!name.empty()) {
    const std::string ending = str::RGetWord(name, '.');
    if (ending == "tgz" || ending == "info") break;
  }
  return Folder(str::CGetWord(name, '#'));
}

bool IsEncrypted(const std::string& name) {
  if (str::EndsWith(name, ".info")) return false;
  std::string rest = name;
  std::string ending = str::RGetWord(rest, '.');
  if (ending.find("part") != std::string::npos) ending = str::RGetWord(rest, '.');
  return ending == "aes";
}

std::string GetName(const BackupToken& token, const std::string& path) {
  std::string name = axo_file::Name(path);
  const size_t at = name.rfind(".tgz");
  if (at == std::string::npos || str::EndsWith(name, ".info")) return name;
  // For a token with encryption "bob.tgz.part2" becomes "bob.tgz.aes.part2"; the number of the
  // piece stays last.
  const bool encrypted = name.compare(at + 4, 4, ".aes") == 0;
  if (token.IsEncrypted() && !encrypted) name.insert(at + 4, ".aes");
  if (!token.IsEncrypted() && encrypted) name.erase(at + 4, 4);
  return name;
}

std::string GetPath(const std::string& name) {
  const std::string file = axo_file::Name(axo_file::GoodPath(name));
  // GetDate knows only the lower-case "custom", so names with a "C" are told apart here.
  return axo_file::ConcatPath(GetUserName(file), str::StartsWith(file, "C") ? "custom" : GetDate(file), file);
}

std::string GetExtByInfo(const StringMap& info) {
  const auto last = info.find("last-slice");
  const bool encrypted = info.contains("key_hash") || (last != info.end() && IsEncrypted(last->second));
  return encrypted ? ".tgz.aes" : ".tgz";
}

StringVector GetPieces(const std::string& last) {
  const std::string mark = ".part";
  const size_t at = last.rfind(mark), number = at + mark.size();
  // Without the mark, or with more than digits after it, the archive is a single piece.
  // "a.tgz.part3" goes on and gives part1 to part3.
  if (at == std::string::npos || last.find_first_not_of("0123456789", number) != std::string::npos) return {last};
  const long count = str::Int(last.substr(number));
  axo_err::Assert(count > 0 && count <= 1'000'000, "Bad backup filename");  // side files come from storages too
  StringVector pieces;
  for (long i = 1; i <= count; ++i) pieces.push_back(last.substr(0, number) + str::Str(i));
  return pieces;
}

std::string ConcatPath(const std::string& a, const std::string& b) {
  return str::Append(a, b, "//");
}

std::string TruncateName(const std::string& name) {
  // Without an "@" find gives npos, the largest size_t, and 32 wins.
  return name.substr(0, std::min<size_t>(name.find('@'), 32));
}

}  // namespace backup2
