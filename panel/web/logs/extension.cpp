/*
 * Offers system packages from an XML list as extensions of one language, notes which are
 * installed, and starts the tasks that install or remove them. The constructor fills a sorted map
 * from the list and the package listing. Callers then move a cursor with First, Next, Find or
 * Assert, and GetName, GetType, Install and UnInstall work on the entry under it. What a task has
 * changed shows after ReadMirrorListExt has run again.
 */
#include <core/feature/catalog/catalog.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/module.h>
#include <web/logs/extension.h>

namespace tvopriv_extension {

TVO_MODULE(extension, "") {}

}  // namespace tvopriv_extension

namespace extension {
namespace {

axo_log::Module logger("php", "panvera");

// The word for this system in the XML. The whole Red Hat family goes by "centos", and Debian
// relatives other than Ubuntu by "debian"; for an unknown system it is empty.
std::string OsWord() {
  const auto os = axo_env::GetOsType();
  if (axo_env::IsDebianFamily(os)) return os == axo_env::Ubuntu ? "ubuntu" : "debian";
  if (axo_env::IsRedHatFamily(os)) return "centos";
  return os == axo_env::FreeBSD ? "freebsd" : "";
}

}  // namespace

ExtensionInfo ForThisSystem(const std::string& family) {
  return {"panvera", family, OsWord(), "any"};
}

// Compares with the major number alone: on 12.5 an entry for "12" holds, one for "12.5" doesn't.
// The system's number is worked out once per process.
bool ValidOSVersion(const std::string& version) {
  static const std::string major = str::CGetWord(axo_env::GetOsVersion(), '.');
  return version.empty() || version == major;
}

bool LoadXml(const ExtensionInfo& info, StringVector& names, const std::string& path) {
  using axo_xml::EscapePropValue;
  AXO_DEBUG(logger, "File: '%s'", path.c_str());
  if (!axo_file::Exists(path)) return false;
  const axo_xml::XmlFile offers(path);
  const auto mirrors = offers.GetNodes(
      "/downloads[@product=" + EscapePropValue(info.product) + "]/package[@name=" + EscapePropValue(info.name) +
      "]/version[@os=" + EscapePropValue(info.os) + " and @platform=" + EscapePropValue(info.platform) + "]/mirror");
  if (mirrors.empty()) return false;
  // Cleared this late so that both failures above leave the caller's names alone. With true the
  // names can still be empty, when the entries are for other major versions.
  names.clear();
  for (const auto& mirror : mirrors)
    if (ValidOSVersion(mirror.Parent().GetProp("osversion"))) names.push_back(mirror.Str());
  return true;
}

Extension::Extension(const std::string& language) : name(language) {
  ReadMirrorListExt();
}

// Reading again adds and updates entries but takes none out, so the cursor stays valid.
void Extension::ReadMirrorListExt() {
  StringVector packages;
  LoadXml(ForThisSystem(name + "ext"), packages, Offers);
  const StringSet installed = HasInstalled(str::Join(packages, "\n"));
  for (const auto& package : packages) {
    extensions[package] = {package, installed.contains(package)};
    AXO_DEBUG(logger, "Ext pkgname: %s", package.c_str());
    AXO_DEBUG(logger, "Inst: %d", extensions[package].type);
  }
}

bool Extension::First() {
  current = extensions.begin();
  return Eof();
}

bool Extension::Next() {
  ++current;
  return Eof();
}

bool Extension::Find(const std::string& package) {
  if (!extensions.contains(package)) return false;
  current = extensions.find(package);
  return true;
}

void Extension::Assert(const std::string& package) {
  if (!Find(package)) throw axo_err::Error("assert_extname");
}

void Extension::CheckIt() const {
  axo_err::Assert(!Eof(), "Dummy current PERL extension");
}

std::string Extension::GetName() const {
  CheckIt();
  return current->first;
}

int Extension::GetType() const {
  CheckIt();
  return current->second.type;
}

void Extension::Enqueue(const char* program) {
  const axo_thread::SafeSection section(lock);
  // GetName throws when the cursor stands at none, before there is a task.
  axo_task::LongTask(program, GetName(), Queue).SetParam(GetName()).Start(axo_task::AtCommit | axo_task::Reenter);
}

void Extension::Install() {
  Enqueue(Installer);
}

void Extension::UnInstall() {
  Enqueue(Remover);
}

bool Extension::PkgInfo(const std::string& command, const std::string& argument, std::string& output) {
  // The command goes over as one line, so the argument has to be escaped. PkgCtl hands over a list
  // of words instead.
  return tvo_features::PkgInfo(command + (argument.empty() ? "" : " " + axo_proc::Escape(argument)), output);
}

bool Extension::PkgCtl(const std::string& command, const std::string& argument, std::string& output) {
  StringVector words = str::Words("sbin/pkgctl " + command);
  // Added after the split, so that an argument with a space stays one word.
  if (!argument.empty()) words.push_back(argument);
  axo_proc::Execute child(words, axo_proc::Execute::OutPipe);
  output = child.Str();
  return child.Result() == 0;
}

StringSet Extension::HasInstalled(const std::string& packages) {
  std::string listing;
  PkgInfo("list -i", "", listing);
  StringSet all, asked, installed;
  str::Split(listing, "\n", all);
  str::Split(packages, "\n", asked);
  for (const auto& package : asked) {
    AXO_DEBUG(logger, "Extension: %s", package.c_str());
    // Whole lines are compared: an installed "php-gd2" doesn't make "php-gd" count as installed.
    if (!all.contains(package)) continue;
    AXO_DEBUG(logger, "%s", "IsFind!");
    installed.insert(package);
  }
  return installed;
}

void Extension::CheckDepends(const std::string& package) const {
  std::string others;
  if (!PkgInfo("rdepend", package, others)) throw axo_err::Error(name + "_ext_package", "get_dep", package);
  AXO_DEBUG(logger, "Depends : %s", others.c_str());
  // Trimmed first, so that the last line break doesn't end up as a comma: the lines a and b become
  // "a, b" in the error.
  if (str::inpl::Trim(others).empty()) return;
  throw axo_err::Error(name + "_ext_uninstall", "has_deps", package)
      .add_param("rdeps", str::Replace(others, "\n", ", "));
}

}  // namespace extension
