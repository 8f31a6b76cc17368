/*
 * Calls the plug-in's panel functions as users of different levels and checks the replies, the
 * errors, the stored rows and the number of notices. Most tests link an account, add sites and
 * open the list "cloudflare", which creates or resets the domain rows that later steps read.
 * `service.gateway` sets the gateway's next answers, and clearing it brings back the normal ones.
 * Work that waits for the end of a transaction shows only after panelkit::Commit, so some tests
 * commit or roll back themselves.
 */
#include <tvoapi/problems.h>

#include "panel.h"

using testing::HasSubstr;
using testing::Not;
using testkit::Caught;

namespace {

class Pages : public cloudflaretest::Test {
 protected:
  void SetUp() override {
    Test::SetUp();
    bob = tvodbkit::MakeUser("bob", axo_access::User);
  }

  // Writes each cell as name=value with a blank behind it and ends each row with "|". A row with
  // the cells name and active becomes "name=shop.example active=off |".
  static std::string List(const axo_xml::Xml& reply) {
    std::string text;
    for (const auto& elem : reply.GetNodes("/doc/elem")) {
      for (auto cell = elem.FirstChild(); cell; cell = cell.Next()) text += cell.Name() + "=" + cell.Str() + " ";
      text += "|";
    }
    return text;
  }

  /// How many tell that a domain still leads to Cloudflare.
  static size_t Notices() {
    // The tests compare this with a count taken earlier and do not expect it to start at zero.
    StringSet ids;
    tvo_api::GetProblems("cf_removed_domain", ids);
    return ids.size();
  }

  int bob;
};

TEST_F(Pages, NothingIsOfferedWithoutAPartnerKey) {
  // The partner key is set by the fixture, but bob has no account yet: the list is closed to him,
  // while the form that links an account is open.
  EXPECT_EQ(Caught([] { Call("bob", "cloudflare"); }), "access function");
  Call("bob", "cloudflare.usersettings");
  tvodbkit::MakeUser("boss", axo_access::Admin);
  const auto form = Call("boss", "cloudflare.settings");
  EXPECT_THAT(form.Str(), Not(HasSubstr(Cloudflare::PartnerKey)));
  EXPECT_EQ(
      Rows("SELECT name FROM cloudflare_settings WHERE value LIKE '%" + std::string(Cloudflare::PartnerKey) + "%'"),
      "");
  // The form is sent back as it was received, with the mask in place of the key, and the stored
  // key must survive that.
  Call("boss", "cloudflare.settings",
       "sok=ok&partner_name=Host&host_api_key=" + form.GetNode("/doc/host_api_key").Str());
  EXPECT_EQ(cloudflare_common::GetHostApiKey(), Cloudflare::PartnerKey);
  // An empty key is different from the mask and removes the key. partner_name is not sent at all
  // and keeps its value.
  Call("boss", "cloudflare.settings", "sok=ok&host_api_key=");
  EXPECT_EQ(cloudflare_db::GetSettingsValue("partner_name"), "Host");
  // Without the key even the form that links an account is closed, and so is the administrator's
  // list.
  for (const char* func : {"cloudflare", "cloudflare.usersettings"})
    EXPECT_EQ(Caught([&] { Call("bob", func); }), "access function");
  EXPECT_EQ(Caught([] { Call("boss", "cloudflare.admin_list"); }), "access function");
}

TEST_F(Pages, AnAccountIsLinkedOnlyWhenCloudflareAgrees) {
  const std::string link = "sok=ok&email=bob@mail.example&password=";
  const std::string accounts = "SELECT users, email FROM cloudflare_user";
  // The error is named after the `act` in the answer. The HTML page below has none, so only
  // "cloudflare " with its blank remains.
  service.gateway = R"({"request":{"act":"user_create"},"result":"error","msg":"Wrong password"})";
  EXPECT_EQ(Caught([&] { Call("bob", "cloudflare.usersettings", link + "x"); }), "cloudflare user_create");
  service.gateway = "<html>gone</html>";
  EXPECT_EQ(Caught([&] { Call("bob", "cloudflare.usersettings", link + "x"); }), "cloudflare ");
  // The mask is not accepted as a password here, since there is no stored one that it could stand
  // for.
  EXPECT_EQ(Caught([&] { Call("bob", "cloudflare.usersettings", link + "**********"); }), "value password");
  EXPECT_EQ(Rows(accounts), "");
  service.gateway.clear();
  Call("bob", "cloudflare.usersettings", link + "secret");
  EXPECT_EQ(Rows(accounts), str::Str(bob) + " bob@mail.example|");
  Call("bob", "cloudflare");

  tvodbkit::MakeUser("eve", axo_access::User);
  // The address already belongs to bob's account. Eve is refused before a request is sent, which
  // the empty `asked` shows.
  service.asked.clear();
  EXPECT_EQ(Caught([&] { Call("eve", "cloudflare.usersettings", link + "secret"); }), "exists cloudflare_email");
  EXPECT_EQ(service.asked, "");
}

TEST_F(Pages, TheLinkedAccountIsChanged) {
  Link(bob);
  AddSite("shop.example", bob);
  Call("bob", "cloudflare");
  const auto user = tvo_db::GetCache()->Get<cloudflare_db::CFUser>();
  // The row is looked up again on each call, so the result is what was stored and not what an
  // earlier lookup left in the cursor.
  const auto stored = [&] {
    user->FindByOwner(str::Str(bob));
    return user->Email + " " + user->Passwd;
  };
  const auto form = Call("bob", "cloudflare.userdata");
  EXPECT_THAT(form.Str(), Not(HasSubstr("old-secret")));
  // The mask and an empty password both mean "unchanged". With the same address nothing is left to
  // verify, so the service is not asked.
  for (const std::string& same : {form.GetNode("/doc/password").Str(), std::string()})
    Call("bob", "cloudflare.userdata", "sok=ok&email=bob@mail.example&password=" + same);
  EXPECT_EQ(service.asked, "");

  service.gateway = R"({"request":{"act":"user_auth"},"result":"error","msg":"no"})";
  // A new password or a new address has to be confirmed by the service first. The address alone is
  // enough to ask, and a refusal leaves the stored pair as it was.
  for (const char* change : {"email=bob@mail.example&password=new", "email=new@mail.example"})
    EXPECT_EQ(Caught([&] { Call("bob", "cloudflare.userdata", std::string("sok=ok&") + change); }),
              "cloudflare user_auth");
  EXPECT_EQ(stored(), "bob@mail.example old-secret");
  service.gateway.clear();
  Call("bob", "cloudflare.userdata", "sok=ok&email=bob@mail.example&password=new");
  EXPECT_EQ(stored(), "bob@mail.example new");
  EXPECT_EQ(Rows("SELECT name FROM cloudflare_domain"), "shop.example|");
  // No password is sent, so the stored "new" stays with the new address.
  Call("bob", "cloudflare.userdata", "sok=ok&email=new@mail.example");
  EXPECT_EQ(stored(), "new@mail.example new");
}

TEST_F(Pages, ListsTheDomainsThatCanBeServed) {
  Link(bob);
  for (const char* site : {"shop.example", "www.shop.example", "a.co.example", "a.local"}) AddSite(site, bob);
  EXPECT_EQ(List(Call("bob", "cloudflare")), "name=shop.example active=off |name=a.co.example active=off |");

  const auto domain = tvo_db::GetCache()->Get<cloudflare_db::CFDomain>("shop.example");
  domain->Status = "active";
  domain->Type = "full";
  domain->ZoneId = "z1";
  domain->Post();
  panelkit::Commit();
  EXPECT_THAT(List(Call("bob", "cloudflare")), HasSubstr("name=shop.example active=active sub=free type=full |"));
  // The site list itself writes only the name; the column cloudflare=on is added by the plug-in.
  EXPECT_THAT(List(Call("bob", "webdomain")), HasSubstr("name=shop.example cloudflare=on |"));

  // Another user has it now, and nothing of what it was.
  const int eve = tvodbkit::MakeUser("eve", axo_access::User);
  Link(eve, "eve@mail.example");
  const auto site = tvo_db::GetCache()->Get<cloudflaretest::Sites>();
  site->AssertByName("shop.example");
  site->User = eve;
  site->Post();
  panelkit::Commit();
  // The site has changed hands behind the plug-in's back, and Eve's opening of the list is what
  // notices it. The row is reset to "off" with zone and type empty, and two notices are added, one
  // for the administrators and one for an owner.
  const size_t notices = Notices();
  EXPECT_EQ(List(Call("eve", "cloudflare")), "name=shop.example active=off |");
  EXPECT_EQ(Notices(), notices + 2) << "the world still asks Cloudflare for it";
  EXPECT_EQ(Rows("SELECT status, zone_id, type FROM cloudflare_domain WHERE name='shop.example'"), "off  |");
  EXPECT_EQ(List(Call("bob", "cloudflare")), "name=a.co.example active=off |");
}

TEST_F(Pages, ANoticeIsShownOnce) {
  Link(bob);
  // The same notice is stored twice on purpose: the page has to show one banner. Showing it uses
  // it up, so the second call has none.
  for (int i = 0; i < 2; ++i) tvopriv_cloudflare::AddBanner(bob, "shop.example", "notify", "cname_error");
  panelkit::Commit();
  const auto shown = Call("bob", "cloudflare").GetNodes("//banner");
  ASSERT_EQ(shown.size(), 1u);
  EXPECT_EQ(shown[0].GetProp("status"), "2");
  EXPECT_EQ(Call("bob", "cloudflare").GetNodes("//banner").size(), 0u);
}

TEST_F(Pages, ARemovedDomainIsReportedOnceItIsGone) {
  const size_t notices = Notices();
  // A report counts only if the transaction is committed. The rolled back one adds nothing, and
  // the two domains after it add two notices each.
  tvopriv_cloudflare::ReportRemovedDomain("bob", "gone.example");
  axo_job::Rollback();
  EXPECT_EQ(Notices(), notices);
  for (const char* domain : {"gone.example", "xn--bcher-kva.example"})
    tvopriv_cloudflare::ReportRemovedDomain("bob", domain);
  panelkit::Commit();
  EXPECT_EQ(Notices(), notices + 4);  // for the administrators and for the owner
}

TEST_F(Pages, AResellerSeesTheDomainsOfHisUsers) {
  const int rex = tvodbkit::MakeUser("rex", axo_access::Reseller),
            cid = tvodbkit::MakeUser("cid", axo_access::User, rex);
  tvodbkit::MakeUser("boss", axo_access::Admin);
  Link(bob);
  Link(cid, "cid@mail.example");
  AddSite("bob.example", bob);
  AddSite("cid.example", cid);
  AddSite("off.example", cid);
  for (const char* user : {"bob", "cid"}) Call(user, "cloudflare");
  // The statement goes past the table's cache, so the cache is dropped, or the lists could show
  // the old rows. off.example keeps its status "off" and must be missing from the list below.
  tvo_db::GetCache()->Query("UPDATE cloudflare_domain SET status='pending', type='full' WHERE name<>'off.example'");
  tvo_db::GetCache()->ClearCache("cloudflare_domain");
  panelkit::Commit();
  const std::string his = "name=cid.example type=full active=pending owner=cid |";
  EXPECT_EQ(List(Call("rex", "cloudflare.admin_list")), his);
  // The administrator sees both owners, while rex sees only cid, who was created under him.
  EXPECT_THAT(List(Call("boss", "cloudflare.admin_list")), AllOf(HasSubstr(his), HasSubstr("owner=bob |")));
}

TEST_F(Pages, AWebServerKeepsTheConfigurationThatItTakes) {
  using cloudflare_common::ConfigAct;
  const std::string source = "etc/templates/default/nginx_cf_remoteip.template", file = "conf.d/cloudflare.conf";
  std::filesystem::create_directories("conf.d");
  axo_cf::SetPath("nginx-conf.d", "conf.d");
  const auto run = [](ConfigAct act) {
    cloudflare_common::ConfigRemoteIp(act);
    panelkit::Commit();
  };
  testkit::WriteFile(source, "first");
  // The check refuses a file that contains this text. The first attempt has no earlier file to
  // return to, so none may be left behind.
  cloudflaretest::refused = "first";
  run(ConfigAct::AddNginx);
  EXPECT_FALSE(axo_file::Exists(file));
  // "first" passes now and is written. The later template "second" is refused, and the file must
  // get its earlier text back.
  cloudflaretest::refused = "second";
  run(ConfigAct::AddNginx);
  EXPECT_EQ(axo_file::ReadE(file), "first");
  testkit::WriteFile(source, "second");
  run(ConfigAct::AddNginx);
  EXPECT_EQ(axo_file::ReadE(file), "first");

  // The folder has moved since.
  std::filesystem::rename("conf.d", "http.d");
  axo_cf::SetPath("nginx-conf.d", "http.d");
  cloudflaretest::refused.clear();
  run(ConfigAct::AddNginx);
  EXPECT_EQ(axo_file::ReadE("http.d/cloudflare.conf"), "second");

  tvodbkit::MakeUser("boss", axo_access::Admin);
  // The name of the removed plug-in decides: another one leaves the file alone, while this one
  // removes it and records "Uninstall".
  Call("boss", "plugin", "sok=ok&clicked_button=delete&name=panvera-plugin-other");
  EXPECT_TRUE(axo_file::Exists("http.d/cloudflare.conf"));
  Call("boss", "plugin", "sok=ok&clicked_button=delete&name=panvera-plugin-cloudflare");
  EXPECT_FALSE(axo_file::Exists("http.d/cloudflare.conf"));
  EXPECT_EQ(cloudflare_db::GetSettingsValue("Uninstall"), "on");
}

}  // namespace
