/*
 * Reads the file in which Cleanup notes copies that aren't complete, one line each with the token,
 * a tab and date.user, and tries CheckDate on good and bad dates. The constructor writes the line
 * and RemoveItem takes it out.
 */
#include <backup_common/kit/journal.h>
#include <kit/testkit.h>
#include <sys/stat.h>

using backup2::Cleanup;
using testkit::ReadFile;

namespace {

TEST(Cleanup, NotesACopyUntilItIsComplete) {
  const std::string path = "var/local/.cleanup";
  Cleanup ann("var/local", "password=DOMAIN\\x;type=ftp", "ann", "2026-01-04", false);
  {
    Cleanup bob("var/local", "type=local", "bob", "custom", true);
    // The backslash of a token is doubled in the file, and the entry made with true ends in "#".
    EXPECT_EQ(ReadFile(path), "password=DOMAIN\\\\x;type=ftp\t2026-01-04.ann\ntype=local\tcustom.bob#\n");
    struct stat journal;
    ASSERT_EQ(stat(path.c_str(), &journal), 0);
    EXPECT_EQ(journal.st_mode & 0777, 0600u);
    bob.RemoveItem();
  }
  EXPECT_EQ(ReadFile(path), "password=DOMAIN\\\\x;type=ftp\t2026-01-04.ann\n");
  // Whoever deletes a backup notes it too.
  const Cleanup again("var/local", "password=DOMAIN\\x;type=ftp", "ann", "2026-01-04", false);
  // Two objects have noted the same copy, so when one is done a line must stay for the other.
  ann.RemoveItem();
  EXPECT_EQ(ReadFile(path), "password=DOMAIN\\\\x;type=ftp\t2026-01-04.ann\n");
}

TEST(CheckDate, BringsADateIntoItsForm) {
  std::string date = "2026-1-4", custom = "custom", wrong = "today";
  EXPECT_TRUE(backup2::CheckDate(date));
  EXPECT_EQ(date, "2026-01-04");
  EXPECT_TRUE(backup2::CheckDate(custom));
  EXPECT_FALSE(backup2::CheckDate(wrong));
  EXPECT_EQ(wrong, "today");
}

}  // namespace
