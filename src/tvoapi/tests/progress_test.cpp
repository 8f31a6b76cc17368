/*
 * Runs requests that report their progress and asks progress.get about them, both while they run
 * and after they end. The test forks: the child starts the panel and makes the calls, with
 * Import::work as the body of the next import request, and the parent then starts the panel again
 * on the same files. What the child did reaches the parent only through those files and the exit
 * status.
 */
#include <libaxo/axolog.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <tvoapi/auth_method.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/tests/panelkit.h>
#include <unistd.h>

#include <functional>

using testkit::ReadFile;

namespace {

/// A request that is asked about while it runs.
struct Import : tvo_api::ConstAction {
  Import() : ConstAction("import", axo_access::AccessAll) {}
  void Execute(tvo_api::Session& ses) const override { work(ses); }
  // Static, so it can be set without holding the Import object; set it before each call, as an
  // empty one throws.
  static inline std::function<void(tvo_api::Session&)> work;
};

/// Knows everybody.
struct Trusting : tvo_api::AuthMethod {
  Trusting() : AuthMethod("trusting", After, "") {}
  void AuthenByName(axo_xml::Xml& reply, const std::string&) const override { reply.GetRoot().AppendChild("ok"); }
};

TVO_MODULE(import, "") {
  new Import;
  new Trusting;
}

// Gives the reason if the reply has one, or else the nodes that are present, each followed by a
// space: "import 5 1 copy ", or "import 3 1 " without a comment.
std::string Ask(const tvo_api::Authen& who, const std::string& id) {
  const auto reply = panelkit::Call(who, "progress.get", "elid=" + id);
  if (const auto ok = reply.GetNode("/doc/ok")) return ok.GetProp("reason");
  std::string answer;
  for (const char* name : {"action", "steps", "done", "comment"})
    if (const auto node = reply.GetNode(std::string("/doc/") + name)) answer += node.Str() + " ";
  return answer;
}

void ImportAndAsk() {
  auto ann = panelkit::User("ann", 16), bob = panelkit::User("bob", 16);
  for (auto* who : {&ann, &bob}) who->set_method("trusting");
  testkit::WriteFile("session", ann.id());
  ASSERT_NE(ann.id(), bob.id());

  EXPECT_EQ(Ask(ann, "wait_1"), "noprogress");
  Import::work = [&](tvo_api::Session& ses) {
    ses.ProgressAddSteps(5);
    ses.ProgressNextStep("copy", "a.txt");
    EXPECT_EQ(Ask(ann, "wait_1"), "import 5 1 copy ");
    EXPECT_EQ(Ask(bob, "wait_1"), "noprogress") << "not his request";
    ses.ProgressAddFile("image", 100, 2, "load");
    ses.ProgressAddFile("empty", 0, 1, "check");
    // A file counts only at its full size: 99 of 100 bytes add none of its 2 steps, 100 take the
    // count from 1 to 3.
    testkit::WriteFile("image", std::string(99, 'x'));
    EXPECT_EQ(Ask(ann, "wait_1"), "import 5 1 load ");
    testkit::WriteFile("image", std::string(100, 'x'));
    EXPECT_EQ(Ask(ann, "wait_1"), "import 5 3 check ");
    ses.ProgressAddRestart(1, "restart");
    // A file of size 0 counts once it exists: 3 + 1 = 4, and the last step waits for the restart.
    testkit::WriteFile("empty", "");
  };
  panelkit::Call(ann, "import", "progressid=wait_1");
  EXPECT_EQ(Ask(ann, "wait_1"), "import 5 4 restart ") << "goes on after the request";
}

TVO_MODULE(step, "") {
  struct Step : tvo_api::ConstAction {
    Step() : ConstAction("step", axo_access::AccessAll) {}
    void Execute(tvo_api::Session& ses) const override { ses.ProgressAddDone(1); }
  };
  new Step;
}

// A request may hand itself on to other functions.
void ImportInSteps() {
  auto ann = panelkit::User("ann", 16);
  ann.set_method("trusting");
  ann.id();
  Import::work = [&](tvo_api::Session& ses) {
    ses.ProgressAddSteps(3);
    tvo_api::InternalCall(tvo_api::SessionConnection(ses), ses.auth, tvo_api::GetAction("step"));
    EXPECT_EQ(Ask(ann, "2"), "import 3 1 ");
  };
  panelkit::Call(ann, "import", "progressid=2");
  // Two of the three steps were never reported, but the end of the request finishes it all the
  // same.
  EXPECT_EQ(Ask(ann, "2"), "finished");

  // One without steps tells only whether it still runs.
  const auto runs = [&] { return bool(panelkit::Call(ann, "progress.get", "elid=3").GetNode("/doc/running")); };
  Import::work = [&](tvo_api::Session&) { EXPECT_TRUE(runs()); };
  panelkit::Call(ann, "import", "progressid=3");
  EXPECT_FALSE(runs());
}

// The first process runs the request, the second one is the panel after its restart.
TEST(Progress, OutlivesTheRequestAndTheProcess) {
  panelkit::MakeInstallation();
  const pid_t first = fork();
  if (first == 0) {
    testkit::WriteFile("etc/debug.conf", "* 9\n");
    axo_log::Init("progress", axo_log::DEBUG);
    panelkit::StartFramework();
    ImportAndAsk();
    ImportInSteps();
    tvo_api::DeinitCoreModules();
    axo_log::Close();
    // Failures in the child are unknown to the parent's test run, so they travel as the exit
    // status. _exit skips the exit handlers copied by fork, hence the shutdown by hand above.
    _exit(HasFailure());
  }
  int status = 1;
  waitpid(first, &status, 0);
  ASSERT_EQ(status, 0);

  // Whoever knows the id of a login session has its rights.
  const std::string session = ReadFile("session"), records = "var/.panvera.progress.xml";
  struct stat info;
  ASSERT_EQ(stat(records.c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
  EXPECT_THAT(ReadFile("var/progress.log"), testing::HasSubstr("Register progress 'wait_1'"));
  EXPECT_THAT(ReadFile("var/progress.log"), testing::Not(testing::HasSubstr(session + ":")));

  panelkit::StartFramework();
  const auto ann = tvo_api::AuthenById(session);
  // The end is told once, and then the record is gone.
  EXPECT_EQ(Ask(ann, "wait_1"), "finished");
  EXPECT_EQ(Ask(ann, "wait_1"), "noprogress");
}

}  // namespace
