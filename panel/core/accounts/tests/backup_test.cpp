#include <kit/panel.h>
#include <libaxo/axoxml.h>

using testing::HasSubstr;
using testing::Not;

namespace {

/// What the backup hears of accounts, and what it makes of them again.
class BackupTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    AddModule("neighbours");  // it has the function "backup.list"
    Restart();
    for (const std::string call :
         {"preset.edit name=small limit_shell=on", "user.edit name=bob passwd=secret1 preset=small limit_shell=on",
          "user.edit name=cid passwd=secret2", "admin.edit name=ann passwd=secret3 super=on"})
      ASSERT_EQ(Call(call + " sok=ok").code, 0) << call;
    InPanel("touch var/userconf/panvera.bob var/userconf/panvera.ann.dashboard.xml");
  }

  static axo_xml::Xml List(const std::string& params) {
    return axo_xml::XmlString(Call("-o xml backup.list " + params).text);
  }
  /// "user bob metadata" and so on.
  static std::string Parts(const axo_xml::Xml& list) {
    std::string parts;
    for (const auto& part : list.GetNodes("/doc/elem/backup"))
      parts += part.Text("type") + " " + part.Text("name") + " " + part.Text("partname") + "\n";
    return parts;
  }
  /// Restores a part with the data that the list gave.
  static testkit::Output Restore(const axo_xml::Xml& list, const std::string& type, const std::string& name) {
    std::string call = "restore." + type + " partname=metadata";
    for (const auto& value :
         list.GetNodes("/doc/elem[backup[type='" + type + "' and name='" + name + "' and partname='metadata']]/data/*"))
      call += " " + testkit::Quote(value.Name() + "=" + value.Str());
    return Call(call);
  }
};

TEST_F(BackupTest, HoldsNothingOfOthers) {
  const std::string bob = "user bob metadata\nuserconf bob userconf\n";
  EXPECT_EQ(Parts(List("")), bob +
                                 "user cid metadata\npreset small metadata\nadmin root metadata\nadmin ann metadata\n"
                                 "admin ann dashboard\n");
  EXPECT_EQ(Parts(List("filter=on username=bob")), bob);
  EXPECT_THAT(Call("-o xml backup.list alldata=on filter=on username=bob").text, Not(HasSubstr("cid")));

  // Whoever manages only the users learns no hash of those above him.
  ASSERT_EQ(Call("admin.edit sok=ok name=eve passwd=secret4").code, 0);
  const auto list = List("alldata=on authinfo=eve:secret4");
  EXPECT_TRUE(list.GetNode("/doc/elem[backup/type='user']/data/safepasswd")) << list.Str();
  EXPECT_FALSE(list.GetNode("/doc/elem[backup/type='admin']/data/safepasswd"));
  ASSERT_EQ(Call("admin.delete elid=eve").code, 0);
}

TEST_F(BackupTest, BringsAccountsBackWithTheirPasswords) {
  const auto list = List("alldata=on");
  EXPECT_EQ(list.GetNode("/doc/elem/backup[name='bob' and path]/depend[@type='preset']").GetProp("name"), "small");
  for (const char* call : {"user.delete elid=bob", "admin.delete elid=ann", "preset.delete elid=small"})
    ASSERT_EQ(Call(call).code, 0);

  ASSERT_EQ(Restore(list, "preset", "small").code, 0);
  EXPECT_THAT(Restore(list, "user", "bob").text, HasSubstr("path: /var/www/bob/data"));
  EXPECT_THAT(Restore(list, "admin", "ann").text, HasSubstr("path: /root"));
  EXPECT_EQ(Call("whoami authinfo=bob:secret1").code, 0);
  EXPECT_EQ(Call("whoami authinfo=ann:secret3").code, 0);
  EXPECT_THAT(InPanel("getent passwd bob ann").text, HasSubstr("/var/www/bob/data:/bin/bash\nann:x:0:0:"));
  EXPECT_THAT(Call("preset").text, HasSubstr("small"));
  for (const std::string call : {"user.delete elid=bob", "preset.delete elid=small"}) ASSERT_EQ(Call(call).code, 0);
  EXPECT_EQ(Restore(list, "user", "bob").code, 0) << "the plan needn't save presets";

  EXPECT_NE(Call("restore.user partname=metadata name=dear 'safepasswd=$6$rounds=999999999$x$y'").code, 0);
  for (const std::string name : {"''", "..", "../../etc/passwd", "root"})
    EXPECT_NE(Call("restore.userconf partname=userconf name=" + name).code, 0) << name;
}

TEST_F(BackupTest, BringsSuspendedUsersBackSuspended) {
  ASSERT_EQ(Call("user.suspend elid=cid").code, 0);
  const auto list = List("alldata=on");
  ASSERT_EQ(Call("user.delete elid=cid").code, 0);
  ASSERT_EQ(Restore(list, "user", "cid").code, 0);
  EXPECT_NE(Call("whoami authinfo=cid:secret2").code, 0);
  ASSERT_EQ(Call("user.resume elid=cid").code, 0);
  EXPECT_EQ(Call("whoami authinfo=cid:secret2").code, 0) << InPanel("getent shadow cid").text << Call("user").text;
}

}  // namespace
