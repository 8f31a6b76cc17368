/*
 * Checks which items and paths Select picks from an XML offer by a plan's rules. Each rule text
 * becomes a plan through selection::Plan, and selection::Show turns the outcome into one line to
 * compare. The link test builds real folders, and the last one asks the items themselves instead
 * of their text.
 */
#include "selection.h"

#include <backup/engine/host.h>
#include <backup/runner/selection.h>
#include <gmock/gmock.h>
#include <kit/testkit.h>

#include <filesystem>

namespace {

// Bob with a site and a database, ann with nothing.
constexpr char Offer[] = R"(<doc>
  <module name="db"><type name="db"/><type name="db.users"/></module>
  <module name="user"><type name="user" use_in_destination="on"/></module>
  <module name="webdomain"><type name="webdomain"/></module>
  <module name="files"><type name="files"/></module>
  <elem><backup><type>db</type><subtype>mysql</subtype><name>shop</name><owner>bob</owner><prepfunc>db.dump</prepfunc>
    <depend type="user" name="bob"/></backup></elem>
  <elem><backup><type>db.users</type><name>u</name><owner>bob</owner><depend type="db.mysql" name="shop"/></backup></elem>
  <elem><backup><type>user</type><name>ann</name><partname>a</partname><path>/h/ann</path></backup></elem>
  <elem><backup><type>user</type><name>bob</name><partname>a</partname><path>/h/bob</path></backup></elem>
  <elem><backup><type>user</type><name>bob</name><partname>b</partname></backup></elem>
  <elem><backup><type>webdomain</type><name>x[1]</name><owner>bob</owner><path>/h/bob/www/x[1]</path>
    <depend type="user" name="bob"/></backup></elem>
  <elem><backup><type>lost</type><name>l</name></backup></elem>
  <elem><backup><type>files</type><path>/</path></backup></elem>
</doc>)";

TEST(Selection, TakesWhatTheRulesNameWithAllThatLiesInIt) {
  backup_engine::Host host;
  host.name = "panvera";
  backup_engine::SetHost(host);
  const std::string site = "x[1] +/h/bob/www/x\\[1]", home = "bob +/h/bob", ann = "ann +/h/ann";
  const struct {
    std::string rules, saved;
  } cases[] = {
      {"", ""},
      {"+user/*/*", "shop; u; " + ann + "; " + home + " -/h/bob/www/x\\[1]; " + site},
      {"+*/*/*; -webdomain/bob/*", "shop; u; " + ann + "; " + home},
      {"+user/*/b* pattern=on; -db/*/shop", home + " -/h/bob/www/x\\[1]; " + site},
      {"+db/ann/*", ""},
      {"+db/bob/*", "shop; u"},
      {"+user/*/ann; -user/*/ann filename=/tmp; -user/*/ann filename=*.log", ann + " -*.log -/h/ann/tmp"},
      {"+user/*/bob filename=/docs", "bob +/h/bob/docs"},
      {"+files// filename=/etc; -files// filename=/etc/x*", " +/etc -/etc/x*"},
      {"+user/*/ann; +user/*/bob filename=/docs; +files// filename=/",
       ann + "; " + home + " +/h/bob/docs;  +/ -/h/ann -/h/bob"},
      {"+files// filename=/h; -files// filename=/h/ann; -files// filename=/h/bob/tmp",
       home + " -/h/bob/tmp;  +/h -/h/ann -/h/bob -/h/bob/tmp"},
      {"+files// filename=/h/bob/docs", "bob +/h/bob/docs"},
      {"+files// filename=/h/*/docs; -files// filename=/h/*/docs/tmp",
       "ann +/h/ann/docs -/h/ann/docs/tmp; bob +/h/bob/docs -/h/bob/docs/tmp;  +/h/*/docs -/h/*/docs/tmp "
       "-/h/ann/docs -/h/bob/docs"},
  };
  // The whole text must match, so the order of items and of paths counts too.
  for (const auto& c : cases)
    EXPECT_EQ(selection::Show(backup_runner::Select(axo_xml::XmlString(Offer), selection::Plan(c.rules))), c.saved)
        << c.rules;
}

// The link "h" leads to "disk", so the rule for "/disk" reaches ann's home although the offer
// knows it as "/h/ann". It is saved as ann's and left out of the files item, both under the
// offer's path.
TEST(Selection, KnowsHomesThatWereMovedToAnotherDisk) {
  const std::string top = testkit::WorkDir(), home = top + "/h/ann";
  std::filesystem::create_directories(top + "/disk/ann");
  std::filesystem::create_directory_symlink("disk", top + "/h");
  const axo_xml::XmlString offer(str::Replace(Offer, "<path>/h", "<path>" + top + "/h"));
  EXPECT_EQ(selection::Show(backup_runner::Select(offer, selection::Plan("+files// filename=" + top + "/disk"))),
            "ann +" + home + ";  +" + top + "/disk -" + home);
}

// A user item has its own name as destination, the others their owner: "shop", "u" and the site
// all give "bob".
TEST(Selection, ShowsCustomersWhatIsTheirs) {
  const auto items = backup_runner::Select(axo_xml::XmlString(Offer), selection::Plan("+user/*/*"));
  for (const auto& item : items) {
    EXPECT_EQ(item.IsAvailable({"bob", 16}), item.name() != "ann") << item.name();
    EXPECT_TRUE(item.IsAvailable({"eve", 29}));
    EXPECT_EQ(item.get("destination"), item.name() == "ann" ? "ann" : "bob");
  }
}

}  // namespace
