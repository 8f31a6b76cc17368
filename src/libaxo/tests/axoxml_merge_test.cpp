/*
 * Checks how XML documents are merged under a schema that says, element by element, what counts as
 * the same element and how two such elements combine. Merge folds one document into another;
 * CheckAndMove then drops elements that a callback turns down and puts the rest in the order their
 * attributes ask for. Results are compared as text. Most tests use a small schema written to disk,
 * the last one the schema files of the source tree.
 */
#include <kit/testkit.h>
#include <libaxo/axoxml_merge.h>

using axo_xml::XmlString;

namespace {

// Items are the same if both name and group agree, and through the include they may nest to any
// depth. A title is replaced, a note gets the later content appended, and log and row are never
// matched, so repeats pile up. The rule inside note has no effect, as its content is handled as
// text. The item under unknown has a different rule, so a lookup by name alone could pick the
// wrong one.
const char Schema[] = R"(<schema xmlns:tvo="http://panvera/tvo">
  <menu merge="xml">
    <item merge="xml" key="name group" share="item" root="yes">
      <tvo:include name="item"/>
      <title merge="replace"/>
      <note merge="text"><ignored merge="xml"/></note>
      <log merge="ignore"/>
      <row merge="no"><cell merge="xml" key="name"/></row>
    </item>
    <unknown><item merge="no"/></unknown>
  </menu>
</schema>)";

// Cuts off the XML declaration with its line end and the last character of the output, the final
// line end, so that only the elements are compared.
std::string Body(const axo_xml::Xml& xml) {
  const auto text = xml.Str();
  const auto begin = text.find("?>\n") + 3;
  return text.substr(begin, text.size() - begin - 1);
}

}  // namespace

TEST(XmlMerge, FoldsDocumentsByTheirSchema) {
  testkit::WriteFile("schema/a.xml", Schema);
  // Given a directory, XmlMerge is to read only the files ending in .xml. This file and the
  // directory named c.xml would spoil the schema if their content were parsed.
  testkit::WriteFile("schema/b.txt", "no XML");
  testkit::WriteFile("schema/c.xml/x.xml", "no XML");
  const axo_xml::XmlMerge merge("schema");

  // In the first case both items have the key "a", so img='2' overrides img='1' and the nested
  // item is added. In the second, group='g' makes a different key, hence two items, while the one
  // without keys leaves nothing behind. In the last, x has no rule: its first occurrence is
  // replaced and the second stays.
  const struct {
    const char *what, *first, *second, *both;
  } cases[] = {
      {"the same element is extended, others are added", "<menu><item name='a' img='1'/></menu>",
       "<menu id='x'> <item name='a' img='2'><item name='in'/></item><item name='b'/> </menu>",
       "<menu id=\"x\"><item name=\"a\" img=\"2\"><item name=\"in\"/></item><item name=\"b\"/></menu>"},
      {"all keys count", "<menu><item name='a'/></menu>", "<menu><item name='a' group='g'/><item/></menu>",
       "<menu><item name=\"a\"/><item name=\"a\" group=\"g\"/></menu>"},
      {"rules hold at any depth", "<item name='a'><item name='b'><item name='c'><title>1</title></item></item></item>",
       "<item name='a'><item name='b'><item name='c'><title x='y'>2</title></item></item></item>",
       "<item name=\"a\"><item name=\"b\"><item name=\"c\"><title x=\"y\">2</title></item></item></item>"},
      {"text is added behind", "<item><note>Hello</note></item>", "<item><note> <b>World</b></note></item>",
       "<item><note>Hello <b>World</b></note></item>"},
      {"some are never the same", "<item><log>1</log><row><cell name='1'/></row></item>",
       "<item><log> 2</log><row id='2'> <cell name='1'/></row></item>",
       "<item><log>1</log><row><cell name=\"1\"/></row><log> 2</log><row id=\"2\"><cell name=\"1\"/></row></item>"},
      {"without a rule the later one counts", "<doc><x>1</x><x>2</x></doc>", "<doc><x><y/></x><z/></doc>",
       "<doc><x><y/></x><x>2</x><z/></doc>"},
  };
  for (const auto& c : cases) {
    const XmlString to(c.first), from(c.second);
    // The source comes first and the target second; the target is changed in place, and its values
    // give way to those of the source.
    merge.Merge(from.GetRoot(), to.GetRoot());
    EXPECT_EQ(Body(to), c.both) << c.what;
  }
}

TEST(XmlMerge, PlacesAndPrunesElements) {
  testkit::WriteFile("schema.xml", Schema);
  const axo_xml::XmlMerge merge("schema.xml");
  // A wish is carried out after that of the element it refers to: c waits for b and b for a, which
  // gives a, b, c. A wish that names the element itself or nothing that exists is ignored. Where c
  // and d each want to follow the other, c moves behind d and d stays. The placing attributes are
  // gone from the result, except inside note, where neither moving nor dropping takes place.
  const struct {
    const char *what, *document, *result;
  } cases[] = {
      {"a base takes its own place first",
       "<menu><item name='c' after='b'/><item name='b' after='a'/><item name='a'/></menu>",
       "<menu><item name=\"a\"/><item name=\"b\"/><item name=\"c\"/></menu>"},
      {"ends", "<menu><item name='z' last='yes'/><item name='b'/><item name='a' first='yes'/></menu>",
       "<menu><item name=\"a\"/><item name=\"b\"/><item name=\"z\"/></menu>"},
      {"impossible wishes",
       "<menu><item name='a' before='a'/><item name='b' after='none'/><item name='c' after='d'/><item name='d' "
       "after='c'/></menu>",
       "<menu><item name=\"a\"/><item name=\"b\"/><item name=\"d\"/><item name=\"c\"/></menu>"},
      {"turned down at any depth",
       "<menu><item name='a'><item name='b' if='no'/><title if='no'/></item><item name='c' if='no'/></menu>",
       "<menu><item name=\"a\"/></menu>"},
      {"only under rules that look inside", "<item><note><item name='b' after='a' if='no'/></note></item>",
       "<item><note><item name=\"b\" after=\"a\" if=\"no\"/></note></item>"},
  };
  for (const auto& c : cases) {
    const XmlString xml(c.document);
    // True keeps the node, so each element with a non-empty "if" goes, together with its content.
    merge.CheckAndMove(xml.GetRoot(), [](axo_xml::XmlNode& node) { return node.GetProp("if").empty(); });
    EXPECT_EQ(Body(xml), c.result) << c.what;
  }
}

TEST(XmlMerge, ShowsItsRules) {
  testkit::WriteFile("schema.xml", Schema);
  const axo_xml::XmlMerge merge("schema.xml");
  const axo_xml::XmlMerge::SchemaNode item(merge.Schema(XmlString("<item/>").GetRoot()));
  // The nested item is found through the include, and its rows, which are never matched, count as
  // an array even with true. The keyed item does so only with false.
  EXPECT_TRUE(item.IsArray(false) && !item.IsArray(true) && item.FindNode("item").FindNode("row").IsArray(true));
  // Looking for an unknown name gives a node that can be searched further and is no array, so
  // chained lookups need no check in between.
  EXPECT_FALSE(item.FindNode("title").IsArray(true) || item.FindNode("none").FindNode("x").IsArray(false));
  // A schema file that does not exist leaves the merge without rules, and the lookup then ends at
  // the root.
  EXPECT_TRUE(axo_xml::XmlMerge("none.xml").Schema(XmlString("<item/>").GetRoot())->IsRoot());
}

TEST(XmlMerge, KeepsWholePages) {
  const axo_xml::XmlMerge merge(testkit::SourceDir() + "/src/libaxo/files/xmlschema");
  // The pages repeat elements on purpose, such as toolsep, or hide with the same name. A schema
  // that took two of them for the same would fold them into one.
  const std::string pages[] = {
      "<metadata name=\"user\" type=\"list\"><toolbar><toolgrp name=\"g\"><toolbtn name=\"new\"/><toolsep/>"
      "<toolbtn name=\"edit\"><hide name=\"a\" value=\"1\"/><hide name=\"a\" "
      "value=\"2\"/></toolbtn><toolsep/></toolgrp>"
      "<toolsep/><toolbtn name=\"back\"/></toolbar><coldata><col name=\"a\"><prop name=\"p\"/><prop name=\"q\"/>"
      "<xprop name=\"p\" value=\"on\"/><xprop name=\"p\" value=\"off\"/></col><col name=\"b\"/></coldata></metadata>",
      "<metadata name=\"user.edit\" type=\"form\"><form><field name=\"a\"><select name=\"a\"><if value=\"1\" "
      "hide=\"b\"/>"
      "<if value=\"2\" hide=\"b\"/><msg>x</msg><msg>y</msg></select><desc name=\"a1\"/><desc name=\"a2\"/></field>"
      "<page name=\"p\"><field name=\"b\"><input name=\"b\"/><input name=\"c\"/></field><field name=\"d\"/></page>"
      "<buttons><button name=\"ok\" type=\"ok\"/><button name=\"cancel\"/></buttons></form></metadata>",
      "<metadata type=\"report\"><rowdata><rowgroup name=\"g\"><row name=\"a\"/><row "
      "name=\"b\"/></rowgroup></rowdata></metadata>",
      "<messages name=\"user\"><msg name=\"title\">Users</msg><msg name=\"hint\">All <b>users</b></msg></messages>",
      "<mainmenu><node name=\"a\"><node name=\"b\"/><node name=\"c\"/></node><node name=\"d\"/></mainmenu>",
  };
  for (const auto& page : pages) {
    const XmlString from(page);
    const axo_xml::Xml to;
    // The target starts as a bare root of the same name, so attributes and content must all come
    // from the merge, and the result has to equal the page exactly.
    to.SetRoot(from.GetRoot().Name());
    merge.Merge(from.GetRoot(), to.GetRoot());
    EXPECT_EQ(Body(to), page);
  }

  // Field b is dropped as a whole, but a loses only its input. Field a already stands before c, so
  // its wish changes nothing and the attribute disappears.
  const XmlString form(
      "<metadata><form><page name='p'><field name='b' if='x'/><field name='a' before='c'><input name='a' "
      "if='x'/></field>"
      "<field name='c'/></page></form></metadata>");
  merge.CheckAndMove(form.GetRoot(), [](axo_xml::XmlNode& node) { return node.GetProp("if").empty(); });
  EXPECT_EQ(Body(form),
            "<metadata><form><page name=\"p\"><field name=\"a\"/><field name=\"c\"/></page></form></metadata>");
}
