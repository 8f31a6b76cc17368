// From the front server's rights to those of a system user.
#include <grp.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axouser.h>
#include <netdb.h>
#include <pwd.h>
#include <security/pam_appl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "data.h"

namespace tvo_cgi {

namespace {

struct User {
  explicit User(const std::string& user) : name(user) {
    const passwd* entry = getpwnam(user.c_str());
    if (!entry) throw std::runtime_error("failed to get pw entry");
    uid = entry->pw_uid;
    gid = entry->pw_gid;
    home = entry->pw_dir;
  }

  std::string name;
  std::string home;
  uid_t uid;
  gid_t gid;
};

/// The session's steps are taken once; none stays open. Trouble with them stops nobody.
void RunPam(const std::string& user) {
  AXO_DEBUG(logger, "starting PAM session for user '%s'", user.c_str());
  const pam_conv conversation{&myconv, nullptr};
  pam_handle_t* pam = nullptr;
  if (pam_start("login", user.c_str(), &conversation, &pam) != PAM_SUCCESS) {
    AXO_LOG(logger, WARNING, "%s", "failed to start PAM session");
    return;
  }
  AXO_DEBUG(logger, "PAM start done");
  int code = PAM_SUCCESS;
  for (const auto& [step, name] :
       {std::pair{&pam_open_session, "open_session"}, {&pam_close_session, "close_session"}}) {
    code = step(pam, PAM_SILENT);
    if (code != PAM_SUCCESS) {
      AXO_LOG(logger, WARNING, "PAM error %d (%s) on %s", code, pam_strerror(pam, code), name);
      break;
    }
    AXO_DEBUG(logger, "PAM %s - ok", name);
  }
  pam_end(pam, code);
}

/// Makes the resolver read its files while they are those of the system.
void InitResolver() {
  AXO_LOG(logger, TRACE, "%s Init resolver", "ChRoot");
  addrinfo* found = nullptr;
  if (!getaddrinfo("localhost", nullptr, nullptr, &found)) freeaddrinfo(found);
}

void Become(const User& user, const std::vector<gid_t>& groups) {
  if (setgroups(groups.size(), groups.data()) || setgid(user.gid) || setuid(user.uid))
    throw std::runtime_error("failed to become user '" + user.name + "'");
}

struct stat Look(const std::string& path) {
  struct stat info {};
  if (stat(path.c_str(), &info)) throw std::runtime_error("stat error");
  return info;
}

bool IsSame(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

void Enter(const std::string& folder) {
  if (chdir(folder.c_str())) throw std::runtime_error("no such directory '" + folder + "'");
}

/// Enters a folder below the current one, which is the user's home. Links must not lead out of it.
void EnterBelow(std::string folder) {
  const struct stat home = Look(".");
  folder.erase(0, std::min(folder.find_first_not_of('/'), folder.size()));
  if (!folder.empty()) Enter(folder);
  for (std::string path = ".";; path += "/..") {
    const struct stat here = Look(path);
    if (IsSame(here, home)) return;
    if (IsSame(here, Look(path + "/.."))) throw std::runtime_error("it is not your folder");
  }
}

}  // namespace

int myconv(int count, const pam_message**, pam_response** answers, void* data) {
  if (!data || count < 1) return PAM_CONV_ERR;
  // The library frees what it is given.
  auto* all = static_cast<pam_response*>(calloc(static_cast<size_t>(count), sizeof(pam_response)));
  if (!all) return PAM_BUF_ERR;
  for (int i = 0; i < count; ++i) all[i].resp = strdup(static_cast<const char*>(data));
  *answers = all;
  return PAM_SUCCESS;
}

void Cgi::Data::HandOver(const std::string& name, bool chroot) {
  const User user(name);
  if (!user.uid) return;
  const auto home = axo_file::safe::OpenHome(user.name, user.home);
  const axo_file::Attrs attrs(0644, user.uid, user.gid);
  for (auto& [element, file] : files) {
    const auto [folder, base] = axo_file::SplitPath(file.path);
    const std::string target = axo_file::ConcatPath(user.home, base);
    attrs.SafeSet(file.path, false);
    AXO_DEBUG(logger, "moving file '%s' stored as '%s' to '%s'", element.c_str(), file.path.c_str(), target.c_str());
    axo_file::safe::Folder(folder).Move(base, home, base);
    file.path = chroot ? "/" + base : target;
  }
}

// All that reads the system's files comes before the change of the root: in the user's home they would be the user's,
// and we are still root.
void Cgi::Su(const std::string& name, const std::string& folder, bool chroot, bool pam) const {
  data_->HandOver(name, chroot);
  const User user(name);
  if (!user.uid) {
    if (setgid(0) || setuid(0)) throw std::runtime_error("failed to become user '" + name + "'");
    return Enter(folder.empty() ? user.home : folder);
  }
  const auto groups = axo_user::Groups(user.name, user.gid);
  if (pam) RunPam(name);
  if (chroot) InitResolver();
  if (chroot ? ::chroot(user.home.c_str()) || chdir("/") : chdir(user.home.c_str()))
    throw std::runtime_error("failed to chroot to users home folder");
  Become(user, groups);
  if (folder.empty()) return;
  chroot ? Enter(folder) : EnterBelow(folder);
}

}  // namespace tvo_cgi
