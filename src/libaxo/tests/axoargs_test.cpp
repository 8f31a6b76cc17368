/*
 * Runs one sample parser over many command lines and checks the values, the arguments left over,
 * the messages and the help text. Program declares the options; its Read() turns a usage error
 * into the last line of its text, so that a test can compare one string, empty when all went well.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axoargs.h>

using axo_args::Args;
using testing::HasSubstr;
using testing::Not;

namespace {

// The parser of a small program.
struct Program : Args {
  // The settings after an AddOption() belong to that option. Last() leaves the options below
  // "remote", so "start" stands at the top again.
  Program() : Args("Usage: sbin/tool [options]") {
    AddOption("port", 'p', "port to listen on")
        .SetDefault("80")
        .AddOption("file", 'f', "file to read; the name may be relative to the folder of the caller")
        .SetParam()
        .SetMultiple()
        .AddOption("level", ' ', "a number")
        .SetValidator([](std::string& value) {
          // The value is changed in place before it is judged: "3" is kept as "<3>", while "x"
          // becomes "<x>" and is refused.
          value = "<" + value + ">";
          return value != "<x>";
        })
        .AddOption("remote", 'r', "work on another machine")
        .AddSuboption("host", 'h', "its name")
        .SetDefault("localhost")
        .Last()
        .AddOption("start", ' ', "start it")
        .SetGroup("command")
        .SetRequired()
        .AddOption("stop", ' ', "stop it")
        .SetGroup("command")
        .SetRequired()
        .AddOption("password", ' ', "the password")
        .SetParam()
        .SetSecret();
  }

  // What is wrong with a command line: the last line of the help.
  std::string Read(std::vector<const char*> arguments) {
    arguments.insert(arguments.begin(), "tool");
    try {
      Parse(static_cast<int>(arguments.size()), arguments.data());
      return "";
    } catch (const UsageError& error) {
      const std::string help = error.what();
      // Without a line break find_last_of() gives npos, and npos + 1 is 0: the whole text is
      // returned.
      return help.substr(help.find_last_of('\n') + 1);
    }
  }
};

TEST(Args, ReadsOptionsAndKeepsTheRest) {
  Program program;
  ASSERT_EQ(program.Read({"a", "--start", "-f", "one", "-", "--port=1", "-zf", "--help", "-p", "1", "-p", "2",
                          "--level", "3", "--", "--help"}),
            "");
  // Unknown options are kept: "--port=1" as it stands, and of "-zf" the "-z", while f takes the
  // next argument even though it looks like an option. After "--" nothing is an option any more.
  EXPECT_THAT(program->Args(), testing::ElementsAre("a", "--port=1", "-z", "--help"));
  EXPECT_EQ(program["file"], "--help");
  EXPECT_EQ(program->Param("file", 0) + program->Param("file", 2), "one");
  EXPECT_EQ(program->ParamCount("file"), 2);
  EXPECT_EQ(program["port"], "2");
  EXPECT_EQ(program["level"], "<3>");
  EXPECT_EQ(program["command"], "start");
  EXPECT_EQ(program["start"], "");
  EXPECT_EQ(testkit::Caught([&] { program["stop"]; }), "Try to get unknown value 'stop'");
}

TEST(Args, FillsInDefaultsBelowWhatWasGiven) {
  Program program;
  ASSERT_EQ(program.Read({"--stop"}), "");
  EXPECT_EQ(program["port"], "80");
  EXPECT_FALSE(program->Has("port"));
  EXPECT_EQ(program->ParamCount("host"), 0);
  program->SetParam("port", "81");
  EXPECT_TRUE(program->Has("port"));

  // The first "-h" comes before "-r" and is left over; in "-rh" the r makes h known, which then
  // takes "a". The parse after this one starts afresh, so the host is the default again.
  ASSERT_EQ(program.Read({"--stop", "-h", "-rh", "a"}), "");
  EXPECT_THAT(program->Args(), testing::ElementsAre("-h"));  // known only below --remote
  EXPECT_EQ(program["host"], "a");
  ASSERT_EQ(program.Read({"--stop", "--remote"}), "");
  EXPECT_EQ(program["host"], "localhost");
}

TEST(Args, SaysWhatIsWrong) {
  const struct {
    std::vector<const char*> arguments;
    const char* message;
  } cases[] = {{{"--start", "--stop"}, "Duplicate parameter group 'command' value 'stop'. First value was 'start'"},
               {{"--start", "--file"}, "Not anought parameter count for option 'file'"},
               {{"--start", "--level", "x"}, "Invalid value '<x>' for option 'level'"},
               {{"-r"}, "Need to use one of parameters: --start, --stop"}};
  for (const auto& c : cases) EXPECT_EQ(Program().Read(c.arguments), c.message);

  // Reading accepts the stray argument; it is Usage() that complains of it.
  Program program;
  program.Read({"--start", "stray"});
  try {
    program.Usage("");
  } catch (const Args::UsageError& error) {
    EXPECT_THAT(error.what(), HasSubstr("\n\nUnknown parameter 'stray'"));
  }
}

TEST(Args, LaysTheHelpOutForTheTerminal) {
  // Without a terminal the width is 80.
  try {
    Program().Usage("");
  } catch (const Args::UsageError& error) {
    // The text begins at column 25. Up to "folder of" the line has 79 characters, and " the" would
    // make it 83, so it wraps there.
    EXPECT_STREQ(error.what(), R"(Usage: sbin/tool [options]

--port <value>     (-p) port to listen on (default: 80)
--file <value>...  (-f) file to read; the name may be relative to the folder of
                        the caller
--level <value>         a number
--remote           (-r) work on another machine
  --host <value>   (-h) its name (default: localhost)
--start                 start it
--stop                  stop it
--password <value>      the password
)");
  }
}

}  // namespace
