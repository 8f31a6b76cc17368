/*
 * Tests which SQL goes to servers of different versions, and how the functions for texts change
 * statements and collations. No server is needed: Recorder takes the place of a connection, gets
 * its version from the host in the parameters, writes each statement into a list and answers a few
 * queries. All recorders share that list, so it has to be emptied before the next version is
 * tried. The other tests call the functions and the filter directly and compare whole results.
 */
#include <database/mysql/mysql.h>
#include <database/mysql/sql_text.h>
#include <libaxo/db/driver.h>

#include <chrono>

#include "kit/testkit.h"

using namespace tvopriv_dbms_mysql;
using testing::Contains;

namespace {

// Outside of Recorder, because the driver makes the connection and the test does not get hold of
// it.
StringVector statements;

/// A server of the version that is given as its host, on which everybody has one account and no rights.
struct Recorder : axo_db::LateConnection {
  std::string version;

  axo_db::QueryPtr DoQuery(const std::string& sql) override {
    statements.push_back(sql);
    StringVector row;
    // The checks come one after another, and the last that fits decides. When none fits, the
    // answer has one column and no values, which reads as no rights.
    if (sql == "SELECT VERSION()") row = {version};
    if (sql.find("USER()") != std::string::npos) row = {"localhost"};
    // AB is the hash that the account has already. Its bytes are 0x41 and 0x42, hence the 0x4142
    // in a statement expected of 8.0.23.
    if (sql.find(", Host") != std::string::npos)
      row = {"localhost", version[0] == '8' ? "caching_sha2_password" : "", "AB"};
    const auto rows = MakeRows(std::make_shared<const StringVector>(std::max<size_t>(row.size(), 1)), 0);
    for (const auto& value : row) rows->Add(value);
    return rows;
  }
  std::string EscapeValue(const std::string& value) override { return axo_db::QuoteName(value, '\''); }
  std::string ConcatValues(const std::string&, const std::string&, const std::string&) override { return {}; }
  bool FixTable(const axo_db::TableDesc&) override { return false; }
  std::string DuplicateColumns(const std::string&, const axo_db::TableDesc&) override { return {}; }
  bool IsAlive() override { return true; }
  void Control(const std::string&) override {}
};

}  // namespace

TEST(Dialects, EachServerGetsStatementsThatItKnows) {
  axo_db::RegisterDriver("recorder", [](const axo_db::ConnectionParams& params) -> std::shared_ptr<axo_db::Connection> {
    const auto recorder = std::make_shared<Recorder>();
    recorder->version = params.host;
    return recorder;
  });
  const struct {
    const char* version;
    int longest_name;
    StringVector expected;
  } cases[] = {
      {"8.0.23",
       32,
       {"CREATE USER 'u'@'localhost' IDENTIFIED WITH mysql_native_password AS '*1'",
        "ALTER USER 'u'@'localhost' IDENTIFIED BY 'pw'",
        "CREATE USER 'u'@'%' IDENTIFIED WITH `caching_sha2_password` AS 0x4142"}},
      {"5.7.7",
       16,
       {"UPDATE mysql.user SET authentication_string = PASSWORD('pw') WHERE User = 'u' AND Host = 'localhost'"}},
      {"5.6.51",
       16,
       {"CREATE USER 'u'@'localhost' IDENTIFIED BY PASSWORD '*1'", "CREATE USER 'u'@'%' IDENTIFIED BY PASSWORD 'AB'",
        "UPDATE mysql.user SET Password = 'AB' WHERE User = 'u' AND Host = 'localhost'"}},
      {"10.3.27-MariaDB-0+deb10u1", 32, {"SET PASSWORD FOR 'u'@'localhost' = PASSWORD('pw')"}}};
  for (const auto& c : cases) {
    statements.clear();
    dbms::MySQL server({.type = "recorder", .host = c.version});
    server.CreateUser("u", "*1", true);
    server.SetPassword("u", "pw", false);
    server.SetPermissions("d", "u", {"select"}, true, {});
    // Comes before the checks, so that statements which undo something are in the list as well.
    axo_job::Rollback();
    EXPECT_EQ(server.GetMaxUsernameLen(), c.longest_name) << c.version;
    for (const auto& statement : c.expected) EXPECT_THAT(statements, Contains(statement)) << c.version;
  }
}

TEST(DefinerFilter, ChangesNoDataWhereverTheBlocksEnd) {
  // What stands between "<" and ">" has to go, and the collation "new_ci" becomes "old_ci" behind a "~".
  for (const std::string marked :
       {"/*!50003 CREATE*/ /*!50017 <DEFINER=`a``b`@`%`>*/ /*!50003 TRIGGER t", "create <definer = a@10.0.0.1> event e",
        "/*!50001 CREATE ALGORITHM=UNDEFINED */\n/*!50013 <DEFINER='a'@'b'> SQL SECURITY DEFINER */",
        "ALTER DATABASE< `o``ld`> CHARACTER SET utf8 COLLATE ~new_ci ;\nALTER DATABASE CHARACTER SET utf8;",
        "-- it's\n/* it's */ # it's\nCREATE <DEFINER=CURRENT_USER()> VIEW v",
        "INSERT INTO t VALUES ('\\' CREATE DEFINER=a@b'); UPDATE t SET definer='a';",
        "SET sql_mode = 'NO_BACKSLASH_ESCAPES'; DO '\\'; CREATE <DEFINER=a@b> EVENT e",
        "a TEXT COLLATE ~new_ci DEFAULT 'COLLATE new_ci', new_ci INT) COLLATE=~new_ci; INSERT INTO t VALUES ('new_ci')",
        "/*!50003 SET collation_connection = ~new_ci */; SET collation_connection = ~'new_ci', a = 'new_ci'"}) {
    // "CREATE <DEFINER=a@b> EVENT e" gives the input "CREATE DEFINER=a@b EVENT e" and the expected
    // "CREATE  EVENT e", in which both blanks are left.
    std::string text = str::Replace(marked, {{"<", ""}, {">", ""}, {"~", ""}});
    std::string expected = str::Replace(marked, {{"~new", "old"}, {"~'new", "'old"}});
    if (const auto at = expected.find('<'); at != std::string::npos) expected.erase(at, expected.find('>') + 1 - at);
    // Every place is tried as the end of the first block, from 0, where nothing is passed yet, to
    // the whole length. Each time needs a new filter, as it remembers open quotes and the SQL
    // mode.
    for (size_t limit = 0; limit <= text.size(); ++limit) {
      DefinerFilter filter([](const std::string& name) { return name == "new_ci" ? "old_ci" : name; });
      std::string out;
      // The filter sees the whole text but is asked to stop at the limit. It may go further to
      // finish a token, so the second block begins where it says and not at the limit.
      const std::string rest = text.substr(filter.Pass(text, limit, out));
      filter.Pass(rest, rest.size(), out);
      ASSERT_EQ(out, expected) << limit;
    }
  }
}

TEST(DefinerFilter, KeepsADumpOfOneDatabaseWhereItIsLoaded) {
  DefinerFilter filter([](const std::string& name) { return name; });
  // These names have no backticks, so the statements stay: the search for a name meets the ";"
  // first, and USE counts only with a backtick right behind it.
  const std::string by_hand = "CREATE DATABASE old;\nUSE old;\nCREATE TABLE `t` (n INT);\n";
  // The ";" in `o;ld` shows that a quoted name is read as a whole. The USE inside the INSERT is
  // data, and `other` is a second database, so both stay.
  const std::string text =
      by_hand +
      "/*!40000 DROP DATABASE IF EXISTS `o;ld`*/;\n"
      "CREATE DATABASE /*!32312 IF NOT EXISTS*/ `o;ld` /*!40100 DEFAULT CHARACTER SET latin1 */;\n"
      "USE `o;ld`;\nINSERT INTO t VALUES ('USE `o;ld`;');\nUSE `other`;";
  std::string out;
  filter.Pass(text, text.size(), out);
  EXPECT_EQ(out, by_hand + "/*!40000 DO 0*/;\nDO 0;\nDO 0;\nINSERT INTO t VALUES ('USE `o;ld`;');\nUSE `other`;");
}

// The text holds 65536 times the same words, with neither a backtick nor a ";". A search from each
// of them to the end would take some 34 billion steps; Lookahead keeps each one short.
TEST(DefinerFilter, SoonPassesStatementsWithoutAnEnd) {
  DefinerFilter filter([](const std::string& name) { return name; });
  std::string text, out;
  while (text.size() < 1 << 20) text += "CREATE DATABASE ";
  const auto begin = std::chrono::steady_clock::now();
  filter.Pass(text, text.size(), out);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(10));
  EXPECT_EQ(out, text);
}

TEST(NearestCollation, IsOneThatTheServerHas) {
  const StringSet known = {"utf8mb4_general_ci", "utf8mb4_swedish_ci", "utf8mb4_bin", "utf8mb3_unicode_ci",
                           "utf8mb4_uca1400_nopad_ai_ci"};
  const StringMap usual = {{"utf8mb4", "utf8mb4_general_ci"}, {"utf8mb3", "utf8mb3_general_ci"}};
  // Among these, utf8mb4_0900_as_cs finds no uca1400 or nopad collation of its kind and gets
  // utf8mb4_bin, which still tells A from a. The names with utf8 are found through utf8mb3, and
  // klingon_ci has no character set here, so it comes back unchanged.
  const std::pair<std::string, std::string> cases[] = {{"utf8mb4_0900_ai_ci", "utf8mb4_uca1400_nopad_ai_ci"},
                                                       {"utf8mb4_sv_0900_ai_ci", "utf8mb4_swedish_ci"},
                                                       {"utf8mb4_0900_as_cs", "utf8mb4_bin"},
                                                       {"utf8mb4_bin", "utf8mb4_bin"},
                                                       {"utf8_unicode_ci", "utf8_unicode_ci"},
                                                       {"utf8_uca1400_ai_ci", "utf8mb3_general_ci"},
                                                       {"klingon_ci", "klingon_ci"}};
  for (const auto& [name, nearest] : cases) EXPECT_EQ(NearestCollation(name, known, usual), nearest) << name;
}

TEST(MoveView, TellsTheDatabaseFromATableOfItsName) {
  // In the select list `a`.`a` is column a of table a, for it has only two names and no word like
  // "from" before it. The "(" behind `f` marks a function, so there `a` is the database.
  EXPECT_EQ(MoveView(" VIEW `v` AS select `a`.`a`,`a`.`f`() from `a`", "a", "b", {"a", "f", "v"}),
            " VIEW `v` AS select `a`.`a`,`b`.`f`() from `a`");
  EXPECT_EQ(MoveView(" VIEW `a`.`v` AS select `a`.`a`.`a`,'`a`.`a`' from `a`.`a` join `c`.`t`", "a", "b", {"a", "v"}),
            " VIEW `b`.`v` AS select `b`.`a`.`a`,'`a`.`a`' from `b`.`a` join `c`.`t`");
  // MariaDB leaves it out in front of the view's own name.
  EXPECT_EQ(MoveView(" VIEW `v` AS select `a`.`t`,`c`.`t`.`x` from (`a`.`a` join `c`.`t`)", "a", "b", {"a", "t", "v"}),
            " VIEW `v` AS select `a`.`t`,`c`.`t`.`x` from (`b`.`a` join `c`.`t`)");
}
