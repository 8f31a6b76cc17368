/*
 * Feeds a hand-written list of backup entries and the rules of a plan to Select, and compares what
 * Show prints of the result with a string. The first test goes through sets of rules, the second
 * through entries and modules that don't fit together. Show separates the saved names by
 * semicolons, with + before a path that is taken and - before one that is left out.
 */
#include <backup/engine/host.h>
#include <backup/runner/tests/selection.h>
#include <cavortobackup/runner/selection.h>
#include <gmock/gmock.h>
#include <kit/caught.h>

namespace {

using testkit::Caught;

// Machine m comes in two parts and only its disk has a path, yet the results name it once. Its
// folder lies inside bob's, and no module declares the type hn.
constexpr char Offer[] = R"(<doc>
  <module name="user"><type name="user"/></module>
  <module name="vm" owner="user"><type name="vm"/><type name="vm.note"/></module>
  <module name="files"><type name="files"/></module>
  <elem><backup><type>user</type><name>bob</name><path>/h/bob</path></backup></elem>
  <elem><backup><type>vm</type><name>m</name><owner>bob</owner><partname>disk</partname><path>/h/bob/m</path>
    <depend type="user" name="bob"/></backup></elem>
  <elem><backup><type>vm</type><name>m</name><owner>bob</owner><partname>config</partname>
    <depend type="user" name="bob"/></backup></elem>
  <elem><backup><type>vm.note</type><name>n</name><owner>bob</owner><depend type="vm" name="m"/></backup></elem>
  <elem><backup><type>hn</type><name>host</name></backup></elem>
  <elem><backup><type>files</type><path>/</path></backup></elem>
</doc>)";

TEST(Selection, FollowsTheModulesUpFromAMachine) {
  backup_engine::Host host;
  host.name = "cavorto";
  backup_engine::SetHost(host);
  const std::string data = " filtertype=ft_data", bob = "bob +/h/bob -/h/bob/m", machine = "m +/h/bob/m";
  // The last rule that fits wins: -vm/bob/m behind +alltypes drops the machine and the note that
  // depends on it, while in front of it the rule changes nothing. Bob's entry leaves out /h/bob/m
  // even when the machine is dropped.
  const struct {
    std::string rules, saved;
  } cases[] = {
      {"", ""},
      {"+user/*/*" + data, bob + "; " + machine + "; n"},
      {"+alltypes/*/*" + data + "; -vm/bob/m" + data, bob},
      {"-vm/bob/m" + data + "; +alltypes/*/*" + data, bob + "; " + machine + "; n"},
      {"+vm/ann/*" + data, ""},
      {"+user/*/*" + data + "; -vm/bob/* filtertype=ft_files filename=*.iso", bob + "; m +/h/bob/m -*.iso; n"},
      {"+// filtertype=ft_files system=on filename=/etc", " +/etc"},
      {"+// filtertype=ft_files system=on filename=/etc; -alltypes/*/* filtertype=ft_files filename=/etc", " +/etc"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(selection::Show(cavorto_backup::Select(axo_xml::XmlString(Offer), selection::Plan(c.rules))), c.saved)
        << c.rules;
}

TEST(Selection, EndsWithWhatNoModuleKnows) {
  const auto select = [](const std::string& elem) {
    return Caught([&] {
      const std::string list =
          "<doc><module name='user'><type name='user'/></module><module name='vm' owner='user'>"
          "<type name='vm'/></module>" +
          elem + "</doc>";
      cavorto_backup::Select(axo_xml::XmlString(list), selection::Plan("+alltypes/*/* filtertype=ft_data"));
    });
  };
  EXPECT_EQ(select("<elem><backup><type>lost</type><name>x</name></backup></elem>"), "backup module_has_no_type");
  EXPECT_EQ(select("<elem><backup><type>vm</type><name>Bob's</name></backup></elem>"), "nothing");
  // The tree is built outside Caught, so it must accept an owner module that the list lacks;
  // BuildPath is what throws.
  const cavorto_backup::DataTree tree(axo_xml::XmlString("<doc><module name='vm' owner='user'/></doc>"));
  std::vector<cavorto_backup::Node> path;
  EXPECT_EQ(Caught([&] { tree.BuildPath({"vm", "", "x", "bob"}, path); }), "backup no_such_node");
}

}  // namespace
