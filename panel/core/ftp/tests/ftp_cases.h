// What every FTP server has to do. A test program names its server as `Tested`, and then includes this.
#pragma once
#include "ftpkit.h"

namespace ftpkit {

class FtpServer : public FtpKit {
 protected:
  // GoogleTest runs this once, before the first test of the suite, so the tests share one
  // installed server.
  static void SetUpTestSuite() { Serve(Tested.package, {.installed = Tested.debs}); }
};

TEST_F(FtpServer, AnAccountWorksAsItsOwnerAndStaysInItsFolder) {
  // The space, "#" and "=" are there because such characters split or end a line in many
  // configuration files.
  Add("site", "home='www/a b#c=d'");
  const auto sent = Curl("site:secret1", "-T /etc/debian_version");
  ASSERT_EQ(sent.code, 0) << sent.text;
  // The upload has to belong to bob, not to the server's own user, and others may read but not
  // write it.
  EXPECT_EQ(InPanel("cd ~bob/www/a\\ b#c=d && stat -c '%U %a' . debian_version").text, "bob 755\nbob 644\n");
  EXPECT_EQ(InPanel("runuser -u ann -- grep -rls 'b#c=d' /var/log").text, "") << "a neighbour reads of it";
  // The file is cut to two bytes and the upload continued from offset 2. If the server kept or
  // placed the rest wrongly, cmp would print a difference.
  InPanel("truncate -s 2 ~bob/www/a\\ b#c=d/debian_version");
  EXPECT_EQ(Curl("site:secret1", "-C 2 -T /etc/debian_version").code, 0);
  EXPECT_EQ(InPanel("cmp /etc/debian_version ~bob/www/a\\ b#c=d/debian_version").text, "");
  // With --ssl-reqd curl gives up unless the server encrypts, and -k accepts a certificate that no
  // known authority has signed.
  const auto encrypted = Curl("site:secret1", "--ssl-reqd -k -l");
  EXPECT_THAT(encrypted.text, testing::HasSubstr("debian_version"));
  // The asterisk lets curl go on if the command is refused. Refused or not, the listing must still
  // be that of his own folder.
  EXPECT_THAT(Curl("site:secret1", "-l -Q '*CWD ..'").text, testing::HasSubstr("debian_version"));
}

// Some networks' name servers never answer. At these addresses there are none.
TEST_F(FtpServer, NobodyWaitsForTheNameOfHisAddress) {
  Add("nameless");
  // With the resolver's default waiting times, one round of these three servers outlasts the 12
  // seconds that curl gets, so a server that looks up the client's name fails here.
  InPanel("cp /etc/resolv.conf /tmp && printf 'nameserver 192.0.2.%s\\n' 53 54 55 >/etc/resolv.conf");
  const auto listed = Curl("nameless:secret1", "-l -m 12");
  InPanel("cp /tmp/resolv.conf /etc");
  EXPECT_EQ(listed.code, 0) << listed.text;
}

TEST_F(FtpServer, ALinkInPlaceOfTheFolderLeadsToNobodyElse) {
  Add("linked", "home=linked");
  // The first account has the link as its folder, the second has it further up in its path. A
  // check of the last part alone would miss the second.
  Add("below", "home=linked/www");
  // A path through ann's home is closed to bob, and one that begins in it isn't.
  ASSERT_EQ(InPanel("mkdir ~ann/www && echo private | tee ~ann/note >~ann/www/note && chmod -R a+rX ~ann/note ~ann/www "
                    "&& rm -r ~bob/linked && ln -s ~ann ~bob/linked")
                .code,
            0);
  // "linked" would find ~ann/note and "below" ~ann/www/note. Both files are readable to everybody,
  // so their own modes aren't what keeps them back.
  for (const char* account : {"linked", "below"})
    EXPECT_THAT(Curl(std::string(account) + ":secret1", "ftp://192.0.2.1/note").text,
                testing::Not(testing::HasSubstr("private")));
  // Without -n, ln would follow the old link and make the new one inside ann's home.
  ASSERT_EQ(InPanel("ln -sfn / ~bob/linked").code, 0);
  EXPECT_NE(Curl("linked:secret1").code, 0);
  // The panel has to manage this while the folder is still a link to the root.
  Must("ftp.reconfigure");
}

TEST_F(FtpServer, AllHomesCanLieOnAnotherDiskBehindALink) {
  Add("far", "home=/far");
  // Unlike the link in the test before, this one lies above the users' homes and is the
  // administrator's, so it must be followed.
  InPanel("mv /var/www /srv/www && ln -s /srv/www /var/www");
  const auto sent = Curl("far:secret1", "-T /etc/hostname");
  InPanel("rm /var/www && mv /srv/www /var/www");
  EXPECT_EQ(sent.code, 0) << sent.text;
}

// The server is still root when it has shut him in, and would take his files for the system's.
TEST_F(FtpServer, NoAccountsAreLookedUpInHisFolder) {
  Add("shut", "home=shut");
  // Opening a FIFO to read blocks until somebody writes. A server that looked for accounts in this
  // etc would hang, and curl's 15 seconds would run out.
  InPanel(
      "cd ~bob/shut && mkdir -p etc var/lock/apache2 && mkfifo etc/passwd etc/group && "
      "echo his >var/lock/apache2/lockdb && chown -R bob: .");
  EXPECT_THAT(Curl("shut:secret1", "-m 15 ftp://192.0.2.1/var/lock/apache2/lockdb").text, testing::HasSubstr("his"));
}

TEST_F(FtpServer, NoProgramHereComesBeforeAnotherHostThatFetchesAFile) {
  Add("fetched", "home=/fetched");
  InPanel("echo private >~bob/fetched/file");
  Must("firewall.edit sok=ok action=allow proto=tcp port=21");
  // Only port 21 is let in by a rule of its own, yet the data connection to the passive port has
  // to arrive too.
  Must("firewall.edit sok=ok action=deny proto=any");
  for (const std::string server : {"192.0.2.1", "2001:db8::1"}) {
    // The client hands the port through the pipe and sleeps a second, in which four readers on the
    // server's own host try to connect first. Its result goes to the error stream, because its
    // standard output is the pipe. Data that a reader caught would show up in the text as well, so
    // the comparison is exact.
    const std::string seen = InPanel("server=" + server + R"sh(; ip netns exec outside timeout 90 python3 -c "
import ftplib, socket, sys, time
server = ftplib.FTP('$server', timeout=40)
server.login('fetched', 'secret1')
place = server.makepasv()
print(place[1], flush=True)
time.sleep(1)
data = socket.create_connection(place, 40)
server.sendcmd('TYPE I')
server.sendcmd('RETR file')
print('fetched', data.recv(99).decode(), end='', file=sys.stderr)
" | (read -r port
for try in 1 2 3 4; do timeout 2 cat </dev/tcp/$server/$port & done 2>/dev/null
wait) 2>&1)sh").text;
    EXPECT_EQ(seen, "fetched private\n") << server;
  }
  Must("firewall.delete elid=2");
}

// Sites update themselves by FTP, and backups can go to an account here. All programs here have the same address.
TEST_F(FtpServer, NoNeighboursProgramComesBeforeOneOfThisServer) {
  Add("near", "home=/near");
  InPanel("echo private >~bob/near/file");
  for (const std::string server : {"127.0.0.1", "192.0.2.1", "2001:db8::1"}) {
    // Bob's client opens a passive port and ann's program connects to it during the second of
    // sleep. The server must turn her away without giving up the port, since bob connects only
    // afterwards. The last cat passes on what bob's client prints, so stolen data would stand
    // before it or in its place.
    EXPECT_EQ(InPanel(R"sh(runuser -u bob -- python3 -c "
import ftplib, socket, time
server = ftplib.FTP(')sh" + server + R"sh(', timeout=20)
server.login('near', 'secret1')
place = server.makepasv()
print(place[1], flush=True)
time.sleep(1)
data = socket.create_connection(place, 20)
server.sendcmd('TYPE I')
server.sendcmd('RETR file')
print('fetched', data.recv(99).decode(), end='')
" | (read -r port && runuser -u ann -- timeout 9 bash -c "cat </dev/tcp/)sh" + server + R"sh(/$port"; cat) 2>/dev/null)sh")
                  .text,
              "fetched private\n")
        << server;
  }
}

// PHP's functions, scanners and cameras send a file to where the server says, and this one has only a private address.
TEST_F(FtpServer, BehindARouterEachSendsToTheAddressThatHeKnows) {
  Add("routed", "home=/routed");
  const auto made = InPanel(R"(ip addr add 10.9.9.9/24 dev eth0 && ip -n outside addr add 10.9.9.8/24 dev eth0 &&
      ip -n outside route add 203.0.113.9 via 192.0.2.1 && ip netns exec outside nft 'table ip router {
        chain out { type nat hook output priority -100; ip daddr 203.0.113.9 dnat to 10.9.9.9; }; }')");
  ASSERT_EQ(made.code, 0) << made.text;
  Must("ipaddrlist.edit sok=ok elid=10.9.9.9 public=203.0.113.9");
  for (const std::string known : {"203.0.113.9", "10.9.9.9"}) {
    const std::string seen = InPanel("server=" + known + R"sh(; ip netns exec outside timeout 90 python3 -c "
import ftplib, io
server = ftplib.FTP('$server', timeout=40)
server.trust_server_pasv_ipv4_address = True
server.login('routed', 'secret1')
print(server.makepasv()[0])
server.storbinary('STOR file', io.BytesIO(b'sent'))
server.set_pasv(False)
server.retrlines('RETR file')" 2>&1)sh").text;
    EXPECT_EQ(seen, known + "\nsent\n");
  }
}

// FileZilla goes by this. Else it sends them as Windows has them, and no link to such a file works.
TEST_F(FtpServer, TakesNamesInUtf8) {
  Add("names");
  // In verbose mode curl puts "< " before each line of the server, and a feature's line begins
  // with a space itself, hence the two spaces.
  EXPECT_THAT(Curl("names:secret1", "-v -l -Q FEAT").text, testing::HasSubstr("\n<  UTF8"));
}

// FileZilla warns its user of any other connection.
TEST_F(FtpServer, AnEncryptedTransferGoesOnWithTheKeysOfTheLogin) {
  Add("safe", "home=/safe");
  // Python's own FTP_TLS starts a new TLS session for the data. This override opens the plain
  // connection and wraps it with the session of the control connection; session_reused is true
  // only if the server took it up. The one listing makes one transfer, so one line is expected.
  const std::string seen = InPanel(R"sh(timeout 90 python3 -c "
import ftplib, ssl
class Client(ftplib.FTP_TLS):
  def ntransfercmd(self, command, rest=None):
    data, size = ftplib.FTP.ntransfercmd(self, command, rest)
    data = self.context.wrap_socket(data, session=self.sock.session)
    print(data.session_reused)
    return data, size
server = Client('192.0.2.1', timeout=40, context=ssl._create_unverified_context())
server.login('safe', 'secret1')
server.prot_p()
server.nlst()" 2>&1)sh").text;
  EXPECT_EQ(seen, "True\n");
}

TEST_F(FtpServer, OneHostLeavesPlacesForOthers) {
  Add("late");
  // The 70 connections never log in and are held for up to 15 seconds. The command returns after
  // 5, so the log-in below comes while they are open.
  InPanel(
      "ip netns exec outside timeout 15 bash -c 'for i in {1..70}; do exec {c}<>/dev/tcp/192.0.2.1/21; done; "
      "sleep 15' >/dev/null 2>&1 & sleep 5");
  const auto got = Curl("late:secret1");
  EXPECT_EQ(got.code, 0) << got.text;
}

TEST_F(FtpServer, AProgramHereLeavesPlacesForOthers) {
  Add("later");
  InPanel(R"(runuser -u bob -- timeout 15 python3 -c "
import resource, socket, time
resource.setrlimit(resource.RLIMIT_NOFILE, (4096, 4096))
crowd = [socket.create_connection(('127.0.0.1', 21), 5, ('127.0.0.%d' % (1 + n % 5), 0)) for n in range(2200)]
time.sleep(15)
" >/dev/null 2>&1 & sleep 5)");
  const auto got = Curl("later:secret1");
  EXPECT_EQ(got.code, 0) << got.text;
}

TEST_F(FtpServer, NoUsersLocksHoldUpTheOthers) {
  Add("free");
  LockAll("ann");
  // The time limit turns a log-in that waits for a lock into a failure instead of a test that
  // hangs.
  const auto got = Curl("free:secret1", "-m 15");
  EXPECT_EQ(got.code, 0) << got.text;
}

// A session is a process of its user, who can halt it while it has a lock. One that isn't ended then could have any.
TEST_F(FtpServer, NobodyWaitsForALockOfAHaltedSession) {
  Add("halted", "home=/halted");
  // The sessions are listed anew a second after the halt. Those that have been ended by then leave
  // nothing to lock; for any still there, each regular file that it has open is locked for 30
  // seconds. The upload below may take 20, so it can't succeed by outwaiting the locks.
  InPanel(R"sh(python3 -c "
import fcntl, ftplib, io, os, signal, subprocess, time
server = ftplib.FTP('192.0.2.1')
server.login('halted', 'secret1')
server.storbinary('STOR file', io.BytesIO(b'x'))
def sessions():
  return map(int, subprocess.run(['pgrep', '-u', 'bob', 'ftpd'], capture_output=True).stdout.split())
for pid in sessions(): os.kill(pid, signal.SIGSTOP)
time.sleep(1)
locked = []
for pid in sessions():
  for name in os.scandir('/proc/%d/fd' % pid):
    if os.path.isfile(name.path):
      locked.append(open(os.readlink(name.path), 'r+'))
      fcntl.lockf(locked[-1], fcntl.LOCK_EX)
time.sleep(30)
" >/tmp/halted 2>&1 & sleep 4)sh");
  const auto sent = Curl("halted:secret1", "-T /etc/hostname -m 20");
  EXPECT_EQ(sent.code, 0) << sent.text << InPanel("cat /tmp/halted /proc/locks").text;
}

TEST_F(FtpServer, EveryChangeShowsAtTheNextLogIn) {
  for (const char* name : {"old", "changed", "paused", "back", "gone", "cleared"}) Add(name);
  Must("ftp.user.edit sok=ok su=bob elid=old name=new");
  Must("ftp.user.edit sok=ok su=bob elid=changed passwd=secret2");
  Must("ftp.user.suspend su=bob elid='paused, back'");
  Must("ftp.user.resume su=bob elid=back");
  Must("ftp.user.delete su=bob elid=gone");
  // One request both renames the account and switches it off, so neither the old name nor the new
  // one may get in.
  Must("ftp.user.edit sok=ok su=bob elid=cleared name=moved active=off");
  EXPECT_EQ(Admitted("old:secret1 new:secret1 changed:secret1 changed:secret2 paused:secret1 back:secret1 gone:secret1 "
                     "cleared:secret1 moved:secret1"),
            "back:secret1 changed:secret2 new:secret1");

  Must("user.suspend elid=bob");
  Must("ftp.user.edit sok=ok owner=bob name=sleeper passwd=secret1 home=/");
  EXPECT_EQ(Admitted("new:secret1 back:secret1 sleeper:secret1"), "");
  Must("user.edit sok=ok elid=bob active=on limit_ftp_users=100");
  // Activating the owner opens what was shut on his account alone, including the login made
  // meanwhile. Those that were switched off themselves stay shut.
  EXPECT_EQ(Admitted("new:secret1 paused:secret1 moved:secret1 sleeper:secret1"), "new:secret1 sleeper:secret1");
}

TEST_F(FtpServer, WhoLosesHisLoginLosesHisConnection) {
  const std::string logins = "leaves changes rests stays";
  for (const char* name : {"leaves", "changes", "rests", "stays"}) Add(name);
  // Each shell logs in and keeps the connection open. Its cat ends when the server closes, and
  // only then is "closed" written.
  InPanel("for l in " + logins +
          "; do (exec 3<>/dev/tcp/192.0.2.1/21; printf \"USER $l\\r\\nPASS secret1\\r\\n\" >&3; timeout 900 cat <&3; "
          "echo closed) >/tmp/$l 2>&1 & done");
  // The reply 230 means logged in. Without this wait a change could come before the log-in, and
  // the test would prove nothing.
  for (const char* name : {"leaves", "changes", "rests", "stays"})
    ASSERT_TRUE(Soon("cat /tmp/" + std::string(name), "\n230"));
  Must("ftp.user.delete su=bob elid=leaves");
  Must("ftp.user.edit sok=ok su=bob elid=changes passwd=secret2");
  Must("ftp.user.suspend su=bob elid=rests");
  for (const char* name : {"leaves", "changes", "rests"})
    EXPECT_TRUE(Soon("cat /tmp/" + std::string(name), "closed")) << name;
  // Pure-FTPd's process titles don't name the login, so sessions of others may be ended too, and
  // "stays" is not held to staying there.
  const bool tells_apart = Tested.package != std::string("pureftpd");
  EXPECT_TRUE(!tells_apart || InPanel("grep closed /tmp/stays").code == 1);

  // Nor does one stay who comes with the old password at that very moment.
  Add("hurries");
  // Eleven log-ins start 10, 18 and so on to 90 milliseconds after the change is begun. The exit
  // code 124 means that timeout had to end cat, so the connection was still open after 5 seconds;
  // only then is its 230 printed. Refused or closed ones print nothing.
  const auto late = InPanel(R"(for i in $(seq 10 8 90); do
    (sleep 0.0$i; exec 3<>/dev/tcp/192.0.2.1/21; printf 'USER hurries\r\nPASS secret1\r\n' >&3
    timeout 5 cat <&3 >/tmp/late.$i 2>&1; [ $? != 124 ] || grep '^230' /tmp/late.$i) &
  done; sbin/axoctl -m panvera ftp.user.edit sok=ok su=bob elid=hurries passwd=secret2 >/dev/null; wait)");
  EXPECT_EQ(late.text, "");
}

TEST_F(FtpServer, KnowsOnlyThePanelsPasswordsAndKeepsAReadyHash) {
  // The login has the name of a system user whose own password is ann-secret. That password must
  // not open it, only the one set in the panel.
  Add("ann");
  Add("news", "home=" + testkit::Quote("__name__/;'\"$x%u ü\\"));
  // The hash is made outside the panel and has to survive the rename as well, since the panel has
  // no plain password to hash again.
  Must("ftp.user.edit sok=ok su=bob name=hashed hash=on passwd=\"$(openssl passwd -6 secret3)\"");
  Must("ftp.user.edit sok=ok su=bob elid=hashed name=hashed2");
  // No password hashes to "*", so this account exists but admits nobody.
  Must("ftp.user.edit sok=ok su=bob name=locked hash=on passwd='*'");
  EXPECT_EQ(Admitted("ann:ann-secret bob:bob-secret ann:secret1 hashed2:secret3 locked:x news:secret1"),
            "ann:secret1 hashed2:secret3 news:secret1");
}

TEST_F(FtpServer, ALoginByHandStaysUntilItsHomeIsSomebodyElses) {
  AddUser("cora", "limit_ftp_users=100");
  Must("ftp.user.edit sok=ok su=cora name=byhand passwd=secret1");
  // Without its row the login is known to the server's file alone, like one added by hand. The
  // timeout lets sqlite3 wait up to 9 seconds while the panel holds the database.
  InPanel("sqlite3 -cmd '.timeout 9000' etc/panvera.db \"DELETE FROM ftp_users WHERE name='byhand'\"");
  Restart();
  Add("known");
  EXPECT_EQ(Admitted("known:secret1 byhand:secret1"), "byhand:secret1 known:secret1");
  Must("user.delete elid=cora");
  // The new cora gets the name of the deleted one, and the old login must not open her home.
  AddUser("cora", "limit_ftp_users=100");
  EXPECT_EQ(Admitted("known:secret1 byhand:secret1"), "known:secret1");
}

// Authorities send their own behind it, and some leave out the end of the last line.
TEST_F(FtpServer, ShowsTheCertificateThatAnAdministratorHasGivenThePanel) {
  // Each round overwrites the key, so "own" comes last and the key left belongs to it. The $(...)
  // strips the final line break, which gives the unended last line.
  const auto made = InPanel(R"sh(for name in authority own; do
    openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=$name -keyout etc/manager.key -out /tmp/$name.crt || exit
  done; printf %s "$(cat /tmp/own.crt /tmp/authority.crt)" >etc/manager.crt)sh");
  ASSERT_EQ(made.code, 0) << made.text;
  Restart();
  const std::string ask = "openssl s_client -connect 192.0.2.1:21 -starttls ftp -showcerts </dev/null 2>&1";
  EXPECT_TRUE(Soon(ask, " 0 s:CN = own"));
  EXPECT_THAT(InPanel(ask).text, testing::HasSubstr(" 1 s:CN = authority"));

  // Programs such as certbot renew it while the panel runs.
  InPanel("openssl req -x509 -key etc/manager.key -subj /CN=renewed -out etc/manager.crt");
  Must("sslcert.endings");
  EXPECT_TRUE(Soon(ask, " 0 s:CN = renewed"));
}

TEST_F(FtpServer, ARequestThatFailsLaterLeavesEverythingAsItWas) {
  Add("kept");
  Add("named");
  Add("spared");
  // While this file exists the requests have to fail, and after a part of their work is done. The
  // four are a creation, a new password, a rename and a deletion.
  InPanel("touch var/ftp_fail");
  for (const char* request :
       {"edit sok=ok name=fresh passwd=secret1 home=fresh", "edit sok=ok elid=kept passwd=secret2",
        "edit sok=ok elid=named name=other", "delete elid=spared"})
    EXPECT_THAT(Call(std::string("ftp.user.") + request + " su=bob").text, testing::HasSubstr("log tells")) << request;
  InPanel("rm var/ftp_fail");
  // Only the state from before may show: the old password, the old name, the undeleted account,
  // and no new one.
  EXPECT_EQ(Admitted("fresh:secret1 kept:secret1 kept:secret2 named:secret1 other:secret1 spared:secret1"),
            "kept:secret1 named:secret1 spared:secret1");
  EXPECT_NE(InPanel("test -e ~bob/fresh").code, 0);
}

}  // namespace ftpkit
