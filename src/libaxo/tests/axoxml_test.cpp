/*
 * Exercises the XML wrapper on whole documents: reading, writing, editing through node handles,
 * XPath queries and the cleaning of bytes that XML cannot hold. Most cases change a small tree and
 * compare Body, the written text without its declaration, so one string shows structure and
 * escaping at once. Failures are compared as the short text that Caught gives for an exception,
 * such as "xml parse", so those words are part of what callers may rely on. Some cases first write
 * small files and then load them by relative name.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axoerr.h>
#include <libaxo/axoxml.h>

#include <sstream>

namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;
using axo_xml::XmlString;
using testing::ElementsAre;
using testkit::Caught;

// The document without its declaration.
std::string Body(const Xml& xml, bool formatted = false) {
  // The first newline ends the declaration and the last one ends the text. For "<doc/>" the text
  // has 46 characters with the first newline at 38, so 46 - 38 - 2 = 6 are kept.
  const std::string text = xml.Str(formatted);
  return text.substr(text.find('\n') + 1, text.size() - text.find('\n') - 2);
}

TEST(Xml, GetsADefaultDocument) {
  const Xml xml;
  EXPECT_TRUE(xml.GetNode("/doc"));  // of a document that only the query had
  EXPECT_EQ(xml.Str(), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<doc/>\n");
  // Const covers the Xml object, not its tree: nodes taken from it can still be edited.
  xml.GetRoot().AppendChild("a", "1<2");
  EXPECT_EQ(Body(xml), "<doc><a>1&lt;2</a></doc>");
}

TEST(Xml, ReadsWhatItWrote) {
  Xml xml;
  const XmlNode root = xml.GetRoot();
  // Empty, blank, markup, the end mark of CDATA and a two-byte character: the values that escaping
  // or trimming of blanks would change first.
  const std::string texts[] = {"", " ", " \n ", "a<b>&\"'", "x]]>y", "\xD0\xB0"};
  for (const auto& text : texts) {
    root.AppendChild("t", text).SetProp("p", text);
    root.AppendChild("s").SetContent(text);
  }
  // Written as one section, the text would end at its own "]]>", so it has to be split and must
  // still read back whole.
  root.AppendChild("c").AppendCData("x]]>y");
  const XmlString copy(xml.Str());
  const auto read = copy.GetNodes("/doc/t"), set = copy.GetNodes("/doc/s");
  // Index i fits all three lists because matches come in document order.
  for (std::size_t i = 0; i < std::size(texts); ++i) {
    EXPECT_EQ(read[i].Str(), texts[i]);
    EXPECT_EQ(set[i].Str(), texts[i]);
    EXPECT_EQ(read[i].GetProp("p"), texts[i]);
  }
  EXPECT_EQ(copy.GetNode("/doc/c").Str(), "x]]>y");
}

TEST(Xml, IndentsACopy) {
  const XmlString xml("<doc>\n\n<a> </a><b>x <i>y</i></b>  </doc>");
  // Only the blanks between the children of doc are layout and get replaced. The single blank in
  // a, and b with its mix of text and elements, must stay as they are.
  EXPECT_EQ(Body(xml, true), "<doc>\n  <a> </a>\n  <b>x <i>y</i></b>\n</doc>");
  // Indenting may not touch the stored tree, so the plain output afterwards still equals the
  // input.
  EXPECT_EQ(Body(xml), "<doc>\n\n<a> </a><b>x <i>y</i></b>  </doc>");
}

TEST(Xml, DropsBytesThatXmlCannotHold) {
  // F8 announces five bytes in the old UTF-8 scheme, so the four z go with it, and the control
  // byte 01 goes alone.
  EXPECT_EQ(XmlString("<a>x\x01y\xF8zzzz!</a>").GetRoot().Str(), "xy!");

  // A stream comes in pieces of 1024 bytes; characters of every length must survive each cut.
  const std::string wide = "\xD0\xB0\xE2\x82\xAC\xF0\x9F\x98\x80";
  // One unit of wide has 2 + 3 + 4 = 9 bytes, so shifts 0 to 8 bring each of its byte positions to
  // each cut.
  for (int shift = 0; shift < 9; ++shift) {
    std::string text(shift, 'x');
    for (int i = 0; i < 500; ++i) text += wide;
    // A control byte, a lead byte without its second half and a stray continuation byte have to
    // go, but the z between them stays.
    std::istringstream stream("<a>" + text + "\x02\xD0z\x80</a>");
    EXPECT_EQ(Xml(stream).GetRoot().Str(), text + "z");
  }
}

TEST(Xml, RefusesDamagedDocuments) {
  testkit::WriteFile("bad.xml", "<a>");
  testkit::WriteFile("empty.xml", "");
  Xml xml;
  xml.GetRoot().AppendChild("kept");
  std::istringstream empty, bad("<a><b></a>");
  // An empty stream is an error, while the empty file further down is not.
  EXPECT_EQ(Caught([&] { xml.Load(empty); }), "xml read");
  EXPECT_EQ(Caught([&] { xml.Load(bad); }), "xml parse");
  // A failed Load from a stream leaves the old tree in place. A failed LoadFromString does not:
  // the default document is there afterwards.
  EXPECT_TRUE(xml.GetNode("/doc/kept"));
  EXPECT_EQ(Caught([&] { xml.LoadFromString("<a"); }), "xml parse");
  EXPECT_EQ(Body(xml), "<doc/>");
  EXPECT_EQ(Caught([&] { xml.LoadFromFile("bad.xml"); }), "xml parse_file");
  EXPECT_EQ(Caught([&] { xml.LoadFromFile("none.xml"); }), "file stat");
  xml.LoadFromFile("empty.xml");
  EXPECT_EQ(Body(xml), "<doc/>");
  // Opening /dev/full works and writing to it fails for lack of space, so Save has to check the
  // writing too.
  EXPECT_EQ(Caught([&] { xml.Save("/dev/full"); }), "xml write");
}

// A few hundred bytes must not grow to gigabytes, take minutes or fetch another file.
TEST(Xml, RefusesBombs) {
  std::string attributes, quotes, deep, ends;
  for (int i = 0; i < 20'000; ++i) {
    // The value is a lone ">", so a search for the end of the tag that ignores quotes would stop
    // at the first attribute.
    attributes += " b" + std::to_string(i) + "='>'";
    quotes += "b='' ";
    deep += "<b>";
    ends += "</b>";
  }
  // In order: a declared entity, 20,000 attributes in one tag behind a comment with an unclosed
  // quote, an encoding of UTF-7, and 20,000 nested elements.
  const std::string bombs[] = {
      "<!DOCTYPE a [<!ENTITY x 'x'>]><a>&x;</a>",
      "<a><!-- <b c=' --><b" + attributes + "/></a>",
      "<?xml version='1.0' encoding='UTF-7'?><a/>",
      deep + ends,
  };
  for (const auto& bomb : bombs) {
    EXPECT_EQ(Caught([&] { XmlString xml(bomb); }), "xml parse") << bomb.substr(0, 80);
    std::istringstream stream(bomb);
    EXPECT_EQ(Caught([&] { Xml xml(stream); }), "xml parse") << bomb.substr(0, 80);
  }
  // Text and CDATA that merely look like 20,000 attributes must pass, and so must a DOCTYPE that
  // only names a DTD.
  const std::string harmless = "<!DOCTYPE a SYSTEM 'none.dtd'><a><b>" + quotes + "</b><![CDATA[" + quotes + "]]></a>";
  // Caught answers "nothing" if the call does not throw.
  EXPECT_EQ(Caught([&] { XmlString xml(harmless); }), "nothing");
  std::istringstream stream(harmless);
  EXPECT_EQ(Caught([&] { Xml xml(stream); }), "nothing");
}

TEST(XmlNode, WalksTheTree) {
  const XmlString xml("<doc xmlns:p='urn:p'>text<p:a/><b x='1' p:y='2'/></doc>");
  const XmlNode root = xml.GetRoot();
  EXPECT_TRUE(root.FirstChild().IsText());
  EXPECT_EQ(root.FirstChild().Next().Name(), "p:a");
  EXPECT_EQ(root.FindNode("p:a"), root.LastChild().Prev());
  // Names are compared with their prefix, as written in the document.
  EXPECT_FALSE(root.FindNode("a"));
  EXPECT_FALSE(root.LastChild().Next());
  // Parent counts levels: 0 is the node itself, one step from the root reaches the document, and
  // two steps lead out of the tree.
  EXPECT_EQ(root.Parent(0), root);
  EXPECT_TRUE(root.Parent());
  EXPECT_FALSE(root.Parent(2));
  const XmlNode attribute = xml.GetNode("//@x");
  EXPECT_EQ(attribute.Str(), "1");
  // An attribute's handle gives a value but does not walk: Next is empty although p:y follows, and
  // Parent although b owns it.
  EXPECT_FALSE(attribute.Next());
  EXPECT_FALSE(attribute.Parent());
}

TEST(XmlNode, KeepsAttributesOfNameSpacesApart) {
  const XmlString xml("<doc xmlns:p='urn:p' a='1' p:a='2'/>");
  const XmlNode root = xml.GetRoot();
  // The prefix q is not declared, which reads as an empty value, so the sum is "1" + "2" + "".
  EXPECT_EQ(root.GetProp("a") + root.GetProp("p:a") + root.GetProp("q:a"), "12");
  // An empty value makes SetNotEmptyProp remove the attribute a that was there, as the names below
  // show.
  root.SetProp("p:b", "3").SetNotEmptyProp("a", "");
  StringList names{"first"};
  root.AllProps(names);
  EXPECT_THAT(names, ElementsAre("first", "p:a", "p:b"));
  // Reading forgives an unknown prefix, writing throws.
  EXPECT_EQ(Caught([&] { root.SetProp("q:a", "x"); }), "xml node_property");
  EXPECT_EQ(Caught([&] { root.RegisterNamespace("p", "urn:q"); }), "xml create_ns");
  root.RegisterNamespace("", "urn:default");
  StringMap spaces;
  // The second argument is the key under which the default namespace, having no prefix, is listed.
  root.GetXmlNsDefinitions(spaces, "-");
  EXPECT_EQ(spaces, (StringMap{{"p", "urn:p"}, {"-", "urn:default"}}));
}

TEST(XmlNode, MovesWhatIsFreeAndCopiesTheRest) {
  const XmlString xml("<doc><a/><b><c/></b></doc>"), other("<x>1</x>");
  const XmlNode root = xml.GetRoot(), b = root.FindNode("b");
  // c still hangs in b, so a copy is inserted and b keeps its own.
  root.AppendChild(b.FirstChild());
  EXPECT_EQ(Body(xml), "<doc><a/><b><c/></b><c/></doc>");
  // Unlink makes b free, so the node itself moves and the handle b goes on pointing into the tree.
  root.FindNode("a").AddPrevSibling(b.Unlink());
  EXPECT_EQ(Body(xml), "<doc><b><c/></b><a/><c/></doc>");
  b.AddNextSibling(other.GetRoot());
  EXPECT_EQ(Body(xml), "<doc><b><c/></b><x>1</x><a/><c/></doc>");
  EXPECT_EQ(Body(other), "<x>1</x>");
  b.Unlink();
  b.FirstChild().AppendChild(b);  // into itself: a copy
  // The copy was taken before it was inserted, so the nesting ends after b, c, b, c.
  root.AppendChild(b);
  EXPECT_EQ(Body(xml), "<doc><x>1</x><a/><c/><b><c><b><c/></b></c></b></doc>");

  // The former root comes back as a free tree that can still be searched and taken apart.
  const XmlNode old = xml.SetRoot("new", true);
  xml.GetRoot().AppendChild(old.FindNode("x").Unlink());
  EXPECT_EQ(Body(xml), "<new><x>1</x></new>");
  EXPECT_EQ(old.Name(), "doc");
  xml.SetRoot(old);
  EXPECT_EQ(xml.GetRoot(), old);
}

TEST(XmlNode, MergesTexts) {
  const XmlString xml("<doc>one</doc>"), other("<x> two</x>");
  const XmlNode text = xml.GetRoot().FirstChild(), free = other.GetRoot().FirstChild().Clone();
  // Text beside text is merged, and the surviving node is returned: go on with that one, not with
  // the one passed in.
  EXPECT_EQ(xml.GetRoot().AppendChild(free), text);
  EXPECT_EQ(text.Str(), "one two");
  EXPECT_EQ(free.Str(), " two");
}

// Handles that reached a removed node on other ways stay usable, whatever went first.
TEST(XmlNode, StaysAliveWhileSomebodyHoldsIt) {
  XmlNode inner, attribute;
  {
    const XmlString xml("<doc xmlns:p='urn:p'><a xmlns:q='urn:q' x='1'><q:b>text</q:b></a><a>2</a></doc>");
    inner = xml.GetNode("//a/*");
    attribute = xml.GetNode("//@x");
    xml.RemoveProps("//a", "x");
    const XmlNode again = xml.GetNode("//a");
    // Two a and the q:b inside the first make 3. That a comes before its child, so removal meets a
    // child whose parent has left the tree already.
    EXPECT_EQ(xml.RemoveNodes("//a | //a/*"), 3u);
    again.Unlink();
    xml.GetRoot().AppendChild(inner.Clone());
    xml.GetRoot().SetContent("new");
    xml.SetRoot("other");
  }
  // The parts are the name "q:b", its text "text" and the attribute's "1". The prefix has to last
  // although the a that declared it is gone.
  EXPECT_EQ(inner.Name() + inner + attribute, "q:btext1");
}

TEST(XmlNode, ANameBringsNoOtherElements) {
  const Xml xml;
  for (const char* name : {"a><script", "a on=''"})
    EXPECT_EQ(Caught([&] { xml.GetRoot().AppendChild(name, "text"); }), "xml new_node") << name;
}

TEST(XPath, ListsMatches) {
  const XmlString xml("<doc><a>1</a><a>2</a><a>3</a></doc>");
  const auto nodes = xml.GetNodes("/doc/a");
  std::string forth, back;
  for (const auto& node : nodes) forth += node;
  for (auto it = nodes.rbegin(); it != nodes.rend(); ++it) back += it->Str();
  EXPECT_EQ(forth + back, "123321");
  EXPECT_EQ(xml.GetLastNode("/doc/a").Str(), "3");
  EXPECT_THROW(nodes[3], std::out_of_range);
  // count() yields a number instead of nodes, which has to look like an empty list.
  const auto number = xml.GetNodes("count(/doc/a)");
  EXPECT_TRUE(number.empty() && number.begin() == number.end() && number.rbegin() == number.rend());
  EXPECT_EQ(Caught([&] { xml.GetNode("/doc["); }), "xml xpath");
  // In XPath a name without prefix means no namespace, so the default namespace of the document
  // has to be bound to a prefix for the query.
  EXPECT_TRUE(XmlString("<a xmlns='urn:a'/>").GetNode("/x:a", "x", "urn:a"));
}

TEST(XPath, QuotesOutsideValues) {
  EXPECT_EQ(axo_xml::EscapePropValue(""), "''");
  // XPath 1.0 has no escapes within literals, so a value with both kinds of quotes is put together
  // from pieces, each in the quotes it does not contain.
  EXPECT_EQ(axo_xml::EscapePropValue("a'b\"c"), "concat(\"a'b\",'\"c')");
  for (const std::string value : {"x", "it's", "\"", "a'b\"c", "\"'\"'", "''\"\"x'", "'] | //*['"}) {
    Xml xml;
    xml.GetRoot().AppendChild("u").SetProp("name", value);
    xml.GetRoot().AppendChild("u").SetProp("name", "other");
    // Zero matches would mean a wrongly quoted value, two a condition that also lets "other"
    // through.
    EXPECT_EQ(xml.GetNodes("//u[@name=" + axo_xml::EscapePropValue(value) + "]").size(), 1u) << value;
  }
}

TEST(Text, ADocumentIsReadableWhateverNamesItHolds) {
  Xml xml;
  xml.GetRoot()
      .SetProp("func",
               "no\x1f"
               "func")
      .AppendChild("name",
                   "a\x01"
                   "b.txt");
  // The tree keeps the control byte; only writing replaces it. The literals are split because b
  // and f are hex digits and would be read as part of the escape before them.
  EXPECT_EQ(xml.GetRoot().Text("name"),
            "a\x01"
            "b.txt");
  for (const bool formatted : {false, true}) {
    const std::string text = xml.Str(formatted);
    EXPECT_EQ(text.find_first_of("\x01\x1f"), std::string::npos);
    // A character reference would not help, since XML 1.0 forbids these characters in that form as
    // well.
    EXPECT_EQ(text.find("&#"), std::string::npos);
    EXPECT_EQ(XmlString(text).GetRoot().Text("name"),
              "a\uFFFD"
              "b.txt");
  }
}

TEST(Text, ADocumentIsReadableWhateverEncodingANameHas) {
  // A broken sequence gives one U+FFFD, however many of its bytes were there: F0 9F 98 becomes
  // one, and the E4 after it another.
  const struct {
    std::string text, read;
  } cases[] = {{"T\xfcr", "T\uFFFDr"},
               {"\xc3|\xe2\x82|\xf0\x9f\x98\xe4", "\uFFFD|\uFFFD|\uFFFD\uFFFD"},
               {"\xe2\x82\xac\xf0\x9f\x98\x80", "\xe2\x82\xac\xf0\x9f\x98\x80"}};
  for (const auto& c : cases) {
    Xml xml;
    // A long one goes out in pieces that end within characters.
    std::string many = "x";
    for (int i = 0; i < 20000; ++i) many += "\xe2\x82\xac";
    xml.GetRoot().AppendChild("name", c.text);
    xml.GetRoot().AppendChild("long", many + c.text);
    const XmlString again(xml.Str());
    EXPECT_EQ(again.GetRoot().Text("name"), c.read);
    EXPECT_EQ(again.GetRoot().Text("long"), many + c.read);
  }
}

// Names of customers' files get into documents: what is left must be readable again.
TEST(Text, KeepsWhatXmlCanHold) {
  // The second row holds a lone lead byte, a surrogate, an overlong slash, U+FFFF, a longer
  // overlong slash, a value above U+10FFFF and F8. The third holds U+FFFD and U+D7FF, which lie
  // just inside the limits.
  const struct {
    std::string text, kept;
  } cases[] = {{"a\x01\t\xc3\xa4\xe2\x82\xac\xf0\x9f\x98\x80", "a\t\xc3\xa4\xe2\x82\xac\xf0\x9f\x98\x80"},
               {"\xe4|\xed\xa0\x80|\xc0\xaf|\xef\xbf\xbf|\xe0\x80\xaf|\xf4\x90\x80\x80|\xf8", "||||||"},
               {"\xef\xbf\xbd\xed\x9f\xbf", "\xef\xbf\xbd\xed\x9f\xbf"}};
  for (const auto& c : cases) {
    std::string text = c.text;
    std::size_t length = 0;
    int sequence = 0, expected = 0;
    // Works in place: the kept bytes move to the front and length tells how many of them count.
    axo_xml::RemoveBadChars(text.data(), text.size(), length, sequence, expected);
    EXPECT_EQ(text.substr(0, length), c.kept);
    EXPECT_NO_THROW(XmlString("<a>" + text.substr(0, length) + "</a>"));
  }
}

}  // namespace
