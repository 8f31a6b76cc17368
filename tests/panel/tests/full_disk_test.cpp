#include <kit/panel.h>

using testing::HasSubstr;
using testing::Not;

namespace {

class FullDisk : public testkit::PanelTest {};

TEST_F(FullDisk, StopsNoPageAndIsNamedInEachRefusal) {
  AddUser("bob");
  const std::string accounts = "cat /etc/passwd /etc/shadow", before = InPanel(accounts).text;
  ASSERT_EQ(InPanel("cp -a var /tmp/var && mount -t tmpfs -o size=32m tmpfs var && cp -a /tmp/var/. var").code, 0);
  Restart();
  Must("session.newkey username=root key=0123456789abcdef1");
  const std::string open = "curl -fksL -b /tmp/cookies -c /tmp/cookies https://127.0.0.1:1500/panvera?func=";
  InPanel("sbin/webgated 127.0.0.1 1500");
  ASSERT_TRUE(Soon(open + "'auth&key=0123456789abcdef1'", "Users"));
  InPanel("cat /dev/zero >var/filler");

  EXPECT_THAT(InPanel(open + "user").text, HasSubstr("bob"));
  EXPECT_THAT(InPanel(open + "admin.edit").text, HasSubstr("name=\"passwd\""));
  for (const std::string change :
       {"user.edit sok=ok name=ann passwd=secret1", "user.edit sok=ok elid=bob passwd=secret2", "user.suspend elid=bob",
        "user.delete elid=bob"})
    EXPECT_THAT(Call(change).text, HasSubstr("The server's disk is full")) << change;
  EXPECT_THAT(Call("user.edit sok=ok name=bob passwd=secret1").text, Not(HasSubstr("disk"))) << "that is not why";
  EXPECT_EQ(InPanel(accounts).text, before);

  InPanel("rm var/filler");
  Must("user.delete elid=bob");
}

}  // namespace
