/*
 * Tests how queries are encoded, sent, answered and logged, at three levels. Recorder replaces the
 * transport below Query, so its tests see the finished query text and choose the answer. The
 * Protocol test checks the bytes of the framing on string streams. The LocalClient tests talk to a
 * FakePanel over sockets in the relative folder tmp, where lock and startup files also lie, so
 * each of them begins with empty tmp and bin folders.
 */
#include <kit/fakepanel.h>
#include <libaxo/axoclient.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostream.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <sstream>
#include <thread>

using axo_client::Protocol;
using axo_client::Result;
using axo_xml::XmlString;
using testkit::FakePanel;

namespace {

// Keeps the finished query text, and answers with documents given beforehand; the last one stays.
class Recorder : public axo_client::Client {
 public:
  // At least one answer is needed, because DoQuery takes the front of the list without asking
  // whether there is one.
  explicit Recorder(StringVector answers = {"<doc/>"}) : answers_(std::move(answers)) {}
  Result DoQuery(const std::string& query) override {
    sent.push_back(query);
    const auto answer = answers_.front();
    if (answers_.size() > 1) answers_.erase(answers_.begin());
    return Result(XmlString(answer), relocalize_, wait_locked_);
  }
  StringVector sent;

 private:
  StringVector answers_;
};

// Joins type, object and value with slashes, so one comparison covers all three: an error without
// object and value reads "request_failed//". Other exceptions pass through and fail the test.
std::string Failure(const std::function<void()>& call) {
  try {
    call();
  } catch (const axo_err::Error& e) {
    return e.type() + "/" + e.object() + "/" + e.value();
  }
  return "none";
}

class LocalClient : public testing::Test {
 protected:
  LocalClient() { testkit::Shell("rm -rf tmp bin; mkdir tmp bin"); }
};

}  // namespace

TEST(ClientQuery, EncodesWhatIsPutIn) {
  Recorder client;
  client.Query("func=f");
  // A query that names its own output format keeps it; the others get out=xml at their end.
  client.Query("func=desktop&out=devel&su=admin");
  // Arguments fill the question marks from left to right and are encoded: "b?" becomes b%3F. The
  // third mark has no argument and stays as it is.
  client.Query("func=f&elid=?&name=?&x=?", "a", "b?");
  // Names are encoded like values, so "c&su=admin" can't smuggle in a second parameter. The map
  // sorts its keys, which puts "%73+u" before "a" in the expected text.
  client.Query("func=f", StringMap{{"b", "2 3"}, {"a", "1"}, {"c&su=admin", ""}, {"%73+u", ""}});
  // Added parameters go with later queries until ClearParams, and adding an empty text changes
  // nothing.
  client.AddParam("a b", "x&y");
  client.AddParams("");
  client.Query("func=f");
  client.ClearParams();
  std::thread([&client] {  // the language belongs to the thread
    // Setting the language returns the former one, which is empty in a new thread. A lang in the
    // query itself wins over the default, and the query after the join shows that the main thread
    // got no language.
    EXPECT_EQ(axo_client::DefaultLang("en"), "");
    EXPECT_EQ(axo_client::DefaultLang(), "en");
    client.Query("func=f");
    client.Query("func=f&lang=de");
  })
      .join();
  client.Query("func=f");
  EXPECT_EQ(client.sent,
            (StringVector{"func=f&out=xml", "func=desktop&out=devel&su=admin", "func=f&elid=a&name=b%3F&x=?&out=xml",
                          "func=f&%2573%2Bu=&a=1&b=2%203&c%26su%3Dadmin=&out=xml", "func=f&a%20b=x%26y&out=xml",
                          "func=f&lang=en&out=xml", "func=f&lang=de&out=xml", "func=f&out=xml"}));
  // One question mark can't take two arguments, so the surplus is an error and isn't dropped.
  EXPECT_EQ(Failure([&client] { client.Query("func=f&elid=?", "a", "b"); }), "client/query_args/");
}

TEST(ClientQuery, RaisesThePanelsError) {
  // An error element without a type becomes remote/query with its text as the value. One with a
  // type keeps its type, its object and the param named value.
  const struct {
    const char *answer, *error;
  } cases[] = {
      {"<doc><ok/></doc>", "none"},
      {"<doc><error/></doc>", "remote/query/"},
      {"<doc><error>Permission denied</error></doc>", "remote/query/Permission denied"},
      {"<doc><error type='access' object='user'><param name='value'>x</param></error></doc>", "access/user/x"},
      {"<doc><error type='request_failed'/></doc>", "request_failed//"},
  };
  for (const auto& c : cases) EXPECT_EQ(Failure([&c] { Recorder({c.answer}).Query("func=f"); }), c.error);

  Recorder client(
      {"<doc><error type='access' lang='de'><msg>Nein</msg><group/><detail/><param name='value'/></error></doc>"});
  for (const bool relocalize : {false, true}) {
    client.Relocalize(relocalize);
    try {
      client.Query("func=f");
      FAIL();
    } catch (const axo_err::Error& e) {
      EXPECT_EQ(e.xml().GetRoot().FindNode("error").GetProp("external"), "yes");
      // The path counts the four children of the error and its lang attribute, five in all.
      // Relocalizing drops the texts and the language and leaves only the param, from which a
      // message can be made anew.
      EXPECT_EQ(e.xml().GetNodes("/doc/error/* | /doc/error/@lang").size(), relocalize ? 1u : 5u);
    }
  }
  // With WaitLocked the same request_failed that is thrown above comes back as an aborted result,
  // so that a caller can try again.
  EXPECT_TRUE(Recorder({"<doc><error type='request_failed'/></doc>"}).WaitLocked(true).Query("func=f").is_aborted());
}

TEST(ClientQuery, ReadsAnswers) {
  const auto answer = Recorder({"<doc><elem/><name>a</name><name>b</name><elem/></doc>"}).Query("func=f");
  EXPECT_EQ(answer.elems().size(), 2u);
  // The first of several elements with the same name counts, and a missing one reads as empty, so
  // the sum is just "a".
  EXPECT_EQ(answer.value("name") + answer.value("none"), "a");
  EXPECT_FALSE(answer.is_ok());
}

TEST(ClientQuery, RestartsThePanel) {
  // The first answer names process 7, and the exit is then repeated with that pid for as long as
  // the answer holds ok. The third answer has none and ends the loop. The old panel names no pid,
  // so one query is all it gets.
  Recorder client({"<doc><pid>7</pid></doc>", "<doc><ok/></doc>", "<doc/>"}), old;
  client.Restart();
  EXPECT_EQ(client.sent, (StringVector{"func=exit&out=xml", "func=exit&pid=7&out=xml", "func=exit&pid=7&out=xml"}));
  old.Restart();
  EXPECT_EQ(old.sent.size(), 1u);
}

TEST(ClientQuery, HidesSecretsFromLogs) {
  // Writing this file makes the var folder that the log goes to.
  testkit::WriteFile("var/.keep", "");
  axo_log::Init("clienttest", axo_log::DEBUG);
  const std::string session = "0123456789abcdef01234567";
  // Covers the shapes a query can take: a flag without a value, a secret in the middle, an empty
  // one before another parameter, which still gets a star, and an empty one at the very end, which
  // gets none. The answer is logged too, so its passwd element must be masked as well.
  Recorder({"<doc><passwd>secret</passwd></doc>"})
      .Query("func=f&flag&password=secret&name=x&confirm=&elid=" + session + "&passwd=");
  axo_log::Close();
  const auto log = testkit::ReadFile("var/clienttest.log");
  EXPECT_THAT(log, testing::HasSubstr("Query('func=f&flag&password=*&name=x&confirm=*&elid=*&passwd=')"));
  EXPECT_THAT(log, testing::HasSubstr("<passwd>*</passwd>"));
  EXPECT_THAT(log, testing::Not(testing::AnyOf(testing::HasSubstr("secret"), testing::HasSubstr(session))));

  EXPECT_TRUE(axo_client::ParamIsHidden("passwd") && !axo_client::ParamIsHidden("Passwd"));
  // Str of the root joins the texts below it. The password and the param of an error about passwd
  // become stars, while x keeps its b.
  EXPECT_EQ(XmlString(axo_client::MaskedText(XmlString(
                          "<doc><password>a</password><x>b</x><error object='passwd'><param>c</param></error></doc>")))
                .GetRoot()
                .Str(),
            "*b*");
}

TEST(ClientProtocol, FramesTheEnvironment) {
  Protocol protocol;
  auto stream = std::make_unique<std::ostringstream>();
  // The protocol takes over the stream, so this reference is the way to look at what it has
  // written.
  const auto& out = *stream;
  protocol.set_out(std::move(stream));
  protocol.SendEnv(std::string(300, 'x'));
  protocol.SendRequest("body", 4);
  // The length goes in four bytes, lowest first: 300 is 0x012C, so 2C 01 00 00. A length of zero
  // ends the environment, and the body follows without a length.
  EXPECT_EQ(out.str(), std::string("\x2C\x01\0\0", 4) + std::string(300, 'x') + std::string("\0\0\0\0body", 8));
  // Once the request has gone out, no more environment may follow until RequestComplete, which in
  // turn needs a request to complete.
  EXPECT_THROW(protocol.SendEnv("A=B"), axo_err::AssertError);
  protocol.RequestComplete();
  EXPECT_THROW(protocol.RequestComplete(), axo_err::AssertError);

  // Three frames in 19 bytes: "hello", an empty one that marks the end, and one that announces
  // five bytes but brings only two, which must be an error and not a short value.
  protocol.set_in(std::make_unique<std::istringstream>(std::string("\x05\0\0\0hello\0\0\0\0\x05\0\0\0he", 19)));
  EXPECT_EQ(protocol.GetEnv(), "hello");
  EXPECT_EQ(protocol.GetEnv(), "");
  EXPECT_EQ(Failure([&protocol] { protocol.GetEnv(); }), "client/get_env/");
}

TEST_F(LocalClient, AsksAsThePanelsAdministrator) {
  // A long answer has to arrive whole, even if it takes many reads.
  const std::string big(100000, 'x');
  FakePanel panel("tmp/core.adm.sock", {"<doc><name>" + big + "</name></doc>", ""});
  axo_client::Local client("core", "installer");
  EXPECT_EQ(client.Query("func=f").value("name"), big);
  // The second answer is empty, which is no XML document, so the failure comes from the parser.
  EXPECT_EQ(Failure([&client] { client.Query("func=f"); }), "xml/read/");
  // The length counts the finished query with the added format: "func=f&out=xml" has 14
  // characters. The second constructor argument appears as both addresses.
  EXPECT_EQ(panel.Requests().front(),
            "REQUEST_METHOD=POST\nREMOTE_ADDR=installer\nSERVER_ADDR=installer\nCONTENT_LENGTH=14\nfunc=f&out=xml");
}

TEST_F(LocalClient, RepeatsARefusedRequestThrice) {
  // There are exactly three answers for three attempts. After the last refusal the client gives up
  // with an error of its own instead of returning the aborted result.
  FakePanel panel("tmp/core.adm.sock", StringVector(3, "<doc><error type='request_failed'/></doc>"));
  axo_client::Local client("core", "test");
  client.WaitLocked(true);
  EXPECT_EQ(Failure([&client] { client.Query("func=f"); }), "too_many_retry//");
}

TEST_F(LocalClient, TakesTheDoorForThePanelsOwnPrograms) {
  setenv("AXO_INTERNAL", "core", 1);
  // Both sockets exist at once and answer differently, so ok tells which one was used: the
  // internal one while AXO_INTERNAL names this panel, the ordinary one after it is unset.
  FakePanel inner("tmp/core.adm.internal", {"<doc><ok/></doc>"}), outer("tmp/core.adm.sock", {"<doc/>"});
  EXPECT_TRUE(axo_client::Local("core", "test").Query("func=f").is_ok());
  unsetenv("AXO_INTERNAL");
  EXPECT_FALSE(axo_client::Local("core", "test").Query("func=f").is_ok());
}

TEST_F(LocalClient, StartsAPanelAndWaitsForIt) {
  // It takes its time, but tells that it gets on.
  testkit::WriteFile("bin/core",
                     "#!/bin/sh\n"
                     "echo \"$@ $(grep SigIgn /proc/self/status)\" >> tmp/started\n"
                     "for i in $(seq 30); do\n"
                     "  cut -d' ' -f1 /proc/uptime | tr -d . > tmp/$$; mv tmp/$$ tmp/panvera.startup; sleep 0.1\n"
                     "done\n"
                     "touch tmp/panvera.lock\n");
  testkit::Shell("chmod +x bin/core");
  const auto began = time(nullptr);
  EXPECT_EQ(Failure([] { axo_client::Connect("panvera", false); }), "client/locked/");
  const auto started = testkit::ReadFile("tmp/started");
  // The mask of zeros means that the panel was started with no signal ignored, whatever its parent
  // had set.
  EXPECT_TRUE(started.starts_with("panvera SigIgn:\t0000000000000000\n")) << started;
  // There are two looks a second, and on a busy machine it may seem to stand still at some.
  EXPECT_LE(std::count(started.begin(), started.end(), '\n'), std::max(3L, time(nullptr) - began))
      << "it was started while it started";
}

TEST_F(LocalClient, WaitsWhileThePanelIsLocked) {
  testkit::WriteFile("tmp/core.lock", "");
  axo_client::Local client("core", "test");
  EXPECT_EQ(Failure([&client] { client.Query("func=f"); }), "client/locked/");
  // The panel belongs to the test and not to the thread, so it is still there when the query is
  // answered. The join must come before the end of the test, because destroying a running
  // std::thread ends the process.
  std::unique_ptr<FakePanel> panel;
  std::thread later([&panel] {
    axo_proc::Sleep(300);
    panel = std::make_unique<FakePanel>("tmp/core.adm.sock", StringVector{"<doc><ok/></doc>"});
  });
  EXPECT_TRUE(client.WaitLocked(true).Query("func=f").is_ok());
  later.join();
}

TEST(Managers, AreReadFromTheirList) {
  EXPECT_TRUE(axo_client::ManagerRegistered("core") && !axo_client::ManagerRegistered("panvera"));
  // Only a line whose first word is exactly "manager" counts, so "managers other" registers
  // nothing. Blanks around the words don't matter, nor does a missing newline at the end, but the
  // case of the name does.
  testkit::WriteFile("etc/axolist.conf", "managers other\n  manager   panvera  \nmanager last");
  const std::pair<const char*, bool> cases[] = {
      {"panvera", true}, {"Panvera", false}, {"other", false}, {"last", true}};
  for (const auto& [name, registered] : cases) EXPECT_EQ(axo_client::ManagerRegistered(name), registered) << name;
}
