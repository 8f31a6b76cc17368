/*
 * Tests how long logins last, where they may come from and who may see or end them. LogIn makes a
 * session and ByCookie presents its id as a request would, so a test can log somebody in, change
 * something and look at who still gets through. Several answers are often joined into one text,
 * which then shows which session is left.
 */
#include <libaxo/axojob.h>
#include <tvoapi/totp.h>

#include "rightskit.h"

using namespace rightskit;
using namespace tvo_api;
using testkit::Caught;
using testkit::Shell;

namespace {

/// A method that adds nothing to what all methods do.
struct Plain : AuthMethod {
  Plain() : AuthMethod("plain", After, "") {}
};

TVO_MODULE(logins, "") {
  MakeFunctions();
  new Plain;
}

/// Somebody who has logged in from that address.
Authen LogIn(const std::string& name, const std::string& ip = "192.0.2.1") {
  Authen who = Who(name);
  who.set_ip(ip);
  who.set_ext("displayname", name);
  // Asking for the id is what makes the session.
  who.id();
  return who;
}

/// Who it is that comes with that session.
std::string ByCookie(const std::string& id, const std::string& ip = "192.0.2.1") {
  panelkit::Request request("");
  request.set_authId(id);
  request.set_env("REMOTE_ADDR", ip);
  std::string name;
  const std::string refused = Caught([&] { name = Authenticate(request).name(); });
  // Either the user's name or the refusal. A session that has ended gives an empty name without an
  // error, so it adds nothing to a joined text.
  return refused == "nothing" ? name : refused;
}

class Logins : public RightsTest {
 protected:
  void SetUp() override {
    RightsTest::SetUp();
    DropAuthen();
  }
};

TEST_F(Logins, LastAsLongAsTheyAreUsed) {
  const int usual = SetAuthenLifeTime(600);
  const std::string id = LogIn("cid").id(), other = LogIn("cid").id();
  EXPECT_NE(id, other);
  EXPECT_EQ(ByCookie(id), "cid");
  const auto session = AuthenById(id).data();
  // Moves the last use back by 601 seconds, one more than the lifetime of 600, instead of waiting.
  session->atime -= 601;
  EXPECT_EQ(ByCookie(id), "");
  EXPECT_EQ(Caught([&] { AuthenById(id); }), "auth badid");

  Authen longer = LogIn("dan");
  // A login that isn't short outlasts that lifetime, even with the same 601 seconds behind it.
  longer.set_short(false);
  longer.data()->atime -= 601;
  EXPECT_EQ(ByCookie(longer.id()), "dan");
  SetAuthenLifeTime(usual);

  Authen by_key = LogIn("dan");
  // This session of dan was let in by cid, so ending cid's logins ends it too, and only the longer
  // one is left.
  by_key.set_ext(LetInBy, "cid");
  DropAuthen("cid");
  EXPECT_EQ(ByCookie(other) + ByCookie(by_key.id()) + ByCookie(longer.id()), "dan");
}

// What has ended them, as a new password, holds only with the commit.
TEST_F(Logins, EndOnceMoreWithTheCommit) {
  // The late one was made before the drop but has no session yet, and it is refused one afterwards
  // all the same.
  const Authen old = LogIn("cid"), late = Who("cid");
  DropAuthen("cid");
  EXPECT_EQ(Caught([&] { late.id(); }), "auth badid");
  const std::string meanwhile = LogIn("cid").id(), other = LogIn("dan").id();
  EXPECT_EQ(Caught([&] { Who("dan").set_parent(old); }), "auth badid");
  // The login of cid made between the drop and the commit ends here as well; dan's stays.
  axo_job::Commit();
  EXPECT_EQ(ByCookie(meanwhile) + ByCookie(other), "dan");
}

TEST_F(Logins, KeepToTheirAddresses) {
  testkit::WriteFile("var/userconf/panvera.cid", "Option SecureSessionIp\n");
  const std::string id = LogIn("cid").id();
  EXPECT_EQ(ByCookie(id), "cid");
  EXPECT_EQ(ByCookie(id, "192.0.2.2"), "auth badip");

  testkit::WriteFile("var/userconf/panvera.dan", "Access 192.0.2.0/24\nAccess 198.51.100.7\n");
  const Authen dan = LogIn("dan");
  // The /24 is kept as its first and last address, and a single address stays as it is.
  EXPECT_EQ(dan.ext("allowed_ip_ranges"), "192.0.2.0-192.0.2.255\n198.51.100.7");
  EXPECT_TRUE(dan.is_allowed_ip_range("192.0.2.9") && !dan.is_allowed_ip_range("198.51.100.8"));
}

TEST_F(Logins, RememberWhoActsAsWhom) {
  const Authen ann = LogIn("ann");
  Authen cid = Who("cid");
  cid.set_parent(ann);
  EXPECT_EQ(cid.real("name") + " " + ByCookie(cid.id()), "ann cid");
  Authen copy = cid.Clone();
  // The clone has no session, and its new name doesn't reach the original.
  copy.set_name("dan");
  EXPECT_FALSE(copy.has_id());
  EXPECT_EQ(cid.name(), "cid");
  cid.Drop();
  // Dropping the session that acts as cid leaves ann's own in place.
  EXPECT_EQ(ByCookie(cid.id()) + ByCookie(ann.id()), "ann");
  EXPECT_EQ(Nobody().id(), "");
}

TEST_F(Logins, AreSeenByThoseAboveOnly) {
  const std::string cid = LogIn("cid").id();
  Authen root = panelkit::User("root", 30);
  root.set_method("accounts");
  const std::string above = root.id();
  LogIn("ann");
  // Compares the letters of the text in any order, so the two rows may come either way round.
  EXPECT_THAT(Texts(Ask("ann", "session"), "/doc/elem/realname"),
              testing::UnorderedElementsAreArray(std::string("ann cid")));
  const std::string row = Texts(Ask("ann", "session", "filter=on&name=ci"), "/doc/elem/id");
  EXPECT_EQ(Texts(Ask("ann", "session", "filter=on&id=" + row), "/doc/elem/realname"), "cid");
  EXPECT_EQ(Texts(Ask("ann", "session", "filter=on&level=24"), "/doc/elem/id"), "");
  // Who sees a session can end it, not use it, and not find its id letter by letter.
  EXPECT_EQ(ByCookie(row) + Texts(Ask("ann", "session", "filter=on&id=" + cid.substr(0, 8)), "/doc/elem/id"), "");
  // The list names root's session, which is above ann, and cid's, which is below; only the second
  // may end.
  Ask("ann", "session.delete", "elid=" + above + ", " + row);
  EXPECT_EQ(Caught([&] { AuthenById(cid); }), "auth badid");
  EXPECT_EQ(AuthenById(above).name(), "root");
}

TEST_F(Logins, MethodsAnswerForTheirUsers) {
  const auto owns = [](const std::string& who, const std::string& method, const std::string& name) {
    return !!Ask(who, "authenticate." + method + ".isowner", "username=" + name).GetNode("/doc/ok");
  };
  EXPECT_TRUE(owns("bob", "accounts", "cid") && !owns("bob", "accounts", "eve") && !owns("cid", "accounts", "dan"));
  // The plain method adds no owners of its own, so bob, who owns cid under accounts, doesn't count
  // here while ann does.
  EXPECT_TRUE(owns("ann", "plain", "cid") && !owns("bob", "plain", "cid"));
  EXPECT_TRUE(UserExists("cid") && !UserExists("nobody"));
  EXPECT_EQ(Caught([] { Ask("ann", "authenticate.accounts", "username=cid"); }), "access function");

  const Authen here = LogIn("cid");
  const std::string elsewhere = LogIn("cid").id();
  panelkit::Call(here, "authenticate.accounts.setpass", "authinfo=cid:old&password=new");
  // The password was changed from the first session, so that one stays and the other ends.
  EXPECT_EQ(ByCookie(here.id()) + ByCookie(elsewhere), "cid");
  EXPECT_FALSE(HasEnded(here));
}

TEST_F(Logins, CodesAreThoseOfEveryDevice) {
  // Forty bytes are 320 bits, which make 64 base32 digits without padding.
  const std::string secret = totp::Encode("a shared secret of exactly forty bytes!!");
  EXPECT_EQ(totp::Decode(secret), "a shared secret of exactly forty bytes!!");
  std::string ours, theirs;
  for (int i = 0; i < 2 && (ours.empty() || ours != theirs); ++i) {  // the step may end in between
    ours = totp::GetHashPassword("cid", secret);
    theirs = Shell("oathtool --totp -b " + secret).text.substr(0, 6);
  }
  EXPECT_EQ(ours, theirs);
  // Input that can't serve as a secret gives empty text rather than an error or a code.
  EXPECT_EQ(totp::Encode("short") + totp::GetHashPassword("cid", "") + totp::GetHashPassword("cid", "abcdefgh"), "");
}

}  // namespace
