#pragma once
#include <conf/config.h>
#include <libaxo/axotypes.h>
#include <tvoapi/misc_cf.h>

#include <functional>
#include <string>
#include <vector>

/// The files of PHP's settings.
namespace php {

/// The section for directives that have no other place in a php.ini.
inline constexpr char OwnSection[] = "PanVera";

/// Without one pair of quotes around it, if there is anything between them.
std::string Dequote(const std::string& text);
/// Whether the directive loads a library. It may come many times.
bool IsExtensionLine(const std::string& name);

/// The folder of that name beside a php.ini, and the paths of a folder's .ini files.
std::string GetConfdPathByIni(const std::string& ini, const std::string& name);
void GetIniFiles(const std::string& folder, StringSet& files);

/// Visits the directives of a file, within sections and before them. It may delete the one that it is given.
void ForEachLine(const ConfRef& conf, const std::function<void(misc_cf::DataSet&)>& visit);
/// The directives of a file, with their values as they are written. Of several sections the first counts.
StringMap ReadDirectives(const ConfRef& conf);
/// Those of a php.ini, and over them those of the folder `confd` beside it, which PHP reads later.
StringMap ReadDirectives(const std::string& ini, const std::string& confd);

/// To be called before the edit of a file that servers read, and after a note of unfinished.h: should the panel be
/// killed before the request has ended, the file comes back as it is now. The edit alone would stay, perhaps untested.
void KeepForUndo(const std::string& path);

/// Throws axo_err::Value for what is no name of a directive, or one that loads a library.
void CheckDirectiveName(const std::string& name);
/// A value as it is to be written, so that PHP reads this one value and nothing else: in double quotes unless it is a
/// number, a size, a switch or the flags of error_reporting. Quotes that it has already don't count. Throws the error
/// "php", "bad_value" for control characters, and for what means something between quotes; only a `trusted` value may
/// have backslashes and "${VARIABLE}". And as CheckDirectiveName does: the name stands in the same line.
std::string IniValue(const std::string& name, const std::string& value, bool trusted);

/// A server's php.ini, cut up once for the files of many users.
class ServerIni {
 public:
  explicit ServerIni(std::string text);
  /// The text with the directives of a .php.ini. Each takes the place of all lines of its name, or else comes into the
  /// panel's section. Extensions come first, each once. `more` are lines that are about to come into that file.
  std::string MergeDotConf(const std::string& dot_ini, const std::string& more = "") const;

  /// A .php.ini without the directives that are to go.
  using Goes = std::function<bool(const std::string& name, const std::string& value)>;
  static std::string Without(const std::string& dot_ini, const Goes& goes);

 private:
  struct Line {
    size_t begin, end;  // without the line's end
    std::string name, value;
  };
  static std::vector<Line> Lines(const std::string& text);

  std::string text_;
  std::vector<Line> lines_;  // a section's head has the name "["
};

}  // namespace php
