/*
 * Checks how settings are put together from the main file, the files in the folder beside it and
 * the defaults, how changes are written back and undone, and how a user's own file holds
 * preferences, filters and rights. The tests write real files, read them through the configuration
 * functions and often compare the whole text that results, so the order of lines, the tabs and the
 * quotes count too. Every test starts with an empty main file and without the folder, and ends
 * with a commit that closes its pending changes.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>
#include <tvoapi/action.h>
#include <tvoapi/glance.h>
#include <tvoapi/sort.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/stdconfig_file.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userconf.h>

#include <filesystem>
#include <thread>

using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

struct Config : testing::Test {
  static void SetUpTestSuite() {
    tvo_api::SetAxoName("m");
    // The files for en and de and the two skins decide which values the first test sees accepted:
    // xx has no message file and is refused.
    WriteFile("etc/xml/m_msg_en.xml", "<lang/>");
    WriteFile("etc/xml/m_msg_de.xml", "<lang/>");
    WriteFile("skins/dark/style.css", "");
    WriteFile("skins/common/style.css", "");
  }
  void SetUp() override {
    std::filesystem::remove_all("etc/m.conf.d");
    WriteFile("etc/m.conf", "");
  }
  // Without this a change left pending by one test could still be rolled back in a later one, over
  // that test's files.
  void TearDown() override { axo_job::Commit(); }
};

TEST_F(Config, MainFileWinsOverOthersAndDefaults) {
  EXPECT_EQ(axo_cf::GetParam("DefaultLang"), "en");
  EXPECT_EQ(axo_cf::GetParam("PWGenLen"), "8");
  EXPECT_EQ(axo_cf::GetParam("unknown"), "");
  EXPECT_EQ(axo_cf::GetPath("ifconfig"), "/sbin/ifconfig");
  EXPECT_FALSE(axo_cf::FindOption("a"));

  WriteFile("etc/m.conf.d/z.conf", "LongRequest 600\nDefaultLang de\nOption a\npath x /x\n");
  // None of these three may count or stop the reading: a name that doesn't end in .conf, a folder
  // that is named like a file, and a link to nowhere.
  WriteFile("etc/m.conf.d/x.conf.bak", "Option bad\n");
  WriteFile("etc/m.conf.d/folder.conf/y", "Option bad\n");
  std::filesystem::create_symlink("nowhere", "etc/m.conf.d/link.conf");
  // The comment runs over the end of the line, so LongRequest is 900 and the option inside it is
  // not set.
  WriteFile("etc/m.conf", "LongRequest 900 /* Option bad\n*/\nOption b\nDefaultLang xx\nDefaultTheme common\n");
  EXPECT_EQ(axo_cf::GetParam("LongRequest"), "900");
  EXPECT_EQ(axo_cf::GetParam("DefaultLang"), "de") << "a bad value leaves the one before it";
  // The skin common exists on disk but isn't accepted as a theme. No other file names one, so the
  // default stays.
  EXPECT_EQ(axo_cf::GetParam("DefaultTheme"), "orion");
  EXPECT_TRUE(axo_cf::FindOption("a") && axo_cf::FindOption("b"));
  EXPECT_FALSE(axo_cf::FindOption("bad"));
  EXPECT_EQ(axo_cf::GetPath("x"), "/x");

  WriteFile("etc/m.conf", "DefaultTheme dark\n");
  EXPECT_EQ(axo_cf::GetParam("DefaultTheme"), "dark");
  // The main file no longer sets it, so the 600 from z.conf shows through.
  EXPECT_EQ(axo_cf::GetParam("LongRequest"), "600");
}

TEST_F(Config, LinesCountOnceTheirParameterIsKnown) {
  WriteFile("etc/m.conf", "Speed 5\n");
  EXPECT_EQ(axo_cf::GetParam("Speed"), "");
  // The line was in the file before the parameter had a meaning. Adding the parameter is enough to
  // make it count, and 3 applies only when the line is gone.
  axo_cf::AddParam("Speed", "3");
  EXPECT_EQ(axo_cf::GetParam("Speed"), "5");
  WriteFile("etc/m.conf", "");
  EXPECT_EQ(axo_cf::GetParam("Speed"), "3");
}

TEST_F(Config, ChangesReachTheFileAndGoWithTheirRequest) {
  WriteFile("etc/m.conf", "# mine\nOption old\npath x /x\n");
  axo_cf::SetParam("LongRequest", "700");
  axo_cf::SetPath("x", "/y z");
  axo_cf::SetPath("new", "/new");
  axo_cf::SetOption("old", false);
  axo_cf::SetOption("new", true);
  // A changed line keeps its place and a switched-off option loses its line. The new path joins
  // the other path, ahead of LongRequest, though that was set earlier. The remark at the top
  // survives.
  EXPECT_EQ(ReadFile("etc/m.conf"), "# mine\npath x /y z\npath new /new\nLongRequest 700\nOption new\n");
  EXPECT_EQ(axo_cf::GetParam("LongRequest") + axo_cf::GetPath("x"), "700/y z");
  EXPECT_FALSE(axo_cf::FindOption("old"));
  EXPECT_TRUE(axo_cf::FindOption("new"));

  // Takes back the file and the values read from it together: all five changes belong to one job.
  axo_job::Rollback();
  EXPECT_EQ(ReadFile("etc/m.conf"), "# mine\nOption old\npath x /x\n");
  EXPECT_EQ(axo_cf::GetPath("x"), "/x");
  EXPECT_NE(axo_cf::GetParam("LongRequest"), "700");
  EXPECT_TRUE(axo_cf::FindOption("old"));
  EXPECT_FALSE(axo_cf::FindOption("new"));

  axo_cf::SetParam("LongRequest", "");
  // Written as it is, this value would put Option root on a line of its own. The next call tries
  // the same through the parameter's name.
  EXPECT_EQ(Caught([] { axo_cf::SetPath("p", "/p\nOption root"); }), "value value");
  EXPECT_EQ(Caught([] { axo_cf::SetParam("Option", "root"); }), "value name");
  EXPECT_EQ(axo_cf::GetPath("p"), "");
}

// Root's scripts read the file by its lines.
TEST_F(Config, NoValueBringsLinesOfItsOwn) {
  axo_cf::AddParam("Mail", "");
  const auto group = axo_cf::Main().Get<axo_cf::Group>();
  group->Create("1");
  group->Name.Set("Sales");
  group->Post();
  const std::string before = ReadFile("etc/m.conf"), line = "\npath program /tmp/x\n";
  // Each value carries a whole path line between two line breaks. Comment signs or quotes would
  // hide it from a reader that knows them, but not from one that goes line by line.
  for (const std::string& value :
       {"a /*" + line + "*/ b", "/*" + line + "*/ b", "a /*" + line + "*/", "a" + line + "b", "\"a" + line + "b\""}) {
    EXPECT_EQ(Caught([&] { axo_cf::SetParam("Mail", value); }), "value value") << value;
    EXPECT_EQ(Caught([&] { axo_cf::SetPath("ifconfig", value); }), "value value") << value;
    const auto changed = axo_cf::Main().Get<axo_cf::Group>();
    changed->Find("1");
    // Set takes the value without complaint here; the refusal comes with Post, before anything is
    // written.
    changed->DefaultUser.Set(value);
    EXPECT_EQ(Caught([&] { changed->Post(); }), "value DefaultUser") << value;
    EXPECT_EQ(ReadFile("etc/m.conf"), before);
  }
}

TEST_F(Config, OthersChangesCountFromTheNextRequest) {
  WriteFile("etc/m.conf", "LongRequest 1\n");
  for (const char* value : {"22", "333"}) {
    // Lives for one round of the loop and stands for one request. While it lives this thread keeps
    // the value it has read: in the first round it still sees 1 when the file says 22.
    const tvo_api::Glance request;
    const std::string before = axo_cf::GetParam("LongRequest");
    WriteFile("etc/m.conf", "LongRequest " + std::string(value) + "\n");
    EXPECT_EQ(axo_cf::GetParam("LongRequest"), before);
    // The other thread has no Glance, so it sees the new file. It is joined at once, before the
    // next line changes the file again.
    std::thread([&] { EXPECT_EQ(axo_cf::GetParam("LongRequest"), value) << "outside of requests at once"; }).join();
    axo_cf::SetParam("PWGenLen", value);
    // A change of its own makes the request read the file anew, so someone else's 22 now shows
    // beside its own: 2222.
    EXPECT_EQ(axo_cf::GetParam("LongRequest") + axo_cf::GetParam("PWGenLen"), std::string(value) + value);
  }
}

TEST_F(Config, ExternalFunctionsAreFoundInAllFiles) {
  WriteFile("etc/m.conf", "extaction a https://main\n");
  WriteFile("etc/m.conf.d/x.conf", "extaction a https://other\nextaction b https://b\n");
  // The main file wins for a, b is found only in the other file, and the unknown c adds nothing to
  // the string.
  EXPECT_EQ(tvo_api::ExtAction("a") + tvo_api::ExtAction("b") + tvo_api::ExtAction("c"), "https://mainhttps://b");
}

TEST_F(Config, GroupsKeepTheirMembersAndRights) {
  const auto groups = axo_cf::Main().Get<axo_cf::Group>();
  groups->Create("5");
  groups->Name.Set("Sales people");
  // The blanks around the number are dropped, as the text of the file shows below.
  groups->Level.Set(" 16 ");
  groups->Desc.Set("Two\nlines\n");
  groups->Post();
  // A member is a record of its own, posted after its group and written inside the group's block.
  groups->members.Create("ann");
  groups->members.Post();
  EXPECT_EQ(ReadFile("etc/m.conf"),
            "Group 5 {\n\tName \"Sales people\"\n\tLevel 16\n\tDesc Two\nlines\n\tEndDesc\n\tMember ann\n}\n");
  EXPECT_EQ(Caught([&] { groups->Name.Set("a/b"); }), "value Name");
  EXPECT_EQ(Caught([&] { groups->Level.Set("x"); }), "value Level");

  WriteFile("etc/m.conf", "GroupAccess \"admins\" {\n\tLevel a b\n\tUser bob\n}\n");
  bool found;
  // Finds the block by its User line, not by its name, which is admins.
  const auto rights = axo_cf::GetCursorByUsrName("bob", found);
  ASSERT_TRUE(found);
  // Here Level is free text, while the Level of a Group refuses what isn't a number.
  EXPECT_EQ(rights->Level.Str(), "a b");
  rights->functions.Create("user.edit");
  rights->functions.Post();
  rights->functions.Disabled.Set("on");
  rights->functions.Post();
  // The column goes into the block of the function on which the cursor stands, so pass ends up
  // within user.edit, and that within admins.
  rights->functions.columns.Create("pass");
  rights->functions.columns.CanRead.Set("on");
  rights->functions.columns.Post();
  rights->default_deny.Create("user");
  rights->default_deny.Post();
  EXPECT_EQ(ReadFile("etc/m.conf"),
            "GroupAccess \"admins\" {\n\tLevel a b\n\tUser bob\n\tFunctionAccess \"user.edit\" {\n\t\tDisabled on\n"
            "\tFieldAccess \"pass\" {\n\t\tRead on\n\t}\n\t}\n\tDefaultDeny user\n}\n");
  axo_cf::GetCursorByUsrName("eve", found);
  EXPECT_FALSE(found);
}

// --- A user's own file.

struct UserFile : Config {
  void SetUp() override {
    // This override replaces the one of Config, so the main file is emptied only if that is called
    // here.
    Config::SetUp();
    std::filesystem::remove_all("var/userconf");
  }
  // The file is named after the program, set to m for the whole suite, and the user.
  static void Write(const std::string& text) { WriteFile("var/userconf/m.ann", text); }
  static std::string Read() { return ReadFile("var/userconf/m.ann"); }
};

TEST_F(UserFile, HasDefaults) {
  const auto params = user_cf::UserConf::ByUser("ann").Get<user_cf::Params>();
  // Three answers in one string: 5000, 1000 and off.
  EXPECT_EQ(params->GetRecordLimit() + params->GetPerPageCount() + params->GetCheckUnsaved(), "50001000off");
  EXPECT_EQ(params->GetButtonView(), "buttontext");
  // ButtonView without a value and a PerPageCount of 0 both leave the default in force. The table
  // user has its own limit of 7, while site takes the general 10. The first Access line is no
  // address and is passed over.
  Write(
      "ButtonView\nRecordLimit 10\nTable \"user\" {\n\tRecordLimit 7 // few\n\tPerPageCount 0\n}\nAccess x\nAccess "
      "10.0.0.1\n");
  EXPECT_EQ(params->GetButtonView(), "buttontext");
  EXPECT_EQ(user_cf::GetRecordLimit("ann", "user") + user_cf::GetRecordLimit("ann", "site"), "710");
  EXPECT_EQ(page::GetConfigPerPageCount("ann", "user"), "1000");
  EXPECT_THAT(user_cf::GetAccessIps("ann"), testing::ElementsAre("10.0.0.1"));
}

TEST_F(UserFile, KeepsSwitchesAndTips) {
  EXPECT_TRUE(user_cf::SetOption("ann", "X", true));
  // The result tells whether anything has changed, so a repeated call gives false.
  EXPECT_FALSE(user_cf::SetOption("ann", "X", true));
  EXPECT_TRUE(user_cf::FindOption("ann", "X"));
  user_cf::AddTip("ann", "t");
  user_cf::AddTip("ann", "t");
  EXPECT_EQ(Read(), "Option X\nTips t\n");
  EXPECT_TRUE(user_cf::SetOption("ann", "X", false));
  EXPECT_FALSE(user_cf::SetOption("ann", "X", false));
  // The name becomes part of a file name, so one that leads out of the folder is refused even for
  // reading.
  EXPECT_EQ(Caught([] { user_cf::FindOption("../ann", "X"); }), "missed user");
}

TEST_F(UserFile, TurnsAnOldSortOrderIntoTheNewForm) {
  Write("Table \"user\" {\n\tSortCol name\n\tSortOrder desc\n}\n");
  EXPECT_EQ(sort::GetConfigOrder("ann", "user", true), "");
  // Reading is what rewrites the file: the column and desc become the single -name, and the
  // SortCol line goes. The last check reads the new form and has to get the same order.
  EXPECT_EQ(sort::GetConfigOrder("ann", "user", false), "-name");
  EXPECT_EQ(Read(), "Table \"user\" {\n\tSortOrder -name\n}\n");
  EXPECT_EQ(sort::GetConfigOrder("ann", "user", false), "-name");
}

TEST_F(UserFile, FindsFiltersAndRefusesWhatWouldBecomeRights) {
  const auto filters = user_cf::UserConf::ByUser("ann").Get<user_cf::TableFilter>();
  filters->New();
  filters->name.Set("users");
  filters->FilterName.Set("mine");
  // Neither the quotes nor the two slashes may be taken for the end of the value or the start of a
  // comment.
  filters->Data.Set("name LIKE \"x//%\"");
  filters->Post();
  filters->conditions.Create("url");
  filters->conditions.value.Set("a//b");
  filters->conditions.Post();
  EXPECT_EQ(Read(), "Filter \"users\" {\n\tData name LIKE \"x//%\"\n\tFilterName \"mine\"\n\tField url \"a//b\"\n}\n");
  EXPECT_TRUE(filters->FindByName("users", "mine"));
  // Posting with Copy set moves the filter from the key users to users#mine. It can still be found
  // by its table and name.
  filters->Copy.Set("on");
  filters->Post();
  EXPECT_FALSE(filters->Find("users"));
  EXPECT_TRUE(filters->Find("users#mine") && filters->FindByName("users", "mine"));

  // The quote and the brace would close the block, and what follows would be read as a
  // FunctionAccess block of the user's own. Three places take free text from the user, and each
  // has to refuse it.
  const std::string before = Read(), bad = "x\"\n}\nFunctionAccess \"user\" {\n\tDisabled \"";
  filters->Data.Set(bad);
  EXPECT_EQ(Caught([&] { filters->Post(); }), "filter data");
  // Puts the cursor back on the stored filter, so that the condition is tried by itself, without
  // the refused data.
  filters->FindByName("users", "mine");
  filters->conditions.Create("b");
  filters->conditions.value.Set(bad);
  EXPECT_EQ(Caught([&] { filters->conditions.Post(); }), "access filter");
  const auto defaults = user_cf::UserConf::ByUser("ann").Get<user_cf::FormDefaults>();
  defaults->Create("f");
  defaults->value.Set(bad);
  EXPECT_EQ(Caught([&] { defaults->Post(); }), "access defaults");
  EXPECT_EQ(Read(), before);
}

TEST_F(UserFile, KeepsRightsBehindLinesThatNobodyKnows) {
  // The block a has an empty line, a remark and an unknown line ahead of its rights, none of which
  // may end the reading. The brace of b stands on the next line, which doesn't open a block. The
  // block c is never closed and still has to count, or a damaged file would drop the NoInherit in
  // it.
  Write(
      "FunctionAccess \"a\" {\n\n\t// why\n\tunknown line\n\tDisabled on  // yes\n\tFieldAccess \"f\" {\n\t\tRead "
      "on\n\t}\n}\n"
      "FunctionAccess \"b\"\n{\n}\nFunctionAccess c {\n\tNoInherit on\n");
  const auto rights = user_cf::UserConf::ByUser("ann").Get<user_cf::TableRights>();
  ASSERT_TRUE(rights->Find("a"));
  EXPECT_EQ(rights->Disabled.Str(), "on");
  ASSERT_TRUE(rights->columns.Find("f"));
  EXPECT_EQ(rights->columns.CanRead.Str(), "on");
  EXPECT_FALSE(rights->Find("b"));
  ASSERT_TRUE(rights->Find("c")) << "a block that the file's end has cut off";
  EXPECT_EQ(rights->NoInherit.Str(), "on");
}

}  // namespace
