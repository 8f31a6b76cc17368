#include "mailpasswords.h"

#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>

#include <cctype>

namespace migrate {
namespace {

/// The bytes of a line of the dump: a blank, and the text with "\\" for a backslash and "\c3" for a byte that can't be
/// printed.
std::string Bytes(const std::string& line) {
  std::string bytes;
  for (size_t at = line.starts_with(' '); at < line.size(); ++at) {
    if (line[at] == '\\' && at + 2 < line.size() && isxdigit(line[at + 1]) && isxdigit(line[at + 2])) {
      bytes += static_cast<char>(std::stoi(line.substr(at + 1, 2), nullptr, 16));
      at += 2;
    } else {
      if (line[at] == '\\' && at + 1 < line.size()) ++at;
      bytes += line[at];
    }
  }
  return bytes;
}

}  // namespace

void CacheEmailPasswords(StringMap& passwords, const std::string& program) {
  if (program.empty()) return;
  std::string dump = axo_proc::Execute({program, "-p", "/etc/sasldb2"}, axo_proc::Execute::OutPipe).Str();
  const std::string begin = "HEADER=END\n";
  const size_t start = dump.find(begin);
  if (start == std::string::npos) return;
  dump.erase(0, start + begin.size());
  StringSet settled;  // addresses with a record that is a password by its name
  for (std::string records = str::GetWord(dump, "DATA=END\n"); !records.empty();) {
    std::string property = Bytes(str::GetWord(records, '\n'));
    const std::string password = Bytes(str::GetWord(records, '\n')), user = str::GetWord(property, '\0');
    std::string address = str::Trim(user + "@" + str::GetWord(property, '\0'));
    if (password.empty() || !test::Email(address)) continue;
    const bool named = str::CGetWord(property, '\0') == "userPassword";
    if (!named && settled.contains(address)) continue;
    if (named) settled.insert(address);
    passwords[address] = password;
  }
}

}  // namespace migrate
