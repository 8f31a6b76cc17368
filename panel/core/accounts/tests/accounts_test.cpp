/*
 * Drives a panel through its command line and compares what it answers with what the server itself
 * holds: password and shadow entries, crontabs, processes and files. A test makes its accounts
 * with Must, acts on them or on the server with Call and InPanel, and looks at both sides, since
 * the database and the system can part. Restart stands where something must outlive the process or
 * be read anew at its start. Root's password and names such as sam, cleo and kim serve more than
 * one test, so the earlier ones restore or delete them.
 */
#include <kit/panel.h>

using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testkit::PanelTest;

namespace {

class AccountTest : public PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    // With an obstacle the setup ends here, and neither the module nor the restart is tried.
    if (!testkit::System::Obstacle().empty()) return;
    AddModule("neighbours");  // it has something to add to new users
    Restart();
  }

  /// Begins a session, for the parameter "auth".
  static std::string LogIn(const std::string& name, const std::string& password) {
    const auto reply = Call("-o xml auth username=" + name + " password=" + password).text;
    // Skips the attributes of the element: `<auth level="x">abc</auth>` gives "abc". Without
    // "<auth " in the reply npos + 1 makes this 0, and the text from its start comes back, so a
    // refused log-in shows only in the calls that use the session.
    const auto begin = reply.find('>', reply.find("<auth ")) + 1;
    return reply.substr(begin, reply.find("</auth>") - begin);
  }
};

TEST_F(AccountTest, StaysLoggedInWhenThePanelStartsAnew) {
  Must("user.edit sok=ok name=Zoe passwd=secret1");
  const std::string session = LogIn("'Zoe '", "secret1");  // as her phone types what she was told; she is called "zoe"
  EXPECT_THAT(Call("-o xml whoami auth=" + session).text, HasSubstr("name=\"zoe\""));
  // The session must outlive the process, so it can't be held in memory alone.
  Restart();
  EXPECT_THAT(Call("-o xml whoami auth=" + session).text, HasSubstr("name=\"zoe\""));
  // The next one with her name is somebody else.
  Must("user.delete elid=zoe");
  Must("user.edit sok=ok name=zoe passwd=secret2");
  // The name fits again but the account is another one: a session that was kept by name alone
  // would open it.
  EXPECT_THAT(Call("-o xml whoami auth=" + session).text, Not(HasSubstr("name=\"zoe\"")));
  Must("user.delete elid=zoe");
}

TEST_F(AccountTest, ASuperAdministratorLosesHisPowerAtOnce) {
  for (const std::string name : {"max", "kim"}) Must("admin.edit sok=ok super=on passwd=secret1 name=" + name);
  // The second variable needs the first, which is complete by then. Max now has two sessions: his
  // own, and one in which he acts as kim.
  const std::string max = LogIn("max", "secret1"), reply = Call("-o xml su elid=kim auth=" + max).text;
  // The 5 is the length of ` id="`, so the id begins right behind the quote.
  const std::string as_kim = reply.substr(reply.find(" id=\"") + 5, 24);
  EXPECT_THAT(Call("-o xml whoami auth=" + as_kim).text, HasSubstr("name=\"kim\""));
  // Kim stays a super administrator, yet the session under his name has to end too, because it was
  // max who opened it.
  Must("admin.edit sok=ok elid=max super=off");
  for (const auto& session : {as_kim, max})
    EXPECT_THAT(Call("-o xml whoami auth=" + session).text, Not(AnyOf(HasSubstr("\"kim\""), HasSubstr("\"max\""))));
  // The account is called "kim". A deletion that finds nobody must fail instead of reporting
  // success.
  EXPECT_NE(Call("admin.delete elid=Kim").code, 0) << "nobody is gone";
  Must("admin.delete elid='max, kim'");
}

TEST_F(AccountTest, ANewPasswordChangesNothingElse) {
  Must("user.edit sok=ok name=pia passwd=secret1 fullname=Pia backup=on limit_shell=on limit_ftp_users=5");
  Must("admin.edit sok=ok name=pam passwd=secret1 fullname=Pam super=on");
  for (const std::string name : {"pia", "pam"}) {
    // One is a user and one a super administrator, so that SetPassword goes once through
    // "user.edit" and once through "admin.edit".
    const std::string form = (name == "pia" ? "user.edit elid=" : "admin.edit elid=") + name, before = Must(form);
    Must("authenticate.system.setpass password=secret2 authinfo=" + name + ":secret1");
    // SetPassword submits nothing but "elid" and "passwd". A form that took a missing field for an
    // empty or switched-off one would lose the limits and the full name here.
    EXPECT_EQ(Must(form), before);
    EXPECT_EQ(Call("whoami authinfo=" + name + ":secret2").code, 0);
  }
  Must("user.delete elid=pia");
  Must("admin.delete elid=pam");
}

TEST_F(AccountTest, NoKeyOpensThePanelForASuspendedUser) {
  const std::string key = " key=0123456789abcdef";
  Must("user.edit sok=ok name=sam passwd=secret1");
  // Suspended first, then resumed: the same key must fail in the first round and work in the
  // second, which shows that the account decides and not the key.
  for (const bool active : {false, true}) {
    Must((active ? "user.resume" : "user.suspend") + std::string(" elid=sam"));
    Must("session.newkey username=sam" + key);
    EXPECT_EQ(Call("auth" + key).code == 0, active);
  }
  Must("user.delete elid=sam");
  // On many servers root has no password, and the panel counts him as suspended.
  ASSERT_EQ(InPanel("passwd -l root").code, 0);
  // Whether root has a password is read at the start, so the lock counts for the panel only after
  // this.
  Restart();
  Must("session.newkey" + key);
  EXPECT_EQ(Call("auth" + key).code, 0);
  const std::string log_in = std::string("auth username=root password=") + RootPassword;
  EXPECT_NE(Call(log_in).code, 0);
  // There is no restart after this one. The panel still has root as inactive, and he gets in
  // because AuthenByPassword lets uid 0 go on to the system's own check.
  ASSERT_EQ(InPanel("passwd -u root").code, 0);
  EXPECT_EQ(Call(log_in).code, 0) << "once he has one it counts";
  Must("admin.edit sok=ok elid=root passwd=root-next");
  EXPECT_EQ(Call("auth username=root password=root-next").code, 0) << "and can be changed here";
  // Unlike "passwd -l", this leaves no old password behind the lock that could be brought back:
  // "*" matches none.
  ASSERT_EQ(InPanel("usermod -p '!*' root").code, 0);
  Restart();
  // This also puts back the password with which other tests log in as root.
  Must("admin.edit sok=ok elid=root passwd=" + std::string(RootPassword));
  EXPECT_EQ(Call(log_in).code, 0) << "also when he gets it here";
}

TEST_F(AccountTest, RestsWhenItIsSuspendedWhileItIsStillBeingWoken) {
  Must("user.edit sok=ok name=sam passwd=secret1");
  Must("user.suspend elid=sam");
  // Puts a slower "usermod" in front of the real one, for which /usr/local/sbin must come first in
  // the panel's PATH. It does the work, and after an unlock leaves a mark and sleeps for 2
  // seconds. The resume runs in the background, and the loop waits for the mark, so that the next
  // call falls into those 2 seconds.
  InPanel(
      "printf '#!/bin/sh\\n/usr/sbin/usermod \"$@\"; case $1 in -U) touch /tmp/waking; sleep 2; esac\\n' "
      ">/usr/local/sbin/usermod && chmod +x /usr/local/sbin/usermod && (sbin/axoctl -m panvera user.resume elid=sam "
      ">/dev/null 2>&1 &) && "
      "until [ -e /tmp/waking ]; do sleep 0.05; done");
  Must("user.suspend elid=sam");
  // Longer than the 2 seconds of sleep, so that the resume has ended and could have overwritten
  // the suspension.
  InPanel("sleep 3; rm /usr/local/sbin/usermod /tmp/waking");
  EXPECT_THAT(Must("-o xml user.edit elid=sam"), HasSubstr("<active>off"));
  // "L" is a locked password. The database and the server must agree on the order that came last.
  EXPECT_THAT(InPanel("passwd -S sam").text, StartsWith("sam L"));
  Must("user.delete elid=sam");
}

TEST_F(AccountTest, CanBeMadeWhenCronHasStartedThePanel) {
  // The old process must be gone before the next call, or that would still reach it; "tail" waits
  // up to 20 seconds for this. The new one then gets an environment with nothing but a PATH
  // without the sbin folders, where tools such as "usermod" lie.
  const auto started = InPanel(
      "pid=$(cat var/panvera.pid); kill $pid; timeout 20 tail --pid=$pid -f /dev/null; "
      "env -i PATH=/usr/bin:/bin sbin/axoctl -m panvera whoami");
  ASSERT_EQ(started.code, 0) << started.text;
  Must("user.edit sok=ok name=cleo passwd=secret1");
  Must("user.delete elid=cleo");
}

TEST_F(AccountTest, TakesItsPasswordFromAFileThatWasWrittenOnWindows) {
  // Here "printf" in the shell makes the carriage return and the line feed, and "@" takes the
  // password from the input. Neither character may become a part of it.
  InPanel("printf 'secret1\\r\\n' | sbin/axoctl -m panvera user.edit sok=ok name=cleo passwd=@");
  EXPECT_EQ(Call("whoami authinfo=cleo:secret1").code, 0);
  // This time C++ puts a real carriage return into the argument itself, and it has to go as well.
  InPanel("sbin/axoctl -m panvera user.edit sok=ok elid=cleo 'passwd=secret2\r'");
  EXPECT_EQ(Call("whoami authinfo=cleo:secret2").code, 0);
  Must("user.delete elid=cleo");
}

TEST_F(AccountTest, OfASuperAdministratorHasRootsPower) {
  Must("admin.edit sok=ok name=ann passwd=secret1");
  EXPECT_EQ(Call("whoami authinfo=ann:secret1").code, 0);
  // An administrator without "super" exists in the panel alone; the server knows no such account.
  EXPECT_NE(InPanel("getent passwd ann").code, 0);

  Must("admin.edit sok=ok elid=ann super=on");
  EXPECT_THAT(InPanel("getent passwd ann").text, StartsWith("ann:x:0:0::/root:/bin/bash"));
  EXPECT_EQ(Call("whoami authinfo=ann:secret1").code, 0);
  // The SSH daemon may take any password from who has shown a key.
  InPanel("echo 'auth required pam_permit.so' >/etc/pam.d/sshd");
  // Validate asks PAM for the service "panvera", so what the file for "sshd" permits must not
  // count here.
  EXPECT_NE(Call("whoami authinfo=ann:wrong").code, 0);
  Must("admin.suspend elid=ann");
  EXPECT_NE(Call("whoami authinfo=ann:secret1").code, 0);
  // The "!" before the hash locks the password and keeps it, so that the resume can bring it back.
  EXPECT_THAT(InPanel("getent shadow ann").text, StartsWith("ann:!"));
  Must("admin.resume elid=ann");

  // Neither root's home nor his group go with her.
  Must("admin.edit sok=ok elid=ann super=off");
  EXPECT_NE(InPanel("getent passwd ann").code, 0);
  Must("admin.edit sok=ok elid=ann super=on passwd=secret2");
  // Nobody shuts himself out.
  Must("admin.edit authinfo=ann:secret2 sok=ok elid=ann active=off");
  Must("whoami authinfo=ann:secret2");
  Must("admin.delete elid=ann");
  // The "&&" makes each step depend on the one before: the folder stands, the group is printed,
  // and for ann there is nothing more. Removing her as a customer is removed, with home and group,
  // would take root's.
  EXPECT_EQ(InPanel("test -d /root && getent group root && getent passwd ann").text, "root:x:0:\n");

  EXPECT_THAT(Call("admin.edit sok=ok elid=root super=off").text, HasSubstr("can't lose any rights"));
  EXPECT_THAT(Call("admin.delete elid=root").text, HasSubstr("can't be deleted"));
  EXPECT_THAT(Call("admin").text, HasSubstr("root"));
}

// Whatever he sends, an administrator who manages users reaches only them.
TEST_F(AccountTest, OfAnAdministratorEndsAtTheUsers) {
  Must("admin.edit sok=ok name=eve passwd=secret1");
  Must("admin.edit sok=ok name=max passwd=secret1 super=on");
  Must("user.edit sok=ok name=bob passwd=secret1");
  // Gives root and max a job each, and makes a file outside the users' folders, so that a change
  // to them would show in the state below.
  const std::string setup =
      "mkdir /srv/kept && echo kept >/srv/kept/file && echo '1 1 1 1 1 true' | crontab - && "
      "echo '2 2 2 2 2 true' | crontab -u max -";
  const std::string state =
      "getent passwd root max; getent shadow root max; crontab -l; crontab -l -u max; "
      "ls -la /srv/kept /root /etc/crontab; sbin/axoctl -m panvera admin; cat etc/panvera.conf 2>&1";
  ASSERT_EQ(InPanel(setup).code, 0);
  // The listing has sizes and times too, so a file that is written again with a different time
  // shows even when its content is the same.
  const std::string before = InPanel(state).text;
  std::string calls;
  // Two accounts above eve, a path out of the folder, an empty name, and a list in which a
  // forbidden name stands before a permitted one. With 15 calls for each that makes 75, run in one
  // go; what counts is the state afterwards, not their single results.
  for (const std::string elid : {"root", "max", "../../srv/kept", "''", "'root, bob'"})
    for (const std::string call :
         {"user.edit sok=ok passwd=hacked1 elid=", "user.edit sok=ok safepasswd=x active=off elid=",
          "user.suspend elid=", "user.resume elid=", "user.delete elid=", "user.history elid=",
          "user.edit needhash=on elid=", "admin.edit sok=ok passwd=hacked1 elid=", "admin.delete elid=",
          "restore.user sok=ok partname=metadata name=", "phpsec.dump backuptmpdir=/srv/kept name=",
          "preset.edit sok=ok apply=on name=x elid=", "paramlist.edit sok=ok value=/srv/kept/file elid=",
          "pathlist.edit sok=ok value=/srv/kept/file elid=", "optionlist.edit sok=ok value=on elid="})
      calls += "sbin/axoctl -m panvera " + call + elid + " su=eve; ";
  // "$5$" begins a SHA-256 password hash, and no reply may contain one.
  EXPECT_THAT(InPanel(calls + "true").text, Not(HasSubstr("$5$")));
  // What only the server says can't be given along.
  Must("user.edit su=eve sok=ok name=ida passwd=secret1 home=/etc uid=0 gid=0 level=30 shell=/bin/bash id=1");
  // The home and the shell come from the panel and not from the request: /bin/date is what a user
  // without "limit_shell" gets.
  EXPECT_THAT(InPanel("getent passwd ida").text, HasSubstr(":/var/www/ida/data:/bin/date"));
  Call("user.edit su=eve sok=ok elid=ida name=root home=/ uid=0 level=30 passwd=hacked1");
  EXPECT_THAT(InPanel("getent passwd ida").text, HasSubstr(":/var/www/ida/data:/bin/date"));
  // Compared after ida was made and edited as well, so those two calls are covered too.
  EXPECT_EQ(InPanel(state).text, before);
}

TEST_F(AccountTest, NeverGetsAnEmptyPassword) {
  Must("admin.edit sok=ok name=una passwd=secret1");
  // Una is no super administrator, so her password is a matter for "internal" and not for the
  // system.
  EXPECT_NE(Call("authenticate.internal.setpass password= authinfo=una:secret1").code, 0);
  EXPECT_NE(Call("whoami authinfo=una:").code, 0);
  // The refused change must leave the old password in force.
  EXPECT_EQ(Call("whoami authinfo=una:secret1").code, 0);
}

TEST_F(AccountTest, MadeFromAPresetFollowsIt) {
  Must("preset.edit sok=ok name=small limit_shell=on");
  EXPECT_THAT(Call("-o xml user.edit preset=small").text, HasSubstr("<limit_shell>on</limit_shell>"));
  // The same form as the browser asks for it when the field "preset" has changed.
  EXPECT_THAT(Call("-o xml user.edit sv_field=preset preset=small").text, HasSubstr("<limit_shell>on</limit_shell>"));
  // Has to come before a preset of that name is made further down.
  EXPECT_THAT(Call("user.edit preset=none").text, HasSubstr("no preset \"none\""));
  Must("user.edit sok=ok name=cid passwd=secret1 preset=small");
  EXPECT_THAT(Call("user.edit elid=cid").text, HasSubstr("limit_shell: on"));
  EXPECT_THAT(Call("preset.edit elid=small").text, HasSubstr("backup: on"));

  // A billing program changes his package by its name. What he gets beside it stays his.
  const auto change = [&](const std::string& what) {
    // The comma runs the edit first and then returns the form as it stands afterwards.
    return Must("user.edit sok=ok elid=cid " + what), Must("user.edit elid=cid");
  };
  Must("preset.edit sok=ok name=none limit_shell=off");
  // Only the preset is named, and it differs from his, so its limits replace his: "on" from
  // "small" becomes "off".
  EXPECT_THAT(change("preset=none"), HasSubstr("limit_shell: off"));
  EXPECT_THAT(change("preset=none limit_shell=on"), HasSubstr("limit_shell: on"));
  // The same preset is named again with no limit beside it. As nothing about the package changes,
  // the "on" he got in the call before must stay.
  EXPECT_THAT(change("preset=none passwd=secret2"), HasSubstr("limit_shell: on"));
  EXPECT_THAT(change("preset=small"), HasSubstr("limit_shell: on"));
  Must("preset.delete elid=none");

  // A new name reaches him, his limits stay until they are applied.
  Must("preset.edit sok=ok elid=small name=tiny");
  EXPECT_THAT(Call("user.edit elid=cid").text, HasSubstr("tiny"));
  EXPECT_THAT(InPanel("getent passwd cid").text, HasSubstr(":/bin/bash"));
  // The new name already serves as "elid". With "apply" the limit reaches the account itself, and
  // the shell goes from /bin/bash to /bin/date.
  Must("preset.edit sok=ok elid=tiny name=tiny apply=on limit_shell=off");
  EXPECT_THAT(InPanel("getent passwd cid").text, HasSubstr(":/bin/date"));
  Must("preset.delete elid=tiny");
  EXPECT_THAT(Call("user.edit elid=cid").text, Not(HasSubstr("tiny")));
}

TEST_F(AccountTest, IsShownAloneWhenOthersLeadToIt) {
  Must("user.edit sok=ok name=hal passwd=secret1");
  Must("user.edit sok=ok name=hank passwd=secret1");
  // The filter belongs to a session, so the calls share one; the call without it further down must
  // still list everybody.
  const std::string id = LogIn("root", RootPassword);
  EXPECT_THAT(Call("user auth=" + id).text, HasSubstr("hank"));
  Must("user.happyfilter elid=hal auth=" + id);
  EXPECT_THAT(Call("user auth=" + id).text, testing::AllOf(HasSubstr("hal "), Not(HasSubstr("hank"))));
  EXPECT_THAT(Call("user").text, HasSubstr("hank"));
  EXPECT_THAT(Call("user.happyfilter elid=nobody auth=" + id).text, HasSubstr("no user"));

  // A reseller finds his own users, and doesn't learn who else there is.
  Must("admin.edit sok=ok name=res passwd=secret1");
  // Makes res a reseller and hal his user directly in the database. The panel keeps users in a
  // cache, so this needs the restart that follows.
  ASSERT_EQ(InPanel("sqlite3 etc/panvera.db \"UPDATE users SET level=24 WHERE name='res';"
                    "UPDATE users SET users=(SELECT id FROM users WHERE name='res') WHERE name='hal'\"")
                .code,
            0);
  Restart();
  EXPECT_EQ(Call("user.happyfilter elid=hal authinfo=res:secret1").code, 0);
  // The answer is the one for a name that doesn't exist, so he can't tell the two cases apart.
  for (const std::string other : {"hank", "root"})
    for (const std::string call : {"user.happyfilter elid=", "userstat elid="})
      EXPECT_THAT(Call(call + other + " authinfo=res:secret1").text, HasSubstr("no user")) << call << other;
}

TEST_F(AccountTest, IsMadeStepByStep) {
  const std::string steps = "<step name=\"user.add.user\">User</step>", last = "<step name=\"user.add.finish\">";
  // Without limits the first step is followed directly by the last one.
  EXPECT_THAT(Call("-o xml user.add").text, HasSubstr(steps + last));
  // What the user may have decides whether there is more to ask.
  const std::string user = " sok=ok name=dan passwd=secret1 limit_ftp_users=5";
  // With 5 FTP users allowed, a step for more details comes in between.
  EXPECT_THAT(
      Call("-o xml user.add step=user.add.user snext=ok" + user).text,
      testing::AllOf(HasSubstr("func=\"user.add.addinfo\""), HasSubstr(steps + "<step name=\"user.add.addinfo\">")));
  // A mistyped name that is corrected takes the proposed mail domain along, but not another one.
  const std::string corrected =
      "-o xml user.add step=user.add.addinfo sv_field=webdomain_name webdomain_name=b.example "
      "filled_in=a.example emaildomain_name=";
  // The mail domain still equals what was filled in, a.example, so nobody has chosen it and it
  // follows to b.example.
  EXPECT_THAT(Call(corrected + "a.example").text, HasSubstr("<emaildomain_name>b.example<"));
  // Here c.example differs from the proposal: somebody typed it, and it must not be replaced.
  EXPECT_THAT(Call(corrected + "c.example").text, Not(HasSubstr("<emaildomain_name>b.example<")));
  // The command fails only when neither search finds anything: the steps before the last one must
  // leave no trace.
  EXPECT_NE(InPanel("getent passwd dan || grep ftp var/calls").code, 0);
  EXPECT_THAT(Call("user.add step=user.add.finish" + user).text, HasSubstr("dan"));
  EXPECT_EQ(InPanel("getent passwd dan | cut -d: -f1; grep ftp var/calls").text, "dan\nftp dan\n");
}

TEST_F(AccountTest, OpensATerminalForWhoeverKnowsTheCode) {
  Must("user.edit sok=ok name=fay passwd=secret1 limit_shell=on");
  Must("user.edit sok=ok name=gil passwd=secret1");
  const std::string call = "usershell auth=" + LogIn("fay", "secret1");
  const auto answer = Call(call);
  ASSERT_EQ(answer.code, 0) << answer.text;
  // Others may pass through the folder but not list it, and only the owner may read or run the
  // file, because the code stands in it.
  EXPECT_EQ(InPanel("stat -c '%A %U:%G' shell shell/*").text, "drwx--x--x root:root\n-r-x------ root:root\n");
  // The answer ends in "/<code>/". The code is 16 random bytes in hex, thus the 32 characters
  // before the last slash.
  const std::string code = answer.text.substr(answer.text.rfind('/') - 32, 32);
  // No line feed follows the code: the wrapper reads exactly 32 characters, and what comes after
  // them is for the shell of the user.
  EXPECT_THAT(InPanel("(printf " + code + "; echo id -un) | shell/panvera.*.1").text, HasSubstr("fay"));
  // As long as the real code, so that it is the comparison that refuses it and not a lack of
  // input.
  EXPECT_EQ(InPanel("printf " + std::string(32, 'x') + " | shell/panvera.*.1").text, "Access denied\n");

  // The code holds for the session, as long as nobody has touched the program that knows it.
  EXPECT_EQ(Call(call).text, answer.text);
  // ReadSecret takes a code only from a file with the expected owner. With another one it counts
  // as missing, and a new code is written.
  ASSERT_EQ(InPanel("chown nobody shell/*").code, 0);
  EXPECT_NE(Call(call).text, answer.text);
  EXPECT_NE(Call("usershell authinfo=gil:secret1").code, 0);
  // Fay may have a terminal of her own, but this function is root's and is denied to users
  // whatever their limits.
  EXPECT_NE(Call("shell authinfo=fay:secret1").code, 0);
}

TEST_F(AccountTest, HasNoTerminalLongerThanItsSession) {
  Must("user.edit sok=ok name=liv passwd=secret1 limit_shell=on");
  const std::string shells = "pgrep -u liv bash";
  for (const std::string end :
       {"logout", "user.edit sok=ok elid=liv limit_shell=on passwd=secret2", "user.suspend elid=liv"}) {
    // The same path that WrapperPath builds. A new session in each round gives a new file.
    const std::string session = LogIn("liv", "secret1"), file = "shell/panvera." + session + ".1";
    const std::string address = Call("usershell auth=" + session).text,
                      code = address.substr(address.rfind('/') - 32, 32);
    // The shell ignores that it is hung up, as a program may.
    const std::string terminal = "{ (printf " + code +
                                 "; sleep 0.5; printf \"trap '' HUP\\r\"; sleep 20) | setsid script -qc $PWD/" + file +
                                 " /dev/null; } >/dev/null 2>&1 & ";
    InPanel(terminal + "true");
    // The shell must be there first, or finding none afterwards would prove nothing.
    ASSERT_TRUE(Soon(shells)) << end;
    Must(end + (end == "logout" ? " auth=" + session : ""));
    // Waits up to 5 seconds, 50 times 0.1, well below the 20 for which the input stays open. Empty
    // output means that both the shell and the wrapper are gone.
    EXPECT_EQ(InPanel("for n in $(seq 50); do " + shells + " >/dev/null || break; sleep 0.1; done; " + shells +
                      "; ls " + file + " 2>/dev/null")
                  .text,
              "")
        << end;
    // One of the rounds changes the password, and the next log-in needs the first one again.
    Must("user.edit sok=ok elid=liv limit_shell=on passwd=secret1");
  }
}

TEST_F(AccountTest, ShowsWhatItsJobsDo) {
  Must("user.edit sok=ok name=ike passwd=secret1 limit_shell=on");
  ASSERT_EQ(InPanel("echo \"5 * * * * echo 'a b'\" | crontab -u ike -").code, 0);
  // The job's line in URL encoding: "5 * * * *", a tab, then "echo 'a b'". The tab parts the time
  // from the command.
  const std::string job = "run elid=5%20%2A%20%2A%20%2A%20%2A%09echo%20%27a%20b%27 ";
  EXPECT_THAT(Call(job + "authinfo=ike:secret1").text, HasSubstr("command: echo 'a b'\ntitle: 'echo 'a b''"));
  EXPECT_THAT(Call(job).text, HasSubstr("was not found"));  // among root's jobs
  Must("admin.edit sok=ok name=joy passwd=secret1");
  EXPECT_THAT(Call(job + "authinfo=joy:secret1").text, HasSubstr("may not"));
}

TEST_F(AccountTest, KeepsJobsOffThatItsOwnerHasSwitchedOff) {
  Must("user.edit sok=ok name=lou passwd=secret1");
  // The second job carries the mark "### " that a suspension uses too, but here the owner has set
  // it himself.
  ASSERT_EQ(InPanel("printf '5 * * * * true\\n### 6 * * * * false\\n' | crontab -u lou -").code, 0);
  const std::string jobs = "crontab -l -u lou", before = InPanel(jobs).text;
  // A resume that simply took the marks away would start the second job.
  Must("user.resume elid=lou");  // he is active
  EXPECT_EQ(InPanel(jobs).text, before);
  Must("user.suspend elid=lou");
  EXPECT_THAT(InPanel(jobs).text, StartsWith("### 5"));
  Must("user.resume elid=lou");
  // Only the job that the suspension has stopped comes back; the owner's own mark is still there.
  EXPECT_EQ(InPanel(jobs).text, before);
  InPanel("echo lou >/etc/cron.deny");  // as who had a table that would end cron
  Must("user.delete elid=lou");
  // Neither his table nor his name in the deny list may be left, where the next account of that
  // name would find them.
  EXPECT_EQ(InPanel("ls /var/spool/cron/crontabs | grep lou; cat /etc/cron.deny; rm /etc/cron.deny").text, "");

  Must("user.edit sok=ok name=lou passwd=secret1");
  // This leaves a table without jobs, and the deletion must remove that as well.
  ASSERT_EQ(InPanel("crontab -u lou - </dev/null").code, 0);  // his last job is deleted
  Must("user.delete elid=lou");
  EXPECT_EQ(InPanel("ls /var/spool/cron/crontabs | grep lou").text, "");
}

TEST_F(AccountTest, IsCountedWithoutItsName) {
  Must("user.edit sok=ok name=kim passwd=secret1");
  // Gives a parameter a value that can be looked for: the report may name parameters but must not
  // give this one away.
  Must("paramlist.edit sok=ok elid=SMTPPass value=hidden");
  Must("tvostat");
  const auto text = InPanel("cat var/tvostat/*.stat").text;
  // Checks the outline of the report from its first brace to its last, and that neither the user's
  // name nor the parameter's value stands in it.
  EXPECT_THAT(text,
              testing::AllOf(StartsWith("{\n\""), HasSubstr("\n\"plugins\" : ["), HasSubstr("\"name\" : \"MinUID\""),
                             HasSubstr("\n],\n\"users\" : [\n{ \"name\" : \""), HasSubstr("\n],\n\"admins\" : ["),
                             testing::EndsWith("\n]\n}\n"), Not(HasSubstr("kim")), Not(HasSubstr("hidden"))));
}

}  // namespace
