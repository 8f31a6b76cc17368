#include <core/accounts/ids.h>
#include <core/accounts/internal_auth.h>
#include <core/accounts/sysuser.h>
#include <grp.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <pwd.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <map>
#include <ostream>
#include <sstream>

namespace tvopriv_sysuser_unix {
namespace {

using account::logger;
using sys_user::User;

const std::string NoShell = "/bin/date";
const std::string RootHome = "/root";

// Everybody's home lies in a folder that its owner and the web server may pass, but not the other users: they are in this
// group.
const char SecureGroupName[] = "axosecure";
gid_t SecureGroup = 0;

struct Outcome {
  int code;
  std::string output;
};

Outcome Run(const std::vector<std::string>& command, const std::string& input = {}) {
  axo_proc::Execute process(command, axo_proc::Execute::OutAndErr | (input.empty() ? 0 : axo_proc::Execute::InPipe));
  if (!input.empty()) {
    process.In() << input << std::flush;
    process.CloseIn();
  }
  Outcome outcome{0, process.Str()};
  outcome.code = process.Result();
  return outcome;
}

// Tells the administrator of something that he has to look at; the request goes on.
void PostProblem(const char* type, const std::string& user) {
  tvo_api::InternalCall("problems.register", std::string("name=") + type + "&id=" + str::url::Encode(user));
}

Outcome SetPassword(const User& user) {
  const auto outcome =
      Run({"chpasswd", "-e"}, user->Name.AsString() + ":" + user->SafePasswd.AsString() + "\n");
  if (outcome.code) AXO_LOG(logger, WARNING, "chpasswd returned: %s", outcome.output.c_str());
  return outcome;
}

void DeleteGroup(const std::string& name) {
  const int code = Run({"groupdel", "--", name}).code;
  if (code != 0 && code != 6) PostProblem("group_delete", name);
}

bool UidExists(unsigned id) {
  return getpwuid(id);
}
bool GidExists(unsigned id) {
  return getgrgid(id);
}

bool IsCentos8() {
  return axo_env::IsRedHatFamily(axo_env::GetOsType()) && str::CGetWord(axo_env::GetOsVersion(), '.') == "8";
}

class LinuxInterface : public sys_user::Interface {
 protected:
  void Create(const User& user) const override;
  void Set(const User& user) const override;
  void Delete(const User& user) const override;
  void Suspend(const User& user) const override;
  void Resume(const User& user) const override;
  void Cache() const override;

 private:
  static std::string ChooseHome(const User& user);
  static void MakeAccount(const User& user, int uid, int gid);
  static void MakeHome(const User& user, bool chosen);
  static void RemoveHome(const User& user);

  mutable Ids uids_{{"MinUID", "checkuid", "uid", "free_uid", &UidExists}, "etc/uid.cache"};
  mutable Ids gids_{{"MinGID", "checkgid", "gid", "free_gid", &GidExists}, "etc/gid.cache"};
};

std::string LinuxInterface::ChooseHome(const User& user) {
  const std::string folder = axo_file::ConcatPath(axo_cf::GetPath("DefaultHomeDir"), user->Name);
  if (axo_file::Exists(folder)) throw axo_err::Error("user", "home_exists", folder).add_param("user", user->Name);
  return SecureGroup ? axo_file::ConcatPath(folder, "data") : folder;
}

void LinuxInterface::Create(const User& user) const {
  static const StringSet reserved = {"httpd-cert", "httpd-logs", "php-fpm", "cgi-bin", "error", "html", "icons"};
  if (user->Level == account::Super) {
    user->Home = RootHome;
    user->Shell = axo_cf::GetPath("DefaultShell");
    MakeAccount(user, 0, 0);
    if (!axo_file::Exists(RootHome)) {
      const axo_file::Attrs attrs(0750, 0, 0);
      new axo_job::CreateDir(RootHome, &attrs);
    }
    return;
  }
  if (user->Level != account::User) return;
  std::string name = user->Name;
  if (reserved.contains(name)) throw axo_err::Error("user", "name_reserved", name);
  if (!test::UnixUserName(name) || name != user->Name) throw axo_err::Value("name", user->Name);

  const int uid = user->Uid.IsNull() ? uids_.Take() : int(user->Uid);
  const int gid = user->Gid.IsNull() ? gids_.Take() : int(user->Gid);
  const bool chosen = user->Home.AsString().empty();
  if (chosen) user->Home = ChooseHome(user);
  user->Shell = NoShell;  // Set gives a better one to those who may have it
  MakeAccount(user, uid, gid);
  MakeHome(user, chosen);
}

// The account and its group, or neither.
void LinuxInterface::MakeAccount(const User& user, int uid, int gid) {
  const std::string name = user->Name;
  if (gid) {
    const int code = Run({"groupadd", "-g", str::Str(gid), "--", name}).code;
    if (code) throw axo_err::Error("group", "create", code == 4 ? "busy" : "");
  }
  int code = Run({"useradd", "-M", "-o", "-u", str::Str(uid), "-d", user->Home, "-g", str::Str(gid), "-s", user->Shell,
                  "--", name})
                 .code;
  const bool made = code == 0;
  if (made) code = SetPassword(user).code;
  if (code) {
    if (made) Run({"userdel", "-f", "--", name});
    if (gid && getgrnam(name.c_str())) DeleteGroup(name);
    throw axo_err::Error("user", "create", code == 4 && !made && uid > 0 ? "busy" : "");
  }
  user->Uid = uid;
  user->Gid = gid;
}

void LinuxInterface::MakeHome(const User& user, bool chosen) {
  const auto uid = static_cast<uid_t>(int(user->Uid));
  const auto gid = static_cast<gid_t>(int(user->Gid));
  const std::string home = user->Home;
  if (chosen && SecureGroup) {
    if (Run({"usermod", "-a", "-G", SecureGroupName, "--", user->Name}).code) PostProblem("securegroupadd", user->Name);
    const axo_file::Attrs passable(0501, uid, SecureGroup);
    new axo_job::CreateDir(axo_file::SplitPath(home).first, &passable);
  }
  if (!chosen && axo_file::Exists(home)) return;  // a given home is taken over as it is
  const axo_file::Attrs own(-1, uid, gid);
  if (axo_file::Exists("etc/user.skel")) {
    new axo_job::CopyFile("etc/user.skel", home, &own);
  } else {
    new axo_job::CreateDir(home, &own);
  }
}

void LinuxInterface::Set(const User& user) const {
  const bool may = user->Level == account::Super || tvo_limit::GetLimit(user, "shell") == "on";
  const bool has = user->Shell.AsString() != NoShell;
  if (may != has) {
    user->Shell = may ? axo_cf::GetPath("DefaultShell") : NoShell;
    Run({"usermod", "-s", user->Shell, "--", user->Name});
  }
  if (user->SafePasswd.AsString() == user->SafePasswd.OldValue()) return;
  if (SetPassword(user).code) throw axo_err::Error("user", "set_pass");
  if (!user->Active) Suspend(user);  // the new password has unlocked the account
}

void LinuxInterface::Suspend(const User& user) const {
  if (Run({"usermod", "-L", "--", user->Name}).code) throw axo_err::Error("user", "suspend");
}

void LinuxInterface::Resume(const User& user) const {
  if (Run({"usermod", "-U", "--", user->Name}).code) throw axo_err::Error("user", "resume");
}

void LinuxInterface::Delete(const User& user) const {
  constexpr int missing = 6;
  const std::string name = user->Name;
  const auto outcome = Run({"userdel", "-f", "--", name});
  if (outcome.code == missing) {
    AXO_LOG(logger, WARNING, "Failed to delete system user '%s': %s", name.c_str(), outcome.output.c_str());
    PostProblem("user_delete", name);
  } else if (outcome.code) {
    AXO_LOG(logger, ERROR, "Failed to delete system user '%s': %s", name.c_str(), outcome.output.c_str());
    throw axo_err::Error("user", "delete");
  }
  if (!user->Uid.IsNull()) uids_.Release(user->Uid);
  if (!user->Gid.IsNull()) gids_.Release(user->Gid);
  RemoveHome(user);
  const axo_file::Info mail(axo_file::ConcatPath("/var/mail", name), axo_file::NoFollow | axo_file::IgnoreMissed);
  if (!mail.IsMissed() && mail.IsFile()) new axo_job::RemoveFile(axo_file::ConcatPath("/var/mail", name));
  user->JobDeleteAxoUserTmp();
  if (getgrnam(name.c_str())) {
    AXO_LOG(logger, WARNING, "Group '%s' was not deleted. Try to delete", name.c_str());
    DeleteGroup(name);
  }
}

void LinuxInterface::RemoveHome(const User& user) {
  const std::string home = user->Home;
  if (home.empty() || !axo_file::Exists(home)) {
    AXO_LOG(logger, WARNING, "User '%s' have no home folder", user->Name.AsString().c_str());
    return;
  }
  const std::string parent = axo_file::SplitPath(home).first;
  const bool whole = user->Level == account::User && SecureGroup &&
                     axo_file::Info(parent).Owner() == static_cast<uid_t>(int(user->Uid));
  if (whole) {
    new axo_job::RemoveFile(parent);
  } else if (home != RootHome && home != "/") {
    new axo_job::RemoveFile(home);
  }
}

void LinuxInterface::Cache() const {
  StringSet locked;
  std::istringstream states(Run({"passwd", "-Sa"}).output);
  for (std::string line; std::getline(states, line);) {
    const std::string name = str::GetWord(line);
    if (str::GetWord(line) != "P") locked.insert(name);
  }
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  setpwent();
  while (const passwd* entry = getpwent()) {
    if (entry->pw_uid) continue;
    if (!user->Name.Lookup(entry->pw_name)) {
      user->New();
      user->Name = std::string(entry->pw_name);
    }
    user->Level = account::Super;
    user->Active = !locked.contains(entry->pw_name);
    user->Home = std::string(entry->pw_dir);
    user->Shell = std::string(entry->pw_shell);
    user->Uid = 0;
    user->Gid = static_cast<int>(entry->pw_gid);
    user->Post();
  }
  endpwent();
}

/// Gives backups the passwords as the server keeps them. Only the panel itself gets them.
class EventUser : public tvo_api::Event {
 public:
  explicit EventUser(const char* func) : Event(func, "backup.passwords", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.auth.level() <= 30) return;
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    StringMap hashes;
    std::istringstream shadow(axo_file::ReadE("/etc/shadow"));
    for (std::string line; std::getline(shadow, line);) {
      const std::string name = str::GetWord(line, ':');
      hashes.try_emplace(name, str::GetWord(line, ':'));
    }
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    for (const auto& node : ses.xml.GetNodes("/doc/elem/name")) {
      const std::string name = node.Str();
      std::string hash = hashes.contains(name) ? hashes[name] : std::string();
      if (!hashes.contains(name) && user->Name.Lookup(name)) hash = user->SafePasswd;
      if (hash.empty()) continue;
      const auto params = node.Parent().AppendChild("backup_params");
      params.AppendChild("safepasswd", hash);
      params.AppendChild("passwd", "*");
    }
  }
};

/// The right to a shell.
class ShellLimit : public tvo_limit::Limit {
 public:
  ShellLimit() : Limit("shell", 1u << account::User) {}
  std::string GetUsed(const tvo_limit::UserCursor&) const override { return "0"; }
};

void FindSecureGroup() {
  if (!getgrnam(SecureGroupName) && Run({"groupadd", SecureGroupName}).code)
    throw axo_err::Error("Failed to add axosecure");
  const group* found = getgrnam(SecureGroupName);
  if (!found) throw axo_err::Error("Failed to get axosecure gid");
  SecureGroup = found->gr_gid;
}

// Everybody may pass it, nobody may look who else is there.
void GuardHomes() {
  const axo_file::Attrs passable(0751, 0, 0);
  std::string path = axo_cf::GetPath("DefaultHomeDir");
  if (!axo_file::Exists(path)) return axo_file::MkDir(path, &passable);
  path = axo_file::RealPath(path);
  const auto attrs = axo_file::Info(path).GetAttrs();
  if (attrs.owner() == 0 && attrs.group() == 0 && attrs.mode() == 0751) return;
  AXO_LOG(logger, WARNING, "%s", "Fixing DefaultHomeDir rights");
  passable.SafeSet(path);
}

TVO_MODULE(sysuser, "panvera tvolimit") {
  tvo_api::AddFeature("user_has_shell");
  FindSecureGroup();
  GuardHomes();
  if (const tvo_api::Fix fix("TVO-1331_convert_uid_cache", true); fix) {
    for (const char* path : {"etc/uid.cache", "etc/gid.cache"}) FixCache(path, 500, 65535);
  }
  const char* first = IsCentos8() ? "1000" : "500";
  axo_cf::AddParam("MinUID", &test::Numeric, first);
  axo_cf::AddParam("MinGID", &test::Numeric, first);
  sys_user::RegisterInterface(new LinuxInterface);
  new tvo_api::EventEntry("checkuid");
  new tvo_api::EventEntry("checkgid");
  new EventUser("user");
  new EventUser("admin");
  new ShellLimit;
  axo_cf::SetPathDefault("DefaultShell", "/bin/bash");
  sys_user::interface()->DoCache();
}

}  // namespace
}  // namespace tvopriv_sysuser_unix
