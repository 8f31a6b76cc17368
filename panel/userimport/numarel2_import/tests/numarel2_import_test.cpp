// The program beside a true database server. The module that it fills is a recorder.
#include <gmock/gmock.h>
#include <kit/dbserver.h>
#include <kit/fakepanel.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <filesystem>

namespace {

using testing::HasSubstr;

const testkit::Needs packages("mariadb-server");

struct Numarel : testing::Test {
  void SetUp() override {
    namespace fs = std::filesystem;
    for (const char* folder : {"bin", "sbin", "var", "tmp", "etc"}) fs::create_directory(folder);
    if (!fs::exists("lib")) fs::create_directory_symlink(testkit::PanelDir() + "/lib", "lib");
    fs::copy(testkit::PanelDir() + "/bin/launcher", "bin/launcher", fs::copy_options::overwrite_existing);
    if (!fs::exists("sbin/numarel2_import")) fs::create_symlink("../bin/launcher", "sbin/numarel2_import");
    Sql(R"(
DROP DATABASE IF EXISTS numarel; DROP DATABASE IF EXISTS panel; CREATE DATABASE numarel; CREATE DATABASE panel;
CREATE TABLE panel.history_core_ip (id BIGINT, ip TEXT, bin_first DECIMAL(40), bin_last DECIMAL(40), username TEXT,
  request_ip TEXT, request_action TEXT, changedate DATETIME, changedfields TEXT, status TEXT, status_new TEXT,
  domain TEXT, domain_new TEXT);
USE numarel;
CREATE TABLE axouser (id INT, name TEXT); INSERT INTO axouser VALUES (7, 'admin');
CREATE TABLE dnsbl (name TEXT); INSERT INTO dnsbl VALUES ('here'), ('refused'), ('new');
CREATE TABLE iptype (id INT, name TEXT, note TEXT); INSERT INTO iptype VALUES (1, 'web', 'For & sites');
CREATE TABLE perm (iprange TEXT, axouser INT, iptype INT);
INSERT INTO perm VALUES ('192.0.2.0/25', 7, 1), ('192.0.2.128/25', 7, 1), ('198.51.100.0/24', 8, 1);
CREATE TABLE net (id INT, name TEXT, gateway TEXT, note TEXT);
INSERT INTO net VALUES (1, '192.0.2.0/24', '192.0.2.1', NULL), (2, 'known', '', '');
CREATE TABLE ip (id INT, name TEXT, iptype INT, net INT, domain TEXT, note TEXT, status INT);
INSERT INTO ip VALUES (1, '192.0.2.10', 1, 1, 'x.in-addr.arpa.', '', 3), (2, '::2', NULL, 1, 'a.example', 'n', 3),
  (3, 'free', NULL, 1, '', '', 1), (4, 'wrong', NULL, 1, '', '', 3), (5, '192.0.2.8', NULL, 1, '', '', 3);
CREATE TABLE history_ip (id INT, reference INT, username TEXT, request_ip TEXT, request_action TEXT,
  changedate DATETIME, changedfields TEXT, status INT, status_new INT, domain_idn TEXT, domain_idn_new TEXT);)");
  }

  static std::string Sql(const std::string& text) {
    testkit::WriteFile("script.sql", text);
    const auto& server = testkit::DbServer::Get("mysql");
    const auto done =
        testkit::Shell("mariadb --no-defaults -N -u " + server.User() + " -S " + server.Socket() + " <script.sql");
    EXPECT_EQ(done.code, 0) << done.text;
    return done.text;
  }

  /// Runs the program, and returns its output. The calls of the module are in `calls`.
  std::string Import(const std::string& options) {
    const auto& server = testkit::DbServer::Get("mysql");
    testkit::FakePanel panel("tmp/panvera.adm.sock", [&](const std::string& request) -> std::string {
      std::string call = str::url::Decode(request.substr(request.rfind('\n') + 1));
      call = call.substr(0, call.find("&out="));
      if (call == "func=db.params")
        return "<doc><type>mysql</type><db>panel</db><user>" + server.User() + "</user><socket>" + server.Socket() +
               "</socket></doc>";
      calls += call + "\n";
      if (call.find("sok=ok") == std::string::npos) {
        if (call == "func=numarel2.dnsbl") return "<doc><elem><name>here</name></elem></doc>";
        if (call == "func=numarel2.net") return "<doc><elem><name>known</name></elem></doc>";
        if (call.find("paramlist") != std::string::npos)
          return "<doc><elem><NumarelToken>dG9rZW4=</NumarelToken></elem></doc>";
        return "<doc><ip>key</ip><status>8</status></doc>";
      }
      if (call.find("name=refused") != std::string::npos) return "<doc><error type='value'><msg>No</msg></error></doc>";
      if (call.find("name=192.0.2.8") != std::string::npos) return "<doc><error type='exists'/></doc>";
      return "<doc><ok/></doc>";
    });
    return testkit::Shell("MYSQL_UNIX_PORT=" + server.Socket() + " sbin/numarel2_import -u " + server.User() + " " +
                          options)
        .text;
  }

  std::string calls;
};

TEST_F(Numarel, BecomesPoolsNetworksAndAddresses) {
  EXPECT_EQ(Import("-m panvera --nohistory"),
            "New DNS BL refused\n\tfailed to create. No\nNew DNS BL new\n"
            "New pool 'web'. Note: For & sites\n\tadd range: 192.0.2.0/25\nPool 'web' exists\n"
            "\tadd range: 192.0.2.128/25\nAdd network 192.0.2.0/24\nNetwork known exists\n"
            "\tfailed to create ip wrong. Type: 'value' Object: 'ip' Value: 'wrong'\n");
  EXPECT_THAT(calls, HasSubstr("func=numarel2.edit&sok=ok&name=web&note=For & sites\n"));
  EXPECT_THAT(calls, HasSubstr("action=add&pool=web&ip=192.0.2.10&name=10.2.0.192.in-addr.arpa."));
  EXPECT_THAT(calls, HasSubstr("authinfo=#numarel2:token"));
  EXPECT_THAT(calls, HasSubstr("func=numarel2.net.ip.edit&sok=ok&elid=key&note=&status=3&plid=192.0.2.0/24\n"));
  EXPECT_THAT(calls, HasSubstr("&name=::2&domain=a.example&note=n&status=3&plid=192.0.2.0/24&pool=\n"));
  calls.clear();
  Import("-m panvera --nohistory --force");
  EXPECT_THAT(calls, HasSubstr("&name=192.0.2.10&domain=10.2.0.192.in-addr.arpa.&note=&status=3&plid=192.0.2.0/24&"
                               "pool=web\n"));
  EXPECT_THAT(Import("-m panvera -U nobody"), HasSubstr("User 'nobody' not found"));
  EXPECT_THAT(Import(""), HasSubstr("manager"));
}

TEST_F(Numarel, HistoryTakesThePlaceOfWhatTheImportLeft) {
  // Long ids, and statements of which the server takes a few rows at a time.
  Sql(R"(
USE numarel;
INSERT INTO panel.history_core_ip (id, ip, request_action) VALUES (5000000000, '::2', 'numarel2.net.ip.edit'),
  (1, '::2', 'other'), (2, '192.0.2.8', 'numarel2.net.ip.edit');
INSERT INTO numarel.history_ip SELECT seq, IF(seq = 20, 99, IF(seq < 11, 1, 2)), "O'Neill?", '192.0.2.2', 'numarel2.x',
  '2020-01-02 03:04:05', 'domain_idn_new', 3, NULL, 'a', NULL FROM seq_1_to_20;
SET GLOBAL max_allowed_packet = 1024)");
  EXPECT_THAT(Import("-m panvera --noip"), testing::ContainsRegex("\nConverting IP history log\n\\.\\.\\.+\n$"));
  Sql("SET GLOBAL max_allowed_packet = 16777216");
  EXPECT_EQ(Sql("SELECT ip, bin_first, MIN(id), COUNT(*) FROM panel.history_core_ip WHERE username IS NOT NULL "
                "GROUP BY ip, bin_first ORDER BY 3"),
            "192.0.2.10\t3221225994\t5000000001\t10\n::2\t2" + std::string(38, '0') + "2\t5000000011\t9\n");
  EXPECT_EQ(Sql("SELECT DISTINCT username, changedfields, status, status_new, domain, domain_new FROM "
                "panel.history_core_ip WHERE username IS NOT NULL"),
            "O'Neill?\tdomain_new\t3\tNULL\ta\tNULL\n");
  EXPECT_EQ(Sql("SELECT id FROM panel.history_core_ip WHERE username IS NULL ORDER BY id"), "1\n2\n");
}

}  // namespace
