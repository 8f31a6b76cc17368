#include <kit/caught.h>
#include <kit/testkit.h>
#include <libsysimage/opts.h>

#include <cstdlib>
#include <iostream>

using testkit::Caught;

namespace {

struct Program : opts::Args {
  opts::Arg file{"file", 'f', this, true, true};
  opts::Arg mode{"mode", this, false, true};
  opts::Arg out{"out", 'o', this, false, true};
  opts::Arg all{'a', this, false, false};

  Program() {
    file.SetPosition(0);
    mode.SetPosition(1);
    out.SetPosition(2);
    mode.SetValidator([](std::string& value) { return value != "bad"; });
    out.Depends(mode, "copy");
    AddRelationship(mode, "move", file, "x");
  }
  void OnUsage(const std::string& program) override { std::cerr << "usage of " << program; }
  void OnVersion(const std::string&) override { std::cerr << "version"; }

  std::string Run(std::vector<const char*> words) {
    words.insert(words.begin(), "program");
    Parse(static_cast<int>(words.size()), words.data());
    return file.value + "|" + mode.value + "|" + out.value + "|" + (all.present ? "a" : "");
  }
};

}  // namespace

TEST(Opts, ReadsACommandLine) {
  const struct {
    std::vector<const char*> words;
    const char* result;
  } cases[] = {{{"1", "2", "3"}, "1|2|3|"},
               {{"--mode", "2", "1", "3"}, "1|2|3|"},
               {{"--file", "-a"}, "-a|||"},
               {{"-af", "1"}, "1|||a"},
               {{"-", "--"}, "-|--||"},
               {{"--file", "1", "--file", "2"}, "2|||"},
               {{"", "1", "-a", "copy", "3"}, "1|copy|3|a"},
               {{"x", "move"}, "x|move||"}};
  for (const auto& c : cases) EXPECT_EQ(Program().Run(c.words), c.result);
}

TEST(Opts, EndsTheProgram) {
  const struct {
    std::vector<const char*> words;
    int status;
    const char* text;
  } cases[] = {
      {{}, 1, "\tMissed argument .*file.*usage of program"},
      {{"-fa", "1"}, 1, "file.* require value"},
      {{"1", "bad"}, 1, "mode.* has invalid value"},
      {{"1", "copy"}, 1, "Missed argument .*out"},
      {{"y", "move"}, 1, "mode'='move.* needs one of"},
      {{"-a", "-a", "-h"}, 1, "unrecognized option: -a"},
      {{"--none", "-T"}, 0, ""},
      {{"-V", "-h"}, 0, "usage of program"},
      {{"--version"}, 0, "version"},
  };
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  for (const auto& c : cases) EXPECT_EXIT(Program().Run(c.words), testing::ExitedWithCode(c.status), c.text) << c.text;
}

TEST(Opts, HasEachNameOnce) {
  Program program;
  EXPECT_EQ(Caught([&] { opts::Arg("file", &program, false, false); }), "dublicate ");
  EXPECT_EQ(Caught([&] { opts::Arg('T', &program, false, false); }), "dublicate ");
  EXPECT_EQ(&program.Get("file"), &program.Get('f'));
  EXPECT_EQ(Caught([&] { program.Get("none"); }), "missed argument");
  EXPECT_EQ(program.file.OnUsage() + program.mode.OnUsage() + program.all.OnUsage(), "\t-f | --file\t--mode\t-a");
}
