#include <kit/caught.h>
#include <kit/testkit.h>
#include <sys/wait.h>
#include <tvoapi/vault.h>
#include <unistd.h>

using testkit::ReadFile;
using tvo_api::vault::Props;

TEST(Vault, KeepsValuesInSections) {
  testkit::WriteFile("etc/x", "");
  Props props("it's a/\"b\"");
  EXPECT_EQ(testkit::Shell("stat -c '%a %u %s' etc/common.conf").text, "600 0 0\n");
  EXPECT_EQ(props.Get("text", "none") + std::to_string(props.GetInt("int", 7)), "none7");
  EXPECT_TRUE(props.GetBool("flag", true));

  props.Set("text", "a &\xff\n");
  props.Set("it's", "x");
  props.SetInt("int", -5);
  props.SetBool("flag", false);
  EXPECT_THAT(ReadFile("etc/common.conf"), testing::HasSubstr("<property name=\"text\">a%20%26%FF%0A</property>"));
  const Props same("it's a/\"b\"");
  EXPECT_EQ(same.Get("text") + same.Get("it's"), "a &\xff\nx");
  EXPECT_EQ(same.GetInt("int"), -5);
  EXPECT_FALSE(same.GetBool("flag", true));
  EXPECT_FALSE(Props("other").Exists("text"));

  EXPECT_TRUE(props.Del("text"));
  EXPECT_FALSE(props.Del("text"));
  props.DropSection();
  EXPECT_FALSE(same.Exists("int"));
  EXPECT_EQ(testkit::Shell("stat -c '%a %u' etc/common.conf; ls -A etc").text, "600 0\ncommon.conf\nx\n");
}

TEST(Vault, LosesNothingBetweenPrograms) {
  testkit::WriteFile("etc/x", "");
  for (int child = 0; child < 4; ++child) {
    if (fork() != 0) continue;
    const std::string error = testkit::Caught([&] {
      Props props("p" + std::to_string(child));
      for (int i = 0; i < 5; ++i) props.SetInt(std::to_string(i), i);
    });
    _exit(error != "nothing");
  }
  for (int status; wait(&status) > 0;) EXPECT_EQ(status, 0);
  for (int child = 0; child < 4; ++child) EXPECT_EQ(Props("p" + std::to_string(child)).GetInt("4"), 4) << child;
}

TEST(Vault, TakesABrokenFileForNoEmptyOne) {
  testkit::WriteFile("etc/common.conf", "<doc>");
  EXPECT_NE(testkit::Caught([] { Props("a").Set("b", "c"); }), "nothing");
  EXPECT_EQ(ReadFile("etc/common.conf"), "<doc>");
}
