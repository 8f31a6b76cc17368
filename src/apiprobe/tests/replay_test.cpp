// A file that was recorded on one server, played on another: a stand-in that has other ids and keys for everything.
#include <gmock/gmock.h>
#include <kit/testkit.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>
#include <mutex>
#include <thread>

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

namespace {

/// Answers on a manager's two sockets: with the reply of the longest known beginning of the query or body.
class StandIn {
 public:
  StandIn(const std::string& manager, const StringMap& replies) : replies_(replies) {
    for (const std::string door : {".sock", ".adm.sock"}) {
      sockaddr_un address{AF_UNIX};
      ("tmp/" + manager + door).copy(address.sun_path, sizeof address.sun_path - 1);
      const int listener = listeners_.emplace_back(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
      EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) | listen(listener, 8), 0);
      threads_.emplace_back([this, listener, head = door == ".sock" ? "Content-Type: text/xml\n\n" : ""] {
        for (int client; (client = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(client)) {
          const std::string answer = head + ("<doc>" + Answer(client) + "</doc>");
          send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
        }
      });
    }
  }
  ~StandIn() {
    for (const int listener : listeners_) shutdown(listener, SHUT_RDWR);
    for (auto& thread : threads_) thread.join();
    for (const int listener : listeners_) close(listener);
  }

  StringVector asked;

 private:
  std::string Answer(int client) {
    const auto read = [client](size_t size) {
      std::string bytes(size, '\0');
      if (size) recv(client, bytes.data(), size, MSG_WAITALL);
      return bytes;
    };
    StringMap env;
    for (std::uint32_t size; std::memcpy(&size, read(4).data(), 4), size;) {
      std::string value = read(size);
      const std::string name = str::GetWord(value, '=');
      env[name] = value;
    }
    const bool post = env["REQUEST_METHOD"] == "POST";
    std::string query = post ? read(static_cast<size_t>(str::Int(env["CONTENT_LENGTH"]))) : env["QUERY_STRING"];
    query.erase(std::min({query.find("&lang="), query.find("&out=xml"), query.size()}));
    const std::lock_guard lock(mutex_);
    asked.push_back(query);
    std::string reply = "<ok/><auth>live</auth>";
    for (const auto& [begin, known] : replies_)
      if (query.starts_with(begin)) reply = known;
    return reply;
  }

  const StringMap replies_;
  std::mutex mutex_;
  std::vector<int> listeners_;
  std::vector<std::thread> threads_;
};

/// A request of a test file. A text with a line end is sent as a body.
std::string Call(int id, const std::string& attributes, const std::string& sent, const std::string& recorded = "",
                 const std::string& more = "") {
  const bool body = sent.find('\n') != std::string::npos || attributes.find("post") != std::string::npos;
  const auto param = [](const std::string& name, const std::string& value) {
    return "<param name='" + name + "'>" + str::url::Encode(value) + "</param>";
  };
  return "<request id='" + std::to_string(id) + "' " + attributes + "><params>" +
         param("REQUEST_METHOD", body ? "POST" : "GET") + param("QUERY_STRING", body ? "" : sent) +
         param("CONTENT_LENGTH", body ? std::to_string(sent.size()) : "0") + "</params><postdata>" +
         (body ? str::url::Encode(sent) : "") + "</postdata><answer><doc>" + recorded + "</doc></answer>" + more +
         "</request>";
}

std::string Multipart(const std::string& name, const std::string& value) {
  const std::string boundary = "----------x";
  return boundary + "\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" + value + "\r\n" + boundary +
         "--";
}

class ReplayTest : public testing::Test {
 protected:
  void SetUp() override {
    const std::string panel = testkit::PanelDir();
    testkit::Shell("rm -rf bin lib sbin tmp var files; mkdir -p bin sbin tmp var/m.test files; cp " + panel +
                   "/bin/launcher bin; ln -s " + panel + "/lib lib; ln -s ../bin/launcher sbin/apiprobe");
    testkit::WriteFile("bin/core", "#!/bin/sh\n[ \"$2\" != -b ] || echo 3\n");
    testkit::Shell("chmod +x bin/core");
  }

  static testkit::Output Play(const std::string& manager, const std::string& requests,
                              const std::string& options = "") {
    testkit::WriteFile("files/a.xml", "<doc manager='" + manager + "'>" + requests + "</doc>");
    return testkit::Shell("sbin/apiprobe " + options + " files 2>&1");
  }
};

const std::string Modify = " modify='yes'";

TEST_F(ReplayTest, ChoosesWhatHasTheSameWords) {
  const auto form = [](const std::string& gold, const std::string& home) {
    return "<metadata name='a.edit'><form><select name='plan'/><tree name='dir'/></form></metadata>"
           "<slist name='plan'><val key='0'>Tin</val><val key='" +
           gold +
           "'>Gold</val></slist>"
           "<tlist name='dir'><val key='" +
           home + "'>Home</val></tlist>";
  };
  StandIn core("m", {{"func=a.edit", form("81", "/srv")}});
  const auto run = Play("m", Call(1, "action='a.edit'", "func=a.edit", form("1", "/home")) +
                                 Call(2, "action='a.edit'" + Modify, "plan=1&dir=/home", form("1", "/home")) +
                                 Call(3, "action='a.edit'" + Modify, Multipart("plan", "1")));
  EXPECT_EQ(run.code, 0) << run.text;
  EXPECT_THAT(core.asked, IsSupersetOf({std::string("plan=81&dir=/srv"), Multipart("plan", "81")}));
}

TEST_F(ReplayTest, AWizardsChoicesHoldForItsLaterSteps) {
  const auto step = [](const std::string& key) {
    return "<metadata name='w.one'><form wizard='w'><select name='os'/><field><list name='rows' key='item'/></field>"
           "</form></metadata><step name='w.one'/><step name='w.two'/><slist name='os'><val key='" +
           key + "'>Debian</val></slist><list name='rows'><elem><item>" + key +
           "0</item><title>Big</title></elem></list>";
  };
  StandIn core("m", {{"func=w", step("7")}});
  Play("m", Call(1, "action='w'", "func=w", step("1")) + Call(2, "action='w.one' post=''" + Modify, "os=1&item=10") +
                Call(3, "action='w.two'" + Modify, "two=&os=1&item=10"));
  EXPECT_THAT(core.asked, IsSupersetOf({"os=7&item=70", "two=&os=7&item=70"}));
}

TEST_F(ReplayTest, FollowsIdsThroughListsAddressesAndVariables) {
  StandIn core("m", {{"make", "<id>9</id><ok type='form'>func=b.edit&amp;plid=44</ok>"},
                     {"list",
                      "<metadata type='list' key='id' keyname='name'><toolbtn func='a.edit'/></metadata>"
                      "<elem><id>9</id><name>bob</name></elem><elem><id>1</id><ref>x (31)</ref></elem>"}});
  Play("m",
       Call(1, "action='a.edit'" + Modify, "make", "<id>1</id>") + Call(2, "action='a'", "list") +
           Call(3, "action='a.edit'" + Modify, "elid=1&name=bob", "<tparams><elid>1</elid></tparams>") +
           Call(4, "action='b.edit'", "plid=2&ref=0&who=0", "",
                "<localmacro><m name='x' field='who'>eve</m></localmacro>") +
           "<globalvariable getcreatestep='1' getparamstep='2' paramname='ref' applyparam='ref'>4</globalvariable>");
  EXPECT_THAT(core.asked, IsSupersetOf({"elid=9&name=bob", "plid=44&ref=31&who=eve"}));
}

TEST_F(ReplayTest, KeepsPairsOfIdsForTheBillingManagersNestedLists) {
  StandIn core("zendrill", {{"func=actionlist", "<elem><type>list</type><axo>zendrill</axo><action>a</action></elem>"},
                            {"func=a&", "<toolbtn func='a.edit' type='new'/><toolbtn func='a.sub' type='editlist'/>"},
                            {"func=a.sub&", "<toolbtn func='a.sub.edit'/><toolbtn func='a' type='back'/>"},
                            {"make", "<id>9</id><ok/>"}});
  Play("zendrill", Call(1, "action='a.edit'" + Modify, "make", "<id>1</id>") +
                       Call(2, "action='a.edit'", "open&elid=1", "<tparams><elid>1</elid></tparams>") +
                       Call(3, "action='a.sub.edit'", "sub=&plid=1&elid=5", "<plid>1</plid><tparams/>"));
  EXPECT_THAT(core.asked, IsSupersetOf({"open=&elid=9", "sub=&plid=9&elid="}));
}

TEST_F(ReplayTest, FindsThatAMultipartDeletionHasDeletedNothing) {
  StandIn core("m", {{"func=a", "<metadata key='name'/><elem><name>bob</name></elem>"}});
  const auto run = Play("m", Call(1, "action='a.delete'", Multipart("elid", "bob")));
  EXPECT_THAT(run.text, HasSubstr("with id: bob\nerror does not occur"));
  EXPECT_EQ(run.code, 1);
}

TEST_F(ReplayTest, ACheckThatWaitsAsksAgainWithTheBodyAndFailsOnce) {
  StandIn core("m", {{"look", "<state>busy</state>"}});
  const auto run = Play(
      "m", Call(1, "action='a' post=''", "look=", "", "<check class='check' fieldname='state' wait='3'>done</check>"));
  EXPECT_EQ(std::ranges::count(core.asked, "look="), 3);
  EXPECT_THAT(run.text,
              HasSubstr("1.1\t\tCheck value for field state expected 'done' got 'busy'\033[1;31m ERR\033[0m\n\n"));
}

TEST_F(ReplayTest, AnEnvironmentStandsUntilTheRunEndsAndTheRestIsCleanedUp) {
  testkit::WriteFile("var/m.test/base.xml", "<doc manager='m'><info><environment>on</environment></info>" +
                                                Call(1, "action='e.edit'" + Modify, "make-e") +
                                                Call(2, "action='e.delete'", "drop-e") + "</doc>");
  StandIn core("m", {{"make", "<id>9</id><ok/>"}, {"func=a.delete", "<error type='busy'/>"}});
  const auto run =
      Play("m",
           "<localdependency>base</localdependency>" + Call(1, "action='b.c.edit'" + Modify, "make&plid=3") +
               Call(2, "action='a.edit'" + Modify, "make-a", "<id>1</id>"),
           "--junit");
  std::erase_if(core.asked, [](const auto& query) {
    return !query.starts_with("make") && !query.starts_with("drop") && query.find(".delete") == std::string::npos;
  });
  EXPECT_THAT(core.asked, testing::ElementsAre("make-e", "make&plid=3", "make-a", "func=a.delete&elid=9",
                                               "func=b.c.delete&elid=9&plid=3", "drop-e", "func=a.delete&elid=9"))
      << run.text;
  EXPECT_THAT(testkit::ReadFile("var/delete_objects"), AllOf(HasSubstr("a.edit"), Not(HasSubstr("b.c.edit"))));
}

TEST_F(ReplayTest, ADependencyRunLeavesItsDeletionsToALaterOne) {
  StandIn core("m", {});
  Play("m", Call(1, "action='a.edit'" + Modify, "make") + Call(2, "action='a.delete'", "drop"), "--depend");
  EXPECT_THAT(core.asked, AllOf(Contains("make"), Not(Contains("drop"))));
  const auto later = testkit::Shell("timeout 60 sbin/apiprobe --depend-del 2>&1");
  EXPECT_EQ(later.code, 0) << later.text;
  EXPECT_THAT(core.asked, Contains("drop"));
}

TEST_F(ReplayTest, ABranchsFileIsPlayedOnlyForItUntilItIsMerged) {
  StandIn core("m", {});
  const std::string file = "<info><branch>next</branch></info>" + Call(1, "action='a'", "look");
  EXPECT_THAT(Play("m", file).text, HasSubstr("Total: 0."));
  EXPECT_THAT(Play("m", file, "--branch next --html").text, HasSubstr("CALL: a<font color='green'> OK</font><br/>"));
  testkit::WriteFile("sbin/axoctl", "#!/bin/sh\necho \"$@\" >var/called\n");
  testkit::Shell("chmod +x sbin/axoctl");
  EXPECT_THAT(Play("m", file, "--branch next --merge").text, HasSubstr("Total: 0."));
  EXPECT_THAT(testkit::ReadFile("files/a.xml"), AllOf(HasSubstr("revision=\"1\""), HasSubstr("<branch>master<")));
  EXPECT_EQ(testkit::ReadFile("var/called"), "-m m test.synchronize\n");
}

TEST_F(ReplayTest, AnIndicatorHasTwoValues) {
  StandIn core("m", {{"look",
                      "<metadata key='name'/><elem><name>bob</name><disk_used>10</disk_used>"
                      "<disk_total>20</disk_total></elem>"}});
  const auto play = [](const std::string& expected) {
    return Play("m",
                Call(1, "action='a'", "look", "",
                     "<check class='check' colname='disk' coltype='indicator' elid='bob'>" + expected + "</check>"));
  };
  EXPECT_EQ(play("10 / 20").code, 0);
  EXPECT_THAT(play("10/30").text, HasSubstr("indicator total disk_total expected '30' got '20'"));
}

TEST_F(ReplayTest, FollowsABasketAndAListTwoLevelsDeepThatOnlyAUserHas) {
  StandIn core("zendrill", {{"func=actionlist", "<elem><type>list</type><axo>zendrill</axo><action>a</action></elem>"},
                            {"func=desktop", "<mainmenu level='16'><node><node action='a'/></node></mainmenu>"},
                            {"func=desktop&out=devel&su=admin", "<mainmenu level='29'/>"},
                            {"func=a", "<toolbtn func='a.edit' type='new'/><toolbtn func='a.sub' type='editlist'/>"},
                            {"func=a&out=devel&su=admin", ""},
                            {"func=a.sub", "<toolbtn func='a.sub.edit'/><toolbtn func='a' type='back'/>"},
                            {"make", "<id>9</id><ok type='form'>func=basket&amp;billorder=55</ok>"}});
  const auto run =
      Play("zendrill", Call(1, "action='su'", "switch") + Call(2, "action='a.edit'" + Modify, "make", "<id>1</id>") +
                           Call(3, "action='a.sub.edit'", "sub=&plid=1/1", "<plid>1/1</plid>") +
                           Call(4, "action='basket'", "pay=&id=3"));
  EXPECT_THAT(core.asked, IsSupersetOf({"sub=&plid=9/9", "pay=&id=55"})) << run.text;
}

TEST_F(ReplayTest, TheReportHoldsWhateverACommandPrints) {
  StandIn core("m", {});
  Play("m", R"(<request id='1' type='console' command="printf '\033[1m]]>\377 end'; false"/>)", "--junit");
  EXPECT_THAT(axo_xml::XmlFile("apiprobeout.xml").GetNode("//failure").Str(), HasSubstr(" end"));
}

TEST_F(ReplayTest, TheNodesThatRanAreStartedAgainOnEveryWayOut) {
  StandIn core("panvera", {{"func=node",
                            "<elem><name color='green'>main</name></elem><elem><name>up</name></elem>"
                            "<elem><name>down</name><active>off</active></elem>"}});
  EXPECT_NE(Play("panvera", "", "no-such-folder").code, 0);
  EXPECT_THAT(core.asked, AllOf(IsSupersetOf({"func=node.stop&elid=up", "func=node.start&elid=up"}),
                                Not(Contains("func=node.start&elid=down")), Not(Contains(HasSubstr("main")))));
}

}  // namespace
