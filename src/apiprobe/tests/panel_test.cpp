#include <kit/panel.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

class ProbeTest : public testkit::PanelTest {
 protected:
  /// Plays the life of a user, after `sed` has changed it.
  static testkit::Output Play(const std::string& options, const std::string& change = "") {
    return InPanel("sed '" + change + "' " + testkit::SourceDir() +
                   "/src/apiprobe/tests/users.xml >/tmp/user.life.xml && sbin/apiprobe " + options +
                   " /tmp/user.life.xml 2>&1");
  }
};

TEST_F(ProbeTest, PlaysAUsersLife) {
  const auto run = Play("");
  EXPECT_EQ(run.code, 0) << run.text;
  EXPECT_THAT(run.text,
              AllOf(HasSubstr("Wait longtask with id: tvostat\033[1;32m OK"), HasSubstr("Tested actions: 6\n"),
                    Not(HasSubstr("available actions: 0")), HasSubstr("Total: 1. Success: 1. Failed: 0\n")));
  EXPECT_THAT(InPanel("cat var/delete_objects").text, Not(HasSubstr("user.edit"))) << "he was deleted by the file";
}

TEST_F(ProbeTest, NamesTheCheckThatFailsAndLeavesNothingBehind) {
  const auto run = Play("--junit --stoperror", "s/>Pro Be</>Other</");
  EXPECT_EQ(run.code, 1);
  EXPECT_THAT(run.text, AllOf(HasSubstr("3.1\t\tCheck value for column fullname expected 'Other' got 'Pro Be'"),
                              Not(HasSubstr("CALL: su")), HasSubstr("Failed test list:\nuser.life\n")));
  EXPECT_THAT(InPanel("cat apiprobeout.xml").text,
              AllOf(HasSubstr("<testsuite name=\"user\" tests=\"1\" disabled=\"0\" errors=\"0\" failures=\"1\""),
                    HasSubstr("<failure message=\"step: 3  expected 'Other'")));
  EXPECT_NE(InPanel("id probe").code, 0);
}

TEST_F(ProbeTest, DeletesNothingThatWasThereBefore) {
  AddUser("probe");
  const std::string id =
      InPanel("sqlite3 etc/panvera.db \"SELECT id FROM users WHERE name='probe'\" | tr -d '\\n'").text;
  EXPECT_EQ(Play("--junit --stoperror", "s/>77</>" + id + "</").code, 1);
  EXPECT_EQ(InPanel("id probe").code, 0);
}

TEST_F(ProbeTest, ABrokenFileIsAFailedOne) {
  for (const char* change : {"/<answer>/d", "s/username=\"root\"/username=\"nobody-here\"/"})
    EXPECT_THAT(Play("--to 2", change).text, HasSubstr("Total: 1. Success: 0. Failed: 1\n")) << change;
}

}  // namespace
