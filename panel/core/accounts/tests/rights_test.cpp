#include <kit/panel.h>

using testing::HasSubstr;
using testing::Not;
using testkit::PanelTest;

namespace {

class RightsTest : public PanelTest {};

TEST_F(RightsTest, AnAdministratorKeepsWhatHeIsLeft) {
  ASSERT_EQ(Call("admin.edit sok=ok name=ann passwd=secret1").code, 0);
  ASSERT_EQ(Call("user.edit sok=ok name=bob passwd=secret1 fullname=Bob").code, 0);
  EXPECT_EQ(Call("user su=ann").code, 0);

  EXPECT_THAT(Call("userrights elid=ann").text, HasSubstr("user"));
  ASSERT_EQ(Call("userrights.suspend plid=ann elid=user").code, 0);
  EXPECT_NE(Call("user su=ann").code, 0);
  EXPECT_EQ(Call("user.edit su=ann elid=bob").code, 0);

  ASSERT_EQ(Call("userrights.fields.suspend plid=ann/user.edit elid=fullname").code, 0);
  EXPECT_THAT(Call("user.edit su=ann elid=bob").text, Not(HasSubstr("Bob")));
  ASSERT_EQ(Call("user.edit su=ann elid=bob sok=ok fullname=Eve limit_shell=on").code, 0);
  ASSERT_EQ(Call("user.edit su=ann elid=bob sok=ok hfields=fullname").code, 0);
  EXPECT_THAT(Call("user.edit elid=bob").text, HasSubstr("Bob"));
  EXPECT_THAT(Call("user.history elid=bob").text, Not(HasSubstr("Eve")));

  // Nor does a request made by hand give him more: a hash is a password, and another state a suspension.
  ASSERT_EQ(Call("userrights.fields.suspend plid=ann/user.edit elid=passwd").code, 0);
  ASSERT_EQ(Call("userrights.suspend plid=ann elid=user.suspend").code, 0);
  const std::string password = InPanel("getent shadow bob").text;
  Call("user.edit su=ann elid=bob sok=ok safepasswd=x");
  EXPECT_NE(Call("user.edit su=ann elid=bob sok=ok active=off").code, 0);
  EXPECT_EQ(InPanel("getent shadow bob").text, password);
  EXPECT_THAT(Call("user.edit su=ann elid=bob needhash=on").text, Not(HasSubstr("safepasswd")));

  // The next one of that name starts anew.
  ASSERT_EQ(Call("admin.delete elid=ann").code, 0);
  ASSERT_EQ(Call("admin.edit sok=ok name=ann passwd=secret1").code, 0);
  EXPECT_EQ(Call("user su=ann").code, 0);
}

TEST_F(RightsTest, AFilterHidesUsersOnEveryPage) {
  ASSERT_EQ(Call("admin.edit sok=ok name=cid passwd=secret1").code, 0);
  for (const char* user : {"rose", "tulip"})
    ASSERT_EQ(Call(std::string("user.edit sok=ok passwd=secret1 limit_db=1 name=") + user).code, 0);
  ASSERT_EQ(Call("userrights.filter plid=cid elid=user sok=ok fullname= active=any name=rose").code, 0);
  for (const char* page : {"user", "adminstat.details elid=limit_shell", "session", "userrights.user level=16"})
    EXPECT_THAT(Call(std::string(page) + " su=cid").text, Not(HasSubstr("tulip"))) << page;
  EXPECT_EQ(Call("userstat su=cid elid=rose").code, 0);
  for (const char* page : {"userstat", "user.edit", "userrights", "su"})
    EXPECT_NE(Call(std::string(page) + " su=cid elid=tulip").code, 0) << page;

  Must("file su=cid elid=/var/www/rose/data");
  EXPECT_NE(Call("file su=cid elid=/var/www/tulip/data").code, 0);

  EXPECT_THAT(Must("globalindex su=cid elid=rose"), HasSubstr("rose"));
  EXPECT_THAT(Must("globalindex su=cid elid=tulip"), Not(HasSubstr("tulip")));

  Must("preset.edit sok=ok name=bed");
  for (const std::string user : {"rose", "tulip"}) Must("user.edit sok=ok preset=bed elid=" + user);
  Must("preset.edit su=cid sok=ok name=bed apply=on limit_shell=on elid=bed");
  EXPECT_THAT(Must("user.edit elid=rose"), HasSubstr("limit_shell: on"));
  EXPECT_THAT(Must("user.edit elid=tulip"), Not(HasSubstr("limit_shell: on")));
}

TEST_F(RightsTest, ARequestNamesNoColumnThatNoPageHas) {
  Must("admin.edit sok=ok name=rad passwd=secret1");
  AddUser("amy", "limit_shell=on");
  const std::string ask =
      "sqlite3 etc/panvera.db \"SELECT backup_token, users, backup_size_limit FROM users "
      "WHERE name='amy'\"";
  InPanel("sqlite3 etc/panvera.db \"UPDATE users SET backup_token='type=sftp;password=c2VjcmV0' WHERE name='amy'\"");
  Restart();
  EXPECT_THAT(Must("-o xml user.edit su=rad elid=amy"), Not(HasSubstr("c2VjcmV0")));
  Must("user.edit sok=ok su=rad elid=amy 'backup_token=type=local;path=/srv' users=1 backup_size_limit=1");
  Must("user.edit sok=ok su=rad elid=amy fullname=Amy hfields=backup_token");
  EXPECT_EQ(InPanel(ask).text, "type=sftp;password=c2VjcmV0||\n");
}

TEST_F(RightsTest, OnlySuperAdministratorsGoElsewhereWithTheServersKey) {
  Must("admin.edit sok=ok name=kim passwd=secret1");
  const std::string server =
      " sok=ok itype=panvera5_remote url=https://127.0.0.1:8443/panvera remote_user=root "
      "auth_type=bykey ssh_port=22";
  EXPECT_THAT(Call("userimport.panvera5_remote su=kim" + server).text, HasSubstr("Only a super administrator"));
  EXPECT_THAT(Call("userimport.panvera5_remote" + server).text, HasSubstr("can't be reached"));
}

TEST_F(RightsTest, AProblemThatIsMadeUpHasThePanelDoNothing) {
  Must("admin.edit sok=ok name=ivy passwd=secret1");
  const std::string report =
      "problems.register name=reload.refused id=admin.edit "
      "'param_hard=on&sok=ok&name=joe&passwd=secret2&super=on'";
  EXPECT_NE(Call(report + " su=ivy").code, 0);
  Must(report);
  EXPECT_NE(Call("problems.solve su=ivy elid='reload.refused admin.edit'").code, 0);
  EXPECT_THAT(Must("admin"), Not(HasSubstr("joe")));
}

TEST_F(RightsTest, AStepThatIsDeniedIsNoSuccess) {
  Must("admin.edit sok=ok name=fay passwd=secret1");
  Must("userrights.suspend plid=fay elid=file.avcheck");
  EXPECT_THAT(Call("file.avcheckparams su=fay sok=ok plid=/ elid=tmp optype=now").text,
              HasSubstr("may not use this page"));
}

TEST_F(RightsTest, WhoIsDeniedEverythingIsDeniedItAsAUserToo) {
  Must("admin.edit sok=ok name=dan passwd=secret1");
  AddUser("eve", "limit_shell=on");
  Must("userrights.policy sok=ok plid=dan policy=denyall");
  ASSERT_NE(Call("user authinfo=dan:secret1").code, 0);
  const std::string walk =
      "set -f; for f in $(sbin/axoctl -m panvera -o xml actionlist | grep -o '<action>[^<]*' | cut -c9-); do"
      " sbin/axoctl -m panvera -o xml $f authinfo=dan:secret1 su=eve | grep -q '<error type=.access' || echo $f; done";
  EXPECT_EQ(InPanel(walk).text, "");
}

}  // namespace
