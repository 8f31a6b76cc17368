#include <kit/testkit.h>
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <tvoapi/convert.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <filesystem>

using namespace tvo_api;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

const std::string Pages = "var/.xmlcache/panvera/";

/// Pages as the installer leaves them; the installer itself only notes how it was called.
class PageCache : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    std::filesystem::create_directory("var");
    std::filesystem::create_directory_symlink(testkit::PanelDir() + "/xmlschema", "xmlschema");
    WriteFile("sbin/xmlinstall", "#!/bin/sh\necho \"$@\" >> calls\n");
    std::filesystem::permissions("sbin/xmlinstall", std::filesystem::perms(0755));
    for (const char* lang : {"de", "en", "fr"})
      WriteFile("etc/xml/panvera_msg_" + std::string(lang) + ".xml", "<axodata/>");
    WriteFile("etc/access.lang", "deny de panvera\n");
    SetAxoName("panvera");
    AddFeature("mail");
  }
};

std::string Texts(const axo_xml::Xml& messages) {
  std::string texts;
  for (const auto& msg : messages.GetNodes("/messages/msg"))
    texts += msg.GetProp("name") + "=" + msg.Str() + (msg.GetProp("added").empty() ? "" : "!") + ";";
  return texts;
}

TEST_F(PageCache, SettlesFeaturesAndIncludes) {
  WriteFile(Pages + "base.xml",
            "<metadata type='form'><include name='site.edit'/><form><field name='old'/></form></metadata>");
  WriteFile(
      Pages + "site.edit.xml",
      "<metadata level='admin+'><include name='base'/><form><field name='box' if='mail'/><field name='dns' if='dns'/>"
      "<field name='any' if=''/></form></metadata>");
  for (int round = 0; round < 2; ++round) {
    const auto page = GetMetadata("site.edit");
    EXPECT_EQ(page.GetRoot().GetProp("type"), "form") << "from the page that it builds upon";
    EXPECT_EQ(page.GetNodes("//field").size(), 3u) << page.Str();
    EXPECT_FALSE(page.GetNode("//field[@name='dns']"));
    page.GetRoot().SetProp("type", "mine");  // a copy: others don't see that
  }
  EXPECT_EQ(GetMetadataLevel("site.edit"), "admin+");
  EXPECT_FALSE(GetMetadata("missing").GetNode("/metadata"));

  AddFeature("dns");
  EXPECT_TRUE(GetMetadata("site.edit").GetNode("//field[@name='dns']")) << "a new feature counts at once";
}

TEST_F(PageCache, ServesPagesThatItCannotKeep) {
  WriteFile(Pages + "hen.xml", "<metadata><include name='egg'/><form><field name='hen'/></form></metadata>");
  WriteFile(Pages + "egg.xml", "<metadata><include name='hen'/><form><field name='egg'/></form></metadata>");
  GetMetadata("missing");
  std::filesystem::rename(Pages + "checked", "checked");
  EXPECT_EQ(GetMetadata("hen").GetNodes("//field").size(), 2u);
  std::filesystem::rename("checked", Pages + "checked");
}

TEST_F(PageCache, StaysInItsFolder) {
  WriteFile("var/.xmlcache/secret.xml", "<metadata level='all'/>");
  WriteFile("var/.xmlcache/secret.msg.en.xml", "<messages><msg name='key'>42</msg></messages>");
  EXPECT_FALSE(GetMetadata("../secret").GetNode("/metadata"));
  EXPECT_EQ(GetMetadataLevel("../secret"), "");
  EXPECT_EQ(Texts(GetMessages("en", "../secret")), "");
  EXPECT_FALSE(std::filesystem::exists(Pages + "secret.msg.en.xml"));
}

TEST_F(PageCache, GivesEachLevelItsMenu) {
  WriteFile(Pages + "mainmenu.xml",
            "<mainmenu><mainmenu level='admin+'><node name='system'><node name='log'/></node></mainmenu>"
            "<mainmenu level='user+'><node name='mine'><node name='site'/><node name='users' level='admin+'/>"
            "<node name='fax' if='fax'/></node></mainmenu></mainmenu>");
  const auto names = [](int level) {
    std::string all;
    for (const auto& node : GetMenu(level).GetNodes("/mainmenu/node/node")) all += node.GetProp("name") + " ";
    return all;
  };
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(names(16), "site ");
    EXPECT_EQ(names(29), "log site users ");
  }
}

TEST_F(PageCache, FindsTheTextsThatAPageLeavesToOthers) {
  WriteFile(Pages + "box.xml",
            "<metadata type='list'><toolbar><toolbtn name='drop' func='box.drop' type='group'/></toolbar><coldata>"
            "<col name='name'/><col name='state'><xprop name='on' value='yes' type='group' func='box.drop'/></col>"
            "</coldata></metadata>");
  WriteFile(
      Pages + "box.edit.xml",
      "<metadata type='form'><form><field name='name'><select name='kind'/></field><field name='quiet' noname='yes'/>"
      "<field name='time'><period name='when'/></field></form></metadata>");
  WriteFile(Pages + "common.msg.en.xml",
            "<messages><msg name='name'>Name</msg><msg name='periodstart'>From</msg><msg name='quiet'>No</msg>"
            "<msg name='msg_confirm_drop'>Sure?</msg></messages>");
  WriteFile(
      Pages + "box.msg.en.xml",
      "<messages name='box'><msg name='title'>Boxes</msg><msg name='kind_a'>A</msg><msg name='hint_drop'>Goes</msg>"
      "</messages>");
  WriteFile(Pages + "box.edit.msg.en.xml", "<messages name='box.edit'><msg name='title'>Box</msg></messages>");

  const std::string list = Texts(GetMessages("en", "box"));
  for (const char* text :
       {"name=Name!;", "msg_confirm_drop=Sure?!;", "msg_confirm_on_yes=Sure?!;", "hint_p_on_yes=Goes!;"})
    EXPECT_THAT(list, testing::HasSubstr(text));
  EXPECT_EQ(Texts(GetMessages("en", "box.edit")), "title=Box;kind_a=A;name=Name!;periodstart=From!;whenstart=From!;");

  Messages texts("en", "box.edit", true);
  EXPECT_EQ(texts.Load("common").Msg("quiet") + texts.Msg("title") + texts.Msg("none"), "NoBox");
}

TEST_F(PageCache, InstallsEachLanguageOnce) {
  StringSet langs;
  GetLangs(langs);
  EXPECT_EQ(langs, (StringSet{"en", "fr"}));
  GetAllLangs(langs);
  EXPECT_EQ(langs, (StringSet{"de", "en", "fr"}));
  GetMessages("en", "box");
  GetMessages("xx", "box");
  GetMessages("xx", "box");
  GetMessages("fr", "box");
  ClearMessagesCache();
  GetMessages("fr", "box");
  const std::string calls = ReadFile("calls");
  const std::string pages = "--manager panvera --meta-cache --apply\n", text = "--manager panvera --lang-cache ";
  EXPECT_TRUE(calls.starts_with(pages)) << calls;
  EXPECT_EQ(calls.find(pages, 1), std::string::npos) << calls;
  EXPECT_TRUE(calls.ends_with(text + "en --base en --apply\n" + text + "fr --base en --apply\n" + text +
                              "fr --base en --apply\n"))
      << calls;
}

TEST_F(PageCache, GivesValuesAsPeopleReadThem) {
  const struct {
    const char *converter, *stored, *shown;
  } shown[] = {{"bytes", "", "0 B"},
               {"bytes", "1000", "1000 B"},
               {"abytes", "1001", "0.98 KiB"},
               {"bytes", "1024", "1 KiB"},
               {"bytes", "1048575", "1.00 MiB"},
               {"bytes", "1125899906842624", "1024 TiB"},
               {"bytes", "-5000", "-5000 B"},
               {"bytes", "12 GB", "12 GB"},
               {"amper", "999999", "1000.00 A"},
               {"watthour", "1234567", "1.23 MW⋅h"},
               {"money", "1234567.5 USD", "1 234 567.50 USD"},
               {"money", "-123456", "-123 456.00"},
               {"money", "12.129", "12.12"},
               {"money", "", ".00"},
               {"punycode", "xn--mnchen-3ya.de  me@xn--mnchen-3ya.de", "münchen.de me@münchen.de"},
               {"date", "2024-03-05 14:07:33", "05 March 2024 14:07"},
               {"short_date", "2024-13-05", "05 13 2024"},
               {"human_date", "2024-03-05 14:07:33", "05 March 2024 14:07"},
               {"Date", "2024", "2024"}};
  WriteFile(Pages + "convert_date.msg.en.xml",
            "<messages><msg name='month_03'>March</msg><msg name='today'>today</msg></messages>");
  for (const auto& [name, stored, text] : shown) EXPECT_EQ(GetConverter(name, "en")->Decode(stored), text) << stored;
  EXPECT_EQ(GetConverter("human_date", "en")->Decode(axo_date::Date().AsDate() + " 10:20:30"), "today 10:20");

  const struct {
    const char *converter, *shown, *stored;
  } given[] = {{"bytes", "1.5 kib", "1536"},
               {"bytes", "-1 KiB", "-1024"},
               {"bytes", "1.5", "1.5"},
               {"bytes", "2 MB", "2 MB"},
               {"bytes", "99999999999 TiB", "9223372036854775807"},
               {"bps", "1.5 mbit/s", "1500000"},
               {"money", "1 234.50", "1234.50"},
               {"money", "12.50 USD", "12.50 USD"},
               {"punycode", "me@münchen.de", "me@xn--mnchen-3ya.de"}};
  for (const auto& [name, text, stored] : given) EXPECT_EQ(GetConverter(name, "en")->Encode(text), stored) << text;
  EXPECT_THROW(GetConverter("date", "en")->Encode("05 March"), axo_err::Value);
}

}  // namespace
