#include <email/sendmaillike/tests/table_cases.h>

const mailkit::Server mailkit::server = mailkit::Sendmail;

namespace mailkit {

TEST_F(MailTest, MoreForwardsThanAnEntryHoldsAreRefusedInWords) {
  AddDomain("many.example");
  std::string forwards;
  for (int i = 0; i < 500; ++i) forwards += "friend" + std::to_string(i) + "@far.example ";
  EXPECT_TRUE(Fails("email.edit sok=ok name=ann plid=many.example passwd=secret 'forward=" + forwards + "'",
                    "too many addresses"));
}

}  // namespace mailkit
