/*
 * Runs xmlinstall on the built pages in folders of its own, then on two broken files written here,
 * and looks for its complaints in what it prints.
 */
#include <kit/testkit.h>

#include <filesystem>

// Every name on a page that was built has a text: nobody sees "limit_quota" where words belong.
TEST(Pages, SpeakToPeople) {
  namespace fs = std::filesystem;
  for (const char* folder : {"bin", "etc", "sbin", "tmp", "var"}) fs::create_directory(folder);
  for (const char* folder : {"etc/xml", "lib", "xmlschema"})
    fs::create_directory_symlink(testkit::PanelDir() + "/" + folder, folder);
  fs::copy(testkit::PanelDir() + "/bin/launcher", "bin/launcher");
  fs::create_symlink("../bin/launcher", "sbin/xmlinstall");
  const auto done = testkit::Shell("sbin/xmlinstall --manager panvera --meta-cache --lang-cache en --apply");
  EXPECT_EQ(done.code, 0);
  // Install returns 0 even when texts are missing, so the exit code alone would prove nothing and
  // the output has to be searched.
  EXPECT_THAT(done.text, testing::Not(testing::HasSubstr("has no text")));

  // A mistake is told where it is.
  fs::remove("etc/xml");
  testkit::WriteFile("etc/xml/a.xml",
                     "<axodata>\n<metadata name='a' level='admim+'>\n<toolbar><toolbtn "
                     "type='refresh'/></toolbar></metadata>\n</axodata>");
  testkit::WriteFile("etc/xml/b.xml", "<axodata>\n<metadata>\n</axodata>");
  const auto bad = testkit::Shell("sbin/xmlinstall --check");
  EXPECT_EQ(bad.code, 1);
  for (const char* place : {"a.xml:2: Nobody has the level 'admim+'", "a.xml:3: No button has the type 'refresh'",
                            "a.xml:2: The page 'a' has no text 'title'", "b.xml:3: "})
    EXPECT_THAT(bad.text, testing::HasSubstr(place));
}
