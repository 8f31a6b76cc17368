#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>
#include <libsysimage/simple_config.h>
#include <libsysimage/sysctl.h>
#include <sys/stat.h>

#include <filesystem>

using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
using utils::SimpleConfig;

TEST(SimpleConfig, ReadsValues) {
  WriteFile("read",
            "#a=0\n a = one two # note\n\na=2\nquoted=\"x\"\nopen=\"x\nclosed=x\"\nquote=\"\n #b=1\nlone\nc=d=e");
  const SimpleConfig file("read", false, "#", "=", "");
  const struct {
    const char *key, *value;
    bool exists;
  } cases[] = {{"a", "one two", true}, {"quoted", "x", true}, {"open", "x", true}, {"closed", "x", true},
               {"quote", "", true},    {"b", "", false},      {"#b", "1", true},   {"lone", "", true},
               {"c", "d=e", true},     {"", "", true},        {"A", "", false}};
  for (const auto& c : cases) {
    EXPECT_EQ(file.Get(c.key, "\""), c.value) << c.key;
    EXPECT_EQ(file.Exists(c.key), c.exists) << c.key;
  }
}

TEST(SimpleConfig, PutsALineWhereItBelongs) {
  const struct {
    const char *before, *anchor, *after;
  } cases[] = {
      {"x=1", "", "x=1\nk='v'\n"},
      {"k=1 # note\n#k=2\n\nk=3\n", "", "k='v'\n#k=2\n\nk=3\n"},
      {"k=1\n# note\n at=1\nat=2\nk=2\nk=3\n", "at", "# note\n at=1\nk='v'\nat=2\nk=3\n"},
      {"k=1\nx=1\nk=2\n", "at", "x=1\nk='v'\n"},
      {"k=1\nk=2\n", "k=", "k=1\nk='v'\n"},
      {"k=1\nk=2\n", "k", "k='v'\nk=2\n"},
  };
  for (const auto& c : cases) {
    WriteFile("set", c.before);
    SimpleConfig("set", false, "#", "=", "'").Set("k", "v", c.anchor);
    EXPECT_EQ(ReadFile("set"), c.after) << c.before;
  }
}

TEST(SimpleConfig, ChangesNothingElse) {
  WriteFile("keep/real", "a=1\nb=2\na=3\n a =4\n");
  std::filesystem::create_symlink("real", "keep/link");
  chmod("keep/real", 0640);
  ASSERT_EQ(chown("keep/real", 12, 34), 0);
  SimpleConfig file("keep/link", false, "#", "=", "");
  struct stat before, after;
  stat("keep/real", &before);
  file.Del("none");
  stat("keep/real", &after);
  EXPECT_EQ(after.st_ino, before.st_ino);
  file.Del("a");
  EXPECT_EQ(Caught([&] { file.Set("b", "1\na=1", ""); }), "value b") << "would be two lines";
  stat("keep/real", &after);
  EXPECT_EQ(ReadFile("keep/real"), "b=2\n");
  EXPECT_EQ(after.st_mode & 07777, 0640U);
  EXPECT_EQ(after.st_uid, 12U);
  EXPECT_EQ(after.st_gid, 34U);
  EXPECT_TRUE(std::filesystem::is_symlink("keep/link"));
  EXPECT_EQ(testkit::Shell("ls keep").text, "link\nreal\n") << "nothing is left behind";

  EXPECT_EQ(Caught([] { SimpleConfig("none", false, "", "=", ""); }), "pkg file_not_exists");
  SimpleConfig made("made", true, "", "=", "");
  EXPECT_EQ(made.Content(), "");
  EXPECT_EQ(Caught([] { SimpleConfig("made", false, "", "=", ""); }), "file lock");
}

TEST(Config, HasFields) {
  struct Settings : utils::Config {
    Settings() : Config("fields") {}
    utils::SCBaseField port{"port", this, "22"}, host{"host", this, "here"}, pass{"pass", this, ""};
  };
  WriteFile("fields", "port = \"23\" # note\npass=\"a#b\"\n");
  {
    Settings settings;
    EXPECT_TRUE(settings.port == "23" && settings.host == "here");
    EXPECT_EQ(ReadFile("fields"), "port=23\npass=\"a#b\"\n");
    EXPECT_EQ(settings.pass.AsString(), "a#b");
    (settings.host = "there") = "away";
    settings.port.Del();
    EXPECT_EQ(settings.port.AsString(), "22");
  }
  EXPECT_EQ(ReadFile("fields"), "pass=\"a#b\"\nhost=away\n");
  Settings().host = "#1";
  EXPECT_EQ(Settings().host.AsString(), "#1");
}

namespace {

struct Kernel : sysctl::ConnectionBase {
  std::string ReadConf() override {
    if (!readable) throw axo_err::Error("remote_read");
    return text;
  }
  void WriteConf(const std::string& content) override { text = content; }
  void ExecSysctl() override { applied = text; }
  std::string text, applied;
  bool readable = true;
};

}  // namespace

TEST(Sysctl, SetsParameters) {
  const struct {
    const char *before, *after;
  } cases[] = {
      {"", "Z = z\na = -5\n"},
      {"a=1 # note\na=2\n#Z=1", "a = -5\na=2\n#Z=1\nZ = z\n"},
      {"  #Z=1\n # a=1\n\nb", "Z = z\n # a=1\n\nb\na = -5\n"},
  };
  for (const auto& c : cases) {
    const auto kernel = std::make_shared<Kernel>();
    kernel->text = c.before;
    (new sysctl::Conf(kernel))->SetParamValue("a", -5).SetParamValue("Z", "z").Run();
    EXPECT_EQ(kernel->applied, c.after) << c.before;
    axo_job::Rollback();
    EXPECT_EQ(kernel->text, c.before);
  }
}

TEST(Sysctl, NeverPutsBackWhatItDidNotRead) {
  const auto kernel = std::make_shared<Kernel>();
  kernel->text = "a=1\n";
  kernel->readable = false;
  auto& conf = *new sysctl::Conf(kernel);
  EXPECT_EQ(Caught([&] { conf.SetParamValue("a", 2).Run(); }), "remote_read ");
  EXPECT_EQ(kernel->text, "a=1\n");
  kernel->readable = true;
  conf.Run();
  axo_job::Rollback();
  EXPECT_EQ(kernel->text, "a = 2\n");
}
