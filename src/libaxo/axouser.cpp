#include <grp.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <sstream>
#include <type_traits>
#include <vector>

namespace axo_user {
namespace {

// What `take` reads of the entry that a reentrant look-up of the system finds; nothing when there is none. The look-up
// says itself when its buffer, which holds the texts of the entry, is too small.
template <class Key, class Entry, class Take>
auto GetEntry(std::type_identity_t<Key> key, int (*lookup)(Key, Entry*, char*, size_t, Entry**), int size_hint,
              Take take) -> std::optional<decltype(take(Entry()))> {
  const long hint = sysconf(size_hint);
  std::vector<char> buffer(hint > 0 ? hint : 1024);
  for (;;) {
    Entry entry, *found = nullptr;
    const int error = lookup(key, &entry, buffer.data(), buffer.size(), &found);
    if (found) return take(entry);
    if (error == 0 || error == ENOENT) return std::nullopt;
    if (error != ERANGE) throw axo_err::System("GetEntry", error);
    buffer.resize(buffer.size() * 2);
  }
}

template <class Take>
auto User(const std::string& name, Take take) {
  const auto value = GetEntry(name.c_str(), getpwnam_r, _SC_GETPW_R_SIZE_MAX, take);
  if (!value) throw Fail("user_not_exists", name);
  return *value;
}

}  // namespace

Fail::Fail(const std::string& object, const std::string& value) : Error("user", object, value) {
  set_report();
}

std::string GetDefaultAdministrator() {
  return "root";
}

bool Exists(const std::string& user) {
  return GetEntry(user.c_str(), getpwnam_r, _SC_GETPW_R_SIZE_MAX, [](const passwd&) { return true; }).has_value();
}

uid_t Uid(const std::string& user) {
  return User(user, [](const passwd& entry) { return entry.pw_uid; });
}

gid_t Gid(const std::string& user) {
  return User(user, [](const passwd& entry) { return entry.pw_gid; });
}

std::string GetHome(const std::string& user) {
  return User(user, [](const passwd& entry) { return std::string(entry.pw_dir); });
}

gid_t GroupGid(const std::string& name) {
  const auto gid =
      GetEntry(name.c_str(), getgrnam_r, _SC_GETGR_R_SIZE_MAX, [](const group& entry) { return entry.gr_gid; });
  if (!gid) throw Fail("group_not_exists", name);
  return *gid;
}

std::vector<gid_t> Groups(const std::string& user, gid_t primary) {
  std::vector<gid_t> groups(64);
  int count = static_cast<int>(groups.size());
  while (getgrouplist(user.c_str(), primary, groups.data(), &count) < 0) groups.resize(static_cast<size_t>(count));
  groups.resize(static_cast<size_t>(count));
  // With no handle or memory left the look-up tells the primary group alone, and no error. A customer's program would
  // be out of the group that keeps him from the message bus, and so from all of the server's memory. So what the
  // server's own file says is read here, too.
  std::istringstream lines(axo_file::Read("/etc/group"));
  for (std::string line; std::getline(lines, line);) {
    str::GetWord(line, ':');  // its name
    str::GetWord(line, ':');
    const auto gid = static_cast<gid_t>(str::Int(str::GetWord(line, ':')));
    const bool is_in = ("," + line + ",").find("," + user + ",") != std::string::npos;
    if (is_in && std::ranges::find(groups, gid) == groups.end()) groups.push_back(gid);
  }
  return groups;
}

std::string NameByUid(uid_t uid) {
  return GetEntry(uid, getpwuid_r, _SC_GETPW_R_SIZE_MAX, [](const passwd& entry) { return std::string(entry.pw_name); })
      .value_or("");
}

std::string GroupByGid(gid_t gid) {
  return GetEntry(gid, getgrgid_r, _SC_GETGR_R_SIZE_MAX, [](const group& entry) { return std::string(entry.gr_name); })
      .value_or("");
}

}  // namespace axo_user
