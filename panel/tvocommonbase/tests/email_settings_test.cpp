/*
 * Tests the settings files for mail programs: each must have the ports of its protocol, and an
 * address must not break the file's syntax.
 */
#include <gmock/gmock.h>
#include <libaxo/axoerr.h>
#include <tvocommonbase/email_settings.h>

using namespace email_settings;
using testing::AllOf;
using testing::HasSubstr;

namespace {

// Each port is different, so a mixed-up field shows.
const EmailParams Bob = {"a.test", "bob@a.test", "", "25", "465", "", "110", "995", "143", "993"};

TEST(EmailSettings, EachFileNamesThePortsOfItsKind) {
  // Ports are written in hexadecimal: 6e is 110 and 19 is 25; below, 3e1 is 993 and 1d1 is 465.
  EXPECT_THAT(GetOutlookPOP(Bob, "express"),
              AllOf(HasSubstr("Internet Account Manager\\Accounts\\bob@a.test]\n"),
                    HasSubstr("\"POP3 Server\"=\"mail.a.test\"\n\"POP3 Port\"=dword:0000006e\n"),
                    HasSubstr("\"SMTP Port\"=dword:00000019\n")));
  EXPECT_THAT(
      GetOutlookIMAPSSL(Bob, ""),
      AllOf(HasSubstr("OMI Account Manager"), HasSubstr("\"IMAP Port\"=dword:000003e1\n"),
            HasSubstr("\"SMTP Port\"=dword:000001d1\n"), HasSubstr("\"IMAP Secure Connection\"=dword:00000001\n")));
  EXPECT_THAT(GetThunderbird(Bob), HasSubstr("<incomingServer type=\"pop3\"><hostname>mail.a.test</hostname>"
                                             "<port>995</port><socketType>SSL</socketType>"));
}

TEST(EmailSettings, AnAddressCannotLeaveItsValue) {
  EmailParams params = Bob;
  params.email = "a\"b\\c@a.test";
  // Quotes and backslashes get a backslash before them.
  EXPECT_THAT(GetOutlookPOP(params, ""), HasSubstr("\"Account Name\"=\"a\\\"b\\\\c@a.test\"\n"));
  // A line break would let the rest begin a section of its own, so it is refused.
  params.email = "a\n[HKEY_LOCAL_MACHINE]";
  EXPECT_THROW(GetOutlookPOP(params, ""), axo_err::Value);
}

}  // namespace
