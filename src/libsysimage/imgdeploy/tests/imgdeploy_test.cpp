#include <kit/server.h>
#include <libsysimage/ostemplates.h>

#include <filesystem>

using namespace ostemplate;
using testkit::Must;
using testkit::ReadFile;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

const std::string Site = "http://127.0.0.1:8000";
const std::string Id = "Veltrano__Debian-12";

// An installation of its own, and a repository with one template.
struct ImgDeploy : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    Must("mkdir -p site bin sbin etc var tmp && cp " + testkit::PanelDir() + "/bin/launcher bin/ && ln -s " +
         testkit::PanelDir() + "/lib lib && ln -s ../bin/launcher sbin/imgdeploy");
    server_ = std::make_unique<testkit::Server>("python3 -m http.server --bind 127.0.0.1 --directory site 8000", 8000);
  }
  void SetUp() override {
    Secluded::SetUp();
    Must("rm -rf site/* src templates var/.oscache && mkdir src");
    WriteFile("src/disk", "old");
    Offer("2026-01-02 03:04:05");
  }

  void Offer(const std::string& time, const std::string& file = "d 12.tar.gz") {
    WriteFile("site/metadata.xml", "<doc><elem><osname>Debian-12</osname><filename>" + file + "</filename><utcmtime>" +
                                       time + "</utcmtime><support><elem version='5.0'>panvera</elem></support>" +
                                       "<description lang='en'>offer</description></elem></doc>");
    Must("tar -C src -czf 'site/d 12.tar.gz' .");
    ASSERT_TRUE(OstRepo(Site).UpdateCache("", true, nullptr));
  }
  testkit::Output Install() {
    return testkit::Shell("sbin/imgdeploy -m panvera -v 5.275.0 -i " + Id + " -t " + dir + " -d " +
                          GetCacheFile("Veltrano"));
  }
  OsMetaInfo Known() {
    OsInfoMap map;
    templates.GetTemplates(map, nullptr);
    return map[Id];
  }

  const std::string dir = testkit::WorkDir() + "/templates", place = dir + "/" + Id;
  const Manage templates{"panvera", "5.275.0", dir, Site};
};

TEST_F(ImgDeploy, InstallsAndUpdatesOnce) {
  auto done = Install();
  ASSERT_EQ(done.code, 0) << done.text << testkit::Shell("tail -20 var/*.log").text;
  EXPECT_EQ(ReadFile(place + "/disk"), "old");
  OsMetaInfo info = Known();
  EXPECT_TRUE(info.installed && !info.updateable && !info.autoupdate);
  EXPECT_EQ(info.install_result, "ok");
  EXPECT_EQ(fs::status(place).permissions(), fs::perms(0700));

  // The new archive brings a description, and files that are none of its business.
  WriteFile(place + "/autoupdate", "");
  WriteFile(place + "/templatemacros.values", "a\t1");
  WriteFile("src/disk", "new");
  WriteFile("src/restrict", "");
  WriteFile("src/metainfo.xml",
            "<doc><osname>x</osname><date>1999-01-01</date><macro><elem name='a'>0</elem></macro></doc>");
  Must("ln -s /etc/shadow src/templatemacros.values");
  Offer("2026-01-03 03:04:05");
  EXPECT_TRUE(Known().updateable);
  done = Install();
  ASSERT_EQ(done.code, 0) << done.text;
  info = Known();
  EXPECT_TRUE(info.installed && !info.updateable && info.autoupdate && !info.restrict && info.macro);
  EXPECT_EQ(ReadFile(place + "/disk"), "new");
  StringMap macros;
  templates.GetOsTemplateMacros(Id, macros);
  EXPECT_EQ(macros, (StringMap{{"a", "1"}}));
  EXPECT_EQ(testkit::Shell("ls -A templates").text, Id + "\n");
}

TEST_F(ImgDeploy, TellsWhyItFailed) {
  const auto failed = [&] {
    OsInfoMap map;
    templates.GetInstalledTemplates(map, true);
    return map[Id].install_result_type;
  };
  Offer("2026-01-02 03:04:05", "none.tar.gz");
  auto done = Install();
  EXPECT_NE(done.code, 0);
  EXPECT_EQ(done.text, "Its archive can't be fetched from " + Site + "/none%2Etar%2Egz\n");
  EXPECT_EQ(failed(), "fetch_failed");

  WriteFile("site/bad.tar", "no archive");
  Offer("2026-01-02 03:04:05", "bad.tar");
  EXPECT_NE(Install().code, 0);
  EXPECT_EQ(failed(), "extract_failed");
  Offer("2026-01-02 03:04:05", "../bad.tar");
  EXPECT_NE(Install().code, 0);
  EXPECT_EQ(failed(), "fetch_failed");

  // A small archive can hold more than the disk.
  Must("rm -r templates/* && mount -t tmpfs -o size=30m none templates && truncate -s 100M src/disk");
  Offer("2026-01-02 03:04:05");
  done = Install();
  EXPECT_NE(done.code, 0);
  EXPECT_EQ(failed(), "extract_failed") << done.text;
  EXPECT_EQ(testkit::Shell("ls -A templates").text, Id + "\n");
  Must("umount templates && echo old >src/disk");

  Offer("2026-01-02 03:04:05");
  ASSERT_EQ(Install().code, 0);
  EXPECT_EQ(failed(), "");
  Offer("2026-01-03 03:04:05", "bad.tar");
  EXPECT_NE(Install().code, 0);
  EXPECT_EQ(ReadFile(place + "/disk"), "old\n") << "the good copy stays";
  EXPECT_TRUE(Known().installed && Known().updateable);
}

}  // namespace
