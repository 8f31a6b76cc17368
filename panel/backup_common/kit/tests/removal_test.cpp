/*
 * Calls the removal functions against a panel with scripted answers and a shell script in place of
 * the copy utility, which writes its arguments to a file. That file tells whether a backup was
 * given up for deletion, and with which options.
 */
#include <backup_common/kit/removal.h>
#include <kit/fakepanel.h>

namespace {

/// What the copy utility was told to delete, when the panel gives these answers.
std::string Deleted(std::vector<std::string> answers, const std::string& user = "bob") {
  // Otherwise a call that deletes nothing would show the arguments of the call before.
  testkit::Shell("rm -f deleted");
  testkit::FakePanel panel("tmp/panvera.adm.sock", std::move(answers));
  backup2::CheckDeletedUser(user, "2026-01-04", "1001");
  return testkit::Shell("cat deleted 2>/dev/null").text;
}

TEST(Removal, TakesOnlyTheBackupsOfUsersWhoAreGone) {
  testkit::Shell("mkdir tmp sbin");
  testkit::WriteFile("sbin/backup2_copy", "#!/bin/sh\necho \"$@\" >deleted; exit 1\n");
  testkit::Shell("chmod +x sbin/backup2_copy");
  const std::string settings = "<doc><local_dir>var/backup/panvera</local_dir></doc>";
  const std::string all = "--delete var/backup/panvera//bob/2026-01-04/2026-01-04.bob.info";
  const auto error = [](const std::string& attributes) { return "<doc><error " + attributes + "/></doc>"; };

  EXPECT_EQ(Deleted({error("type='value' object='elid'"), settings}), all + " --force\n");
  const std::string own = "var/backup/panvera.private/bob/2026-01-0", kept = "var/backup/panvera/bob/2026-01-04";
  testkit::Shell("mkdir -p " + own + "3 " + own + "4 " + kept);
  // The name exists again, but with uid 1002 and not the backup's 1001, so it is another account.
  // The private folder of that date goes as well, and 2026-01-03 stays.
  EXPECT_EQ(Deleted({"<doc><uid>1002</uid></doc>", settings}), all + " --force\n");
  EXPECT_EQ(testkit::Shell("ls var/backup/panvera.private/bob").text, "2026-01-03\n");
  testkit::WriteFile(kept + "/2026-01-04.bob.info", "deleted=2026-01-04 03:00:00");
  EXPECT_EQ(Deleted({error("type='value' object='elid'"), settings}), "") << "he can be brought back";
  // He is there, or nobody can tell.
  for (const std::string& answer : {std::string("<doc><uid>1001</uid></doc>"), std::string("<doc/>"),
                                    error("type='db' object='locked'"), error("type='access' object='user'")})
    EXPECT_EQ(Deleted({answer}), "") << answer;
  // No answer is prepared here: root's backups must be kept whatever the panel would say.
  EXPECT_EQ(Deleted({}, "root"), "");

  // This deletes without asking the panel, which no longer runs at this point, and passes no
  // --force.
  backup2::DelBackupOnError("var/backup/panvera", "bob", "2026-01-04");
  EXPECT_EQ(testkit::ReadFile("deleted"), all + "\n");
}

}  // namespace
