/*
 * Checks the pages that show and change settings, both by their answers and by the exact text they
 * leave in the configuration file, and then the rules by which lists are sorted. The steps of the
 * first test build on each other: what one call saves, the next ones read, until the deletions
 * leave the file empty again.
 */
#include <kit/caught.h>
#include <tvoapi/sort.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tests/panelkit.h>

using testkit::ReadFile;

namespace {

// The rows of a list, or the value in a form.
std::string Ask(const std::string& func, const std::string& query = {}) {
  // A form answers with its bare value and a list with name=value pairs, so LongRequest gives 300
  // from the one and LongRequest=300; from the other.
  const auto reply = panelkit::Call(panelkit::User("root", 30), func, query);
  std::string answer = reply.GetNode("/doc/value").Str();
  for (const auto& row : reply.GetNodes("/doc/elem/*")) answer += row.Name() + "=" + row.Str() + ";";
  return answer;
}

TEST(SettingsPages, ShowAndChangeTheFile) {
  panelkit::StartFramework();
  EXPECT_EQ(Ask("paramlist", "elid=PWGenLen, unknown"), "PWGenLen=8;unknown=;");
  EXPECT_THAT(Ask("paramlist"), testing::HasSubstr("LongRequest=300;MaxMem=;"));
  EXPECT_EQ(Ask("paramlist.edit", "elid=LongRequest"), "300");
  Ask("paramlist.edit", "sok=ok&elid=LongRequest&value=900");
  EXPECT_EQ(Ask("paramlist", "elid=LongRequest"), "LongRequest=900;");
  EXPECT_EQ(testkit::Caught([] { Ask("paramlist.edit", "sok=ok&value=900"); }), "value elid");

  EXPECT_THAT(Ask("pathlist"), testing::HasSubstr("ifconfig=/sbin/ifconfig;"));
  Ask("pathlist.edit", "sok=ok&elid=x&value=/x");
  EXPECT_EQ(Ask("optionlist", "elid=Fast"), "Fast=off;");
  Ask("optionlist.edit", "sok=ok&elid=Fast&value=on");
  // Two answers in one string: on from the form, then Fast=on; from the list, which now names the
  // option without being asked for it.
  EXPECT_EQ(Ask("optionlist.edit", "elid=Fast") + Ask("optionlist"), "onFast=on;");
  EXPECT_EQ(ReadFile("etc/panvera.conf"), "LongRequest 900\npath x /x\nOption Fast\n");

  axo_cf::AddParam("Speed", "3");
  Ask("paramlist.edit", "sok=ok&elid=Speed&value=4");
  // Deleting takes away the line only. Speed falls back to its default of 3, which the last check
  // sees.
  Ask("paramlist.delete", "elid=Speed, LongRequest");
  Ask("pathlist.delete", "elid=x");
  Ask("optionlist.edit", "sok=ok&elid=Fast&value=off");
  EXPECT_EQ(ReadFile("etc/panvera.conf"), "");
  EXPECT_EQ(Ask("paramlist", "elid=Speed"), "Speed=3;");
}

TEST(SettingsPages, SendNoSecretsToABrowser) {
  panelkit::StartFramework();
  Ask("paramlist.edit", "sok=ok&elid=SMTPPass&value=word");
  EXPECT_EQ(Ask("paramlist", "elid=SMTPPass") + Ask("paramlist.edit", "elid=SMTPPass"), "SMTPPass=*;*");
  // The form shows a star in place of the password, so a form saved unchanged sends the star back.
  // It has to leave the stored word as it is.
  Ask("paramlist.edit", "sok=ok&elid=SMTPPass&value=*");
  EXPECT_EQ(axo_cf::GetParam("SMTPPass"), "word");
}

TEST(Sorting, FollowsTheClickedColumn) {
  panelkit::StartFramework();
  const struct {
    const char *query, *order;
  } cases[] = {{"", ""},
               {"p_sort=name&p_order=desc&p_col=x", "-name"},
               {"p_sort=name&p_order=x", "+name"},
               {"p_col=size", "+size"},
               {"p_col=-size", "+size"},
               {"p_col=%2Bsize", "-size"},
               {"p_col=size&p_current=%2Bname,%2Bsize", "+name,-size"},
               {"p_col=size&p_current=-size,%2Bname", "+name,+size"},
               {"p_col=%2Bsize&p_current=%2Bname", "+name,+size"}};
  // A click on a column that is already in the order turns its sign and keeps its place:
  // +name,+size becomes +name,-size. A new column is added at the end, ascending. %2B is a plus
  // sign in a query, where a bare one would mean a blank.
  for (const auto& [query, order] : cases) {
    EXPECT_EQ(sort::GetSessionOrder(panelkit::Request(query)), order) << query;
  }
}

TEST(ListOrder, IsThatOfPeople) {
  const char* const pairs[][2] = {
      {"2", "10"}, {"-3", "0.5"}, {"site 2", "site 10"}, {"2026-01-04", "2026-01-05"}, {"192.0.2.9", "192.0.2.10"}};
  // Numbers count by value, where plain text order would put site 10 before site 2. In the dates
  // the dash must not be taken for a minus, or 05 would come before 04.
  for (const auto& [first, second] : pairs)
    EXPECT_LT(sort::Compare(sort::Key(first), sort::Key(second)), 0) << first << " and " << second;
}

}  // namespace
