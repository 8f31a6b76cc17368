/*
 * Runs the panel's account functions against a live Linux host and compares what the panel answers
 * with what the server itself holds. Call and Must send a function to the panel, InPanel runs
 * shell commands next to it, and the two views are held against each other after creating,
 * editing, suspending, resuming and deleting accounts. Failures are staged by swapping system
 * tools for failing ones, by SQL triggers and by read-only mounts; later calls of user.unfinished,
 * periodic or Restart must then put things right. Host is called once for the suite, so a tool
 * that is broken has to be mended before others need it.
 */
#include <kit/panel.h>
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>

#include <chrono>
#include <thread>
#include <vector>

using testing::HasSubstr;
using testing::Not;
using testkit::PanelTest;

namespace {

// The helpers are static, so lambdas without a capture can use them. Break and Mend assert inside
// a void function: a failed assertion there ends the helper, not the test that called it.
class UserTest : public PanelTest {
 protected:
  // The SSH server is wanted by LogsInToTheServer, which starts it and logs in over the loopback
  // address.
  static void SetUpTestSuite() { Host({.installed = "openssh-server"}); }

  /// What the server knows of an account, its group, home and jobs; empty when it knows nothing.
  static std::string Traces(const std::string& name) {
    // The commands are joined with semicolons, so one that finds nothing doesn't stop the next.
    // The last one lists whatever in /var/www has "todelete" in its name, whosever it is, so an
    // empty result also means that no half-removed home lies about. The passwd line comes first
    // and ends with the shell, which is why tests can look for ":/bin/bash\n".
    return InPanel("getent passwd " + name + "; getent group " + name + "; ls -d /var/www/" + name +
                   " 2>/dev/null; crontab -l -u " + name + " 2>/dev/null; ls -A /var/www | grep todelete")
        .text;
  }
  // The result keeps the newline that cut prints. A hash that begins with "!" is a locked one; an
  // account that doesn't exist gives an empty string.
  static std::string Hash(const std::string& name) { return InPanel("getent shadow " + name + " | cut -d: -f2").text; }
  /// Puts a tool that always fails in the place of one of the server's.
  static void Break(const std::string& tool) {
    // The path is relative to /usr: "sbin/useradd" goes to /tmp/useradd, and a link to /bin/false,
    // which exits with 1, takes its place. Breaking the same tool twice without Mend would move
    // the link over the saved tool.
    ASSERT_EQ(InPanel("mv /usr/" + tool + " /tmp && ln -s /bin/false /usr/" + tool).code, 0) << tool;
  }
  // The move replaces whatever stands at the tool's path, a link or a script. So it also ends the
  // slowed chpasswd that IsNotTakenForAFormerOneWhileHeIsMade writes by hand, as the real one
  // waits in /tmp there too.
  static void Mend(const std::string& tool) {
    ASSERT_EQ(InPanel("mv /tmp/$(basename " + tool + ") /usr/" + tool).code, 0) << tool;
  }
  // This asks the panel, not the server: the exit code is 0 when whoami accepts the name and
  // password. An account whose shell is /bin/date can therefore still pass.
  static bool CanLogIn(const std::string& name, const std::string& password) {
    return Call("whoami authinfo=" + name + ":" + password).code == 0;
  }
};

TEST_F(UserTest, HasAnAccountWithHomeGroupAndPassword) {
  // In sed "&" stands for the matched line, so "adm:x:4:" becomes "adm:x:4:,bob". The check of "id
  // -nG" below expects just "bob axosecure", so a new account must lose what a former one of its
  // name was a member of.
  InPanel("sed -i 's/^adm:.*/&,bob/' /etc/group");  // left of a former account
  const auto made = Call("user.edit sok=ok name=bob fullname='Bob B.' passwd=secret1 limit_shell=yes limit_db=3");
  ASSERT_EQ(made.code, 0) << made.text;
  EXPECT_THAT(made.text, HasSubstr("id: bob\n"));
  // The modes are 751, 510 and 755. The inner folder is open to all, but it is reached through the
  // outer one, which gives others nothing, lets the group axohomes pass without listing it, and
  // can't be written even by bob himself.
  EXPECT_EQ(InPanel("getent passwd bob | cut -d: -f1,6,7; stat -c '%A %U:%G' /var/www /var/www/bob /var/www/bob/data;"
                    "id -nG bob")
                .text,
            "bob:/var/www/bob/data:/bin/bash\n"
            "drwxr-x--x root:root\n"
            "dr-x--x--- bob:axohomes\n"
            "drwxr-xr-x bob:bob\n"
            "bob axosecure\n");
  EXPECT_THAT(Call("user").text, HasSubstr("bob   Bob B.    on"));
  EXPECT_TRUE(CanLogIn("bob", "secret1"));
  EXPECT_FALSE(CanLogIn("bob", "secret2"));

  // Who changes only his name takes no right from him. Without the right to a shell he has none.
  ASSERT_EQ(Call("user.edit sok=ok elid=bob fullname=Bob").code, 0);
  // The edit before this doesn't name limit_shell, so the shell has to stay. With limit_shell=off
  // the shell becomes /bin/date, which prints the time and ends, so a login on the server leads
  // nowhere while the panel still lets him in.
  EXPECT_THAT(Traces("bob"), HasSubstr(":/bin/bash\n"));
  ASSERT_EQ(Call("user.edit sok=ok elid=bob limit_shell=off").code, 0);
  EXPECT_THAT(Traces("bob"), HasSubstr(":/bin/date\n"));
  EXPECT_TRUE(CanLogIn("bob", "secret1"));
  // Without a database server the form doesn't show it.
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db \"SELECT value FROM userprops WHERE name='limit_db'\"").text, "3\n");

  // The job is there so that the deletion has a crontab to remove as well. "Bob" must not match
  // "bob": names are compared with their case, and the refused call leaves the account for the
  // next line.
  ASSERT_EQ(InPanel("echo '* * * * * true' | crontab -u bob -").code, 0);
  EXPECT_THAT(Call("user.delete elid=Bob").text, HasSubstr("\"Bob\" was not found"));
  ASSERT_EQ(Call("user.delete elid=bob").code, 0);
  EXPECT_EQ(Traces("bob"), "");
  EXPECT_THAT(Call("user").text, Not(HasSubstr("bob")));
}

TEST_F(UserTest, CannotLeaveTheGroupThatKeepsHimWithinBounds) {
  // The server gives further numbers to accounts from 1000 on.
  ASSERT_EQ(InPanel("echo 'MinUID 3000' >>etc/panvera.conf; install -m 6755 /bin/true /usr/bin/procmail").code, 0);
  Restart();
  Must("user.edit sok=ok name=zac passwd=secret1");
  // One line is expected from two commands: the number is the first at or above MinUID, and
  // /etc/subgid must be empty, so a new account gets no range of further group numbers.
  EXPECT_EQ(InPanel("id -u zac; cat /etc/subgid").text, "3000\n");
  // These forget a large group when they have too little memory, or leave the accounts locked when they are ended.
  for (const std::string program : {"su", "chfn"})
    EXPECT_NE(InPanel("runuser -u zac -- test -x /usr/bin/" + program).code, 0);
  EXPECT_EQ(InPanel("stat -c %a /usr/bin/procmail").text, "2755\n");
  // In 4705 the group has 0 and others have 5. The kernel takes the group's digit for a member
  // without looking at the others', so members are refused while everybody else may run it. The
  // override makes dpkg keep this when it unpacks the package again.
  EXPECT_THAT(InPanel("dpkg-statoverride --list /bin/su").text, HasSubstr(" 4705 ")) << "An upgrade would open it";
  // Without "-a", usermod replaces the further groups instead of adding to them, so zac drops out
  // of axosecure here and the periodic run must put him back.
  ASSERT_EQ(InPanel("usermod -G nogroup zac").code, 0);
  Must("periodic");
  EXPECT_THAT(InPanel("id -nG zac").text, HasSubstr(" axosecure")) << "The administrator has forgotten \"-a\"";
  // A restart has to take out the customer's line and keep root's. The setting of MinUID is
  // removed in the same step, so the panel starts with its default again.
  const std::string given = "printf 'root:9:9\\nzac:18:9\\n' >/etc/subgid";
  ASSERT_EQ(InPanel("sed -i '/^MinUID 3000$/d' etc/panvera.conf; " + given).code, 0);
  Restart();
  EXPECT_EQ(InPanel("cat /etc/subgid").text, "root:9:9\n");
}

TEST_F(UserTest, LeavesNumbersToDaemonsAndAdministrators) {
  // A minimum of 900 is accepted as a setting, yet both numbers of the new account must come out
  // at 1200 or above. The two tests in the shell are joined with "&&", so exit code 0 needs both.
  for (const char* param : {"MinUID", "MinGID"}) Must(std::string("paramlist.edit sok=ok value=900 elid=") + param);
  Must("user.edit sok=ok name=zoe passwd=secret1");
  EXPECT_EQ(InPanel("[ $(id -u zoe) -ge 1200 ] && [ $(id -g zoe) -ge 1200 ]").code, 0);
  for (const char* param : {"MinUID", "MinGID"}) Must(std::string("paramlist.edit sok=ok value=500 elid=") + param);
  Must("user.delete elid=zoe");
}

TEST_F(UserTest, IsClosedInThoughHisAccountIsOlderThanThePanel) {
  Must("user.edit sok=ok name=eve passwd=secret1");
  // Tries the folder with a fresh process that has the account's present groups, as a new login
  // would. The name serves as user and as group, so a group of the same name has to exist.
  const auto enters = [](const std::string& name) {
    return InPanel("setpriv --reuid " + name + " --regid " + name + " --init-groups ls /var/www/eve/data").code == 0;
  };
  // Each row gives a home, the folder whose rights are looked at, and what they must be after an
  // edit. The panel's own layout gets 510 on the outer folder, a home elsewhere gets 710 on
  // itself, and /srv, which is root's and not the account's alone, must stay 755.
  const struct {
    const char *name, *home, *top, *rights;
  } cases[] = {{"abe", "/var/www/abe/data", "/var/www/abe", "510 abe:axohomes\n"},
               {"afar", "/srv/afar", "/srv/afar", "710 afar:axohomes\n"},
               {"odd", "/srv", "/srv", "755 root:root\n"}};
  for (const auto& c : cases) {
    const std::string name = c.name, home = c.home;
    ASSERT_EQ(InPanel("mkdir -p /var/www/abe && useradd -m -d " + home + " " + name).code, 0) << name;
    // The account is made with useradd and then entered in the panel's table with its numbers, so
    // user.edit has not prepared it. The tr removes the newline after each number, which would
    // otherwise cut the command in two. The edit that follows changes no value and must still
    // close the account in.
    Must("injection elid=users level=16 active=on name=" + name + " home=" + home + " uid=" +
         InPanel("id -u " + name + " | tr -d '\\n'").text + " gid=" + InPanel("id -g " + name + " | tr -d '\\n'").text);
    EXPECT_FALSE(enters(name)) << name << " is in no group yet";
    Must("user.edit sok=ok elid=" + name);
    EXPECT_THAT(InPanel("id -nG " + name).text, HasSubstr(" axosecure"));
    EXPECT_EQ(InPanel(std::string("stat -c '%a %U:%G' ") + c.top).text, c.rights) << name;
  }
  // A container's server, such as that of WordPress' image, is in no group of this system's.
  InPanel(
      "cp /bin/sleep /opt/apache2; systemd-run unshare -pf setpriv --reuid www-data --clear-groups /opt/apache2 999");
  // The copy of sleep is called apache2 because pgrep -x compares the whole process name. It runs
  // as www-data without further groups in a process namespace of its own, and what it can't enter
  // must not mislead the checks below about the server's own web server.
  ASSERT_TRUE(Soon("pgrep -x -u www-data apache2"));
  // An earlier version's home, in which the web servers pass as everybody does, and what administrators make of one.
  for (const std::string change :
       {"gpasswd -d www-data axohomes; chown eve:axosecure /var/www/eve; chmod 501 /var/www/eve",
        // with "setfacl -m u:root:x"
        "chown eve:axosecure /var/www/eve; python3 -c 'import os, struct; os.setxattr(\"/var/www/eve\", "
        "\"system.posix_acl_access\", struct.pack(\"<I\" + \"HHi\" * 5, "
        "2, 1, 5, -1, 2, 1, 0, 4, 0, -1, 16, 1, -1, 32, 1, -1))'",
        "groupdel axohomes", "chmod 700 /var/www/eve", "chmod 700 /var/www/eve/data", "chmod -R 755 /var/www",
        "chown 4321 /var/www/eve/data; chmod 700 /var/www/eve/data", "chown -R www-data /var/www/eve/data",
        "chown -R eve:eve /var/www/eve", "chown -R www-data /var/www/eve",
        "mkdir -p /var/www/httpd-logs; chown -R www-data:www-data /var/www; chmod -R 777 /var/www",
        "chown -R www-data:www-data /var/www; chmod -R 770 /var/www",
        "chgrp www-data /var/www/eve; chmod 750 /var/www/eve",
        "mv /var/www/eve /srv/eve; ln -s /srv/eve /var/www/eve; chmod 755 /srv/eve",
        "rm /var/www/eve; mv /srv/eve /var/www/eve"}) {
    // The changes build on each other: each one meets what the runs after the previous one have
    // left, and the last undoes the move to /srv/eve made before it. So the order of the list
    // matters.
    ASSERT_EQ(InPanel(change).code, 0) << change;
    Must("periodic");
    EXPECT_TRUE(enters("www-data")) << change;
    // The web server must get in after the first run already. The other conditions are asked for
    // after a second one, which also shows that a further run doesn't spoil the result.
    Must("periodic");
    EXPECT_TRUE(enters("www-data")) << change;
    EXPECT_TRUE(enters("eve")) << change;
    EXPECT_FALSE(enters("abe")) << change;
    // With -L, and with the slash after eve in the next line, the checks follow the link of the
    // case in which the home lies in /srv/eve. The expected mode is the same there.
    EXPECT_EQ(InPanel("stat -Lc '%a %U:%G' /var/www/eve").text, "510 eve:axohomes\n") << change;
    EXPECT_EQ(InPanel("find /var/www/eve/ ! -user eve").text, "") << change;
  }
  // "rsync -a" gives it away as it begins, and goes on.
  InPanel("chown 4321 /var/www/eve/data");
  // This run sees the data folder with a foreign number, before "late" exists. The folder that
  // comes afterwards must be found by one of the next ten runs, so it isn't enough to look through
  // the home once.
  Must("periodic");
  InPanel("mkdir /var/www/eve/data/late; chown 4321 /var/www/eve/data/late");
  for (int round = 0; round < 10; ++round) Must("periodic");
  EXPECT_EQ(InPanel("stat -c %U /var/www/eve/data/late").text, "eve\n");
  // A container can have that number, too.
  InPanel(
      "install -d -o 4321 /var/www/eve/data/db; unshare -m sh -c 'mount --bind /var/www/eve/data/db /srv; exec sleep "
      "99' >/dev/null 2>&1 & echo $! >/tmp/container; sleep 1");
  // While a process in another mount namespace has the folder mounted, ten runs must leave its
  // number at 4321, unlike that of "late" above. Both unshare and sh hand over to the next program
  // with exec, so the number saved in /tmp/container is that of the sleep which kill ends.
  for (int round = 0; round < 10; ++round) Must("periodic");
  EXPECT_EQ(InPanel("kill $(cat /tmp/container); stat -c %u /var/www/eve/data/db; rmdir /var/www/eve/data/db").text,
            "4321\n");
  // Mode 0 is kept, whereas 700 on the same folder was opened for the web server in the loop
  // above. So the run has to tell a folder closed on purpose from one with rights that are merely
  // too narrow.
  InPanel("chmod 0 /var/www/eve/data");  // his sites are to end
  Must("periodic");
  EXPECT_EQ(InPanel("stat -c %a /var/www/eve/data; chmod 755 /var/www/eve/data").text, "0\n");
  // With -maxdepth 0 find looks at these two folders alone and prints one if others may write
  // there or if it isn't root's. Empty output means that neither holds for either.
  EXPECT_EQ(InPanel("find /var/www /var/www/httpd-logs -maxdepth 0 -perm -2 -o ! -user root").text, "")
      << "others may write there";
  // While an administrator has opened the folder of all homes, a customer can put anything in the place of his.
  InPanel("mkdir /srv/roots; mv /var/www/eve /var/www/x; ln -s /srv/roots /var/www/eve; chmod 777 /var/www");
  // The earlier link led to /srv/eve, which was eve's own folder, and was followed. This one leads
  // to a folder of root's, which must not be handed to her just because it stands where her home
  // should be.
  Must("periodic");
  EXPECT_EQ(InPanel("stat -c %U /srv/roots; rm /var/www/eve; mv /var/www/x /var/www/eve").text, "root\n");
  // Guides have administrators open it to everybody, and a neighbour's program may wait for that.
  InPanel(
      "mkdir -p /var/www/httpd-cert /var/www/php-bin-tmp/eve; chown eve /var/www/php-bin-tmp/eve;"
      "install -m 660 -g eve /dev/null /var/www/httpd-logs/eve.log; install -D /dev/null /var/www/httpd-logs/eve/x");
  Must("periodic");
  // "cp -a" from an old disk, where she had abe's number, and their group another one.
  InPanel(
      "python3 -c 'import os, pwd, grp; home, acl = \"/var/www/eve\", \"system.posix_acl_access\";"
      "number = lambda i: i.to_bytes(4, \"little\"); user = lambda name: number(pwd.getpwnam(name).pw_uid);"
      "os.setxattr(home, acl, os.getxattr(home, acl).replace(number(grp.getgrnam(\"axosecure\").gr_gid), number(4321))"
      ".replace(user(\"eve\"), user(\"abe\")))'");
  // Makes sure that the altered access list really opens the home to abe. Without this the refusal
  // after the periodic run would prove nothing.
  EXPECT_TRUE(enters("abe"));
  Must("periodic");
  EXPECT_FALSE(enters("abe"));
  // No periodic run comes between this and the checks of abe. What an earlier run has set must
  // withstand a recursive chown and chmod by itself; plain modes wouldn't, as 755 lets everybody
  // pass.
  InPanel("chown -R www-data:www-data /var/www; chmod -R 755 /var/www");
  EXPECT_FALSE(enters("abe"));
  EXPECT_TRUE(enters("eve"));
  for (const std::string folder : {"httpd-cert", "php-bin-tmp/eve"})
    EXPECT_NE(InPanel("runuser -u abe -- ls /var/www/" + folder).code, 0) << folder;
  Must("periodic");
  // The recursive chmod had set all three to 755. The run brings the folder to 711 and eve.log
  // back to 660, but leaves eve/x at 755, since it lies in a folder that is the customer's.
  EXPECT_EQ(InPanel("cd /var/www/httpd-logs; stat -c %a . eve.log eve/x; rm -r eve*").text, "711\n660\n755\n")
      << "a link could take the place of what is in a customer's own folder";
  // Beside the homes.
  const std::string php = "/var/www/php-bin/eve /var/www/php-bin-tmp/eve ", program = "/var/www/php-bin/eve/php";
  // The string ends with a space so that the program's path can be put after the two folders. From
  // 777, 777 and 644 the run must make 551, 700 and 555: the program gains the right to be
  // executed and nobody keeps the right to write.
  InPanel("mkdir -p " + php + "; touch " + program);
  InPanel("chmod -R 777 /var/www; chmod 644 " + program);
  Must("periodic");
  EXPECT_EQ(InPanel("stat -c %a " + php + program).text, "551\n700\n555\n");
  InPanel("chmod -R 750 /var/www/php-bin");
  Must("periodic");
  EXPECT_EQ(InPanel("stat -c %a " + php + "; rm -r /var/www/php-bin*").text, "551\n700\n") << "Apache can't pass";
  // "-aG" adds www-data as a further group, "-g" makes it the main one, so both ways of belonging
  // to it must be undone. A running process keeps the groups it started with, whatever /etc/group
  // says later, hence the sleep must be ended too.
  for (const std::string change : {"-aG", "-g"}) {
    InPanel("usermod " + change + " www-data eve; runuser -u eve -- sleep 98 >/dev/null 2>&1 &");
    ASSERT_TRUE(Soon("pgrep -u eve sleep"));
    Must("periodic");
    EXPECT_EQ(InPanel("id -nG eve").text, "eve axosecure\n") << "PHP's sockets are open to that group";
    EXPECT_EQ(InPanel("pgrep -u eve").text, "") << "what he has started meanwhile is still in it";
  }
  Must("user.edit sok=ok elid=eve limit_shell=on");
  // The copy is called sshd so that it passes for the process of an open SSH session. Soon waits
  // for it to go, as it need not be gone when the edit returns.
  InPanel("cp /bin/sleep /opt/sshd; runuser -u eve /opt/sshd 98 >/dev/null 2>&1 &");
  ASSERT_TRUE(Soon("pgrep -u eve sshd"));
  Must("user.edit sok=ok elid=eve limit_shell=off");
  EXPECT_TRUE(Soon("! pgrep -u eve sshd")) << "he is still logged in";
  // All homes can lie on a larger disk.
  ASSERT_EQ(InPanel("mv /var/www /srv/www; ln -s /srv/www /var/www; chmod 755 /srv/www").code, 0);
  Restart();
  EXPECT_EQ(InPanel("stat -Lc %a /var/www; rm /var/www; mv /srv/www /var/www").text, "751\n");
  Must("user.delete elid=eve");
}

// Guides open it to everybody, or leave it open.
TEST_F(UserTest, GetsNothingThatIsRoots) {
  Must("user.edit sok=ok name=eve passwd=secret1");
  // What makes customers www-data or root.
  const std::string listen = "import socket, time; s = [socket.socket(socket.AF_UNIX) for i in range(2)];"
                             "s[0].bind('/run/docker.sock'); s[1].bind('/run/php/a.sock'); [i.listen() for i in s];"
                             "time.sleep(20)";
  // The program runs in a session of its own and keeps both sockets open for 20 seconds, so the
  // periodic run and the attempts to connect have to fall into that time.
  InPanel("mkdir -p /run/php; (setsid python3 -c " + testkit::Quote(listen) + " >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("test -S /run/php/a.sock"));
  // The folders for temporary files, where root's npm, pecl and builds run what stands there.
  const std::string compiled = "/tmp/node-compile-cache /tmp/node-jiti /tmp/pear";
  // Mode 777 takes the sticky bit from /tmp, and the three folders are made anew as eve's. The run
  // must give 1777 and three folders of root's with 755, and /tmp/pear must be empty, so her
  // "temp" in it is gone as well.
  InPanel("chmod 777 /tmp; rm -r " + compiled + "; runuser -u eve -- mkdir " + compiled + " /tmp/pear/temp");
  // Passwords, and what all programs have in memory.
  InPanel(
      "echo password >/etc/cron.daily/own; install -m 644 /dev/null /srv/swapfile; "
      "printf 'Filename Type\n/srv/swapfile file 8 0 -2\n' >/run/swaps; mount --bind /run/swaps /proc/swaps");
  Must("periodic");
  // The sockets are opened to everybody after the run, yet eve must still be refused while nobody
  // gets through. So what keeps her out can't rest on the mode that chmod sets.
  InPanel("chmod 666 /run/docker.sock /run/php/a.sock");
  for (const std::string socket : {"docker.sock", "php/a.sock"}) {
    const std::string connect =
        " -- python3 -c 'import socket; socket.socket(socket.AF_UNIX).connect(\"/run/" + socket + "\")'";
    EXPECT_EQ(InPanel("runuser -u nobody" + connect).code, 0) << socket;
    EXPECT_NE(InPanel("runuser -u eve" + connect).code, 0) << socket;
  }
  InPanel("rm /run/docker.sock /run/php/a.sock");
  EXPECT_EQ(InPanel("stat -c '%a %U' /tmp " + compiled + "; ls /tmp/pear").text,
            "1777 root\n755 root\n755 root\n755 root\n");
  // Two accounts read the file and one "password" is expected: eve gets nothing, games still can.
  // Closing the file to everybody would fail here as well.
  EXPECT_EQ(InPanel("runuser -u eve -- cat /etc/cron.daily/own 2>&-; runuser -u games -- cat /etc/cron.daily/own").text,
            "password\n");
  // The list mounted over /proc/swaps names a plain file, so no real swap is needed. The file was
  // made with 644 and has to end with 600; the list is unmounted in the same step.
  EXPECT_EQ(InPanel("umount /proc/swaps; stat -c %a /srv/swapfile").text, "600\n");
  Must("user.delete elid=eve");
}

TEST_F(UserTest, IsRefusedWithANameThatIsTakenOrBad) {
  ASSERT_EQ(InPanel("mkdir -p /var/www/old /etc/sudoers.d; echo '%admin ALL=(ALL) ALL' >/etc/sudoers.d/old").code, 0);
  InPanel("echo 'postmaster: ann@example.org, chief' >>/etc/aliases; echo 'permit :crew' >/etc/doas.conf");
  // The reason is a part of the message that must appear, so the table also tells apart why a name
  // is refused: it exists, it is kept for the system, a home of that name is there, or its letters
  // aren't allowed. "chief" and "crew" are known from the files written above.
  const struct {
    const char *name, *reason;
  } cases[] = {{"root", "taken"},
               {"daemon", "taken"},
               {"html", "reserved"},
               {"admin", "reserved"},
               {"chief", "reserved"},  // a former administrator's, who gets the server's letters
               {"crew", "reserved"},   // as a group
               {"docker", "reserved"},
               {"netdata", "reserved"},
               {"turnserver", "reserved"},  // the package is called coturn
               {"debian", "reserved"},      // cloud-init makes it root on a copy of the server
               {"runner", "reserved"},
               {"letsencrypt", "reserved"},
               {"_rspamd", "reserved"},
               {"passwd.dav", "reserved"},  // the WebDAV disks' passwords
               {"systemd-resolve", "reserved"},
               {"old", "/var/www/old"},
               {"-x", "at most 32 English letters"},
               {"a:b", "not valid"},
               {"a/b", "not valid"},
               {"\"$(printf 'a\\nb')\"", "not valid"}};
  for (const auto& c : cases) {
    const auto refused = Call(std::string("user.edit sok=ok passwd=secret1 name=") + c.name);
    EXPECT_EQ(refused.code, 1) << c.name;
    EXPECT_THAT(refused.text, HasSubstr(c.reason)) << c.name;
  }
  // A line of its own would set another account's password.
  const std::string before = Hash("root");
  // chpasswd reads one "name:password" pair a line, so this value would make "eve:x" followed by a
  // line for root. The newline and the colon are each refused, and no account may be left of the
  // attempt.
  EXPECT_EQ(Call("user.edit sok=ok name=eve safepasswd=\"$(printf 'x\\nroot:')\"").code, 1);
  EXPECT_EQ(Call("user.edit sok=ok name=eve safepasswd='x:y'").code, 1);
  EXPECT_EQ(Hash("root"), before);
  EXPECT_EQ(Traces("eve"), "");
}

TEST_F(UserTest, LeavesNothingBehindWhenAStepFails) {
  // One failed creation with its three conditions: the call says so, the server knows nothing of
  // ann, and the panel doesn't list her. As the name is used again each time, anything left over
  // would also disturb the next step.
  const auto fails = [](const std::string& step) {
    EXPECT_EQ(Call("user.edit sok=ok name=ann passwd=secret1 limit_shell=on").code, 1) << step;
    EXPECT_EQ(Traces("ann"), "") << step;
    EXPECT_THAT(Call("user").text, Not(HasSubstr("ann"))) << step;
  };
  for (const std::string tool : {"sbin/groupadd", "sbin/useradd", "sbin/chpasswd", "sbin/usermod"}) {
    Break(tool);
    fails(tool);
    Mend(tool);
  }
  // Mounted onto itself, /var/www can be made read-only while the rest of the disk stays writable.
  // The accounts files can thus be changed and the home can't. The creation after the unmount
  // shows that the name is still free.
  ASSERT_EQ(InPanel("mount --bind /var/www /var/www && mount -o remount,ro,bind /var/www").code, 0);
  fails("home");
  ASSERT_EQ(InPanel("umount /var/www").code, 0);
  EXPECT_EQ(Call("user.edit sok=ok name=ann passwd=secret1").code, 0);
}

TEST_F(UserTest, IsMadeWhenOthersHaveLetGoOfTheFiles) {
  // The lock file holds the number of a process that lives for three seconds, and the account
  // tools take such a lock as held for that long. A creation that gave up at the first refusal
  // would fail.
  ASSERT_EQ(InPanel("sleep 3 >/dev/null 2>&1 & printf $! >/etc/group.lock").code, 0);
  const auto made = Call("user.edit sok=ok name=kay passwd=secret1");
  EXPECT_EQ(made.code, 0) << made.text;
}

TEST_F(UserTest, IsSuspendedThoughHeHaltsAProgramThatHasTheFiles) {
  Must("user.edit sok=ok name=hob passwd=secret1 limit_shell=on");
  // Runs passwd on a terminal of its own and answers its three prompts; "assword:" fits them with
  // a capital or a small letter. It then stops passwd and looks for its number in /proc/locks,
  // letting it go on if it isn't there, until it stands still with a lock in its hands. "Halted"
  // tells the test that this is reached.
  const std::string halt = R"(import os, pty, signal, time
pid, terminal = pty.fork()
if not pid: os.execv('/usr/bin/passwd', ['passwd'])
for answer in b'secret1', b'Another-1-word', b'Another-1-word':
  text = b''
  while b'assword:' not in text: text += os.read(terminal, 1000)
  os.write(terminal, answer + b'\n')
while True:
  os.kill(pid, signal.SIGSTOP)
  if f' {pid} ' in open('/proc/locks').read(): break
  os.kill(pid, signal.SIGCONT)
print('Halted', flush=True)
time.sleep(60))";
  InPanel("(setsid runuser -u hob -- timeout 300 python3 -c " + testkit::Quote(halt) + " >/tmp/halted 2>&1 &)");
  ASSERT_TRUE(Soon("cat /tmp/halted", "Halted"));
  InPanel("runuser -u hob -- touch /dev/shm/left");
  // The halted program would keep its lock for as long as its script lets it. The suspension
  // therefore can't just wait for the lock, and has ten seconds to get past its holder.
  const auto began = std::chrono::steady_clock::now();
  Must("user.suspend elid=hob");
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(10));
  EXPECT_TRUE(Soon("! test -e /dev/shm/left"));
}

TEST_F(UserTest, IsNotDeletedByHalves) {
  ASSERT_EQ(Call("user.edit sok=ok name=tom passwd=secret1 limit_shell=on").code, 0);
  ASSERT_EQ(InPanel("echo '5 * * * * true' | crontab -u tom -").code, 0);
  const std::string before = Traces("tom");
  // Each tool fails at a different point of the deletion. Whatever was done before must be taken
  // back, so the crontab, the account and the login are compared with the state at the start.
  for (const std::string tool : {"bin/crontab", "sbin/usermod"}) {
    Break(tool);
    EXPECT_EQ(Call("user.delete elid=tom").code, 1) << tool;
    Mend(tool);
    EXPECT_EQ(Traces("tom"), before) << tool;
    EXPECT_TRUE(CanLogIn("tom", "secret1")) << tool;
  }

  // The last step can't be undone: when it fails, nothing of his is alive any more, and it is made good later.
  ASSERT_EQ(
      InPanel("setsid setpriv --reuid tom --clear-groups sleep 600 >/dev/null 2>&1 & sleep 0.5; pgrep -u tom").code, 0);
  Break("sbin/userdel");
  // The deletion counts as done, though userdel fails: the processes and the home are gone and the
  // account is expired. What is left keeps the name taken and is noted as a problem, whose id
  // "user_left tom" is used to finish the job once the tool works.
  EXPECT_EQ(Call("user.delete elid=tom").code, 0);
  EXPECT_NE(InPanel("pgrep -u tom").code, 0);
  EXPECT_NE(InPanel("ls /var/www/tom").code, 0) << "the disk may be full of them";
  EXPECT_THAT(InPanel("su tom -s /bin/sh -c id").text, HasSubstr("expired"));
  EXPECT_THAT(Call("user.edit sok=ok name=tom passwd=secret1").text, HasSubstr("taken"));
  EXPECT_THAT(Call("problems").text, HasSubstr("An account is left over"));
  Mend("sbin/userdel");
  const auto solved = Call("problems.solve elid='user_left tom'");
  EXPECT_EQ(solved.code, 0) << solved.text;
  EXPECT_EQ(Traces("tom"), "");

  // Nobody gets rid of other accounts that way.
  EXPECT_EQ(Call("problems.register name=user_left id=daemon").code, 0);
  EXPECT_EQ(Call("problems.solve elid='user_left daemon'").code, 1);
  EXPECT_THAT(Traces("daemon"), HasSubstr("daemon:x"));
}

// Cron and FTP refuse whoever has an old one, and he is never asked for another.
TEST_F(UserTest, HasAPasswordThatLasts) {
  InPanel("cp /etc/login.defs /root; sed -i 's/^PASS_MAX_DAYS.*/PASS_MAX_DAYS 90/' /etc/login.defs");
  Must("user.edit sok=ok name=ole passwd=secret1");
  InPanel("cp /root/login.defs /etc");
  // Field 5 is the number of days a password lasts. An empty field gives a bare newline; a missing
  // account would give nothing at all, so this also shows that ole exists.
  EXPECT_EQ(InPanel("getent shadow ole | cut -d: -f5").text, "\n");

  InPanel("chage -M 90 ole");  // as guides to hardening a server have it for all accounts
  Must("periodic");
  EXPECT_EQ(InPanel("getent shadow ole | cut -d: -f5").text, "\n");
}

TEST_F(UserTest, GainsNothingByAnEditThatFails) {
  ASSERT_EQ(Call("user.edit sok=ok name=ivy passwd=secret1").code, 0);
  Break("sbin/chpasswd");
  // The edit asks for a shell and a password at once, and the password fails. The shell must still
  // be /bin/date afterwards, whichever of the two is tried first.
  EXPECT_EQ(Call("user.edit sok=ok elid=ivy passwd=secret2 limit_shell=on").code, 1);
  Mend("sbin/chpasswd");
  EXPECT_THAT(Traces("ivy"), HasSubstr(":/bin/date\n"));
}

TEST_F(UserTest, IsAsHeWasWhenTheDatabaseRefusesAnEdit) {
  Must("user.edit sok=ok name=joe passwd=secret1 limit_shell=on");
  Must("admin.edit sok=ok name=sue passwd=secret1 super=on");
  ASSERT_EQ(InPanel("usermod -e 2100-01-01 joe").code, 0);
  const std::string accounts = "getent passwd joe sue; getent shadow joe sue | cut -d: -f2,8";
  const std::string before = InPanel(accounts).text;
  const auto sql = [](const std::string& text) {
    return InPanel("sqlite3 etc/panvera.db " + testkit::Quote(text)).code;
  };
  // The trigger refuses an update that sets safepasswd. The server's files can then have changed
  // already when the database says no, so each edit must put back the hash and the expiry day,
  // fields 2 and 8, and the shell in passwd.
  ASSERT_EQ(sql("CREATE TRIGGER refuse BEFORE UPDATE OF safepasswd ON users BEGIN SELECT RAISE(FAIL, 'no'); END"), 0);
  for (const std::string edit : {"user.edit elid=joe limit_shell=on passwd=secret2",
                                 "user.edit elid=joe passwd=secret2", "user.edit elid=joe active=off passwd=secret2",
                                 "user.edit elid=joe safepasswd=", "admin.edit elid=sue super=on passwd=secret2"}) {
    EXPECT_EQ(Call(edit + " sok=ok").code, 1) << edit;
    EXPECT_EQ(InPanel(accounts).text, before) << edit;
  }
  ASSERT_EQ(sql("DROP TRIGGER refuse"), 0);
  EXPECT_TRUE(CanLogIn("joe", "secret1"));
}

TEST_F(UserTest, LeavesNoFilesUnnoticed) {
  ASSERT_EQ(Call("user.edit sok=ok name=max passwd=secret1").code, 0);
  ASSERT_EQ(
      InPanel("cd /var/www/max/data && mkdir shared /srv/all && touch /srv/all/file && mount --bind /srv/all shared")
          .code,
      0);
  // The deletion must stop at the mounted folder: the file in /srv/all has to survive, and the
  // home stays and is reported. Traces is read after the unmount and shows the folder and nothing
  // else, so the account itself is gone.
  EXPECT_EQ(Call("user.delete elid=max").code, 0);
  EXPECT_EQ(InPanel("umount /var/www/max/data/shared && ls /srv/all").text, "file\n");
  EXPECT_EQ(Traces("max"), "/var/www/max\n");
  EXPECT_THAT(Call("problems").text, HasSubstr("home_left max"));

  // An administrator may have made the outer folder root's.
  ASSERT_EQ(Call("user.edit sok=ok name=lea passwd=secret1").code, 0);
  ASSERT_EQ(InPanel("chown root:root /var/www/lea").code, 0);
  EXPECT_EQ(Call("user.delete elid=lea").code, 0);
  EXPECT_THAT(Call("problems").text, HasSubstr("home_left lea"));
}

TEST_F(UserTest, HasNothingToDoWithAnotherAccountOfHisName) {
  // Both accounts are removed behind the panel's back. bea gets a new one with the number 5555 and
  // another home, com gets none. The panel must go by more than the name: it refuses to suspend
  // the new bea, and deleting its own entry leaves her account, jobs and home untouched.
  for (const std::string name : {"bea", "com"}) {
    ASSERT_EQ(Call("user.edit sok=ok passwd=secret1 name=" + name).code, 0);
    ASSERT_EQ(InPanel("userdel " + name).code, 0);
  }
  ASSERT_EQ(InPanel("useradd -m -u 5555 bea && echo '5 * * * * true' | crontab -u bea -").code, 0);
  const std::string account = "getent passwd bea; getent shadow bea; ls -d /home/bea; crontab -l -u bea";
  const std::string before = InPanel(account).text;
  EXPECT_THAT(Call("user.suspend elid=bea").text, HasSubstr("another one of that name"));
  EXPECT_EQ(Call("user.delete elid=bea").code, 0);
  EXPECT_EQ(InPanel(account).text, before);
  // Nor does a missing one keep him in the panel.
  EXPECT_EQ(Call("user.delete elid=com").code, 0);
  EXPECT_EQ(Traces("com"), "");
}

TEST_F(UserTest, IsDeletedAndSuspendedOrNotWhenThePowerFailsMeanwhile) {
  for (const std::string name : {"eli", "pia", "leo"})
    ASSERT_EQ(Call("user.edit sok=ok passwd=secret1 name=" + name).code, 0);
  // With userdel failing, pia stays on the server with the expiry day that a deletion sets. That
  // day is read from her shadow line below and given to eli, so that he looks as if his deletion
  // had been cut short.
  Break("sbin/userdel");
  EXPECT_EQ(Call("user.delete elid=pia").code, 0);
  Mend("sbin/userdel");
  // As if it had come no further than this with both, and its notes had not reached the disk.
  EXPECT_EQ(Call("problems.delete elid='user_left pia'").code, 0);
  EXPECT_EQ(InPanel("rm var/unfinished/*").code, 0);
  ASSERT_EQ(InPanel("usermod -L -e $(getent shadow pia | cut -d: -f8) eli && usermod -L -e 1970-01-02 leo").code, 0);
  // After the start the panel has to judge by the accounts alone. eli is still in its table and is
  // let in again, leo with the day of a suspension can be resumed, and pia, whom it no longer has,
  // must turn up as a problem again.
  Restart();
  EXPECT_TRUE(CanLogIn("eli", "secret1"));
  EXPECT_EQ(Call("user.resume elid=leo").code, 0);
  EXPECT_TRUE(CanLogIn("leo", "secret1"));
  EXPECT_EQ(Call("problems.solve elid='user_left pia'").code, 0);
  EXPECT_EQ(Traces("pia"), "");
}

// The panel takes in whoever has root's power on the server.
TEST_F(UserTest, IsNoAdministratorBecauseHisAccountCouldNotBeRemoved) {
  Must("admin.edit sok=ok super=on name=olga passwd=secret1");
  Break("sbin/userdel");
  // olga's account outlives her deletion, and otto's outlives a creation that chpasswd broke off
  // and userdel couldn't undo. Neither may be listed as an administrator after one start or after
  // a second.
  EXPECT_EQ(Call("admin.delete elid=olga").code, 0);
  Break("sbin/chpasswd");
  EXPECT_EQ(Call("admin.edit sok=ok super=on name=otto passwd=secret1").code, 1);
  for (int start = 0; start < 2; ++start) {
    Restart();
    EXPECT_THAT(Must("admin"), Not(testing::AnyOf(HasSubstr("olga"), HasSubstr("otto")))) << start;
  }
  Mend("sbin/chpasswd");
  Mend("sbin/userdel");
  Must("user.unfinished");
  EXPECT_EQ(InPanel("getent passwd olga otto").text, "");
}

TEST_F(UserTest, LeavesHisNameFreeThoughHisGroupCouldNotBeRemovedAtOnce) {
  Must("user.edit sok=ok name=gil passwd=secret1");
  // On a full disk userdel can leave the group, and groupdel says 10.
  ASSERT_EQ(InPanel("cd /usr/sbin && mv userdel groupdel /tmp && printf '#!/bin/sh\\nexit 10\\n' >groupdel && "
                    "printf '#!/bin/sh\\nsed -i /^gil:/d /etc/passwd /etc/shadow\\n' >userdel && "
                    "chmod 755 userdel groupdel")
                .code,
            0);
  EXPECT_EQ(Call("user.delete elid=gil").code, 0);
  ASSERT_EQ(InPanel("mv /tmp/userdel /tmp/groupdel /usr/sbin").code, 0);
  EXPECT_THAT(Traces("gil"), HasSubstr("gil:x:"));
  Must("user.unfinished");
  EXPECT_EQ(Traces("gil"), "");
  // The note stays even after the group is gone, and disappears when an account of that name is
  // made again. The name must be free for that in the meantime.
  EXPECT_THAT(Must("problems"), HasSubstr("group_delete gil"));
  Must("user.edit sok=ok name=gil passwd=secret1");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("group_delete gil")));
  Must("user.delete elid=gil");
}

TEST_F(UserTest, LeavesNoAccountWhenHeIsRefusedOnAFullDisk) {
  const std::string problems = "sqlite3 etc/panvera_problems.db ";
  ASSERT_EQ(
      InPanel(problems + "\"CREATE TRIGGER full BEFORE INSERT ON problems BEGIN SELECT RAISE(FAIL, 'full'); END\"")
          .code,
      0);
  // Three things fail together: the password, the removal of the half-made account, and the entry
  // in the table of problems. user.unfinished must still find hal later, so it can't depend on
  // that table.
  Break("sbin/userdel");
  Break("sbin/chpasswd");
  EXPECT_EQ(Call("user.edit sok=ok name=hal passwd=secret1").code, 1);
  ASSERT_EQ(InPanel(problems + "'DROP TRIGGER full'").code, 0);
  Mend("sbin/chpasswd");
  Mend("sbin/userdel");
  EXPECT_THAT(Traces("hal"), HasSubstr("hal:x:"));
  Must("user.unfinished");
  EXPECT_EQ(Traces("hal"), "");
}

TEST_F(UserTest, IsNotTakenForAFormerOneWhileHeIsMade) {
  // The script waits two seconds before it hands its input to the real chpasswd. In that time the
  // account exists on the server while the panel is still making it.
  ASSERT_EQ(InPanel("mv /usr/sbin/chpasswd /tmp && cd /usr/sbin && "
                    "printf '#!/bin/sh\\nsleep 2\\nexec /tmp/chpasswd \"$@\"\\n' >chpasswd && chmod 755 chpasswd")
                .code,
            0);
  for (const std::string call : {"user.edit name=nina", "admin.edit super=on name=nora"}) {
    const std::string name = call.substr(call.size() - 4), level = name == "nina" ? "16" : "30";
    // The creation runs in the background; as soon as id knows the account, a note is written with
    // its real numbers, as if an earlier removal had been left undone. user.unfinished must drop
    // the note and keep the account. The last four letters of the call are the name, and levels 16
    // and 30 belong to customer and administrator.
    InPanel("sbin/axoctl -m panvera " + call + " sok=ok passwd=secret1 & timeout 60 sh -c 'until id " + name +
            "; do sleep 0.1; done'; mkdir -p var/unfinished; echo user " + name + " level=" + level + " uid=$(id -u " +
            name + ") gid=$(id -g " + name + ") >var/unfinished/1; sbin/axoctl -m panvera user.unfinished; wait");
    EXPECT_EQ(InPanel("getent passwd " + name).code, 0) << name;
    EXPECT_NE(InPanel("ls var/unfinished/1").code, 0) << "the note is worked off";
  }
  Mend("sbin/chpasswd");
}

TEST_F(UserTest, LeavesNoFilesWhenHeHasRenamedHisHome) {
  ASSERT_EQ(Call("user.edit sok=ok name=gus passwd=secret1").code, 0);
  // The deletion can't rely on finding the folder "data" under the home; what has been renamed
  // must go as well.
  ASSERT_EQ(InPanel("mv /var/www/gus/data /var/www/gus/other").code, 0);
  ASSERT_EQ(Call("user.delete elid=gus").code, 0);
  EXPECT_EQ(Traces("gus"), "");
}

TEST_F(UserTest, RestsWhileSuspended) {
  ASSERT_EQ(Call("user.edit sok=ok name=cid passwd=secret1").code, 0);
  ASSERT_EQ(InPanel("echo '5 * * * * true' | crontab -u cid - && usermod -e 2100-01-01 cid").code, 0);
  // It stops whatever else of his starts.
  ASSERT_EQ(
      InPanel("setsid setpriv --reuid cid --clear-groups bash -c 'while ((SECONDS < 60)); do kill -STOP -1; done' "
              ">/dev/null 2>&1 & sleep 0.5; pgrep -u cid")
          .code,
      0);
  Break("sbin/usermod");
  // usermod fails, so the suspension fails, and the jobs must be active again: a suspended crontab
  // starts with "#", this one with its first job.
  EXPECT_EQ(Call("user.suspend elid=cid").code, 1);
  Mend("sbin/usermod");
  EXPECT_THAT(InPanel("crontab -l -u cid").text, testing::StartsWith("5 * * * *"));
  ASSERT_EQ(Call("user.suspend elid=cid").code, 0);
  EXPECT_NE(InPanel("pgrep -u cid").code, 0);
  EXPECT_THAT(Hash("cid"), testing::StartsWith("!"));
  EXPECT_THAT(InPanel("crontab -l -u cid").text, testing::StartsWith("#"));
  EXPECT_FALSE(CanLogIn("cid", "secret1"));
  // A new password doesn't let him in.
  ASSERT_EQ(Call("user.edit sok=ok elid=cid passwd=secret2").code, 0);
  // The new password is stored behind the lock, so it takes effect when he is resumed: secret2
  // works further down without being set again.
  EXPECT_THAT(Hash("cid"), testing::StartsWith("!"));
  // A web server that hasn't heard of it yet starts his scripts.
  const std::string visit = "setsid setpriv --reuid cid --clear-groups sleep 600 >/dev/null 2>&1 & sleep 0.5; ";
  const std::string later = "sqlite3 etc/panvera.db \"UPDATE props SET value='1' WHERE name LIKE 'left_work %'\" && ";
  // Stands for work that starts after the suspension has ended his processes. The rows named
  // "left_work" are set to 1 before user.endwork is called, and exit code 0 means that the call
  // succeeded and that pgrep finds nothing of his.
  EXPECT_EQ(InPanel(visit + later + "sbin/axoctl -m panvera user.endwork && ! pgrep -u cid").code, 0);

  ASSERT_EQ(Call("user.resume elid=cid").code, 0);
  EXPECT_THAT(InPanel("crontab -l -u cid").text, testing::StartsWith("5 * * * *"));
  EXPECT_TRUE(CanLogIn("cid", "secret2"));
  // 47482 is 2100-01-01 counted in days from 1970-01-01, the day set with usermod above. The
  // suspension puts its own day in that field, so the old one has to be kept somewhere and given
  // back.
  EXPECT_EQ(InPanel("getent shadow cid | cut -d: -f8").text, "47482\n") << "somebody had set that day";

  // The server goes on without its first administrator.
  ASSERT_EQ(Call("admin.edit sok=ok name=ann2 passwd=secret1 super=on").code, 0);
  // Suspending root in the panel must not close the server's root account, or su and the system's
  // jobs would stop working.
  ASSERT_EQ(Call("admin.suspend elid=root su=ann2").code, 0);
  EXPECT_EQ(InPanel("su root -c 'id -un'").text, "root\n");
  EXPECT_EQ(Call("admin.resume elid=root su=ann2").code, 0);
}

TEST_F(UserTest, IsLetInAgainAfterASuspensionThatFailedOnAFullDisk) {
  Must("user.edit sok=ok name=ivo passwd=secret1");
  const std::string state = "getent shadow ivo; crontab -l -u ivo";
  ASSERT_EQ(InPanel("echo '5 * * * * true' | crontab -u ivo -").code, 0);
  const std::string before = InPanel(state).text;
  // The disk is full as soon as the account is closed.
  ASSERT_EQ(InPanel("for tool in bin/crontab sbin/usermod; do mv /usr/$tool /usr/$tool.real; "
                    "printf '#!/bin/sh\\n[ ! -e /tmp/full ] || exit 1\\n%s \"$@\"\\n' /usr/$tool.real >/usr/$tool; "
                    "chmod 755 /usr/$tool; done; echo 'touch /tmp/full' >>/usr/sbin/usermod")
                .code,
            0);
  EXPECT_EQ(Call("user.suspend elid='ivo, nobody-of-that-name'").code, 1);
  ASSERT_EQ(InPanel("for tool in bin/crontab sbin/usermod; do mv /usr/$tool.real /usr/$tool; done").code, 0);
  EXPECT_NE(InPanel(state).text, before);
  // Once the tools work, this has to bring back hash, expiry day and crontab exactly as they were,
  // without anybody resuming ivo by hand.
  Must("user.unfinished");
  EXPECT_EQ(InPanel(state).text, before);
}

TEST_F(UserTest, CanBeSuspendedWhenSomebodyHasRemovedHisAccount) {
  ASSERT_EQ(Call("user.edit sok=ok name=elmo passwd=secret1").code, 0);
  ASSERT_EQ(InPanel("userdel elmo").code, 0);
  EXPECT_EQ(Call("user.suspend elid=elmo").code, 0);
  EXPECT_THAT(Call("user.edit elid=elmo").text, testing::HasSubstr("active: off"));
  // Nor does he keep others from being let in again.
  Must("user.edit sok=ok name=erna passwd=secret1 active=off");
  // Among several names, the one without an account gives a warning and the call succeeds, so erna
  // is let in. Alone, as in the line for elmo below, it is an error.
  EXPECT_THAT(Must("-o xml user.resume elid='elmo, erna'"), HasSubstr("user_without_account"));
  EXPECT_THAT(Must("user.edit elid=erna"), HasSubstr("active: on"));
  EXPECT_EQ(Call("user.resume elid=elmo").code, 1);
  EXPECT_EQ(Call("user.delete elid=elmo").code, 0);
}

TEST_F(UserTest, CanBeSuspendedAndDeletedWhereOnlyRootMayHaveJobs) {
  AddUser("una");
  // With this file crontab refuses everybody it doesn't name. Listing jobs, suspending, resuming
  // and deleting must do without una's crontab, while adding a job has to tell her the reason.
  InPanel("echo root >/etc/cron.allow");
  const auto job = Call("scheduler.edit su=una sok=ok command=true");
  for (const char* step :
       {"scheduler su=una", "user.suspend elid=una", "user.resume elid=una", "user.delete elid=una"}) {
    const auto done = Call(step);
    EXPECT_EQ(done.code, 0) << done.text;
  }
  InPanel("rm /etc/cron.allow");
  EXPECT_THAT(job.text, HasSubstr("cannot use this program"));
}

TEST_F(UserTest, GetsAStateAndAPasswordInOneEdit) {
  ASSERT_EQ(Call("user.edit sok=ok name=ned passwd=secret1").code, 0);
  ASSERT_EQ(
      InPanel("setsid setpriv --reuid ned --clear-groups sleep 600 >/dev/null 2>&1 & sleep 0.5; pgrep -u ned").code, 0);
  ASSERT_EQ(InPanel("echo '5 * * * * true' | crontab -u ned -").code, 0);
  // State and password go in together: the process ends, the jobs are commented out, and the new
  // password is set without opening the account. The edit that fails next must leave hash, expiry
  // day and jobs as they rest now, not half awake.
  ASSERT_EQ(Call("user.edit sok=ok elid=ned active=off passwd=secret2").code, 0);
  EXPECT_NE(InPanel("pgrep -u ned").code, 0);
  EXPECT_THAT(InPanel("crontab -l -u ned").text, testing::StartsWith("#"));
  EXPECT_FALSE(CanLogIn("ned", "secret2"));
  const std::string resting = "getent shadow ned; crontab -l -u ned", before = InPanel(resting).text;
  Break("sbin/chpasswd");
  EXPECT_EQ(Call("user.edit sok=ok elid=ned active=on passwd=secret3").code, 1);
  Mend("sbin/chpasswd");
  EXPECT_EQ(InPanel(resting).text, before);
  ASSERT_EQ(Call("user.edit sok=ok elid=ned active=on passwd=secret3").code, 0);
  EXPECT_TRUE(CanLogIn("ned", "secret3"));
  EXPECT_THAT(InPanel("crontab -l -u ned").text, testing::StartsWith("5 * * * *"));
  EXPECT_EQ(InPanel("getent shadow ned | cut -d: -f8").text, "\n") << "the server would still keep him out";
}

TEST_F(UserTest, WorksWithoutAPassword) {
  // Joins the hash, the expiry day and the panel's own state. "*:\non\n" is an open account
  // without a password and without an expiry day; "!*:1\noff\n" is the same one locked, expired
  // since day 1, and off in the panel.
  const auto state = [](const std::string& name) {
    const std::string row = "sqlite3 etc/panvera.db \"SELECT active FROM users WHERE name='" + name + "'\"";
    return InPanel("getent shadow " + name + " | cut -d: -f2,8; " + row).text;
  };
  const std::string open = "*:\non\n", closed = "!*:1\noff\n";
  for (const char* name : {"uma", "ugo", "ulf", "ute"})
    Must(std::string("user.edit sok=ok limit_shell=on name=") + name);
  EXPECT_EQ(state("uma"), open);
  EXPECT_EQ(InPanel("su uma -s /bin/sh -c 'id -un'").text, "uma\n") << "nor would cron run his jobs";
  for (const char* guess : {"", "*", "!"}) EXPECT_FALSE(CanLogIn("uma", guess)) << guess;
  // Each step starts from the state that the one before has left. Setting the hash to x while
  // closing gives "!x:1", and emptying it while opening gives "*" again rather than an empty
  // field, which would let him in without a password.
  const struct {
    std::string change, state;
  } steps[] = {{"user.suspend elid=uma", closed},
               {"user.resume elid=uma", open},
               {"user.edit sok=ok elid=uma active=off", closed},
               {"user.edit sok=ok elid=uma active=on", open},
               {"user.edit sok=ok elid=uma safepasswd=x active=off", "!x:1\noff\n"},
               {"user.edit sok=ok elid=uma safepasswd= active=on", open}};
  for (const auto& step : steps) {
    Must(step.change);
    EXPECT_EQ(state("uma"), step.state) << step.change;
  }

  // Earlier versions closed such accounts, and left them closed when they got a password.
  Must("user.edit sok=ok elid=ute passwd=secret1");
  // Taking open_accounts out of the list makes the next start do that work again. ugo has a bare
  // "!" and ute a password with an expiry day; both must be opened. ulf has "!*" with day 1, which
  // is how a suspension looks, so he must stay closed and be off in the panel.
  InPanel("usermod -p '!' -e 1 ugo; usermod -e 1 ute; sed -i /open_accounts/d var/fixlist_panvera");
  InPanel("usermod -L -e 1 ulf");  // a suspension that a loss of power has cut short
  Restart();
  EXPECT_EQ(state("ugo"), "!:\non\n");
  EXPECT_THAT(state("ute"), testing::EndsWith(":\non\n"));
  EXPECT_EQ(state("ulf"), closed);
  Must("user.suspend elid=ugo");
  // The hash was "!" already, and the lock adds no second one. Resuming must leave "!" too, as
  // there is no hash behind it that could be restored.
  EXPECT_EQ(state("ugo"), "!:1\noff\n");
  Must("user.resume elid=ugo");
  EXPECT_EQ(state("ugo"), "!:\non\n");
}

TEST_F(UserTest, LogsInToTheServer) {
  ASSERT_EQ(Call("user.edit sok=ok name=fay passwd=secret1 limit_shell=on").code, 0);
  ASSERT_EQ(Call("user.edit sok=ok name=gil passwd=secret1").code, 0);
  ASSERT_EQ(InPanel("systemctl start ssh && printf '#!/bin/sh\\necho secret1' >/tmp/pw && chmod 755 /tmp/pw").code, 0);
  // ssh gets the password from the script in SSH_ASKPASS, as there is no terminal to ask on. The
  // host's key is accepted unseen and kept nowhere, so no question and no warning mixes with the
  // output that is compared.
  const std::string ssh =
      "SSH_ASKPASS=/tmp/pw SSH_ASKPASS_REQUIRE=force timeout 20 ssh -o StrictHostKeyChecking=no "
      "-o UserKnownHostsFile=/dev/null -o LogLevel=ERROR ";
  EXPECT_EQ(InPanel(ssh + "fay@127.0.0.1 'id -un; pwd; ls /var/www/gil/data'").text,
            "fay\n/var/www/fay/data\nls: cannot access '/var/www/gil/data': Permission denied\n");
  EXPECT_THAT(InPanel(ssh + "gil@127.0.0.1 id -un").text, Not(HasSubstr("gil")));

  // A key opens as little as a password while he is suspended.
  ASSERT_EQ(InPanel("ssh-keygen -q -t ed25519 -N '' -f /tmp/key && cd /var/www/fay/data && mkdir .ssh && "
                    "cp /tmp/key.pub .ssh/authorized_keys")
                .code,
            0);
  // BatchMode keeps ssh from asking for a password, so a login here can succeed by the key alone.
  // The same command must work, fail while fay is suspended, and work again.
  const std::string by_key = ssh + "-o BatchMode=yes -i /tmp/key fay@127.0.0.1 id -un";
  EXPECT_EQ(InPanel(by_key).text, "fay\n");
  ASSERT_EQ(Call("user.suspend elid=fay").code, 0);
  EXPECT_NE(InPanel(by_key).code, 0);
  ASSERT_EQ(Call("user.resume elid=fay").code, 0);
  EXPECT_EQ(InPanel(by_key).text, "fay\n");
}

TEST_F(UserTest, NeedNotWaitForOthersWhoGuessPasswords) {
  for (const std::string name : {"hal", "jon"}) ASSERT_EQ(Call("user.edit sok=ok passwd=secret1 name=" + name).code, 0);
  // The server itself makes everybody wait two seconds after each wrong one.
  const auto waiting = InPanel(
      "for n in $(seq 12); do sbin/axoctl -m panvera whoami authinfo=hal:wrong$n >/dev/null 2>&1 & done; sleep 0.5; "
      "sbin/axoctl -m panvera whoami authinfo=jon:secret1 >/dev/null && jobs -r | wc -l; wait");
  EXPECT_GT(std::stoi(waiting.text), 2) << "he came after them";
}

TEST_F(UserTest, WhoIsLoggedInIsServedWhileHundredsOfHostsGuessPasswords) {
  ReachCore();
  // Each question opens a connection of its own and names the address it is to count for, so one
  // machine can pose as many hosts.
  const auto ask = [](const std::string& query, const std::string& address) {
    return axo_client::Connect("panvera", false)->Ask("out=xml&func=" + query, address);
  };
  const std::string answer = ask("auth&username=root&password=" + std::string(RootPassword), "192.0.2.2");
  // Takes the session's id out of the answer, from behind auth id=" up to the next quote. The
  // whoami below shows it to the panel in place of a password.
  const std::string session = str::CGetWord(str::CRGetWord(answer, std::string("auth id=\"")), '"');
  std::vector<std::thread> hosts;
  for (int host = 1; host <= 240; ++host)
    hosts.emplace_back([&, host] { ask("auth&username=root&password=wrong", "198.51.100." + std::to_string(host)); });
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  const auto began = std::chrono::steady_clock::now();
  EXPECT_THAT(ask("whoami&auth=" + session, "192.0.2.2"), HasSubstr("name=\"root\""));
  const auto waited = std::chrono::steady_clock::now() - began;
  for (auto& host : hosts) host.join();
  // The limit is relative, so it holds on a slow machine too: if the guesses take nine seconds
  // from the same start, the logged-in user must have had the answer within three.
  EXPECT_LT(waited, (std::chrono::steady_clock::now() - began) / 3);
}

TEST_F(UserTest, KeepsAllButThePasswordWhenHeChangesIt) {
  ASSERT_EQ(Call("user.edit sok=ok name=dan passwd=secret1 limit_shell=on fullname=Dan").code, 0);
  // usrparam is the form in which a user changes his own settings and needs the old password. The
  // list must still show dan's full name and both "on", though the call names neither.
  const auto changed = Call("usrparam su=dan sok=ok passwd=secret2 confirm=secret2 old_passwd=secret1");
  ASSERT_EQ(changed.code, 0) << changed.text;
  EXPECT_TRUE(CanLogIn("dan", "secret2"));
  EXPECT_THAT(Call("user").text, HasSubstr("dan   Dan       on      on"));

  // A super administrator stays one.
  const std::string old = RootPassword;
  const auto own = Call("usrparam authinfo=root:" + old + " sok=ok passwd=root-new confirm=root-new old_passwd=" + old);
  EXPECT_EQ(own.code, 0) << own.text;
  EXPECT_TRUE(CanLogIn("root", "root-new"));
  // 30 is the level of a super administrator, as in the test of nina and nora. It must survive a
  // form that sends nothing but passwords.
  EXPECT_THAT(Call("admin").text, HasSubstr("30"));
}

}  // namespace
