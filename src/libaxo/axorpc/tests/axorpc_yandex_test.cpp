#include <kit/caught.h>
#include <kit/server.h>
#include <kit/service.h>
#include <libaxo/axorpc_yandex.h>
#include <libaxo/axostr.h>

#include <filesystem>
#include <sstream>

using axo_rpc::Yandex;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using testkit::Caught;

namespace {

const testkit::Needs packages("rclone");

/// Any WebDAV server does; only the tokens are the provider's own.
class YandexDisk : public testkit::Secluded {
 protected:
  static void SetUpTestSuite() {
    if (!Enter()) return;
    std::filesystem::create_directory("disk");
    testkit::WriteFile("tmp/x", "");
    testkit::WriteFile("etc/panvera.conf", "BackupYandexDisk http://127.0.0.1:8080\n");
    server_ = std::make_unique<testkit::Server>("rclone --config none serve webdav disk --addr 127.0.0.1:8080", 8080);
  }

  static std::vector<std::string> List(const std::string& path) {
    std::vector<std::string> names;
    Yandex("token").List(path, names);
    return names;
  }
  static int Put(const std::string& path, const std::string& text) {
    std::istringstream in(text);
    return Yandex("token").Put(path, in);
  }
};

TEST_F(YandexDisk, KeepsFiles) {
  Yandex storage("token");
  storage.MkPath("/a-b c/2026/");
  EXPECT_THAT(List("a-b c/2026"), ElementsAre());
  const std::string large = std::string(9 << 20, 'x') + "end", name = "x-1+ä.tgz";
  EXPECT_EQ(Put("/a-b c/2026/" + name, "text"), 200);
  EXPECT_EQ(Put("a-b c/large", large), 200);
  EXPECT_EQ(Put("a-b c/empty", ""), 200);
  EXPECT_EQ(testkit::ReadFile("disk/a-b c/2026/" + name), "text");
  EXPECT_TRUE(testkit::ReadFile("disk/a-b c/large") == large);
  EXPECT_THAT(List("/"), ElementsAre("a-b c"));
  EXPECT_THAT(List("a-b c"), UnorderedElementsAre("2026", "large", "empty"));
  EXPECT_THAT(List("a-b c/large"), ElementsAre("large"));
  EXPECT_EQ(Caught([] { List("missing"); }), "yandex list");

  std::ostringstream out;
  storage.Get("a-b c/2026/" + name, out);
  EXPECT_EQ(out.str(), "text");
  EXPECT_EQ(Caught([&] { storage.Get("missing", out); }), "yandex_storage query");
  EXPECT_EQ(out.str(), "text") << "an error's text is no file";
  EXPECT_EQ(Caught([&] { storage.Delete("/"); }), "yandex name");
  storage.Delete("a-b c/large");
  storage.RmDir("");
  storage.RmDir("/a-b c/2026/");
  EXPECT_THAT(List("a-b c"), ElementsAre("empty"));
}

TEST_F(YandexDisk, AnUploadMakesItsFolder) {  // at the second attempt, ten seconds later
  EXPECT_EQ(Put("new/folder/file", "text"), 200);
  EXPECT_EQ(testkit::ReadFile("disk/new/folder/file"), "text");
}

}  // namespace
