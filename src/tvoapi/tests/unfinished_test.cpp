/*
 * Checks that work cut short by the death of the process leaves notes on disk and is repaired at
 * the next start. Most tests do the work in a forked child that kills itself, and then play the
 * next start in the parent, which knows nothing but what the disk holds. The handler registered
 * here writes what it repairs into a string for the tests to compare, and the file jobs are judged
 * by a small tree of files.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <sys/wait.h>
#include <tvoapi/execute.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished_later.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "panelkit.h"

using testkit::ReadFile;
using testkit::Shell;
using tvo_api::NoteUnfinished;

namespace {

std::string repaired;
// SetUp clears only the string above, so a test that sets this has to take it back before it ends.
bool broken = false;

TVO_MODULE(things, "") {
  tvo_api::OnUnfinished("thing", [](const std::string& key, StringMap facts) {
    // Created before anything can throw, so that a failed repair has a job to take back. For the
    // key bad the file would be var/3, after the length of the key.
    new axo_job::CreateFile("var/" + std::to_string(key.size()), "");
    // The key site can't be repaired until zone has been, which makes the order of the attempts
    // visible.
    const bool lacks = key == "site" && repaired.find("zone") == repaired.npos;
    if ((broken && key == "bad") || lacks) throw axo_err::Error("broken");
    repaired += key + "(" + facts["owner"] + "," + facts["home"] + ")";
  });
}

/// Ends the process where the jobs get to it.
struct Kill : axo_job::SafeJob {
  void onCommit() override { raise(SIGKILL); }
};

class Unfinished : public testing::Test {
 protected:
  void SetUp() override {
    panelkit::StartFramework();
    repaired.clear();
  }

  static void KilledAfter(const std::function<void()>& work) {
    const pid_t pid = fork();
    if (pid == 0) {
      work();
      // SIGKILL can't be caught, so the child neither commits nor cleans up, and never returns
      // into the test runner.
      raise(SIGKILL);
    }
    waitpid(pid, nullptr, 0);
  }

  static void NextStart() {
    // The file jobs are ended first, so the handlers find the files already in their final or
    // their former state.
    tvo_api::EndUnfinishedJobs();
    tvo_api::RepairUnfinished();
  }

  static std::string Notes() { return Shell("ls -A var/unfinished").text; }
  // Prints each line with its path. The order of a folder's entries isn't fixed, hence the sort;
  // empty folders don't show.
  static std::string Tree() { return Shell("grep -r '' tree | sort").text; }

  static void PlantTree() {
    Shell(
        "rm -rf tree; mkdir -p tree/home/site tree/box; cd tree; echo old >conf; echo page >home/site/index; "
        "echo mail >box/1");
  }
  static void ChangeTree() {
    NoteUnfinished("thing", "tree");
    // Two changes to the same file: taking them back has to reach old, not stop at first.
    for (const char* text : {"first\n", "second\n"}) new axo_job::CreateFile("tree/conf", text);
    new axo_job::safe::RemoveFile(axo_file::safe::Folder("tree/home"), "site");
    new axo_job::MoveFile("tree/box", "tree/renamed");
  }
};

TEST_F(Unfinished, GoesWhenTheLastJobHasEnded) {
  struct Late : axo_job::SafeJob {
    void onCommit() override { EXPECT_NE(Notes(), ""); }
    void onRollback() override { EXPECT_NE(Notes(), ""); }
  };
  for (const auto end : {&axo_job::Commit, &axo_job::Rollback}) {
    // One job is created before the note and one after it, and both look for it when they end. The
    // note has to outlast them in either order.
    new Late;
    NoteUnfinished("thing", "a");
    new Late;
    NextStart();
    EXPECT_EQ(repaired, "") << "work that goes on is not touched";
    end();
    EXPECT_EQ(Notes(), "");
  }
  // Who just looks at a note that goes makes an empty one.
  testkit::WriteFile("var/unfinished/1", "");
  EXPECT_EQ(tvo_api::AwaitingRepair("thing"), StringSet());
  EXPECT_EQ(Notes(), "");
}

TEST_F(Unfinished, IsRepairedOnceForEachObjectWithAllItsFacts) {
  KilledAfter([] {
    NoteUnfinished("thing", "a b\n", {{"owner", "ann = 1%"}});
    NoteUnfinished("thing", "c");
    NoteUnfinished("thing", "a b\n", {{"owner", "bob"}, {"home", "/h"}});
  });
  // Adds a line without an end, as a write cut short would leave it. It must not count as a note.
  Shell("printf 'thing torn' >>$(ls var/unfinished/*)");
  EXPECT_EQ(tvo_api::AwaitingRepair("thing"), (StringSet{"a b\n", "c"}));
  NextStart();
  // The facts of one key are merged and the first value wins: ann stays although bob came later,
  // and the home is added. The blank, the line break and the signs in the values come back
  // unchanged.
  EXPECT_EQ(repaired, "a b\n(ann = 1%,/h)c(,)");
  EXPECT_EQ(Notes(), "");
}

TEST_F(Unfinished, StaysWhileItsRepairFails) {
  KilledAfter([] {
    for (const char* key : {"bad", "good"}) NoteUnfinished("thing", key);
  });
  broken = true;
  NextStart();
  EXPECT_EQ(repaired, "good(,)");
  EXPECT_FALSE(axo_file::Exists("var/3")) << "what it had done is taken back";
  broken = false;
  NextStart();
  EXPECT_EQ(repaired, "good(,)bad(,)");
  EXPECT_EQ(Notes(), "");
}

TEST_F(Unfinished, IsWorkedOffLaterWhenAJobAsksForIt) {
  struct Refused : axo_job::SafeJob {
    // The commit succeeds, but the notes on thing are kept for a later attempt. Those on other
    // aren't named here and go as usual.
    void onCommit() override { tvo_api::KeepUnfinished({"thing"}); }
  };
  NoteUnfinished("other", "a");
  NoteUnfinished("thing", "bad");
  new Refused;
  axo_job::Commit();
  broken = true;
  tvo_api::RetryUnfinished({"thing"});
  EXPECT_EQ(repaired, "");
  broken = false;
  tvo_api::RetryUnfinished({"thing"});
  EXPECT_EQ(repaired, "bad(,)");
  EXPECT_EQ(Notes(), "");
}

TEST_F(Unfinished, IsTriedAgainWhenTheOthersAreRepaired) {
  KilledAfter([] {
    for (const char* key : {"site", "zone"}) NoteUnfinished("thing", key);
  });
  NextStart();
  // site comes first and fails, zone is repaired, and site then gets another try within the same
  // start.
  EXPECT_EQ(repaired, "zone(,)site(,)");
  EXPECT_EQ(Notes(), "");
}

TEST_F(Unfinished, FileJobsAreTakenBack) {
  PlantTree();
  const std::string before = Tree();
  KilledAfter(ChangeTree);
  NextStart();
  EXPECT_EQ(Tree(), before);
}

TEST_F(Unfinished, FileJobsAreMadeFinalOnceTheCommitHasBegun) {
  PlantTree();
  KilledAfter([] {
    NoteUnfinished("thing", "tree");
    // Stands before the file jobs, so the commit has begun but can't finish in the child. From
    // then on the next start must complete the changes, not undo them.
    new Kill;
    ChangeTree();
    axo_job::Commit();
  });
  NextStart();
  EXPECT_EQ(Tree(), "tree/conf:second\ntree/renamed/1:mail\n");
}

TEST_F(Unfinished, FollowsNoLinkThatAUserHasLaidMeanwhile) {
  PlantTree();
  KilledAfter([] {
    NoteUnfinished("thing", "tree");
    new axo_job::safe::MoveFile(axo_file::safe::Folder("tree/home/site"), "index", axo_file::safe::Folder("tree/home"),
                                "");
  });
  // The folder is empty because the move has already been made, so it can be swapped for a link to
  // tree/box. Moving index back through that link would overwrite the precious file.
  Shell("echo precious >tree/box/index; rmdir tree/home/site; ln -s ../box tree/home/site");
  NextStart();
  EXPECT_EQ(ReadFile("tree/box/index"), "precious\n");
}

TEST_F(Unfinished, WaitsForTheProgramsOfTheKilledPanel) {
  KilledAfter([] {
    // The command left running inherits this new process group, which sets it apart from the
    // programs of the test itself.
    setpgid(0, 0);
    NoteUnfinished("thing", "a");
    std::ignore = system("{ sleep 0.5; touch late; } &");
  });
  NextStart();
  EXPECT_TRUE(axo_file::Exists("late"));
}

TEST_F(Unfinished, RunsAReloadThatWasOwed) {
  tvo_api::ExecuteLater("echo reload >>reloads");
  const std::string note = Shell("cat var/unfinished/*").text;
  const auto idle = [] {
    // Waits until no note is left, for 20 seconds at most: 1000 rounds of 20 milliseconds.
    for (int i = 0; i < 1000 && !Notes().empty(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(20));
  };
  idle();
  // Puts the note back after the command has run, as if the panel had been killed while it was
  // still owed. The next start has to run it a second time.
  testkit::WriteFile("var/unfinished/1", note);
  NextStart();
  idle();
  EXPECT_EQ(ReadFile("reloads"), "reload\nreload\n");
}

}  // namespace
