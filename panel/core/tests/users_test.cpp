#include <kit/panel.h>

using testing::HasSubstr;
using testkit::PanelTest;

namespace {

class UserTest : public PanelTest {};

TEST_F(UserTest, HasAnAccountWithHomeGroupAndPassword) {
  const auto made = Call("user.edit sok=ok name=bob fullname='Bob B.' passwd=secret1 limit_shell=on");
  ASSERT_EQ(made.code, 0) << made.text;
  EXPECT_THAT(made.text, HasSubstr("id: bob\n"));
  EXPECT_EQ(InPanel("getent passwd bob | cut -d: -f1,6,7; stat -c '%A %U:%G' /var/www /var/www/bob /var/www/bob/data").text,
            "bob:/var/www/bob/data:/bin/bash\n"
            "drwxr-x--x root:root\n"
            "dr-x-----x bob:axosecure\n"
            "drwxr-xr-x bob:bob\n");
  EXPECT_THAT(Call("user").text, HasSubstr("bob   Bob B.    on"));

  EXPECT_EQ(Call("user.delete elid=bob").code, 0);
  EXPECT_EQ(InPanel("getent passwd bob; getent group bob; ls /var/www | grep bob").text, "");
}

}  // namespace
