#include <kit/panel.h>

#include <algorithm>
#include <iostream>
#include <random>
#include <vector>

using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;
using testkit::PanelTest;

namespace {

/// An account as it is meant to be. Those whose name begins with "super" are administrators'.
struct Account {
  std::string name;
  bool exists = false, active = true, shell = false, jobs = false;
  int password = 0;

  bool IsSuper() const { return name.starts_with("super"); }
  std::string Hash() const { return "hash" + std::to_string(password); }
  /// As account_state.sh tells it.
  std::string State() const {
    if (!exists) return "\n\n";
    const std::string line = (active ? "on " : "off ") + Hash() + (shell || IsSuper() ? " /bin/bash" : " /bin/date");
    return line + "\n" + line + (jobs ? " jobs\n" : "\n");
  }
};

enum Change { Create, Edit, Switch, EditAndSwitch, AddJob, Delete };

/// Changes what is meant, and returns the line of shell that asks for it.
std::string Ask(Change change, Account& account) {
  const std::string call = std::string("sbin/axoctl -m panvera ") + (account.IsSuper() ? "admin." : "user.");
  const std::string elid = " elid=" + account.name;
  if (change == AddJob) {
    account.jobs = true;
    return "echo '" + std::string(account.active ? "" : "### ") + "5 * * * * true' | crontab -u " + account.name + " -";
  }
  if (change == Delete) {
    account = {account.name};
    return call + "delete" + elid;
  }
  if (change == Switch || change == EditAndSwitch) account.active = !account.active;
  if (change == Switch) return call + (account.active ? "resume" : "suspend") + elid;
  account.exists = true;
  account.shell = !account.shell;
  ++account.password;
  return call + "edit sok=ok" + (change == Create ? " name=" + account.name : elid) + " safepasswd=" + account.Hash() +
         (account.IsSuper() ? " super=on" : "") + " limit_shell=" + (account.shell ? "on" : "off") +
         " active=" + (account.active ? "on" : "off");
}

class KillTest : public PanelTest {
 protected:
  /// Has the panel start again once the killed one has gone: a call can still reach that for a moment.
  static void StartAgain() {
    InPanel("[ ! -e /tmp/panel ] || timeout 10 tail -s 0.1 --pid=$(cat /tmp/panel) -f /dev/null");
    Must("whoami");
  }

  /// Of panel and server, once the panel has started.
  static std::string State(const std::string& names) {
    StartAgain();
    return InPanel("sh " + testkit::SourceDir() + "/panel/core/accounts/tests/account_state.sh " + names).text;
  }

  /// From now on the server's tools count their runs, and kill the panel when /tmp/steps has come down to 0.
  static void CountSteps() {
    testkit::WriteFile("counting", R"sh(#!/bin/sh
if read -r steps </tmp/steps; then
  echo $((steps - 1)) >/tmp/steps
  [ "$steps" != 1 ] || { : >/tmp/steps; cp var/panvera.pid /tmp/panel; kill -9 "$(cat /tmp/panel)"; sleep 0.2; }
fi
exec "/usr/real/${0##*/}" "$@"
)sh");
    const auto done = InPanel(
        ": >/tmp/steps; [ -d /usr/real ] && exit; mkdir /usr/real; cd /usr; for tool in bin/crontab sbin/groupadd "
        "sbin/groupdel sbin/useradd sbin/usermod sbin/userdel sbin/chpasswd; do mv $tool real && install " +
        testkit::WorkDir() + "/counting $tool || exit; done");
    ASSERT_EQ(done.code, 0) << done.text;
  }

  /// Asks again and again, and kills one tool later each time. The account is as before until it is as it is meant.
  static void KillAtEachStep(Change change, Account& account, int first = 1) {
    const std::string before = account.State(), line = Ask(change, account);
    for (int step = first; step < 20; ++step) {
      const auto asked =
          InPanel("echo " + std::to_string(step) + " >/tmp/steps; " + line + "; done=$?; : >/tmp/steps; exit $done");
      const std::string state = State(account.name);
      if (state == account.State()) return;
      ASSERT_EQ(state, before) << line << " at step " << step;
      ASSERT_NE(asked.code, 0) << line;
    }
    FAIL() << line << " never succeeds";
  }
};

TEST_F(KillTest, LeavesNoChangeOfAUserHalfDone) {
  CountSteps();
  Account bob{"bob"};
  for (const Change change : {Create, AddJob, Edit, Switch, EditAndSwitch, Delete})
    ASSERT_NO_FATAL_FAILURE(change == AddJob ? void(InPanel(Ask(change, bob))) : KillAtEachStep(change, bob));
  // The steps behind the commit.
  for (const int step : {4, 5}) {
    for (const Change change : {Create, AddJob}) ASSERT_EQ(InPanel(Ask(change, bob)).code, 0);
    KillAtEachStep(Delete, bob, step);
  }
  EXPECT_THAT(Call("problems").text, Not(HasSubstr("bob")));
}

TEST_F(KillTest, LeavesNoChangeOfAnAdministratorHalfDone) {
  CountSteps();
  Account admin{"superann"};
  for (const Change change : {Create, Edit, Switch, Switch, Delete})
    ASSERT_NO_FATAL_FAILURE(KillAtEachStep(change, admin));
  EXPECT_EQ(InPanel("ls -d /root").code, 0);

  // Half a promotion gives nobody root's power.
  Must("admin.edit sok=ok name=kim passwd=secret1");
  InPanel("echo 2 >/tmp/steps");
  EXPECT_NE(Call("admin.edit sok=ok elid=kim super=on").code, 0);
  EXPECT_EQ(State("kim"), "\n\n");
  EXPECT_EQ(Call("whoami authinfo=kim:secret1").code, 0);
}

TEST_F(KillTest, LeavesAUserWhoStaysWhatHeHadAndWhatHeWasDenied) {
  CountSteps();
  AddUser("cid");
  Must("userrights.group.edit sok=ok name=few level=level_16");
  Must("userrights.group.users.resume plid=few elid=cid");
  Must("userrights.suspend plid=cid elid=usrparam");
  InPanel("printf '5 * * * * true\\n### 6 * * * * false\\n' | crontab -u cid -; usermod -e 2100-01-01 cid");
  const std::string all =
      "grep Member etc/panvera.conf; cat var/userconf/panvera.cid; getent shadow cid; crontab -l -u cid";
  const std::string before = InPanel(all).text;
  ASSERT_THAT(before, testing::AllOf(HasSubstr("Member cid"), HasSubstr("usrparam")));
  for (const std::string call :
       {"2 >/tmp/steps; sbin/axoctl -m panvera user.delete", "4 >/tmp/steps; sbin/axoctl -m panvera user.suspend"}) {
    EXPECT_NE(InPanel("echo " + call + " elid=cid").code, 0);
    StartAgain();
    EXPECT_EQ(InPanel(all).text, before) << call;
  }
}

TEST_F(KillTest, RemovesNothingThatWasThereBefore) {
  CountSteps();
  ASSERT_EQ(InPanel("groupadd -g 7000 staff2 && echo 1 >/tmp/steps").code, 0);
  EXPECT_NE(Call("user.edit sok=ok name=staff2 passwd=secret1 gid=7000").code, 0);
  StartAgain();
  EXPECT_EQ(InPanel("getent group staff2").text, "staff2:x:7000:\n");
}

// Takes minutes: build/tests/panvera.kills_test --gtest_also_run_disabled_tests --gtest_filter='*Hundred*'
TEST_F(KillTest, DISABLED_LosesNothingInAHundredKillsAtRandomMoments) {
  std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
  std::vector<Account> accounts = {{"u1"}, {"u2"}, {"u3"}, {"super1"}};
  const auto meant = [](const std::vector<Account>& all) {
    std::string state;
    for (const Account& account : all) state += account.State();
    return state;
  };
  size_t acknowledged = 0;
  for (int kill = 0; kill < 100; ++kill) {
    std::vector<std::vector<Account>> stages = {accounts};
    std::string stream;
    while (stages.size() <= 40) {
      Account& account = accounts[random() % accounts.size()];
      const Change change = account.exists ? Change(1 + random() % Delete) : Create;
      if (change == AddJob && account.IsSuper()) continue;
      stream += "[ ! -e /tmp/killed ] && " + Ask(change, account) + " >/dev/null 2>&1 && echo && ";
      stages.push_back(accounts);
    }
    const size_t done = std::ranges::count(
        InPanel("rm -f /tmp/killed; { " + stream + "true; } & sleep 0." + std::to_string(100 + random() % 900) +
                "; touch /tmp/killed; kill -9 $(cat var/panvera.pid); wait")
            .text,
        '\n');
    acknowledged += done;
    const auto &last = stages[done], &next = stages[std::min(done + 1, stages.size() - 1)];
    const std::string state = State("u1 u2 u3 super1");
    ASSERT_THAT(state, AnyOf(meant(last), meant(next))) << "kill " << kill << " after " << done << " of " << stream;
    accounts = state == meant(last) ? last : next;
  }
  std::cout << acknowledged << " changes acknowledged; repairs: " << InPanel("grep -c Repairing var/panvera.log").text;
}

}  // namespace
