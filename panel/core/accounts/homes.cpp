#include <core/accounts/account.h>
#include <core/accounts/homes.h>
#include <core/accounts/run.h>
#include <grp.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/act_as.h>
#include <tvocommonbase/home_files.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>
#include <mutex>
#include <sstream>
#include <utility>

namespace tvopriv_sysuser_unix {

using account::Change;
using account::HomesGroupName;
using account::logger;
using account::Run;
using account::SecureGroupName;

gid_t SecureGroup = 0, HomesGroup = 0;

namespace {

gid_t FindGroup(const std::string& name, const std::vector<std::string>& maker) {
  if (!getgrnam(name.c_str()) && Change(maker).code) throw axo_err::Error("Failed to add " + name);
  const group* found = getgrnam(name.c_str());
  if (!found) throw axo_err::Error("Failed to get " + name + " gid");
  return found->gr_gid;
}

gid_t FindHomesGroup() {
  // With a customer's former number, a set-gid program that he has left anywhere would enter all homes. Earlier
  // versions gave them all numbers from 500 on.
  return FindGroup(HomesGroupName, {"groupadd", "-rK", "SYS_GID_MAX=499", HomesGroupName});
}

std::string AclEntry(int tag, int rights, gid_t id = ACL_UNDEFINED_ID) {
  const posix_acl_xattr_entry entry{static_cast<__le16>(tag), static_cast<__le16>(rights), id};
  return {reinterpret_cast<const char*>(&entry), sizeof entry};
}

std::string AclHeader() {
  const posix_acl_xattr_header version{POSIX_ACL_XATTR_VERSION};
  return {reinterpret_cast<const char*>(&version), sizeof version};
}

constexpr char AclName[] = "system.posix_acl_access";

/// Gives a folder's owner, its group and one more group these rights, and all others none. Those whom an administrator
/// has let in by an ACL still pass. False where the file system has no ACLs.
bool SetAcl(int folder, int of_owner, int of_group, gid_t passing) {
  std::string old(XATTR_SIZE_MAX, '\0'), users, groups;
  const ssize_t size = fgetxattr(folder, AclName, old.data(), old.size());
  for (ssize_t at = sizeof(posix_acl_xattr_header); at < size; at += sizeof(posix_acl_xattr_entry)) {
    const std::string entry = old.substr(at, sizeof(posix_acl_xattr_entry));
    if (entry[0] == ACL_USER) users += entry;
    if (entry[0] == ACL_GROUP && entry != AclEntry(ACL_GROUP, ACL_EXECUTE, HomesGroup)) groups += entry;
  }
  if (passing) groups += AclEntry(ACL_GROUP, ACL_EXECUTE, passing);
  std::string acl = AclHeader() + AclEntry(ACL_USER_OBJ, of_owner) + users + AclEntry(ACL_GROUP_OBJ, of_group) + groups;
  if (!users.empty() || !groups.empty()) acl += AclEntry(ACL_MASK, ACL_EXECUTE);
  acl += AclEntry(ACL_OTHER, 0);
  return fsetxattr(folder, AclName, acl.data(), acl.size(), 0) == 0;
}

/// The members of a group, as the server's own file names them.
StringSet Members(const std::string& group) {
  std::istringstream groups(axo_file::ReadE("/etc/group"));
  for (std::string line; std::getline(groups, line);)
    if (line.starts_with(group + ":")) return str::Split<StringSet>(line.substr(line.rfind(':') + 1), ",");
  return {};
}

/// Whether all that the web servers have running as this account is in the group: a process learns of a new one as it
/// begins. A reload changes nothing while an administrator's line in their settings is wrong. Containers have servers
/// of the same name and number, such as WordPress' own, that never see a home.
bool PassesHomes(const std::string& name) {
  std::istringstream running(Run({"pgrep", "--ns", "1", "--nslist", "pid", "-x", "-u", name, "apache2|nginx"}).output);
  for (std::string pid; std::getline(running, pid);) {
    const std::string status = axo_file::ReadAny("/proc/" + pid + "/status"), title = "\nGroups:";
    if (const auto at = status.find(title); at != std::string::npos) {
      const std::string groups = status.substr(at + title.size(), status.find('\n', at + 1) - at - title.size());
      if (!std::ranges::count(str::Words(groups), str::Str(int(HomesGroup)))) return false;
    }
  }
  return true;
}

/// Has the web servers enter all homes. Until they do, those of an earlier version stay open to them as they are.
bool AreWebServersAdmitted(const StringSet& customers) {
  static bool admitted = false;
  // An administrator may have brought back an older list of groups.
  if (const gid_t group = FindHomesGroup(); std::exchange(HomesGroup, group) != group) admitted = false;
  const StringSet members = Members(HomesGroupName);
  // nginx has an account of its own where its maker's package is installed.
  StringSet servers = {"www-data", "nginx", axo_cf::GetParam("WebUser")};
  std::erase_if(servers, [&](const std::string& name) {
    return name.empty() || customers.contains(name) || !axo_user::Exists(name);
  });
  for (const auto& name : servers) {
    if (members.contains(name)) continue;
    if (!Change({"usermod", "-a", "-G", HomesGroupName, "--", name}).code)
      for (const char* server : {"apache2", "nginx"}) Run({"service", server, "reload"});
    return admitted = false;  // the next round looks whether they have done so
  }
  if (!admitted) admitted = std::ranges::all_of(servers, PassesHomes);
  return admitted;
}

/// Whether this folder of his has kept out the others until now, be it as an earlier version did.
bool IsClosed(const axo_file::Info& folder, uid_t uid) {
  return !folder.IsMissed() && folder.Owner() == uid && (folder.Group() == HomesGroup || folder.Group() == SecureGroup);
}

bool IsCustomer(uid_t uid) {
  return !tvo_db::GetCache()->Query("SELECT 1 FROM users WHERE level=16 AND uid=" + str::Str(uid))->Eof();
}

/// Whether another customer has this folder, and it is as his home should be.
bool IsNeighbours(const axo_file::Info& folder, uid_t uid) {
  return folder.Owner() != uid && folder.Group() == HomesGroup && IsCustomer(folder.Owner());
}

/// After "chown -R www-data /var/www" or a copy of his old home by "rsync -a" a customer's sites could not write, nor
/// some run, and his mailboxes would get no letters. PHP's own folders lie beside the homes.
void ReturnHome(const std::string& name, const axo_file::safe::Folder& home, uid_t taker) {
  // Some guides go on with "chmod -R 750": then the web servers got in by their group alone. Else that would open to
  // visitors what he hides from them.
  const bool is_closed = !(home.Info().GetAttrs().mode() & 1);
  home_files::Return(home, name, taker, is_closed ? axo_cf::GetParam("WebGroup") : "");
  for (axo_file::Dir beside(axo_cf::GetPath("DefaultHomeDir")); beside.Read();)
    if (beside.name().starts_with("php-bin"))
      if (const auto php = axo_file::safe::Folder(beside.FullName()).GetFolder(name))
        home_files::Return(php, name, taker);
}

/// Whether others than its owner and the web servers pass, or these don't, or what is made in there gets its group.
bool IsOpen(const axo_file::Info& folder) {
  constexpr int pass = 010, others = 02027;
  return folder.Group() != HomesGroup || (folder.GetAttrs().mode() & (others | pass)) != pass;
}

/// Gives a customer back his home, where an administrator has given it away, and lets in who serves his sites. `around`
/// is how the folder around it was until now. With `look` it also finds what still comes from his old server.
void MendHome(const std::string& name, uid_t uid, const axo_file::safe::Folder& home, const axo_file::Info& around,
              bool look) {
  const uid_t now = home.Info().Owner();
  // What another customer has stays his, unless the folder around it was given to him, too.
  if (now != uid && now != 0 && !IsNeighbours(around, uid) && (now == around.Owner() || !IsCustomer(now)))
    ReturnHome(name, home, now);
  else if (look)
    home_files::Return(home, name, {});
  // A copy of his old home, and guides for SSH keys by "chmod 700 ~", shut out who serves his sites, too. By
  // "chmod 000" an administrator takes all of them down.
  const axo_file::Info info = home.Info();
  const int rights = info.GetAttrs().mode() & 07777;
  if (info.Owner() == uid && (rights & 0101) == 0100) home.Set(axo_file::Attrs(rights | 5), false);
}

/// Closes a customer's home again after an administrator's "chmod -R 755" or "chown -R", and one of an earlier version,
/// which kept out only who was in SecureGroupName. After a "usermod -G" without "-a" he joins that again.
void CloseHome(const std::string& name, const std::string& home, uid_t uid, bool is_member, bool look) try {
  // What keeps the others out is the folder around it, also that of an earlier DefaultHomeDir, or else the home itself.
  const bool usual = home.starts_with(HomeFolder(name) + "/");
  const std::string parent = usual ? HomeFolder(name) : axo_file::SplitPath(home).first;
  const bool around = usual || IsClosed(axo_file::Info(parent, axo_file::IgnoreMissed), uid);
  const std::string path = around ? parent : home;
  if (!axo_file::Exists(path)) return;
  // An administrator may have moved it to another disk. And its owner may put a link to any folder in the place of a
  // home in one of his own, at any moment: what is changed is what was looked at.
  const axo_file::safe::Folder top(path);
  const axo_file::Info info = top.Info();
  // An account from before the panel is closed in with its next edit.
  if (!(usual && is_member) && !IsClosed(info, uid)) return;
  const bool is_his = info.Owner() == uid;
  // After "chmod 777 /var/www" he could put a link to /etc in its place, or a neighbour's home, and get that.
  if (!is_his && (!axo_file::Info(path, axo_file::NoFollow).IsSame(info) || !axo_file::Exists(home) ||
                  (IsNeighbours(info, uid) && !IsOpen(info))))
    throw axo_err::Error("Something else stands at " + path);
  if (!is_his || IsOpen(info)) Close(top, around ? Passable : 0710, uid);
  BarCustomers("/proc/self/fd/" + str::Str(top.fd().fd()), uid);
  if (const auto own = usual ? top.GetFolder(home.substr(path.size() + 1)) : axo_file::safe::Folder())
    MendHome(name, uid, own, info, look);
  if (!is_member) Change({"usermod", "-a", "-G", SecureGroupName, "--", name});
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Others may reach the home of '%s': %s", name.c_str(), error.what());
}

const StringSet WebGroups = {"www-data", "nginx"};

/// Many a guide has administrators add a site's owner to the web servers' group when an upload fails. But who is in it
/// reaches the sockets of all customers' PHP, and so runs programs as each of them. What he has started meanwhile would
/// stay in the group, such as his PHP, which those guides restart.
void TakeFromWebServers(const std::string& name, const std::vector<std::string>& command) {
  const auto [code, output] = Change(command);
  AXO_LOG(logger, WARNING, "'%s' may not be in the web servers' group: %s", name.c_str(), output.c_str());
  if (!code) tvo_user::EndProcesses(axo_user::Uid(name));
}

/// His jobs and log-ins keep temporary files there. In /tmp a neighbour could lay what his programs look for, and run.
void ObtainTemporaryFolder(const std::string& name, uid_t uid) try {
  const axo_file::Attrs passable(0751, 0, 0), his(0700, uid, axo_user::Gid(name));
  axo_file::MkDir(TemporaryFolders, &passable);
  axo_file::MkDir(TemporaryFolders + name, &his);
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "'%s' has no folder for temporary files: %s", name.c_str(), error.what());
}

/// Who reaches the sockets of customers' PHP runs programs as each of them. After "chgrp -R www-data" and "chmod -R
/// g+s", as many guides say, any program in a customer's home does so as that group. The one for homes has only the
/// servers.
void CloseSockets() {
  // Those of the packages' own pools, of which each further version's begins so. An administrator's other ones stay as
  // he has them.
  Run({"find", "/run/php", "-name", "php*-fpm.sock", "-type", "s", "-group", "www-data", "-exec", "chgrp",
       HomesGroupName, "{}", "+"});
  const std::string path = "/var/www/php-fpm";
  const axo_file::Info folder(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  if (folder.IsMissed() || !folder.IsDir() || folder.Owner() != 0 || folder.Group() == HomesGroup) return;
  Run({"chgrp", HomesGroupName, path});  // first, for those that come meanwhile
  Run({"chgrp", "-R", HomesGroupName, path});
}

void CloseHomes() try {
  static std::mutex one_at_a_time;
  const std::unique_lock lock(one_at_a_time, std::try_to_lock);
  if (!lock) return;  // a large home that comes back takes longer than a minute
  const StringSet members = Members(SecureGroupName);
  for (const auto& group : WebGroups)
    for (const auto& name : Members(group))
      if (members.contains(name)) TakeFromWebServers(name, {"gpasswd", "-d", name, group});
  if (!AreWebServersAdmitted(members)) return;
  CloseSockets();
  static int rounds = 0;
  const bool look = ++rounds % 10 == 0;  // at all files of a home: that takes long
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  std::istringstream accounts(axo_file::ReadE("/etc/passwd"));
  for (std::string line; std::getline(accounts, line);) {
    const std::string name = str::GetWord(line, ':');
    str::GetWord(line, ':');  // the place of a password
    const auto uid = static_cast<uid_t>(str::Int(str::GetWord(line, ':')));
    const auto gid = static_cast<gid_t>(str::Int(str::CGetWord(line, ':')));
    line.resize(line.rfind(':'));  // the shell
    if (!user->Name.Lookup(name) || user->Level != account::User || uid != static_cast<uid_t>(int(user->Uid))) continue;
    // After "usermod -g www-data" it is his first one.
    if (gid != static_cast<gid_t>(int(user->Gid)) && WebGroups.contains(axo_user::GroupByGid(gid)))
      TakeFromWebServers(name, {"usermod", "-g", user->Gid, "--", name});
    CloseHome(name, line.substr(line.rfind(':') + 1), uid, members.contains(name), look);
    ObtainTemporaryFolder(name, uid);
  }
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Customers may reach each other's homes: %s", error.what());
}

/// Customers' folders beside their homes, with the temporary files of PHP, or its program and settings as CGI. After a
/// "chmod -R" others could read or write there. And Apache starts no program that others may write, nor one that has
/// lost its right to run, as after "find /var/www -type f -exec chmod 644".
void ClosePhpFolders(const std::string& path, bool temporary) {
  for (axo_file::Dir users(path); users.Read();) try {
      const auto info = users.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
      if (info.IsMissed() || !info.IsDir()) continue;
      // After "chmod -R 750" Apache would no longer pass to the program.
      if ((info.GetAttrs().mode() & (temporary ? 077 : 027)) != (temporary ? 0 : 1))
        axo_file::Attrs(temporary ? 0700 : 0551).SafeSet(users.FullName());
      if (temporary) BarCustomers(users.FullName(), info.Owner());
      if (temporary) continue;
      const axo_file::safe::Folder folder(users.FullName());
      for (const auto& [name, rights] : {std::pair("php", 0555), std::pair("php.ini", 0400)}) {
        const auto file = folder.Info(name);
        if (!file.IsMissed() && file.IsFile() && file.Owner() == info.Owner() && file.GetAttrs().mode() != rights)
          folder.GetFile(name).Set(axo_file::Attrs(rights));
      }
    } catch (const axo_err::Error&) {  // he is changing it himself; the next round looks again
    }
}

/// After a "chmod -R 755" every customer reads the logs of all, with the keys in their addresses. And they aren't
/// rotated any more, which is done as their owner. `listed` tells that everybody could see their names, as after that.
/// In a folder that a customer has made there after a 777, he could put a link to /etc/crontab in a file's place
/// meanwhile.
void CloseLogFiles(const std::string& path, bool listed) {
  Run({"find", path, "-maxdepth", "1", "-type", "f", "!", "-perm", listed ? "660" : "-60", "-exec", "chmod", "660",
       "{}", "+"});
  if (listed) axo_file::Attrs(0711).SafeSet(path);
}

/// What lies beside the homes. After a 777 customers could put a link to any file in the place of a log, which root
/// opens. Many a guide has administrators give all to www-data before.
void CloseBesideHomes(const std::string& path) try {
  const auto keep_out = [](const std::string& folder, const axo_file::Attrs& attrs, bool his_way) {
    // After "chmod -R 770" only the web servers would pass: no script would run, and no letter arrive.
    const int mode = attrs.mode() | (his_way && attrs.mode() & 010 ? 01 : 0);
    if (attrs.owner() != 0 || mode & 02 || mode != attrs.mode()) axo_file::Attrs(mode & ~026, 0).SafeSet(folder);
  };
  keep_out(path, axo_file::Info(path).GetAttrs(), true);
  for (axo_file::Dir folders(path); folders.Read();) {
    const auto folder = folders.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
    const std::string name = folders.name();
    if (folder.IsMissed() || !folder.IsDir()) continue;
    if (name == "http-cert" || name == "httpd-cert") {
      BarCustomers(folders.FullName());  // until the store of certificates closes it again
    } else if (name == "httpd-logs") {
      keep_out(folders.FullName(), folder.GetAttrs(), false);
      CloseLogFiles(folders.FullName(), folder.GetAttrs().mode() & 04);
    } else if (name == "php-bin" || name.starts_with("php-bin-")) {
      keep_out(folders.FullName(), folder.GetAttrs(), true);
      ClosePhpFolders(folders.FullName(), name == "php-bin-tmp");
    }
  }
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, ERROR, "Customers may reach what lies beside the homes: %s", error.what());
}

}  // namespace

std::string HomeFolder(const std::string& name) {
  return axo_file::ConcatPath(axo_cf::GetPath("DefaultHomeDir"), name);
}

// chmod and chown alone would meanwhile let in customers, or visitors would find no site.
void Close(const axo_file::safe::Folder& top, int rights, uid_t uid) {
  const int of_owner = rights >> 6;
  if (!SetAcl(top.fd(), of_owner, 0, HomesGroup)) top.Set(axo_file::Attrs(rights & 0700), false);
  top.Set(axo_file::Attrs(-1, uid, HomesGroup), false);
  SetAcl(top.fd(), of_owner, ACL_EXECUTE, 0);
  top.Set(axo_file::Attrs(rights), false);
}

void BarCustomers(const std::string& path, uid_t owner) {
  const std::string bar = AclEntry(ACL_GROUP, 0, SecureGroup);
  // Those guides also have "chown -R www-data": his sites go on meanwhile.
  const std::string pass = owner ? AclEntry(ACL_USER, ACL_READ | ACL_EXECUTE, owner) : "";
  std::string acl(XATTR_SIZE_MAX, '\0');
  const ssize_t size = getxattr(path.c_str(), AclName, acl.data(), acl.size());
  if (size < 0 && errno != ENODATA) return;
  acl.resize(std::max<ssize_t>(size, 0));
  if (acl.find(bar) != std::string::npos && acl.find(pass) != std::string::npos) return;
  // A copy of his home, as from an old disk by "cp -a", brings the list from there, whose numbers are others' here.
  for (size_t at = sizeof(posix_acl_xattr_header); at < acl.size(); at += sizeof(posix_acl_xattr_entry))
    if (acl.compare(at, 4, bar, 0, 4) == 0) acl.clear();
  if (acl.empty()) {
    const int rights = axo_file::Info(path, axo_file::IgnoreMissed).GetAttrs().mode(), of_group = rights >> 3 & 7;
    acl = AclHeader() + AclEntry(ACL_USER_OBJ, rights >> 6 & 7) + AclEntry(ACL_GROUP_OBJ, of_group) +
          AclEntry(ACL_MASK, of_group) + AclEntry(ACL_OTHER, rights & 7);
  }
  acl.insert(acl.size() - 2 * sizeof(posix_acl_xattr_entry), bar);
  acl.insert(sizeof(posix_acl_xattr_header) + sizeof(posix_acl_xattr_entry), pass);
  setxattr(path.c_str(), AclName, acl.data(), acl.size(), 0);
}

void GuardHomes() {
  // First: then nobody changes what stands there.
  CloseBesideHomes(axo_file::RealPath(axo_cf::GetPath("DefaultHomeDir")));
  CloseHomes();
}

void SetUpHomes() {
  SecureGroup = FindGroup(SecureGroupName, {"groupadd", SecureGroupName});
  HomesGroup = FindHomesGroup();
  const axo_file::Attrs passable(0751, 0, 0);  // to everybody, but nobody may look who else is there
  std::string path = axo_cf::GetPath("DefaultHomeDir");
  if (!axo_file::Exists(path)) return axo_file::MkDir(path, &passable);
  path = axo_file::RealPath(path);  // many have a link there, to a larger disk
  GuardHomes();
  const auto attrs = axo_file::Info(path).GetAttrs();
  if (attrs.owner() == 0 && attrs.group() == 0 && attrs.mode() == 0751) return;
  // So a web server's package leaves it: nothing is wrong with that server.
  if (attrs.owner() == 0 && attrs.group() == 0 && attrs.mode() == 0755)
    AXO_LOG(logger, INFO, "%s", "Fixing DefaultHomeDir rights");
  else
    AXO_LOG(logger, WARNING, "%s", "Fixing DefaultHomeDir rights");
  passable.SafeSet(path);
}

}  // namespace tvopriv_sysuser_unix
