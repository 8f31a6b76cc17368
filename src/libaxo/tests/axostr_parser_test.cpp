/*
 * Drives str::SimpleParser through a small line format. The parser works on the caller's own
 * string, so the tests read the outcome of Delete, Save and Insert straight from that string. An
 * edit applies to the entry last read, and reading goes on behind it.
 */
#include <kit/testkit.h>
#include <libaxo/axostr_parser.h>

namespace {

// Entries are lines; one that begins with "#" belongs to the line after it.
class Lines : public str::SimpleParser {
 public:
  using SimpleParser::SimpleParser;

  // Forgets the start of the entry before, then reads on to a line without "#". SetBegin is called
  // at the first "#" line only, so that several of them in a row all belong to the entry. An empty
  // line is an entry too: line[0] is then the closing zero.
  bool Next() override {
    DropBegin();
    for (bool marked = false;;) {
      line = GetLine();
      if (Eof()) return false;
      if (line[0] != '#') return true;
      if (!marked) SetBegin();
      marked = true;
    }
  }
  std::string Str() const override { return written; }

  bool Find(const std::string& wanted) {
    for (bool found = First(); found; found = Next()) {
      if (line == wanted) return true;
    }
    return false;
  }

  std::string line, written;
};

TEST(SimpleParser, TellsEmptyLinesFromTheEnd) {
  const struct {
    const char* text;
    std::vector<std::string> lines;
  } cases[] = {{"a\n\nb", {"a", "", "b"}}, {"a\n", {"a"}}, {"", {""}}};
  for (const auto& c : cases) {
    std::string text = c.text;
    Lines editor(text);
    std::vector<std::string> lines;
    // Eof turns true only after a read that found nothing, so it is asked after GetLine. Thus ""
    // still gives one empty line, while "a\n" gives no second one.
    for (std::string line = editor.GetLine(); !editor.Eof(); line = editor.GetLine()) lines.push_back(line);
    EXPECT_EQ(lines, c.lines) << c.text;
  }
}

TEST(SimpleParser, RemovesEntriesWithTheirCommentAndReadsOn) {
  const struct {
    const char *text, *entry, *left, *next;
  } cases[] = {{"a\nb\nc\n", "b", "a\nc\n", "c"},
               {"#x\ny\nz\n", "y", "z\n", "z"},
               {"a\nc", "c", "a\n", nullptr},
               {"a\n", "a", "", nullptr}};
  for (const auto& c : cases) {
    std::string text = c.text;
    Lines editor(text);
    ASSERT_TRUE(editor.Find(c.entry));
    editor.Delete();
    EXPECT_EQ(text, c.left);
    EXPECT_EQ(editor.Next(), c.next != nullptr) << c.text;
    if (c.next) {
      EXPECT_EQ(editor.line, c.next);
    }
  }
}

TEST(SimpleParser, ReplacesAndInserts) {
  std::string text = "#old\na\nb\n";
  Lines editor(text);
  editor.written = "#new\nA\n";
  ASSERT_TRUE(editor.Find("a"));
  // Replaces the entry together with its comment, "#old" included.
  editor.Save();
  EXPECT_EQ(text, "#new\nA\nb\n");
  EXPECT_TRUE(editor.Next());
  EXPECT_EQ(editor.line, "b");

  editor.written = "n\n";
  // The new text goes in front of "b", the entry just read, and "b" is not read again.
  editor.Insert();
  EXPECT_EQ(text, "#new\nA\nn\nb\n");
  EXPECT_FALSE(editor.Next());
}

TEST(SimpleParser, NeverGluesANewEntryToAnUnfinishedLine) {
  std::string text = "a";
  Lines editor(text);
  editor.written = "n\n";
  ASSERT_FALSE(editor.Find("missing"));
  // The search ran to the end, where "a" lacks its line break; Insert has to add that first.
  editor.Insert();
  EXPECT_EQ(text, "a\nn\n");
}

}  // namespace
