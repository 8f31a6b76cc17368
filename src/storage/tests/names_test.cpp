/*
 * Checks the functions that read a backup's date, user, folder and encryption out of its file
 * name, and those that choose a name's extension by the token or by a backup's info. Tables of
 * names are run through all of the functions, so that one row shows how their answers fit
 * together.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <storage/names.h>
#include <storage/token.h>

using namespace backup2;
using testkit::Caught;

namespace {

// All programs find backups by these names alone. A user may be called "x.tgz".
TEST(Names, AreTakenApart) {
  // The date of a "C" backup is still read from its name, though its folder is "custom". A "#"
  // after the user belongs to the base but not to the user, and a ".dar" name has no user, so its
  // path begins with the date.
  const struct {
    std::string name, base, date, user, path;
    bool encrypted;
  } cases[] = {
      {"F2020-05-01.u1.tgz", "F2020-05-01.u1", "2020-05-01", "u1", "u1/2020-05-01/", false},
      {"2020-05-01.u1.tgz.aes", "2020-05-01.u1", "2020-05-01", "u1", "u1/2020-05-01/", true},
      {"I2020-05-01.u1.tgz.part3", "I2020-05-01.u1", "2020-05-01", "u1", "u1/2020-05-01/", false},
      {"F2020-05-01.u1.tgz.aes.part12", "F2020-05-01.u1", "2020-05-01", "u1", "u1/2020-05-01/", true},
      {"C2020-05-01.u1.tgz", "C2020-05-01.u1", "2020-05-01", "u1", "u1/custom/", false},
      {"custom.u1.tgz", "custom.u1", "custom", "u1", "u1/custom/", false},
      {"2020-05-01.u1#.tgz", "2020-05-01.u1#", "2020-05-01", "u1", "u1/2020-05-01/", false},
      {"F2020-05-01.x.tgz.tgz", "F2020-05-01.x.tgz", "2020-05-01", "x.tgz", "x.tgz/2020-05-01/", false},
      {"F2020-05-01.x.tgz.tgz.aes.part2", "F2020-05-01.x.tgz", "2020-05-01", "x.tgz", "x.tgz/2020-05-01/", true},
      {"2020-05-01.u1.2.dar", "2020-05-01.u1", "2020-05-01", "", "2020-05-01/", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(StripSliceNumber(c.name), c.base);
    EXPECT_EQ(GetDate(c.name), c.date);
    EXPECT_EQ(GetUserName(c.name), c.user);
    // The folders in front must not count: GetPath builds its own from the name.
    EXPECT_EQ(GetPath("x//y/" + c.name), c.path + c.name);
    EXPECT_EQ(IsEncrypted(c.name), c.encrypted);
  }
  for (const std::string bad : {"abc.tgz.1", "2020-05-01.u1.zip", "", "1.dar"})
    EXPECT_EQ(Caught([&] { StripSliceNumber(bad); }), "Bad backup filename") << bad;
  EXPECT_EQ(GetUserName("2020-05-01.u1#.info"), "u1");
  EXPECT_EQ(GetUserName("u1"), "");
}

// A storage can be a customer's own server, and what it lists is joined to paths of ours.
TEST(Names, LeadToNoOtherFolder) {
  // In the first name, ".." is what remains as the user without date, dot and extension. The
  // slashes added around the path let the search find ".." at either end as well.
  for (const std::string name : {"F2020-05-01....tgz", "F..", "F...info", "2020-05-01.#.tgz"})
    EXPECT_EQ(("/" + GetPath(name) + "/").find("/../"), std::string::npos) << GetPath(name);
}

TEST(Names, FollowTheTokensEncryption) {
  const BackupToken plain("type=local"), encrypted("type=local;arch_password=YWJj");
  const struct {
    std::string plain, encrypted;
  } cases[] = {
      {"2020-05-01.u1.tgz", "2020-05-01.u1.tgz.aes"},
      {"F2020-05-01.x.tgz.tgz.part2", "F2020-05-01.x.tgz.tgz.aes.part2"},
      {"2020-05-01.u1.info", "2020-05-01.u1.info"},
      {"list", "list"},
  };
  for (const auto& c : cases) {
    // Either form of a name must give the form that the token asks for, so a name already right
    // stays as it is. The folder "d.tgz/" has an extension of its own, which must not be taken for
    // the file's.
    for (const auto& name : {c.plain, c.encrypted}) {
      EXPECT_EQ(GetName(plain, "d.tgz/" + name), c.plain);
      EXPECT_EQ(GetName(encrypted, name), c.encrypted);
    }
  }
  // The key "key_hash" means encryption even with an empty value; without it the name of the last
  // slice decides, and with neither the backup is plain.
  EXPECT_EQ(GetExtByInfo({{"key_hash", ""}}), ".tgz.aes");
  EXPECT_EQ(GetExtByInfo({{"last-slice", "u/d/Fd.u.tgz.aes.part2"}}), ".tgz.aes");
  EXPECT_EQ(GetExtByInfo({}), ".tgz");
}

}  // namespace
