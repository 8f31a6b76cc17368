#include <map>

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
