#pragma once
#include <libaxo/axorpc_ssh.h>

#include <string>

namespace tvo_repo {

/// Installs packages on another machine, of the Red Hat or the Debian family, over a connection that is logged in there
/// as root:
///
///   tvo_repo::Installer installer(ssh, "tmp");
///   installer.InstallPackage("rsync", "");
///
/// A command's prefix is shell text before it, such as "LANG=C". The maker's packages come from the addresses in the
/// paths "RepoMirrorURL" and "RepoKeyURL" of the settings. What was installed before a failure stays.
class Installer {
 public:
  /// `tmp_dir` is a folder here. Throws not_implemented for other systems.
  Installer(axo_rpc::SSH& ssh, const std::string& tmp_dir);

  /// Also when the name is a part of another package's.
  bool PacketInstalled(const std::string& name);
  void UpdatePkgCache();                                             // apt_get_update
  void UpdatePacket(const std::string& name, std::string prefix);    // update_pkg
  void InstallPackage(const std::string& name, std::string prefix);  // install
  /// Does nothing on Debian.
  void InstallByURL(const std::string& url);  // install_url

  // The maker's repositories: the base one, and the one that this machine uses too. Throw install_repository.

  void InstallTvoRepo();
  void InstallCommonRepo();

 private:
  void InstallAptRepo(const std::string& list);

  bool redhat_;
  axo_rpc::SSH ssh_;
  std::string tmp_dir_;
};

}  // namespace tvo_repo
