/*
 * Checks that a MIME type is looked up by the exact extension, without regard to neither case nor
 * dot being forgiven, and that the first matching line wins.
 */
#include <kit/testkit.h>
#include <libaxo/axomime.h>

namespace {

TEST(MimeType, ComesFromTheFirstLineWithTheExtension) {
  EXPECT_EQ(axo_mime::GetMimeType("htm"), "");
  testkit::WriteFile("etc/dist/types.mime", "application/none\ntext/html\thtml htm\ntext/x-old\thtm old\n");
  const std::pair<const char*, const char*> cases[] = {
      {"htm", "text/html"}, {"old", "text/x-old"}, {"HTM", ""}, {".htm", ""}};
  for (const auto& [extension, type] : cases) EXPECT_EQ(axo_mime::GetMimeType(extension), type) << extension;

  // The panel's own list replaces the small one, and the next lookup must already see it.
  testkit::WriteFile("etc/dist/types.mime", testkit::ReadFile(testkit::PanelDir() + "/etc/dist/types.mime"));
  EXPECT_EQ(axo_mime::GetMimeType("png"), "image/png");
}

}  // namespace
