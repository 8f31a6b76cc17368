/*
 * Turns the merged XML descriptions into PackageInfo records and answers questions about them.
 * GetFeaturesXml joins the files into one document, ReadPackages picks the nodes that fit this
 * system, Read fills a record from each, and the switch files and the package manager's list then
 * settle its state. A Catalog does all this once, in its constructor, so it doesn't notice later
 * changes, and the pointers it hands out last only as long as it does. Answers of the package
 * manager pass through PkgInfo, which keeps them between calls.
 */
#include "catalog.h"

#include <libaxo/axofile.h>
#include <libaxo/axofile_kept.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml_merge.h>

#include <algorithm>
#include <sstream>

namespace tvo_features {
namespace {

axo_log::Module logger("feature", "panvera");

using axo_xml::XmlNode;

std::string PropOr(const XmlNode& node, const char* name, const std::string& otherwise) {
  const std::string value = node.GetProp(name);
  return value.empty() ? otherwise : value;
}

PackageInfo Read(const XmlNode& node) {
  PackageInfo package;
  package.name = node.GetProp("name");
  package.dispname = PropOr(node, "dispname", package.name);
  package.sysname = PropOr(node, "sysname", package.name);
  package.aliases = str::Words(node.GetProp("aliases"));
  package.primary = node.GetProp("primary") == "yes";
  // A package stands either right in its feature or one level deeper in a group, so the feature is
  // one or two levels up. For "httpd" in the group "apache" of "web" it is Parent(2), for "php"
  // beside that group Parent(1).
  const bool grouped = node.Parent().Name() == "packagegroup";
  if (grouped) package.group = node.Parent().GetProp("name");
  package.feature = node.Parent(grouped ? 2 : 1).GetProp("name");
  package.debs = str::Words(PropOr(node, "debs", package.sysname));
  package.needs = str::Words(node.GetProp("needs"));
  package.web = node.GetProp("web");
  package.mailfilter = node.GetProp("mailfilter");
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    if (child.Name() == "with")
      package.with.push_back({str::Words(child.GetProp("package")), str::Words(child.GetProp("debs"))});
    if (child.Name() == "dbserver")
      for (const char* field : {"name", "type", "username"}) package.dbserver[field] = child.GetProp(field);
  }
  return package;
}

/// By name, with their versions, as a question about many of them is answered.
StringMap Debs(const std::string& question) {
  std::string answer;
  PkgInfo(question, answer);
  StringMap debs;
  std::istringstream lines(answer);
  for (std::string line; std::getline(lines, line);) {
    // A line is a name, a tab and a version. GetWord has to take the name off the front, because
    // what is left of the line is stored as the version.
    const std::string name = str::GetWord(line, '\t');
    debs[name] = line;
  }
  // Docker's own package takes the place of Debian's: they exclude each other.
  if (const auto own = debs.find("docker-ce"); own != debs.end()) debs.try_emplace("docker.io", own->second);
  return debs;
}

/// The packages of the features that meet a condition, with their states.
PackageList ReadPackages(const axo_xml::Xml& features, const std::string& condition) {
  PackageList packages;
  StringMap debs;
  const std::string valid = "[@name!=''][not(@os) or @os='debian']";
  // The condition stands right behind the feature step, so it chooses features, not packages; an
  // empty one takes them all. The double slash finds packages inside a group as well as those
  // directly in the feature.
  for (const auto& node : features.GetNodes("/features/feature[@name!='']" + condition + "//package" + valid)) {
    auto& package = packages.emplace_back(Read(node));
    // Without a switch a package stays in the list as NotInstalled. While no package has one, the
    // package manager isn't asked at all.
    if (!axo_file::Exists(SwitchFile(package))) continue;
    if (debs.empty()) debs = Debs("kept");  // one that is being upgraded just now hasn't gone
    // A switch alone isn't enough: if a package has two debs and one of them has been removed, it
    // stays NotInstalled and has no sysversion.
    if (!std::ranges::all_of(package.debs, [&](const auto& deb) { return debs.contains(deb); })) continue;
    package.state = Installed;
    if (!package.debs.empty()) package.sysversion = debs[package.debs.front()];
  }
  return packages;
}

// The pointer leads into the given list and is valid only as long as that entry. Of several with
// the same value the first in document order is found.
const PackageInfo* FindBy(const PackageList& packages, std::string PackageInfo::*field, const std::string& value) {
  const auto found = std::ranges::find(packages, value, field);
  return found == packages.end() ? nullptr : &*found;
}

}  // namespace

axo_xml::Xml GetFeaturesXml() {
  StringSet files;
  // The set sorts the paths, so the files are merged in the same order whatever order the
  // directory gives. Document order, and with it the order of the page and of the set-up, rests on
  // this.
  for (axo_file::Dir dir("etc/features", axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasExt(".xml")) files.insert(dir.FullName());
  const axo_xml::XmlMerge merger("xmlschema/feature");
  axo_xml::Xml features;
  const auto root = features.SetRoot("features");
  for (const auto& file : files) {
    try {
      merger.Merge(axo_xml::XmlFile(file).GetRoot(), root);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, ERROR, "'%s' is left out: %s", file.c_str(), error.what());
    }
  }
  return features;
}

// EscapePropValue has to supply the quotes of the XPath string too, since none are written here.
// The splice moves the new entries over and leaves those already in the list where they are.
void GetFeatureGroupPackagesList(const axo_xml::Xml& features, const std::string& group, PackageList& list) {
  list.splice(list.end(), ReadPackages(features, "[@featuregroup=" + axo_xml::EscapePropValue(group) + "]"));
}

// Every call builds a whole Catalog, so whoever asks for several names should keep one of his own.
// The result is a copy because that Catalog ends with the call.
PackageInfo GetPackageInfo(const std::string& name) {
  const Catalog catalog;
  if (const auto package = catalog.Find(name)) return *package;
  PackageInfo unknown;
  unknown.name = unknown.dispname = name;
  return unknown;
}

// A feature is added whenever its name differs from the last one, so "web", "web", "mail" gives
// "web", "mail". This counts on the packages of a feature standing together. A feature without a
// valid package doesn't appear.
Catalog::Catalog() : packages_(ReadPackages(GetFeaturesXml(), "")) {
  for (const auto& package : packages_)
    if (features_.empty() || features_.back() != package.feature) features_.push_back(package.feature);
}

// A feature that is described, but has no package valid for this system, throws just like an
// unknown one.
PackageList Catalog::PackagesOf(const std::string& feature) const {
  PackageList own;
  std::ranges::copy_if(packages_, std::back_inserter(own), [&](const auto& p) { return p.feature == feature; });
  if (own.empty()) throw axo_err::Missed("software", feature);
  return own;
}

const PackageInfo* Catalog::Find(const std::string& name) const {
  return FindBy(packages_, &PackageInfo::name, name);
}

const PackageInfo* Catalog::FindSysname(const std::string& sysname) const {
  // All sysnames are tried before any alias, so an alias can't hide the package that really bears
  // that name.
  if (const auto package = FindBy(packages_, &PackageInfo::sysname, sysname)) return package;
  const auto found = std::ranges::find_if(
      packages_, [&](const auto& package) { return std::ranges::count(package.aliases, sysname) != 0; });
  return found == packages_.end() ? nullptr : &*found;
}

StringSet Catalog::On() const {
  StringSet names;
  for (const auto& package : packages_)
    if (package.state == Installed) names.insert(package.name);
  return names;
}

std::string SwitchFile(const PackageInfo& package) {
  return "etc/panvera.conf.d/" + package.sysname + ".conf";
}

bool PkgInfo(const std::string& question, std::string& answer) {
  static axo_file::Kept known;
  static const StringVector databases = {"/var/lib/dpkg/status", "/var/lib/dpkg/updates", "/var/lib/rpm",
                                         "/usr/lib/sysimage/rpm"};
  // It starts as true because the lambda runs only when the kept answer can't be used; only a
  // query that was really made can turn it to false.
  bool answered = true;
  answer = known.Get(question, databases, [&](std::string& text) {
    axo_proc::Execute query("sbin/pkginfo.sh " + question, axo_proc::Execute::OutPipe);
    text = query.Str();
    return answered = query.Result() == 0;
  });
  return answered;
}

// The quotes keep the shell from replacing the asterisk with the names of files in the working
// directory.
StringMap InstalledDebs() {
  return Debs("show '*'");
}

}  // namespace tvo_features
