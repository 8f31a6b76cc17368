#include <kit/caught.h>
#include <kit/server.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libsysimage/recipes.h>
#include <tvoapi/tvoapi.h>

#include <filesystem>
#include <thread>

using namespace recipe;
using testkit::Caught;
using testkit::Must;
using testkit::ReadFile;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

const std::string Site = "http://127.0.0.1:8000/";

std::string Script(const std::string& name, const std::string& tags = "unix") {
  return "#!/bin/sh\n# metadata_begin\n# recipe: " + name + "\n# tags: " + tags + "\n# metadata_end\necho " + name +
         "\n";
}

struct Recipes : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    tvo_api::SetAxoName("panvera");
    fs::create_directory("site");
    server_ = std::make_unique<testkit::Server>("python3 -m http.server --bind 127.0.0.1 --directory site 8000", 8000);
  }
  void SetUp() override {
    Secluded::SetUp();
    Must("rm -rf site/* src recipes etc && mkdir -p recipes etc");
    WriteFile("src/main.sh", Script("hello"));
    WriteFile("src/plain.sh", "echo\n");
    WriteFile("src/below/deep.sh", Script("deep"));
    Must("ln -s /etc/shadow src/shadow && ln -s main.sh src/link.sh && ln -s ../../local/own.ps1 src/own");
    Must("tar -C src -czf site/a:b.tar.gz .");
    WriteFile("etc/ostemplates.conf", "Repo recipes m1 " + Site + "a:b.tar.gz\n");
  }
  void TearDown() override { axo_job::Rollback(); }

  const std::string dir = testkit::WorkDir() + "/recipes";
  Manage recipes{"panvera", dir};
};

std::string Names(const RecipeList& list) {
  std::string names;
  for (const auto& [id, info] : list) names += id + "=" + info.name + " ";
  return names;
}

TEST_F(Recipes, ComeFromArchivesAndFromHere) {
  WriteFile(dir + "/local/own.ps1", Script("hello", "windows"));
  RecipeList list;
  StringSet failed;
  EXPECT_TRUE(recipes.List(list, &failed));
  EXPECT_EQ(Names(list), "#local__own.ps1=hello m1__main.sh=hello ");
  EXPECT_EQ(list["#local__own.ps1"].method + list["m1__main.sh"].method, "winrmssh");
  EXPECT_EQ(fs::status(dir + "/repo/m1").permissions(), fs::perms(0700)) << "programs in it may run as root";

  EXPECT_EQ(recipes.GetById("m1__main.sh", true)->content, Script("hello"));
  EXPECT_EQ(recipes.GetById("m1__link.sh", false)->name, "hello");
  EXPECT_EQ(recipes.GetById("m1__plain.sh", false)->name, "");
  EXPECT_FALSE(recipes.Exists("m1__plain.sh"));
  EXPECT_TRUE(recipes.Exists("m1__main.sh"));
  for (const char* id : {"m1__shadow", "m1__below", "m1__none", "m1", "", "..__metadata.xml", "m1__../m1/main.sh",
                         "m1__own", "m2__main.sh"})
    EXPECT_EQ(Caught([&] { recipes.GetById(id, true); }), "read file") << id;

  EXPECT_EQ(recipes.FindByName("hello", {"unix", "windows"}, false)->id, "#local__own.ps1");
  EXPECT_EQ(recipes.FindByName("hello", {"unix"}, true)->content, Script("hello"));
  EXPECT_FALSE(recipes.FindByName("hello", {}, false));

  recipes.SetOwner("m1__main.sh", "ann");
  EXPECT_TRUE(recipes.Delete("m1__main.sh"));
  EXPECT_FALSE(recipes.Exists("m1__main.sh"));
  EXPECT_EQ(Caught([&] { recipes.Delete("m1__main.sh"); }), "read file");
}

TEST_F(Recipes, StayWhenTheirRepositoryFails) {
  WriteFile("etc/ostemplates.conf", "Repo recipes m1 " + Site + "a:b.tar.gz\nRepo recipes m2 " + Site + "b.tar.gz\n");
  fs::copy("site/a:b.tar.gz", "site/b.tar.gz");
  EXPECT_TRUE(RecipeRepo().UpdateCache(dir + "/repo", false, nullptr));
  WriteFile("site/a:b.tar.gz", "no archive");
  WriteFile("src/new.sh", Script("new"));
  Must("tar -C src -czf site/b.tar.gz ./new.sh");
  StringSet failed;
  EXPECT_FALSE(RecipeRepo().UpdateCache(dir + "/repo", false, &failed));
  EXPECT_EQ(failed, StringSet{"m1"});
  RecipeList list;
  EXPECT_TRUE(recipes.List(list, nullptr));
  EXPECT_EQ(Names(list), "m1__main.sh=hello m2__new.sh=new ");
  EXPECT_EQ(testkit::Shell("ls " + dir + "/repo").text, "Veltrano\nm1\nm2\n");
}

TEST_F(Recipes, KeepTheirOwnersAndAccess) {
  const std::string id = "#local__it's \"one\".sh", path = dir + "/metadata.xml";
  auto info = std::make_shared<RecipeInfo>();
  info->id = id;
  const auto known = [&] {
    info->owner = "";
    info->access = AccessLevel::Any;
    recipes.ApplyLocalParams(info);
    return info->owner + " " + AccessLevelToStr(info->access);
  };
  WriteFile(path, "");
  recipes.SetOwner(id, "ann");
  recipes.SetOwner(id, "bob");
  recipes.SetAccessLevel(id, AccessLevel::Admin);
  EXPECT_EQ(known(), "bob admin");
  axo_job::Commit();

  recipes.SetAccessLevel(id, AccessLevel::None);
  recipes.DeleteLocalParams(id);
  EXPECT_EQ(known(), " any");
  // Meanwhile others write too.
  std::thread other([&] {
    Manage("panvera", dir).SetOwner("other", "eve");
    axo_job::Commit();
  });
  other.join();
  axo_job::Rollback();
  EXPECT_EQ(known(), "bob admin") << "the request failed";
  info->id = "other";
  EXPECT_EQ(known(), "eve any");

  const std::string before = ReadFile(path);
  recipes.DeleteLocalParams("none");
  EXPECT_EQ(ReadFile(path), before);
  EXPECT_EQ(StrToAccessLevel("ANY"), AccessLevel::None);
  EXPECT_EQ(StrToAccessLevel(""), AccessLevel::Any);
}

TEST(RecipeFile, HasItsHeadInComments) {
  const std::string long_line(16383, '#');
  const struct {
    std::string text;
    const char *full_name, *tags;
  } cases[] = {
      {"#!/bin/sh\n # metadata_begin\r\n# recipe: a: b \r\n# tags: unix, linux,,debian\n#\ncode\n# tags:web\n# author: "
       "me\n"
       "#revision:2\n#metadata_end\n# recipe: no\n",
       "a: b rev.2 []", "debian,linux,unix,web"},
      {"REM metadata_begin\nREM recipe: x\nREM recipe: build\nREM metadata_end", "build []", ""},
      {"# recipe: x\n", " []", ""},
      {"# metadata_begin\n" + long_line + "\n# recipe: x\n", "x []", ""},
      {"# metadata_begin\n" + long_line + "#\n# recipe: x\n", " []", ""},
  };
  for (const auto& c : cases) {
    WriteFile("r.sh", c.text);
    RecipeInfo info;
    info.path = "r.sh";
    ParseFile(info);
    EXPECT_EQ(info.FullName(), c.full_name) << c.text.substr(0, 100);
    EXPECT_EQ(str::Join(info.tags, ","), c.tags);
  }
  RecipeInfo info;
  info.content = " # metadata_begin\n# metadata_begin\n# recipe: x\r\n# description_en: Text\n# description_: none";
  Manage("", "").ParseContent(info);
  EXPECT_EQ(info.name + info.descriptions["en"] + info.descriptions[""], "xTextnone");
}

TEST(RecipeFile, ShowsTheEndOfItsOutput) {
  EXPECT_EQ(TruncateOutput(std::string(5120, 'a')).size(), 5120u);
  EXPECT_EQ(TruncateOutput("x" + std::string(5120, 'a')), std::string(5120, 'a'));
  EXPECT_EQ(TruncateOutput("a\tb\r\nc\x7f\xe2\x82\xac d\xc3"), "ab\nc d");
}

}  // namespace
