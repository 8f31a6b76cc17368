/*
 * Runs the common cases against Pure-FTPd, and one more in which its tool is missing.
 */
#include "ftpkit.h"

constexpr ftpkit::Server Tested{"pureftpd", "pure-ftpd"};

#include "ftp_cases.h"

namespace ftpkit {

TEST_F(FtpServer, WhileItIsRemovedCustomersCanBeSuspendedAndDeletedAllTheSame) {
  AddUser("cy", "limit_ftp_users=100");
  AddUser("di", "limit_ftp_users=100");
  Must("ftp.user.edit sok=ok owner=cy name=resting passwd=secret1 home=/");
  Must("ftp.user.edit sok=ok owner=di name=gone passwd=secret1 home=/");
  // Without pure-pw the panel can't change accounts. What was suspended or deleted meanwhile must
  // be shut out once the tool is back.
  InPanel("mv $(command -v pure-pw) /root/");
  Restart();
  Must("user.suspend elid=cy");
  Must("user.delete elid=di");
  InPanel("mv /root/pure-pw /usr/bin/");
  Restart();
  EXPECT_EQ(Admitted("resting:secret1 gone:secret1"), "");
  Must("user.resume elid=cy");
  EXPECT_EQ(Admitted("resting:secret1 gone:secret1"), "resting:secret1");
}

}  // namespace ftpkit
