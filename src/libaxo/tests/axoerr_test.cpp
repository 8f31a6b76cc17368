/*
 * Tests error objects, which are built around an XML document, together with the conflict
 * callback, the stack walk and file attributes. Constructors and setters fill the document, and
 * the tests read it back as text or by path, while the log and what() give shorter descriptions of
 * the same error. Copies share one document, so a change through one is seen by the other. The
 * hidden names, the log and the conflict callback are shared by the whole process, not held by a
 * single error.
 */
#include <kit/testkit.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile_attrs.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread_state.h>

namespace {

// Cuts out the error element, so the expectations needn't repeat the XML header and the enclosing
// doc.
std::string Document(const axo_err::Error& error) {
  const std::string text = error.xml().Str();
  const auto begin = text.find("<error");
  return text.substr(begin, text.rfind("</doc>") - begin);
}

TEST(Error, CarriesItsDocument) {
  EXPECT_EQ(Document(axo_err::Missed("user", "bob")),
            R"(<error type="missed" object="user"><param name="object" type="msg">user</param>)"
            R"(<param name="value">bob</param></error>)");
  // An empty help text asks for the default name, made from "error_" and the type.
  EXPECT_EQ(Document(axo_err::Error("busy").set_help("").set_report()),
            R"(<error type="busy" help="error_busy" report="yes"/>)");
  EXPECT_EQ(
      Document(axo_err::Error("a", "b")
                   .add_param("limit", -5)
                   .add_param("path", "/x", 0xFFFFFFFE)
                   .add_message("hint", "key", axo_access::AccessAdmin)),
      R"(<error type="a" object="b"><param name="object" type="msg">b</param><param name="limit">-5</param>)"
      R"(<param name="path" mask="4294967294">/x</param><param name="hint" type="msg" mask="3758096384">key</param>)"
      R"(</error>)");
}

TEST(Error, ExplainsBadValues) {
  const auto param = [](const axo_err::Error& error, const std::string& name) {
    return error.xml().GetNode("/*/error/param[@name='" + name + "']").Str();
  };
  EXPECT_EQ(param(axo_err::Value("port", "x"), "desc"), "desk_empty");
  // The third argument names the reason and gives "desc_range"; the fourth is stored as its args.
  const axo_err::Value value("port", "70000", "range", "65535");
  EXPECT_EQ(param(value, "desc") + " " + param(value, "args"), "desc_range 65535");
  EXPECT_EQ(axo_err::System("fork", 24).value(), "24");
}

TEST(Error, DescribesItself) {
  const axo_err::Error simple("busy");
  EXPECT_STREQ(simple.what(), "Type: 'busy'");
  const axo_err::Error copy = simple;
  // A copy describes itself anew from all three fields, while the original named only the type it
  // was given.
  EXPECT_STREQ(copy.what(), "Type: 'busy' Object: '' Value: ''");

  copy.xml().GetRoot().FirstChild().AppendChild("msg", "The panel is busy");  // the copy shares the document
  // A msg in the document takes the place of the built description.
  EXPECT_STREQ(simple.what(), "The panel is busy");
  copy.xml().RemoveNodes("//msg");
  // The text once found is kept, so removing the element doesn't change what() any more.
  EXPECT_STREQ(simple.what(), "The panel is busy");
}

TEST(Error, IsRebuiltFromItsElement) {
  const axo_err::Error first = axo_err::Error("quota", "disk", "/home").add_param("limit", 10);
  const axo_err::Error second(first.xml().GetRoot().FirstChild());
  EXPECT_EQ(second.type() + " " + second.object() + " " + second.value(), "quota disk /home");
  EXPECT_EQ(Document(second), Document(first));
  // The fields and the document survive the way through the element, but the description doesn't.
  EXPECT_STREQ(second.what(), "");
}

TEST(Error, KeepsSecretsOutOfTheLog) {
  axo_client::ParamHide("testsecret");
  axo_log::Init("errors", axo_log::ERROR);
  // The constructor itself writes the log line, so it has to run between Init and Close. The
  // object keeps the real value; only the log gets the star.
  const axo_err::Value refused("testsecret", "1234");
  axo_log::Close();
  EXPECT_EQ(refused.value(), "1234");
  EXPECT_THAT(testkit::ReadFile("var/errors.log"),
              testing::AllOf(testing::HasSubstr("Object: 'testsecret' Value: '*'"), Not(testing::HasSubstr("1234"))));
}

TEST(Conflict, IsForgivenByTheCallback) {
  EXPECT_THROW(axo_err::OnConflict("user", "bob"), axo_err::Conflict);
  // A callback that returns false makes OnConflict go on without throwing.
  axo_err::SetConflictCallback([](const std::string&, const std::string&) { return false; });
  EXPECT_NO_THROW(axo_err::OnConflict("user", "bob"));
  // The callback is global, so the default is put back for whatever runs next.
  axo_err::SetConflictCallback(axo_err::DefaultCallback);
}

TEST(AssertError, IsNoErrorOfUsers) {
  try {
    axo_xml::XmlNode().Name();
    // The order of the handlers is the test: if AssertError were a std::exception, the first one
    // would catch it and fail.
    FAIL();
  } catch (const std::exception&) {
    FAIL();
  } catch (const axo_err::AssertError& e) {
    EXPECT_EQ(e.desc(), "get name of dummy node");
    EXPECT_GT(e.line(), 0);
  }
}

// It must not be inlined, or it would have no stack frame of its own and the walk would begin
// elsewhere.
[[gnu::noinline]] axo_backtrace::BtWalk WalkFromHere() {
  axo_backtrace::BtWalk walk;
  return walk;
}

TEST(BtWalk, BeginsAtTheCaller) {
  auto walk = WalkFromHere();
  ASSERT_TRUE(walk.Next());
  EXPECT_NE(walk.FuncAddr(), nullptr);
  EXPECT_THAT(walk.ModuleName(), testing::HasSubstr("axoerr_test"));
  // Starts at one because Next has already been called once; after First the count begins at zero
  // again.
  int frames = 1;
  while (walk.Next()) ++frames;
  walk.First();
  int again = 0;
  while (walk.Next()) ++again;
  EXPECT_EQ(again, frames);
}

TEST(Error, IsXmlWhateverAProgramSaid) {
  // A control character, a stray byte and a sequence cut off at the end would make the XML invalid
  // and are dropped. The complete two-byte character C3 A4 stays.
  const axo_err::Error error("client", "failed", "near '\x1F\x8B\xC3\xA4' \xC3");
  EXPECT_EQ(error.xml().GetNode("/*/error/param[@name='value']").Str(), "near '\xC3\xA4' ");
}

TEST(FileFail, IsReported) {
  const axo_file::Fail fail("open_r", "/etc/x");
  EXPECT_EQ(fail.type() + " " + fail.object() + " " + fail.value(), "file open_r /etc/x");
  EXPECT_EQ(fail.xml().GetRoot().FirstChild().GetProp("report"), "yes");
}

TEST(FileAttrs, KeepsWhatIsNotSet) {
  // The number also holds the file type, as stat gives it, and only the permission bits 0644 are
  // kept.
  axo_file::Attrs attrs(0100644);
  EXPECT_EQ(attrs.mode(), 0644);
  // A mode of -1 stands for "not set".
  EXPECT_FALSE(axo_file::Attrs(-1).has_mode());
  axo_file::Attrs group;
  // Group 0 is a real group and must count as set. Merging it leaves the mode alone and doesn't
  // invent an owner.
  group.set_group(0);
  attrs.set(group);
  EXPECT_TRUE(attrs.has_group());
  EXPECT_FALSE(attrs.has_owner());
  EXPECT_EQ(attrs.mode(), 0644);
}

}  // namespace
