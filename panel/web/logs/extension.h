#pragma once
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <map>
#include <string>

/// The system packages that the panel offers as extensions of a language.
namespace extension {

/// The list of what is offered.
inline constexpr char Offers[] = "etc/templates/extensions.xml";

// The long tasks that do the work, each with a package as its id. One queue serves all languages.
inline constexpr char Installer[] = "sbin/pkginstall.sh", Remover[] = "sbin/pkgremove.sh", Queue[] = "perlqueue";

/// Chooses entries of that list.
struct ExtensionInfo {
  std::string product, name, os, platform;
};

/// The entries of a family, such as "perlext", for this system.
ExtensionInfo ForThisSystem(const std::string& family);

/// Whether an entry for that major version holds here; one without a version does.
bool ValidOSVersion(const std::string& version);

/// Replaces the names by those of the chosen packages. False, and they stay, without the file or without such entries.
bool LoadXml(const ExtensionInfo& info, StringVector& names, const std::string& path);

struct appext {
  std::string name;
  std::int32_t type = 0;  // 1 when it is installed
};

/// A language's extensions as they are at one moment, in the order of their names. It stands at one of them, or none.
class Extension {
 public:
  explicit Extension(const std::string& language);
  virtual ~Extension() = default;

  void ReadMirrorListExt();

  /// All three say whether it stands at none.
  bool First();
  bool Next();
  bool Eof() const { return current == extensions.end(); }
  /// Stays where it is when there is no such package.
  bool Find(const std::string& package);
  /// Throws the error "assert_extname".
  void Assert(const std::string& package);

  /// An assertion unless it stands at one. So are the four behind it.
  void CheckIt() const;
  std::string GetName() const;
  int GetType() const;
  /// The task starts when the request has succeeded.
  void Install();
  void UnInstall();

  /// Run sbin/pkginfo.sh and sbin/pkgctl with the words of the command and the argument; true when they succeed.
  static bool PkgInfo(const std::string& command, const std::string& argument, std::string& output);
  static bool PkgCtl(const std::string& command, const std::string& argument, std::string& output);

  /// Those of the packages, one in a line, that are installed.
  static StringSet HasInstalled(const std::string& packages);
  /// Throws the error LANGUAGE_ext_uninstall when others need the package, LANGUAGE_ext_package when that is unknown.
  void CheckDepends(const std::string& package) const;

 private:
  void Enqueue(const char* program);

  std::string name;
  axo_thread::SafeLock lock;
  std::map<std::string, appext> extensions;
  std::map<std::string, appext>::const_iterator current = extensions.end();
};

}  // namespace extension
