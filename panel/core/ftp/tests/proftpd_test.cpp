#include "ftpkit.h"

constexpr ftpkit::Server Tested{"proftpd", "proftpd-core proftpd-mod-crypto"};

#include "ftp_cases.h"

namespace ftpkit {

// What a link leads to looks like any other path when it enters a folder.
TEST_F(FtpServer, NobodyIsShutIntoANeighboursFolder) {
  EXPECT_EQ(InPanel("grep -c homeguard /proc/$(cat /run/proftpd.pid)/maps >/dev/null && . /etc/default/proftpd && "
                    "for folder in ~bob ~ann /var/www; do python3 -c 'import os, pwd, sys; "
                    "os.seteuid(pwd.getpwnam(\"bob\").pw_uid); os.seteuid(0); os.chroot(sys.argv[1])' $folder "
                    "2>/dev/null; echo $?; done")
                .text,
            "0\n1\n1\n");
}

// A new name stands nowhere yet, and after a boot the DNS can be late.
TEST_F(FtpServer, StartsThoughNobodyKnowsTheServersName) {
  Add("still_there");
  InPanel("hostname new.example; service proftpd restart; hostname server.example");
  EXPECT_TRUE(Soon("curl -sSl -u still_there:secret1 ftp://192.0.2.1/ && echo in", "in"));
}

// The web server would follow it to his other sites.
TEST_F(FtpServer, NoAccountMakesALinkOutOfItsFolder) {
  Add("linking", "home=/linking");
  InPanel("mkdir -m 755 ~bob/linking/var");
  EXPECT_EQ(Curl("linking:secret1", "-Q 'SITE SYMLINK /var /out'").code, 21) << "the server didn't refuse it";
}

}  // namespace ftpkit
