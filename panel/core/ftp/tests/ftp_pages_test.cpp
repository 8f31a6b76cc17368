/*
 * Drives the FTP account pages of a panel that runs vsftpd, and judges them from outside: by the
 * text of replies, by vsftpd's own files and by real logins with curl. Most tests make accounts of
 * bob through Add, change them by panel calls, and then look at what the server admits. Two go
 * through a browser as a customer and as an administrator. The set-up runs once for the suite, so
 * ann and bob are shared, and the accounts that tests make for them have different names.
 */
#include <kit/browser.h>

#include "ftpkit.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class FtpPages : public ftpkit::FtpKit {
 protected:
  // The braces of the Packages argument name only what is to be installed. Serve then adds the
  // mishap module, the server, and the two users with room for 100 accounts each.
  static void SetUpTestSuite() { Serve("vsftpd", {.installed = "vsftpd libpam-pwdfile"}); }
};

// Each row must fail with its own message, so that a request refused for some other reason doesn't
// pass. After the loop the one existing account must still be as it was made.
TEST_F(FtpPages, RefusesWhatWouldOpenMoreThanTheOwnersFolder) {
  Add("taken");
  // By its name the link lies in bob's folder, but it leads to /etc. The row with home=link/x
  // needs it.
  InPanel("ln -s /etc ~bob/link");
  // Some rows need a word. A colon ends a field in the password file, so "a:b" can't stand there
  // as a hash. The "$6$" row asks for 999999999 rounds of hashing at a login. The printf makes a
  // password of 512 digits. "a/../.." climbs one level above the folder it starts from.
  const struct {
    const char *fields, *error;
  } cases[] = {{"su=bob name=root passwd=secret1", "be an FTP login"},
               {"su=bob name=../x passwd=secret1", "be an FTP login"},
               {"su=bob name=-x passwd=secret1", "be an FTP login"},
               {"su=ann name=taken passwd=secret1", "is taken"},
               {"su=bob name=x passwd=", "fill this in"},
               {"su=bob elid=taken home=", "fill this in"},
               {"su=bob name=x hash=on passwd=a:b", "needs a password"},
               {"su=bob name=x hash=on passwd=\"$(openssl passwd -1 '')\"", "needs a password"},
               {"su=bob name=x hash=on passwd='$6$rounds=999999999$salt$hash'", "needs a password"},
               {"su=bob name=x hash=on passwd=$(perl -e 'print crypt q(), q($y$j9T$salt)')", "needs a password"},
               {"su=bob name=x active=off passwd=$(printf %0512d 1)", "needs a password"},
               {"su=bob name=x passwd=secret1 home='a /'", "has to lie inside"},
               {"su=bob name=x passwd=secret1 home=a/../..", "has to lie inside"},
               {"su=bob name=x passwd=secret1 home=a/./b", "has to lie inside"},
               {"su=bob name=x passwd=secret1 home=link/x", "has to lie inside"},
               {"owner=root name=x passwd=secret1", "no user"},
               {"su=ann elid=taken passwd=secret2", "may not"}};
  for (const auto& c : cases)
    EXPECT_THAT(Call(std::string("ftp.user.edit sok=ok ") + c.fields).text, HasSubstr(c.error)) << c.fields;

  // Sends an owner in two ways, as users and as owner, together with an empty password marked as a
  // hash. None of it may take effect: the next lines look for bob as the owner, for a login with
  // the first password, and for an empty list at ann.
  Must("ftp.user.edit sok=ok su=bob elid=taken users=1 owner=root password= hash=on hfields=password,users");
  // guest_username is the system user as whom vsftpd serves the login, so this line decides whose
  // files are opened.
  EXPECT_THAT(InPanel("cat /etc/vsftpd/users/taken").text, HasSubstr("guest_username=bob\n"));
  EXPECT_EQ(Curl("taken:secret1").code, 0);
  EXPECT_EQ(Must("ftp.user su=ann"), "");
}

// A link is allowed as long as its target stays with the owner. The list must show the resolved
// path, real/site/new for current/new.
TEST_F(FtpPages, ALinkToAnotherFolderOfTheOwnerOpensThatFolder) {
  // chown gives the new folders to bob, since the shell that makes them needn't run as him.
  InPanel("cd ~bob && mkdir -p real/site && chown -R bob: real && ln -s real/site current");
  Must("ftp.user.edit sok=ok su=bob name=linked passwd=secret1 'home=~/current/new'");
  EXPECT_THAT(Must("ftp.user su=bob"), HasSubstr("/real/site/new"));
  EXPECT_EQ(Curl("linked:secret1").code, 0);
}

// Follows one account through its life. Its password changes with the user's until he picks
// another for FTP, and changes with it again once both are the same.
TEST_F(FtpPages, TheWizardsAccountCountsFollowsItsOwnersPasswordAndGoesWithHim) {
  // The limit of 1 is used up by the account that the wizard makes, which is why the second one is
  // refused below.
  Must(
      "user.add step=user.add.finish sok=ok name=cyril passwd=secret1 limit_ftp_users=1 ftp_user=on "
      "ftp_user_name=cyril");
  EXPECT_THAT(Call("ftp.user.edit sok=ok su=cyril name=second passwd=secret1").text, HasSubstr("limit"));
  Must("user.edit sok=ok elid=cyril passwd=secret2");
  // Admitted returns just the pairs that get in, so one comparison shows both that the new
  // password works and that the old one doesn't.
  EXPECT_EQ(Admitted("cyril:secret1 cyril:secret2"), "cyril:secret2");
  // The form comes as lines of "field: value". The hash is what stands between "passwd: " and the
  // end of that line.
  const std::string form = Must("ftp.user.edit elid=cyril backup2=on"), label = "passwd: ";
  const std::string hash = form.substr(form.find(label) + label.size());
  // Storing the account's own hash again, as a restore does, must not count as choosing a password
  // for FTP. The change to secret0 has to reach the server all the same.
  Must("ftp.user.edit sok=ok elid=cyril hash=on passwd='" + hash.substr(0, hash.find('\n')) + "'");  // restored
  Must("user.edit sok=ok elid=cyril passwd=secret0");
  EXPECT_EQ(Admitted("cyril:secret2 cyril:secret0"), "cyril:secret0");
  Must("ftp.user.edit sok=ok su=cyril elid=cyril passwd=secret3");
  Must("user.edit sok=ok elid=cyril passwd=secret4");
  EXPECT_EQ(Admitted("cyril:secret3 cyril:secret4"), "cyril:secret3") << "he has chosen another one for FTP";
  // Here the FTP password becomes secret4, which is the user's own at this point. That joins the
  // two again, under the new name too, so secret5 gets in next.
  Must("ftp.user.edit sok=ok su=cyril elid=cyril name=files passwd=secret4");
  Must("user.edit sok=ok elid=cyril passwd=secret5");
  EXPECT_EQ(Admitted("files:secret4 files:secret5"), "files:secret5");
  Must("user.delete elid=cyril");
  // An account consists of a line in passwd and a file in users, so both places are searched.
  EXPECT_THAT(InPanel("cat /etc/vsftpd/passwd; ls /etc/vsftpd/users").text, Not(HasSubstr("cyril")));
}

// The account is exported, deleted and made again from the export. The password itself may appear
// in neither the form nor the backup's list, and yet it must open the restored account.
TEST_F(FtpPages, OnlyAHashLeavesThePanelAndRestoresTheAccount) {
  // The folder is given as a full path with a slash at its end. The export must show it relative
  // to the owner's home, as "/saved".
  Add("saved", "home=$(echo ~bob)/saved/");
  EXPECT_THAT(
      Must("ftp.user.edit elid=saved backup2=on needhash=on"),
      AllOf(HasSubstr("passwd: $5$"), HasSubstr("hash: on"), HasSubstr("home: /saved\n"), Not(HasSubstr("secret1"))));
  EXPECT_THAT(Must("-o xml backup.list alldata=on filter=on username=bob"),
              AllOf(HasSubstr("/saved</path>"), HasSubstr("<hash>on</hash>"), Not(HasSubstr("secret1"))));
  // tr drops the line's end, which would otherwise become part of the hash. Quote is needed
  // further down because the hash contains "$", which a shell would expand.
  const std::string hash = InPanel(
                               "sbin/axoctl -m panvera ftp.user.edit elid=saved backup2=on | "
                               "sed -n 's/^passwd: //p' | tr -d '\\n'")
                               .text;
  const std::string restore = "restore.ftp.user name=saved home=/saved hash=on passwd=" + testkit::Quote(hash);
  // bob still holds the login, so it can't be restored for ann. Only after the deletion is the
  // name free.
  EXPECT_THAT(Call(restore + " owner=ann").text, HasSubstr("saved"));
  Must("ftp.user.delete elid=saved");
  // The old path comes from another place and must not be used. The folder is made from the
  // present home of the owner and the relative "/saved".
  EXPECT_THAT(Must(restore + " owner=bob path=/old/bob/saved"), HasSubstr("/var/www/bob/data/saved\n"));
  EXPECT_EQ(Curl("saved:secret1").code, 0);
}

// The save starts while the account is still active and ends after it was suspended. It must go by
// the later state and not write the login back.
TEST_F(FtpPages, ASaveThatWaitsBesideASuspensionOpensNothing) {
  Add("late");
  // BEGIN IMMEDIATE takes SQLite's write lock, and ".shell" runs commands while the transaction is
  // open. The save is started in the background, and the second of sleep gives it time to get as
  // far as the lock. Then the account is switched off and its line removed, and COMMIT lets the
  // save go on.
  const auto other = InPanel(R"(printf '%s\n' 'BEGIN IMMEDIATE;' \
    '.shell sbin/axoctl -m panvera ftp.user.edit sok=ok elid=late >tmp/late & sleep 1' \
    "UPDATE ftp_users SET active = 'off' WHERE name = 'late';" \
    '.shell sed -i /^late:/d /etc/vsftpd/passwd' 'COMMIT;' | sqlite3 etc/panvera.db)");
  // sqlite3 would print an error here, for example if the lock was not to be had.
  EXPECT_EQ(other.text, "");
  // The reply shows that the save did come to its end. Without this check the next one could pass
  // too early.
  EXPECT_TRUE(Soon("cat tmp/late", "elid: late"));
  EXPECT_THAT(InPanel("cat /etc/vsftpd/passwd").text, Not(HasSubstr("late")));
}

TEST_F(FtpPages, ALoginThatAKilledPanelLeftIsGoneAtTheNextStart) {
  // Makes the mishap module kill the panel after the next change, once, with a copy of the
  // password file left in var/at_kill.
  InPanel("touch var/ftp_kill");
  Call("ftp.user.edit sok=ok su=bob name=orphan passwd=secret1");
  // Proves that the login was in vsftpd's file when the panel died. Otherwise the checks below
  // would hold even if nothing had been written.
  EXPECT_THAT(InPanel("cat var/at_kill").text, HasSubstr("orphan"));
  EXPECT_THAT(Must("ftp.user"), Not(HasSubstr("orphan")));
  EXPECT_THAT(InPanel("cat /etc/vsftpd/passwd; ls /etc/vsftpd/users").text, Not(HasSubstr("orphan")));
}

// Takes away first the server's setting and then the panel's memory of it. With the memory,
// accounts stay visible; without it, requests that would have to change accounts are refused.
TEST_F(FtpPages, WhileTheServerCantBeReadNobodyLosesOrKeepsAnAccount) {
  Add("hidden");
  // vsFTPdInterfaceFile can't do without user_config_dir. sed keeps the whole file as
  // vsftpd.conf.good, which is put back at the end.
  InPanel("sed -i.good /^user_config_dir/d /etc/vsftpd.conf");
  Restart();
  EXPECT_THAT(Must("ftp.user"), HasSubstr("hidden"));
  // This is where LastGood keeps the folder and the password file's path from the last successful
  // reading.
  InPanel("rm var/lastgood/vsftpd_accounts");
  Restart();
  for (const char* request : {"user.delete elid=bob", "user.suspend elid=bob", "sslcert.delete elid=x"})
    EXPECT_THAT(Call(request).text, HasSubstr("FTP accounts")) << request;
  // A backup is still made, but it has to say that the accounts were not read, so that their
  // absence isn't taken for "there were none".
  Must("backup2.metadata command=dump user=bob filename=tmp/bob.xml");
  EXPECT_EQ(InPanel("grep -o '<unread[^/]*' tmp/bob.xml").text, "<unread name=\"ftp.user\"\n");
  InPanel("mv /etc/vsftpd.conf.good /etc/vsftpd.conf");
  Restart();
  Must("user.suspend elid=bob");
  Must("user.resume elid=bob");
}

TEST_F(FtpPages, ACustomerMakesAnAccountAndFetchesItsProfile) {
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=ftp.user']");
  browser.Press(".toolbar button.new");
  browser.Type("[name=name]", "designer");
  browser.Type("[name=passwd]", "long-Secret-17");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("designer"));
  EXPECT_EQ(Curl("designer:long-Secret-17").code, 0);
  // Maps the server's address to the one seen from outside. The downloaded profile must name the
  // outer one.
  Must("ipaddrlist.edit sok=ok elid=192.0.2.1 public=198.51.100.1");  // his program comes by the router
  browser.Open(PanelUrl + "?func=ftp.user.settings&elid=designer");
  // What the last button sends, without the browser's saving the file.
  EXPECT_THAT(browser.Eval(R"js({
                const button = [...document.querySelectorAll('button[value=download]')].pop(), ask = new XMLHttpRequest;
                ask.open('POST', button.form.action, false);
                ask.send(new URLSearchParams(new FormData(button.form, button)));
                ask.getResponseHeader('Content-Disposition') + ask.responseText; })js"),
              AllOf(HasSubstr("attachment"), HasSubstr("<string>198.51.100.1</string>")));
  // Saving the form for this client answers with a link to the download, whose "&" stands as
  // "&amp;" in XML.
  EXPECT_THAT(Must("-o xml ftp.user.settings sok=ok elid=designer id=filezilla server=h"),
              HasSubstr("client=filezilla&amp;elid=designer&amp;host=h"));

  // The quote opened before the URL is closed by each use below, after it has added its own
  // parameters.
  const std::string fetch = "curl -ks '" + PanelUrl + "?func=ftp.user.settings.download&elid=designer&client=filezilla";
  // "%3C" is "<" in the URL and has to come out as "&lt;", or the profile would no longer be valid
  // XML.
  EXPECT_THAT(InPanel(fetch + "&host=a%3Cb&authinfo=bob:bob-secret'").text, HasSubstr("<Name>designer.a&lt;b</Name>"));
  EXPECT_THAT(InPanel(fetch + "&authinfo=ann:ann-secret'").text, Not(HasSubstr("<Host>")));
}

TEST_F(FtpPages, AnAdministratorMakesAnAccountInTheWizardAndGoesOnAsItsOwner) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=ftp.user.edit");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=owner]').value"), "") << "a user who wasn't chosen";
  browser.Open(PanelUrl + "?func=user.add");
  browser.Type("[name=name]", "dan");
  // The form need not have a field to repeat the password, so each is filled in only if it is
  // there.
  for (const char* field : {"[name=passwd]", "[name=confirm]"})
    if (browser.Has(field)) browser.Type(field, "dan-secret-12");
  browser.Type("[name=limit_ftp_users]", "2");
  browser.Press("form.sheet button.main");
  const std::string login = "document.querySelector('[type=text][name=ftp_user_name]').value";
  EXPECT_EQ(browser.Eval(login), "dan");
  browser.Type("[name=ftp_user_name]", "danftp");
  browser.Press("form.sheet button.main");
  // The typed name has to survive the step and not fall back to the proposed "dan".
  EXPECT_EQ(browser.Eval(login), "danftp");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(Curl("danftp:dan-secret-12").code, 0);

  browser.Open(PanelUrl + "?func=ftp.user");
  browser.Tick("tbody [type=checkbox][value=danftp]");
  // Goes on as the owner of the ticked account. For him the list shows folders without the
  // server's path before his home.
  browser.Press(".toolbar button.do-su");
  browser.Open(PanelUrl + "?func=ftp.user");
  EXPECT_THAT(browser.Text("tbody"), AllOf(HasSubstr("danftp"), Not(HasSubstr("/var/www"))));
}

TEST_F(FtpPages, AResellerReachesOnlyHisOwnUsers) {
  Must("admin.edit sok=ok name=res passwd=secret1");
  AddUser("hal", "limit_ftp_users=1");
  // Writes straight to the database: res gets level 24 and a limit of 5 accounts, and hal is put
  // under him by the id of res.
  ASSERT_EQ(InPanel("sqlite3 etc/panvera.db \"UPDATE users SET level=24 WHERE name='res';"
                    "UPDATE users SET users=(SELECT id FROM users WHERE name='res') WHERE name='hal';"
                    "INSERT INTO userprops(users,name,value) SELECT id,'limit_ftp_users',5 FROM users WHERE level=24\"")
                .code,
            0);
  // The rows were changed behind the panel's back, so it starts anew to read them.
  Restart();
  const std::string reseller = " authinfo=res:secret1", add = "ftp.user.edit sok=ok name=sold passwd=secret1 owner=";
  EXPECT_THAT(Must("-o xml ftp.user.edit" + reseller), AllOf(HasSubstr(">hal<"), Not(HasSubstr(">bob<"))));
  EXPECT_THAT(Call(add + "bob" + reseller).text, HasSubstr("no user"));
  Must(add + "hal" + reseller);
  // The reseller's own list stays empty, though he has just made an account for hal.
  EXPECT_EQ(Must("ftp.user" + reseller), "");
  // Even for a user of his own he doesn't get the export, which contains the password's hash.
  EXPECT_THAT(Call("ftp.user.edit elid=sold backup2=on" + reseller).text, HasSubstr("may not"));
}

TEST_F(FtpPages, OneClickShowsAllOfAnOwner) {
  Add("bobs");
  Must("ftp.user.edit sok=ok owner=ann name=anns passwd=secret1");
  // The calls below must share one session, because the filter set by one has to show in the next.
  // The session's id is the text between "<auth ...>" and "</auth>".
  const std::string reply = Must(std::string("-o xml auth username=root password=") + RootPassword);
  const size_t id = reply.find('>', reply.find("<auth ")) + 1;
  const std::string root = " auth=" + reply.substr(id, reply.find("</auth>") - id);
  Must("ftp.user.happyfilter elid=anns" + root);
  EXPECT_THAT(Must("ftp.user" + root), AllOf(HasSubstr("anns"), Not(HasSubstr("bobs"))));
  // A filter set by hand must replace the one-click filter, or ann's account would still be what
  // the list shows.
  Must("ftp.user.filter sok=ok owner=null name=bobs home=/ active=on" + root);
  EXPECT_THAT(Must("ftp.user" + root), AllOf(HasSubstr("bobs"), Not(HasSubstr("anns"))));
}

}  // namespace
