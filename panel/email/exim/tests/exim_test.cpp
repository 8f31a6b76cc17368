/*
 * Tests the panel together with a running Exim: cases set up domains and boxes by panel commands,
 * change the server through the shell, send letters from the host itself or from the network
 * namespace "outside", and then look at boxes, log, queue and processes. Deliveries and daemons
 * take their time, so results are mostly awaited with Soon or Holds. The cases share one server
 * with its log, queue and settings, which is why many of them end by stopping their helper units
 * and putting back what they changed.
 */
#include <email/tests/mail_cases.h>

// Defines the constant that the shared header declares, and so picks Exim as the server for its
// helpers.
const mailkit::Server mailkit::server = mailkit::Exim;

namespace mailkit {

TEST_F(MailTest, EditsByHandAreReadBack) {
  AddDomain("hand.example");
  AddDomain("dropped.example");
  AddBox("ann@hand.example", "aliases=old");
  AddBox("dropped@hand.example");
  // The panel reads the files once before the edits, so that the next pass has to notice a real
  // change.
  Must("recache.email");
  Sh(R"(cd /etc/exim4
    sed -i '/^dropped/d; s/^hand.example:.*/hand.example:hand.example:\/dev\/null:no/' domains
    echo hand.example:2001:db8::1 >>domainips
    sed -i '/^dropped@/d; /^ann@hand/s/:0:/:77:/' passwd
    sed -i 's/^old@hand/new@hand/; s/^ann@hand.example:.*/ann@hand.example:far@elsewhere.example:user/' aliases
    printf '# by hand\nstray@nowhere.example:1:1:0:/:no\n' >>passwd
    printf '*@twice.example\n*@twice.example\n' >>blacklist)");
  for (const char* pass : {"recache.email", "recache.email.alias"}) Must(pass);

  // The edited line has the domain itself as redirect and /dev/null as catchall, which
  // GetDefAction reads as "ignore". The IPv6 address has colons of its own, though the colon also
  // separates the fields.
  for (const char* value : {"defaction: ignore\n", "ipsrc: 2001:db8::1\n"})
    EXPECT_THAT(Must("emaildomain.edit elid=hand.example"), HasSubstr(value));
  // The quota field was changed from 0 to 77. Ann's line in aliases now names just the far address
  // and not her own, hence both the forward and "dontsave".
  for (const char* value : {"maxsize: 77\n", "aliases: new\n", "forward: far@elsewhere.example\n", "dontsave: on\n"})
    EXPECT_THAT(Must("email.edit elid=ann@hand.example"), HasSubstr(value));
  // Lines that were removed take their rows along, and the box at nowhere.example isn't adopted,
  // because the panel has no such domain.
  EXPECT_THAT(Must("emaildomain") + Must("email"), Not(testing::ContainsRegex("dropped|stray")));
  // Two equal lines "*@twice.example" show up as one entry, without the prefix.
  EXPECT_EQ(Must("blacklist"), "name\ntwice.example\n");

  // Saving one box must leave the lines that the panel doesn't know, a remark and a foreign box,
  // as they were.
  Must("email.edit sok=ok elid=ann@hand.example maxsize=5");
  EXPECT_EQ(Sh("tail -n 2 /etc/exim4/passwd"), "# by hand\nstray@nowhere.example:1:1:0:/:no\n");
}

TEST_F(MailTest, WhoeverGuessesAddressesFillsNoLog) {
  AddDomain("guessed.example");
  ASSERT_TRUE(Settled());
  Sh("ip -n outside addr add 198.51.100.3/24 dev eth0");  // the other tests' own address isn't to wait
  // One letter with 2000 made-up recipients. Exim has to break off before the end, and the count
  // below shows how many of them reached the log.
  const std::string names = "$(seq -f guess%g@guessed.example -s, 2000)";
  EXPECT_THAT(InPanel(Swaks(names, "guess", "--local-interface 198.51.100.3")).text, HasSubstr("Too many recipients"));
  // A thousand, and some more for each second that the letter takes.
  EXPECT_LT(std::stoi(Sh("grep -c 'RCPT <guess' /var/log/exim4/mainlog")), 1700);

  // An address with a percent sign is refused without a trace in the log: grep's code 1 means that
  // no line matched. Of the two greetings tried next, one has 256 digits, a single character above
  // the limit of 255, and the other has control characters in it; both get the same answer.
  EXPECT_THAT(InPanel(Swaks("odd%name@guessed.example", "odd")).text, HasSubstr("Restricted characters"));
  EXPECT_EQ(InPanel("grep odd%name /var/log/exim4/mainlog").code, 1);
  // It would stand in each line.
  for (const std::string name : {"%0256d 1", "'a\\033]0;b'"})
    EXPECT_THAT(InPanel(Swaks("x@guessed.example", "x", "--helo \"$(printf " + name + ")\"")).text,
                HasSubstr("at most 255"));
}

TEST_F(MailTest, AdministratorsHearOfWhoeverSendsSpam) {
  AddDomain("stolen.example");
  AddBox("ann@stolen.example");
  AddBox("quiet@stolen.example");
  // Sets the limit to three letters an hour and empties the log, so that just this case is
  // counted.
  Sh("echo 'ManyLettersAnHour 3' >>etc/panvera.conf; : >/var/log/exim4/mainlog");  // other cases have sent letters, too
  // A customer's folder can't put a line about his neighbour into the log.
  Sh(R"sh(runuser -u bob -- bash -c 'folder=/tmp/bob/$'"'\n$(date -d tomorrow +'%F %T') 1 by eve for 9 from x'"'
    mkdir -p "$folder" "/tmp/bob/uploads. Run this" && cd "$folder" && echo | sendmail far@elsewhere.example
    cd /tmp/bob/uploads* && for i in 1 2 3; do echo | sendmail far@elsewhere.example; done')sh");
  // Recipients are counted, not letters: Ann's single letter to three addresses reaches the limit,
  // the other box's letter to one doesn't.
  ASSERT_TRUE(Sent("a@elsewhere.example,b@elsewhere.example,c@elsewhere.example", "x", LoggedIn("ann@stolen.example")));
  ASSERT_TRUE(Sent("a@elsewhere.example", "x", LoggedIn("quiet@stolen.example")));
  // Nor can a stranger's host, by what it calls itself.
  InPanel(Swaks("a@elsewhere.example", "x", "--helo 'x by eve@stolen.example for 9 from x'"));
  Must("email.senders");
  const std::string problems = Must("problems");
  // Bob's four are the one letter from the folder with the forged line in its name and three from
  // the uploads folder, which is therefore named as the source of most.
  for (const char* told : {"name of bob letters went to 4 recipients", "most of them from /tmp/bob/uploads.…. If",
                           "name of ann@stolen.example letters went to 3", "from 198.51.100.2. "})
    EXPECT_THAT(problems, HasSubstr(told));
  // "eve" appears just in the forged folder name and the forged greeting. Finding her here would
  // mean that such text was read as a log entry.
  EXPECT_THAT(problems, Not(testing::ContainsRegex("name of (eve|quiet)")));
  Sh("sed -i /ManyLetters/d etc/panvera.conf");

  // As the README tells.
  EXPECT_TRUE(
      Soon("(cd /var/spool/exim4/input && grep -rlxE --include='*-H' -e '--?auth_id (bob|.*@stolen.example)' . | "
           "sed 's|.*/||; s|-H$||' | xargs -r exim4 -Mrm); exim4 -bpc",
           "0\n"));
}

TEST_F(MailTest, NoCustomerHandsFilesToTheDaemon) {
  // Sends 30 datagrams with 50 open files each, 1500 in all, to the daemon's abstract socket. If
  // it kept them, its table of open files would grow far beyond the 100 allowed below. The timeout
  // ends a sender that blocks.
  InPanel(R"sh(runuser -u bob -- timeout 9 python3 -c "import array, socket
for _ in range(30):
  socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM).sendmsg(
    [b'x'], [(socket.SOL_SOCKET, socket.SCM_RIGHTS, array.array('i', [2] * 50))], 0,
    '\0/var/spool/exim4/exim_daemon_notify')")sh");
  EXPECT_LT(std::stoi(Sh("ls /proc/$(cat /run/exim4/exim.pid)/fd | wc -l")), 100);
}

TEST_F(MailTest, MailThatIsThrownAwayLeavesTheQueue) {
  AddDomain("bin.example", "defaction=ignore");
  // With "ignore" the catchall is /dev/null, so the letter is accepted and then has to vanish from
  // the queue, too.
  ASSERT_TRUE(Sent("anyone@bin.example", "lost"));
  EXPECT_TRUE(Soon("! exim4 -bp | grep bin.example"));
}

// Sites send as "webmaster", and some servers ask for him before they take a letter.
TEST_F(MailTest, ASitesLetterCanComeBack) {
  AddDomain("asks-first.example");
  // Exim's -bh plays an SMTP session as if from the given address, without delivering anything.
  // There is no box "webmaster": the empty sender, which bounces and such checks use, is accepted,
  // while an ordinary sender is told that the user doesn't exist.
  const auto answer = [](const std::string& sender) {
    return Sh("printf 'EHLO x.example\\r\\nMAIL FROM:<" + sender +
              ">\\r\\nRCPT TO:<webmaster@asks-first.example>\\r\\nQUIT\\r\\n' | exim4 -bh 192.0.2.2 2>&1");
  };
  EXPECT_THAT(answer(""), HasSubstr("250 Accepted"));
  EXPECT_THAT(answer("a@x.example"), HasSubstr("No such user"));
}

TEST_F(MailTest, ASiteWritesToADomainAsItsOwnersDo) {
  AddDomain("xn--mller-kva.example");
  AddBox("ann@xn--mller-kva.example");
  // The domain is written with a capital letter and an umlaut, while the box exists under the
  // encoded name xn--mller-kva.example; the letter must reach it all the same.
  Sh("printf 'Subject: umlaut\n\nText\n' | runuser -u ann -- sendmail ann@Müller.example");
  EXPECT_TRUE(Holds("ann@xn--mller-kva.example", "Subject: umlaut"));
}

TEST_F(MailTest, WhoWritesToADomainHereThatHasNoMailHearsOfIt) {
  AddDomain("asks.example");
  AddBox("ann@asks.example");
  ASSERT_TRUE(Soon(LogsIn("ann@asks.example")));
  // Puts the far host's addresses on the loopback device, so that mail for it leads back to this
  // very server. The loop waits until something listens on UDP port 53, as the letter needs the
  // name service.
  Sh("systemd-run -q --unit=far python3 " + testkit::SourceDir() +
     "/panel/email/tests/far_host.py dns; ip addr add 198.51.100.2/32 dev lo; ip addr add 2001:db8::2/128 dev lo; "
     "timeout 60 sh -c 'until ss -Hlun sport = 53 | grep .; do sleep 0.1; done'");
  Sh("printf 'Subject: asked\n\nText\n' | sendmail -f ann@asks.example info@far.example");
  // Ann is the sender, so what arrives in her box and names the far address is the notice that her
  // letter failed.
  EXPECT_TRUE(Holds("ann@asks.example", "info@far.example"));
  Sh("systemctl stop far; ip addr del 198.51.100.2/32 dev lo; ip addr del 2001:db8::2/128 dev lo");
}

TEST_F(MailTest, MailThatDovecotDidNotTakeIsTriedAgainWithinAMinute) {
  AddDomain("late.example");
  AddBox("ann@late.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("ann@late.example")));
  // With its socket moved away, Dovecot can't take letters although it runs; Exim has to defer the
  // letter instead of returning it.
  Sh("mv /run/dovecot/lmtp /run/dovecot/away");
  EXPECT_TRUE(Sent("ann@late.example", "late"));
  EXPECT_TRUE(Soon("grep 'ann@late.example.*defer' /var/log/exim4/mainlog"));
  Sh("mv /run/dovecot/away /run/dovecot/lmtp");
  EXPECT_TRUE(Soon("exim4 -q; " + Inbox("ann@late.example"), "Subject: late"));
  // Checks the intervals on the command lines of the running daemons: one starts a run for local
  // deliveries each minute, the other a run of the whole queue.
  EXPECT_TRUE(Soon("ps -o args $(cat /run/exim4/exim.pid)", " -ql1m"));
  EXPECT_TRUE(Soon("ps -o args $(cat /run/exim4/eximqr.pid)", " -q1m"));
}

// While the spam filter or Dovecot is slow, each letter holds processes.
TEST_F(MailTest, OneHostsLettersTakeNotAllMemory) {
  AddDomain("many.example");
  AddBox("ann@many.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("ann@many.example")));
  // Stands in for Dovecot with a socket that listens but never accepts, so that each delivery
  // hangs and keeps its processes.
  Sh("cd /run/dovecot; mv lmtp away; systemd-run -q --unit=slow python3 -c \"import socket, time; "
     "s = socket.socket(socket.AF_UNIX); s.bind('/run/dovecot/lmtp'); s.listen(999); time.sleep(300)\"");
  ASSERT_TRUE(Soon("chmod 666 /run/dovecot/lmtp"));
  // Twenty connections with ten letters each make 200 letters from one address, one that other
  // cases don't use.
  Sh(R"(ip -n outside addr add 198.51.100.4/24 dev eth0
ip netns exec outside python3 -c '
import smtplib
for connection in range(20):
    server = smtplib.SMTP("198.51.100.1", source_address=("198.51.100.4", 0))
    for letter in range(10):
        server.sendmail("a@outside.example", "ann@many.example", "Subject: many\n\nText")')");
  // Each delivery under way is a process with "-Mc" and the letter's id; sort -u counts a letter
  // once even if it has several processes. More than 30 shows that mail still flows, fewer than
  // 100 that the number is limited.
  const int letters = std::stoi(Sh("ps -C exim4 -o args | grep -- -Mc | sort -u | wc -l"));
  Sh("systemctl stop slow; mv /run/dovecot/away /run/dovecot/lmtp");
  EXPECT_GT(letters, 30);
  EXPECT_LT(letters, 100);
  // Delivers the rest once Dovecot is back, so that the next cases start with an empty queue.
  EXPECT_TRUE(Soon("exim4 -qff; [ $(exim4 -bpc) = 0 ]"));
}

// No other program reads that queue, and a delivery that fails leaves its message there.
TEST_F(MailTest, WhatIsBeingDeliveredWhenTheServerIsChangedIsHandedOn) {
  AddDomain("held.example");
  AddBox("ann@held.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("ann@held.example")));
  // This socket takes the connection but never answers, so the letter is still being delivered
  // when Exim is switched off.
  Sh("cd /run/dovecot; mv lmtp away; systemd-run -q --unit=silent python3 -c \"import socket, time; "
     "s = socket.socket(socket.AF_UNIX); s.bind('/run/dovecot/lmtp'); s.listen(); time.sleep(300)\"");
  ASSERT_TRUE(Soon("chmod 666 /run/dovecot/lmtp"));
  // The sender has a quoted blank in it, to see that the envelope file keeps such an address
  // whole.
  Sh("printf 'Subject: held\n\nText\n' | sendmail -f '\"a b\"@outside.example' ann@held.example");
  ASSERT_TRUE(Soon("sleep 2; ps -C exim4 -o args", "exim4 -Mc"));
  const std::string script = "PACKAGES_ON='dovecot exim' etc/features/panvera-pkg-exim.sh ";
  Sh(script + "off");
  // Switching Exim off has written the unfinished letter to var/mailqueue, with the sender in the
  // first line and a recipient below. After switching on again, email.handon delivers it from
  // there.
  EXPECT_EQ(Sh("cat var/mailqueue/*.envelope"), "<\"a b\"@outside.example>\nann@held.example\n");
  Sh("systemctl stop silent; mv /run/dovecot/away /run/dovecot/lmtp; " + script + "on");
  Must("email.handon");
  EXPECT_TRUE(Holds("ann@held.example", "Subject: held"));
}

TEST_F(MailTest, AWebmailOnTheServerLogsInWithoutTls) {
  AddDomain("web.example");
  AddBox("ann@web.example");
  const std::string log_in = "--port 587 --auth PLAIN --auth-user ann@web.example --quit-after AUTH --auth-password ";
  // Logging in without TLS works on port 587 from the server itself, and the same log-in from
  // outside must fail. A session over standard input, which has no connection, isn't offered AUTH
  // at all.
  EXPECT_TRUE(Soon("swaks -n --server localhost " + log_in + Password));
  EXPECT_NE(InPanel(Swaks("x@web.example", "none", log_in + Password)).code, 0) << "from elsewhere";
  EXPECT_THAT(Sh("printf 'EHLO x\nQUIT\n' | exim4 -bs"), Not(HasSubstr("AUTH"))) << "by no connection";
}

TEST_F(MailTest, MissingTablesDeleteNoRows) {
  AddDomain("safe.example");
  AddBox("ann@safe.example", "aliases=kept");
  const std::string before = Must("email elid=safe.example");
  // Moves the tables of Exim and Dovecot away while both passes run. A missing file must not be
  // read as an empty one, or the passes would delete the rows of all boxes.
  const std::string each =
      "for f in /etc/exim4/domains /etc/exim4/passwd /etc/exim4/aliases /etc/dovecot/dovecot.passwd; ";
  Sh(each + "do mv $f $f.old; done");
  for (const char* pass : {"recache.email", "recache.email.alias"}) Must(pass);
  Sh(each + "do mv $f.old $f; done");
  EXPECT_EQ(Must("email elid=safe.example"), before);
}

TEST_F(MailTest, ListsTakeIpv6AddressesAndBlockLists) {
  AddDomain("six.example");
  AddBox("ann@six.example");
  const std::string from_six =
      "printf 'EHLO x.example\\r\\nMAIL FROM:<a@x.example>\\r\\nRCPT TO:<ann@six.example>\\r\\nQUIT\\r\\n' | "
      "exim4 -bh 2001:db8::2 2>&1";
  Must("dnsbl.edit sok=ok name=BL.example");
  EXPECT_EQ(Must("dnsbl"), "name\nbl.example\n");
  EXPECT_THAT(Sh(from_six), HasSubstr("2.bl.example"));
  Must("dnsbl.delete elid=bl.example");
  // The address is entered in a longer form with capitals and must be stored in its short one, by
  // which it is then deleted and by which Exim finds it.
  Must("blacklist.edit sok=ok name=2001:DB8:0::2");
  EXPECT_THAT(Sh(from_six), HasSubstr("550 Your address is on this server's black list"));
  Must("blacklist.delete elid=2001:db8::2");
  EXPECT_THAT(Sh(from_six), HasSubstr("250 Accepted"));
}

// Some answer so when they close, and others when a public resolver asks them.
TEST_F(MailTest, ABlockListThatNamesEverybodyKeepsNoMailAway) {
  AddDomain("reached.example");
  AddBox("ann@reached.example");
  Sh(R"sh(cp /etc/resolv.conf /root/resolvers; echo nameserver 127.0.0.1 >/etc/resolv.conf
    systemd-run -q --unit=lists python3 -c "
import socket
s = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
s.bind(('127.0.0.1', 53))
while True:
    q, client = s.recvfrom(512)
    question, listed = q[12:q.index(0, 12) + 5], b'\x03127\x04live' not in q
    answer = bytes([192, 12, 0, 1, 0, 1, 0, 0, 0, 5, 0, 4, 127, 0, 0, 2]) if listed else b''
    head = q[:2] + bytes([129, 128 if listed else 131, 0, 1, 0, listed, 0, 0, 0, 0])
    s.sendto(head + question + answer, client)")sh");
  const std::string letter =
      "printf 'EHLO x.example\\r\\nMAIL FROM:<a@x.example>\\r\\nRCPT TO:<ann@reached.example>\\r\\nQUIT\\r\\n' | "
      "exim4 -bh 192.0.2.2 2>&1";
  Must("dnsbl.edit sok=ok name=dead.example");
  EXPECT_TRUE(Soon(letter, "250 Accepted"));
  // The other list passes that check, and its verdict counts although the first is still set up.
  Must("dnsbl.edit sok=ok name=live.example");
  EXPECT_TRUE(Soon(letter, "550 192.0.2.2 is listed at live.example"));
  for (const char* list : {"dead", "live"}) Must("dnsbl.delete elid=" + std::string(list) + ".example");
  Sh("systemctl stop lists; cat /root/resolvers >/etc/resolv.conf");
}

// The command is cut out of the cron file itself, after the five fields for the time and the one
// for the user, so the cases run just what cron would.
constexpr char EachMinute[] = "sh -c \"$(cut -d' ' -f7- /etc/cron.d/panvera-exim)\"";

TEST_F(MailTest, ARunOfTheQueueThatACustomerHaltsGoesOn) {
  Sh("rm -f /var/mail/bob; echo | sendmail bob");
  ASSERT_TRUE(Soon("test -s /var/mail/bob"));
  // Bob locks his own mailbox for 20 seconds. A delivery to it waits for the lock under his
  // account, which lets him halt that process.
  Sh("systemd-run -q --unit=holder --uid=bob python3 -c \"import fcntl, time; box = open('/var/mail/bob', 'r+'); "
     "fcntl.lockf(box, fcntl.LOCK_EX); open('/tmp/held', 'w'); time.sleep(20)\"");
  ASSERT_TRUE(Soon("test -e /tmp/held"));
  // The file /tmp/went-on appears when the run of the queue has come to its end, so it tells
  // whether the halted delivery still holds it up.
  Sh("echo | sendmail -odq bob; (exim4 -q; touch /tmp/went-on) >/dev/null 2>&1 & true");
  ASSERT_TRUE(Soon("runuser -u bob -- pkill -STOP -x exim4"));
  Sh(std::string("sleep 1; ") + EachMinute);
  EXPECT_TRUE(Soon("test -e /tmp/went-on"));
  // Else each run of the next cases would wait for the lock of the delivery that was ended.
  EXPECT_TRUE(Soon("systemctl stop holder; rm -f /var/mail/bob.lock; exim4 -Rff bob@; ! mailq | grep bob@"));
}

TEST_F(MailTest, EachOfItsDaemonsComesBackAfterACrash) {
  Sh("systemctl reload exim4; sleep 1");
  for (const std::string file : {"/run/exim4/exim.pid", "/run/exim4/eximqr.pid"}) {
    const std::string pid = Sh("cat " + file);
    // First with the daemon alive, when the pid has to stay the same, and then after kill -9, when
    // the same command has to start a new one. Both daemons are tried, each by its own pid file.
    Sh(EachMinute);
    EXPECT_EQ(Sh("cat " + file), pid) << "one that runs is left alone";
    Sh("kill -9 " + pid);
    Sh(EachMinute);
    EXPECT_TRUE(Soon("pgrep -F " + file + " -x exim4"));
  }
  // The listening daemon must hold port 25 again, not merely exist.
  EXPECT_TRUE(Soon("ss -Hltn sport = :25", ":25"));
}

// Spam would go back to whomever it names as its sender, and he would take his own letter for lost.
TEST_F(MailTest, ACopyThatAnotherServerRefusesIsNoFailure) {
  AddDomain("copy.example");
  AddBox("sender@copy.example");
  // This box keeps its own copy besides two that can't be delivered: one the far host refuses, one
  // for a box that isn't there.
  AddBox("keeps@copy.example", "'forward=you@far.example has-left@copy.example'");
  AddBox("info@copy.example", "'forward=keeps@copy.example gone@copy.example' dontsave=on");
  AddBox("only@copy.example", "forward=you@far.example dontsave=on");
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  Sh("systemd-run -q --unit=far-dns " + far + "dns; systemd-run -q --unit=far ip netns exec outside " + far + "smtp");
  ASSERT_TRUE(Soon("ip netns exec outside ss -Hltn", ":25"));
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("keeps@copy.example")));
  ASSERT_TRUE(Sent("keeps@copy.example", "refused", "--from sender@copy.example"));
  EXPECT_TRUE(Holds("keeps@copy.example", "Subject: refused"));
  // This box keeps nothing itself, but one of its two targets takes the letter, so the refusal of
  // the other is no failure either.
  ASSERT_TRUE(Sent("info@copy.example", "asked", "--from sender@copy.example"));
  EXPECT_TRUE(Holds("keeps@copy.example", "Subject: asked"));
  EXPECT_TRUE(Delivered("! mailq | grep copy.example"));
  // The sender has heard nothing so far. This has to be asked before the next letter, whose
  // failure he is meant to hear of.
  EXPECT_EQ(Sh(Inbox("sender@copy.example")), "");
  // Here the refused copy was the only one, so the letter would be lost without a word if the
  // sender weren't told.
  ASSERT_TRUE(Sent("only@copy.example", "refused", "--from sender@copy.example"));
  EXPECT_TRUE(Holds("sender@copy.example", "generated from only@copy.example"));
  // The added Received line makes the letter look as if it had been to this box before; it must
  // not be forwarded once more.
  ASSERT_TRUE(
      Sent("keeps@copy.example", "circles", "--add-header 'Received: by far.example for keeps@copy.example; now'"));
  EXPECT_TRUE(Soon("grep R=round_trip /var/log/exim4/mainlog", "<you@far.example>"));
  Sh("systemctl stop far far-dns");
}

// As hosters' images call it. Others are called like a site whose mail is at a provider, who gets it.
TEST_F(MailTest, AServerWithoutAFullNameGreetsWithThatOfItsAddress) {
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  Sh("systemd-run -q --unit=far-dns " + far + "dns; systemd-run -q --unit=far ip netns exec outside " + far + "smtp");
  ASSERT_TRUE(Soon("ip netns exec outside ss -Hltn", ":25"));
  for (const std::string name : {"web1", "web1.novalocal", "far.example", "server.example"}) {
    const bool is_full = name.ends_with(".example");
    // The file of the far host is removed in each round, or the greeting of the previous name
    // could satisfy the check.
    Sh("hostname " + name + "; rm -f /tmp/far.greets; printf 'Subject: greets\n\n' | sendmail you@far.example");
    // A host name without a full domain is replaced by here.example, while the names ending in
    // ".example" are used as they are. The panel's notice has to appear in just the first two
    // rounds.
    EXPECT_TRUE(Soon("grep X-Peer /tmp/far.greets", " " + (is_full ? name : "here.example")));
    EXPECT_EQ(Must("-o xml desktop").find("no_full_name") == std::string::npos, is_full) << name;
  }
  Sh("systemctl stop far far-dns");
}

// Hosters close port 25.
TEST_F(MailTest, ProblemsTellWhenNoMailGetsOut) {
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  // The name server already leads to the far host, but nothing listens there on port 25 yet, so
  // the waiting letter has no way out.
  Sh("systemd-run -q --unit=far-dns " + far + "dns; printf 'Subject: stays\n\n' | sendmail -odq you@gmx.de");
  ASSERT_TRUE(Soon("dig +short gmx.de MX", "gmx.de"));
  Must("emaildomain.way_out");
  EXPECT_THAT(Must("problems"), HasSubstr("can't leave"));
  Sh("systemd-run -q --unit=far ip netns exec outside " + far + "smtp");
  ASSERT_TRUE(Soon("ip netns exec outside ss -Hltn", ":25"));
  // Asked again after the port has opened: the problem must go away by itself.
  Must("emaildomain.way_out");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("can't leave")));
  Sh("exim4 -qff; systemctl stop far far-dns");
}

// A stranger chooses to whom they go.
TEST_F(MailTest, AutomaticAnswersToASilentHostKeepNoQueueWaiting) {
  AddDomain("quiet.example");
  AddBox("ann@quiet.example");
  Must("email.responder sok=ok elid=ann@quiet.example arenable=on");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("ann@quiet.example")));
  // The far host accepts connections on port 25 but never says a word, so each attempt to deliver
  // the automatic answer hangs until a timeout.
  Sh("systemd-run -q --unit=far-dns /usr/bin/python3 " + testkit::SourceDir() +
     "/panel/email/tests/far_host.py dns; systemd-run -q --unit=silent ip netns exec outside python3 -c \""
     "import socket, time; s = socket.create_server(('198.51.100.2', 25)); time.sleep(300)\"; sleep 1");
  // The letter is queued first, then a run for local deliveries hands it to Ann. It must get by
  // without waiting for the answer to the silent host; the timeout bounds it at 30 seconds.
  Sh("echo | sendmail -odq -f you@far.example ann@quiet.example; timeout 30 exim4 -ql");
  ASSERT_TRUE(Soon("mailq", "you@far.example"));
  Sh("systemctl stop silent");
  // As if it had waited for years.
  EXPECT_TRUE(
      Soon("sed -i '4s/^[0-9]*/1000000000/' $(grep -l you@far.example /var/spool/exim4/input/*-H); "
           "exim4 -qff; ! mailq | grep you@far.example"));
  Sh("systemctl stop far-dns");
}

// Whoever sends or takes a letter chooses the key, and none is too long for Exim.
TEST_F(MailTest, NobodysKeyKeepsTheServerBusy) {
  AddDomain("signed.example");
  AddBox("ann@signed.example");
  ASSERT_TRUE(Settled());
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  // Lowers the limit on processor time from 60 seconds to 2, to keep the case short, and has Exim
  // log the outcome of each DKIM check.
  Sh("systemd-run -q --unit=far-dns " + far + "dns; systemd-run -q --unit=far ip netns exec outside " + far +
     "smtp heavy; sed -i 's/--cpu=60/--cpu=2/' /etc/exim4/exim4.conf; "
     "sed -i 's/^log_selector = /&+dkim_verbose /' /etc/exim4/local.conf; systemctl reload exim4; sleep 1");
  // The signature names a key that the far name server supplies. As no "DKIM:" line follows in the
  // log, the check didn't come to an end.
  ASSERT_TRUE(Sent("ann@signed.example", "signed",
                   "--add-header 'DKIM-Signature: v=1; a=rsa-sha256; d=far.example; s=key; h=from; bh=eA==; b=eA=='"));
  EXPECT_EQ(InPanel("grep DKIM: /var/log/exim4/mainlog").text, "");

  Sh("echo | sendmail -odq you@far.example; exim4 -qff");  // an earlier host there was silent
  EXPECT_TRUE(Soon("mailq | grep -A 1 frozen", "you@far.example"));
  // Removes the frozen letters, whose id is the third column of the queue listing, and puts both
  // settings back for the following cases.
  Sh("systemctl stop far far-dns; exim4 -bpr | awk '/frozen/ {print $3}' | xargs exim4 -Mrm; "
     "sed -i 's/--cpu=2/--cpu=60/' /etc/exim4/exim4.conf; "
     "sed -i 's/+dkim_verbose //' /etc/exim4/local.conf; systemctl reload exim4");
}

TEST_F(MailTest, AnUpdateThatEximRefusesStopsNoMail) {
  const std::string script = "PACKAGES_ON='dovecot exim' etc/features/panvera-pkg-exim.sh on",
                    ours = "etc/features/exim/exim4.conf";
  // Puts a setting that Exim doesn't know at the top of the configuration that the script
  // installs. The script must fail and name it, and sending must go on with the configuration in
  // use.
  Sh("sed -i '1i nonsense = 1' " + ours);
  const Output output = InPanel(script);
  EXPECT_NE(output.code, 0);
  EXPECT_THAT(output.text, HasSubstr("nonsense"));
  Sh("echo | runuser -u bob -- sendmail bob");
  // Exim takes nothing twice: what an administrator has set himself is left out of ours.
  Sh("sed -i 1d " + ours + "; sed -i /^received_headers_max/d /etc/exim4/exim4.conf; " +
     "cp -a /etc/exim4/local.conf /tmp/own; echo 'received_headers_max = 50' >>/etc/exim4/local.conf; " +
     "chmod 644 /etc/exim4/authenticators.conf; " + script);
  // The administrator's own value from local.conf counts, and Exim starts although our file has
  // the same setting.
  EXPECT_EQ(Sh("exim4 -bP received_headers_max"), "received_headers_max = 50\n");
  // The script also corrects the mode, which was loosened to 644 above.
  EXPECT_EQ(Sh("stat -c '%a %G' /etc/exim4/authenticators.conf"), "640 Debian-exim\n") << "it has a password";
  Sh("cp -a /tmp/own /etc/exim4/local.conf; cp " + ours + " /etc/exim4/exim4.conf");
}

TEST_F(MailTest, WhereAllMailLeftByAnotherServerItGoesOnTo) {
  // Leaves the server as Debian's own set-up would with a smarthost at port 587: without our
  // files, and with the relay named in update-exim4.conf.conf.
  Sh("cp -a /etc/exim4 /tmp/kept && cd /etc/exim4 && rm -f exim4.conf authenticators.conf && sed -i "
     "\"s/^\\(dc_eximconfig_configtype=\\).*/\\1'smarthost'/; s/^\\(dc_smarthost=\\).*/\\1'relay.example::587'/\" "
     "update-exim4.conf.conf; echo 198.51.100.2 relay.example >>/etc/hosts");
  const std::string set_up = "PACKAGES_ON='dovecot exim' etc/features/panvera-pkg-exim.sh on";
  Sh(set_up);
  // With -bt Exim tells how it would route an address, without sending anything.
  EXPECT_THAT(Sh("exim4 -bt you@far.example"), AllOf(HasSubstr("transport = relay"), HasSubstr("port=587")));
  EXPECT_THAT(Sh("exim4 -bP authenticator_list"), HasSubstr("relay_login"));
  // Or by Postfix, which has gone since.
  Sh("cd /etc/exim4 && rm exim4.conf routers.conf transports.conf && sed -i s/smarthost/local/ update-exim4.conf.conf "
     "&& "
     "mkdir -p /etc/postfix && cd /etc/postfix && echo '198.51.100.3 me:se:cret word' >sasl && "
     "printf 'relayhost =\nrelayhost = [198.51.100.3]:465 \nsmtp_sasl_password_maps = hash:/etc/postfix/sasl\n' "
     ">main.cf");
  Sh(set_up);
  EXPECT_THAT(Sh("exim4 -bt you@far.example"), HasSubstr("port=465"));
  // Port 465 speaks TLS from the start, hence "smtps". The log-in is required, so a letter doesn't
  // go to the relay without it.
  EXPECT_THAT(Sh("exim4 -bP transport relay"),
              AllOf(HasSubstr("protocol = smtps"), HasSubstr("hosts_require_auth = *")));
  // The password "se:cret word" has a colon and a blank in it: just the first colon after the
  // address separates the user's name.
  EXPECT_THAT(Sh("cat /etc/exim4/passwd.client"), HasSubstr("*:me:se:cret word\n"));
  // Or an administrator says so later.
  const std::string relay = "etc/features/exim/relay.sh relay.example:587 ann 2>&1";
  // The password comes by standard input and has characters with a meaning for Exim or the shell;
  // it must arrive unchanged and replace the earlier log-in.
  Sh("printf '%s\n' 'a:b^c$d{\\e' | " + relay);
  EXPECT_THAT(Sh("exim4 -bt you@far.example"), HasSubstr("port=587"));
  EXPECT_THAT(Sh("cat /etc/exim4/passwd.client"), AllOf(HasSubstr("*:ann:a:b^c$d{\\e\n"), Not(HasSubstr("*:me:"))));
  // Without a new password, the log-in is kept for the same host and dropped for another.
  Sh("etc/features/exim/relay.sh relay.example:465 </dev/null");
  EXPECT_THAT(Sh("cat /etc/exim4/passwd.client"), HasSubstr("*:ann:")) << "only the port has changed";
  Sh("etc/features/exim/relay.sh other.example </dev/null");
  EXPECT_THAT(Sh("cat /etc/exim4/passwd.client"), Not(HasSubstr("*:ann:"))) << "the other service would get it";
  // With a line of the administrator's own in routers.conf, the script declines instead of
  // overwriting it.
  EXPECT_THAT(InPanel("sed -i '1i mine:' /etc/exim4/routers.conf; " + relay).text, HasSubstr("settings of yours"));
  // Not where its log-in isn't found.
  Sh("cd /etc/exim4 && rm exim4.conf routers.conf transports.conf /etc/postfix/sasl");
  Sh(set_up);
  EXPECT_THAT(Sh("ls /etc/exim4"), Not(HasSubstr("routers.conf")));
  Sh("rm -r /etc/exim4 && mv /tmp/kept /etc/exim4; rm -r /etc/postfix; " + set_up);
}

TEST_F(MailTest, AServerThatComesAnewGetsAllDomainsAndBoxes) {
  AddDomain("moved.example");
  AddBox("ann@moved.example", "aliases=info");
  // Mail can't be switched off as a feature while domains use it.
  EXPECT_TRUE(Fails("feature.suspend elid=email", "in use"));
  ASSERT_TRUE(Settled());  // a reload that is still owed would fall into the set-up's restart
  // An administrator wants nobody to fetch mail by POP3 without TLS.
  Sh(R"(printf 'service pop3-login {\n inet_listener pop3 {\n port = 0\n }\n}\n' >>/etc/dovecot/local.conf)");
  for (const char* user : {"ida", "una"}) AddUser(user, "");
  // Each user leaves one letter in the queue. Then one of them is suspended and one deleted, so
  // that the hand-over has to choose among the three.
  Sh("for user in bob ida una; do echo | runuser -u $user -- sendmail -odq $user@queued.example; done");
  Must("user.suspend elid=ida");
  Must("user.delete elid=una");
  // A warning delay of one second makes the forced run write its notices at once; an error in the
  // texts for them would show up in the panic log. The setting is taken out again right away.
  Sh("echo 'delay_warning = 1s' >>/etc/exim4/local.conf; exim4 -qff; sed -i '$d' /etc/exim4/local.conf");
  EXPECT_EQ(Sh("cat /var/log/exim4/paniclog 2>/dev/null | grep -E 'expand|no recipients'; true"), "");
  // Removing Exim saves what is still to be delivered, and that is just the letter of the user who
  // is still active.
  Software("-exim");
  EXPECT_EQ(Sh("cat var/mailqueue/*.envelope | grep queued.example"), "bob@queued.example\n")
      << "the others' may be spam";
  Software("+exim");
  // Sent to the alias and received by the box: the tables of the new installation have the domain,
  // the box and its alias again.
  EXPECT_TRUE(Arrives("info@moved.example", "ann@moved.example", "moved"));
}

}  // namespace mailkit
