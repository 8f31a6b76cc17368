/*
 * Prepares an SSH server to which root can log in by key or password, and starts it. PrepareSshd
 * has to come first, in a secluded program: it covers files of the machine and makes the
 * configuration and keys that StartSshd's command names.
 */
#include "kit/sshd.h"

#include <fcntl.h>
#include <libaxo/reshandle.h>

#include <filesystem>

#include "kit/testkit.h"

namespace testkit {

void PrepareSshd() {
  // pam_exec passes the password on standard input with a NUL behind it, which tr removes before
  // the comparison.
  WriteFile("check", "#!/bin/sh\n[ \"$(tr -d '\\0')\" = secret ]\n");
  WriteFile("pam", "auth required pam_exec.so quiet expose_authtok " + WorkDir() +
                       "/check\naccount required pam_permit.so\nsession required pam_permit.so\n");
  Cover("/etc/pam.d/sshd", "pam");
  WriteFile("sshd.conf",
            "UsePAM yes\nPermitRootLogin yes\nStrictModes no\nPidFile none\nSubsystem sftp internal-sftp\n"
            "AuthorizedKeysFile " +
                WorkDir() + "/authorized_keys\n");
  // The shell's own start-up files take their time.
  std::filesystem::create_directory("home");
  // Opened before /root is covered. If the checkout lies below it, this descriptor still leads
  // there, and the folder can be mounted into the empty home.
  const ResHandle sources(open(SourceDir().c_str(), O_PATH | O_CLOEXEC));
  Cover("/root", "home");
  if (SourceDir().starts_with("/root/")) {
    std::filesystem::create_directories(SourceDir());
    Cover(SourceDir(), "/proc/self/fd/" + std::to_string(int(sources)));
  }
  Must(
      "chmod +x check && mount -t tmpfs none /run && mkdir /run/sshd && for t in ed25519 rsa ecdsa; do "
      "ssh-keygen -q -N '' -t $t -f host_$t && ssh-keygen -q -N '' -t $t -f user_$t || exit; done && "
      "ssh-keygen -q -N secret -t ed25519 -f user_locked && cat user_*.pub >authorized_keys");
}

std::unique_ptr<Server> StartSshd(int port, const std::string& options) {
  return std::make_unique<Server>("/usr/sbin/sshd -D -e -f sshd.conf -p " + std::to_string(port) + " " + options, port);
}

}  // namespace testkit
