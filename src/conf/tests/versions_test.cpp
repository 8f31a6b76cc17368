/*
 * Checks that a document read as a changed version of a known one holds the same records as one
 * read from scratch, and that little of it is read again. Settings describes a small format with
 * one-line records, a block, quotes, comments and joined lines. The first test makes random edits
 * and compares both readings as text from Describe. The second counts the calls of Path::Parse in
 * the global paths_read.
 */
#include <conf/config.h>
#include <conf/file.h>
#include <kit/testkit.h>

#include <random>

namespace {

struct Member : LineDataSet {
  explicit Member(ConfDataSet* parent) : LineDataSet("Member", parent) {}
  dd::Field name{this, "name"};
};

struct Group : BlockDataSet {
  Group() : BlockDataSet("Group") {}
  dd::Field id{this, "id"}, Desc{this, "Desc"};
  Member members{this};

 protected:
  // Text from Desc to EndDesc is one field, so an EndDesc that comes or goes changes how the lines
  // behind it are read.
  bool ParseField(Cf& cf) const override { return cf.token() == "Desc" && cf.CacheLine("EndDesc"); }
};

size_t paths_read = 0;

struct Path : LineDataSet {
  Path() : LineDataSet("path") {}
  dd::Field name{this, "name"}, value{this, "value"};

  bool Parse(Cf& cf) const override {
    ++paths_read;
    return LineDataSet::Parse(cf);
  }
};

struct Settings : AxoCachedConfig<Settings> {
  Settings()
      : AxoCachedConfig(
            {.quotes = "\"", .comments = {{"#", "\n"}, {"/*", "*/"}}, .joined_lines = true, .sections = {"<", "</"}}) {
    Add<Path>();
    Add<Group>();
  }
};

// Offsets, line numbers and quoting are written out too, so a record with the right text at a
// stale position still counts as a difference.
std::string Describe(const std::vector<conf::Records>& lists) {
  std::ostringstream out;
  for (const conf::Records& list : lists) {
    for (const conf::Record& record : list) {
      out << record.begin << '-' << record.end << ' ' << record.insert << ' ' << record.in_section;
      for (const conf::Value& value : record.values()) {
        out << " '" << value.text << "' " << value.begin << '-' << value.end << ' ' << value.line << '-'
            << value.line_end << ' ' << value.quoted << value.before;
      }
      out << " {" << Describe(record.slaves()) << "}\n";
    }
  }
  return out.str();
}

// Among the pieces are all that change how the text far before or behind them is read.
TEST(Versions, ReadTheSameAsTheWholeText) {
  const std::string whole[] = {"path one /a/long/path/so/that/the/text/is/not/read/all/at/once\n", "path two \"b c\"\n",
                               "Group 7 {\n\tMember ann\n\tDesc x\n\tEndDesc\n}\n", "unknown line\n"};
  const std::string parts[] = {"",    "\n",    "\\\n",     "\\",    "\"",          "#",      "/*",     "*/",
                               "}\n", "Desc ", " EndDesc", "path ", "Group 8 {\n", "<If>\n", "</If>\n"};
  const auto format = conf::File(Settings::Instance(), {{}, "none"}).format();
  // The default seed gives the same numbers at every run, so a failure can be repeated.
  std::mt19937 random;
  for (int file = 0; file < 300; ++file) {
    std::string text;
    for (int n = 0; n < 20; ++n) text += whole[random() % std::size(whole)];
    conf::Document known(format, text);
    for (int edit = 0; edit < 30; ++edit) {
      size_t at = random() % 8 ? random() % (text.size() + 1) : text.size();
      // Moves back to the start of the line: in "a\nb\n" 3 becomes 2, and with no line end before
      // it npos + 1 gives 0. At 0 there is nothing to move, and at - 1 would wrap round.
      if (at && random() % 2) at = text.rfind('\n', at - 1) + 1;
      // A third of the edits may also remove up to 79 characters; replace() cuts the count off at
      // the end of the text.
      text.replace(at, random() % 3 ? 0 : random() % 80,
                   random() % 3 ? parts[random() % std::size(parts)] : whole[random() % std::size(whole)]);
      const conf::Document next(known, text);
      ASSERT_EQ(Describe(next.records), Describe(conf::Document(format, text).records)) << known.text << "\nto\n"
                                                                                        << text;
      // The next edit starts from this version, not from a fresh reading, so mistakes that only
      // add up over several versions show as well.
      known = next;
    }
  }
}

TEST(Versions, OfALongFileAreReadOnlyWhereTheyDiffer) {
  std::string text;
  for (int n = 0; n < 1000; ++n) text += "path p" + std::to_string(n) + " /usr/bin/program\n";
  const conf::Document known(conf::File(Settings::Instance(), {{}, "none"}).format(), text);
  for (const size_t at : {size_t(0), text.find("path p500"), text.size()}) {
    // Reading the known document has counted all its lines already.
    paths_read = 0;
    EXPECT_EQ(conf::Document(known, std::string(text).insert(at, "path new /x\n")).records[0].size(), 1001);
    EXPECT_LT(paths_read, 10);
  }
}

}  // namespace
