#include "kit/ftpd.h"

#include "kit/testkit.h"

namespace testkit {

void PrepareFtpd() {
  WriteFile("ftp.pam",
            "auth requisite pam_succeed_if.so user = bob\n"
            "auth required pam_permit.so\n"
            "account required pam_permit.so\n");
  Cover("/etc/pam.d/vsftpd", "ftp.pam");
  const std::string folders = "secure_chroot_dir=" + WorkDir() + "/empty\nlocal_root=" + WorkDir() + "/ftp\n";
  WriteFile("vsftpd.conf", folders + R"(listen=YES
background=NO
seccomp_sandbox=NO
anonymous_enable=NO
local_enable=YES
write_enable=YES
local_umask=022
guest_enable=YES
guest_username=daemon
virtual_use_local_privs=YES
chroot_local_user=YES
allow_writeable_chroot=YES
force_local_data_ssl=NO
force_local_logins_ssl=NO
)");
  Must("mkdir empty ftp && chown daemon ftp && chmod 600 vsftpd.conf");
}

std::unique_ptr<Server> StartFtpd(int port, const std::string& options) {
  return std::make_unique<Server>("vsftpd -olisten_port=" + std::to_string(port) + " " + options + " vsftpd.conf",
                                  port);
}

}  // namespace testkit
