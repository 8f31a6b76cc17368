#pragma once
#include <web/php/cgi_modules.h>
#include <web/php/config.h>
#include <web/php/php.h>

#include <map>
#include <string>

/// Which extensions a version has, and which of them it loads. No single source knows: the list is put together from
/// its .ini files, its program, its folder of libraries, and its packages.
namespace php {

/// The file for the lines that the panel adds, among the further .ini files.
inline constexpr char OwnIni[] = "panvera.ini";

/// What the .ini files say about a library.
struct ConfExt {
  bool zend = false;
  std::string ini_file;
};
/// By LibraryName.
using ConfExts = std::map<std::string, ConfExt>;

/// The library that a line with that value loads: "gd.so" also for "gd".
std::string LibraryName(const std::string& value);
/// A weight as a file's name begins with it: "05-".
std::string WeightPrefix(int weight);

/// One for each version, shared by all threads.
class ExtensionReader {
 public:
  explicit ExtensionReader(const CgiMainValues& values) : values(values) {}
  virtual ~ExtensionReader() = default;

  /// Adds the whole list. Throws axo_err::Unavailable when PHP doesn't run.
  void ReadExtensions(Extensions& out) const;

 protected:
  /// Adds those that this kind of version knows by itself.
  virtual void ReadExtensionList(const ConfExts& configured, const std::string& default_ini, const StringMap& subst,
                                 Extensions& out) const = 0;
  /// Marks those whose packages are being worked on.
  virtual void ReadProcessingStatus(Extensions&) const {}

  /// Whether the extension of that library is in the list.
  static bool FindExtByLib(const std::string& library, const Extensions& extensions);
  /// The extension that a library is taken for: its name up to the first dot, in lower case.
  static std::string NameByLib(const std::string& library);

  const CgiMainValues values;

 private:
  static void FindExtensions(const StringSet& files, ConfExts& out);
  void ReadIncExt(Extensions& out, const StringMap& subst) const;
  void ReadOtherExt(Extensions& out) const;
};

/// Fill the lists of cache.h when they are empty.
void CheckAndFillRootExts(const std::string& version, const StringMap& modes);
void CheckAndFillUserExts(const UserCursor& user, const std::string& version);

}  // namespace php
