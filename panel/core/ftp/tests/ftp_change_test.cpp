/*
 * Checks what happens to accounts when the FTP server is exchanged for another, and that
 * installation stops when a container has port 21. The suite starts with vsftpd and has the
 * packages of the other servers on offer, so a test can switch between them and see who gets in.
 */
#include "ftpkit.h"

namespace {

class FtpChange : public ftpkit::FtpKit {
 protected:
  static void SetUpTestSuite() {
    Serve("vsftpd", {.offered = "vsftpd libpam-pwdfile proftpd-core proftpd-mod-crypto pure-ftpd"});
  }
};

TEST_F(FtpChange, AccountsFollowToEachServerAndDeletedOnesDontComeBack) {
  // True if the panel's list of problems advises the update command, which it should only when the
  // server's configuration is lost.
  const auto lost = [] {
    Must("feature.removed");
    return Must("-o xml problems").find("sbin/feature --update") != std::string::npos;
  };
  Add("stays");
  Add("goes");
  EXPECT_FALSE(lost());
  Software("+proftpd -vsftpd");
  EXPECT_FALSE(lost());
  EXPECT_EQ(Admitted("stays:secret1 goes:secret1"), "goes:secret1 stays:secret1");
  // Deleted while ProFTPD serves, "goes" must stay out when vsftpd returns, which knew it before.
  Must("ftp.user.delete elid=goes");
  Software("+pureftpd -proftpd");
  EXPECT_EQ(Admitted("stays:secret1"), "stays:secret1");
  Software("+vsftpd -pureftpd");
  InPanel("apt-get -y purge proftpd-core");  // the user "ftp" goes with it
  EXPECT_EQ(Admitted("stays:secret1 goes:secret1"), "stays:secret1");
  EXPECT_THAT(Call("feature.edit sok=ok elid=ftp packagegroup_ftp=turn_off").text, testing::HasSubstr("stays"));
  InPanel("cp var/replaced/etc/vsftpd.conf /etc");  // as when it is purged and installed anew
  EXPECT_TRUE(lost());
}

// A server that doesn't notice would come before it at the next boot.
TEST_F(FtpChange, AContainerKeepsItsPort) {
  // The copy of Python gets the name docker-proxy, so that the holder of the port looks like a
  // container's.
  InPanel("systemctl stop vsftpd; cp $(readlink -f /usr/bin/python3) /root/docker-proxy && "
          "systemd-run /root/docker-proxy -m http.server 21");
  ASSERT_TRUE(Soon("ss -Hltnp sport = :21", "docker-proxy"));
  EXPECT_THAT(InPanel("sbin/feature +panvera-pkg-vsftpd").text, testing::HasSubstr("A container has port 21"));
}

}  // namespace
