#include <kit/caught.h>
#include <kit/server.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libsysimage/ostemplates.h>

#include <filesystem>

using namespace ostemplate;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

const std::string Site = "http://127.0.0.1:8000/";

std::string Offer(const std::string& name, const std::string& more = {}) {
  return "<elem><osname>" + name + "</osname><support><elem version='5.0'>PanVera</elem></support>" + more + "</elem>";
}

struct Templates : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    fs::create_directory("site");
    server_ = std::make_unique<testkit::Server>("python3 -m http.server --bind 127.0.0.1 --directory site 8000", 8000);
  }
  void SetUp() override {
    Secluded::SetUp();
    testkit::Must("rm -rf site/* etc var templates && mkdir -p etc var tmp templates");
    WriteFile("site/main/metadata.xml", "<doc>" + Offer("Debian-12") + "</doc>");
  }
  void TearDown() override { axo_job::Rollback(); }

  const std::string dir = testkit::WorkDir() + "/templates", main = Site + "main";
  const Manage templates{"panvera", "5.275.0", dir, main};
};

std::string Names(const OsInfoMap& map) {
  std::string names;
  for (const auto& [id, info] : map) names += id + (info.installed ? "+ " : " ");
  return names;
}

TEST_F(Templates, KeepsRepositoriesInOneFile) {
  WriteFile("etc/ostemplates.conf",
            "# ours\nRepo recipes r1 http://r/\nRepo ostemplates m1 http://a/\nRepo ostemplates m1 http://b/\n");
  OstRepo repos(main);
  EXPECT_EQ(repos.repos.size(), 2u);
  EXPECT_TRUE(repos.repos.at("Veltrano").builtin);
  EXPECT_EQ(repos.GetLocation("m1"), "http://b/");
  EXPECT_EQ(repos.GetID(main), "Veltrano");
  EXPECT_EQ(repos.GetID("http://a/"), "");
  EXPECT_FALSE(repos.Delete("Veltrano"));

  repos.Set("m2", "http://c/");
  repos.Set("Veltrano", "http://d/");
  EXPECT_EQ(OstRepo(main).GetLocation("m2"), "http://c/");
  EXPECT_FALSE(OstRepo(main).repos.at("Veltrano").builtin);
  EXPECT_TRUE(repos.Delete("m2"));
  EXPECT_FALSE(OstRepo(main).Exists("m2"));
  EXPECT_EQ(Caught([&] { repos.Set("m3", "http://e/ x # y"); }).substr(0, 5), "value");
  axo_job::Rollback();
  EXPECT_FALSE(OstRepo(main).Exists("m3"));
  EXPECT_TRUE(OstRepo(main).repos.at("Veltrano").builtin) << "the request failed";
}

TEST_F(Templates, FetchesIndexesAndKeepsTheGoodOnes) {
  WriteFile("etc/ostemplates.conf", "Repo ostemplates bad " + Site + "bad\nRepo ostemplates none " + Site + "none\n");
  WriteFile("site/bad/metadata.xml", "<doc>" + Offer("Old") + "</doc>");
  OstRepo repos(main);
  StringSet failed;
  EXPECT_FALSE(repos.UpdateCache("", true, &failed));
  EXPECT_EQ(failed, StringSet{"none"});
  EXPECT_EQ(axo_xml::XmlFile(GetCacheFile("Veltrano")).GetRoot().GetProp("url"), main + "/metadata.xml");

  WriteFile("site/bad/metadata.xml", "<doc>");
  WriteFile("site/main/metadata.xml", "<doc>" + Offer("New") + "</doc>");
  EXPECT_TRUE(repos.UpdateCache("", false, &failed)) << "not again within ten minutes";
  EXPECT_FALSE(repos.UpdateCache("", true, &failed));
  EXPECT_EQ(failed, (StringSet{"bad", "none"}));
  OsInfoMap offers;
  failed.clear();
  EXPECT_FALSE(templates.GetTemplates(offers, &failed));
  EXPECT_EQ(Names(offers), "Veltrano__New bad__Old ");
  EXPECT_EQ(failed, StringSet{"none"});
  EXPECT_EQ(testkit::Shell("find var -name 'metadata.xml?*'").text, "");
  // The built-in one offers nothing until it has an address.
  failed.clear();
  OstRepo("").UpdateCache("", true, &failed);
  EXPECT_EQ(failed, (StringSet{"bad", "none"}));
}

TEST_F(Templates, ListsWhatIsOfferedAndInstalled) {
  const std::string time = "<utcmtime>2026-01-02 03:04:05</utcmtime><description>offer</description>";
  WriteFile("site/main/metadata.xml", "<doc>" + Offer("a", time) + Offer("b", time) +
                                          Offer("c", "<utcmtime>x</utcmtime>") + Offer("../../x") + Offer("x\ny") +
                                          "<elem><osname>other</osname></elem></doc>");
  const auto install = [&](const std::string& name, const std::string& more) {
    WriteFile(dir + "/" + name + "/metainfo.xml", Offer("copy", more));
  };
  install("Veltrano__a", "<install_result> OK </install_result><date>2026-01-02 03:04:04</date><hddraid>1</hddraid>");
  install("Veltrano__b", "<install_result>0</install_result><date>2026-01-02 03:04:05</date>");
  install("Veltrano__c", "<install_result>0</install_result><date>2026-01-02 03:04:05</date>");
  install("own", "<install_result>ok</install_result>");
  install("broken", "<install_result type='fetch_failed'>1</install_result>");
  WriteFile(dir + "/own/restrict", "");
  WriteFile(dir + "/bad/metainfo.xml", "<doc>");
  WriteFile(dir + "/file", "");

  OsInfoMap all, failed;
  EXPECT_TRUE(templates.GetTemplates(all, nullptr));
  EXPECT_EQ(Names(all), "Veltrano__a+ Veltrano__b+ Veltrano__c+ own+ ");
  const OsMetaInfo &a = all["Veltrano__a"], &own = all["own"];
  EXPECT_TRUE(a.updateable);
  EXPECT_EQ(a.osname + " " + a.GetDesc("") + " " + a.hddraid, "a offer 1");
  EXPECT_FALSE(all["Veltrano__b"].updateable);
  EXPECT_TRUE(own.restrict);
  EXPECT_FALSE(own.autoupdate);
  EXPECT_EQ(own.repo, "");
  templates.GetInstalledTemplates(failed, true);
  EXPECT_EQ(Names(failed), "broken ");
  EXPECT_EQ(failed["broken"].install_result_type, "fetch_failed");

  EXPECT_EQ(templates.GetOsInfoFromCache("Veltrano__a").osname, "a");
  for (const char* id : {"Veltrano__other", "Veltrano", "none__a"})
    EXPECT_EQ(Caught([&] { templates.GetOsInfoFromCache(id); }), "missed ostemplate") << id;
  fs::remove(GetCacheFile("Veltrano"));
  EXPECT_EQ(Caught([&] { templates.GetOsInfoFromCache("Veltrano__a"); }), "ostemplate load_repo");

  for (const char* name : {"", ".", "..", "../templates", "own/"})
    EXPECT_EQ(Caught([&] { templates.Remove(name); }), "access file") << name;
  EXPECT_EQ(Caught([&] { Manage("panvera", "1", dir + "/", main).Remove("own"); }), "access file");
  templates.Remove("own");
  EXPECT_FALSE(fs::exists(dir + "/own"));
}

TEST_F(Templates, InstallsWhenTheRequestSucceeds) {
  const OsMetaInfo offer = templates.GetOsInfoFromCache("Veltrano__Debian-12");
  const auto task = [] { return axo_task::TaskInfoFile("sbin/imgdeploy", "Veltrano__Debian-12", "IMGDEPLOY"); };
  templates.Install(offer);
  axo_job::Rollback();
  EXPECT_FALSE(fs::exists(task()));
  templates.Install(offer);
  axo_job::Commit();
  EXPECT_THAT(ReadFile(task()), testing::HasSubstr("\n-m\npanvera\n-v\n5.275.0\n-i\nVeltrano__Debian-12\n-t\n" + dir +
                                                   "\n-d\nvar/.oscache/Veltrano/metadata.xml"));

  OsMetaInfo stranger = offer;
  stranger.repo = "none";
  EXPECT_EQ(Caught([&] { templates.Install(stranger); }), "missed quimbar_repo");
  EXPECT_EQ(Caught([&] { Manage("panvera", "1", "", main).Install(offer); }), "config path");
}

TEST_F(Templates, LetsAdministratorsSetMacros) {
  const std::string path = dir + "/t/templatemacros.values";
  WriteFile(dir + "/t/metainfo.xml", R"(<doc><macro>
<elem name="b" axo="other">no</elem><elem name="b" axo="x PANVERA" readonly="yes">first</elem><elem name="b">second</elem>
<elem name="a"><msg lang="en">Text</msg></elem><elem name="c" oninstall="yes">c</elem></macro></doc>)");
  EXPECT_TRUE(templates.SetOsTemplateMacroValue("t", "b", " two words "));
  EXPECT_TRUE(templates.SetOsTemplateMacroValue("t", "a", ""));
  EXPECT_EQ(ReadFile(path), "a\t\nb\ttwo words");
  TemplateMacroMap macros;
  templates.GetOsTemplateMacros("t", macros);
  EXPECT_EQ(macros.size(), 3u);
  EXPECT_TRUE(macros["a"].custom && macros["a"].value.empty());
  EXPECT_EQ(macros["a"].description_xml.GetNode("/doc/msg").Str(), "Text");
  EXPECT_TRUE(macros["b"].readonly && macros["c"].oninstall && !macros["c"].custom);
  axo_job::Commit();

  templates.ResetOsTemplateMacroValue("t", "b");
  StringMap values;
  templates.GetOsTemplateMacros("t", values);
  EXPECT_EQ(values, (StringMap{{"a", ""}, {"b", "first"}}));
  axo_job::Rollback();
  values.clear();
  templates.GetOsTemplateMacros("t", values);
  EXPECT_EQ(values["b"], "two words");

  EXPECT_EQ(Caught([&] { templates.SetOsTemplateMacroValue("t", "a", "1\nb\t2"); }), "value value");
  for (const char* name : {"..", "", "none", "../templates/t"})
    EXPECT_FALSE(templates.SetOsTemplateMacroValue(name, "a", "1")) << name;
}

TEST(OsTemplate, KnowsVersions) {
  const struct {
    const char *text, *kept;
    int number;
  } cases[] = {{"5.69.1", "5.69.1", 569001}, {"5.275.0-beta", "5.275.0", 775000}, {"beta", "", 0}};
  for (const auto& c : cases) {
    const AxoVersion version(c.text);
    EXPECT_EQ(version.Str(), c.kept);
    EXPECT_EQ(static_cast<bool>(version), c.number != 0);
  }
  EXPECT_TRUE(AxoVersion("5.69") > AxoVersion("5.8.999") && AxoVersion("5.69") <= AxoVersion("5.69.0"));
}

TEST(OsTemplate, ReadsDescriptions) {
  const auto fill = [](const std::string& version, const std::string& text) {
    OsMetaInfo info;
    Manage("PanVera", version, "", "").FillMetaInfo(axo_xml::XmlString("<doc>" + text + "</doc>").GetRoot(), info);
    return info;
  };
  const OsMetaInfo full =
      fill("5.275.0", R"(<osname>x</osname><sshpublickey base64="yes">Yes</sshpublickey><macro>no</macro>
<tags> web ,, mail,db</tags><support><elem>Other</elem><elem version="7.0">panvera</elem></support>
<description lang="en">one</description><description lang="en">two</description>)");
  EXPECT_EQ(full.osname, "x");
  EXPECT_TRUE(full.macro && !full.loaderefi64 && !full.sshpublickey && full.sshpublickey_base64);
  EXPECT_EQ(full.tags, (StringSet{"db", "mail", "web"}));
  EXPECT_EQ(full.support, (StringSet{"other", "panvera"}));
  EXPECT_EQ(full.GetDesc("de") + full.GetDesc(""), "twotwo");
  EXPECT_TRUE(full.compatible);
  EXPECT_FALSE(full.version_ok) << "5.275 is older than 7.0";
  EXPECT_EQ(full.version, "7.0");
  const OsMetaInfo unknown = fill("beta", "<support><elem version='7.0'>panvera</elem></support>");
  EXPECT_TRUE(unknown.compatible && unknown.version_ok && unknown.version.empty());
  EXPECT_FALSE(fill("5", "<support><elem> panvera</elem></support>").compatible);

  EXPECT_EQ(OsKey2OsName("a__b__c", true), "b__c (a)");
  EXPECT_EQ(OsKey2OsName("a__b__c", false) + OsKey2OsName("Debian", true), "b__cDebian");
}

TEST(OsTemplate, TellsInstallersWhatTheyNeed) {
  WriteFile("tpl/t1/metainfo.xml",
            R"(<doc><image>disk.img</image><kernel>a</kernel><kernel>/../abs/./x</kernel><initrd/>
<rebootcount>3 times</rebootcount><observe><osinstalltimeout>600</osinstalltimeout></observe><tempipv4>YES</tempipv4>
<sshpublickey base64="yes">yes</sshpublickey><tags>a,b</tags><tags>b,c</tags><limit><elem name="mem">1</elem></limit>
<externals><elem><url>u1</url></elem><elem><url>u2</url></elem></externals><description lang="de">Text</description></doc>)");
  const OSTInfo info("/" + testkit::WorkDir() + "/tpl", "t1");
  const std::string dir = testkit::WorkDir() + "/tpl/t1";
  EXPECT_EQ(info.image, dir + "/disk.img");
  EXPECT_EQ(info.kernel, dir + "/abs/x");
  EXPECT_EQ(info.initrd, dir);
  EXPECT_EQ(info.sharedir, "");
  EXPECT_EQ(info.rebootcount, 3);
  EXPECT_EQ(info.osinstalltimeout, 600);
  EXPECT_EQ(info.cfgrequesttimeout, 0);
  EXPECT_TRUE(info.sshpublickey && info.sshpublickey_base64 && !info.tempipv4);
  EXPECT_EQ(info.tags, (StringSet{"a", "b", "c"}));
  EXPECT_EQ(info.Limit("mem") + info.Limit("cpu"), "1");
  EXPECT_EQ(info.ExternalUrl(), (StringVector{"u1", "u2"}));
  EXPECT_EQ(info.Description("de") + info.Description("en"), "Text");
  EXPECT_TRUE(info.HasDescription("de") && !info.HasLimit("cpu"));

  const struct {
    const char *text, *error;
  } cases[] = {{"", "metainfo_no_data "},
               {"<doc/>", "metainfo_no_data "},
               {"<doc>", "metainfo_parse_error "},
               {"<doc>\n</doc>", "nothing"}};
  for (const auto& c : cases) {
    WriteFile("tpl/t2/metainfo.xml", c.text);
    EXPECT_EQ(Caught([] { OSTInfo("tpl", "t2"); }), c.error) << c.text;
  }
  EXPECT_EQ(Caught([] { OSTInfo("tpl", "none"); }), "metainfo_parse_error ");
}

}  // namespace
