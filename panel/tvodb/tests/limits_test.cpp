/*
 * Tests that limits hold along a chain of owners, also when requests run at the same time. It
 * brings its own small limits: boxes are counted over a whole subtree, memory is a shared resource
 * and ssl a checkbox. Requests go through Try, which turns a refusal into a short string to
 * compare. The tests share one database, so SetUp removes the users and builds the four anew, and
 * reads made outside a request are ended with Commit.
 */
#include <libaxo/axoerr.h>
#include <tvodb/limit.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "tvodbkit.h"

using tvo_limit::UserCursor;

namespace {

constexpr axo_access::AccessMask Both = 1u << axo_access::User | 1u << axo_access::Reseller;

struct Box : axo_db::IdTable {
  Box() : IdTable("boxes"), Owner(this, "users", axo_db::ReferenceType::Cascade) {}
  axo_db::ReferenceField Owner;
};

/// Boxes of a user and of everybody below him.
struct BoxLimit : tvo_limit::Limit {
  BoxLimit() : Limit("boxes", Both) {}
  // Starts from the user and adds whoever has one of those found as owner, level by level. UNION
  // drops ids seen before, so even a ring of owners would end. With 4 boxes of Ann, 2 of Sam and 1
  // of Bob, Sam's count is 7.
  std::string GetUsed(const UserCursor& user) const override {
    return tvo_db::GetCache()
        ->Query("WITH RECURSIVE below(id) AS (SELECT " + user->Id.AsString() +
                " UNION SELECT u.id FROM users u JOIN below b ON u.users=b.id) "
                "SELECT COUNT(*) FROM boxes WHERE users IN (SELECT id FROM below)")
        ->Str();
  }
  /// What the server was told, by user.
  void SetLimit(const UserCursor& user, const std::string& value) const override {
    const std::lock_guard guard(lock);
    server[user->Name] = value;
  }
  static inline std::mutex lock;
  static inline StringMap server;
};

struct Unused : tvo_limit::Limit {
  Unused(const std::string& name, bool resource) : Limit(name, Both) {
    if (resource) SetIsResource();
  }
  std::string GetUsed(const UserCursor&) const override { return "0"; }
};

UserCursor Named(const tvo_api::Session& ses) {
  return tvo_db::UserByName(ses.Param("elid"));
}

/// Gives a user the limits of the request; those that it doesn't name stay.
struct Give : tvo_api::Action {
  Give() : Action("give", axo_access::AccessPublic) {}
  void Execute(tvo_api::Session& ses) const override {
    const auto user = Named(ses);
    // Lets a test change things in the middle of a request: the owner's limit has been read into
    // the cache by then, so an answer from the cache would be out of date.
    if (meanwhile) {
      tvo_db::GetCache()->ClearCache("userprops");  // as when many others were read since
      tvo_db::GetUserProp(user->Owner, "limit_boxes");
      // exchange empties the hook before it runs; the hook sends a "give" of its own, which would
      // otherwise start it again.
      std::exchange(meanwhile, nullptr)();
    }
    // Absent limits are filled with their present value, so that SetLimits finds all three and
    // leaves those as they are.
    for (const std::string limit : {"boxes", "memory", "ssl"})
      if (!ses.Has("limit_" + limit)) ses.SetParam("limit_" + limit, tvo_limit::GetLimit(user, limit));
    tvo_limit::SetLimits(user, ses);
  }
  /// What others do once the request has seen the owner's limit.
  static inline std::function<void()> meanwhile;
};

struct MakeBox : tvo_api::Action {
  MakeBox() : Action("box", axo_access::AccessPublic) {}
  void Execute(tvo_api::Session& ses) const override {
    const auto user = Named(ses);
    const auto box = tvo_db::GetCache()->Get<Box>();
    box->New();
    box->Owner = user->Id;
    box->Post();
    // Checked after Post, so the count includes the new box: the first box of a user without a
    // limit is refused as "limit 1". The refusal has to undo the row too, which a test sees by
    // comparing State.
    tvo_limit::CheckLimit(user, "boxes");
  }
};

struct ShowForm : tvo_api::Action {
  ShowForm() : Action("userform", axo_access::AccessPublic) {}
  void Execute(tvo_api::Session& ses) const override { tvo_limit::GetLimits(Named(ses), ses, true); }
};
const char* const form = R"(<axodata><metadata name="userform" type="form"><form>
  <field name="limit_boxes"><input type="text" name="limit_boxes" unlimit="yes" check="int" checkargs="0,1000"/></field>
  <field name="limit_memory"><input type="text" name="limit_memory" unlimit="yes" check="int" checkargs="0,"/></field>
  <field name="limit_ssl"><input type="checkbox" name="limit_ssl"/></field>
  <field name="limit_mail" limit="external" defval="web"><select name="limit_mail"/></field>
</form></metadata></axodata>)";

TVO_MODULE(boxes, "tvolimit") {
  tvo_db::GetCache()->Register<Box>();
  new BoxLimit;
  new Unused("memory", true);
  new Unused("ssl", false);
  new Give;
  new MakeBox;
  new ShowForm;
}

/// Rita resells to Sam, who resells to Ann and Bob.
class Limits : public testing::Test {
 protected:
  void SetUp() override {
    testkit::WriteFile("etc/xml/panvera_limits.xml", form);
    tvodbkit::Start();
    const auto cache = tvo_db::GetCache();
    // Owner refuses the deletion of a user whom others refer to, so the references are cut first.
    cache->Query("UPDATE users SET users=NULL");
    cache->Query("DELETE FROM users");
    cache->ClearCache("users", axo_db::ClearReason::Deleted);
    panelkit::Commit();
    BoxLimit::server.clear();
    // Owners are made before those they own. Ann follows Sam directly, and the last test counts on
    // her id being sam + 1.
    rita = tvodbkit::MakeUser("rita", axo_access::Reseller);
    sam = tvodbkit::MakeUser("sam", axo_access::Reseller, rita);
    tvodbkit::MakeUser("ann", axo_access::User, sam);
    tvodbkit::MakeUser("bob", axo_access::User, sam);
  }

  /// "ok", or the error's type, value and whom it names.
  static std::string Try(const std::string& func, const std::string& query,
                         const tvo_api::Authen& who = panelkit::User("root", axo_access::Admin)) {
    try {
      panelkit::Call(who, func, query);
      return "ok";
    } catch (const axo_err::Error& error) {
      // The user whose limit stopped the request, which may be an owner further up.
      const auto user = error.xml().GetNode("//param[@name='user']");
      return error.type() + " " + error.value() + " " + (user ? user.Str() : "");
    }
  }

  // A picture of what a refused request must not change: stored limits, the number of boxes and
  // what the server was told.
  static std::string State() {
    std::string state;
    for (auto rows = tvo_db::GetCache()->Query("SELECT u.name, p.name, value FROM users u JOIN userprops p ON "
                                               "p.users=u.id ORDER BY u.name, p.name");
         !rows->Eof(); rows->Next())
      state += rows->AsString(0) + " " + rows->AsString(1) + "=" + rows->AsString(2) + "\n";
    state += tvo_db::GetCache()->Query("SELECT COUNT(*) FROM boxes")->Str();
    panelkit::Commit();
    for (const auto& [user, value] : BoxLimit::server) state += " " + user + "=" + (value.empty() ? "0" : value);
    return state;
  }

  int rita = 0, sam = 0;
};

TEST_F(Limits, HoldForAChainOfOwners) {
  // The steps build on each other and can't be reordered. With Sam at 7 and Ann at 4, Bob's 4
  // would make 8, while 3 fits exactly. Memory isn't added up: Ann's 4 and Bob's 9 need 9, so Sam
  // can't go down to 8. The number in limit_owner_alloc is what is or would be given away, in
  // limit_owner_limited what the owner has.
  const struct {
    const char* func;
    const char* query;
    const char* answer;
  } steps[] = {
      {"box", "elid=ann", "limit 1 ann"},
      {"give", "elid=rita&limit_boxes=10&limit_memory=10&limit_ssl=on", "ok"},
      {"give", "elid=sam&limit_boxes=11", "limit_owner_alloc 11 rita"},
      {"give", "elid=sam&limit_boxes=7&limit_memory=10&limit_ssl=on", "ok"},
      {"give", "elid=ann&limit_boxes=4&limit_memory=4&limit_ssl=on", "ok"},
      {"give", "elid=bob&limit_boxes=4", "limit_owner_alloc 8 sam"},
      {"give", "elid=bob&limit_boxes=", "limit_owner_limited 7 sam"},
      {"give", "elid=bob&limit_boxes=on", "limit_owner_limited 7 sam"},
      {"give", "elid=bob&limit_boxes=3", "ok"},
      // Memory is shared: the greatest grant counts, as a number.
      {"give", "elid=bob&limit_memory=11", "limit_owner_alloc 11 sam"},
      {"give", "elid=bob&limit_memory=9", "ok"},
      // Nobody loses what he has given away.
      {"give", "elid=sam&limit_boxes=6", "limit_owner_alloc 7 sam"},
      {"give", "elid=sam&limit_boxes=0", "limit_owner_alloc 7 sam"},
      {"give", "elid=sam&limit_memory=8", "limit_owner_alloc 9 sam"},
      {"give", "elid=sam&limit_ssl=off", "limit_owner_checkbox 1 sam"},
      // Objects count for everybody above.
      {"box", "elid=ann", "ok"},
      {"box", "elid=ann", "ok"},
      {"box", "elid=ann", "ok"},
      {"give", "elid=ann&limit_boxes=2", "limit 3 ann"},
      {"box", "elid=ann", "ok"},
      {"box", "elid=ann", "limit 5 ann"},
      {"box", "elid=sam", "ok"},
      {"box", "elid=sam", "ok"},
      {"box", "elid=bob", "ok"},
      {"box", "elid=bob", "limit 8 sam"},
      {"box", "elid=rita", "ok"},
      {"box", "elid=rita", "ok"},
      {"box", "elid=rita", "ok"},
      {"box", "elid=rita", "limit 11 rita"},
  };
  for (const auto& step : steps) {
    const std::string before = State();
    const std::string answer = Try(step.func, step.query);
    EXPECT_EQ(answer, step.answer) << step.func << " " << step.query;
    if (answer != "ok") {
      EXPECT_EQ(State(), before) << step.query;
    }
  }
}

// Each of them alone would fit.
TEST_F(Limits, HoldForRequestsAtOnce) {
  const auto at_once = [](int count, auto request) {
    std::atomic<int> good = 0;
    std::vector<std::thread> threads;
    // i is copied into the thread because the loop goes on changing it; the rest may be taken by
    // reference, as join comes before the return.
    for (int i = 0; i < count; ++i)
      threads.emplace_back([&, i] {
        const std::string answer = request(i);
        good += answer == "ok";
        EXPECT_THAT(answer, testing::AnyOf("ok", testing::StartsWith("limit")));
      });
    for (auto& thread : threads) thread.join();
    return good.load();
  };
  // An empty value means no limit, so Rita stops nothing and what is left is Sam's 20 and Ann's 5.
  ASSERT_EQ(Try("give", "elid=rita&limit_boxes="), "ok");
  ASSERT_EQ(Try("give", "elid=sam&limit_boxes=20"), "ok");
  ASSERT_EQ(Try("give", "elid=ann&limit_boxes=5"), "ok");
  EXPECT_EQ(at_once(12, [](int) { return Try("box", "elid=ann"); }), 5);

  for (int i = 0; i < 8; ++i) tvodbkit::MakeUser("u" + std::to_string(i), axo_access::User, sam);
  // Sam has given Ann 5 of his 20. Three grants of 4 make 17, a fourth would make 21, so 3 of the
  // 8 pass.
  EXPECT_EQ(at_once(8, [](int i) { return Try("give", "elid=u" + std::to_string(i) + "&limit_boxes=4"); }), 3);
}

TEST_F(Limits, AreThoseOfNowAndNotOfTheRequestsBeginning) {
  ASSERT_EQ(Try("give", "elid=sam&limit_boxes=20"), "ok");
  ASSERT_EQ(Try("give", "elid=ann&limit_boxes=3"), "ok");
  // The thread makes this a request of its own, and join lets it finish while Ann's is still open.
  // Lowering Sam to 5 is allowed, as Ann has 3 then.
  Give::meanwhile = [] { std::thread([] { EXPECT_EQ(Try("give", "elid=sam&limit_boxes=5"), "ok"); }).join(); };
  // 8 would fit into the 20 that the request saw first, but not into the 5 of now.
  EXPECT_EQ(Try("give", "elid=ann&limit_boxes=8"), "limit_owner_alloc 8 sam");
}

TEST_F(Limits, BoundTheFormThatAResellerSees) {
  for (const char* query : {"elid=ann&limit_memory=", "elid=sam&limit_boxes=20&limit_memory=10"})
    ASSERT_EQ(Try("give", query), "ok");
  const auto shown = [&](int level, const std::string& typed) {
    auto caller = panelkit::User("sam", level);
    caller.set_ext("id", std::to_string(sam));
    std::string all;
    const auto page = panelkit::Call(caller, "userform", "elid=ann" + typed);
    for (const auto& field : page.GetNodes("/doc/*[starts-with(name(), 'limit_')]"))
      all += field.Name().substr(6) + "=" + field.Str() + " ";
    for (const auto& input : page.GetNodes("//input[@checkargs]"))
      all += "[" + input.GetProp("checkargs") + " " + input.GetProp("required") + "]";
    return all;
  };
  const std::string mail = "mail=web mail_enabled= ";
  EXPECT_EQ(shown(axo_access::Admin, ""),
            "boxes=0 boxes_enabled= memory= memory_enabled=on ssl=off ssl_enabled= " + mail + "[0,1000 ][0, ]");
  // For Sam the form is bounded by what he has: 20 replaces 1000, Ann's unlimited memory appears
  // as his 10, ssl is marked inaccessible and the numbers become required.
  EXPECT_EQ(shown(axo_access::Reseller, ""),
            "boxes=0 boxes_enabled= memory=10 memory_enabled=on ssl=off ssl_enabled= " + mail +
                "memory_inaccess= ssl_inaccess=on [0,20 yes][0, yes]");
  // Drawn again, it is bounded anew only for another owner or preset.
  EXPECT_THAT(shown(axo_access::Reseller, "&sv_field=preset"), testing::EndsWith("ssl_inaccess=on [0,20 yes][0, yes]"));
  EXPECT_THAT(shown(axo_access::Reseller, "&sv_field=limit_ssl"), testing::EndsWith("ssl_inaccess=on [0,1000 ][0, ]"));
  EXPECT_EQ(shown(axo_access::Admin, "&limit_boxes=7&limit_ssl=off"),
            "boxes=7 boxes_enabled=on memory= memory_enabled=on ssl=off ssl_enabled= " + mail + "[0,1000 ][0, ]");
}

TEST_F(Limits, GiveAResellerNothingToGiveThatHeDoesNotHave) {
  auto reseller = panelkit::User("sam", axo_access::Reseller);
  reseller.set_ext("id", std::to_string(sam));
  EXPECT_EQ(Try("give", "elid=ann&limit_ssl=on", reseller), "limit_owner_limited 0 sam");
  EXPECT_EQ(Try("give", "elid=ann&limit_memory=", reseller), "limit_owner_limited 0 sam");
  // What an administrator has given stays when the reseller changes something else.
  EXPECT_EQ(Try("give", "elid=ann&limit_ssl=on&limit_memory="), "ok");
  // Give fills in Ann's present ssl and memory; being unchanged, they pass although Sam has
  // neither.
  EXPECT_EQ(Try("give", "elid=ann", reseller), "ok");
  EXPECT_EQ(Try("give", "elid=sam&limit_boxes=2"), "ok");
  EXPECT_EQ(Try("give", "elid=ann&limit_boxes=2", reseller), "ok");
  // And nobody gives anything to himself.
  EXPECT_EQ(Try("give", "elid=ann&limit_boxes=1", panelkit::User("ann", axo_access::User)), "ok");
  // Ann's own call answered "ok" and yet left the 2 of before; sam + 1 is her id.
  EXPECT_EQ(tvo_db::GetUserProp(sam + 1, "limit_boxes"), "2");
  panelkit::Commit();
}

}  // namespace
