#include <backup/engine/fsinfo.h>
#include <core/accounts/account.h>
#include <core/accounts/homes.h>
#include <core/accounts/ids.h>
#include <core/accounts/left_work.h>
#include <core/accounts/roots_programs.h>
#include <core/accounts/run.h>
#include <core/accounts/sysuser.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <pwd.h>
#include <scheduler/scheduler.h>
#include <shadow.h>
#include <tvoapi/action.h>
#include <tvoapi/execute.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/act_as.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <sstream>
#include <utility>

namespace tvopriv_sysuser_unix {
namespace {

using account::Change;
using account::logger;
using account::Outcome;
using account::SecureGroupName;
using sys_user::User;

const std::string NoShell = "/bin/date";
const std::string RootHome = "/root";

// Tells the administrators of something that they have to look at; the request goes on.
void PostProblem(const char* type, const std::string& user, const std::string& reason) try {
  tvo_api::RegisterProblem(type, user, tvo_api::ProblemWarning, 60).add_param("user", user).add_info(reason).Post();
} catch (const axo_err::Error& error) {  // the disk is full
  AXO_LOG(logger, ERROR, "Nobody is told of '%s' for '%s': %s", type, user.c_str(), error.what());
}

// An earlier user's tell what to delete by hand: whoever did so now would delete the new one's files or account.
void ForgetProblems(const std::string& user) try {
  for (const char* type : {"group_delete", "home_left", "user_delete", "user_left"}) tvo_api::DeleteProblem(type, user);
} catch (const axo_err::Error& error) {  // the disk is full
  AXO_LOG(logger, ERROR, "What stands under Problems of an earlier '%s' stays: %s", user.c_str(), error.what());
}

// An empty hash would let everybody in, and a line end in it would set another account's password.
void CheckHash(const std::string& hash) {
  const bool good = std::all_of(hash.begin(), hash.end(), [](char c) { return c > ' ' && c < 127 && c != ':'; });
  if (!good) throw axo_err::Value("safepasswd", "");
}

// Without a password one still gets in with a key, by FTP or by cron: only an account whose time is over is closed. The
// day on which it was over, counted from 1970, tells why.
enum Closed : long { Suspended = 1, Leaving = 2 };

std::vector<std::string> Closing(const std::string& name, Closed why) {
  // Root's jobs keep the server running.
  if (name == axo_user::GetDefaultAdministrator()) return {"usermod", "-L", "--", name};
  return {"usermod", "-L", "-e", str::Str(int(why)), "--", name};
}

/// What the server has stored of an account.
struct Shadow {
  std::string hash;   // with a "!" in front while it is locked
  long expires = -1;  // a day; -1 never

  bool IsClosed() const { return expires == Suspended || expires == Leaving; }
  std::string Expires() const { return expires < 0 ? "" : str::Str(expires); }
};

// What couldn't be read must not pass for an account without a password or shell: that is what it would get back.
void CheckRead(const char* look_up, int error) {
  if (error != 0 && error != ENOENT) throw axo_err::System(look_up, error);
}

Shadow ReadShadow(const std::string& name) {
  char buffer[4096];
  spwd entry{}, *found = nullptr;
  CheckRead("getspnam", getspnam_r(name.c_str(), &entry, buffer, sizeof(buffer), &found));
  return found ? Shadow{found->sp_pwdp, found->sp_expire} : Shadow();
}

void RestoreShadow(const std::string& name, const Shadow& before) {
  const Shadow now = ReadShadow(name);
  const bool hash = now.hash == before.hash || !Change({"chpasswd", "-e"}, name + ":" + before.hash + "\n").code;
  const bool day = now.expires == before.expires || !Change({"usermod", "-e", before.Expires(), "--", name}).code;
  if (!hash || !day) throw axo_err::Error("user", "restore", name);
}

void SetShell(const std::string& name, const std::string& shell) {
  if (Change({"usermod", "-s", shell, "--", name}).code) throw axo_err::Error("user", "set_shell");
}

std::string ShellOf(const std::string& name) {
  char buffer[4096];
  passwd entry{}, *found = nullptr;
  CheckRead("getpwnam", getpwnam_r(name.c_str(), &entry, buffer, sizeof(buffer), &found));
  return found ? found->pw_shell : "";
}

std::vector<std::string> Opening(const std::string& name, const std::string& expires) {
  return {"usermod", "-U", "-e", expires, "--", name};
}

void CheckAccount(const User& user) {
  if (!sys_user::HasAccount(user)) throw axo_err::Error("user", "foreign", user->Name);
}

const char ExpiresProp[] = "account_expires";  // the day that an administrator has set, while the user is suspended

void Lock(const User& user) {
  CheckAccount(user);
  const Shadow before = ReadShadow(user->Name);
  if (before.expires >= 0 && !before.IsClosed()) tvo_db::SetUserProp(user->Id, ExpiresProp, str::Str(before.expires));
  if (Change(Closing(user->Name, Suspended)).code) throw axo_err::Error("user", "suspend");
}

// As the row has it. Who has none can't log in, but his sites and jobs run: nothing fits "*".
std::string HashOf(const User& user) {
  return user->SafePasswd.AsString().empty() ? "*" : user->SafePasswd.AsString();
}

// A suspended account gets it locked.
bool SetPassword(const User& user) {
  const std::string hash = HashOf(user);
  CheckHash(hash);
  const auto outcome = Change({"chpasswd", "-e"}, user->Name + ":" + hash + "\n");
  if (outcome.code) {
    AXO_LOG(logger, WARNING, "chpasswd returned: %s", outcome.output.c_str());
    return false;
  }
  if (!user->Active) Lock(user);
  return true;
}

// What he runs would go on, in the end as the next one with his number.
void EndProcesses(const User& user) {
  const int uid = user->Uid;
  if (uid <= 0 || axo_user::NameByUid(static_cast<uid_t>(uid)) != user->Name) return;
  if (!tvo_user::EndProcesses(static_cast<uid_t>(uid)))
    AXO_LOG(logger, ERROR, "Failed to end the processes of '%s'", user->Name.AsString().c_str());
  // What they leave there keeps up to half of the server's memory.
  account::Run({"find", "/dev/shm", "-xdev", "-user", str::Str(uid), "-delete"});
}

/// Ends what a user runs once it is certain that he is suspended.
class EndWork : public axo_job::SafeJob {
 public:
  explicit EndWork(User user) : user_(std::move(user)) {}

 protected:
  void onCommit() override { EndProcesses(user_); }

 private:
  const User user_;
};

// The server would keep them for the next one of his name. An administrator's are root's.
Outcome RemoveJobs(const User& user) {
  try {
    if (user->Level != account::User || !sys_user::HasAccount(user)) return {0, ""};
    // sbin/crontables.sh may have shut him out of cron. Then nobody reads or removes his table, nor the next one's.
    const std::string deny = "/etc/cron.deny", line = "/^" + str::Replace(user->Name, ".", "[.]") + "$/d";
    if (axo_file::Exists(deny)) account::Run({"sed", "-i", line, deny});
    axo_scheduler::Scheduler(user->Name).Remove();
    return {0, ""};
  } catch (const axo_err::Error& error) {
    return {1, error.what()};
  }
}

// False when the account is still there. It is closed then, and the panel tries again every hour.
bool DeleteAccount(const User& user) {
  constexpr int missing = 6;
  const std::string name = user->Name;
  if (axo_user::Exists(name) && !sys_user::HasAccount(user)) {
    AXO_LOG(logger, WARNING, "The account '%s' is not the one that was made for the user, and stays", name.c_str());
    PostProblem("user_delete", name, "");
    return true;
  }
  EndProcesses(user);
  Outcome outcome = RemoveJobs(user);
  if (!outcome.code) outcome = Change({"userdel", "-f", "--", name});
  const auto& [code, output] = outcome;
  if (!code) return true;
  if (!axo_user::Exists(name)) {
    AXO_LOG(logger, WARNING, "Failed to delete system user '%s': %s", name.c_str(), output.c_str());
    if (code == missing) PostProblem("user_delete", name, output);
    return true;
  }
  AXO_LOG(logger, ERROR, "Failed to delete system user '%s': %s", name.c_str(), output.c_str());
  Change(Closing(name, Leaving));
  PostProblem("user_left", name, output);
  return false;
}

// What the database has of a user's state and password, whatever a request has put into its own copy of the row.
std::string StoredState(const std::string& name) {
  const auto row = tvo_db::GetCache()->Query("SELECT active, safepasswd FROM users WHERE name=?", name);
  return row->Eof() ? "" : row->AsString(0) + " " + row->AsString(1);
}

/// Gives an account its password, state and shell back when the request fails, or when the panel is killed in it.
class Keep : public axo_job::SafeJob {
 public:
  /// Before each change. What counts is how the request has found the account.
  static void Account(const User& user) {
    if (!kept_.contains(user->Name)) new Keep(user->Name);
  }
  ~Keep() override { kept_.erase(name_); }

 protected:
  void onRollback() override try {
    RestoreShadow(name_, shadow_);
    if (ShellOf(name_) != shell_) SetShell(name_, shell_);
  } catch (const axo_err::Error&) {
    account::RetryUndo();
    throw;
  }

 private:
  explicit Keep(const std::string& name) : name_(name), shadow_(ReadShadow(name)), shell_(ShellOf(name)) {
    tvo_api::NoteUnfinished(account::NoteKind, name,
                            {{"row", StoredState(name)},
                             {"hash", shadow_.hash},
                             {"expires", str::Str(shadow_.expires)},
                             {"shell", shell_}});
    kept_.insert(name);
  }

  inline static thread_local StringSet kept_;
  const std::string name_;
  const Shadow shadow_;
  const std::string shell_;
};

// For an account that is about to be made or deleted: what is to go when its user has no row.
void NoteAccount(const User& user, const std::string& new_folder) {
  // An administrator's row has his new level already, when he gains or loses the account.
  const int level = user->Level == account::User ? account::User : account::Super;
  tvo_api::NoteUnfinished(account::NoteKind, user->Name,
                          {{"level", str::Str(level)},
                           {"uid", user->Uid.AsString()},
                           {"gid", user->Gid.AsString()},
                           {"home", user->Home},
                           {"new_folder", new_folder}});
}

// For a deletion that fails.
void RetryDeletion(const User& user) {
  try {
    NoteAccount(user, "");  // behind a commit the request's own notes have gone
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, ERROR, "No note of the deletion of '%s': %s", user->Name.AsString().c_str(), error.what());
  }
  account::RetryUndo();  // with a full disk, by the note from before a new account was made
}

// The user's own group, never another one that only has his name.
void DeleteGroup(const User& user) {
  const std::string name = user->Name;
  const gid_t gid = user->Gid;
  if (gid == 0 || axo_user::GroupByGid(gid) != name) return;
  AXO_LOG(logger, WARNING, "Group '%s' was not deleted. Try to delete", name.c_str());
  const auto [code, output] = Change({"groupdel", "--", name});
  constexpr int missing = 6, not_written = 10;
  if (code == not_written && tvo_api::IsRepairing()) throw axo_err::Error("group", "delete", name);
  // An account that is there is somebody else's, and is never noted.
  if (code == not_written) axo_user::Exists(name) ? account::RetryUndo() : RetryDeletion(user);
  if (code != 0 && code != missing) PostProblem("group_delete", name, output);
}

// A row that is never stored, for the account of a user who is gone.
User Former(const std::string& name, int level, const std::string& home) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  user->New();
  user->Name = name;
  user->Level = level;
  user->Home = home;
  return user;
}

bool UidExists(unsigned id) {
  return !axo_user::NameByUid(id).empty();
}
bool GidExists(unsigned id) {
  return !axo_user::GroupByGid(id).empty();
}

class LinuxInterface : public sys_user::Interface {
 public:
  void Delete(const User& user) const override;
  void RenewHome(const User& user) const override;
  /// Makes the server agree with the panel after a change of that user was cut short.
  void Repair(const std::string& name, StringMap facts) const;

 protected:
  void Create(const User& user, bool returns) const override;
  void Set(const User& user) const override;
  void Suspend(const User& user) const override;
  void Resume(const User& user) const override;
  void Cache() const override;
  void Close(const User& user) const override;

 private:
  static void MakeAccount(const User& user, int uid, int gid, const std::string& new_folder);
  static void MakeHome(const User& user);
  void RemoveRemains(const User& user) const;
  static void RemoveHome(const User& user);
  static void EndChanges(const StringSet& noted);

  mutable Ids uids_{{"MinUID", "checkuid", "uid", "free_uid", &UidExists}, "etc/uid.cache"};
  mutable Ids gids_{{"MinGID", "checkgid", "gid", "free_gid", &GidExists}, "etc/gid.cache"};
};

std::string DefaultHome(const std::string& name) {
  return SecureGroup ? axo_file::ConcatPath(HomeFolder(name), "data") : HomeFolder(name);
}

void LinuxInterface::Create(const User& user, bool returns) const {
  if (user->Level == account::Super) {
    user->Home = RootHome;
    user->Shell = axo_cf::GetPath("DefaultShell");
    MakeAccount(user, 0, 0, "");
    return;
  }
  if (user->Level != account::User) return;
  if (account::IsReserved(user->Name, returns)) throw axo_err::Error("user", "name_reserved", user->Name);
  const int uid = user->Uid.IsNull() ? uids_.Take() : int(user->Uid);
  const int gid = user->Gid.IsNull() ? gids_.Take() : int(user->Gid);
  if (user->Home.AsString().empty()) user->Home = DefaultHome(user->Name);
  // What stands there belongs to somebody else.
  const std::string top = user->Home == DefaultHome(user->Name) ? HomeFolder(user->Name) : user->Home;
  if (axo_file::Exists(top)) throw axo_err::Error("user", "home_exists", top).add_param("user", user->Name);
  user->Shell = NoShell;  // Set gives a better one to those who may have it
  MakeAccount(user, uid, gid, top);
  ForgetProblems(user->Name);
}

// The account with its group and home, or nothing of them.
void LinuxInterface::MakeAccount(const User& user, int uid, int gid, const std::string& new_folder) {
  const std::string name = user->Name;
  user->Uid = uid;
  user->Gid = gid;
  // What is there already is somebody else's, and the tools refuse it.
  if (!axo_user::Exists(name) && axo_user::GroupByGid(static_cast<gid_t>(gid)) != name) NoteAccount(user, new_folder);
  if (gid) {
    const auto [code, output] = Change({"groupadd", "-g" + str::Str(gid), "--", name});
    if (code) {
      AXO_LOG(logger, ERROR, "groupadd returned %d: %s", code, output.c_str());
      throw axo_err::Error("group", "create", code == 4 ? "busy" : "");
    }
  }
  const auto [code, output] =
      Change({"useradd", "-M", "-o", "-u" + str::Str(uid), "-d", user->Home, "-g" + str::Str(gid), "-s", user->Shell,
              "-K", "SUB_UID_COUNT=0", "-K", "SUB_GID_COUNT=0", "-K", "PASS_MAX_DAYS=-1", "--", name});
  try {
    if (code) AXO_LOG(logger, ERROR, "useradd returned %d: %s", code, output.c_str());
    if (code) throw axo_err::Error("user", "create", code == 4 && uid > 0 ? "busy" : "");
    MakeHome(user);
    // Last: before he is in the group that keeps him within bounds he must not log in.
    if (!SetPassword(user)) throw axo_err::Error("user", "create", "");
  } catch (...) {
    constexpr int taken = 9;  // by somebody who is none of ours
    // A full disk can stop useradd when the account stands in one file already.
    if (code == taken || !axo_user::Exists(name) || DeleteAccount(user))
      DeleteGroup(user);
    else
      account::RetryUndo();
    throw;
  }
}

void LinuxInterface::MakeHome(const User& user) {
  const std::string home = user->Home;
  const axo_file::Attrs own(user->Level == account::Super ? 0750 : -1, user->Uid, user->Gid);
  if (user->Level == account::Super) {
    if (!axo_file::Exists(home)) new axo_job::CreateDir(home, &own);
    return;
  }
  if (SecureGroup && home == DefaultHome(user->Name)) {
    // In no other group: an account that has gone may have left its name among sudo's members.
    const auto [code, output] = Change({"usermod", "-G", SecureGroupName, "--", user->Name});
    if (code) PostProblem("securegroupadd", user->Name, output);
    const axo_file::Attrs passable(Passable, own.owner(), HomesGroup);
    new axo_job::CreateDir(HomeFolder(user->Name), &passable);
  }
  if (axo_file::Exists("etc/user.skel")) {
    new axo_job::CopyFile("etc/user.skel", home, &own);
  } else {
    new axo_job::CreateDir(home, &own);
  }
}

// Never by itself, nor while the homes' disk is only missing: letters would come to a home that this disk then hides.
void LinuxInterface::RenewHome(const User& user) const {
  const std::string around = HomeFolder(user->Name);
  if (!backup_engine::fs::MissingDisk(around).empty()) return;
  if (!SecureGroup || user->Home != DefaultHome(user->Name) || !sys_user::HasAccount(user)) return;
  const axo_file::Attrs passable(Passable, user->Uid, HomesGroup), own(0755, user->Uid, user->Gid);
  if (!axo_file::Exists(around)) new axo_job::CreateDir(around, &passable);
  const axo_file::safe::Folder top(around);
  const std::string name = axo_file::Name(user->Home);
  if (top.Info(name).IsMissed()) new axo_job::safe::CreateDir(top, name, own);
}

/// Closes in a user whose account is older than the panel: nobody else enters his home, and he no other one.
class CloseIn : public axo_job::SafeJob {
 public:
  explicit CloseIn(User user) : user_(std::move(user)) {}

  static bool IsNeeded(const User& user) {
    if (user->Level != account::User || !SecureGroup || !sys_user::HasAccount(user)) return false;
    const auto groups = axo_user::Groups(user->Name, user->Gid);
    return std::ranges::find(groups, SecureGroup) == groups.end();
  }

 protected:
  void onCommit() override {
    const std::string name = user_->Name, home = user_->Home, around = HomeFolder(name);
    const uid_t uid = user_->Uid;
    const bool usual = home.starts_with(around + "/");
    const axo_file::safe::Folder top(usual ? around : home);
    // An account's home can be any folder, also one of the server's own.
    const axo_file::Info info = top.Info();
    if (info.Owner() == uid || (usual && info.Owner() == 0 && axo_file::Info(around, axo_file::NoFollow).IsSame(info)))
      Close(top, usual ? Passable : 0710, uid);
    // It comes last: until he is in the group, the next edit does all of it again.
    const auto [code, output] = Change({"usermod", "-a", "-G", SecureGroupName, "--", name});
    if (code) PostProblem("securegroupadd", name, output);
  }

 private:
  const User user_;
};

void LinuxInterface::Set(const User& user) const {
  if (CloseIn::IsNeeded(user)) new CloseIn(user);
  const bool may = user->Level == account::Super || tvo_limit::GetLimit(user, "shell") == "on";
  const bool has = user->Shell != NoShell;
  if (may != has) {
    CheckAccount(user);
    Keep::Account(user);
    user->Shell = may ? axo_cf::GetPath("DefaultShell") : NoShell;
    SetShell(user->Name, user->Shell);
    // By a connection that is open he could go on to run programs for as long as he likes.
    if (const int uid = user->Uid; !may && uid > 0)
      tvo_api::ExecuteOnCommit("pkill -KILL -U " + str::Str(uid) + " '^sshd' || :");
  }
  const bool password = user->SafePasswd != user->SafePasswd.OldValue();
  // On many servers root has none when the panel starts, and counts as suspended for that alone, also once he has one.
  if (password && user->Name == axo_user::GetDefaultAdministrator()) {
    const std::string now = ReadShadow(user->Name).hash;
    if (!now.starts_with('!') || now.find_first_not_of("!*") == std::string::npos) user->Active = true;
  }
  const bool state = user->Active.AsString() != user->Active.OldValue();
  if (!password && !state) return;
  CheckAccount(user);
  // A new account has it all already.
  const std::string stored = ReadShadow(user->Name).hash, wanted = (user->Active ? "" : "!") + HashOf(user);
  if (stored == wanted) return;
  Keep::Account(user);
  if (password && !SetPassword(user)) throw axo_err::Error("user", "set_pass");
  if (state && !user->Active) Suspend(user);
  if (state && user->Active) Resume(user);
}

void LinuxInterface::Suspend(const User& user) const {
  if (!axo_user::Exists(user->Name)) return;  // somebody has removed it, and all else that he has can still rest
  CheckAccount(user);
  Keep::Account(user);
  Lock(user);
  new EndWork(user);
  EndWorkLater(user->Uid);
}

void LinuxInterface::Resume(const User& user) const {
  CheckAccount(user);
  Keep::Account(user);
  const Shadow before = ReadShadow(user->Name);
  const std::string expires = before.IsClosed() ? tvo_db::GetUserProp(user->Id, ExpiresProp) : before.Expires();
  if (Change(Opening(user->Name, expires)).code) throw axo_err::Error("user", "resume");
  tvo_db::SetUserProp(user->Id, ExpiresProp, "");
}

void LinuxInterface::Close(const User& user) const {
  const std::string name = user->Name;
  NoteAccount(user, "");
  if (!sys_user::HasAccount(user)) return;
  Keep::Account(user);
  if (Change(Closing(name, Leaving)).code) throw axo_err::Error("user", "delete");
}

void LinuxInterface::Delete(const User& user) const {
  bool gone = DeleteAccount(user);
  if (!gone) {
    // The tools need room, and his files may be what has filled the disk.
    try {
      RemoveHome(user);
      gone = DeleteAccount(user);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, ERROR, "The files of '%s' stay: %s", user->Name.AsString().c_str(), error.what());
    }
  }
  if (!gone) {
    RetryDeletion(user);
    throw axo_err::Error("user", "delete");
  }
  RemoveRemains(user);
}

void LinuxInterface::RemoveRemains(const User& user) const {
  const std::string name = user->Name;
  if (!user->Uid.IsNull()) uids_.Release(user->Uid);
  if (!user->Gid.IsNull()) gids_.Release(user->Gid);
  try {
    RemoveHome(user);
  } catch (const axo_err::Error& error) {
    PostProblem("home_left", name, error.what());
  }
  const axo_file::Info mail(axo_file::ConcatPath("/var/mail", name), axo_file::NoFollow | axo_file::IgnoreMissed);
  if (!axo_user::Exists(name) && !mail.IsMissed() && mail.IsFile())
    new axo_job::RemoveFile(axo_file::ConcatPath("/var/mail", name));
  new axo_job::RemoveFile(TemporaryFolders + name);
  user->JobDeleteAxoUserTmp();
  DeleteGroup(user);
  // Last, for it keeps all others from changing the database until the commit, and a home may hold millions of files.
  if (!user->Uid.IsNull()) EndWorkLater(user->Uid);
}

// Not by a job: nobody would be told what it has to leave.
void LinuxInterface::RemoveHome(const User& user) {
  const uid_t uid = user->Uid;
  if (uid == 0) return;  // whose home that is, the server's administrators know better
  const std::string home = user->Home, parent = axo_file::SplitPath(home).first;
  const auto owns = [&](const std::string& path) {
    return axo_file::Exists(path) && axo_file::Info(path).Owner() == uid;
  };
  const bool exists = !home.empty() && axo_file::Exists(home);
  if (!exists) AXO_LOG(logger, WARNING, "User '%s' have no home folder", user->Name.AsString().c_str());
  // The folder around it is his too, and stays when he has removed or renamed his home.
  const bool whole =
      user->Level == account::User && SecureGroup && (exists || home == DefaultHome(user->Name)) && owns(parent);
  if (!whole && !exists) return;
  const std::string path = whole ? parent : home;
  const bool moved = axo_file::Info(path, axo_file::NoFollow).IsLink();
  if (moved || !owns(path)) throw axo_err::Error("user", "home_foreign", path);
  axo_file::Remove(path);
  if (home == DefaultHome(user->Name) && axo_file::Exists(parent)) throw axo_err::Error("user", "home_foreign", parent);
}

void LinuxInterface::Repair(const std::string& name, StringMap facts) const {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // A note can be old, and somebody be making a new user of this name: he holds the row.
  const bool known = user->DbFindForUpdate("name=?", name);
  if (known && (user->Level == account::User || user->Level == account::Super)) {
    if (!facts.contains("row") || !sys_user::HasAccount(user)) return;
    if (ShellOf(name) != user->Shell.AsString() && ShellOf(name) != facts["shell"]) SetShell(name, user->Shell);
    // The account is changed before the commit: with a new row all is done.
    if (StoredState(name) == facts["row"]) RestoreShadow(name, {facts["hash"], str::Int(facts["expires"])});
    if (!user->Active) EndProcesses(user);
    return;
  }
  if (!facts.contains("uid")) return;
  const User gone = Former(name, static_cast<int>(str::Int(facts["level"])), facts["home"]);
  gone->Uid.Set(facts["uid"]);
  gone->Gid.Set(facts["gid"]);
  // It may not be his yet, and would then be taken for somebody else's.
  if (!facts["new_folder"].empty()) axo_file::Remove(facts["new_folder"]);
  if (axo_user::Exists(name) && !DeleteAccount(gone)) throw axo_err::Error("user", "delete", name);
  axo_db::CommitDatabases();  // others wait for the row, and a home may hold millions of files
  RemoveRemains(gone);
}

void LinuxInterface::Cache() const {
  const StringSet noted = tvo_api::AwaitingRepair(account::NoteKind);
  StringSet locked;
  std::istringstream states(Change({"passwd", "-Sa"}).output);
  for (std::string line; std::getline(states, line);) {
    const std::string name = str::GetWord(line);
    if (str::GetWord(line) != "P") locked.insert(name);
  }
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  setpwent();
  while (const passwd* entry = getpwent()) {
    if (entry->pw_uid || noted.contains(entry->pw_name)) continue;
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
  EndChanges(noted);
}

// A loss of power can take the note of a change with it. A deletion is then finished when the user is gone from the
// panel, else taken back. A suspension stands: his jobs rest already.
void LinuxInterface::EndChanges(const StringSet& noted) {
  std::map<std::string, long> closed;
  setspent();
  while (const spwd* entry = getspent())
    if (entry->sp_expire == Leaving || entry->sp_expire == Suspended) closed[entry->sp_namp] = entry->sp_expire;
  endspent();
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  tvo_api::Fix opening("open_accounts_without_password", true);
  for (const auto& [name, why] : closed) {
    if (noted.contains(name)) continue;
    const bool known = user->Name.Lookup(name);
    if (!known && why == Leaving) PostProblem("user_left", name, "");
    if (!known || !sys_user::HasAccount(user)) continue;
    if (why == Leaving) Change(user->Active ? Opening(name, "") : Closing(name, Suspended));
    if (why != Suspended || !user->Active) continue;
    // Earlier versions closed whoever was made without a password, and left him closed when he got one. A suspension
    // would have locked it.
    if (const std::string hash = ReadShadow(name).hash; opening && (hash == "!" || !hash.starts_with("!"))) {
      if (Change(Opening(name, "")).code) opening.Fail();
      continue;
    }
    user->Active = false;
    user->Post();
  }
}

/// With an old password a user's jobs no longer run, and FTP refuses him, while he has no way to notice why. But guides
/// to hardening a server have all accounts' passwords grow old.
void LetPasswordsLast() {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  std::istringstream accounts(axo_file::ReadE("/etc/shadow"));
  for (std::string line; std::getline(accounts, line);) {
    char buffer[4096];
    spwd entry{}, *found = nullptr;
    sgetspent_r(line.c_str(), &entry, buffer, sizeof(buffer), &found);
    if (!found || found->sp_max < 0 || found->sp_max >= 99999) continue;
    const std::string name = found->sp_namp;
    if (user->Name.Lookup(name) && user->Level == account::User && sys_user::HasAccount(user))
      Change({"chage", "-M", "-1", "--", name});
  }
}

/// Deletes an account that the server has kept when its user was deleted.
class UserLeft : public tvo_api::Problem {
 public:
  explicit UserLeft(const LinuxInterface& server) : Problem("user_left", axo_access::AccessAdmin), server_(server) {}

  bool Solve(tvo_api::Session&, const std::string& name, const tvo_api::ProblemParams&) const override {
    if (tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(name) || !axo_user::Exists(name)) return true;
    // Every administrator can report a problem of any account.
    if (ReadShadow(name).expires != Leaving) return false;
    const User user = Former(name, account::User, DefaultHome(name));
    user->Uid = static_cast<int>(axo_user::Uid(name));
    user->Gid = static_cast<int>(axo_user::Gid(name));
    server_.Delete(user);
    return true;
  }

 private:
  const LinuxInterface& server_;
};

/// Gives backups the passwords as the server keeps them. Only the panel itself gets them.
class EventUser : public tvo_api::Event {
 public:
  explicit EventUser(const char* func) : Event(func, "backup.passwords", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.auth.level() < axo_access::System) return;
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

/// A new daemon's account gets the highest number below 1000 that is free, databases in containers get 999, and whoever
/// is added by "adduser" the lowest from 1000 on, or from 59000 on where earlier versions gave those to customers. Who
/// had that before, and has left a set-uid program in /var/tmp or with another customer, would be that daemon or
/// administrator.
class KeepForOthers : public tvo_api::Event {
 public:
  KeepForOthers(const char* func, const char* number) : Event(func, "others", After, ""), number_(number) {}

  void AfterExecute(tvo_api::Session& ses) const override {
    const long number = str::Int(ses.Param(number_));
    if ((number >= 900 && number < 1200) || number / 1000 == 59) ses.NewNode("fail");
  }

 private:
  const char* const number_;
};

/// The right to a shell.
class ShellLimit : public tvo_limit::Limit {
 public:
  ShellLimit() : Limit("shell", 1u << account::User) {}
  std::string GetUsed(const tvo_limit::UserCursor&) const override { return "0"; }
};

// Tools give new accounts the numbers of further users and groups, for containers of their own. Where "uidmap" is
// installed, a customer who has some can leave the group that keeps him from what could halt the server.
void TakeFurtherNumbers() try {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  const axo_file::Attrs attrs(0644);
  for (const char* path : {"/etc/subuid", "/etc/subgid"}) {
    const std::string before = axo_file::ReadAny(path);
    std::string after;
    std::istringstream lines(before);
    for (std::string line; std::getline(lines, line);)
      if (!user->Name.Lookup(str::CGetWord(line, ':')) || user->Level != account::User) after += line + "\n";
    if (after != before) axo_file::Replace(path, after, &attrs);
  }
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Customers may have numbers of further groups: %s", error.what());
}

struct EventRound : tvo_api::Event {
  EventRound() : Event("periodic", "homes", After, "") {}
  void AfterExecute(tvo_api::Session&) const override {
    GuardHomes();
    GuardRootsPrograms();
    LetPasswordsLast();
  }
};

TVO_MODULE(sysuser, "panvera tvolimit periodic") {
  tvo_api::AddFeature("user_has_shell");
  SetUpHomes();
  TakeFurtherNumbers();
  GuardRootsPrograms();
  if (const tvo_api::Fix fix("TVO-1331_convert_uid_cache", true); fix) {
    try {
      for (const char* path : {"etc/uid.cache", "etc/gid.cache"}) FixCache(path, 500, 65535);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, ERROR, "The numbers of former users are forgotten: %s", error.what());
    }
  }
  const char* first = account::IsCentos8() ? "1000" : "500";
  axo_cf::AddParam("MinUID", &test::Numeric, first);
  axo_cf::AddParam("MinGID", &test::Numeric, first);
  const auto server = new LinuxInterface;
  sys_user::RegisterInterface(server);
  new UserLeft(*server);
  tvo_api::OnUnfinished(account::NoteKind, std::bind_front(&LinuxInterface::Repair, server));
  new tvo_api::EventEntry("checkuid");
  new tvo_api::EventEntry("checkgid");
  new EventRound;
  new KeepForOthers("checkuid", "uid");
  new KeepForOthers("checkgid", "gid");
  new EventUser("user");
  new EventUser("admin");
  new ShellLimit;
  MakeLeftWork();
  axo_cf::SetPathDefault("DefaultShell", "/bin/bash");
  sys_user::interface()->DoCache();
}

}  // namespace
}  // namespace tvopriv_sysuser_unix
