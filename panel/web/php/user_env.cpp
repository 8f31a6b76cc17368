#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <sys/statvfs.h>
#include <tvoapi/action.h>
#include <tvoapi/misc_cf.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/safethread.h>
#include <tvocommonbase/user_quota.h>
#include <tvodb/tvodb.h>
#include <unistd.h>
#include <web/php/cgi_modules.h>
#include <web/php/fpm.h>
#include <web/php/ini.h>
#include <web/php/log.h>
#include <web/php/report.h>
#include <web/php/user_env.h>
#include <web/web_server.h>

#include <algorithm>
#include <atomic>
#include <system_error>
#include <thread>

namespace php {
namespace {

using axo_file::ConcatPath;
using axo_file::safe::File;
using axo_file::safe::Folder;

constexpr char Wrapper[] = "php", Ini[] = "php.ini", DotIni[] = ".php.ini";
constexpr char Template[] = "etc/templates/php.ini";
constexpr char ServerNote[] = "php.merge", UserNote[] = "php.user";
constexpr std::int64_t LargestIni = 1 << 20;
constexpr size_t Helpers = 7;

axo_file::Attrs His(const UserCursor& user, int mode) {
  return axo_file::Attrs(mode, user->Uid, user->Gid);
}

bool IsHis(const UserCursor& user, const axo_file::Info& entry) {
  return !entry.IsMissed() && entry.Owner() == His(user, 0).owner();
}

/// Refuses what root shouldn't read for the folder's owner: too much, or a further name of somebody else's file.
void CheckUserFile(const Folder& folder, const std::string& name, const axo_file::Info& file) {
  if (file.IsMissed() || !file.IsFile() || file.Size() > LargestIni ||
      (file.HardLinkCount() > 1 && file.Owner() != folder.Info().Owner()))
    throw axo_file::Fail("open", ConcatPath(folder.name(), name));
}

/// Empty for a missing one.
std::string ReadUserFile(const Folder& folder, const std::string& name) {
  const File file = folder.GetFile(name);
  if (!file) return {};
  const auto info = file.Info();
  CheckUserFile(folder, name, info);
  std::string text(static_cast<size_t>(info.Size()), '\0');  // not to its end: he can make it grow meanwhile
  if (pread(file.fd(), text.data(), text.size(), 0) != info.Size())
    throw axo_file::Fail("read", ConcatPath(folder.name(), name));
  return text;
}

ConfRef OpenUserFile(const Folder& folder, const std::string& name) {
  CheckUserFile(folder, name, folder.Info(name));
  return misc_cf::INIFile::Config(folder, name, false);
}

/// Never through a link. Empty for a missing one.
Folder OpenFolder(const Folder& parent, const std::string& name) {
  const auto entry = parent.Info(name);
  if (entry.IsMissed()) return {};
  const Folder folder = entry.IsDir() ? parent.GetFolder(name) : Folder();
  if (!folder || !folder.Info().IsSame(entry)) throw axo_file::Fail("open", ConcatPath(parent.name(), name));
  return folder;
}

// ---- Making what is missing

Folder ObtainHomeFolder(const UserCursor& user, const Folder& home, const std::string& bin) {
  if (home.Info("bin-tmp").IsMissed()) new axo_job::safe::CreateDir(home, "bin-tmp", His(user, 0700));
  if (home.Info("tmp").IsMissed()) new axo_job::safe::SymLink(home, "tmp", "bin-tmp", His(user, -1));
  if (home.Info(bin).IsMissed()) new axo_job::safe::CreateDir(home, bin, His(user, 0751));
  return OpenFolder(home, bin);
}

void ObtainDotIni(const UserCursor& user, const Folder& home, const Folder& folder) {
  if (const auto entry = folder.Info(DotIni); !entry.IsMissed()) return CheckUserFile(folder, DotIni, entry);
  std::string text;
  if (cgi_modules->contains(Native)) {
    // His settings come along to another version; its extensions are others.
    const auto loads = [](const std::string& name, const std::string&) { return IsExtensionLine(name); };
    if (const Folder system = OpenFolder(home, GetCgiMainValues(Native).bin_folder))
      text = ServerIni::Without(ReadUserFile(system, DotIni), loads);
  }
  if (text.empty()) {
    StringMap values;
    GetDefaultCgiParams(user, values);
    for (const auto& [name, value] : values) text += name + " = " + value + "\n";
  }
  new axo_job::safe::CreateFile(folder, DotIni, text, His(user, 0400));
}

/// `made` gets the parameters that tell other modules what is new.
Folder ObtainSecureFolder(const UserCursor& user, const std::string& path, int mode, StringMap& made) {
  const auto [above, name] = axo_file::SplitPath(path);
  if (!axo_file::Exists(above)) {
    const axo_file::Attrs passable(0751);
    axo_file::MkDir(above, &passable);
    made["secure_php_home_created"] = above;
  }
  const Folder all(above);
  // One of another owner is left from an earlier user of this name.
  if (!IsHis(user, all.Info(name))) {
    new axo_job::safe::CreateDir(all, name, His(user, mode));
    made["secure_php_userhome_created"] = path;
    made["secure_php_userhome_created_for"] = name;
  }
  return OpenFolder(all, name);
}

void LinkIntoHome(const PHPEnvParams& env, const std::string& name) {
  new axo_job::safe::HardLink(env.bin_folder.GetFile(name), env.home_bin_folder, name);
}

void ObtainWrapper(const UserCursor& user, const PHPEnvParams& env, CgiEnvParam param) {
  const bool anew = param == recreate_wrapper || env.bin_folder.Info(Wrapper).IsMissed();
  // No "-c": PHP finds the php.ini in its working folder, and the web servers start it in the wrapper's.
  if (anew) new axo_job::safe::CreateFile(env.bin_folder, Wrapper, "#!" + env.cgi_binary + "\n", His(user, 0555));
  if (env.secure && (anew || env.home_bin_folder.Info(Wrapper).IsMissed())) LinkIntoHome(env, Wrapper);
}

/// Has his programs keep temporary files where no neighbour can put one in their way first, as he could in /tmp. Who
/// bounds them by open_basedir has named /tmp there.
std::string TmpLine(const UserCursor& user, const std::string& dot_ini) {
  const std::string folder = GetTmpPath(user->Name);
  for (const char* chosen : {"open_basedir", "sys_temp_dir"})
    if (dot_ini.find(chosen) != std::string::npos) return "";
  return axo_file::Exists(folder) ? "sys_temp_dir = \"" + folder + "\"\n" : "";
}

std::string IniFor(const UserCursor& user, const ServerIni& server, const std::string& dot_ini) {
  return server.MergeDotConf(TmpLine(user, dot_ini) + dot_ini);
}

/// Gives the user that text, with his own values in it, as his php.ini.
void WriteIni(const UserCursor& user, const PHPEnvParams& env, const std::string& base) {
  const std::string text = IniFor(user, ServerIni(base), ReadUserFile(env.home_bin_folder, DotIni));
  new axo_job::safe::CreateFile(env.bin_folder, Ini, text, His(user, 0400));
  if (env.secure) LinkIntoHome(env, Ini);
}

/// A php.ini that lies in the home only, from a backup or from the time without the secure folder.
std::string LoneIni(const PHPEnvParams& env) {
  const auto entry = env.home_bin_folder.Info(Ini);
  if (entry.IsMissed()) return {};
  if (entry.IsFile() && entry.HardLinkCount() == 1) return ReadUserFile(env.home_bin_folder, Ini);
  AXO_LOG(logger, WARNING,
          "Can not user php.ini file content for secure php.ini. File is symlink or has too many links. It will be "
          "recreated");
  return {};
}

void ObtainIni(const UserCursor& user, const PHPEnvParams& env) {
  const auto ini = env.bin_folder.Info(Ini);
  if (!ini.IsMissed()) CheckUserFile(env.bin_folder, Ini, ini);
  const std::string old = ReadUserFile(env.bin_folder, Ini);
  const bool whole = IsHis(user, ini) && ini.IsSame(env.home_bin_folder.Info(Ini));
  if (whole && env.secure && ini.GetAttrs().mode() != 0400) env.bin_folder.GetFile(Ini).Set(axo_file::Attrs(0400));
  // One from before an update lacks this line.
  if (whole && old.find(TmpLine(user, ReadUserFile(env.home_bin_folder, DotIni))) != std::string::npos) return;
  std::string base = whole ? old : LoneIni(env);
  if (base.empty()) base = ini.IsMissed() ? axo_file::Read(env.server_ini) : old;
  WriteIni(user, env, base);
}

// ---- A new server's file for everybody

/// As User::GetHome, which reads the system's whole list of users for each of them.
Folder OpenHome(const UserCursor& user) {
  const auto [above, name] = axo_file::SplitPath(axo_file::GoodPath(user->Home));
  const Folder home = OpenFolder(Folder(above.empty() ? "/" : above), name);
  return home && IsHis(user, home.Info()) ? home : user->GetHome();
}

class MergeOnCommit : public axo_job::SafeJob {
 public:
  MergeOnCommit(const std::string& version, std::vector<UserCursor> users)
      : main_(GetCgiMainValues(version)),
        secure_(IsSecureLayout() ? GetSecureBinPath("", version) : ""),
        users_(std::move(users)) {}

 private:
  void onCommit() override {
    const ServerIni server(axo_file::Read(main_.server_ini));
    std::atomic<size_t> next = 0;
    const auto work = [&] {
      for (size_t i; (i = next++) < users_.size();) TryMerge(server, users_[i]);
    };
    // Most of it is waiting for the system's calls, and no two users have a file in common.
    std::vector<std::jthread> helpers(std::min<size_t>(users_.size() / 16, Helpers));
    try {
      for (auto& helper : helpers) helper = std::jthread(work);
    } catch (const std::system_error&) {  // this thread does what is left
    }
    work();
  }

  void TryMerge(const ServerIni& server, const UserCursor& user) const {
    try {
      Merge(server, user);
    } catch (const std::exception&) {
      AXO_LOG(logger, WARNING, "Failed to merge php ini for user: %s", user->Name.AsString().c_str());
    }
  }

  void Merge(const ServerIni& server, const UserCursor& user) const {
    // Without his folder in the home he still gets the server's values: the secure one is what PHP reads.
    const Folder in_home = OpenFolder(OpenHome(user), main_.bin_folder);
    const Folder folder = secure_.empty() ? in_home : Folder(ConcatPath(secure_, user->Name));
    const File fresh = folder.MkTmpFile(Ini, His(user, 0400));
    fresh.Write(IniFor(user, server, in_home ? ReadUserFile(in_home, DotIni) : ""));
    // The old name goes first. Left as the file's only one, it would pass for a php.ini that is to be kept.
    const bool linked = !secure_.empty() && in_home;
    // In a folder of that name he can write without end, while all others wait: it only gets out of the way.
    if (linked && in_home.Info(Ini).IsDir())
      in_home.Move(Ini, in_home, axo_job::safe::RemoveFile::TmpName(in_home, Ini));
    if (linked) in_home.Remove(Ini, false);
    const File ini = fresh.Move(folder, Ini);
    if (linked) ini.MkHardLink(in_home, Ini);
  }

  CgiMainValues main_;
  std::string secure_;  // the folder of all secure ones, if they are in use
  std::vector<UserCursor> users_;
};

/// At the commit it would be too late to refuse the change, and users would keep the old values.
void RefuseFullDisk(const std::string& folder, size_t users) {
  constexpr unsigned long growth = 4096, at_once = 1 << 20;  // a file may need one more block
  struct statvfs disk;
  if (users && statvfs(folder.c_str(), &disk) == 0 && disk.f_blocks &&
      disk.f_bavail * disk.f_frsize < at_once + users * growth)
    throw axo_file::Fail("write", folder);
}

StringMap ReadTemplate() {
  StringMap values;
  const auto line = misc_cf::INIFile::Get<misc_cf::MultiOption>(Template, true);
  for (line->First(); !line->Eof(); line->Next()) {
    if (IsExtensionLine(line->name.Str())) continue;
    AXO_DEBUG(logger, "\ttemplate value '%s' -> '%s'", line->name.Str().c_str(), line->value.Str().c_str());
    values[line->name.Str()] = line->value.Str();
  }
  if (!values.empty()) return values;
  return {{"upload_tmp_dir", "\"$HOMEDIR/bin-tmp/\""}, {"session.save_path", "\"$HOMEDIR/bin-tmp/\""}};
}

}  // namespace

bool IsSecureLayout() {
  return !axo_cf::FindOption("DisableSecurePhpBin");
}

std::string GetSecureBinPath(const std::string& user, const std::string& version) {
  return ConcatPath(axo_cf::GetPath("DefaultHomeDir"), GetCgiMainValues(version).bin_folder, user);
}

std::string GetTmpPath(const std::string& user) {
  return ConcatPath("/var/www/php-bin-tmp", user);
}

std::string GetWrapperPath(const UserCursor& user, const std::string& version) {
  if (IsSecureLayout()) return ConcatPath(GetSecureBinPath(user->Name, version), Wrapper);
  return ConcatPath(user->Home, GetCgiMainValues(version).bin_folder, Wrapper);
}

void GetPhpTemplateContent(StringMap& values) {
  AXO_DEBUG(logger, "Get etc/templates/php.ini template parameters");
  static const StringMap content = ReadTemplate();
  values = content;
}

void GetDefaultCgiParams(const UserCursor& user, StringMap& values) {
  GetPhpTemplateContent(values);
  for (auto& [name, value] : values) str::inpl::Replace(value, "$HOMEDIR", user->Home);
}

PHPEnvParams ObtainPhpCGIEnv(const UserCursor& user, const std::string& version, CgiEnvParam param) {
  const Folder home = user->GetHome();
  const CgiMainValues main = GetCgiMainValues(version);
  const std::string in_home = ConcatPath(user->Home, main.bin_folder);

  PHPEnvParams env(IsSecureLayout());
  env.bin_dir = env.secure ? GetSecureBinPath(user->Name, version) : in_home;
  env.wrapper = GetWrapperPath(user, version);
  env.ini = ConcatPath(env.bin_dir, Ini);
  env.dot_ini = ConcatPath(in_home, DotIni);
  env.server_ini = main.server_ini;
  env.check_binary = main.cgi_bin;
  env.cgi_binary = main.wrapper_cgi;
  env.ini_name = Ini;
  env.dot_ini_name = DotIni;
  if (env.secure) {
    env.home_bin_dir = in_home;
    env.home_ini = ConcatPath(in_home, Ini);
    env.home_wrapper = ConcatPath(in_home, Wrapper);
  }

  StringMap made;
  env.home_bin_folder = ObtainHomeFolder(user, home, main.bin_folder);
  ObtainDotIni(user, home, env.home_bin_folder);
  env.bin_folder = env.secure ? ObtainSecureFolder(user, env.bin_dir, 0551, made) : env.home_bin_folder;
  if (StringMap none; !quota::IsExceeded(user)) ObtainSecureFolder(user, GetTmpPath(user->Name), 0700, none);
  ObtainWrapper(user, env, param);
  ObtainIni(user, env);
  if (!made.empty()) tvo_api::InternalCall("phpcgi.env.create", made);
  return env;
}

ConfRef GetUserDotIni(const PHPEnvParams& env) {
  return OpenUserFile(env.home_bin_folder, env.dot_ini_name);
}

StringMap GetOwnDirectives(const UserCursor& user, const std::string& version) {
  StringMap own;
  const Folder folder = OpenFolder(user->GetHome(), GetCgiMainValues(version).bin_folder);
  if (!folder || folder.Info(DotIni).IsMissed()) return own;
  const auto line = OpenUserFile(folder, DotIni).Get<misc_cf::MultiOption>();  // PHP gets nothing from its sections
  for (line->First(); !line->Eof(); line->Next()) own[line->name.Str()] = line->value.Str();
  return own;
}

ConfRef EditUserDotIni(const UserCursor& user, const PHPEnvParams& env, const ServerIni::Goes& goes) {
  const std::string text = ServerIni::Without(ReadUserFile(env.home_bin_folder, DotIni), goes);
  new axo_job::safe::CreateFile(env.home_bin_folder, DotIni, text, His(user, 0400));
  return GetUserDotIni(env);
}

ConfRef GetUserIni(const PHPEnvParams& env) {
  return OpenUserFile(env.bin_folder, env.ini_name);
}

void TestNewLines(const UserCursor& user, const PHPEnvParams& env, const std::string& lines) {
  const ServerIni server(axo_file::Read(env.server_ini));
  CheckNewPhpConfig(user->Name, env.check_binary,
                    server.MergeDotConf(ReadUserFile(env.home_bin_folder, DotIni), lines));
}

void UpdateFromMainINI(const UserCursor& user, const PHPEnvParams& env) {
  AXO_DEBUG(logger, "Copying '%s' to '%s'", env.server_ini.c_str(), env.ini.c_str());
  WriteIni(user, env, axo_file::Read(env.server_ini));
}

void MergeUserINIs(const std::string& version) {
  web::LockConfig();
  NoteServerChange(version);
  const std::string bin = GetCgiMainValues(version).bin_folder;
  const std::string secure = IsSecureLayout() ? GetSecureBinPath("", version) : "";
  quota::UserExceeded skipped;
  std::vector<UserCursor> users;
  const auto row = tvo_db::GetCache()->Query("SELECT id, name, home FROM users WHERE level=16");
  for (; !row->Eof(); row->Next()) {
    const std::string name = row->AsString(1);
    // Who has no folder yet gets the same file at its first use.
    if (!axo_file::Exists(secure.empty() ? ConcatPath(row->AsString(2), bin) : ConcatPath(secure, name))) continue;
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>(row->AsString(0));
    if (quota::IsExceeded(user)) {
      AXO_LOG(logger, WARNING, "Quota for user %s exceeded. Skip merge php ini", name.c_str());
      skipped.Add(name);
    } else {
      users.push_back(user);
    }
  }
  skipped.Save();
  RefuseFullDisk(axo_cf::GetPath("DefaultHomeDir"), users.size());
  new MergeOnCommit(version, std::move(users));
}

void NoteServerChange(const std::string& version) {
  tvo_api::NoteUnfinished(ServerNote, version);
}

void NoteUserChange(const UserCursor& user, const std::string& version) {
  tvo_api::NoteUnfinished(UserNote, user->Name, {{"version", version}});
}

void RegisterSettingsRepair() {
  tvo_api::OnUnfinished(ServerNote, [](const std::string& version, StringMap) {
    if (!cgi_modules->contains(version)) return;
    MergeUserINIs(version);
    new axo_job::CallOnCommit("web.restart", "");
  });
  tvo_api::OnUnfinished(UserNote, [](const std::string& name, StringMap facts) {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!user->Name.Lookup(name) || !cgi_modules->contains(facts["version"])) return;
    web::LockConfig();
    UpdateFromMainINI(user, ObtainPhpCGIEnv(user, facts["version"], obtain));
    if (!GetCgiMainValues(facts["version"]).fpm_service.empty()) FpmReloadCheck(facts["version"]);
    new axo_job::CallOnCommit("web.restart", "");
  });
}

}  // namespace php
