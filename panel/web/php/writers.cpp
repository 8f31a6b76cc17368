/*
 * Collects changes of PHP directives and extensions, and writes them together when Post is called.
 * The setters check and record: a directive is either to be set or to be dropped, whichever was
 * asked last. The server's writer then edits the php.ini of each mode and the folder beside it,
 * the user's writer his own ini file and the section of his pool. Post takes the lock on the web
 * configuration before it writes, and ini files are kept for undo before their directives change.
 * The restart of the web server is left to the commit.
 */
#include <libaxo/axofile.h>
#include <tvoapi/misc_cf.h>
#include <tvocommonbase/safethread.h>
#include <web/php/cache.h>
#include <web/php/extensions.h>
#include <web/php/fpm.h>
#include <web/php/ini.h>
#include <web/php/log.h>
#include <web/php/readers.h>
#include <web/php/rules.h>
#include <web/php/server_report.h>
#include <web/php/user_env.h>
#include <web/php/writers.h>
#include <web/web_server.h>

namespace php {
namespace {

using misc_cf::INIFile;

/// Changes or removes the line of that name; false when there is none.
bool UpdateLine(misc_cf::DataSet& lines, const std::string& name, const std::string& value, bool drop) {
  // The loop goes on after a match: a name may stand on several lines, and the last one left with
  // the old value would win.
  bool found = false;
  for (lines.First(); !lines.Eof(); lines.Next()) {
    if (lines.name.Str() != name) continue;
    found = true;
    if (drop) {
      AXO_DEBUG(logger, "---- found '%s' = '%s', dropping it", name.c_str(), lines.value.Str().c_str());
      lines.Delete();
    } else {
      AXO_DEBUG(logger, "---- found '%s' = '%s', setting to '%s'", name.c_str(), lines.value.Str().c_str(),
                value.c_str());
      lines.value.Set(value);
      lines.Post();
    }
  }
  return found;
}

/// The same for the first section that has it, or else for the lines before all sections.
bool UpdateFile(const std::string& path, const std::string& name, const std::string& value, bool drop) {
  // A file without the directive is left before it is kept for undo or opened for a change.
  if (!ReadDirectives(INIFile::Config(path, false)).contains(name)) return false;
  KeepForUndo(path);
  const ConfRef conf = INIFile::Config(path, false);
  const auto section = conf.Get<misc_cf::Section>();
  for (section->First(); !section->Eof(); section->Next())
    if (UpdateLine(section->lines, name, value, drop)) return true;
  return UpdateLine(*conf.Get<misc_cf::MultiOption>(), name, value, drop);
}

/// The section of one user in the file of his pool. Without that section nothing is written.
struct FpmINIWriter {
  void UpdateParam(const std::string& key, const std::string& value, bool drop) const {
    const auto pool = conf.Get<misc_cf::Section>();
    // The order of the conditions does the work: find the section, change a line that is there,
    // and add one only if there was none and the value is to be set.
    if (pool->Find(section) && !UpdateLine(pool->lines, key, value, drop) && !drop) pool->lines.Set(key, value);
  }

  ConfRef conf;
  std::string section;
};

void RestartWebOnCommit() {
  new axo_job::CallOnCommit("web.restart", "");
}

// Needs and NeededBy follow the same relation in opposite directions: if a needs b, Needs of a has
// b, and NeededBy of b has a.
StringSet Needs(const std::string& version, const std::string& extension) {
  StringSet names;
  GetDependsOn(version, extension, names);
  return names;
}

StringSet NeededBy(const std::string& version, const std::string& extension) {
  StringSet names;
  GetDepenent(version, extension, names);
  return names;
}

}  // namespace

void INIDirWriter::UpdateParam(const std::string& name, const std::string& value, bool drop) const {
  bool found = UpdateFile(ini, name, value, drop);
  // Also when php.ini has it: these are read later, and would win.
  StringSet files;
  GetIniFiles(GetConfdPathByIni(ini, confd), files);
  for (const auto& file : files) {
    AXO_DEBUG(logger, "-- checking '%s'", file.c_str());
    // In a linked file the line is dropped even when a value is to be set, and does not count as
    // found. Unless php.ini or an unlinked file had the directive, the value then goes to the
    // panel's section below.
    const bool linked = axo_file::Info(file, axo_file::NoFollow).IsLink();
    if (UpdateFile(file, name, value, drop || linked) && !linked) found = true;
  }
  if (found || drop) return;
  KeepForUndo(ini);
  INIFile::Get<misc_cf::Section>(ini, false)->Get(OwnSection).lines.Set(name, value);
}

// ---- Both writers

void CgiBasedWriter::SetParam(const std::string& name, const ParamValues& values) {
  // Works on a copy, so that nothing recorded has changed yet if IniValue throws for one of the
  // modes.
  ParamValues written = values;
  for (auto& [mode, value] : written) value.value = IniValue(name, value.value, trusted_);
  set_params[name] = written;
  drop_params.erase(name);
}

void CgiBasedWriter::DropParam(const std::string& name) {
  CheckDirectiveName(name);
  drop_params.insert(name);
  set_params.erase(name);
}

StringMap CgiBasedWriter::ValuesFor(const std::string& mode) const {
  StringMap result;
  // A directive without a value for this mode is left out. If memory_limit has one for cgi alone,
  // the result for fpm is empty, though set_params is not.
  for (const auto& [name, values] : set_params)
    if (const auto found = values.find(mode); found != values.end()) result[name] = found->second.value;
  return result;
}

void CgiBasedWriter::WillEnable(const std::string& name, const ExtensionDesc& extension) {
  enable_exts.emplace(name, extension);
  disable_exts.erase(name);
}

void CgiBasedWriter::WillDisable(const std::string& name, const ExtensionDesc& extension) {
  disable_exts.emplace(name, extension);
  enable_exts.erase(name);
}

void CgiBasedWriter::WillDisableDependents(const std::string& name, const Extensions& known) {
  for (const auto& dependent : NeededBy(version, name)) {
    const auto found = known.find(dependent);
    if (found == known.end()) continue;
    // Comes before the check for enabled: a dependent that is off now, but was to be enabled by an
    // earlier call, must not come on without what it needs.
    enable_exts.erase(dependent);
    if (!found->second.enabled) continue;
    // A user cannot take out a dependent that is not his own, so the whole request fails. The
    // error names the extension he asked for, not the dependent.
    if (!trusted_ && !found->second.user_included) throw axo_err::Error("ext", "user_suspend", name);
    AXO_DEBUG(logger, "Disable '%s' extension due to it depends on '%s'", dependent.c_str(), name.c_str());
    disable_exts.insert(*found);
  }
}

void CgiBasedWriter::RefuseConflicts(const std::string& name, const Extensions& known) const {
  Conflicts conflicts;
  GetConflicts(version, conflicts);
  CheckConflicts(name, enable_exts, conflicts, false);
  CheckConflicts(name, known, conflicts, true);
}

// ---- The server

const Extensions& CgiBasedRootWriter::Known() const {
  CheckAndFillRootExts(version, modes);
  return GetCachedExtensions(version, RootOwner);
}

void CgiBasedRootWriter::EnableExtension(const std::string& name, const ExtensionDesc& extension) {
  WillEnable(name, extension);
  const Extensions& known = Known();
  for (const auto& needed : Needs(version, name)) {
    const auto found = known.find(needed);
    if (found == known.end()) continue;
    // Also for one that is enabled already, since an earlier call may have marked it to be
    // disabled.
    disable_exts.erase(needed);
    if (found->second.enabled) continue;
    AXO_DEBUG(logger, "Enable '%s' extension due to '%s' depends on it", needed.c_str(), name.c_str());
    enable_exts.insert(*found);
  }
  RefuseConflicts(name, known);
}

void CgiBasedRootWriter::DisableExtension(const std::string& name, const ExtensionDesc& extension) {
  WillDisable(name, extension);
  WillDisableDependents(name, Known());
}

void CgiBasedRootWriter::InstallExtension(const std::string&, const ExtensionDesc&) {
  throw axo_err::Access("function", "phpextensions.install");
}

void CgiBasedRootWriter::UninstallExtension(const std::string&, const ExtensionDesc&) {
  throw axo_err::Access("function", "phpextensions.uninstall");
}

/// False when there was nothing to write.
bool CgiBasedRootWriter::PostMode(const std::string& mode, const CgiMainValues& main) const {
  const StringMap values = ValuesFor(mode);
  // Values belong to a mode, but drops do not: a single dropped name makes every mode write, even
  // one without values.
  if (values.empty() && drop_params.empty()) return false;
  const INIDirWriter writer{modes.at(mode), main.confd_name};
  for (const auto& name : drop_params) {
    AXO_DEBUG(logger, "INIDirWriter DropParam('%s')", name.c_str());
    writer.UpdateParam(name, "", true);
  }
  for (const auto& [name, value] : values) {
    AXO_DEBUG(logger, "INIDirWriter SetParam('%s', '%s')", name.c_str(), value.c_str());
    writer.UpdateParam(name, value, false);
  }
  // Only now, with all lines of this mode in place, does PHP see the file as it will be used.
  CheckServerConfig(version, writer.ini);
  if (mode == "cgi") MergeUserINIs(version);
  return true;
}

void CgiBasedRootWriter::Post() {
  const CgiMainValues main = GetCgiMainValues(version);
  web::LockConfig();
  NoteServerChange(version);
  bool changed = false;
  // The operator |= does not stop early as || would, so the later modes are written even after one
  // has reported a change.
  for (const auto& [mode, ini] : modes) changed |= PostMode(mode, main);
  if (!enable_exts.empty() || !disable_exts.empty()) {
    // Called once for the version, not for each mode as PostMode is.
    ProcessExtsOnPost(main, Known(), enable_exts, disable_exts);
    changed = true;
  }
  // A version that serves fpm comes here even if nothing was written; any other one needs both a
  // change and a php.ini for fpm.
  if (duty.contains("fpm") || (changed && modes.contains("fpm"))) FpmReloadCheck(version);
  if (changed) RestartWebOnCommit();
  onPost();
}

// ---- A user

CgiBasedUserWriter::CgiBasedUserWriter(const std::string& version, const StringSet& modes, const UserCursor& user,
                                       const std::string& fpm_conf)
    : CgiBasedWriter(version, false), modes_(modes), user_(user), fpm_conf_(fpm_conf) {
  modes_.erase("apache");
}

const Extensions& CgiBasedUserWriter::Known() const {
  CheckAndFillUserExts(user_, version);
  return GetCachedExtensions(version, user_->Name);
}

void CgiBasedUserWriter::DropParam(const std::string& name) {
  StringMap defaults;
  GetDefaultCgiParams(user_, defaults);
  const auto initial = defaults.find(name);
  // Without a default, a plain removal will do. Otherwise the default is recorded as a value to be
  // set, so the name ends in set_params and not in drop_params.
  if (initial == defaults.end()) return CgiBasedWriter::DropParam(name);

  Params params;
  CgiBasedUserReader(version, modes_, user_, fpm_conf_).ListParams(params);
  if (!params.contains(name)) return;
  ParamValues values;
  // Modes where the value is the administrator's or a domain's get none. If cgi has the user's own
  // value and fpm the administrator's, only cgi is set back to the default.
  for (const auto& [mode, value] : params[name].values)
    if (value.state != ValueState::AdminValue && value.state != ValueState::DomainValue)
      values[mode].SetValue(initial->second);
  SetParam(name, values);
}

void CgiBasedUserWriter::EnableExtension(const std::string& name, const ExtensionDesc& extension) {
  if (extension.zend) throw axo_err::Error("ext", "user_resume_zend", name);
  WillEnable(name, extension);
  const Extensions& known = Known();
  // Nothing is enabled along with it, as the server's writer would do; the relations are checked
  // in both directions instead.
  ThrowOnDeps(name, known, Needs(version, name));
  ThrowOnDeps(name, known, NeededBy(version, name));
  RefuseConflicts(name, known);
}

void CgiBasedUserWriter::DisableExtension(const std::string& name, const ExtensionDesc& extension) {
  if (!extension.user_included) throw axo_err::Error("ext", "user_suspend", name);
  WillDisable(name, extension);
  WillDisableDependents(name, Known());
}

void CgiBasedUserWriter::InstallExtension(const std::string&, const ExtensionDesc&) {
  throw axo_err::Access("function", "install_php_extension");
}

void CgiBasedUserWriter::UninstallExtension(const std::string& name, const ExtensionDesc& extension) {
  InstallExtension(name, extension);
}

void CgiBasedUserWriter::TestCgi() const {
  // Builds the lines as text, such as "memory_limit = 256M", so that PHP can try them while the
  // user's file is still untouched.
  std::string lines;
  for (const auto& [name, value] : CgiValues()) lines += name + " = " + value + "\n";
  for (const auto& [name, extension] : enable_exts) lines += "extension = " + extension.library + "\n";
  // Taking out is always allowed: it may be the way back from a file that PHP refuses.
  if (!lines.empty()) TestNewLines(user_, ObtainPhpCGIEnv(user_, version, obtain), lines);
}

void CgiBasedUserWriter::PostCgi() const {
  const PHPEnvParams env = ObtainPhpCGIEnv(user_, version, obtain);
  const StringMap values = CgiValues();
  StringSet unloaded;
  for (const auto& [name, extension] : disable_exts) unloaded.insert(extension.library);
  // Picks the lines to leave out of the user's file. Names about to be set go too, since they are
  // written anew below. Lines of extensions are told apart by their library, because the name
  // before the equals sign is the same for several.
  const auto goes = [&](const std::string& name, const std::string& value) {
    return drop_params.contains(name) || values.contains(name) ||
           (IsExtensionLine(name) && unloaded.contains(LibraryName(value)));
  };
  const auto own = EditUserDotIni(user_, env, goes).Get<misc_cf::MultiOption>();
  for (const auto& [name, value] : values) own->Set(name, value);
  for (const auto& [name, extension] : enable_exts) own->Set("extension", extension.library);
  UpdateFromMainINI(user_, env);

  if (!values.empty() || !drop_params.empty() || !enable_exts.empty() || !disable_exts.empty()) RestartWebOnCommit();
}

void CgiBasedUserWriter::PostFpm() const {
  const StringMap values = ValuesFor("fpm");
  if (values.empty() && drop_params.empty()) return;
  const std::string pool = GetUserFPMPath(user_, version);
  KeepForUndo(pool);
  const FpmINIWriter writer{INIFile::Config(pool, false), user_->Name};
  // In the file of a pool a directive is wrapped, as in php_value[memory_limit], so the bare name
  // would not be found.
  for (const auto& name : drop_params) writer.UpdateParam("php_value[" + name + "]", "", true);
  for (const auto& [name, value] : values) writer.UpdateParam("php_value[" + name + "]", value, false);
  TestPool(version, pool);
  // A parked pool is written and tested like an active one, but nothing running reads it, so there
  // is nothing to reload.
  if (pool == GetActiveFPMPath(user_->Name, version)) FpmReloadCheck(version);
}

void CgiBasedUserWriter::Post() {
  // Stands before the lock and all writing: lines that PHP refuses end the request here.
  if (modes_.contains("cgi")) TestCgi();
  web::LockConfig();  // also keeps his pool where it is
  NoteUserChange(user_, version);
  if (modes_.contains("cgi")) PostCgi();
  if (modes_.contains("fpm")) PostFpm();
}

}  // namespace php
