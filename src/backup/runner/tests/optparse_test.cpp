#include <backup/runner/optparse.h>
#include <gmock/gmock.h>

#include <cstdlib>

namespace {

using optparse::OptionParser;

void Declare(OptionParser& parser) {
  parser.add_option("-m", "--manager").help("Manager name").set_default("core");
  parser.add_option("-l", "--list-key").help("Listing id, which is a longer text that takes more than one line here");
  parser.add_option("-a").action("store_true");
  parser.add_option("-n").action("count");
  parser.add_option("-k").type("choice").choices({"x", "y"});
}

std::string Parsed(const std::vector<std::string>& arguments) {
  OptionParser parser;
  Declare(parser);
  const auto& values = parser.parse_args(arguments);
  std::string text;
  for (const char* dest : {"manager", "list_key", "a", "n"}) text += values[dest] + "|";
  return text + optparse::str_join(" ", parser.args().begin(), parser.args().end());
}

TEST(OptionParser, ReadsAllFormsOfAnOption) {
  const struct {
    std::vector<std::string> arguments;
    const char* parsed;
  } cases[] = {
      {{}, "core||||"},
      {{"-mX", "backup"}, "X||||backup"},
      {{"backup", "-m", "-p"}, "-p||||backup"},
      {{"--manager=X=Y", "--list-key", "--a"}, "X=Y|--a|||"},
      {{"-ann", "-mX", "-m", ""}, "||1|2|"},
      {{"-", "--", "-a"}, "core||||- -a"},
  };
  for (const auto& c : cases) EXPECT_EQ(Parsed(c.arguments), c.parsed);
}

TEST(OptionParser, EndsWithWhatIsWrong) {
  const struct {
    std::vector<std::string> arguments;
    const char* message;
  } cases[] = {
      {{"--man"}, "no such option: --man"},
      {{"-x"}, "no such option: -x"},
      {{"-m"}, "-m option requires an argument"},
      {{"--manager="}, "--manager option requires an argument"},
      {{"-kz"}, "option -k: invalid choice: 'z' \\(choose from 'x', 'y'\\)"},
  };
  for (const auto& c : cases)
    EXPECT_EXIT(Parsed(c.arguments), testing::ExitedWithCode(2), std::string("error: ") + c.message) << c.message;
}

TEST(OptionParser, WrapsItsHelp) {
  setenv("COLUMNS", "80", 1);
  OptionParser parser;
  Declare(parser);
  parser.prog("backuprun").parse_args(std::vector<std::string>{});
  const std::string indent(24, ' ');
  EXPECT_THAT(parser.format_help(),
              testing::StartsWith("Usage: backuprun [options]\n\nOptions:\n"
                                  "  -h, --help            show this help message and exit\n"
                                  "  -m STRING, --manager=STRING\n" +
                                  indent + "Manager name\n  -l STRING, --list-key=STRING\n" + indent +
                                  "Listing id, which is a longer text that takes more than\n" + indent +
                                  "one line here\n  -a\n"));
  EXPECT_EQ(optparse::str_format("a verylongword b c\nd", 2, 8, false), "a\n  verylongword\n  b c\n  d\n");
}

}  // namespace
