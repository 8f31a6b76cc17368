/*
 * Tests how functions are registered, hooked, called and answered. The modules at the top put
 * small functions in place that leave nodes in the reply, pass a call on, skip or fail. The tests
 * call them, mostly through Ask as one of the test users, and compare the joined texts of those
 * nodes. Refusals are compared as the text that Caught returns, which is "nothing" when no error
 * was raised.
 */
#include <libaxo/axostr_codec.h>
#include <tvoapi/error.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/tvoapi2.h>

#include "rightskit.h"

using namespace rightskit;
using namespace tvo_api;
using testkit::Caught;

namespace {

// ---- The order of modules

std::string& Made() {
  static std::string made;
  return made;
}
TVO_MODULE(services, "axo:services") {
  Made() += " services";
}
TVO_MODULE(connected, "axo:connection") {
  Made() += " connection";
}
TVO_MODULE(finished, "axo:finish") {
  Made() += " finish";
}
TVO_MODULE(roof, "wall") {
  Made() += " roof";
}
TVO_MODULE(wall, "floor session") {
  Made() += " wall";
}
TVO_MODULE(floor, "") {
  Made() += " floor";
}
// Nothing here provides "air", so this body doesn't run and castle is missing from the expected
// order.
TVO_MODULE(castle, "air") {
  Made() += " castle";
}

// ---- Functions to call

using Body = std::function<void(Session&)>;
struct Function : Action {
  Function(const char* name, Body body, axo_access::AccessMask access = axo_access::AccessRegistered)
      : Action(name, access), body_(std::move(body)) {}
  void Execute(Session& ses) const override { body_(ses); }

 private:
  const Body body_;
};

/// Leaves a trace of its runs.
struct Hook : Event {
  Hook(const std::string& func, const std::string& name, Priority priority, const std::string& relative,
       const std::string& label = {})
      : Event(func, name, priority, relative), label_(label.empty() ? name : label) {}
  void BeforeExecute(Session& ses) const override { ses.NewNode("before", label_); }
  void AfterExecute(Session& ses) const override { ses.NewNode("after", label_); }

 private:
  const std::string label_;
};

struct Even : CheckValue {
  Even() : CheckValue("even", true, axo_access::AccessAll) {}
  Result Check(std::string& value, const std::string& args, StringMap& params) const override {
    // Filled before the first return, so that a failed check has them for its message too.
    params = {{"#kind", "number"}, {"rest", args}};
    // The result picks the message: "_nonumber" gives desc_nonumber, "odd" gives desc_even_odd and
    // plain false gives desc_even, as the test of fields below expects.
    if (value.find_first_not_of("0123456789") != std::string::npos) return "_nonumber";
    if (str::Int(value) % 2) return args.empty() ? Result(false) : Result("odd");
    value = "0" + value;
    return true;
  }
};

/// Notes an element that failed in its report, as an element with a request of its own does.
struct Wash : GroupAction {
  Wash() : GroupAction("wash", axo_access::AccessRegistered) {}
  void ProcessOne(Session& ses, const std::string& elid) const override {
    // Only wool fails, so the list "silk, wool" shows that one bad element makes the whole call
    // fail.
    if (elid != "wool") return;
    ses.SetIParam("group_error", "<doc><warning elid='wool'><error type='trial' object='wool'/></warning></doc>");
  }
};

TVO_MODULE(functions, "") {
  MakeFunctions();
  new Even;
  new Function("who", [](Session& ses) { ses.NewNode("who", ses.auth.name() + " " + ses.auth.real("name")); });
  new Function("inner", [](Session& ses) {
    if (ses.Param("do") == "fail") throw axo_err::Error("trial", "thing");
    ses.NewNode("done");
    // With do=skip outer is ended as well and never adds its "reached" node; SkipAll alone lets
    // outer go on.
    if (ses.Param("do") == "skip") Skip(SkipCaller);
    SkipAll();
  });
  new Function("outer", [](Session& ses) {
    InternalCall(ses, "inner", "do=" + ses.Param("do"));
    ses.NewNode("reached");
  });
  new Function("sender", [](Session& ses) {
    // The same word goes out as elid, which wash reads, and as do, which inner reads. The
    // ampersand in the domain shows whether values survive the sending.
    Submit(ses, ses.Param("to"), {{"elid", ses.Param("what")}, {"do", ses.Param("what")}, {"domain", "a&b"}});
    ses.NewNode("sent");
  });
  new Wash;
  new Function("rows", [](Session& ses) {
    for (int i = 0; i < 10; ++i) ses.NewElem();
  });
}

class Functions : public RightsTest {
 protected:
  static void SetUpTestSuite() {
    // Message names run from the general to the particular: the type of the error alone, then with
    // an object, or with a level after two underscores. The message "circle" holds __why__,
    // through which a test below makes it contain itself.
    testkit::WriteFile("etc/xml/panvera_zz.xml", R"(<axodata><lang name="en"><messages name="trial">
      <msg name="msg_error_trial">Something of __what__</msg><msg name="msg_error_trial__29">Ask yourself</msg>
      <msg name="msg_error_trial_thing">No __what__, __why__</msg><msg name="msg_error_trial_domain">No __PUNY__what__</msg>
      <msg name="reason">since __what__ is gone</msg><msg name="circle">__why__ again</msg>
      </messages></lang></axodata>)");
    RightsTest::SetUpTestSuite();
  }
};

TEST_F(Functions, ModulesComeWhenWhatTheyNeedIsThere) {
  // This is the exact reverse of the order of declaration, so running the modules as they are
  // written would fail.
  EXPECT_EQ(Made(), " floor wall roof finish connection services");
}

TEST_F(Functions, HooksRunInTheirPlaces) {
  // Hooks are made in the order listed and must run in that of the string. In the first case After
  // adds at the end and Before at the front: a, a b, c a b, d c a b. In the second the greater
  // number runs first, and a hook without one stands between 200 and 50. In the third x goes
  // before z and w right behind y. The last is a circle, in which both must still run.
  const struct {
    const char* order;
    std::vector<std::tuple<std::string, Event::Priority, std::string>> hooks;
  } cases[] = {
      {"d c a b",
       {{"a", Event::After, ""}, {"b", Event::After, ""}, {"c", Event::Before, ""}, {"d", Event::Before, ""}}},
      {"heavy usual light",
       {{"light", Event::After, "#50"}, {"usual", Event::After, ""}, {"heavy", Event::After, "#200"}}},
      {"y w x z",
       {{"y", Event::After, ""}, {"z", Event::After, ""}, {"x", Event::Before, "z"}, {"w", Event::After, "y"}}},
      {"b a", {{"a", Event::After, "b"}, {"b", Event::After, "a"}}},
  };
  for (const auto& c : cases) {
    // The index of the case is part of the name, hooked0 to hooked3, which keeps the hooks of one
    // case from another's function.
    const Function function(("hooked" + std::to_string(&c - cases)).c_str(), [](Session&) {});
    std::vector<std::unique_ptr<Hook>> hooks;
    for (const auto& [name, priority, relative] : c.hooks) {
      hooks.push_back(std::make_unique<Hook>(function.name(), name, priority, relative));
      Ask("ann", function.name());  // a call at the start doesn't settle the order for good
    }
    const auto reply = Ask("ann", function.name());
    EXPECT_EQ(Texts(reply, "/doc/before"), c.order);
    EXPECT_EQ(Texts(reply, "/doc/after"), c.order);
  }
}

TEST_F(Functions, TheFirstOfANameStays) {
  const Function first("twice", [](Session& ses) { ses.NewNode("first"); });
  {
    // Lives only within these braces: neither its making nor its end may take the name from the
    // first.
    const Function second("twice", [](Session&) {});
  }
  EXPECT_TRUE(Ask("ann", "twice").GetNode("/doc/first"));
  EXPECT_EQ(Caught([] { GetAction("never"); }), "missed function");
}

TEST_F(Functions, CallEachOther) {
  EXPECT_TRUE(Ask("ann", "outer").GetNode("/doc/reached"));
  const auto skipped = Ask("ann", "outer", "do=skip");
  EXPECT_FALSE(skipped.GetNode("/doc/reached"));
  EXPECT_EQ(skipped.GetRoot().GetProp("final"), "yes");
  try {
    Ask("ann", "outer", "do=fail");
    FAIL();
  } catch (const axo_err::Error& error) {
    EXPECT_EQ(Texts(error.xml(), "//stack/action"), "inner outer");
  }
  // An unknown name gives an empty reply here, whereas GetAction raises an error for it.
  EXPECT_FALSE(InternalCall("never").GetNode("/doc/*"));
  EXPECT_EQ(Caught([] { Ask("cid", "actionlist"); }), "access function");
}

TEST_F(Functions, SubmitSaysWhatWasNotDone) {
  const struct {
    const char *func, *what, *outcome;
  } cases[] = {{"sites.edit", "a", "nothing"},      {"inner", "", "nothing"},
               {"never", "", "missed function"},    {"actionlist", "", "access function"},
               {"inner", "fail", "trial thing"},    {"wash", "silk", "nothing"},
               {"wash", "silk, wool", "trial wool"}};
  for (const auto& c : cases) {
    bool sent = false;
    const std::string query = std::string("to=") + c.func + "&what=" + str::url::Encode(c.what);
    EXPECT_EQ(Caught([&] { sent = bool(Ask("cid", "sender", query).GetNode("/doc/sent")); }), c.outcome) << query;
    // Submit has to raise what went wrong, so the sender gets to its "sent" node just when the
    // outcome is "nothing".
    EXPECT_EQ(sent, std::string("nothing") == c.outcome) << query;
  }
  EXPECT_EQ(Sites::site["domain"], "a&b");  // the form was sent, not only asked for
  EXPECT_TRUE(Submit("actionlist").GetNode("/doc/elem"));
}

TEST_F(Functions, RunAsUsersWhomTheCallerOwns) {
  // An answer is the user's name and then the real caller's, so "cid ann" is ann acting as cid.
  // Rights go down only: cid can't become ann. An unknown user gives another error than one whom
  // the caller doesn't own.
  const struct {
    const char *caller, *user, *answer;
  } cases[] = {{"ann", "cid", "cid ann"},     {"bob", "cid", "cid bob"},     {"bob", "bob", "bob bob"},
               {"bob", "eve", "access user"}, {"cid", "ann", "access user"}, {"ann", "nobody", "auth usernotfound"}};
  for (const auto& c : cases) {
    std::string answer;
    const std::string refused =
        Caught([&] { answer = Texts(Ask(c.caller, "who", std::string("su=") + c.user), "/doc/who"); });
    EXPECT_EQ(answer.empty() ? refused : answer, c.answer) << c.caller << " as " << c.user;
  }
}

TEST_F(Functions, LongListsAreCutForPeople) {
  testkit::WriteFile("var/userconf/panvera.cid", "RecordLimit 3\n");
  struct Html : panelkit::Request {
    Html() : Request("") { set_format(GetFormat("html")); }
  };
  // The limit of 3 cuts the ten rows in an HTML page and adds a banner; the same function called
  // through Ask gives all 10.
  const auto page = InternalCall(Html(), Who("cid"), GetAction("rows"));
  EXPECT_EQ(page.GetNodes("/doc/elem").size(), 3u);
  EXPECT_TRUE(page.GetNode("/doc/banner[@id='recordlimit']"));
  EXPECT_EQ(Ask("cid", "rows").GetNodes("/doc/elem").size(), 10u);
}

// ---- What people read

TEST_F(Functions, ErrorsSayWhatTheReaderMayKnow) {
  // An object without a message of its own falls back to the general one, and level 29 takes the
  // text marked __29. An unknown reason leaves its place empty, hence the blank after the comma.
  // __PUNY__ turns the encoded domain back into letters.
  const struct {
    int level;
    const char *object, *what, *why, *text;
  } cases[] = {
      {16, "thing", "bread", "reason", "No bread, since bread is gone"},
      {16, "thing", "bread", "unknown", "No bread, "},
      {16, "other", "bread", "", "Something of bread"},
      {29, "other", "bread", "", "Ask yourself"},
      {16, "domain", "xn--e1afmkfd.xn--p1ai", "", "No пример.рф"},
  };
  for (const auto& c : cases) {
    axo_err::Error error("trial", c.object);
    error.add_param("what", c.what).add_message("why", c.why).add_param("path", "/etc/shadow", axo_access::AccessAdmin);
    FillupErrorXml(c.level, error, "en", "trial");
    EXPECT_EQ(GetErrorMessage(c.level, error, "en"), c.text);
    // The path is a parameter for administrators: it has to be in the XML at level 29 and must be
    // missing at 16.
    EXPECT_EQ(error.xml().Str().find("shadow") == std::string::npos, c.level < 29);
  }
  axo_err::Error circle("trial", "thing");
  // The reason refers to itself, so filling it in has to come to an end instead of going round
  // forever.
  circle.add_message("why", "circle");
  FillupErrorXml(16, circle, "en", "trial");
  EXPECT_THAT(GetErrorMessage(16, circle, "en"), testing::HasSubstr("again"));
}

TEST_F(Functions, FieldsAreCheckedWhileTheUserTypes) {
  const auto check = [](const std::string& query) {
    try {
      return Ask("cid", "check.even", query).GetNode("/doc/value").Str();
    } catch (const axo_err::Error& error) {
      return error.object() + " " + Texts(error.xml(), "//param[@name='desc' or @name='kind' or @name='rest']");
    }
  };
  // A lone blank comes back empty, which shows that Check isn't run on it: it would have added a 0
  // or refused the blank.
  EXPECT_EQ(check("value=%20"), "");
  EXPECT_EQ(check("value=%204"), "04");
  EXPECT_EQ(check("value=5"), "value desc_even number");
  EXPECT_EQ(check("value=5&args=x&name=count"), "count desc_even_odd number x");
  EXPECT_EQ(check("value=a&name=count"), "count desc_nonumber number");
}

// ---- Parameters

TEST_F(Functions, NestedCallsSeeTheRequestAsItStands) {
  const Function function("params", [](Session& ses) {
    ses.SetParam("b", "2");
    ses.DelParam("c");
    SessionConnection connection(ses);
    connection.set_param("d", "4");
    connection.del_param("a");
    StringVector names;
    connection.GetParams(names);
    for (const auto& name : names) ses.NewNode("param", name + "=" + connection.param(name));
    EXPECT_TRUE(connection.isInternal());
    EXPECT_FALSE(connection.has_param("a") || connection.has_param("c"));
  });
  // Changes made through the session and through the connection both show: a and c are gone, b is
  // 2, d is added, and the two values of x are joined into one.
  EXPECT_EQ(Texts(Ask("ann", "params", "a=1&b=1&c=1&x=1&x=2"), "/doc/param"),
            "func=params lang=en x=1, 2 b=2 d=4 out=devel");
}

TEST_F(Functions, JsonAnswersGrowIntoLists) {
  const panelkit::Request request("a=on&b=yes");
  const Authen who = Who("ann");
  tvo_api2::Session ses(request, who, tvo_api2::GetAction("dummy"));
  ses.action.Run(ses);
  ses.NewNode("x")["n"] = 1;
  ses.NewNode("x")["n"] = 2;
  ses.NewElem();
  EXPECT_EQ(ses.reply["test"].asString(), "ok");
  // The second x makes a list of two, and a single elem is a list already: 2 + 2 + 1 is 5.
  EXPECT_EQ(ses.reply["x"][1]["n"].asInt() + ses.reply["x"].size() + ses.reply["elem"].size(), 5u);
  EXPECT_TRUE(ses.Checked("a") && !ses.Checked("b"));
  EXPECT_EQ(Caught([] { tvo_api2::GetAction("never"); }), "missed function");
}

}  // namespace
