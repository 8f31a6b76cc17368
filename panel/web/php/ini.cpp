/*
 * Reads PHP's settings and writes them as text that PHP takes back unchanged. ReadDirectives and
 * ForEachLine go through the parser of misc_cf, while ServerIni works on the raw text: it notes
 * where each directive begins and ends, and copies what lies between, comments included. IniValue
 * turns a user's value into what may stand after the equals sign, and has CheckDirectiveName look
 * at the name first.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoregex.h>
#include <libaxo/axostr.h>
#include <tvoapi/misc_cf.h>
#include <web/php/ini.h>
#include <web/php/log.h>

#include <regex.h>

#include <algorithm>

namespace php {
namespace {

using axo_regex::RegEx;

constexpr size_t LongestValue = 8192;

// The parameter is unsigned so that bytes from 0x80 on, as in UTF-8 text, count as large. As a
// signed char they would be negative, fall below the space and be refused.
bool IsControl(unsigned char letter) {
  return letter < ' ' || letter == 0x7f;
}

/// Quotes would change what these mean: PHP works them out when it reads the file.
bool IsWrittenBare(const std::string& name, const std::string& value) {
  static const RegEx plain("^(-?[0-9]+(\\.[0-9]+)?[kmg]?|on|off|yes|no|true|false|none)$", REG_EXTENDED | REG_ICASE);
  if (RegExMatch(value, plain)) return true;
  if (name != "error_reporting" || value.empty()) return false;
  // Brackets that don't pair are left to PHP's own test.
  static const std::string flag = "[ (~!]*(E_[A-Z_]+|-?[0-9]+)[ )]*";
  // "E_ALL & ~E_NOTICE" fits: "E_ALL " is one flag, "&" joins, and " ~E_NOTICE" is the next. What
  // doesn't fit is refused and not quoted, since between quotes it would be no expression.
  static const RegEx flags("^" + flag + "([&|^]" + flag + ")*$", REG_EXTENDED);
  if (!RegExMatch(value, flags)) throw axo_err::Error("php", "bad_value", name);
  return true;
}

}  // namespace

std::string Dequote(const std::string& text) {
  // Two quotes alone are too short and come back as they are; IniValue treats that case itself.
  const bool quoted = text.size() >= 3 && text.front() == text.back() && (text.front() == '"' || text.front() == '\'');
  return quoted ? text.substr(1, text.size() - 2) : text;
}

bool IsExtensionLine(const std::string& name) {
  const std::string lower = str::Lower(name);
  return lower == "extension" || lower == "zend_extension";
}

std::string GetConfdPathByIni(const std::string& ini, const std::string& name) {
  return axo_file::ConcatPath(axo_file::SplitPath(ini).first, name);
}

void GetIniFiles(const std::string& folder, StringSet& files) {
  AXO_DEBUG(logger, "Scanning path '%s' for ini files", folder.c_str());
  if (const axo_file::Info info(folder, axo_file::IgnoreMissed); info.IsMissed() || !info.IsDir()) return;
  for (axo_file::Dir dir(folder); dir.Read();) {
    if (!dir.HasExt(".ini")) continue;
    if (const auto info = dir.Info(axo_file::IgnoreMissed); !info.IsMissed() && info.IsFile())
      files.insert(dir.FullName());
  }
}

void ForEachLine(const ConfRef& conf, const std::function<void(misc_cf::DataSet&)>& visit) {
  const auto walk = [&visit](misc_cf::DataSet& lines) {
    for (lines.First(); !lines.Eof(); lines.Next()) visit(lines);
  };
  walk(*conf.Get<misc_cf::MultiOption>());
  const auto section = conf.Get<misc_cf::Section>();
  for (section->First(); !section->Eof(); section->Next()) walk(section->lines);
}

StringMap ReadDirectives(const ConfRef& conf) {
  StringMap all;
  const auto add = [&all](misc_cf::DataSet& lines) {
    StringMap section;
    // Within a section the last line of a name counts, but merge keeps what is there already: 128M
    // and then 256M in the first section give 256M, whatever later sections say. Lines outside of
    // sections are merged last and only fill gaps.
    for (lines.First(); !lines.Eof(); lines.Next()) section[lines.name.Str()] = lines.value.Str();
    all.merge(section);
  };
  const auto section = conf.Get<misc_cf::Section>();
  for (section->First(); !section->Eof(); section->Next()) add(section->lines);
  add(*conf.Get<misc_cf::MultiOption>());
  return all;
}

StringMap ReadDirectives(const std::string& ini, const std::string& confd) {
  StringMap all = ReadDirectives(misc_cf::INIFile::Config(ini, false));
  StringSet files;
  GetIniFiles(GetConfdPathByIni(ini, confd), files);
  for (const auto& file : files)
    for (const auto& [name, value] : ReadDirectives(misc_cf::INIFile::Config(file, false))) all[name] = value;
  return all;
}

void KeepForUndo(const std::string& path) {
  // Behind a link, the file that it leads to has to be written, or a plain file could take the
  // link's place.
  const std::string file = axo_file::RealPath(path);
  const axo_file::Attrs same = axo_file::Info(file).GetAttrs();
  new axo_job::CreateFile(file, axo_file::Read(file), &same);
}

void CheckDirectiveName(const std::string& name) {
  // The pattern leaves out blanks, "=" and brackets. A "]" would end the name too early in the
  // "php_value[name]" that NewPool writes.
  static const RegEx word("^[A-Za-z_][A-Za-z0-9_.-]*$", REG_EXTENDED);
  // A library in a pool would reach what all pools share, such as APCu's store.
  if (name.size() > 255 || std::ranges::any_of(name, IsControl) || !RegExMatch(name, word) || IsExtensionLine(name))
    throw axo_err::Value("phpvar", name);
}

std::string IniValue(const std::string& name, const std::string& value, bool trusted) {
  CheckDirectiveName(name);
  // Looks at the value before Trim, so a line break at its end is refused too and not cut off.
  if (value.size() > LongestValue || std::ranges::any_of(value, IsControl))
    throw axo_err::Error("php", "bad_value", name);
  const std::string trimmed = str::Trim(value);
  if (IsWrittenBare(name, trimmed)) return trimmed;
  const std::string text = trimmed == "\"\"" || trimmed == "''" ? "" : Dequote(trimmed);
  const bool special = text.find('\\') != std::string::npos || text.find("${") != std::string::npos;
  // Even a trusted value may not hold a double quote, which would end the string, or end in a
  // backslash, which would escape the closing quote. Without these, 'UTC' in single quotes becomes
  // "UTC" in double ones.
  if (text.find('"') != std::string::npos || text.ends_with('\\') || (special && !trusted))
    throw axo_err::Error("php", "bad_value", name);
  return '"' + text + '"';
}

ServerIni::ServerIni(std::string text) : text_(std::move(text)) {
  // Whatever MergeDotConf appends then starts on a line of its own. This has to come before Lines,
  // whose positions refer to the final text.
  if (!text_.empty() && !text_.ends_with('\n')) text_ += '\n';
  lines_ = Lines(text_);
}

std::vector<ServerIni::Line> ServerIni::Lines(const std::string& text) {
  std::vector<Line> lines;
  for (size_t begin = 0; (begin = text.find_first_not_of(" \t\r\n", begin)) != std::string::npos;) {
    // The last line may lack its line break; find then gives npos, and the text's size is taken
    // instead.
    const size_t end = std::min(text.find('\n', begin), text.size());
    if (text[begin] == '[') {
      lines.push_back({begin, end, "[", str::CGetWord(text.substr(begin + 1, end - begin - 1), ']')});
    } else if (text[begin] != ';' && text[begin] != '#') {
      std::string value = text.substr(begin, end - begin);
      const std::string name = str::Trim(str::GetWord(value, '='));
      lines.push_back({begin, end, name, str::Trim(value)});
    }
    begin = end;
  }
  return lines;
}

std::string ServerIni::Without(const std::string& dot_ini, const Goes& goes) {
  std::string result;
  size_t copied = 0;
  for (const auto& line : Lines(dot_ini)) {
    if (line.name == "[") break;
    // The value is passed without a comment behind it: "10 ; seconds" is judged as "10".
    if (!goes(line.name, str::Trim(str::CGetWord(line.value, ';')))) continue;
    result.append(dot_ini, copied, line.begin - copied);
    // One more than the end also drops the line break, unless the text ends without one.
    copied = std::min(line.end + 1, dot_ini.size());
  }
  return result.append(dot_ini, copied);
}

std::string ServerIni::MergeDotConf(const std::string& dot_ini, const std::string& more) const {
  StringSet loaded;
  for (const auto& line : lines_)
    if (IsExtensionLine(line.name)) loaded.insert(line.value);

  std::string result;
  result.reserve(text_.size() + 2 * dot_ini.size());
  StringMap own;
  // Lines of `more` are read second, so they replace those of the same name in `dot_ini`.
  for (const auto& text : {dot_ini, more}) {
    for (const auto& line : Lines(text)) {
      if (line.name == "[") break;
      if (!IsExtensionLine(line.name)) {
        own[line.name] = line.value;
      } else if (loaded.insert(line.value).second) {
        result += line.name + " = " + line.value + "\n";
      }
    }
  }

  // Names leave this copy once they have a place, while `own` keeps them, so that a second line of
  // the same name in the server's text is replaced as well.
  StringMap unplaced = own;
  std::string last_section;
  size_t copied = 0;
  for (const auto& line : lines_) {
    if (line.name == "[") last_section = line.value;
    const auto found = own.find(line.name);
    if (found == own.end()) continue;
    // The server's "memory_limit = 128M" becomes "memory_limit = 256M" if the user has that. Its
    // line break isn't part of the line and is copied with the text that follows.
    result.append(text_, copied, line.begin - copied).append(line.name + " = " + found->second);
    copied = line.end;
    unplaced.erase(line.name);
  }
  result.append(text_, copied);

  // Without a head of their own these lines would belong to the file's last section, and PHP
  // applies one such as [HOST=...] to that host only. If the panel's section is already last, they
  // join it.
  if (!unplaced.empty() && last_section != OwnSection) result += std::string("[") + OwnSection + "]\n";
  for (const auto& [name, value] : unplaced) result += name + " = " + value + "\n";
  return result;
}

}  // namespace php
