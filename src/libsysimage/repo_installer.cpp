#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libsysimage/ostemplates_common.h>
#include <libsysimage/repo_installer.h>
#include <libsysimage/ssh_utils.h>
#include <libsysimage/ssh_utils_file.h>
#include <tvoapi/stdconfig.h>

static axo_log::Module logger("installer", "core");

namespace tvo_repo {

using axo_proc::Escape;
namespace remote = ssh_utils::file;

namespace {

constexpr char BaseRepo[] = "veltrano-base.repo";
constexpr char BaseList[] = "/etc/apt/sources.list.d/veltrano-base.list";
constexpr char CommonRepo[] = "/etc/yum.repos.d/veltrano.repo";
constexpr char CommonList[] = "/etc/apt/sources.list.d/veltrano.list";
constexpr std::size_t FetchSeconds = 60;

// Below one of the maker's addresses.
std::string Address(const char* setting, const char* path) {
  return axo_cf::GetPath(setting) + "/" + path;
}

void CopyThere(axo_rpc::SSH& ssh, const std::string& from, const std::string& to) {
  remote::Replace(ssh, to, axo_file::Read(from));
}

// dpkg can ask nobody there: who has changed a settings file keeps his own.
constexpr char AptInstall[] =
    "DEBIAN_FRONTEND=noninteractive apt-get -yq install -o Dpkg::Options::=\"--force-confdef\" "
    "-o Dpkg::Options::=\"--force-confold\" ";

// The key vouches for all packages, so nobody on the way may change it.
std::string KeyAddress(const char* path) {
  const std::string address = Address("RepoKeyURL", path);
  if (!address.starts_with("https://")) throw axo_err::Value("RepoKeyURL", address);
  return address;
}

// Every failure of a step is told by the repository's name.
template <class Step>
void ForRepository(const std::string& name, Step step) {
  try {
    step();
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, ERROR, "Repository '%s': %s", name.c_str(), e.what());
    throw axo_err::Error("install_repository", name);
  }
}

}  // namespace

Installer::Installer(axo_rpc::SSH& ssh, const std::string& tmp_dir) : ssh_(ssh), tmp_dir_(tmp_dir) {
  const int type = ssh_utils::os_info::Type(ssh_);
  redhat_ = axo_env::IsRedHatFamily(type);
  if (!redhat_ && !axo_env::IsDebianFamily(type)) throw axo_err::Error("not_implemented");
}

bool Installer::PacketInstalled(const std::string& name) {
  return ssh_.Execute(redhat_ ? "yum list installed | grep " + Escape(name)
                              : "dpkg -l | grep " + Escape(name) + " | grep '^ii'")
             .Result() == 0;
}

void Installer::UpdatePkgCache() {
  if (!redhat_ && ssh_.Execute("apt-get -y update").Result() != 0) throw axo_err::Error("apt_get_update");
}

void Installer::UpdatePacket(const std::string& name, std::string prefix) {
  UpdatePkgCache();
  if (!prefix.empty()) prefix += " ";
  // "apt-get upgrade" would take every package of the host.
  const std::string output =
      ssh_.Execute(prefix + (redhat_ ? "yum update -y " : AptInstall + std::string("--only-upgrade ")) + Escape(name))
          .Str();
  const int status = ssh_.Result();
  if (status == 0) return;
  AXO_DEBUG(logger, "error code: %d", status);
  AXO_DEBUG(logger, "update output: %s", output.c_str());
  throw axo_err::Error("update_pkg").add_param("packet", name);
}

void Installer::InstallPackage(const std::string& name, std::string prefix) {
  if (!prefix.empty()) prefix += " ";
  const std::string output =
      ssh_.Execute(prefix + (redhat_ ? "yum -y install " : AptInstall + std::string("--no-remove ")) + Escape(name) +
                   " 2>&1")
          .Str();
  if (ssh_.Result() == 0) return;
  AXO_LOG(logger, ERROR, "remote install error:\n%s", output.c_str());
  throw axo_err::Error("install", "remote", name);
}

void Installer::InstallByURL(const std::string& url) {
  if (redhat_ && ssh_.Execute("rpm -Uvh " + Escape(url)).Result() != 0) throw axo_err::Error("install_url", url);
}

void Installer::InstallTvoRepo() {
  if (redhat_) {
    ForRepository(BaseRepo, [this] {
      const axo_file::Tmp file(axo_file::ConcatPath(tmp_dir_, BaseRepo));
      ostemplate::Fetch(Address("RepoMirrorURL", "repo/centos/") + BaseRepo, file.path, FetchSeconds);
      CopyThere(ssh_, file.path, axo_file::ConcatPath("/etc/yum.repos.d", BaseRepo));
    });
    ssh_.Execute("rpm --import " + Escape(KeyAddress("repo/veltrano.gpg.key"))).Result();
    return;
  }
  if (!axo_file::Exists(BaseList)) {
    AXO_LOG(logger, WARNING, "Veltrano base repo file '%s' does not exists", BaseList);
    return;
  }
  ForRepository(BaseList, [this] {
    if (!remote::Exists(ssh_, BaseList, "e")) InstallAptRepo(BaseList);
  });
}

void Installer::InstallCommonRepo() {
  if (redhat_) {
    InstallPackage("epel-release", "");
    ForRepository(CommonRepo, [this] { CopyThere(ssh_, CommonRepo, CommonRepo); });
  } else {
    ForRepository(CommonList, [this] { InstallAptRepo(CommonList); });
  }
}

void Installer::InstallAptRepo(const std::string& list) {
  const std::string content = axo_file::Read(list);
  // The key is fetched here and comes first: a small host has neither wget nor gnupg, and apt refuses a repository
  // whose signature it can't check.
  const axo_file::Tmp key(axo_file::ConcatPath(tmp_dir_, "veltrano.asc"));
  ostemplate::Fetch(KeyAddress("repo/debian/veltrano.gpg.key"), key.path, FetchSeconds);
  CopyThere(ssh_, key.path, "/etc/apt/trusted.gpg.d/veltrano.asc");
  remote::Replace(ssh_, list, content);
  ssh_.Execute("apt-get -y update").Result();
}

}  // namespace tvo_repo
