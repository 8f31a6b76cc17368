#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <tvoapi/misc_cf.h>
#include <web/php/alt.h>
#include <web/php/ini.h>
#include <web/php/log.h>
#include <web/php/rules.h>

namespace tvopriv_php_alt {
namespace {

using php::logger;

std::string FileName(const std::string& path) {
  return axo_file::SplitPath(path).second;
}

void Link(const std::string& file, const std::string& link) {
  AXO_LOG(logger, EXTINFO, "Creating symlink '%s'->'%s'", file.c_str(), link.c_str());
  if (link == file) {
    AXO_LOG(logger, WARNING, "Incorrent extension ini path '%s'", file.c_str());
    return;
  }
  new axo_job::SymLink(file, link);
}

/// Debian's packages write it into their files, and name their own links so: what others build on is loaded first.
std::string PackagesPrefix(const std::string& file) {
  const std::string text = axo_file::Read(file), mark = "; priority=";
  const size_t at = text.find(mark);
  return at == text.npos ? "" : php::WeightPrefix(static_cast<int>(str::Int(text.substr(at + mark.size()))));
}

/// Removes the links to files of that name, also those that were made by hand.
void Unlink(const std::string& folder, const std::string& name) {
  StringSet links;
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (dir.Info(axo_file::NoFollow).IsLink() && FileName(axo_file::ReadLink(dir.FullName())) == name)
      links.insert(dir.FullName());
  for (const auto& link : links) {
    AXO_LOG(logger, EXTINFO, "Removing '%s'", link.c_str());
    new axo_job::RemoveFile(link);
  }
}

}  // namespace

void AltExtensions::ReadFile(const std::string& file, const StringMap& subst, php::Extensions& out) {
  const auto line = misc_cf::INIFile::Get<misc_cf::MultiOption>(file, false);
  for (line->First(); !line->Eof() && !php::IsExtensionLine(line->name.Str());) line->Next();
  if (line->Eof()) {
    AXO_LOG(logger, WARNING, "Failed to process '%s' - no extension directive found", file.c_str());
    return;
  }
  php::ExtensionDesc extension;
  extension.state = php::ExtensionDesc::Shipped;
  extension.zend = str::Lower(line->name.Str()) == "zend_extension";
  extension.library = php::LibraryName(line->value.Str());
  extension.ini_file = file;
  AXO_DEBUG(logger, "Check extension lib '%s'", extension.library.c_str());
  if (FindExtByLib(FileName(extension.library), out)) return;

  std::string name = str::Lower(FileName(file));
  str::RGetWord(name, '.');
  if (subst.contains(name)) name = subst.at(name);
  AXO_DEBUG(logger, "\tExtension '%s' found by lib", name.c_str());
  out[name] = extension;
}

void AltExtensions::ReadExtensionList(const php::ConfExts&, const std::string&, const StringMap& subst,
                                      php::Extensions& out) const {
  const std::string folder = php::GetConfdPathByIni(values.server_ini, "mods-available");
  AXO_DEBUG(logger, "Checking available extensions in '%s'", folder.c_str());
  if (const axo_file::Info info(folder, axo_file::IgnoreMissed); info.IsMissed() || !info.IsDir())
    AXO_LOG(logger, WARNING, "Available extensions ini dir '%s' does not exists", folder.c_str());
  StringSet files;
  php::GetIniFiles(folder, files);
  for (const auto& file : files) {
    try {
      ReadFile(file, subst, out);
    } catch (const std::exception&) {
      AXO_LOG(logger, WARNING, "Failed to process '%s'", file.c_str());
    }
  }
}

void AltRootWriter::ProcessExtsOnPost(const php::CgiMainValues& main, const php::Extensions&,
                                      const php::Extensions& enable, const php::Extensions& disable) {
  const std::string folder = php::GetConfdPathByIni(main.server_ini, main.confd_name);
  const auto& weights = php::GetPrios(version).priorities;
  for (const auto& [name, extension] : enable) {
    const std::string& file = extension.ini_file;
    const std::string prefix = weights.contains(name) ? php::WeightPrefix(weights.at(name)) : PackagesPrefix(file);
    Link(file, axo_file::ConcatPath(folder, prefix + FileName(file)));
  }
  for (const auto& [name, extension] : disable) Unlink(folder, FileName(extension.ini_file));
}

}  // namespace tvopriv_php_alt
