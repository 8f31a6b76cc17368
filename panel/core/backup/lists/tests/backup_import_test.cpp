/*
 * Tests the pages for restores, downloads and imports of backups on a host with a real panel. Most
 * requests go through the panel's command line, downloads through curl, and the import form
 * through a browser. The suite makes ann, bob and the web gate once; ann is the customer in most
 * tests, while adm and eve are added where an administrator with fewer rights than root is needed.
 * Results of restores are written by hand or come from imports without an archive, so no test
 * needs a good one.
 */
#include <kit/browser.h>
#include <kit/panel.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

using testing::HasSubstr;
using testing::Not;

namespace {

/// The ways in and out of backups.
class BackupPagesTest : public testkit::PanelTest {
 protected:
  // Without a host it returns before any user is made.
  static void SetUpTestSuite() {
    if (!Host({.installed = "curl pigz quota"})) return;
    for (const std::string name : {"ann", "bob"}) AddUser(name);
    InPanel("sbin/webgated 127.0.0.1 1500");
  }

  /// Opens an address of the panel as a browser does in which that user is logged in, and gives what the command that
  /// reads the answer prints.
  static std::string Browse(const std::string& user, const std::string& address, const std::string& reader = "cat") {
    // The quote before the address stays open, and each use below closes it. One cookie file per
    // user is both read and written, so a login lasts from call to call; -L follows redirects and
    // -k accepts the panel's own certificate.
    const std::string curl = "curl -ksSL -b /tmp/" + user + " -c /tmp/" + user + " 'https://127.0.0.1:1500";
    // No cookie file means that the user hasn't logged in yet. A command sets a one-time key, and
    // the auth page turns it into a session.
    if (InPanel("test -e /tmp/" + user).code != 0) {
      Must("session.newkey username=" + user + " key=0123456789abcdef");
      InPanel(curl + "/panvera?func=auth&key=0123456789abcdef'");
    }
    // The answer runs through `reader` on the host, so with "tar tz" the test gets the names in an
    // archive and not its bytes.
    return InPanel(curl + address + "' | " + reader).text;
  }

  static axo_xml::Xml Page(const std::string& request) { return axo_xml::XmlString(Must("-o xml " + request)); }
  /// The notice about his restores that ann reads above each list.
  static std::string Notice() {
    // One line for each banner whose id starts with "backup2_": id, status and info, as in
    // "backup2_has_error 2 backup2.report". Without banners it is empty.
    std::string text;
    for (const auto& banner : Page("problems su=ann").GetNodes("/doc/banner[starts-with(@id, 'backup2_')]"))
      text += banner.GetProp("id") + " " + banner.GetProp("status") + " " + banner.GetProp("info") + "\n";
    return text;
  }
};

TEST_F(BackupPagesTest, ARestoreEndsWithANoticeAndItsReport) {
  const std::string file = "var/backup2_restore_report.ann.xml";
  // Replaces the whole report, so each case starts from its own attributes and rows.
  const auto write = [&](const std::string& attributes, const std::string& rows) {
    InPanel("echo " + testkit::Quote("<doc " + attributes + ">" + rows + "</doc>") + " >" + file);
  };
  const std::string row = "<elem date=\"2026-01-04 03:00:00\" name=\"a.txt\" owner=\"ann\" type=\"file\"/>";
  EXPECT_EQ(Notice(), "");
  // The notice needs "finalized". Then no rows mean success and a row means an error, a missing
  // type counts as an import, and "badchars" picks a text of its own. An attribute without a value
  // isn't XML, and such a report gives no notice.
  const struct {
    std::string attributes, rows, notice;
  } cases[] = {
      {"type=\"restore\"", row, ""},  // it is still running
      {"finalized=\"yes\" type=\"restore\"", "", "backup2_restore_success 3 \n"},
      {"finalized=\"yes\"", "", "backup2_load_success 3 \n"},
      {"finalized=\"yes\" type=\"restore\"", row, "backup2_has_error 2 backup2.report\n"},
      {"finalized=\"yes\" type=\"import\" badchars=\"yes\"", row, "backup2_load_has_error_badchars 2 backup2.report\n"},
      {"broken", "", ""},
  };
  for (const auto& c : cases) {
    write(c.attributes, c.rows);
    EXPECT_EQ(Notice(), c.notice) << c.attributes << c.rows;
  }

  // One row for each kind of reason: the file from above, two codes of get_data, three of db, and
  // a site with an error of its own.
  write("finalized=\"yes\" type=\"restore\"",
        row +
            "<elem type=\"get_data\" code=\"2\"/><elem type=\"get_data\" code=\"3\"/><elem type=\"db\" "
            "code=\"0\"/><elem type=\"db\" code=\"1\"/>" +
            "<elem type=\"db\" code=\"5\"/><elem type=\"webdomain\" name=\"a.example\"><error type=\"exists\" " +
            "object=\"webdomain\" lang=\"en\"><param name=\"object\" type=\"msg\" msg=\"site\">webdomain</param>" +
            "<param name=\"value\">a.example</param><param name=\"where\" level=\"29\">host7</param>" +
            "<msg>On host7 there is a.example</msg></error></elem>");
  std::string reasons;
  for (const auto& text : Page("backup2.report su=ann").GetNodes("/doc/elem/reporttext")) reasons += text.Str() + "\n";
  // The reasons come in the order of the rows. Code 0 of a database adds nothing, 1 has a text,
  // and 5, which has none, is shown as a number.
  EXPECT_THAT(reasons,
              testing::StartsWith("The file was not written\nThis part of the backup could not be fetched or "
                                  "unpacked\nIt stays on purpose. Nothing has failed\nThe database was not restored.\n"
                                  "The database was not restored. 1. Its dump could not be loaded\n"
                                  "The database was not restored. 5\n"));
  EXPECT_THAT(reasons, HasSubstr("a.example"));
  // The name of the node stands both in a parameter with a level and in the ready text. Neither
  // may reach a customer, while the name of her own site must.
  EXPECT_THAT(reasons, Not(HasSubstr("host7")));
  // Opening the report has marked it as seen in the file itself.
  EXPECT_THAT(InPanel("cat " + file).text, HasSubstr("viewed=\"yes\""));
  // The report is ann's alone: bob gets an empty page and no error.
  EXPECT_TRUE(Page("backup2.report su=bob").GetNodes("/doc/elem").empty());

  // Dismissing the page as a whole leaves the notice. Only its own id takes it away, and the rows
  // of the report go with it.
  Must("dismiss id=problems su=ann");
  EXPECT_NE(Notice(), "");
  Must("dismiss id=backup2_has_error su=ann");
  EXPECT_EQ(Notice(), "");
  EXPECT_TRUE(Page("backup2.report su=ann").GetNodes("/doc/elem").empty());
}

TEST_F(BackupPagesTest, WhoMayHaveABackupDownloadsIt) {
  // The folder's name holds a comma and a space, which is also what separates the rows of an elid.
  // The file y beside it shows whether too much is sent.
  InPanel("mkdir -p /var/www/ann/data/'a, b' && echo mine >/var/www/ann/data/'a, b'/x && echo no >/var/www/ann/data/y");
  // No backup has been made yet, so there is nothing to download.
  EXPECT_NE(Call("backup2.list.download elid=2026-01-04 su=ann").code, 0);
  Must("backup2.settings sok=ok enabled=on storage_type=stype_local path_local=/srv/all full_count=2 daily_count=2");
  Must("user.edit sok=ok elid=ann backup=on");
  EXPECT_EQ(InPanel("sbin/backup2").code, 0);
  // The one run has left one folder, and its name is the date that the requests below need.
  const std::string date = str::Trim(InPanel("ls var/backup/panvera/ann").text);

  const std::string func = "/panvera?func=backup2.";
  EXPECT_THAT(Browse("ann", func + "list.download&elid=" + date, "tar tz"), HasSubstr("data/y\n"));
  // Decoded, the elid is "a, , b": the separator is doubled because it belongs to the name. The
  // "passwd, shadow" further down has it once and means two rows.
  const std::string part = func + "list.type.download&plid=" + date + "/data&elid=a,%20,%20b";
  EXPECT_THAT(Browse("ann", part, "tar tz"), AllOf(HasSubstr("data/a, b/x\n"), Not(HasSubstr("data/y"))));
  EXPECT_THAT(Browse("root", func + "superlist.download&elid=ann&plid=" + date, "tar tz"), HasSubstr("data/y\n"));
  const std::string roots = func + "superlist.roots.download&plid=" + date + "/root/etc&elid=passwd,%20shadow";
  // The whole output is compared, so a third file from /etc would fail the test.
  EXPECT_EQ(Browse("root", roots, "tar tz"), "etc/passwd\netc/shadow\n");

  // In turn: a date with a path in it, a date without a backup, a customer on an administrator's
  // page, and twice an administrator below super who asks for the server's own backup.
  const struct {
    std::string who, call;
  } refused[] = {
      {"ann", "backup2.list.download elid=../ann/" + date},
      {"ann", "backup2.list.type.download elid=data plid=2001-01-01"},
      {"ann", "backup2.superlist.download elid=ann plid=" + date},
      {"adm", "backup2.superlist.download elid=root plid=" + date},
      {"adm", "backup2.superlist.roots.download elid=passwd plid=" + date + "/root/etc"},
  };
  Must("admin.edit sok=ok name=adm passwd=adm-secret");
  for (const auto& c : refused) EXPECT_NE(Call(c.call + " su=" + c.who).code, 0) << c.who << " " << c.call;

  // With another password the archive can't be opened, so there is nothing to send.
  InPanel("printf '\\nkey_hash=other' >>var/backup/panvera/ann/" + date + "/" + date + ".ann.info");
  // The side file now has a key_hash that isn't the panel's, the case for which NeedsPassword is
  // true. The page still answers, but without its "ok".
  EXPECT_FALSE(Page("backup2.superlist.download elid=ann plid=" + date).GetNode("/doc/ok"));
}

TEST_F(BackupPagesTest, AnArchiveComesInByAForm) {
  // Joins the offered types in the order of the form, so the order is tested too.
  const auto types = [](const std::string& request) {
    std::string all;
    for (const auto& type : Page(request).GetNodes("/doc/slist[@name='type']/msg")) all += type.Str() + " ";
    return all;
  };
  // A customer may take an archive from a path but not a whole account from another server. Root
  // is offered everything, and eve, who isn't super, nothing that reads a path on this server.
  EXPECT_EQ(types("backup2.list.import su=ann"), "type_file type_local type_url panvera4_arc type_manager ");
  EXPECT_EQ(types("backup2.superlist.import"),
            "type_file type_local type_url panvera4_arc panvera4_remote panvera5_remote type_manager ");
  Must("admin.edit sok=ok name=eve passwd=eve-secret");
  EXPECT_EQ(types("backup2.superlist.import su=eve"),
            "type_file type_url panvera4_remote panvera5_remote type_manager ");

  // The tree gives the path of what is chosen in it.
  const std::string home = "/var/www/ann/data",
                    chosen = "sv_field=local_tree local_tree=" + str::hex::Encode(home + "/sub");
  InPanel("mkdir " + home + "/sub; touch " + home + "/sub/old.tgz");
  // sv_field tells the form which field has changed. It decodes the hex value, puts the path in
  // "local" and lists what is in the folder.
  const auto inside = Page("backup2.list.import su=ann type=type_local " + chosen).GetRoot();
  EXPECT_EQ(inside.Text("local"), home + "/sub");
  EXPECT_THAT(inside.Str(), HasSubstr("old.tgz"));
  // The same choice made by eve must not show her the contents of that folder.
  EXPECT_THAT(Page("backup2.superlist.import su=eve " + chosen).Str(), Not(HasSubstr("old.tgz")));

  const auto leads = [](const std::string& request) { return Page(request + " sok=ok").GetRoot().Text("ok"); };
  // The path is cut to what follows the home folder and then percent-encoded:
  // /var/www/ann/data/sub/old.tgz becomes "sub%2Fold%2Etgz".
  EXPECT_EQ(leads("backup2.list.import su=ann type=panvera4_arc panvera4_arc_path=" + home + "/sub/old.tgz"),
            "func=userimport.panvera4_arc&itype=panvera4%5Farc&path=sub%2Fold%2Etgz");
  // The server's name is the host of the address without scheme, port, path and the brackets of
  // IPv6. A bare name isn't taken as an address and leaves it empty.
  const struct {
    std::string address, server;
  } servers[] = {{"https://[2001:db8::7]:1500/panvera", "2001%3Adb8%3A%3A7"},
                 {"https://far.example:1500/panvera", "far%2Eexample"},
                 {"far.example", ""}};
  for (const auto& c : servers)
    EXPECT_THAT(leads("backup2.superlist.import type=panvera5_remote auth_type=bykey panvera_manager=" + c.address),
                testing::StartsWith("func=userimport.panvera5_remote&itype=panvera5%5Fremote&servername=" + c.server +
                                    "&url="));
  // In a browser nobody is asked again what he has just chosen.
  const std::string next = leads("backup2.superlist.import type=panvera5_remote panvera_manager=far.example");
  // The link that the form answers with has to open the next page itself, not the form again.
  EXPECT_THAT(Browse("eve", "/panvera?out=devel&" + next), HasSubstr("func=\"userimport.panvera5_remote\""));

  // There is no such backup yet, as he reads when the import is over.
  Must("backup2.list.import su=ann sok=ok type=type_file");
  // The import runs in the background, so the notice is waited for.
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml problems su=ann", "backup2_load_has_error"));

  // The programs that take the archives tell what stopped them.
  const std::string failed = "backup2.list.import su=ann sok=ok type=type_url error_type=";
  EXPECT_THAT(Call(failed + "fileaxo error_value=http://far.example/").text, HasSubstr("could not be fetched"));
  EXPECT_THAT(Call(failed + "archive_many_users").text, HasSubstr("several accounts"));
  // Root and eve are users but no customers, "daemon" is an account of the system, and "a/b" can't
  // be a name.
  for (const std::string user : {"root", "eve", "daemon", "a/b"})
    EXPECT_NE(Call("backup2.superlist.import sok=ok type=type_file restore_user=" + user).code, 0) << user;
}

/// He can halt what unpacks his files.
TEST_F(BackupPagesTest, NobodyWaitsForACustomersImport) {
  // A script takes the place of the restore program. With "ann" among its arguments it waits for
  // /tmp/go; otherwise it leaves /tmp/began and ends.
  InPanel(
      "mv sbin/restore2 /tmp; printf '#!/bin/sh\ncase \"$*\" in *ann*) until [ -e /tmp/go ]; do sleep 1; done;; "
      "*) touch /tmp/began;; esac\n' >sbin/restore2; chmod +x sbin/restore2");
  Must("backup2.list.import su=ann sok=ok type=type_file");
  Must("backup2.superlist.import sok=ok type=type_file restore_user=bob");
  // Bob's import has run while ann's still hangs. In one common queue it would wait behind hers,
  // and the file would never come.
  EXPECT_TRUE(Soon("test -e /tmp/began"));
  // Root's order for ann would go to the common queue, yet it has the id of the run in her own
  // queue and is refused.
  EXPECT_NE(Call("backup2.superlist.import sok=ok type=type_file restore_user=ann").code, 0) << "his own still runs";
  // Lets ann's script end and puts the real program back for the tests that follow.
  InPanel("touch /tmp/go; mv /tmp/restore2 sbin");
}

TEST_F(BackupPagesTest, TheFormShowsWhatItsKindOfBackupNeeds) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=backup2.superlist.import");
  // The form is sent to the program that takes the upload, not to the panel's usual address.
  EXPECT_EQ(browser.Eval("document.querySelector('form.sheet').getAttribute('action')"), "/mancgi/backup2_admin_load");
  browser.Type("[name=type]", "type_local");
  const auto choose = [&](const std::string& path) { browser.Type("[name=local_tree]", str::hex::Encode(path)); };
  choose("/");
  // Each level of the tree is loaded after a choice, so the next folder can be chosen only once
  // its option is there.
  browser.Await("[name=local_tree] option[value='" + str::hex::Encode("/var") + "']");
  choose("/var");
  browser.Await("[name=local_tree] option[value='" + str::hex::Encode("/var/www") + "']");
  const std::string path = "document.querySelector('[name=local]').value";
  // The field is filled by a script, and a value isn't an element to wait for. It is asked up to
  // 600 times, 0.1 seconds apart, about a minute in all.
  for (int tries = 600; tries && browser.Eval(path) != "/var"; --tries) usleep(100000);
  EXPECT_EQ(browser.Eval(path), "/var");

  browser.Type("[name=type]", "type_manager");
  browser.Type("[name=manager]", PanelUrl);
  browser.Type("[name=user]", "root");
  browser.Type("[name=password]", "wrong");
  // The wrong password must show the error first. Only then does its absence after the right one
  // prove that it was taken back.
  browser.Await("#field-remote_panvera5_error:not([hidden])");
  browser.Type("[name=password]", RootPassword);
  // The users come from the panel itself, which plays the remote server here.
  browser.Await("[name='users[]'] option[value=bob]");
  EXPECT_FALSE(browser.Has("#field-remote_panvera5_error:not([hidden])"));
  EXPECT_EQ(browser.Errors(), "");

  // The panel answers through the program that takes the archive, and its links lead back to the panel.
  browser.Open("https://127.0.0.1:1500/mancgi/backup2_fetch?elid=2001-01-01");
  // No backup has this date, so the program answers with a page of its own instead of an archive.
  EXPECT_THAT(browser.Text("main"), HasSubstr("could not be put together"));
  // The link is relative. That it opens the list of users shows that it is resolved against the
  // panel and not against /mancgi/.
  browser.Press("nav a[href='?func=user']");
  EXPECT_EQ(browser.Text("h1"), "Users");
}

}  // namespace
