/*
 * Checks the rights kept in the database: how the rules of users, groups and super users combine,
 * when other threads see a change, and what the rights2 pages do with them. Tests set rules
 * directly or through a page, then read the outcome back as a short word from Access. The fixture
 * clears the rules of the known accounts and sets the policy to deny, so a right found in a test
 * comes from what that test has set, unless it changes the policy.
 */
#include <tvoapi/action_rights2.h>
#include <tvoapi/rights.h>
#include <tvoapi/stddb.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "rightskit.h"

using namespace rightskit;
using namespace tvo_api;
using rights::AccessRule;
using testkit::Caught;

namespace {

TVO_MODULE(rightskit, "") {
  rightskit::MakeFunctions();
  new rights::ActionRightsUser;
  new rights::GroupRights("rights2.group", 0xE0000000, nullptr);
}

// The word is a decimal sum: 1 is read, 2 write, 4 create, and 64 hands the rule down to the
// functions below. So 65 is "r+" and 71 is "rwc+".
AccessRule Rule(const std::string& word) {
  AccessRule rule;
  rule.deserialize(word);
  return rule;
}

/// What the subject may do: "rwc", with "+" when the functions below may be used too.
std::string Access(const std::string& subject, const std::string& func) {
  const auto rule = rights::GetFuncAccess(subject, func);
  return std::string(rule.hasRead() ? "r" : "") + (rule.hasWrite() ? "w" : "") + (rule.hasCreate() ? "c" : "") +
         (rule.hasInherit() ? "+" : "");
}

// Rules live in the database and the policy outside the fixture, so both outlast a test. SetUp
// removes the rules first and commits, and TearDown puts the policy back before the base class
// cleans up.
class Rights2Test : public RightsTest {
 protected:
  void SetUp() override {
    RightsTest::SetUp();
    for (const auto& [name, account] : accounts)
      panelkit::Call(panelkit::User("", 31), "user.ondelete", "user=" + name);
    for (const char* group : {"staff", "guests", "crew"}) rights::GroupDelete(group);
    // The pages are called as bob or ann below, who need rights of their own under the deny
    // policy.
    for (const char* manager : {"ann", "bob"}) rights::SetSuperAccess(manager, true);
    panelkit::Commit();
    rights::SetGlobalAccessPolicy(rights::PolicyDeny);
  }
  void TearDown() override {
    rights::SetGlobalAccessPolicy(rights::PolicyFiles);
    RightsTest::TearDown();
  }
};

// Write brings read with it, so a fresh rule gives 1 + 2 = 3. Taking read from a full 7 takes
// write too and leaves 4.
TEST_F(Rights2Test, AWordOfRightsStaysConsistent) {
  const struct {
    void (*change)(AccessRule&);
    const char* word;
  } cases[] = {{[](AccessRule& rule) { rule.setWrite(true); }, "3"},
               {[](AccessRule& rule) { rule.setFull(), rule.setRead(false); }, "4"},
               {[](AccessRule& rule) { rule.setFull(), rule.setCreate(false); }, "0"},
               {[](AccessRule& rule) { rule.setDefault(true), rule.setGroup(), rule.setInherit(); }, "71"}};
  for (const auto& c : cases) {
    AccessRule rule;
    c.change(rule);
    EXPECT_EQ(rule.serialize(), c.word);
  }
}

TEST_F(Rights2Test, ARuleSpreadsToWhatItsFunctionLeadsTo) {
  rights::SetFuncAccess("cid", "user", Rule("1"));
  rights::SetFuncAccess("cid", "sites", Rule("71"));
  EXPECT_EQ(Access("cid", "sites.edit"), "rwc+");
  EXPECT_EQ(rights::GetFuncAccess("cid", "sites.edit").source(), "sites");
  EXPECT_EQ(Access("cid", "user"), "r") << "its own rule stays";
  EXPECT_EQ(Access("cid", "sites.suspend"), "") << "no button leads there";
  // After 32 nothing comes down to sites.edit any more, and the deny policy decides.
  rights::SetFuncAccess("cid", "sites", Rule("32"));
  EXPECT_EQ(Access("cid", "sites.edit"), "");
  rights::SetSuperAccess("cid", true);
  // A super user has all three rights without a rule, and so without the "+".
  EXPECT_EQ(Access("cid", "sites.edit"), "rwc");
}

// Rights of several groups are joined: 1 and 3 give "rw". Rules name a group with a leading "#",
// while the membership calls take the bare name.
TEST_F(Rights2Test, GroupsAddUp) {
  rights::GroupAddMember("staff", "cid");
  rights::GroupAddMember("guests", "cid");
  rights::SetFuncAccess("#staff", "sites", Rule("1"));
  rights::SetFuncAccess("#guests", "sites", Rule("3"));
  EXPECT_EQ(Access("cid", "sites"), "rw");
  EXPECT_EQ(rights::GetFuncAccess("cid", "sites").groups(), "staff guests");
  rights::GroupDropMember("guests", "cid");
  EXPECT_EQ(Access("cid", "sites"), "r");
  // The rule and the members move to the new name, or crew would not be named as the source.
  rights::GroupRename("staff", "crew");
  EXPECT_EQ(rights::GetFuncAccess("cid", "sites").groups(), "crew");
  rights::SetFuncAccess("cid", "sites", Rule("0"));
  EXPECT_EQ(Access("cid", "sites"), "") << "the user's own rule goes first";
}

TEST_F(Rights2Test, OthersSeeAChangeAfterItsCommitAndNeverAnOldRuleAgain) {
  std::mutex mutex;
  std::condition_variable turn;
  // Guarded by the mutex. Each value is awaited by one thread, and only that thread moves on from
  // it, so the test for equality can't miss a step: the other thread takes 1 and 3, this one 2 and
  // 4.
  int step = 0;
  const auto wait = [&](int wanted) {
    std::unique_lock lock(mutex);
    turn.wait(lock, [&] { return step == wanted; });
  };
  const auto next = [&] {
    std::lock_guard lock(mutex);
    ++step;
    turn.notify_all();
  };
  rights::SetFuncAccess("cid", "sites", Rule("7"));
  panelkit::Commit();

  std::thread other([&] {
    wait(1);
    GetDb()->Query("SELECT 1");  // its transaction begins before the commit
    EXPECT_EQ(Access("cid", "sites"), "rwc");
    next();
    wait(3);
    // Still inside the transaction begun before the commit, so this read may meet the old rule 7.
    // Its result isn't checked; what counts is that after the next commit the answer is the new
    // rule, even if the old one was read last.
    Access("cid", "sites");
    panelkit::Commit();
    EXPECT_EQ(Access("cid", "sites"), "");
    panelkit::Commit();
    next();
  });
  rights::SetFuncAccess("cid", "sites", Rule("0"));
  EXPECT_EQ(Access("cid", "sites"), "");
  next();
  wait(2);
  panelkit::Commit();
  next();
  wait(4);
  other.join();

  rights::SetFuncAccess("cid", "sites", Rule("7"));
  EXPECT_EQ(Access("cid", "sites"), "rwc");
  // The writer sees its own 7 before the commit, and the rollback must bring back the committed 0,
  // in whatever was remembered as well.
  axo_job::Rollback();
  EXPECT_EQ(Access("cid", "sites"), "");
}

TEST_F(Rights2Test, RightsGoWithTheirUser) {
  rights::SetFuncAccess("cid", "sites", Rule("7"));
  EXPECT_EQ(Access("max", "sites"), "");
  panelkit::Call(panelkit::User("", 31), "user.onrename", "user=cid&newname=max");
  EXPECT_EQ(Access("max", "sites"), "rwc");
  EXPECT_EQ(Access("cid", "sites"), "");
  panelkit::Call(panelkit::User("", 31), "user.ondelete", "user=max");
  EXPECT_EQ(Access("max", "sites"), "");
}

// ---- The pages

TEST_F(Rights2Test, DenyingAFunctionLeavesItsNeighboursAsTheyWere) {
  // Before the denial sites.edit has its read right from sites. The page takes the "+" off sites
  // and gives sites.delete a rule of its own, "r+", so that only sites.edit loses anything.
  rights::SetFuncAccess("cid", "sites", Rule("65"));  // all of it may be read
  Ask("bob", "rights2.user.suspend", "plid=cid/sites&elid=sites.edit");
  EXPECT_EQ(Access("cid", "sites.edit"), "");
  EXPECT_EQ(Access("cid", "sites"), "r");
  EXPECT_EQ(Access("cid", "sites.delete"), "r+");
  Ask("bob", "rights2.user.resume", "plid=cid/sites&elid=sites.edit");
  // Allowing gives the full 71, not the mere read that came from sites before.
  EXPECT_EQ(Access("cid", "sites.edit"), "rwc+");
}

TEST_F(Rights2Test, WhatStaysAllowedIsTold) {
  rights::SetGlobalAccessPolicy(rights::PolicyAllow);
  const auto reply = Ask("bob", "rights2.user.suspend", "plid=cid&elid=sites");
  // Under the allow policy the function stays open, and the page answers with a warning instead of
  // throwing.
  EXPECT_TRUE(reply.GetNode("/doc/warning[@elid='sites']/error[@type='suspend_failed']"));
  rights::SetFuncAccess("cid", "sites.edit", Rule("71"));
  // The part after "#" (%23) names a single right: 71 - 2 leaves read, create and "+".
  Ask("bob", "rights2.user.suspend", "plid=cid/sites&elid=sites.edit%23write");
  EXPECT_EQ(Access("cid", "sites.edit"), "rc+");
}

TEST_F(Rights2Test, ThePageShowsTheMenuWithItsSections) {
  rights::SetFuncAccess("cid", "sites", Rule("65"));
  auto page = Ask("bob", "rights2.user", "elid=cid");
  EXPECT_EQ(Texts(page, "/doc/elem/name"), "main sites user");
  // Three rows but two values, as one row has no state. Read alone makes sites "part".
  EXPECT_EQ(Texts(page, "/doc/elem/active"), "part off");
  EXPECT_EQ(Texts(Ask("bob", "rights2.user", "plid=cid&elid=sites.edit"), "/doc/elem/*"),
            "sites.edit#read Site on form_read sites.edit#write Site off form_write");
  EXPECT_EQ(Caught([] { Ask("bob", "rights2.user", "elid=eve"); }), "access user");
  rights::SetSuperAccess("cid", true);
  EXPECT_EQ(Caught([] { Ask("bob", "rights2.user", "elid=cid"); }), "access super");
  EXPECT_EQ(Texts(Ask("ann", "rights2.group", "elid=staff"), "/doc/plname"), "Group staff");
}

// Here ann may use the resume pages but is no super user, while amy is. Acting as amy, she is
// still known as ann: she can't raise her own rights or those of her group.
TEST_F(Rights2Test, NobodyMayDoMoreAsSomebodyElse) {
  rights::SetSuperAccess("amy", true);
  rights::SetSuperAccess("ann", false);
  for (const char* page : {"rights2.user.resume", "rights2.group.resume"})
    rights::SetFuncAccess("ann", page, Rule("71"));
  rights::SetFuncAccess("ann", "sites.edit", Rule("1"));
  rights::GroupAddMember("staff", "ann");
  panelkit::Commit();
  EXPECT_EQ(Caught([] { Ask("ann", "rights2.user.resume", "plid=ann&elid=sites&su=amy"); }), "access self");
  EXPECT_EQ(Caught([] { Ask("ann", "rights2.group.resume", "plid=staff&elid=sites&su=amy"); }), "access self");
  EXPECT_NO_THROW(Ask("ann", "sites.edit", "elid=a.example&su=amy"));
  // With sok the form is saved, which her rule 1 doesn't cover, though opening it above needs only
  // read.
  EXPECT_EQ(Caught([] { Ask("ann", "sites.edit", "elid=a.example&sok=ok&su=amy"); }), "access function");
}

// Counts nodes of the reply itself, so a forbidden button isn't sent at all.
TEST_F(Rights2Test, ForbiddenButtonsAreTakenAway) {
  rights::SetFuncAccess("cid", "sites", Rule("65"));
  EXPECT_EQ(Ask("cid", "sites").GetNodes("//toolbtn").size(), 2u);  // edit, to look, and back
  rights::SetFuncAccess("cid", "sites", Rule("71"));
  EXPECT_EQ(Ask("cid", "sites").GetNodes("//toolbtn").size(), 4u);
}

}  // namespace
