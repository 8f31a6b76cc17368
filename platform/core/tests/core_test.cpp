#include <libaxo/axohash.h>
#include <libaxo/axostr_codec.h>
#include <sys/fsuid.h>

#include <atomic>
#include <chrono>
#include <map>
#include <thread>

#include "corekit.h"

namespace {

using namespace corekit;
using testing::HasSubstr;
using testing::Not;

struct CoreProcess : CoreTest {
  const Browser bob{"bob", "bob's:word"};
  const Browser eve{"eve", "eve's word"};
};

std::string NewNote(const Browser& user, const std::string& text) {
  return Text(user.Ask("func=note.edit&sok=ok&kind=idea&" + Query({{"text", text}})), "/doc/id");
}

// ---- Users

TEST_F(CoreProcess, UsersNeverReachEachOthersRows) {
  const std::string his = NewNote(bob, "bob's secret"), hers = NewNote(eve, "eve's own");
  bob.Ask("func=note.remark.edit&sok=ok&text=bob%27s+remark&plid=" + his);
  eve.Ask("func=note.remark.edit&sok=ok&text=hers&plid=" + hers);
  const std::string remark = Text(eve.Ask("func=note.remark&elid=" + hers), "/doc/elem/id");
  const auto all_of_bob = [&] { return bob.Ask("func=note").Str() + bob.Ask("func=note.remark&elid=" + his).Str(); };
  const std::string before = all_of_bob();
  ASSERT_THAT(before, testing::AllOf(HasSubstr("bob's secret"), HasSubstr("bob's remark")));

  for (std::string tried : {"func=note",
                            "func=note&elid=HIS",
                            "func=note&owner=bob",
                            "func=note&su=bob",
                            "func=note&has_record=HIS",
                            "func=note&filter=on&owner=bob",
                            "func=note&internal_filter_data=1%3D1",
                            "func=note&elid=HIS&tnodata=off",
                            "func=note&filter=on&filter_data=1%3D1",
                            "func=note&type=internal&username=bob",
                            "func=note.edit&elid=HIS",
                            "func=note.edit&elid=HIS&sok=ok&text=stolen",
                            "func=note.edit&elid=HERS&sok=ok&id=HIS&text=stolen",
                            "func=note.edit&sok=ok&id=HIS&text=stolen",
                            "func=note.edit&elid=HIS&sv_field=text&text=stolen",
                            "func=note.edit&elid=0+OR+id%3DHIS",
                            "func=note.delete&elid=HIS",
                            "func=note.delete&elid=HERS,+HIS",
                            "func=note.delete.one&elid=HIS",
                            "func=note.suspend&elid=HIS",
                            "func=note.resume&elid=HIS",
                            "func=note.mark&elid=HIS",
                            "func=note.remark&elid=HIS",
                            "func=note.remark&elid=HERS&plid=HIS",
                            "func=note.remark.edit&elid=HISREMARK",
                            "func=note.remark.edit&sok=ok&plid=HIS&text=stolen",
                            "func=note.remark.delete&elid=HISREMARK",
                            "func=note.remark.edit&elid=HERREMARK&sok=ok&note=HIS&text=stolen",
                            "func=note.add&sok=ok&kind=idea&text=stolen&elid=HIS",
                            "func=note.add&step=note.delete&elid=HIS",
                            "func=note.add.note.edit&elid=HIS",
                            "func=note.add.note.edit&sok=ok&elid=HIS&text=stolen",
                            "func=note.filter&sok=ok&text=%25%27+OR+1%3D1+--+",
                            "func=note",
                            "func=note.filter&sok=ok&drop=on"}) {
    str::inpl::Replace(tried, "HERREMARK", remark);
    str::inpl::Replace(tried, "HISREMARK", str::Str(str::Int(remark) - 1));
    str::inpl::Replace(tried, "HERS", hers);
    str::inpl::Replace(tried, "HIS", his);
    EXPECT_THAT(eve.Ask(tried).Str(), testing::AllOf(Not(HasSubstr("bob's secret")), Not(HasSubstr("bob's remark"))))
        << tried;
    EXPECT_EQ(all_of_bob(), before) << tried;
  }
}

TEST_F(CoreProcess, FiltersTakeAnyText) {
  for (const std::string text : {"it's", "a\nb", "x' OR 1=1 --", "x\n1=1 --", "%", "\\'", "ü \"q\""}) {
    const std::string mine = NewNote(bob, text), other = NewNote(bob, "other");
    bob.Ask("func=note.filter&sok=ok&" + Query({{"text", text}}));
    const auto list = bob.Ask("func=note");
    EXPECT_EQ(Texts(list, "/doc/elem/id"), text == "%" ? Texts(bob.Ask("func=note&filter=off"), "/doc/elem/id") : mine)
        << text;
    EXPECT_EQ(Text(list, "/doc/filter/human"), "Text ~ " + text);
    EXPECT_EQ(Text(bob.Ask("func=note.filter"), "/doc/text"), text);
    bob.Ask("func=note.filter&sok=ok&drop=on");
    EXPECT_THAT(Texts(bob.Ask("func=note"), "/doc/elem/id"), HasSubstr(other));
    bob.Ask("func=note.delete&elid=" + mine);
  }
}

TEST_F(CoreProcess, AnImposedFilterHidesRowsOnEveryRoad) {
  const Browser ann("ann", "ann's word");
  const std::string idea = NewNote(bob, "an idea"),
                    task = Text(bob.Ask("func=note.edit&sok=ok&kind=task&text=a+task"), "/doc/id");
  const std::string imposed = "func=userrights.filter&plid=bob&elid=note";
  bob.Ask("func=note.remark.edit&sok=ok&text=old+remark&plid=" + task);
  const std::string remark = Text(bob.Ask("func=note.remark&elid=" + task), "/doc/elem/id");
  ann.Ask(imposed + "&sok=ok&kind=idea");
  EXPECT_EQ(Text(ann.Ask(imposed), "/doc/kind"), "idea");
  EXPECT_THAT(Text(ann.Ask("func=userrights&elid=bob"), "/doc/elem[name='note']/filter_direct"), HasSubstr("Idea"));

  EXPECT_THAT(bob.Ask("func=note").Str(), testing::AllOf(HasSubstr("an idea"), Not(HasSubstr("a task"))));
  bob.Ask("func=note.filter&sok=ok&kind=task");  // his own filter can't widen it
  EXPECT_EQ(Texts(bob.Ask("func=note"), "/doc/elem/id"), "");
  bob.Ask("func=note.filter&sok=ok&drop=on");
  for (const std::string& tried :
       {"func=note.edit&elid=" + task, "func=note.edit&sok=ok&text=stolen&kind=idea&elid=" + task,
        "func=note.mark&elid=" + idea + ", " + task, "func=note.delete&elid=" + task, "func=note.remark&elid=" + task,
        "func=note.remark.edit&elid=" + remark, "func=note.remark.edit&plid=" + task + "&elid=" + remark,
        "func=note.remark.edit&sok=ok&text=more&plid=" + task, "func=note.add.note.edit&elid=" + task}) {
    const std::string reply = bob.Ask(tried).Str();
    EXPECT_THAT(reply, testing::AllOf(HasSubstr("<error"), Not(HasSubstr("a task")), Not(HasSubstr("old remark"))))
        << tried;
  }
  EXPECT_EQ(Text(bob.Ask("func=note.edit&elid=" + idea), "/doc/text"), "an idea");

  ann.Ask(imposed + "&sok=ok&kind=*");
  EXPECT_EQ(Text(bob.Ask("func=note.edit&elid=" + task), "/doc/text"), "a task");
}

TEST_F(CoreProcess, AnImposedPeriodHolds) {
  const Browser ann("ann", "ann's word");
  for (const char* day : {"2019-01-31", "2024-01-31"})
    bob.Ask(std::string("func=note.edit&sok=ok&kind=idea&text=x&day=") + day);
  const std::string imposed = "func=userrights.filter&plid=bob&elid=note&sok=ok&kind=*";
  ann.Ask(imposed + "&day=other&daystart=2019-01-01&dayend=2019-12-31");
  EXPECT_EQ(Texts(bob.Ask("func=note"), "/doc/elem/day"), "2019-01-31");

  // Its words are made anew for a reader of another language; what it restricts stays.
  testkit::Shell("sed -i /Human/d var/userconf/trial.bob");
  EXPECT_EQ(Text(ann.Ask("func=userrights&elid=bob"), "/doc/elem[name='note']/filter_direct"),
            "Day = (2019-01-01 - 2019-12-31)");
  EXPECT_EQ(Texts(bob.Ask("func=note"), "/doc/elem/day"), "2019-01-31");
  ann.Ask(imposed);
}

TEST_F(CoreProcess, OffersOnlyButtonsThatMayBePressed) {
  const Browser ann("ann", "ann's word");
  const auto buttons = [](const Browser& user) { return user.Ask("func=note&out=devel").GetNodes("//toolbtn").size(); };
  EXPECT_EQ(buttons(bob), 6u);
  ann.Ask("func=userrights.suspend&plid=bob&elid=note.delete");
  EXPECT_EQ(buttons(bob), 5u);
  EXPECT_EQ(buttons(eve), 6u);
  ann.Ask("func=userrights.delete&plid=bob&elid=note.delete");
}

TEST_F(CoreProcess, FiltersRestrictEveryKindOfList) {
  const std::string old = Text(bob.Ask("func=note.edit&sok=ok&text=old&kind=idea&day=2020-01-31"), "/doc/id");
  bob.Ask("func=note.filter&sok=ok&day=other&daystart=2020-01-02&dayend=2020-01-31&kind=*");
  const auto list = bob.Ask("func=note");
  EXPECT_EQ(Texts(list, "/doc/elem/id"), old);
  EXPECT_EQ(Text(list, "/doc/filter/human"), "Day = (2020-01-02 - 2020-01-31)");
  bob.Ask("func=note.filter&sok=ok&drop=on");

  const Browser ann("ann", "ann's word");
  ann.Ask("func=session.filter&sok=ok&name=ev&level=*");
  EXPECT_THAT(Texts(ann.Ask("func=session"), "/doc/elem/realname"), testing::MatchesRegex("eve(.eve)*"));
}

TEST_F(CoreProcess, ColumnsSortAListBothWays) {
  const std::string note = NewNote(bob, "with remarks");
  for (const char* text : {"zebra", "ant"}) bob.Ask("func=note.remark.edit&sok=ok&plid=" + note + "&text=" + text);
  // As somebody who clicks on the head of the column again and again.
  std::string address = "?func=note.remark&elid=" + note;
  for (const bool rising : {true, true, false, true}) {
    const std::string page = bob.Open(address.substr(1));
    EXPECT_EQ(page.find("ant</td>") < page.find("zebra</td>"),
              address.find("p_col") == std::string::npos ? false : rising)
        << address;
    std::string rest = page.substr(page.find("<thead"));
    str::GetWord(rest, std::string("<a href=\""));
    address = str::Replace(str::GetWord(rest, '"'), "&amp;", "&");
  }
  // The next page goes on in that order.
  const std::string page = bob.Open("func=note.remark&p_cnt=1&p_col=%2Btext&elid=" + note);
  EXPECT_THAT(page, testing::AllOf(HasSubstr("zebra</td>"), Not(HasSubstr("ant</td>"))));
  std::string rest = page.substr(0, page.find("&amp;p_num=2"));
  str::RGetWord(rest, '?');
  const std::string next = page.substr(rest.size() + 1, page.find("&amp;p_num=2") - rest.size() - 1);
  EXPECT_THAT(bob.Open(str::Replace(next, "&amp;", "&") + "&p_num=2"), HasSubstr("ant</td>"));
}

TEST_F(CoreProcess, AListThatIsCutAdvisesAFilterOnlyWhereThereIsOne) {
  const std::string note = NewNote(bob, "first");
  NewNote(bob, "second");
  for (const char* text : {"one", "two"}) bob.Ask("func=note.remark.edit&sok=ok&plid=" + note + "&text=" + text);
  testkit::WriteFile("var/userconf/trial.bob", "RecordLimit 1\n");
  EXPECT_THAT(bob.Open("func=note"), HasSubstr("Use the filter"));
  EXPECT_THAT(bob.Open("func=note.remark&elid=" + note), HasSubstr("longer than the 1 rows"));
  // The last in the alphabet is also looked for among those that aren't shown.
  EXPECT_THAT(bob.Open("func=note.remark&p_col=%2Btext&elid=" + note),
              testing::AllOf(HasSubstr("longer than the 1 rows"), HasSubstr("two</td>"), Not(HasSubstr("one</td>"))));
  std::filesystem::remove("var/userconf/trial.bob");
}

TEST_F(CoreProcess, SavingLeadsToTheListFromAnyAddress) {
  const std::string answer = Post("application/x-www-form-urlencoded", "func=note.edit&sok=ok&text=x",
                                  {{"HTTP_COOKIE", "trialses5=" + bob.Id()}, {"SCRIPT_NAME", "/trial"}});
  EXPECT_THAT(answer, HasSubstr("\nLocation: /trial?func=note\n"));

  // It can't begin a page of its own.
  const std::string page =
      Post("application/x-www-form-urlencoded", "out=html&came_from=func%3Dnote",
           {{"HTTP_COOKIE", "trialses5=" + bob.Id()}, {"SCRIPT_NAME", "/api2/trial/x\nHTTP/1.1 200 OK\n\n<script>"}});
  EXPECT_THAT(page, testing::AllOf(HasSubstr("\nLocation: /api2/trial/x%0AHTTP"), Not(HasSubstr("\n<script>"))));
}

TEST_F(CoreProcess, FoldersAreChosenFromATree) {
  const std::string apt = str::hex::Encode("/etc/apt");
  const std::string note = NewNote(bob, "in a folder");
  bob.Ask("func=note.edit&sok=ok&text=x&elid=" + note + "&folder=" + apt);
  const std::string page = bob.Open("func=note.edit&elid=" + note);
  EXPECT_THAT(page, testing::ContainsRegex("<option value=\"" + str::hex::Encode("/etc") + "\">/</option>"));
  EXPECT_THAT(page, testing::ContainsRegex("<option value=\"" + apt +
                                           "\" selected>[^<]+apt</option>"));  // further to the right
}

TEST_F(CoreProcess, FormsKnowWhatTheyHeldAndWhatTheyMayHold) {
  const std::string id = NewNote(bob, "before"), edit = "func=note.edit&sok=ok&elid=" + id;
  EXPECT_EQ(Text(bob.Ask(edit + "&text=after"), "/doc/before"), "before");
  EXPECT_EQ(Error(bob.Ask(edit + "&text=%23")), "value text");
  EXPECT_EQ(Error(bob.Ask(edit + "&text=")), "required text");
  EXPECT_EQ(Text(bob.Ask(edit + "&kind=task"), "/doc/before"), "after");
}

TEST_F(CoreProcess, ARefusedFormAsksAgainForThePasswordThatWasTyped) {
  const auto field = [this](const std::string& typed) {
    const std::string page = bob.Send("func=note.edit&sok=ok&kind=idea&text=%23&word=" + typed);
    const size_t begin = page.find("<input type=\"password\"");
    return begin == page.npos ? page : page.substr(begin, page.find('>', begin) - begin);
  };
  const auto filled = HasSubstr("value=\"stored\""), required = HasSubstr("required");
  EXPECT_THAT(field("stored"), filled);
  EXPECT_THAT(field("new"), testing::AllOf(required, Not(filled)));
  EXPECT_THAT(field(""), testing::AllOf(HasSubstr("minlength=\"8\""), Not(required), Not(filled)));
}

TEST_F(CoreProcess, ChecksWhatEveryPageAsksFor) {
  const struct {
    const char *query, *answer;
  } cases[] = {
      {"int&value=+7", "7"},
      {"int&value=7x", "\"7x\" is not valid here. Please enter a whole number."},
      {"int&value=20&args=0,20", "20"},
      {"int&value=21&args=0,20", "\"21\" is not valid here. Please enter a number from 0 to 20."},
      {"int&value=-1&args=0,", "\"-1\" is not valid here. The least possible number is 0."},
      {"int&value=99999999999999999999", "\"99999999999999999999\" is not valid here. Please enter a whole number."},
      {"ip&value=2001:DB8::1", "2001:db8::1"},
      {"ip&value=::1&args=v4", "\"::1\" is not valid here. Please enter an IPv4 address, such as 192.0.2.1."},
      {"email&value=Bob@example.com", "bob@example.com"},
      {"email&value=bob", "\"bob\" is not valid here. Please enter an e-mail address, such as name@example.com."}};
  for (const auto& c : cases) {
    const auto reply = bob.Ask(std::string("func=check.") + c.query);
    EXPECT_EQ(Text(reply, "/doc/value") + Text(reply, "/doc/error/msg"), c.answer) << c.query;
  }
}

TEST_F(CoreProcess, ListsReportsByTheirTitles) {
  EXPECT_EQ(Texts(bob.Ask("func=reportlist"), "/doc/elem/*"), "notes|How many notes there are");
}

TEST_F(CoreProcess, OneElementMayFailAlone) {
  const std::string first = NewNote(bob, "one"), last = NewNote(bob, "two");
  const auto reply = bob.Ask("func=note.mark&elid=" + first + ",+999999,+" + last);
  EXPECT_EQ(Text(reply, "/doc/warning/@elid"), "999999");
  EXPECT_EQ(Text(reply, "/doc/banner[@id='groupfail_mark']/param"), "1");
  EXPECT_EQ(Texts(bob.Ask("func=note"), "/doc/elem[id=" + first + " or id=" + last + "]/text"), "one!|two!");
  Ask("func=note.mark&su=bob&elid=" + first + ",+" + last + "&auth=" + Browser("root", "super word").Id());
  EXPECT_EQ(Texts(bob.Ask("func=note"), "/doc/elem[id=" + first + " or id=" + last + "]/text"), "one!!|two!!");
}

// ---- Logins

// How many sessions a user has.
size_t Sessions(const std::string& user) {
  const Browser ann("ann", "ann's word");
  return ann.Ask("func=session").GetNodes("/doc/elem[realname='" + user + "']").size();
}

// What the list of sessions has in place of that id.
std::string Row(const std::string& id) {
  return str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(id).Str()).substr(0, 32);
}

TEST_F(CoreProcess, LetsInWhoProvesWhoHeIs) {
  const std::string whoami = "func=whoami&";
  const auto name = [](const axo_xml::Xml& reply) { return Text(reply, "/doc/user/@name"); };
  EXPECT_EQ(name(bob.Ask(whoami)), "bob");
  EXPECT_EQ(name(Ask(whoami + "auth=" + bob.Id())), "bob");
  EXPECT_EQ(name(Ask(whoami + "authinfo=bob:bob%27s:word")), "bob");  // only the first colon divides
  EXPECT_EQ(name(eve.Ask(whoami + "authinfo=bob:bob%27s:word")), "bob");

  const Browser root("root", "super word");
  const std::string key = "0123456789abcdef0123";
  EXPECT_TRUE(root.Ask("func=session.newkey&username=bob&key=" + key).GetNode("/doc/ok"));
  EXPECT_EQ(Text(Ask("func=auth&username=bob&key=" + key), "/doc/auth/@user"), "bob");
  EXPECT_EQ(Error(Ask("func=auth&username=bob&key=" + key)), "auth badkey");  // it opens once
  EXPECT_EQ(Error(eve.Ask("func=session.newkey&username=bob&key=" + key)), "access user");
  for (const char* nobody : {"", "&username="})  // he would come in as root
    EXPECT_EQ(Error(root.Ask("func=session.newkey&key=" + key + nobody)), "required username");
  // Of the server's other accounts one may become a super administrator's before the key is used.
  EXPECT_EQ(Error(Browser("ann", "ann's word").Ask("func=session.newkey&username=games&key=" + key)), "access user");
  // Whoever made one in a session of hers is too late when she has a new password.
  eve.Ask("func=session.newkey&username=eve&key=" + key);
  Ask("func=authenticate.trial.setpass&authinfo=eve:eve%27s+word&password=new");
  EXPECT_EQ(Error(Ask("func=auth&key=" + key)), "auth badkey");
}

TEST_F(CoreProcess, NobodyKeepsByAKeyWhatHeMayNoLongerDo) {
  const std::string key = "0123456789abcdef0123", new_key = "func=session.newkey&username=bob&key=" + key;
  const auto enter = [&key] { return Text(Ask("func=auth&key=" + key), "/doc/auth/@id"); };
  Browser("ann", "ann's word").Ask(new_key);
  const std::string id = enter();
  Ask(new_key + "&auth=" + id);
  const std::string again = enter();  // with a key that bob seems to have made himself
  EXPECT_EQ(Text(Ask("func=whoami&auth=" + id), "/doc/user/@name"), "bob");
  EXPECT_EQ(Text(Ask("func=whoami&auth=" + again), "/doc/user/@name"), "bob");
  testkit::WriteFile("var/userconf/trial.ann", "FunctionAccess \"note\" {\n\tDisabled on\n}\n");
  EXPECT_EQ(Error(Ask("func=whoami&auth=" + id)), "auth badid");
  EXPECT_EQ(Error(Ask("func=whoami&auth=" + again)), "auth badid");
  std::filesystem::remove("var/userconf/trial.ann");
}

TEST_F(CoreProcess, RefusesOthersAndLeavesNoSession) {
  const size_t before = Sessions("bob");
  const struct {
    const char* query;
    const char* error;
    const char* words;
  } cases[] = {
      {"func=auth&username=bob&password=wrong", "auth badpassword", "Wrong user name or password."},
      {"func=auth&username=nobody&password=bob%27s:word", "auth badpassword", "Wrong user name or password."},
      {"func=echo&authinfo=bob:wrong", "auth badpassword", "Wrong user name or password."},
      {"func=echo&authinfo=:", "auth badpassword", "Wrong user name or password."},
      {"func=auth&username=bob&key=0123456789abcdef9999", "auth badkey",
       "This link has been used already, or is too old."},
      {"func=echo&auth=0123456789abcdef01234567", "access function", "You may not use this page."},
      {"func=note.add&sok=ok&kind=idea&text=x", "access function", "You may not use this page."},
      {"func=echo&type=internal&username=bob", "access function", "You may not use this page."},
      {"func=authenticate.trial&username=bob", "access function", "You may not use this page."},
      {"func=scheduler&authinfo=ann:ann%27s+word", "access function", "You may not use this page."},
      {"func=echo&su=bob", "access user", "You may not work as the user bob."},
  };
  for (const auto& c : cases) {
    const auto reply = Ask(c.query);
    EXPECT_EQ(Error(reply), c.error) << c.query;
    EXPECT_EQ(Text(reply, "/doc/error/msg"), c.words) << c.query;
  }
  // Nor does his password help where he has not allowed himself to come from.
  testkit::WriteFile("var/userconf/trial.bob", "Access 198.51.100.0/24\n");
  for (const char* login : {"func=auth&username=bob&password=bob%27s:word", "func=echo&authinfo=bob:bob%27s:word"}) {
    EXPECT_EQ(Error(Ask(login)), "access ip") << login;
    EXPECT_EQ(Error(Ask(login, {{"REMOTE_ADDR", "198.51.100.7"}})), "") << login;
  }
  const std::string note = "func=note.edit&sok=ok&authinfo=bob:bob%27s:word&elid=" + NewNote(bob, "only his");
  EXPECT_THAT(Post("application/x-www-form-urlencoded", note), Not(HasSubstr("only his")));
  testkit::WriteFile("var/userconf/trial.bob", "");
  EXPECT_EQ(Sessions("bob"), before + 1);
}

TEST_F(CoreProcess, AnAdministratorGoesOnAsAUserAndReturns) {
  const auto ask = [](const std::string& id, const std::string& query) {
    return Ask(query, {{"HTTP_COOKIE", "trialses5=" + id}, {"HTTP_SEC_FETCH_SITE", "same-origin"}});
  };
  const auto go = [&ask](const std::string& id, const std::string& query) {
    return Text(ask(id, query), "/doc/auth/@id");
  };
  const auto who = [&ask](const std::string& id) { return Text(ask(id, "func=whoami"), "/doc/user/@name"); };
  const std::string root = Browser("root", "super word").Id(), as_ann = go(root, "func=su&elid=ann");
  const std::string as_bob = go(root, "func=su&elid=bob");
  EXPECT_EQ(who(as_ann) + who(as_bob), "annbob");
  // Who is logged in, but nothing with which she could return as root.
  EXPECT_THAT(Browser("ann", "ann's word").Ask("func=session").Str(),
              testing::AllOf(HasSubstr(Row(as_bob)), Not(HasSubstr(as_bob)), Not(HasSubstr(root))));
  EXPECT_EQ(who(go(root, "func=session.su&elid=" + Row(as_bob))), "bob");
  EXPECT_EQ(Error(ask(as_bob, "func=su&elid=root")), "access user");
  EXPECT_EQ(go(as_bob, "func=chlevel&lp=5"), root);
  EXPECT_EQ(who(root) + who(as_ann) + who(as_bob), "rootann");  // that session is over
}

TEST_F(CoreProcess, NobodyLosesHisLimitsAsAnotherUser) {
  const Browser root("root", "super word"), ann("ann", "ann's word");
  root.Ask("func=userrights.suspend&plid=ann&elid=note.delete");
  const std::string as_bob = Text(ann.Ask("func=su&elid=bob"), "/doc/auth/@id"), note = NewNote(bob, "kept");
  const auto ask = [&as_bob](const std::string& query) { return Error(Ask(query + "&auth=" + as_bob)); };
  const std::string to_delete = "func=note.delete&elid=" + note;
  const std::string new_key = "func=session.newkey&username=bob&key=0123456789abcdef0123";
  EXPECT_EQ(ask(to_delete), "access function");
  EXPECT_EQ(Error(ann.Ask(to_delete + "&su=bob")), "access function");
  // Nor does he get into a login of that user's own.
  EXPECT_EQ(ask(new_key) + Error(ann.Ask(new_key)), "access useraccess user");
  EXPECT_EQ(ask("func=authenticate.trial.setpass&password=x"), "access function");
  EXPECT_EQ(Texts(ann.Ask("func=session"), "/doc/elem[realname!='ann']/id"), "");

  Restart();
  EXPECT_EQ(ask(to_delete), "access function");
  root.Ask("func=session.delete&elid=" + ann.Id());
  EXPECT_EQ(Text(Ask("func=whoami&auth=" + as_bob), "/doc/user/@name"), "");  // nobody knows any more who acts there
  root.Ask("func=userrights.delete&plid=ann&elid=note.delete");

  const size_t before = Sessions("bob");
  EXPECT_EQ(Text(root.Ask("func=whoami&su=bob"), "/doc/user/@name"), "bob");
  EXPECT_EQ(Error(root.Ask("func=whoami&su=")), "value su");
  EXPECT_EQ(Sessions("bob"), before);
}

TEST_F(CoreProcess, OtherSitesCantUseALogin) {
  const Environment browser = {
      {"HTTP_COOKIE", "trialses5=" + bob.Id()}, {"HTTP_HOST", "a:1500"}, {"HTTP_USER_AGENT", "Mozilla/5.0"}};
  const struct {
    const char *header, *value, *error;
  } cases[] = {{"HTTP_SEC_FETCH_SITE", "same-site", "access site"},
               {"HTTP_SEC_FETCH_SITE", "same-origin", ""},
               // Somebody has typed another site's address, which has sent him here.
               {"HTTP_SEC_FETCH_SITE", "none", "access site"},
               // Over plain HTTP there is no such header.
               {"HTTP_ORIGIN", "http://a", "access site"},
               {"HTTP_ORIGIN", "null", "access site"},
               {"HTTP_ORIGIN", "http://a:1500", ""},
               {"HTTP_REFERER", "http://a/bobs/page", "access site"},
               {"HTTP_REFERER", "http://a:1500/trial?func=note", ""},
               {"HTTP_ACCEPT", "image/png", "access site"},
               {"HTTP_USER_AGENT", "curl/8", ""}};
  for (const auto& c : cases) {
    Environment sent = browser;
    sent.emplace_back(c.header, c.value);
    EXPECT_EQ(Error(Ask("func=note.edit&sok=ok&text=x&kind=idea", sent)), c.error) << c.header << " " << c.value;
  }

  // A link for after the log-in comes from the panel's own page. It only asks, and for no more than it shows.
  Environment opened = browser;
  opened.insert(opened.end(), {{"HTTP_SEC_FETCH_SITE", "same-origin"}, {"HTTP_ACCEPT", "application/xhtml+xml"}});
  EXPECT_EQ(Texts(Ask("func=note.edit&sok=ok&text=x&kind=idea", opened), "/doc/confirm/param"), "note.edit|ok");
  // The forms of another user's page would be sent in the name of whoever is logged in.
  const Browser root("root", "super word");
  opened[0].second = "trialses5=" + root.Id();
  for (const std::string& as_bob : {std::string("authinfo=bob:bob's:word"), "auth=" + bob.Id()})
    EXPECT_THAT(Raw("func=note.edit&out=html&" + as_bob, opened), HasSubstr("name=\"made_for\" value=\"bob\""));
  EXPECT_EQ(Error(root.Ask("func=note.edit&sok=ok&text=x&kind=idea&made_for=bob")), "access made_for");
  // Browsers run scripts in other formats, too.
  EXPECT_THAT(bob.Open("func=echo&out=xml"), HasSubstr("Content-Security-Policy: default-src 'self'"));
}

// A browser shows it to whatever answers at another port of the panel's host.
TEST_F(CoreProcess, AnAdministratorsSessionIsOfNoUseElsewhere) {
  const auto log_in = [](const std::string& user, const std::string& address, const std::string& session) {
    std::string answer = Raw("func=auth&" + user, {{"HTTP_ACCEPT", "text/html,application/xhtml+xml"},
                                                   {"REMOTE_ADDR", address},
                                                   {"HTTP_COOKIE", "trialses5=" + session}});
    str::GetWord(answer, std::string("Set-Cookie: trialses5="));
    return str::CGetWord(answer, ';');
  };
  const auto use = [](const std::string& session, const std::string& address, Environment more = {}) {
    const bool named = !more.empty();
    more.emplace_back("REMOTE_ADDR", address);
    if (!named) more.emplace_back("HTTP_COOKIE", "trialses5=" + session);
    const auto reply = Ask("func=whoami" + (named ? "&auth=" + session : ""), more);
    return Error(reply) + Text(reply, "/doc/user/@name");
  };
  const std::string root = "username=root&password=super+word", home = "192.0.2.7", train = "192.0.2.8";
  const std::string session = log_in(root, home, "");
  EXPECT_EQ(use(session, home), "root");
  EXPECT_EQ(use(session, train), "auth badip");
  // Nor has its page him use it.
  EXPECT_EQ(use(session, home, {{"HTTP_SEC_FETCH_SITE", "same-site"}}), "auth badip");
  EXPECT_EQ(use(session, home, {{"HTTP_ORIGIN", "https://a:8443"}, {"HTTP_HOST", "a:1500"}}), "auth badip");
  EXPECT_EQ(use(session, home, {{"HTTP_USER_AGENT", "Mozilla/4.0"}}), "root") << "a program";

  // Whose address changes logs in once more, and then no more.
  EXPECT_THAT(Raw("func=note", {{"HTTP_ACCEPT", "text/html,application/xhtml+xml"},
                                {"REMOTE_ADDR", train},
                                {"HTTP_COOKIE", "trialses5=" + session}}),
              testing::AllOf(HasSubstr("name=\"password\""), HasSubstr("name=\"wanted\" value=\"func=note\"")));
  const std::string moving = log_in(root, train, session);
  EXPECT_EQ(use(moving, train) + use(moving, home), "rootroot");
  const std::string customers = log_in("username=bob&password=bob%27s:word", home, "");
  EXPECT_EQ(use(customers, train), "bob");
}

// A link or a form from elsewhere opens a page, and fills in nothing.
TEST_F(CoreProcess, OnlyItsOwnPagesBringValues) {
  const Environment browser = {{"HTTP_COOKIE", "trialses5=" + bob.Id()},
                               {"HTTP_HOST", "a:1500"},
                               {"HTTP_USER_AGENT", "Mozilla/5.0"},
                               {"HTTP_ACCEPT", "text/html,application/xhtml+xml"},
                               {"SCRIPT_NAME", "/trial"}};
  const auto led = [&browser](const std::string& query, const char* header, const std::string& value,
                              bool post = false) {
    Environment sent = browser;
    sent.emplace_back(header, value);
    const std::string answer = post ? Post("application/x-www-form-urlencoded", query, sent) : Raw(query, sent);
    const std::string mark = "\nLocation: ";
    const auto at = answer.find(mark);
    return at == std::string::npos ? "" : str::CGetWord(answer.substr(at + mark.size()), '\n');
  };
  const std::string filled = "func=note.edit&elid=7&text=x&sv_field=kind&su=eve";
  const struct {
    const char *header, *value;
    bool own;
  } senders[] = {{"HTTP_SEC_FETCH_SITE", "same-origin", true},
                 {"HTTP_SEC_FETCH_SITE", "cross-site", false},
                 {"HTTP_SEC_FETCH_SITE", "same-site", false},
                 {"HTTP_SEC_FETCH_SITE", "none", false},  // from a mail, say
                 // Over plain HTTP there is no such header.
                 {"HTTP_REFERER", "http://a:1500/trial?func=note", true},
                 {"HTTP_REFERER", "http://a/bobs/page", false},
                 {"HTTP_DNT", "1", false},
                 // Programs.
                 {"HTTP_USER_AGENT", "curl/8", true},
                 {"HTTP_ACCEPT", "*/*", true}};
  for (const auto& c : senders)
    EXPECT_EQ(led(filled, c.header, c.value), c.own ? "" : "/trial?elid=7&func=note%2Eedit") << c.header << c.value;

  const std::pair<const char*, const char*> links[] = {
      {"func=note.edit&elid=a%26b&plid=c&lang=en", ""},
      {"func=note&filter=on&text=x&path=/a&p_cnt=2", "/trial?func=note&p_cnt=2&path=%2Fa"},
      {"func=note.edit&path=/a", "/trial?func=note%2Eedit"},
      {"func=note.add&step=note.add.note.edit&text=x", "/trial?func=note%2Eadd"},
      {"func=note.delete&elid=7&x=%0D%0Ay", "/trial?elid=7&func=note%2Edelete"},
      {"func=auth&key=0123456789abcdef", ""},
      {"func=note.edit&text=x&out=xml", ""},
      {"func=note.edit&text=x&auth=0123456789abcdef", ""}};
  for (const auto& [link, address] : links) EXPECT_EQ(led(link, "HTTP_SEC_FETCH_SITE", "cross-site"), address) << link;
  EXPECT_EQ(led(filled + "&sok=ok", "HTTP_SEC_FETCH_SITE", "cross-site", true), "/trial?elid=7&func=note%2Eedit");

  // Nor by way of the log-in page, which leads on to what was wanted.
  Environment stranger(browser.begin() + 1, browser.end());
  stranger.emplace_back("HTTP_SEC_FETCH_SITE", "cross-site");
  EXPECT_THAT(Raw("func=note.edit&text=x", stranger), HasSubstr("Location: /trial?func=note%2Eedit\n"));
  EXPECT_THAT(Raw("func=auth&username=bob&password=x&wanted=func%3Dnote.edit%26text%3Dx", stranger),
              testing::AllOf(HasSubstr("name=\"password\""), Not(HasSubstr("note.edit"))));

  // Nor does the second click of a visitor over there press what has come below it.
  for (const char* site : {"cross-site", "same-site", "same-origin", "none"}) {
    Environment sent = browser;
    sent.emplace_back("HTTP_SEC_FETCH_SITE", site);
    EXPECT_EQ(Raw("func=note.edit&elid=7", sent).find("<main id=\"content\" inert") != std::string::npos,
              std::string(site).ends_with("-site"))
        << site;
  }
}

TEST_F(CoreProcess, NobodyWithoutALoginKeepsItBusy) {
  const auto repeat = [](const std::string& piece, size_t size) {
    std::string text;
    while (text.size() < size) text += piece;
    return text;
  };
  const std::string form = "application/x-www-form-urlencoded";
  const auto began = std::chrono::steady_clock::now();
  for (const auto& body :
       {"func=confirm&elid=" + repeat("a,+", 4 << 20), "func=check.domainlist&value=" + repeat("a.b+", 4 << 20)})
    EXPECT_THAT(Post(form, body + "&out=xml"), HasSubstr("type=\"access\""));
  // Users of this machine reach it without the front server.
  for (const char* header : {"HTTP_COOKIE", "HTTP_ACCEPT_LANGUAGE"})
    EXPECT_EQ(Error(Ask("func=auth", {{header, repeat("a;,", 3 << 20)}})), "") << header;
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(20));
}

TEST_F(CoreProcess, AUsersLineHasNoMegabytes) {
  std::string rows, many;
  while (rows.size() < 300 << 10) rows += std::string(10000, '7') + ",+";
  while (many.size() < 100 << 10) many += "7,+";
  const Browser ann("ann", "ann's word");
  const struct {
    const Browser& user;
    std::string query;
    size_t size;
    bool refused;
  } cases[] = {{bob, "func=note.edit&text=", 300 << 10, true},
               {bob, "func=note.edit&sv_field=text&text=", 300 << 10, true},
               {bob, "func=note.edit&sok=ok&kind=idea&text=x&owner=", 300 << 10, true},
               {bob, "func=note.edit&text=", 200 << 10, false},
               {bob, "func=note.edit&remark=", 300 << 10, false},  // no line of this page
               {bob, "func=note.mark&elid=", 300 << 10, true},
               {bob, "func=note.mark&elid=" + rows, 1, false},
               {bob, "func=note.mark&elid=" + many, 1, true},
               {bob, "func=note&plid=", 300 << 10, true},
               {ann, "func=note.edit&text=", 300 << 10, false},
               {ann, "func=note.mark&su=bob&elid=" + many, 1, true}};  // as an import does
  for (const auto& c : cases) {
    const std::string answer = c.user.Send("out=xml&" + (c.query + std::string(c.size, '7')));
    EXPECT_EQ(answer.find("type=\"field_data_too_long\"") != answer.npos, c.refused) << c.query << c.size;
    EXPECT_THAT(answer, HasSubstr("<doc")) << c.query;
  }
}

// Programs wait for the request that has started them.
TEST_F(CoreProcess, TellsWhichRequestsAreAtWork) {
  const Browser ann("ann", "ann's word");
  std::thread nap([this] { bob.Ask("func=nap"); });
  std::string thread;
  for (int i = 0; i < 50 && thread.empty(); ++i) {
    usleep(100000);
    thread = Text(ann.Ask("func=request"), "/doc/elem[action='nap' and user='bob']/thread");
  }
  nap.join();
  EXPECT_NE(thread, "");
  EXPECT_EQ(Texts(ann.Ask("func=request&filter=on&thread=" + thread), "/doc/elem/thread"), "");
  EXPECT_EQ(Error(bob.Ask("func=request")), "access function");
}

TEST_F(CoreProcess, AsksForTheSecondFactor) {
  const Browser before("eve", "eve's word");
  const auto page = eve.Ask("func=totp");
  // What a device shows whose clock is so many half minutes ahead. None passes while the test runs.
  if (const long left = 30 - time(nullptr) % 30; left < 15) sleep(static_cast<unsigned>(left));
  const auto code = [secret = Text(page, "/doc/secret"), now = time(nullptr)](int ahead) {
    return testkit::Shell("oathtool --totp -b --now=@" + str::Str(now + 30 * ahead) + " " + secret).text.substr(0, 6);
  };
  const Socket late("tmp/trial.sock");
  late.Send(Bytes("func=nap&short=on&out=xml", {{"HTTP_COOKIE", "trialses5=" + before.Id()}}));
  for (const std::string& wrong : {std::string("000"), code(-2), code(2)})
    EXPECT_EQ(Error(eve.Ask("func=totp&sok=ok&code=" + wrong)), "value code") << wrong;
  // Nobody can bring a secret that he knows.
  EXPECT_EQ(Text(eve.Ask("func=totp&secret=" + std::string(64, 'A')), "/doc/secret"), Text(page, "/doc/secret"));
  const std::string shown = code(-1).insert(3, "%20");
  ASSERT_TRUE(eve.Ask("func=totp&sok=ok&code=" + shown).GetNode("/doc/ok"));
  EXPECT_EQ(Text(before.Ask("func=echo&text=in"), "/doc/text"), "");
  EXPECT_THAT(late.Receive(), HasSubstr("badid")) << "what she had begun there ends, too";
  EXPECT_EQ(Text(eve.Ask("func=echo&text=in"), "/doc/text"), "in");

  const Browser again("eve", "eve's word");
  for (const std::string query : {"func=note", "func=totp", "func=note.delete&elid=1"}) {
    EXPECT_THAT(again.Open("out=html&" + query), HasSubstr("totp.confirm")) << query;
    EXPECT_EQ(Error(again.Ask(query)), "auth second_factor") << "a program would take it for done: " << query;
  }
  for (const char* login : {"authinfo=eve:eve%27s+word", "type=authinfo&username=eve&password=eve%27s+word"})
    EXPECT_EQ(Error(Ask(std::string("func=echo&text=x&") + login)), "auth second_factor") << login;
  // A wrong code isn't answered with the form that he would like to see.
  const std::string note = NewNote(eve, "only hers");
  EXPECT_THAT(again.Send("out=html&func=note.edit&sok=ok&code=1&elid=" + note),
              testing::AllOf(HasSubstr("totp.confirm"), Not(HasSubstr("only hers"))));
  const auto confirm = [](const Browser& browser, const std::string& typed) {
    return Error(browser.Ask("func=totp.confirm&sok=ok&code=" + typed));
  };
  EXPECT_EQ(confirm(again, "abcdef"), "value code");
  EXPECT_EQ(confirm(again, code(-1)), "used code");
  EXPECT_EQ(confirm(again, code(0)), "");
  EXPECT_EQ(Text(again.Ask("func=echo&text=in"), "/doc/text"), "in");
  // Whoever looked over her shoulder is too late, also after a restart.
  Restart();
  EXPECT_EQ(confirm(Browser("eve", "eve's word"), code(0)), "used code");

  // Nobody can help her whose device is lost, but root on the command line and who may log in as her.
  const std::string key = "0123456789abcdef7777", new_key = "func=session.newkey&username=eve&key=" + key;
  const auto by_key = [&key] {
    const std::string id = Text(Ask("func=auth&key=" + key), "/doc/auth");
    return Text(Ask("func=echo&text=in&auth=" + id), "/doc/text");
  };
  again.Ask(new_key);
  EXPECT_EQ(by_key(), "");
  const Socket root("tmp/trial.adm.sock");
  root.Send(Bytes(new_key + "&out=xml"));
  EXPECT_THAT(root.Receive(), HasSubstr("<ok"));
  EXPECT_EQ(by_key(), "in");
  EXPECT_EQ(Error(again.Ask("func=totp&sok=ok")), "value code");
  EXPECT_TRUE(Browser("ann", "ann's word").Ask("func=totp&sok=ok&su=eve").GetNode("/doc/ok"));
  EXPECT_EQ(Text(Browser("eve", "eve's word").Ask("func=echo&text=in"), "/doc/text"), "in");

  // A new login gives no new tries.
  const auto guess = [&] { return Error(Browser("ann", "ann's word").Ask("func=totp&sok=ok&code=1")); };
  for (int i = 0; i < 5; ++i) EXPECT_EQ(guess(), "value code");
  EXPECT_EQ(guess(), "auth manycodes");
}

TEST_F(CoreProcess, BelievesAProxyThatKnowsTheSecret) {
  const auto seen = [](const std::string& secret) {
    const std::string login = "func=auth&username=bob&password=bob%27s:word";
    const std::string id =
        Text(Ask(login, {{"HTTP_X_FORWARDED_SECRET", secret}, {"HTTP_X_FORWARDED_FOR", "10.9.9.9, 198.51.100.7"}}),
             "/doc/auth");
    return Text(Browser("ann", "ann's word").Ask("func=session"), "/doc/elem[id='" + Row(id) + "']/ip");
  };
  EXPECT_EQ(seen("from-the-proxy"), "198.51.100.7");
  EXPECT_EQ(seen("guessed"), "192.0.2.1");
}

TEST_F(CoreProcess, BelievesNoAddressThatAUserOfTheMachineTells) {
  ASSERT_EQ(seteuid(65534), 0);
  setfsuid(0);  // the test's folder is root's
  const Socket core("tmp/trial.sock");
  ASSERT_EQ(seteuid(0), 0);
  ASSERT_TRUE(core.Connected());
  core.Send(Bytes("func=auth&out=xml&username=bob&password=bob%27s:word"));
  std::string answer = core.Receive();
  str::GetWord(answer, std::string("\n\n"));
  const std::string id = Text(axo_xml::XmlString(answer), "/doc/auth");
  EXPECT_EQ(Text(Browser("ann", "ann's word").Ask("func=session"), "/doc/elem[id='" + Row(id) + "']/ip"), "127.0.0.1")
      << answer;
}

TEST_F(CoreProcess, ALinkPutsNothingOfItsOwnOnAPage) {
  EXPECT_THAT(Raw("func=wizard.auto&action=auth&desc=Call+this+number&out=html"), Not(HasSubstr("this number")));
  EXPECT_THAT(Raw("func=a%01&out=html"), HasSubstr("</html>"));
  EXPECT_THAT(Browser("ann", "ann's word").Open("func=a%01&out=html"), HasSubstr("</html>"));
}

TEST_F(CoreProcess, GuessersWaitAlikeForEveryNameAndKeepNobodyElseWaiting) {
  using namespace std::chrono;
  // A program on this server can come from any address that begins with 127.
  const auto guess = [](const std::string& name) {
    static std::atomic<int> count{0};
    const std::string own = "127.0.0." + str::Str(++count);
    const auto began = steady_clock::now();
    EXPECT_EQ(Error(Ask("func=auth&password=wrong&username=" + name, {{"REMOTE_ADDR", own}})), "auth badpassword");
    EXPECT_GE(steady_clock::now() - began, seconds(2)) << name;
  };
  const auto began = steady_clock::now();
  std::vector<std::thread> guessers;
  for (const char* name : {"ann", "ann", "ann", "nobody"}) guessers.emplace_back(guess, name);
  std::this_thread::sleep_for(milliseconds(300));
  EXPECT_EQ(Error(Ask("func=auth&username=ann&password=ann%27s+word", {{"REMOTE_ADDR", "192.0.2.2"}})), "");
  EXPECT_LT(steady_clock::now() - began, seconds(4));
  for (auto& guesser : guessers) guesser.join();
  EXPECT_GE(steady_clock::now() - began, seconds(6));
}

TEST_F(CoreProcess, OneUserFillsOnlyHisShareOfTheSessions) {
  const Browser ann("ann", "ann's word"), first("bob", "bob's:word");
  EXPECT_THAT(first.Send("func=problems.filter&sok=ok&out=xml&type=" + std::string(1 << 20, 'x')),
              HasSubstr("too_long"));
  for (int login = 0; login < 220; ++login) Browser("bob", "bob's:word");
  // Administrators who act for him have shares of their own.
  const auto count = ann.Ask("func=session").GetNodes("/doc/elem[name='bob']").size();
  EXPECT_TRUE(count >= 200 && count <= 205) << count;
  EXPECT_LT(testkit::ReadFile("var/trial.ses").size(), 200'000);
}

TEST_F(CoreProcess, UsersTakeOnlyTheirShareOfTheThreads) {
  const Browser ann("ann", "ann's word");
  std::vector<std::unique_ptr<Socket>> naps;
  for (const Browser* user : {&bob, &eve})
    for (int i = 0; i < 120; ++i) {
      naps.push_back(std::make_unique<Socket>("tmp/trial.sock"));
      naps.back()->Send(Bytes("func=nap&out=xml", {{"HTTP_COOKIE", "trialses5=" + user->Id()}}));
    }
  usleep(500000);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_EQ(Error(bob.Ask("func=echo&text=x")), "unavailable busy");
  EXPECT_THAT(bob.Send("func=note.edit&sok=ok&text=x"), Not(HasSubstr("id=\"in-text\"")));  // that would be one more
  EXPECT_EQ(Error(eve.Ask("func=echo&text=x")), "unavailable busy");
  EXPECT_EQ(Text(ann.Ask("func=echo&text=quick"), "/doc/text"), "quick");
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(4));
  for (const auto& nap : naps) nap->Receive();
  EXPECT_EQ(Text(bob.Ask("func=echo&text=x"), "/doc/text"), "x");
}

// Whoever owns a folder above the file can make it a link, also to a disk where another file has the same number.
TEST_F(CoreProcess, ADownloadIsTheFileThatWasMeant) {
  system().Run("mkdir /srv/real && ln -s real /srv/link && echo lent >/srv/real/a");
  const auto lend = [this](const std::string& path) { return bob.Open("func=lend&path=" + path); };
  EXPECT_THAT(lend("/srv/real/a"), HasSubstr("\n\nlent\n"));
  EXPECT_THAT(lend("/srv/link/a"), Not(HasSubstr("\n\nlent\n")));
}

TEST_F(CoreProcess, SessionsOutliveTheProcess) {
  Restart();
  EXPECT_EQ(Text(bob.Ask("func=echo&text=again"), "/doc/text"), "again");
}

TEST_F(CoreProcess, LogKeepsSecrets) {
  const std::string key = "fedcba9876543210fedc";
  const auto offer = bob.Ask("func=totp");
  const std::string secret = Text(offer, "/doc/secret"), picture = Text(offer, "/doc/qr");
  Ask("func=echo&authinfo=bob:bob%27s:word");
  Ask("func=auth&username=bob&password=a+wrong+word");
  Browser("root", "super word").Ask("func=session.newkey&username=bob&key=" + key);
  const std::string by_key = Text(Ask("func=auth&key=" + key), "/doc/auth");
  bob.Ask("func=totp&sok=ok&code=918273&secret=" + secret);
  bob.Ask("func=echo&auth=" + eve.Id());
  Browser("ann", "ann's word").Ask("func=session.su&elid=" + bob.Id());
  Post("application/x-www-form-urlencoded", "func=session.delete&elid=x%2C+" + bob.Id());
  Ask("func=echo", {{"HTTP_AUTHORIZATION", "Basic Ym9iOndvcmQ="},
                    {"HTTP_X_FORWARDED_SECRET", "from-the-proxy"},
                    {"HTTP_REFERER", "https://a/trial?authinfo=bob:bob%27s:word"}});
  Post("multipart/form-data; boundary=X",
       "--X\r\nContent-Disposition: form-data; name=\"cert\"; filename=\"a.key\"\r\n\r\nPRIVATE KEY\r\n--X--\r\n",
       {{"REQUEST_PARAMS", "func=echo&authinfo=bob:bob%27s:word"}});
  Browser("root", "super word").Send("func=paramlist.edit&sok=ok&elid=SMTPPass&value=MailWord");
  bob.Ask("func=echo&text=the+end");

  std::string log;
  for (int i = 0; i < 100 && log.find("Param[text] = 'the end'") == std::string::npos; ++i) {
    usleep(50000);
    log = testkit::Shell("cat var/trial.log*").text;
  }
  ASSERT_THAT(log, HasSubstr("Param[text] = 'the end'"));
  for (const std::string& told :
       {bob.Id(), eve.Id(), by_key, key, secret, picture, std::string("bob's:word"), std::string("bob%27s:word"),
        std::string("wrong word"), std::string("wrong+word"), std::string("super word"), std::string("918273"),
        std::string("MailWord"), std::string("Ym9iOndvcmQ"), std::string("from-the-proxy"),
        std::string("PRIVATE KEY")}) {
    const auto at = log.find(told);
    EXPECT_EQ(at, std::string::npos) << told << " in " << log.substr(at < 200 ? 0 : at - 200, 400);
  }
}

TEST_F(CoreProcess, AnswersWithJson) {
  const auto call = [](const std::string& name, Environment more) {
    more.emplace_back("SCRIPT_NAME", "/api2/trial/" + name);
    std::string answer = Raw("", more);
    const std::string head = str::GetWord(answer, std::string("\n\n"));
    EXPECT_THAT(head, HasSubstr("application/json"));
    return answer;
  };
  const Environment ann = {{"HTTP_COOKIE", "trialses5=" + Browser("ann", "ann's word").Id()}};
  EXPECT_EQ(call("dummy", {}), R"({"test":"ok"})");
  EXPECT_THAT(call("total", ann), testing::MatchesRegex(R"(\{"asked_by":"ann","notes":[0-9]+\})"));
  EXPECT_THAT(call("total", {{"HTTP_COOKIE", "trialses5=" + bob.Id()}}), HasSubstr(R"("$type":"access")"));
  EXPECT_THAT(call("echo", ann), HasSubstr(R"("$type":"missed")"));
  EXPECT_THAT(call("total", {ann[0], {"HTTP_SEC_FETCH_SITE", "cross-site"}}), HasSubstr(R"("$object":"site")"));
  EXPECT_EQ(Text(Browser("ann", "ann's word").Ask("func=api2&api2=dummy"), "/doc/json"), R"({"test":"ok"})");

  const std::string note = NewNote(bob, "M\xFCller");
  EXPECT_THAT(bob.Open("func=note&out=json"), HasSubstr(R"("M\ufffdller")"));
  EXPECT_THAT(bob.Open("func=note.remark&out=json&elid=" + note), HasSubstr(R"("elem":[])"));
}

// ---- Many at once

TEST_F(CoreProcess, AnswersManyAtOnce) {
  std::atomic<int> wrong{0};
  const auto client = [&](int number) {
    for (int i = 0; i < 20; ++i) {
      const std::string text = str::Str(number * 1000 + i);
      const Environment cookie = {{"HTTP_COOKIE", "trialses5=" + (number % 2 ? bob : eve).Id()}};
      const std::string bytes = Bytes("func=echo&out=xml&text=" + text, cookie);
      const Socket core("tmp/trial.sock");
      switch (number % 4) {
        case 1:  // a slow line
          core.Send(bytes.substr(0, 40));
          usleep(20000);
          core.Send(bytes.substr(40));
          break;
        case 2:  // somebody who leaves, in the middle of his request or before the answer
          core.Send(bytes.substr(0, i % 2 ? 50 : std::string::npos));
          continue;
        default:
          core.Send(bytes);
      }
      if (core.Receive().find("<text>" + text + "</text>") == std::string::npos) ++wrong;
    }
  };
  std::vector<std::thread> clients;
  for (int number = 0; number < 64; ++number) clients.emplace_back(client, number);
  for (auto& thread : clients) thread.join();
  EXPECT_EQ(wrong, 0);

  // Nobody waits for a login that takes long.
  std::thread login([] { Ask("func=auth&username=snail&password=x"); });
  usleep(100000);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_EQ(Text(bob.Ask("func=echo&text=quick"), "/doc/text"), "quick");
  EXPECT_EQ(Browser("eve", "eve's word").Id().size(), 24u);
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(3));
  login.join();
}

// ---- Modules

TEST_F(CoreProcess, AModuleThatFailsTakesAllItsWorkAlong) {
  const Browser root("root", "super word");
  EXPECT_EQ(Texts(root.Ask("func=modulesfailed"), "/doc/elem/module"), "broken");
  EXPECT_EQ(Error(root.Ask("func=orphan")), "missed function");
  EXPECT_EQ(Error(root.Ask("func=orphan2")), "missed function");
  EXPECT_THAT(root.Open("func=echo&out=orphans"), HasSubstr("object=\"format\""));
  const auto reply = root.Ask("func=echo&text=still+here");
  EXPECT_EQ(Text(reply, "/doc/text"), "still here");
  EXPECT_FALSE(reply.GetNode("/doc/spoiled"));
}

// ---- Pages

TEST_F(CoreProcess, AWizardLeadsThroughItsSteps) {
  // What a browser sends back: all inputs of the page, with what the user has changed.
  const auto send = [this](const axo_xml::Xml& page, std::map<std::string, std::string> typed) {
    std::vector<std::pair<std::string, std::string>> params = {{"func", page.GetRoot().GetProp("func")}, {"sok", "ok"}};
    for (const auto& input : page.GetNodes("/doc/metadata/form//*[@name][self::input or self::select]"))
      typed.try_emplace(input.GetProp("name"), Text(page, "/doc/" + input.GetProp("name")));
    params.insert(params.end(), typed.begin(), typed.end());
    return bob.Ask("out=devel&" + Query(params));
  };
  const auto place = [](const axo_xml::Xml& page) {
    return page.GetRoot().GetProp("func") + " " + Text(page, "/doc/metadata/form/@wizard");
  };

  const auto first = bob.Ask("func=note.add&out=devel&comment=kept&bad%20name=x");
  EXPECT_EQ(place(first), "note.add.kind first");
  EXPECT_EQ(Texts(first, "/doc/steps/step"), "What it is|The note");
  EXPECT_EQ(Error(send(first, {{"kind", "poem"}})), "value kind");

  const auto second = send(first, {{"kind", "task"}});
  EXPECT_EQ(place(second), "note.add.note.edit last");
  EXPECT_EQ(Text(second, "/doc/text"), "My next task");  // handed on by the first step
  EXPECT_EQ(Text(second, "/doc/comment"), "kept");
  EXPECT_FALSE(second.GetNode("/doc/metadata/form//input[@name='bad name']"));

  const auto back = send(second, {{"text", "typed"}, {"sback", "ok"}});
  EXPECT_EQ(place(back), "note.add.kind first");
  EXPECT_EQ(Text(back, "/doc/kind"), "task");
  EXPECT_EQ(Text(back, "/doc/text"), "typed");

  EXPECT_EQ(Error(send(second, {{"text", "#"}})), "value text");
  EXPECT_TRUE(send(second, {{"text", "made by the wizard"}}).GetNode("/doc/ok"));
  EXPECT_EQ(Texts(bob.Ask("func=note"), "/doc/elem[text='made by the wizard']/kind"), "task");
  EXPECT_EQ(Error(bob.Ask("func=note.add&step=note.delete")), "missed function");

  // Values of earlier steps come back with the last one, and could have been changed.
  EXPECT_EQ(Error(bob.Ask("func=note.add&sok=ok&kind=poem&text=%23")), "value text");

  // In a browser the refused step comes back, wherever the wizard was.
  const std::string page = bob.Send("func=note.add.note.edit&sok=ok&text=%23&kind=idea");
  EXPECT_THAT(page, testing::AllOf(HasSubstr("A note has no"), HasSubstr("class=\"steps\""), HasSubstr("value=\"#\"")));
}

}  // namespace
