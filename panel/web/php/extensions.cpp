#include <libaxo/axofile.h>
#include <libaxo/axofile_kept.h>
#include <libaxo/axostr.h>
#include <tvoapi/misc_cf.h>
#include <web/php/cache.h>
#include <web/php/extensions.h>
#include <web/php/ini.h>
#include <web/php/log.h>
#include <web/php/report.h>
#include <web/php/rules.h>
#include <web/php/user_env.h>

#include <algorithm>

namespace php {
namespace {

using enum ExtensionDesc::State;

constexpr char Ioncube[] = "ioncube_loader_lin";

/// Once such a one is switched off no line tells any more that "extension" won't load it.
bool IsZendOnly(const std::string& name) {
  return StringSet{"opcache", "xdebug", "zendguardloader", "zendoptimizer"}.contains(name) ||
         name.starts_with("ioncube");
}

void MarkLoaded(const ConfExts& configured, const std::string& name, ExtensionDesc& extension) {
  auto found = configured.find(extension.library);
  if (found == configured.end() && name == "ioncube") found = configured.find(LibraryName(Ioncube));
  extension.enabled = found != configured.end();
  extension.zend = extension.enabled ? found->second.zend : extension.zend || IsZendOnly(name);
}

}  // namespace

std::string LibraryName(const std::string& value) {
  const std::string name = Dequote(value);
  return name.empty() || name.ends_with(".so") ? name : name + ".so";
}

std::string WeightPrefix(int weight) {
  return str::Format("%02d-", weight);
}

std::string ExtensionReader::NameByLib(const std::string& library) {
  return str::CGetWord(str::Lower(library), '.');
}

bool ExtensionReader::FindExtByLib(const std::string& library, const Extensions& extensions) {
  const std::string name = NameByLib(library), lower = str::Lower(library);
  return extensions.contains(name.starts_with(Ioncube) ? "ioncube" : name) ||
         std::ranges::any_of(extensions, [&](const auto& entry) { return str::Lower(entry.second.library) == lower; });
}

void ExtensionReader::FindExtensions(const StringSet& files, ConfExts& out) {
  for (const auto& file : files) {
    ForEachLine(misc_cf::INIFile::Config(file, false), [&](misc_cf::DataSet& line) {
      const std::string name = line.name.Str(), library = IsExtensionLine(name) ? LibraryName(line.value.Str()) : "";
      if (!library.empty()) out[library] = {str::Lower(name) == "zend_extension", file};
    });
  }
}

void ExtensionReader::ReadIncExt(Extensions& out, const StringMap& subst) const {
  AXO_DEBUG(logger, "Get compiled modules");
  static axo_file::Kept known;
  const StringVector read_at_start = {values.cgi_bin, values.server_ini, values.ext_dir,
                                      GetConfdPathByIni(values.server_ini, values.confd_name)};
  StringVector lines;
  str::Split(known.Get(values.cgi_bin, read_at_start,
                       [this](std::string& text) {
                         Answer answer = RunPhp(RootOwner, {values.cgi_bin, "-m"});
                         if (!answer.ok) throw axo_err::Unavailable("php_getmodule", "");
                         text = std::move(answer.text);
                         return true;
                       }),
             "\n", lines);
  bool begun = false;
  for (const auto& line : lines) {
    if (line.empty() || line.find("warning") != std::string::npos) continue;
    begun |= line.starts_with('[');
    std::string name = str::Lower(line);
    if (!begun || line.starts_with('[') || name.starts_with("the ioncube")) continue;
    if (subst.contains(name)) name = subst.at(name);
    if (FindExtByLib(name + ".so", out)) continue;
    AXO_DEBUG(logger, "\tCompiled module '%s' found", name.c_str());
    out[name].enabled = true;
  }
}

void ExtensionReader::ReadOtherExt(Extensions& out) const {
  AXO_DEBUG(logger, "Reading distributed extensions");
  if (values.ext_dir.empty()) return;
  AXO_DEBUG(logger, "Scanning extensions dir '%s'", values.ext_dir.c_str());
  for (axo_file::Dir dir(values.ext_dir, axo_file::IgnoreMissed); dir.Read();) {
    if (!dir.HasExt(".so") || FindExtByLib(dir.name(), out)) continue;
    if (const auto info = dir.Info(axo_file::IgnoreMissed); info.IsMissed() || !info.IsFile()) continue;
    AXO_DEBUG(logger, "\tUnknown extension library found: '%s'", dir.name().c_str());
    out[NameByLib(dir.name())].state = Shipped;
    out[NameByLib(dir.name())].library = dir.name();
  }
}

void ExtensionReader::ReadExtensions(Extensions& out) const {
  StringMap subst;
  GetPHPExtensionsSubst(subst);
  StringSet files{values.server_ini};
  GetIniFiles(GetConfdPathByIni(values.server_ini, values.confd_name), files);
  ConfExts configured;
  FindExtensions(files, configured);
  const std::string default_ini = GetConfdPathByIni(values.server_ini, OwnIni);

  ReadExtensionList(configured, default_ini, subst, out);
  // What the panel has switched on would pass for a part of the program, and could never be switched off again.
  for (const auto& [library, line] : configured) {
    if (!line.ini_file.ends_with(OwnIni) || library.starts_with('/') || FindExtByLib(library, out)) continue;
    out[NameByLib(library)] = {.state = Shipped, .library = library, .package = "", .ini_file = line.ini_file};
  }
  ReadIncExt(out, subst);
  ReadOtherExt(out);
  ReadProcessingStatus(out);

  for (auto& [name, extension] : out) {
    if (extension.state != Compiled && extension.state != Uninstalled) MarkLoaded(configured, name, extension);
    if (extension.state != Installed && extension.ini_file.empty()) extension.ini_file = default_ini;
  }
}

void CheckAndFillRootExts(const std::string& version, const StringMap&) {
  if (!GetCachedExtensions(version, RootOwner).empty()) return;
  Extensions all;
  GetExtensionReader(version)->ReadExtensions(all);
  GetCachedExtensions(version, RootOwner) = std::move(all);
}

void CheckAndFillUserExts(const UserCursor& user, const std::string& version) {
  if (!GetCachedExtensions(version, user->Name).empty()) return;
  CheckAndFillRootExts(version, {});
  Extensions all = GetCachedExtensions(version, RootOwner);
  const PHPEnvParams env = ObtainPhpCGIEnv(user, version, obtain);
  const auto line = GetUserDotIni(env).Get<misc_cf::MultiOption>();
  for (line->First(); !line->Eof(); line->Next()) {
    const std::string library = LibraryName(line->value.Str());
    if (!IsExtensionLine(line->name.Str()) || library.empty()) continue;
    const auto found = std::ranges::find(all, library, [](const auto& entry) { return entry.second.library; });
    if (found == all.end()) continue;
    ExtensionDesc& extension = found->second;
    if (extension.zend || extension.enabled || (extension.state != Shipped && extension.state != Installed)) continue;
    AXO_DEBUG(logger, "User enabled extension: '%s'", found->first.c_str());
    extension.ini_file = env.ini;
    extension.enabled = extension.user_included = true;
  }
  GetCachedExtensions(version, user->Name) = std::move(all);
}

}  // namespace php
