#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <list>
#include <string>
#include <vector>

/// The software that the panel can install. Each module describes its own in a file of etc/features/:
///
///   <features>
///     <feature name="web">                               a row of the page "Software"
///       <packagegroup name="apache">                     a choice of one
///         <package name="httpd" sysname="panvera-pkg-httpd" dispname="Apache" debs="apache2" web="apache"/>
///       </packagegroup>
///       <package name="php" sysname="panvera-pkg-php" debs="php8.2-cgi" needs="httpd|nginx">       a check box
///         <with package="httpd" debs="libapache2-mod-php8.2"/>
///       </package>
///     </feature>
///   </features>
///
/// Beside it may stand a package's set-up script, SYSNAME.sh; common.sh there tells how one is written. What it prints
/// becomes etc/panvera.conf.d/SYSNAME.conf. That file is the package's switch: written last, removed first.
namespace tvo_features {

enum PackageState : int { NotInstalled = 0, Installed = 33 };

struct PackageInfo {
  /// System packages that it has besides its own while one of the named packages is on.
  struct With {
    StringVector packages;
    StringVector debs;
  };

  std::string name;
  std::string dispname;      // the name, unless it is given
  std::string sysname;       // likewise
  StringVector aliases;      // further sysnames, by which a migration asks for it
  std::string sysversion;    // of its first system package, while it is installed
  int state = NotInstalled;  // installed: its switch is there, and so are all of its `debs`
  bool primary = false;

  std::string feature;
  std::string group;   // empty for a check box
  StringVector debs;   // real system packages, no virtual ones; the sysname, unless they are given
  StringVector needs;  // names of packages, "a|b" for either; one that isn't described doesn't count
  std::vector<With> with;
  std::string web;         // its word of the parameter WebModules
  std::string mailfilter;  // its word of the parameter MailFilter
  /// A database server's row: <dbserver name="MySQL" type="mysql" username="root"/>.
  StringMap dbserver;
};

using PackageList = std::list<PackageInfo>;

/// All descriptions as one document. A file that can't be read is logged and left out.
axo_xml::Xml GetFeaturesXml();

/// Appends the packages of all features with that "featuregroup" that are valid for this system, in document order.
void GetFeatureGroupPackagesList(const axo_xml::Xml& features, const std::string& group, PackageList& list);

/// The package of that name. One that isn't described has its name and is not installed.
PackageInfo GetPackageInfo(const std::string& name);

/// The described packages as they stand at one moment.
class Catalog {
 public:
  Catalog();

  /// In document order.
  const StringVector& Features() const { return features_; }
  const PackageList& Packages() const { return packages_; }
  /// Throws axo_err::Missed for a feature that isn't described.
  PackageList PackagesOf(const std::string& feature) const;

  /// Null when there is none.
  const PackageInfo* Find(const std::string& name) const;
  /// Also by one of its aliases.
  const PackageInfo* FindSysname(const std::string& sysname) const;

  /// The names of the installed ones.
  StringSet On() const;

 private:
  StringVector features_;
  PackageList packages_;
};

std::string SwitchFile(const PackageInfo& package);

/// What sbin/pkginfo.sh prints; false when it fails. The question is for the shell. The package manager is asked again
/// only when it has worked since.
bool PkgInfo(const std::string& question, std::string& answer);

/// The installed system packages with their versions.
StringMap InstalledDebs();

}  // namespace tvo_features
