/*
 * Lists, switches, installs and removes the extensions of the system's PHP. The reader joins three
 * sources: the packages that the template offers, what the package tool says is installed, and the
 * lines in the ini files; then it marks the extensions whose tasks are running or have failed. An
 * installed package gives one entry for each library in it, any other gives one entry under its
 * own short name. The writer gathers the wishes, edits the ini files of each mode, and starts the
 * package tasks at the very end.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/misc_cf.h>
#include <web/logs/extension.h>
#include <web/php/ini.h>
#include <web/php/log.h>
#include <web/php/native.h>
#include <web/php/native_extensions.h>
#include <web/php/rules.h>
#include <web/php/user_env.h>

#include <algorithm>

namespace tvopriv_php_native {
namespace {

using axo_file::ConcatPath;
using axo_file::SplitPath;
using misc_cf::INIFile;
using php::ExtensionDesc;
using php::Extensions;
using php::logger;

// Tasks are started and later looked up by program, package and queue, so StartTask and
// ReadProcessingStatus must agree on these names.
constexpr char Installer[] = "sbin/phppkginstall.sh", Remover[] = "sbin/pkgremove.sh", Queue[] = "phpqueue";

// ---- Packages

/// What stands before the extension's name in that of a package.
StringVector Prefixes() {
  const std::string own = "panvera-pkg-phpext-";
  if (axo_env::IsRedHatFamily(axo_env::GetOsType())) return {own, "php-"};
  if (!axo_env::IsDebianFamily(axo_env::GetOsType())) return {own};
  // GetWord cuts the first word off: "8.2.7" gives "8" and leaves "2.7", from which comes "2" and
  // so "php8.2-". For "5.6.40" the prefix is "php5-", without the minor version.
  std::string rest = GetNativePHPVersion();
  const std::string major = str::GetWord(rest, '.');
  if (major == "5") return {own, "php5-"};
  return {own, "php" + major + "." + str::CGetWord(rest, '.') + "-", "php-"};
}

// "php8.2-curl" becomes "curl"; a package with none of the prefixes keeps its whole name.
std::string WithoutPrefix(const std::string& package, const StringVector& prefixes) {
  for (const auto& prefix : prefixes)
    if (package.starts_with(prefix)) return package.substr(prefix.size());
  return package;
}

StringVector Lines(const std::string& text) {
  return str::Split<StringVector>(text, "\n");
}

/// The files of each package that matches.
std::map<std::string, StringVector> GetPkgContents(const std::string& pattern) {
  std::string output, package;
  if (!php::PkgInfo("contentmask", pattern, output)) throw axo_err::Error("pkginfo", "failed", output);
  std::map<std::string, StringVector> files;
  for (const auto& line : Lines(output)) {
    // A line with "package:" opens a new package, and those after it are its files. What stands
    // before the first such line is dropped, and a package without files gets no entry.
    if (line.find("package:") != std::string::npos) {
      package = str::Trim(str::CRGetWord(line, "package:"));
    } else if (!package.empty()) {
      files[package].push_back(line);
    }
  }
  return files;
}

// The folder must end with a slash, as it is cut off by its length: from
// "/usr/lib/php/ext/curl.so" remains "curl.so". Libraries elsewhere are left out.
StringSet GetSoNames(const StringVector& files, const std::string& folder) {
  StringSet libraries;
  for (const auto& file : files)
    if (file.starts_with(folder) && file.ends_with(".so")) libraries.insert(file.substr(folder.size()));
  return libraries;
}

// Throws when other packages depend on this one, listing them, and also when the question itself
// fails, so an unknown answer counts as a refusal.
void RefuseNeeded(const std::string& package) {
  std::string output;
  if (!php::PkgInfo("rdepend", axo_proc::Escape(package), output))
    throw axo_err::Error("php_ext_package", "get_dep", package);
  const std::string others = str::Join(Lines(output), ", ");
  if (!others.empty()) throw axo_err::Error("php_ext_uninstall", "has_deps", package).add_param("rdeps", others);
}

void StartTask(const char* program, const StringVector& params) {
  // The first parameter is the package, which also serves as the name under which the task's
  // status is found.
  axo_task::LongTask(program, params.front(), Queue).SetParams(params).Start(axo_task::AtCommit | axo_task::Reenter);
}

// ---- Lines

void AddLine(const std::string& file, const ExtensionDesc& extension) {
  // An extension that isn't installed has no library yet, so there is no line to write for it.
  if (extension.library.empty()) {
    AXO_DEBUG(logger, "Skip empty path '%s'", file.c_str());
    return;
  }
  const axo_file::Attrs readable(0644);  // as CGI, PHP reads it as each user
  // A file that is there is kept for undo before it is edited, and a missing one is created by a
  // job.
  axo_file::Exists(file) ? php::KeepForUndo(file) : void(new axo_job::CreateFile(file, "", &readable));
  INIFile::Get<misc_cf::MultiOption>(file, false)
      ->Set(extension.zend ? "zend_extension" : "extension", extension.library);
}

// Compares the library's name and not the raw value, and deletes each line that matches, so
// duplicates go as well.
void RemoveLines(const std::string& file, const ExtensionDesc& extension) {
  if (!axo_file::Exists(file)) return;
  php::KeepForUndo(file);
  php::ForEachLine(INIFile::Config(file, false), [&](misc_cf::DataSet& line) {
    if (php::IsExtensionLine(line.name.Str()) && php::LibraryName(line.value.Str()) == extension.library) line.Delete();
  });
}

/// The package's own file, which lost its line when the extension was switched off. Jobs read it, too.
std::string PackagesFile(const std::string& folder, const ExtensionDesc& extension) {
  // For "curl.so" the end is "-curl.ini", which fits "20-curl.ini". Just links count, hence
  // NoFollow; a plain file with such a name is passed over.
  const std::string end = "-" + str::CGetWord(extension.library, '.') + ".ini";
  for (axo_file::Dir dir(folder); dir.Read();)
    if (dir.name().ends_with(end) && dir.Info(axo_file::NoFollow).IsLink()) return dir.FullName();
  return {};
}

/// PHP reads the panel's file after those of the packages. What these need moves to files that are read earlier.
void SortByWeight(const std::string& file, const Extensions& known, const php::ExtPrios& prios) {
  AXO_DEBUG(logger, "Sort extensions by priority in '%s'", file.c_str());
  std::multiset<php::WeightAsc::Entry, php::WeightAsc> sorted;
  const auto line = INIFile::Get<misc_cf::MultiOption>(file, false);
  for (line->First(); !line->Eof(); line->Next()) {
    // Other settings in the file stay where they are.
    if (!php::IsExtensionLine(line->name.Str())) continue;
    const std::string library = php::LibraryName(line->value.Str());
    // The extensions are keyed by name while a line knows just its library, hence the search
    // through the values.
    const auto found = std::ranges::find(known, library, [](const auto& entry) { return entry.second.library; });
    if (!library.empty()) {
      // A library that isn't among the known ones keeps its line, since it has no name to look up
      // a weight by. A line with no library at all is deleted below and not written again.
      if (found == known.end()) continue;
      const auto weight = prios.priorities.find(found->first);
      // With that hint it comes before the others of its weight.
      sorted.emplace_hint(sorted.begin(), found->first,
                          weight == prios.priorities.end() ? prios.default_priority : weight->second);
    }
    line->Delete();
  }
  const auto [folder, name] = SplitPath(file);
  // The names come from `known`, so the lookup by at() below can't fail.
  for (const auto& [extension, weight] : sorted) {
    const std::string target =
        weight == prios.default_priority ? file : ConcatPath(folder, php::WeightPrefix(weight) + name);
    AXO_DEBUG(logger, "'%s' ini_name '%s'", extension.c_str(), target.c_str());
    AddLine(target, known.at(extension));
  }
}

}  // namespace

void NativeExtensions::ReadExtensionList(const php::ConfExts& configured, const std::string& default_ini,
                                         const StringMap&, Extensions& out) const {
  AXO_DEBUG(logger, "Read native PHP extensions from xml");
  const StringVector prefixes = Prefixes();
  // The quotes belong to the pattern. On Red Hat it reads '^(panvera-pkg-phpext-|php-).*$'.
  const std::string pattern = "'^(" + str::Join(prefixes, "|") + ").*$'";
  const auto files = GetPkgContents(pattern);
  std::string listed;
  php::PkgInfo("list -i", pattern, listed);
  const StringVector installed = Lines(listed);

  StringVector offered;
  extension::LoadXml(extension::ForThisSystem("phpext"), offered, extension::Offers);
  for (const auto& package : offered) {
    ExtensionDesc extension;
    extension.package = package;
    extension.state = std::ranges::count(installed, package) ? ExtensionDesc::Installed : ExtensionDesc::Uninstalled;
    // Without an installed package or its list of files no library is known, so the entry goes
    // under the package's short name, with library and ini file left empty.
    if (extension.state == ExtensionDesc::Uninstalled || !files.contains(package)) {
      out[WithoutPrefix(package, prefixes)] = extension;
      continue;
    }
    for (const auto& library : GetSoNames(files.at(package), values.ext_dir + "/")) {
      // A library that an earlier package has already brought keeps its first entry.
      if (FindExtByLib(library, out)) continue;
      const auto line = configured.find(library);
      // The drivers of PDO are loaded after what they drive.
      const std::string own =
          library.starts_with("pdo") ? php::GetConfdPathByIni(values.server_ini, "pdo_panvera.ini") : default_ini;
      extension.library = library;
      // A line found in the configuration decides on the kind and the file; without one, the
      // extension counts as an ordinary one and gets the file chosen above.
      extension.zend = line != configured.end() && line->second.zend;
      extension.ini_file = line != configured.end() ? line->second.ini_file : own;
      AXO_DEBUG(logger, "\tPHP extension '%s', library '%s', ini file '%s'", package.c_str(), library.c_str(),
                extension.ini_file.c_str());
      out[NameByLib(library)] = extension;
    }
  }
}

void NativeExtensions::ReadProcessingStatus(Extensions& extensions) const {
  for (auto& [name, extension] : extensions) {
    // The state is set to Installing within the loop over programs, but the second one is still
    // asked, so its failure isn't missed.
    if (extension.state != ExtensionDesc::Installed && extension.state != ExtensionDesc::Uninstalled) continue;
    for (const char* program : {Installer, Remover}) {
      const std::string status = axo_task::GetInfo(program, extension.package, Queue)["status"];
      // A waiting or running removal shows as Installing, too: this one state stands for both
      // kinds of task.
      if (status == "PRE" || status == "RUN") extension.state = ExtensionDesc::Installing;
      extension.failed |= status == "ERR";
    }
  }
}

// The later wish wins: installing cancels a removal of the same name, and UninstallExtension does
// the reverse.
void NativeRootWriter::InstallExtension(const std::string& name, const ExtensionDesc& extension) {
  to_install.emplace(name, extension);
  to_remove.erase(name);
}

// One package may hold several libraries: when "mysqli" and "pdo_mysql" come from the same one,
// removing either disables both.
void NativeRootWriter::UninstallExtension(const std::string& name, const ExtensionDesc& extension) {
  // With a line for a library that is gone PHP would complain at every start.
  for (const auto& [other, desc] : Known())
    if (desc.package == extension.package && desc.enabled) DisableExtension(other, desc);
  to_remove.emplace(name, extension);
  to_install.erase(name);
}

void NativeRootWriter::ProcessExtsOnPost(const php::CgiMainValues& main, const Extensions& known,
                                         const Extensions& enable, const Extensions& disable) {
  for (const auto& [mode, ini] : modes) {
    const std::string folder = php::GetConfdPathByIni(ini, main.confd_name), own = ConcatPath(folder, php::OwnIni);
    const auto file = [&](const ExtensionDesc& extension) {
      // Carries the place over to the mode at hand. A line in the main php.ini belongs in this
      // mode's php.ini; one in "conf.d/panvera.ini" goes to the file of that name in this mode's
      // folder.
      return extension.ini_file == main.server_ini ? ini : ConcatPath(folder, SplitPath(extension.ini_file).second);
    };
    bool unsorted = false;
    for (const auto& [name, extension] : enable) {
      // The package's own file is preferred, so that the extension is loaded at the place in the
      // order that its package chose.
      const std::string packages = PackagesFile(folder, extension);
      const std::string target = packages.empty() ? file(extension) : packages;
      AddLine(target, extension);
      // Sorting is needed just when a line was really added to the panel's file; AddLine writes
      // nothing for an empty library.
      unsorted |= target == own && !extension.library.empty();
    }
    // Must come before the sorting, which may move lines to other files, where RemoveLines would
    // not look for them.
    for (const auto& [name, extension] : disable) RemoveLines(file(extension), extension);
    if (unsorted) SortByWeight(own, known, php::GetPrios(version));
  }
  // Every user has a copy of the php.ini.
  const auto in_main = [&](const auto& entry) { return entry.second.ini_file == main.server_ini; };
  if (std::ranges::any_of(disable, in_main)) php::MergeUserINIs(version);
}

void NativeRootWriter::onPost() {
  // What a job calls today is the day that the sites have. It has no other settings in common with them.
  const std::string zone = "date.timezone", cgi = modes.at("cgi"), jobs = str::Replace(cgi, "/cgi/", "/cli/");
  const StringMap values = ValuesFor("cgi");
  if (jobs != cgi && axo_file::Exists(jobs) && (values.contains(zone) || drop_params.contains(zone)))
    php::INIDirWriter{jobs, "conf.d"}.UpdateParam(zone, values.contains(zone) ? values.at(zone) : "",
                                                  drop_params.contains(zone));

  // All packages are checked before the first task is requested, so a refusal leaves none of them
  // half removed.
  for (const auto& [name, extension] : to_remove) RefuseNeeded(extension.package);
  for (const auto& [name, extension] : to_remove) StartTask(Remover, {extension.package});
  for (const auto& [name, extension] : to_install) StartTask(Installer, {extension.package, "panveranode"});
}

}  // namespace tvopriv_php_native
