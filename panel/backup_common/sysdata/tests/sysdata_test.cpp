#include <kit/fakepanel.h>

namespace {

using testkit::Shell;

/// The program's errors and status, beside a panel that gives this answer.
std::string Dump(const std::string& marker, std::vector<std::string> answers, std::string* request = nullptr) {
  testkit::FakePanel panel("tmp/panvera.adm.sock", std::move(answers));
  const auto run = Shell("sbin/backup2_sysdata --dump --user ann --manager panvera out/" + marker + " 2>&1");
  if (request) *request = panel.Requests().at(0);
  return run.text + std::to_string(run.code);
}

TEST(Sysdata, WritesWhatAMarkerStandsFor) {
  Shell("mkdir bin sbin var tmp etc out; cp " + testkit::PanelDir() + "/bin/launcher bin; ln -s " +
        testkit::PanelDir() + "/lib lib; ln -s ../bin/launcher sbin/backup2_sysdata");
  // A row that is not yet in the file, but in the log beside it.
  Shell("sqlite3 etc/panvera.db 'PRAGMA journal_mode=WAL; CREATE TABLE t (n); INSERT INTO t VALUES (7)'");
  EXPECT_EQ(Dump("sqlite.panvera.db", {}), "0");
  EXPECT_EQ(Shell("sqlite3 out/sqlite.panvera.db 'SELECT n FROM t'; stat -c %a out/*").text, "7\n600\n");
  EXPECT_NE(Dump("sqlite.gone.db", {}), "0");

  std::string request;
  Shell("echo '<doc/>' >out/metadata.xml");
  EXPECT_EQ(Dump("xml.metadata", {"<doc><ok/></doc>"}, &request), "0");
  EXPECT_THAT(request, testing::HasSubstr("func=backup2.metadata&command=dump&filename="));
  EXPECT_THAT(request, testing::HasSubstr("metadata%2Exml&user=ann"));
  Shell(R"(echo '<doc><unread name="email.edit" elid="a@b"/><unread name="webdomain"/></doc>' >out/metadata.xml)");
  EXPECT_EQ(Dump("xml.metadata", {"<doc><ok/></doc>"}), "unsaved.webdomain: The panel can't read these settings\n0");
  // A database that its owner has dropped meanwhile, or that can't be dumped, costs him no backup of the rest.
  EXPECT_EQ(Dump("db.mysql.shop", {"<doc><error type='missed' object='database'/></doc>"}, &request),
            "Gone meanwhile: \n0");
  EXPECT_THAT(request, testing::HasSubstr("elid=mysql%2Eshop"));
  EXPECT_EQ(Dump("db.mysql.shop", {"<doc><error type='dbms' object='dump'><msg>A view is broken</msg></error></doc>"}),
            "unsaved.mysql.shop: A view is broken\n0");
  EXPECT_EQ(Shell("cat out/unsaved.mysql.shop").text, "A view is broken");
  // The panel is restarted meanwhile.
  EXPECT_EQ(Dump("db.mysql.shop", {"", "<doc><ok/></doc>"}), "backup2_sysdata: The panel has written no db\n1");
}

}  // namespace
