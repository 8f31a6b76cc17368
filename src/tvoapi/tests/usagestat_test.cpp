#include <tvoapi/stdconfig.h>
#include <tvoapi/usagestat.h>

#include "panelkit.h"

using namespace tvo_api;
using testkit::ReadFile;

TEST(UsageStat, KeepsRecordsOfThisStartAndCountsOfAll) {
  EXPECT_FALSE(stat::IsAgree());
  EXPECT_THROW(stat::AddInfo("early"), axo_err::AssertError);
  testkit::WriteFile("var/usagestat/panvera.stat", "of the last start\n");
  panelkit::StartFramework();
  ASSERT_TRUE(stat::IsAgree());
  const std::string header = ReadFile("var/usagestat/panvera.stat");
  EXPECT_EQ(header, "#USAGESTAT\nVersion: " + ManagerInfo('F') + " " + ManagerInfo('v') + "\n");
  stat::AddInfo("Option X");
  EXPECT_EQ(ReadFile("var/usagestat/panvera.stat"), header + "Option X\n");

  for (const char* func : {"user", "b.edit", "user"}) stat::CallFunction(func);
  EXPECT_EQ(ReadFile("var/usagestat/usage-panvera.stat"), "UsageFunc b.edit 1\nUsageFunc user 2");
}

TEST(Help, LeadsToThePagesOfTheProductInTheUsersLanguage) {
  panelkit::StartFramework();
  const auto link = [](const std::string& func, const std::string& lang) {
    const auto ok = panelkit::Call(panelkit::User("ann", 29), func, "lang=" + lang).GetNode("/doc/ok");
    return ok ? ok.GetProp("type") + " " + ok.Str() : "none";
  };
  EXPECT_THROW(link("help", "en"), axo_err::Error) << "no host is set";
  axo_cf::SetParam("DocsHost", "docs.example");
  axo_cf::SetParam("DocsHostRu", "docs-ru.example");
  axo_cf::SetParam("ForumHost", "forum.example");
  axo_cf::SetParam("TrackerHost", "bugs.example");
  EXPECT_EQ(link("help", "de"), "blank https://docs.example/panvera-mintu");
  EXPECT_EQ(link("help", "ru"), "blank https://docs-ru.example/panvera-mintu");
  EXPECT_EQ(link("community", "ru"), "blank http://forum.example/ru/index.php");
  EXPECT_EQ(link("community", "de"), "blank http://forum.example/en/index.php");
  EXPECT_EQ(link("bugtrack", "en"), "blank http://bugs.example/panvera/topic/add");
}
