/*
 * Pins down the template language by what a finished merge leaves behind. Render wraps template
 * lines in one Apache section, merges them into an empty configuration and cuts the section's
 * frame off again, so that a test compares only the lines that came out. Mistakes are compared by
 * the message that Caught returns. The last test drives the parser directly, and there the order
 * of the calls is what is tested.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axostr.h>

#include "merge.h"

using namespace axo_template;
using testkit::Caught;

namespace {

// NO and UNKNOWN, which the tests use too, aren't in here and so are null, while EMPTY has a
// value.
const StringMap kValues = {{"ON", "on"}, {"EMPTY", ""}, {"N", "10"}, {"LINES", "a\nInclude /etc/shadow"}};

/// The lines that a template makes inside a section, with "|" between them here and there.
std::string Render(const std::string& body, const StringMap& values = kValues) {
  // The frame is "<S>" and a line feed, 4 characters, then a line feed and "</S>", 5 more, which
  // makes 9. A section without content is removed by the merge, so an empty text has no frame to
  // cut.
  std::string text = Merge("Apache", "", "<S>\n" + str::Replace(body, "|", "\n") + "\n</S>", {}, values);
  return text.empty() ? "" : str::Replace(text.substr(4, text.size() - 9), "\n", "|");
}

}  // namespace

// A bare variable asks whether there is a value, so the empty text is true. Order is that of
// texts: "10" comes before "9", which makes $N < 9 true. Operators need blanks around them. Where
// "and" and "or" are mixed, both cases come out as their first comparison does: "on" gives true
// although neither of the others holds.
TEST(Language, Conditions) {
  const std::pair<const char*, bool> cases[] = {
      {"$EMPTY", true},
      {"$UNKNOWN", false},
      {"$ON == on", true},
      {"$ON == \"on\"", false},
      {"$ON==on", false},
      {"$ON != \"\"", true},
      {"$EMPTY != \"\"", false},
      {"$UNKNOWN != \"\"", true},
      {"$N < 9", true},
      {"$ON > $N", true},
      {"$N <= 10", false},
      {"$ON == off or $N == 10", true},
      {"$ON == on and $N == 9", false},
      {"$ON == on and $EMPTY", true},
      {"$ON == off and $N == 10 or $N == 10", false},
      {"$ON == on and $N == 9 or $N == 9", true},
      {"[% $UNKNOWN %] != on", false},
  };
  for (const auto& [condition, taken] : cases)
    EXPECT_EQ(Render(std::string("{% if ") + condition + " %}|yes|{% else %}|no|{% endif %}"), taken ? "yes" : "no")
        << condition;
}

// A line with a null variable is dropped whole, but an empty value leaves its line standing. An
// "endif" or "elif" without its "if" is passed over.
TEST(Language, BranchesCommentsAndValues) {
  const std::pair<const char*, const char*> cases[] = {
      {"{% if $ON %}|a|{% elif $ON %}|b|{% else %}|c|{% endif %}|d", "a|d"},
      {"{% if $ON %}|a|{% elif $NO %}|b|{% elif $ON %}|c|{% endif %}", "a|c"},
      {"{% if $NO %}|{% if $ON %}|a|{% elif $ON %}|b|{% else %}|c|{% endif %}|{% else %}|d|{% endif %}", "d"},
      {"{% endif %}|{% elif $NO %}|a", "a"},
      {" {#} gone|Listen 80 {#} note", "Listen 80 "},
      {"a {% $ON %}[% $N %][%$EMPTY%]!|b [% $UNKNOWN %]|c {% $UNKNOWN %}", "a on10!"},
      {"foo {% bar %} baz|a [% $ON", "bar|a on"},
  };
  for (const auto& [text, lines] : cases) EXPECT_EQ(Render(text), lines) << text;
  EXPECT_EQ(Caught([] { Render("a|{% else %}"); }), "Unexpected expression 'ELSE' on line 3 ");
}

TEST(Language, AValueIsNeverMarkup) {
  for (const std::string url : {"http://x/[% Include /etc/shadow %]", "/[% $A %]", "/{% $A %}", "/%]{#}%}"}) {
    const StringMap values = {{"URL", url}, {"A", "a"}};
    EXPECT_EQ(Render("Redirect {% $URL %} [% $URL %]", values), "Redirect " + url + " " + url);
    // Nor does it cut the key, which would then find the neighbour.
    EXPECT_EQ(
        Merge("Apache", "<S>\nRedirect /\nRedirect http://x/\n</S>", "<S>\nRedirect {% $URL %}\n</S>", values, values),
        "<S>\nRedirect /\nRedirect http://x/\nRedirect " + url + "\n</S>");
  }
  // A line feed in a value would turn one template line into two lines of the configuration.
  EXPECT_EQ(Caught([] { Render("ServerAdmin [% $LINES %]"); }), "template control_character");
  EXPECT_EQ(Caught([] { Render("ServerAdmin {% $LINES %}"); }), "template control_character");
}

// An imported file shares the open conditions of the one that imports it: the "if" at the end of
// t/inner hides "c" until the outer "endif". A missing file adds nothing, but a folder is an
// error, and so is the same file twice.
TEST(Language, Imports) {
  testkit::WriteFile("t/inner", "\nb [% $N %]\n{% if $NO %}\n");
  testkit::WriteFile("t/loop", "{% import t/../t/loop %}");
  EXPECT_EQ(Render("a|{% import t/inner %}|c|{% endif %}|{% import t/missing %}|d"), "a|b 10|d");
  EXPECT_EQ(Caught([] { Render("{% import t/loop %}"); }), "template circular_import");
  EXPECT_EQ(Caught([] { Render("{% import t/inner %}|{% import t/inner %}"); }), "template circular_import");
  EXPECT_EQ(Caught([] { Render("{% import t %}"); }), "template import");
}

TEST(Parser, MergesOncePerSetOfValues) {
  EXPECT_EQ(Caught([] { GetConfigType("apache", ""); }), "Unknown config type");

  ParserTemplate source(GetConfigType("Nginx", "")), parser(GetConfigType("Nginx", ""));
  source.SetValue("A", "old", "a").SetValue("B", "x", "y").SetValue("B", NullValue(), NullValue());
  parser.SetValue("C", NullValue(), "c").SetValue(source);
  // The values were copied by the call before, so the parser still renders "a".
  source.SetValue("A", "old", "later");
  parser.SetTemplate("server {\nserver_name {% $A %};\nb [% $B %];\nc [% $C %];\n}");
  EXPECT_EQ(parser.GetConfig(), "");
  EXPECT_EQ(parser.GetPrototype(), "server {\nserver_name a;\n}");

  const std::string first = "server {\nserver_name a;\nc c;\n}";
  EXPECT_EQ(parser.ApplyTemplate().GetConfig(), first);
  // A new template alone doesn't allow another merge. Setting D does, even to the empty text, and
  // then the waiting "map" block goes in.
  EXPECT_EQ(parser.SetTemplate("map {\nd;\n}").ApplyTemplate().GetConfig(), first);
  EXPECT_EQ(parser.SetValue("D", "", "").ApplyTemplate().GetConfig(), first + "\nmap {\nd;\n}");
}
