/*
 * Builds replies through a session and compares the XML that comes out: lists, messages,
 * downloads, banners, folder trees and forms. The calls share a current node in the session, so
 * their order decides where an element lands. Body gives the whole reply as text, and Text only
 * the contents of the nodes that a query finds. Two derived sessions supply a record limit and the
 * skeleton of a form, and the last case walks a finished form to see which inputs its conditions
 * hide.
 */
#include <kit/testkit.h>
#include <libaxo/axoerr.h>
#include <libaxo/axosession.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

using axo_session::BaseSession;

namespace {

// Text of the reply's nodes, one after the other.
std::string Text(const BaseSession& ses, const std::string& xpath) {
  std::string result;
  for (const auto& node : ses.xml.GetNodes(xpath)) result += "[" + node.Str() + "]";
  return result;
}

// The reply without its XML declaration.
std::string Body(const BaseSession& ses) {
  const auto text = ses.xml.Str();
  const auto begin = text.find("<doc");
  return text.substr(begin, text.find_last_not_of('\n') + 1 - begin);
}

// A session with a fixed record limit that counts how often it is asked for it. It also answers
// one internal parameter itself, to show that lookups go through the overridden Param.
class Limited : public BaseSession {
 public:
  explicit Limited(uint32_t limit) : limit_(limit) {}
  std::string Param(const std::string& name) const override {
    return name == "internal_from" ? "request" : BaseSession::Param(name);
  }
  uint32_t GetRecordLimit() override {
    ++asked;
    return limit_;
  }
  int asked = 0;

 private:
  uint32_t limit_;
};

// Holds the form and the messages that NewPage and NewField write to. On a plain session both fail
// with an assertion.
class FormReply : public BaseSession {
 public:
  FormReply() {
    NewNode("metadata").SetProp("type", "form").AppendChild("form");
    NewNode("messages");
  }
};

}  // namespace

TEST(Session, KeepsInternalParametersApart) {
  Limited ses(1);
  ses.SetParam("b", "");
  ses.SetParam("a", "on");
  // Stored with "internal_" before its name, which is how Has finds it and why GetParams leaves it
  // out.
  ses.SetIParam("x", "1");
  StringVector names = {"old"};
  // Replaces what the list held, so "old" disappears.
  ses.GetParams(names);
  EXPECT_EQ(names, (StringVector{"a", "b"}));
  EXPECT_TRUE(ses.Has("b") && ses.Has("internal_x") && ses.IHas("x") && !ses.Has("c"));
  EXPECT_TRUE(ses.Checked("a") && !ses.Checked("b"));
  EXPECT_EQ(ses.IParam("from"), "request") << "a derived session's parameters count";
  ses.DelIParam("x");
  EXPECT_FALSE(ses.IHas("x"));
}

TEST(Session, KnowsWhatTheFormWants) {
  // Any value of sok submits, and sback takes that back. An sv_field, even an empty one, makes the
  // request neither submitted nor a plain get, so the two answers are not opposites.
  const struct {
    StringMap params;
    bool submitted, get;
  } cases[] = {
      {{}, false, true},
      {{{"sok", "ok"}}, true, false},
      {{{"sok", "yes"}}, true, false},
      {{{"sok", "ok"}, {"sback", "ok"}}, false, true},
      {{{"sv_field", ""}}, false, false},
      {{{"sv_field", ""}, {"sok", "ok"}}, false, false},
  };
  for (const auto& c : cases) {
    BaseSession ses;
    for (const auto& [name, value] : c.params) ses.SetParam(name, value);
    EXPECT_EQ(ses.IsSubmitted(), c.submitted);
    EXPECT_EQ(ses.IsGet(), c.get);
  }
}

TEST(Session, BuildsAReply) {
  BaseSession ses;
  ses.NewElem();
  ses.AddChildNode("name", "<bob>");
  // Goes to the child added last, here name, not to the elem around it.
  ses.NodeProp("color", "red");
  ses.NewIndicator("disk", 5, 10);
  ses.NewSelect("mode");
  // NewSelect has become the current node, so this lands inside slist.
  ses.AddChildNode("msg", "by hand");
  ses.GetNode("notify");
  ses.AddChildNode("item", "1");
  // Finds the notify made before, so both items end up in one node.
  ses.GetNode("notify");
  // Text of nothing but blanks is written as CDATA, which keeps it from being taken for layout.
  ses.AddChildNode("item", " ");
  ses.SetCookie("lang", "en");
  EXPECT_EQ(
      Body(ses),
      "<doc><elem><name color=\"red\">&lt;bob&gt;</name><disk_total>10</disk_total><disk_used>5</disk_used></elem>"
      "<slist name=\"mode\"><msg>by hand</msg></slist>"
      "<notify><item>1</item><item><![CDATA[ ]]></item></notify>"
      "<cookies><cookie name=\"lang\">en</cookie></cookies></doc>");
}

TEST(Session, StopsAtTheRecordLimit) {
  Limited two(2), none(0);
  two.NewElem();
  two.NewElem();
  // Throws before it adds anything, so two elements remain.
  EXPECT_THROW(two.NewElem(), BaseSession::RecordLimitExceeded);
  EXPECT_EQ(two.xml.GetNodes("/doc/elem").size(), 2u);
  // The limit is asked for once and then remembered.
  EXPECT_EQ(two.asked, 1);
  // Zero is a real limit, not a sign for unlimited.
  EXPECT_THROW(none.NewElem(), BaseSession::RecordLimitExceeded);
}

TEST(Session, SaysOnceWhereToGo) {
  // The first call settles type and text: in the last row "two" changes nothing, but flag 16 can
  // still add notifyup. With flags 0 the text is dropped.
  const struct {
    std::vector<std::pair<int, std::string>> calls;
    const char* body;
  } cases[] = {
      {{{0, "unused"}}, "<doc><ok/></doc>"},
      {{{34, "func=a"}}, "<doc><ok child=\"yes\" type=\"form\">func=a</ok></doc>"},
      {{{1, "one"}, {3, "two"}, {16, ""}}, "<doc><ok type=\"list\" notifyup=\"yes\">one</ok></doc>"},
  };
  for (const auto& c : cases) {
    BaseSession ses;
    for (const auto& [flags, text] : c.calls) ses.Ok(flags, text);
    EXPECT_EQ(Body(ses), c.body);
  }
}

TEST(Session, OffersDownloads) {
  BaseSession text, file;
  text.SendFile("a.conf", "x=1");
  EXPECT_EQ(Body(text),
            "<doc stylesheet=\"file\"><content type=\"data\"><name>a.conf</name><data>x=1</data></content></doc>");
  file.SendFromFile("a.tgz", "/tmp/a", true);
  // This inode is 2^64 - 2, which would come out negative if it were written as a signed number.
  file.SendFromFile("b.log", "/tmp/b", false, 18446744073709551614u);
  EXPECT_EQ(Body(file),
            "<doc stylesheet=\"file\">"
            "<content type=\"file\"><name>a.tgz</name><data>/tmp/a</data><autoremove/></content>"
            "<content type=\"file\"><name>b.log</name><data>/tmp/b</data><inode>18446744073709551614</inode></content>"
            "</doc>");
}

TEST(Session, KeepsIdsOfAListWhole) {
  const StringVector ids = {"a", "b, c", "d, , e, "};
  std::string list;
  // A separator within an id is doubled, so "b, c" goes in as "b, , c" and cannot be taken for two
  // ids.
  for (const auto& id : ids) list = axo_session::AppendElid(list, id);
  EXPECT_EQ(axo_session::AppendElid(list, ""), list);
  EXPECT_EQ(list.substr(0, 9), "a, b, , c");
  // Each call takes the first id off the list, so the list is empty in the end.
  for (const auto& id : ids) EXPECT_EQ(axo_session::GetElid(list), id);
  EXPECT_EQ(list, "");
  // Empty entries at either end are skipped, not returned as ids.
  list = ", x, ";
  EXPECT_EQ(axo_session::GetElid(list), "x");
  EXPECT_EQ(list, "");

  // A customer can send such a list. Each id once held the rest of it in memory.
  for (int n = 0; n < 1'000'000; ++n) list += "a, ";
  // Given a position, GetElid moves it forward and leaves the list alone. Capacity is measured
  // because it shows the memory an id holds, which its length does not.
  size_t place = 0, room = 0;
  while (place < list.size()) room = std::max(room, axo_session::GetElid(list, place).capacity());
  EXPECT_LT(room, 100u);
  EXPECT_LT(axo_session::GetElid(list).capacity(), 100u);
}

TEST(SessionForm, AddsFieldsToThePage) {
  FormReply ses;
  // With both kinds of quotes in the name, finding the page again takes a properly quoted XPath
  // value.
  const std::string name = "both ' and \"";
  auto page = ses.NewPage(name, "Title");
  // The same name again gives the existing page, not a second one.
  ses.NewPage(name, "Title");
  EXPECT_EQ(ses.xml.GetNodes("//page").size(), 1u);
  EXPECT_EQ(Text(ses, "/doc/messages/msg"), "[Title]");

  page.NewField("checkbox", "x", "", "Help").NewIf("on", "y").NewElse("z", true);
  // SetCheckpasswd leaves no mark on a textdata, unlike on the password field below.
  ses.NewField("textdata", "t", "Text").SetFullWidth().SetRows(3).SetCheckpasswd("1");
  // The second check replaces the first, arguments included.
  ses.NewField("select", "s").SetCheck("int").SetCheck("range", "1,2");
  ses.NewField("password", "p").SetCheckpasswd("1");
  const auto field = [&ses](const char* control) {
    BaseSession one;
    // Copies the field into a reply of its own, so that "<doc><f>" with 8 characters and
    // "</f></doc>" with 10 can be cut off.
    one.NewNode("f").AppendChild(ses.xml.GetNode(std::string("//") + control).Parent());
    const auto body = Body(one);
    return body.substr(8, body.size() - 8 - 10);
  };
  EXPECT_EQ(field("input[@name='x']"),
            "<field name=\"x\" customfield=\"yes\"><input type=\"checkbox\" name=\"x\"><if value=\"on\" hide=\"y\"/>"
            "<else hide=\"z\" shadow=\"yes\"/></input><desc name=\"x_data\"/></field>");
  EXPECT_EQ(field("textdata"),
            "<field name=\"msg_t\" customfield=\"yes\" fullwidth=\"yes\"><textdata name=\"t\" rows=\"3\"/></field>");
  EXPECT_EQ(field("select"),
            "<field name=\"s\" customfield=\"yes\"><select name=\"s\" check=\"range\" checkargs=\"1,2\"/></field>");
  EXPECT_EQ(ses.xml.GetNode("//input[@name='p']").GetProp("checkpasswd"), "1");
  EXPECT_EQ(Text(ses, "/doc/messages/msg[@name='hint_x' or @name='t']"), "[Help][Text]");

  BaseSession list;
  EXPECT_THROW(list.NewField("input", "x"), axo_err::AssertError);
  EXPECT_THROW(list.NewPage("x", ""), axo_err::AssertError);
}

TEST(SessionForm, FillsBanners) {
  BaseSession ses;
  auto banner = ses.NewBanner("moved", BaseSession::Banner::Info);
  ses.AddChildNode("msg", "__n__ of __n__");
  // SetParam fills in both places of __n__ in the message that is already there and also lists the
  // value as a param.
  banner.SetParam("n", "3").SetMessage("later").SetLink("user.edit", BaseSession::Banner::FormFunc, "bob");
  EXPECT_EQ(Body(ses),
            "<doc><banner id=\"moved\" status=\"3\" info=\"user.edit\" infotype=\"formfunc\" infoelid=\"bob\">"
            "<msg>3 of 3</msg><param name=\"n\">3</param><param name=\"later\" type=\"msg\"/></banner></doc>");
}

TEST(SessionTree, ListsFolders) {
  // The link l and the file f must not be listed. c holds only a file, so it is not marked as
  // collapsed the way b is.
  testkit::Shell("mkdir -p srv/b/in/deep srv/b1 srv/a srv/c && touch srv/f srv/c/f && ln -s b srv/l");
  const auto key = [](const char* path) { return " key=\"" + str::hex::Encode(path) + "\" img=\"p-file-0\""; };

  BaseSession flat;
  flat.BuildTree("dir", "srv/", 0);
  EXPECT_EQ(Body(flat), "<doc><tlist name=\"dir\"><val" + key("srv/a") + ">a</val><val" + key("srv/b") +
                            " collapsed=\"yes\">b</val><val" + key("srv/b1") + ">b1</val><val" + key("srv/c") +
                            ">c</val></tlist></doc>");
  BaseSession deep;
  // The path itself is the outermost entry here, shown as "/", and depth 1 also brings in the
  // folders below "in".
  deep.BuildTree("dir", "srv/b", 1);
  EXPECT_EQ(Body(deep), "<doc><tlist name=\"dir\"><val" + key("srv/b") + ">/<tlist><val" + key("srv/b/in") +
                            " collapsed=\"yes\">in<tlist><val" + key("srv/b/in/deep") +
                            ">deep</val></tlist></val></tlist></val></tlist></doc>");
  testkit::Shell("mkdir srv/c/many && cd srv/c/many && seq 10001 | xargs mkdir");
  BaseSession large;
  large.BuildTree("dir", "srv/", 2);
  // There are more than 10001 folders, so the tree is cut off at 10000 entries.
  EXPECT_EQ(large.xml.GetNodes("//val").size(), 10000U);
  EXPECT_THROW(deep.BuildTree("dir", "srv/none", 0), axo_err::Error);
  EXPECT_THROW(deep.BuildTree("dir", "", 0), std::out_of_range);
}

TEST(SessionForm, TellsWhichInputsAreHidden) {
  const std::string form =
      "<doc><metadata type='form'><form>"
      "<field name='a'><select name='a'><if value='1' hide='b'/><if empty='yes' hide='c'/><else hide='page'/></select>"
      "</field>"
      "<field name='b'><input name='b'><if empty='no' hide='a'/></input></field>"
      "<page name='page'><field name='c'><input name='c' readonly='yes'/></field><link name='d'/></page>"
      "</form></metadata>__</doc>";
  // With a = 1 only b is hidden. With a = 2 no condition fits, so else hides the page with c and
  // d. An empty a hides c. In the second row b holds x and its condition names a, but a comes
  // before b and is reported as visible.
  const struct {
    const char* values;
    const char* walk;
  } cases[] = {
      {"<a>1</a>", "a -b c d"},
      {"<a>2</a><b>x</b>", "a b -c -d"},
      {"", "a b -c d"},
      {"<a>1</a><a>1</a>", "a b -c -d"},     // two values read as "1,1"
      {"<a><![CDATA[1]]></a>", "a b -c d"},  // only plain text is a value
  };
  for (const auto& c : cases) {
    const axo_xml::XmlString reply(std::string(form).replace(form.find("__"), 2, c.values));
    std::string walk;
    axo_session::XmlFormInputEnumerator(reply, [&walk](BaseSession&, const std::string& name, axo_xml::XmlNode&,
                                                       bool hidden) {
      walk += (walk.empty() ? "" : " ") + std::string(hidden ? "-" : "") + name;
      return true;
    }).Run();
    EXPECT_EQ(walk, c.walk) << c.values;
  }

  const axo_xml::XmlString reply(form);
  // No values are filled in, so a is empty and c is hidden. Bit 1 adds the link d, while c, both
  // hidden and read-only, appears only with both bits set.
  const char* const collected[] = {"a b", "a b d", "a b", "a b c d"};
  for (int flags = 0; flags < 4; ++flags) {
    StringSet names;
    axo_session::XmlFormInputEnumerator(reply, axo_session::Inputs(names, flags)).Run();
    EXPECT_EQ(str::Join(names, " "), collected[flags]) << flags;
  }
}
