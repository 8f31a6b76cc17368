#include <email/tests/mail_cases.h>

namespace mailkit {

const Server server = Postfix;

// Else it would be taken, and returned to whomever a stranger names as its sender.
TEST_F(MailTest, AQuotedAddressLeadsWhereItIsTakenFor) {
  AddDomain("quoted.example");
  AddBox("ann@quoted.example");
  EXPECT_TRUE(Arrives("'\"ann+a b\"@quoted.example'", "ann@quoted.example", "quoted"));
}

}  // namespace mailkit
