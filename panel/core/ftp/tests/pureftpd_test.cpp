#include "ftpkit.h"

constexpr ftpkit::Server Tested{"pureftpd", "pure-ftpd"};

#include "ftp_cases.h"

namespace ftpkit {

TEST_F(FtpServer, WhoeverRemovesItCanStillSuspendACustomer) {
  InPanel("mv $(command -v pure-pw) /root/");
  Restart();
  Must("user.suspend elid=ann");
  Must("user.resume elid=ann");
  InPanel("mv /root/pure-pw /usr/bin/");
  Restart();
}

}  // namespace ftpkit
