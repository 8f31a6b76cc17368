/*
 * Compares user and group lookups with the system's own getent, and checks that a missing name and
 * a failed lookup are told apart.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axouser.h>
#include <sys/resource.h>

TEST(User, AnswersAsTheSystemDoes) {
  const std::string entry = testkit::Shell("getent passwd games").text;
  ASSERT_TRUE(axo_user::Exists("games")) << entry;
  // The first four passwd fields are name, password placeholder, uid and gid.
  EXPECT_EQ("games:x:" + std::to_string(axo_user::Uid("games")) + ":" + std::to_string(axo_user::Gid("games")),
            testkit::Shell("getent passwd games | cut -d: -f1-4 | tr -d '\\n'").text);
  EXPECT_EQ(axo_user::GetHome("games"), "/usr/games");
  EXPECT_EQ(axo_user::NameByUid(axo_user::Uid("games")), "games");
  EXPECT_EQ(axo_user::GroupByGid(axo_user::GroupGid("games")), "games");
}

TEST(User, TellsWhatIsMissing) {
  EXPECT_FALSE(axo_user::Exists("no-such-user"));
  EXPECT_EQ(axo_user::NameByUid(4000000), "");
  EXPECT_EQ(testkit::Caught([] { axo_user::Uid("no-such-user"); }), "user user_not_exists");
  EXPECT_EQ(testkit::Caught([] { axo_user::GroupGid("no-such-group"); }), "user group_not_exists");
}

// The panel's users are kept from the message bus by a group.
TEST(User, IsOutOfNoGroupForWantOfHandles) {
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  // With a soft limit of 0 no new file can be opened, so the group database is unreadable, and
  // Groups must throw instead of returning a shortened list. The hard limit stays, which allows
  // raising the soft one again.
  const rlimit none{0, files.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_THROW(axo_user::Groups("games", 60), axo_err::Error);
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_EQ(axo_user::Groups("games", 60), std::vector<gid_t>{60});
}
