#include <gtest/gtest.h>
#include <unistd.h>
#include <web/php/ini.h>
#include <web/php/report.h>

namespace {

TEST(ServerIni, TakesTheValuesOfAUser) {
  const php::ServerIni server("[PHP]\n; a = 0\n a = 1 ; why\nab = 2\nextension=gd.so\n[Other]\na=3");
  EXPECT_EQ(server.MergeDotConf("a = 9\nnew = \"x;y\"\nextension = own.so\nextension = own.so\nextension = gd.so\n"
                                "[Ignored]\nab = 7\n"),
            "extension = own.so\n[PHP]\n; a = 0\n a = 9\nab = 2\nextension=gd.so\n[Other]\na = 9\n"
            "[PanVera]\nnew = \"x;y\"\n");
}

TEST(ServerIni, LeavesAllElseOfAUsersFileAsItIs) {
  const auto goes = [](const std::string& name, const std::string& value) { return name == "a" && value != "2"; };
  EXPECT_EQ(php::ServerIni::Without("; a = 1\na=1\n\n a = 1 ; why\na = 2 ; why\nab=1\n[x]\na=1", goes),
            "; a = 1\n\n a = 2 ; why\nab=1\n[x]\na=1");
}

// A library of the user's can print anything.
TEST(Report, WithMegabytesOfTagsIsReadAtOnce) {
  std::string cell = "1";
  while (cell.size() < 4'000'000) cell += "<>";
  php::Params params;
  alarm(60);
  php::ParseReport(
      "<h1>Configuration</h1>\n<h2>x</h2>\n<tr><th>Directive</th></tr>\n<tr><td class=\"e\">a</td><td class=\"v\">" +
          cell + "&gt;2</td></tr>\n",
      params);
  alarm(0);
  EXPECT_EQ(params["a"].values["cgi"].value, "1>2");
}

}  // namespace
