/*
 * Checks the mail address, its confirmation and the language that the panel keeps for each user in
 * core_usrparam. The fixture once takes over settings from old files and then empties the table;
 * after each test it rolls back what hasn't been committed. The tests go from direct calls of
 * email_notify through account events and the start page to the links in messages, where
 * GetNotifyAxoUrl picks the server's name.
 */
#include <libaxo/axodate.h>
#include <libaxo/axonet_host.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/stddb.h>

#include "panelkit.h"

using namespace tvo_api;

class EmailNotifyTest : public testing::Test {
 protected:
  EmailNotifyTest() {
    // A static variable makes this run once for the whole suite, as the files have to be there
    // before the framework starts.
    static const bool made = [] {
      testkit::WriteFile("var/userconf/panvera.a.b", "NoticeEmail ab@example.com:key\nPerPageCount 7\n");
      testkit::WriteFile("var/userconf/other.c", "NoticeEmail c@example.com\n");
      panelkit::StartFramework();
      // The old setting holds address and key around a colon. It moves into the database and
      // leaves the file, where the other setting stays. The user's name has a dot itself, so it is
      // all that follows "panvera.".
      EXPECT_EQ(email_notify::GetEmail("a.b") + " " + email_notify::GetConfirmKey("a.b"), "ab@example.com key");
      EXPECT_EQ(testkit::ReadFile("var/userconf/panvera.a.b"), "PerPageCount 7\n");
      GetDb()->Query("DELETE FROM core_usrparam");
      // The deletion went past the cache by plain SQL, so cached records have to go too. The
      // commit keeps the later rollbacks from bringing the rows back.
      GetDb()->ClearCache("core_usrparam");
      panelkit::Commit();
      return true;
    }();
    (void)made;
  }
  ~EmailNotifyTest() override { axo_job::Rollback(); }
};

TEST_F(EmailNotifyTest, TrustsAnAddressOnceItIsConfirmed) {
  EXPECT_FALSE(email_notify::CanRestorePasswd("ann"));
  EXPECT_EQ(email_notify::GetLang("ann"), "");
  email_notify::SetEmail("ann", "ann@example.com");
  EXPECT_TRUE(email_notify::CanRestorePasswd("ann")) << "the default of a record";
  email_notify::SetConfirmKey("ann", "key");
  // A pending key means that the address isn't confirmed yet; an empty key makes it count.
  EXPECT_EQ(GetVerifiedEmail("ann"), "");
  email_notify::SetConfirmKey("ann", "");
  EXPECT_EQ(GetVerifiedEmail("ann"), "ann@example.com");

  // The quote in the name shows that names are escaped in SQL. Two users may share an address, and
  // both are found.
  email_notify::SetEmail("bob's", "ann@example.com");
  EXPECT_THAT(email_notify::GetUsersByEmail("ann@example.com"), testing::UnorderedElementsAre("ann", "bob's"));
  EXPECT_EQ(GetNotifyLang("ann", "de"), "de");
  EXPECT_EQ(GetDb()->Query("SELECT count(*) FROM core_usrparam")->Int(), 2) << "reading makes no records";
}

TEST_F(EmailNotifyTest, AsksAgainAMonthAfterARefusal) {
  EXPECT_TRUE(email_notify::AllowShowConfirmEmail("ann"));
  email_notify::SetAllowShowConfirmEmail("ann", false);
  EXPECT_FALSE(email_notify::AllowShowConfirmEmail("ann"));
  const auto record = email_notify::GetCursor("ann");
  // Moving the stored date back by a month stands for waiting that long.
  record->ConfirmDismiss = axo_date::Date().AddMonth(-1);
  record->Post();
  EXPECT_TRUE(email_notify::AllowShowConfirmEmail("ann"));
  email_notify::SetAllowShowConfirmEmail("ann", false);
  // Allowing it again takes effect at once, without the month.
  email_notify::SetAllowShowConfirmEmail("ann", true);
  EXPECT_TRUE(email_notify::AllowShowConfirmEmail("ann"));
}

TEST_F(EmailNotifyTest, FollowsItsAccount) {
  // The panel's account pages call these.
  new EventEntry("user.ondelete");
  new EventEntry("user.onrename");
  email_notify::SetEmail("old", "o@example.com");
  panelkit::Commit();
  InternalCall("user.onrename", "user=old&newname=new");
  // Renaming a user without a record does nothing and makes none for the new name; deleting one
  // does no harm either.
  InternalCall("user.onrename", "user=unknown&newname=x");
  EXPECT_EQ(email_notify::GetEmail("new"), "o@example.com");
  EXPECT_EQ(email_notify::GetEmail("old") + email_notify::GetEmail("x"), "");
  InternalCall("user.ondelete", "user=new");
  InternalCall("user.ondelete", "user=unknown");
  EXPECT_EQ(GetDb()->Query("SELECT count(*) FROM core_usrparam")->Int(), 0);
}

TEST_F(EmailNotifyTest, TakesTheLanguageOfTheAccountsOwnFirstPage) {
  struct StartPage : Action {
    StartPage() : Action("desktop", axo_access::AccessPublic) {}
    void Execute(Session&) const override {}
  };
  new StartPage;
  email_notify::SetEmail("ann", "ann@example.com");
  Authen shown = panelkit::User("ann", 16);
  // With this mark the page isn't the user's own visit, so its language de must not be stored.
  shown.set_ext("ext_internal", "on");
  panelkit::Call(shown, "desktop", "lang=de");
  EXPECT_EQ(email_notify::GetLang("ann"), "") << "an administrator looked at its rights";
  panelkit::Call(panelkit::User("ann", 16), "desktop", "lang=en");
  EXPECT_EQ(email_notify::GetLang("ann"), "en");
  panelkit::Call(panelkit::User("bob", 16), "desktop", "lang=en");
  // Bob has no record, and opening the page doesn't make one.
  EXPECT_EQ(GetDb()->Query("SELECT count(*) FROM core_usrparam WHERE name='bob'")->Int(), 0);
}

TEST_F(EmailNotifyTest, LinksLeadOnlyToNamesOfThisServer) {
  const auto url = [](const std::string& known, const std::string& asked) {
    // Each call sets the list of known names anew, so the cases don't depend on each other.
    axo_cf::SetParam("ServerNameParam", known);
    panelkit::Request request("");
    request.set_env("SERVER_NAME", asked);
    request.set_env("SERVER_ADDR", "192.0.2.1");
    request.set_env("SERVER_PORT", "1500");
    const Authen who;
    const EventEntry function("anything." + asked);
    return GetNotifyAxoUrl(Session(request, who, function));
  };
  // A name that is asked for is used only if it is the host's own or in the list, which is split
  // at spaces. Otherwise the first name of the list is taken, here one.example, or the address if
  // the list is empty.
  EXPECT_EQ(url("", "evil.example"), "https://192.0.2.1:1500/panvera");
  EXPECT_EQ(url("", axo_net::GetHostName()), "https://" + axo_net::GetHostName() + ":1500/panvera");
  EXPECT_EQ(url("one.example  two.example", "two.example"), "https://two.example:1500/panvera");
  EXPECT_EQ(url("one.example two.example", "evil2.example"), "https://one.example:1500/panvera");
}
