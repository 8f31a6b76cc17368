/*
 * Reads and writes settings kept as plain lines of a keyword and a value, in one file for the
 * panel and one for each user. Each question reads the file anew through ReadLines, so there is no
 * copy in memory that a change could leave behind. Only the defaults live in memory, behind a
 * read-write lock, and GetParam and GetPath turn to them when the file has no answer. Changes go
 * through WriteLine, which writes the whole file again, or are appended as a line of their own.
 */
#include <tvoapi/stdconfig.h>

#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <tvoapi/action.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userconf.h>

#include <algorithm>
#include <vector>

namespace {

// A line of a settings file: its keyword, and the rest without quotes.
struct Line {
  std::string word, value;
};

std::vector<Line> ReadLines(const std::string& path) {
  std::vector<std::string> texts;
  str::Split(axo_file::ReadE(path), "\n", texts);
  std::vector<Line> lines;
  for (auto& text : texts) {
    Line line;
    line.word = str::GetWord(text);
    line.value = str::Trim(text);
    // The size check keeps a value that is one lone quote, which is both front and back, from
    // being cut.
    if (line.value.size() > 1 && line.value.front() == '"' && line.value.back() == '"') {
      line.value = line.value.substr(1, line.value.size() - 2);
    }
    lines.push_back(line);
  }
  return lines;
}

void WriteLine(const std::string& path, const std::string& start, const std::string& value) {
  std::vector<std::string> texts;
  str::Split(axo_file::ReadE(path), "\n", texts);
  std::string content;
  for (const auto& text : texts) {
    // The space after start keeps longer names: setting "LongRequest" leaves a line
    // "LongRequestMax 5" alone. Every line that matches goes, so repeated ones end up as the
    // single line added below, at the end of the file.
    if (text != start && !str::StartsWith(text, start + " ")) content += text + "\n";
  }
  if (!value.empty()) content += start + " " + value + "\n";
  axo_file::Write(path, content);
}

std::string Main() {
  return "etc/" + tvo_api::GetAxoName() + ".conf";
}

std::string Get(const std::string& path, const std::string& word) {
  for (const auto& line : ReadLines(path)) {
    if (line.word == word) return line.value;
  }
  return {};
}

bool Has(const std::string& path, const std::string& word, const std::string& value) {
  const auto lines = ReadLines(path);
  return std::any_of(lines.begin(), lines.end(), [&](auto& line) { return line.word == word && line.value == value; });
}

struct Defaults {
  axo_thread::RwLock lock;
  StringMap params{{"DefaultTheme", "orion"},
                   {"DefaultLang", "en"},
                   {"PWStrength", "0"},
                   {"DefaultButtonView", "buttontext"},
                   {"DefaultHintView", "hintactive"},
                   {"PWGenLen", "8"},
                   {"PWGenCharacters", "1234567890abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"},
                   {"AuthenLifeTime", "3600"},
                   {"LongRequest", "300"},
                   {"ConnectionLimit", "100"},
                   {"LastLogin", "warning"}};
  StringMap paths{{"ifconfig", "/sbin/ifconfig"}};
};

Defaults& GetDefaults() {
  // Made at the first call and never deleted, so constructors of static objects can add defaults
  // in any order, and destructors can still read them.
  static auto* defaults = new Defaults;
  return *defaults;
}

std::string UserFile(const std::string& user) {
  // The name becomes part of a file name, and a slash in it would lead to another folder. The
  // check comes before MkDir, so a refused name creates nothing.
  if (user.find('/') != std::string::npos) throw axo_err::Value("user", user);
  axo_file::MkDir("var/userconf");
  return "var/userconf/" + tvo_api::GetAxoName() + "." + user;
}

}  // namespace

namespace axo_cf {

std::string GetParam(const std::string& name) {
  const std::string value = Get(Main(), name);
  // A line with an empty value counts as no line: DefaultLang "" still gives "en".
  if (!value.empty()) return value;
  auto& defaults = GetDefaults();
  axo_thread::LockRead lock(defaults.lock);
  const auto found = defaults.params.find(name);
  return found == defaults.params.end() ? "" : found->second;
}

std::string GetPath(const std::string& name) {
  for (const auto& line : ReadLines(Main())) {
    // The value of a path line starts with the path's name: "path ifconfig /sbin/ifconfig" has the
    // value "ifconfig /sbin/ifconfig", and cutting the 8 characters of the name leaves the
    // program. The first line with that name decides, even when nothing follows the name.
    if (line.word == "path" && str::CGetWord(line.value) == name) return str::Trim(line.value.substr(name.size()));
  }
  auto& defaults = GetDefaults();
  axo_thread::LockRead lock(defaults.lock);
  const auto found = defaults.paths.find(name);
  return found == defaults.paths.end() ? "" : found->second;
}

bool FindOption(const std::string& name) {
  return Has(Main(), "Option", name);
}

void AddParam(const std::string& name, const std::string& value) {
  AddParam(name, nullptr, value);
}

void AddParam(const std::string& name, CheckParam, const std::string& value) {
  auto& defaults = GetDefaults();
  axo_thread::LockWrite lock(defaults.lock);
  // The last call for a name wins, also over the built-in defaults. A value in the file still goes
  // before it.
  defaults.params[name] = value;
}

void SetPathDefault(const std::string& name, const std::string& value) {
  auto& defaults = GetDefaults();
  axo_thread::LockWrite lock(defaults.lock);
  defaults.paths[name] = value;
}

void SetParam(const std::string& name, const std::string& value) {
  WriteLine(Main(), name, value);
}

void SetPath(const std::string& name, const std::string& value) {
  WriteLine(Main(), "path " + name, value);
}

void SetOption(const std::string& name, bool on) {
  // The name is part of start, so the other Option lines stay. With an empty value WriteLine only
  // removes, and the line is added afterwards; an option switched on twice thus has one line.
  WriteLine(Main(), "Option " + name, "");
  if (on) axo_file::Append(Main(), "Option " + name + "\n");
}

}  // namespace axo_cf

namespace user_cf {

// The limit is the same for all lists here, as the second argument isn't used.
std::string GetRecordLimit(const std::string& user, const std::string&) {
  const std::string value = Get(UserFile(user), "RecordLimit");
  return value.empty() ? "5000" : value;
}

bool HasTip(const std::string& user, const std::string& tip) {
  return Has(UserFile(user), "Tips", tip);
}

void AddTip(const std::string& user, const std::string& tip) {
  if (!HasTip(user, tip)) axo_file::Append(UserFile(user), "Tips " + tip + "\n");
}

StringVector GetAccessIps(const std::string& user) {
  StringVector ips;
  for (const auto& line : ReadLines(UserFile(user))) {
    if (line.word == "Access") ips.push_back(line.value);
  }
  return ips;
}

bool FindOption(const std::string& user, const std::string& option) {
  return Has(UserFile(user), "Option", option);
}

bool SetOption(const std::string& user, const std::string& option, bool on) {
  // Tells whether anything changed. An option that already is as wanted leaves the file untouched.
  if (FindOption(user, option) == on) return false;
  WriteLine(UserFile(user), "Option " + option, "");
  if (on) axo_file::Append(UserFile(user), "Option " + option + "\n");
  return true;
}

}  // namespace user_cf

namespace tvo_api {

std::string ExtAction(const std::string& name) {
  for (const auto& line : ReadLines(Main())) {
    // Laid out as a path line: the action's name, then the text to return. There are no defaults
    // for these.
    if (line.word == "extaction" && str::CGetWord(line.value) == name) return str::Trim(line.value.substr(name.size()));
  }
  return {};
}

}  // namespace tvo_api
