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

}  // namespace
