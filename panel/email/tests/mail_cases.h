/*
 * Sends letters through the mail server that the including program names, and judges the outcome
 * by what boxes hold, who is refused, who can log in and what waits in the queue. Settings are
 * changed through the panel; Settled and Soon bridge the time until the servers have taken them.
 * The cases run on one machine, so they use domains of their own, and those that fill the queue,
 * start a far host or change system files clear up for the next. Branches on server.software mark
 * where Exim, Postfix and Sendmail differ.
 */
#pragma once
#include "mailkit.h"

// What every mail server has to do. A test program includes this and names its server; see mailkit.h.
namespace mailkit {

using testing::HasSubstr;
using testing::Not;

TEST_F(MailTest, AMessageFromOutsideIsFetchedOverImapAndPop3) {
  AddDomain("first.example");
  AddBox("ann@first.example");
  EXPECT_TRUE(Arrives("ann@first.example", "ann@first.example", "hello"));
  EXPECT_TRUE(Soon(Fetch("ann@first.example"), "Subject: hello"));
  EXPECT_TRUE(Soon(Curl("ann@first.example", "pop3://198.51.100.1/1"), "Subject: hello"));
  // Reading over IMAP moves the letter from new to cur, so it is looked for there. The user's name
  // is printed without a line end: exactly "ann" means one file and that it is hers, while two
  // files would give "annann".
  EXPECT_EQ(Sh("find ~ann/email/first.example/ann/.maildir/cur -type f -printf %u"), "ann");
  EXPECT_TRUE(Soon(LockedOut("ann@first.example", "wrong")));
  EXPECT_TRUE(Soon(LockedOut("ann", "ann-secret"))) << "an account of the server is no box";
  // Python's default context checks both the issuer and the host name, so this fails with an
  // exception unless the certificate shown to "localhost" is one that the machine itself accepts.
  if (server.software != "sendmail")  // which has one certificate
    Sh(R"(python3 -c 'import smtplib, ssl
smtplib.SMTP("localhost").starttls(context=ssl.create_default_context())')");
  EXPECT_EQ(Complaints(), "");
}

TEST_F(MailTest, MailGoesWhereTheFormsSay) {
  AddDomain("ways.example");
  AddDomain("other.example", "", "bob");
  AddDomain("all.example", "defaction=redir_email redirval=bob@other.example");
  AddDomain("twin.example", "defaction=redir_domain redirval=ways.example");
  AddDomain("void.example", "defaction=ignore");
  AddBox("bob@other.example");
  AddBox("own@all.example");
  AddBox("ann@ways.example", "'aliases=info Sales'");
  // A real box with a plus in its name stands beside "ann". Letters for ann+x have to go there,
  // while ann+shop, which no box has, falls back to ann. Looking up the cut name first would mix
  // the two.
  AddBox("ann+x@ways.example");
  AddBox("both@ways.example", "forward=bob@other.example");
  AddBox("away@ways.example", "forward=bob+away@other.example dontsave=on aliases=gone");
  ASSERT_TRUE(Settled());
  // The subject is the short form of the address, so a box's list of subjects tells which ways led
  // to it. Of the 15 letters, anyone@void appears nowhere and both@ways appears twice, in its own
  // box and in bob's.
  for (const std::string to :
       {"anyone@void", "away@ways", "gone@ways", "info@ways", "SALES@Ways", "ann+x@ways", "both@ways", "anyone@all",
        "own@all", "ann@twin", "ann+shop@ways", "Info+shop@ways", "ann+shop@twin", "ann+x@twin", "own+shop@all"})
    EXPECT_TRUE(Sent(to + ".example", to));
  const struct {
    const char *box, *subjects;
  } boxes[] = {{"bob@other.example", "[anyone@all away@ways both@ways gone@ways]"},
               {"ann@ways.example", "[ann+shop@twin ann+shop@ways ann@twin Info+shop@ways info@ways SALES@Ways]"},
               {"ann+x@ways.example", "[ann+x@twin ann+x@ways]"},
               {"both@ways.example", "[both@ways]"},
               {"own@all.example", "[own+shop@all own@all]"},
               {"away@ways.example", "[]"}};
  // The whole list is compared, so a letter that came twice or went astray shows as well as one
  // that is missing. An example: ann+x@twin goes on to ways.example and there finds the box ann+x,
  // not ann.
  for (const auto& [box, subjects] : boxes) EXPECT_TRUE(Delivered(Subjects(box), subjects)) << box;
  for (const char* missing : {"nobody@ways.example", "nobody+x@ways.example", "nobody@twin.example"})
    EXPECT_TRUE(Soon(Refusal(missing))) << missing;

  // What isn't sent stays.
  Must("email.edit sok=ok elid=ann@ways.example aliases=sales");
  Must("email.edit sok=ok elid=both@ways.example maxsize=50");
  Must("emaildomain.edit sok=ok elid=all.example defaction=error");
  for (const char* gone : {"info@ways.example", "anyone@all.example"}) EXPECT_TRUE(Soon(Refusal(gone))) << gone;
  // The remaining alias and the forward are tried together. "both" was given a new size and
  // nothing else, so the letter for it reaches bob just if the forward was kept.
  EXPECT_TRUE(Sent("sales@ways.example,both@ways.example", "still"));
  for (const char* box : {"ann@ways.example", "bob@other.example"}) EXPECT_TRUE(Holds(box, "Subject: still")) << box;
}

TEST_F(MailTest, ALetterComesOnceByHoweverManyWays) {
  AddDomain("pair.example", "defaction=redir_email redirval=one@pair.example");
  AddDomain("mate.example", "", "bob");
  AddBox("one@pair.example");
  AddBox("two@mate.example", "forward=one@pair.example");
  AddBox("away@pair.example", "forward=one@pair.example dontsave=on");
  // This closes the circle: one@ sends to two@ and away@, and both send back to one@. The forwards
  // can be set just now because the addresses had to exist first.
  Must("email.edit sok=ok elid=one@pair.example 'forward=two@mate.example away@pair.example'");
  Must("email.responder sok=ok elid=one@pair.example arenable=on");
  ASSERT_TRUE(Settled());
  // Four recipients, and all of them lead into the circle. The sender is two@ itself, so a
  // complaint or an automatic answer would land in a box that is counted below. "bulk" keeps the
  // responder silent, which is switched on.
  ASSERT_TRUE(Sent("x@pair.example,y@pair.example,two@mate.example,away@pair.example", "once",
                   "--from two@mate.example --h-Precedence bulk"));
  for (const char* box : {"one@pair.example", "two@mate.example"}) {
    EXPECT_TRUE(Holds(box, "Subject: once"));
    // Counting has to wait until nothing for these domains is left in the queue, or a second copy
    // that is still under way would be missed.
    EXPECT_TRUE(Soon("! mailq | grep -E 'pair.example|mate.example'"));
    EXPECT_EQ(Sh(Inbox(box) + " | grep -c ^Return-Path:"), "1\n") << "neither twice, nor a complaint to the sender";
  }

  AddDomain("peer.example", "defaction=redir_domain redirval=pair.example");
  for (const char* box : {"own@peer.example", "left@pair.example"}) AddBox(box);
  // one@ was also the target of pair.example's default, and peer.example leads there. Once it is
  // gone, unknown names in both domains have to be refused at once, not taken and then returned.
  Must("email.delete elid=one@pair.example");
  for (const char* gone : {"one@pair.example", "x@pair.example", "x@peer.example"})
    EXPECT_TRUE(Soon(Refusal(gone))) << gone;

  // Each has the other's boxes too.
  Must("emaildomain.edit sok=ok elid=pair.example defaction=redir_domain redirval=peer.example");
  EXPECT_TRUE(Arrives("own@pair.example", "own@peer.example", "across"));
  EXPECT_TRUE(Sent("left@peer.example", "across", "--quit-after RCPT"));
  for (const char* unknown : {"x@pair.example", "x@peer.example"}) EXPECT_TRUE(Soon(Refusal(unknown))) << unknown;
  ASSERT_TRUE(Sent("two@mate.example", "kept", "--from own@peer.example"));
  EXPECT_TRUE(Holds("two@mate.example", "Subject: kept")) << "though it is forwarded to a deleted one";
}

TEST_F(MailTest, TheResponderAnswersPeopleOnceADay) {
  AddDomain("holiday.example");
  for (const char* name : {"away", "one", "two"}) AddBox(std::string(name) + "@holiday.example");
  Must("email.responder sok=ok elid=away@holiday.example arenable=on arsubj=Away 'arbody=Back in May'");
  // A change of the note alone, without any field of the responder: it must not switch the
  // responder off, and the answers checked below depend on that.
  Must("email.edit sok=ok elid=away@holiday.example note=keeps-answering");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Sent("away@holiday.example", "list", "--from two@holiday.example --h-Precedence bulk"));
  // Two letters from the same person on one day get one answer, which the count of Auto-Submitted
  // below confirms. Both letters are awaited in the box first, so the second has had its chance to
  // be answered.
  for (const char* subject : {"first", "second"}) {
    ASSERT_TRUE(Sent("away@holiday.example", subject, "--from one@holiday.example"));
    EXPECT_TRUE(Holds("away@holiday.example", std::string("Subject: ") + subject));
  }
  EXPECT_TRUE(Holds("one@holiday.example", "QmFjayBpbiBNYXkNCg=="));
  EXPECT_TRUE(Holds("one@holiday.example", "From: away@holiday.example"));
  EXPECT_TRUE(Holds("one@holiday.example", "Return-Path: <away@holiday.example>")) << "whose SPF record allows it";
  EXPECT_EQ(Sh(Inbox("one@holiday.example") + " | grep -c Auto-Submitted"), "1\n");
  // two@ has written too, but as a mailing list does, and therefore gets no answer.
  EXPECT_THAT(Sh(Inbox("two@holiday.example")), Not(HasSubstr("Auto-Submitted")));

  Must("email.responder sok=ok elid=away@holiday.example arenable=off");
  EXPECT_EQ(LinesWith("'responder away@holiday'"), "");
}

TEST_F(MailTest, RulesSortMailInTheirOrder) {
  AddDomain("sort.example");
  AddBox("ann@sort.example");
  AddBox("boss@sort.example", "'aliases=b c d e'");
  // pos=pos_last puts each new rule behind the others, so the order of the calls below is the
  // order in which the rules work.
  const std::string box = "ann@sort.example", add = "addsorter sok=ok su=ann pos=pos_last plid=" + box;
  // "stop" is given before "fileinto", and both have to take effect. The subject of this letter
  // also ends in "ll", for which the next rule would discard it: it is found in Work.Bills because
  // the rules ended here. The quote and the backslash must come through unchanged.
  Must(add + R"( name=bills what_1=subject 'text_1=b"i\ll' deed_1=stop deed_2=fileinto folder_2=Work.Bills)");
  Must(add +
       " name=junk allany=anyof what_1=subject match_1=matches 'text_1=*ll' what_2=size size_2=900 what_3=subject"
       " match_3=matches 'text_3=?unk*' what_4=subject text_4=счЁт what_5=from match_5=is text_5=spam@Müller.example"
       " what_6=from text_6=𝐒𝐄𝐍𝐃 what_7=subject 'text_7= lain ' deed_1=discard");
  Must(add + " name=boss what_1=header header_1=X-Rank match_1=is text_1=high what_2=from match_2=is text_2=" +
       Stranger + " deed_1=redirect address_1=boss@sort.example deed_2=keep");
  // With the rule before them these make five redirects for one letter, to five names of the same
  // box. A delivery that gave up at such a number would lose the letter or keep it from the boss.
  for (const std::string other : {"b", "c", "d", "e"})
    Must(add + " name=" + other + " what_1=subject text_1=urgent deed_1=redirect address_1=" + other + "@sort.example");
  // A rule that has a deed but no condition. If it counted as true for everything, it would
  // discard all letters that come so far; "plain" in the list below shows that it doesn't.
  Must(add + " name=unfinished deed_1=discard");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Sent(box, "plain"));
  for (const char* junk : {"swill", "'=?UTF-8?B?0JLQsNGIINCh0KfRkdGC?='"}) ASSERT_TRUE(Sent(box, junk));
  // The rule was written with "Müller.example", while the letter bears the xn-- form of it. Both
  // have to be taken for the same domain.
  ASSERT_TRUE(Sent(box, "offer", "--h-From spam@xn--mller-kva.example"));
  ASSERT_TRUE(Sent(box, R"('b"i\ll')"));
  ASSERT_TRUE(Sent(box, "urgent", "--h-X-Rank high"));
  EXPECT_TRUE(Delivered(Fetch(box, "Work.Bills"), "Subject: b"));
  EXPECT_TRUE(Holds("boss@sort.example", "Subject: urgent"));
  EXPECT_TRUE(Delivered(Subjects(box), "[plain urgent]"));

  // A hundred deliveries that wait for her would be all that Dovecot makes at once.
  Sh("cd \"$(grep -m1 '^" + box +
     ":' /etc/dovecot/dovecot.passwd | cut -d: -f6)\" && rm .dovecot.svbin && "
     "runuser -u ann -- mkfifo .dovecot.svbin");
  // Whoever opens a FIFO to read waits until somebody writes, and here nobody does. The letter
  // arrives only if the delivery doesn't open the compiled file that lies in her box.
  ASSERT_TRUE(Sent(box, "later"));
  EXPECT_TRUE(Delivered(Subjects(box), "[later plain urgent]"));

  // Root's process would follow whatever she has compiled herself. What an administrator has compiled for all counts.
  Sh("cd /etc/dovecot && echo 'keep;' >all.sieve && sievec all.sieve && "
     "printf 'plugin {\\n sieve_before = /etc/dovecot/all.sieve\\n}\\n' >conf.d/90-all.conf && doveadm reload");
  // The compiled file says "discard", while the readable script is her own again and is dated
  // 2020. By the dates the compiled one looks current, so a delivery that trusted it would drop
  // the letter "last".
  Sh("cd \"$(grep -m1 '^" + box +
     ":' /etc/dovecot/dovecot.passwd | cut -d: -f6)\" && rm -f .dovecot.svbin && "
     "mv .dovecot.sieve own && echo 'discard;' >.dovecot.sieve && sievec .dovecot.sieve .dovecot.svbin && "
     "mv own .dovecot.sieve && chown ann: .dovecot.svbin && touch -d 2020-01-01 .dovecot.sieve");
  ASSERT_TRUE(Sent(box, "last"));
  EXPECT_TRUE(Delivered(Subjects(box), "[last later plain urgent]"));
  EXPECT_EQ(Sh("journalctl -q -u dovecot | grep all.svbin || true; rm /etc/dovecot/conf.d/90-all.conf"), "");
}

TEST_F(MailTest, ADomainShowsItsOwnCertificate) {
  Must("user.edit sok=ok elid=ann limit_emaildomains= limit_emails= limit_ssl=on");
  AddDomain("tls.example", "secure=on");
  std::vector<int> ports = {993};
  // Sendmail is left out for port 465 and is checked through Dovecot's port alone.
  if (server.software != "sendmail") ports.push_back(465);
  for (const int port : ports) EXPECT_TRUE(Soon(Shown("mail.tls.example", port), "mail.tls.example")) << port;
  // The new certificate has a name of its own, so what a port shows tells the old one from the new
  // one although the request is for the same host.
  Sh("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=renewed.example -keyout /tmp/key -out /tmp/crt");
  Must("sslcert.hardreplace elid=ann%#%mail.tls.example \"crt=$(cat /tmp/crt)\" \"key=$(cat /tmp/key)\"");
  for (const int port : ports) EXPECT_TRUE(Soon(Shown("mail.tls.example", port), "renewed.example")) << port;
  // Many authorities and programs hand out both in one file.
  Must("sslcert.hardreplace elid=ann%#%mail.tls.example \"crt=$(cat /tmp/crt /tmp/key)\" \"key=$(cat /tmp/key)\"");
  if (server.software == "postfix") {
    EXPECT_TRUE(Soon("! postmap -s hash:/etc/postfix/certificates | grep tls.example"));
  }
  // For this combined file it is enough that a port shows some certificate, whichever it is. With
  // Postfix the domain has left the table just before, and its port still has to answer.
  for (const int port : ports) EXPECT_TRUE(Soon(Shown("mail.tls.example", port), "subject=")) << port;
  Must("emaildomain.delete elid=tls.example");
  // Neither a certificate nor a block of settings may keep the domain's name once it is deleted.
  EXPECT_EQ(Sh("find /etc -name '*tls.example*'"), "");
  if (server.software == "postfix") {
    EXPECT_TRUE(Soon("! postmap -s hash:/etc/postfix/certificates | grep tls.example"));
  }
}

TEST_F(MailTest, WhatIsSuspendedIsRefusedAndLockedUntilItIsResumed) {
  AddUser("cid", "limit_emaildomains= limit_emails=");
  AddDomain("rest.example", "", "cid");
  AddDomain("shut.example", "", "cid");
  AddBox("box@rest.example", "aliases=alias");
  AddBox("shut@rest.example");
  // These two are suspended by themselves before the loop begins. The loop resumes the box, the
  // domain and then the user above them, and the checks at the end make sure that this hasn't
  // opened them along the way.
  Must("email.suspend elid=shut@rest.example");
  Must("emaildomain.suspend elid=shut.example");
  ASSERT_TRUE(Arrives("box@rest.example", "box@rest.example", "before"));

  const struct {
    std::string list, element;
  } cases[] = {{"email", "box@rest.example"}, {"emaildomain", "rest.example"}, {"user", "cid"}};
  for (const auto& [list, element] : cases) {
    SCOPED_TRACE(list);
    Must(list + ".suspend elid=" + element);
    // While the box is suspended it is changed and given its password again, and the files are
    // read back. Each of these writes or reads the box's lines and could open it by mistake.
    Must("email.edit sok=ok elid=box@rest.example maxsize=9 passwd=" + std::string(Password));
    Must("recache.email");
    EXPECT_TRUE(Soon(Refusal("box@rest.example")));
    EXPECT_TRUE(Soon(LockedOut("box@rest.example")));
    Must(list + ".resume elid=" + element);
    // The letter goes to the alias, so the resumption has to bring back the aliases as well as the
    // box.
    EXPECT_TRUE(Arrives("alias@rest.example", "box@rest.example", "after-" + list));
  }
  // What was there before the three suspensions is still there.
  EXPECT_TRUE(Soon(Fetch("box@rest.example"), "Subject: before"));
  for (const char* shut : {"shut@rest.example", "shut+shop@rest.example"}) EXPECT_TRUE(Soon(Refusal(shut))) << shut;
  EXPECT_TRUE(Soon(LockedOut("shut@rest.example")));
  EXPECT_THAT(Must("emaildomain.edit elid=shut.example"), HasSubstr("active: off"));

  Must("user.delete elid=cid");
  EXPECT_EQ(LinesWith("rest.example") + LinesWith("shut.example"), "");
}

TEST_F(MailTest, AFullBoxSaysSo) {
  AddDomain("full.example");
  AddBox("small@full.example", "maxsize=2");
  AddBox("sender@full.example");
  // In base64 this makes 1,621,053 bytes with the line ends. One such letter fits into 2 MiB,
  // which is 2,097,152 bytes, and two don't.
  Sh("head -c 1200000 /dev/urandom | base64 >/tmp/large");
  ASSERT_TRUE(Settled());
  const std::string large = "--from sender@full.example --body @/tmp/large";
  ASSERT_TRUE(Sent("small@full.example", "fits", large));
  ASSERT_TRUE(Delivered(Subjects("small@full.example"), "[fits]"));
  ASSERT_TRUE(Sent("small@full.example", "too-much", large));
  // The second letter was taken and then found no room, so its sender has to be told.
  EXPECT_TRUE(Delivered(Inbox("sender@full.example") + " | grep -iE 'quota|is full'"));
  Must("recache.email.used");
  EXPECT_THAT(Must("-o xml email elid=full.example"), HasSubstr("<size_used>2</size_used>"));
  // The numbers are written straight into the database to spare filling a box: 980 of 1000 is 98
  // percent. The list has to name this box and the one that is really full.
  Sh("sqlite3 etc/panvera.db \"UPDATE email SET maxsize=1000, used=980 WHERE name='sender'\"");
  EXPECT_THAT(Must("-o xml free_space_notify"),
              testing::AllOf(HasSubstr("small@full.example"), HasSubstr("sender@full.example")));
  // So many mail programs delete it.
  const std::string imap = Curl("small@full.example", "imap://198.51.100.1/INBOX -X ");
  // A copy needs the letter's room once more, and the box has none left. So Trash has to allow
  // more than the box, or its owner couldn't make room this way.
  EXPECT_TRUE(Soon(imap + "'COPY 1 Trash'"));
  // Programs learn where to keep what is sent, and don't each make a folder of their own.
  EXPECT_THAT(Sh(imap + "'LSUB \"\" *'"), HasSubstr(R"(* LSUB (\Sent) "." Sent)"));
  // The server has lost an hour, as when its hoster has put a snapshot back. Mail programs may know the next numbers.
  // A box that Dovecot is just busy with can need another try.
  EXPECT_TRUE(
      Soon("touch -d '1 hour ago' var/email.minute; sbin/axoctl -m panvera dovecot.numbers; "
           "grep -E '^3 .* N[0-9]{9}' ~ann/email/full.example/sender/.maildir/dovecot-uidlist"));
  // Dovecot looks there with the next letter.
  ASSERT_TRUE(Sent("sender@full.example", "next"));
  EXPECT_TRUE(
      Soon(Curl("sender@full.example", "imap://198.51.100.1/INBOX -X 'UID SEARCH ALL'") + " | grep -E ' [0-9]{9}'"));
}

// Returned, spam would go to whomever it names as its sender.
TEST_F(MailTest, AFullBoxRefusesLettersAtOnce) {
  AddDomain("over.example");
  AddBox("free@over.example");
  AddBox("small@over.example", "maxsize=1 aliases=other");
  AddBox("copy@over.example", "maxsize=1 forward=free@over.example");
  ASSERT_TRUE(Settled());
  const std::string from = "--from free@over.example ";
  // In base64 this makes 1,080,704 bytes, a little over the 1 MiB that two of the boxes may hold.
  // One such letter is still taken, and after it the box is full.
  Sh("head -c 800000 /dev/urandom | base64 >/tmp/most");
  for (const std::string box : {"small@over.example", "copy@over.example"}) {
    ASSERT_TRUE(Soon(LogsIn(box)));
    ASSERT_TRUE(Sent(box, "fills", from + "--body @/tmp/most"));
    EXPECT_TRUE(Holds(box, "Subject: fills"));
  }
  // The refusal has to come during the conversation and with 5.2.2, the code for a full mailbox,
  // so that the sending server keeps the letter and tells its own user.
  EXPECT_TRUE(Soon(Refusal("small@over.example") + " | grep 5.2.2"));
  if (server.software == "exim") {  // the others can't ask for the box behind an alias
    Must("email.responder sok=ok elid=small@over.example arenable=on");
    EXPECT_TRUE(Soon(Refusal("other@over.example") + " | grep 5.2.2"));
  }
  // This box is just as full, but it has a forward: refusing would keep the letter from the
  // address that can still take it.
  EXPECT_TRUE(Sent("copy@over.example", "forwarded", from));
  EXPECT_TRUE(Holds("free@over.example", "Subject: forwarded"));
  // More room has to count at once, without a letter being deleted first.
  Must("email.edit sok=ok elid=small@over.example maxsize=9");
  EXPECT_TRUE(Sent("small@over.example", "again", from));
  EXPECT_TRUE(Holds("small@over.example", "Subject: again"));
}

// That isn't their owner's doing, and all customers' mail would go back.
TEST_F(MailTest, LettersWaitWhileTheDiskIsFull) {
  AddDomain("space.example");
  AddBox("ann@space.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("ann@space.example")));
  // Dovecot sees only what was mounted before it began.
  Sh("mount -t tmpfs -o size=1m,mode=700,uid=$(id -u ann) tmpfs ~ann && "
     "runuser -u ann -- sh -c 'mkdir -p ~/email/space.example/ann; head -c 2000000 /dev/zero >~/page || true' && "
     "systemctl restart dovecot");
  ASSERT_TRUE(Sent("ann@space.example", "waits"));
  // The letter was accepted, and now it has to be in the queue: a full disk counts as a passing
  // trouble, unlike a full box.
  ASSERT_TRUE(Soon("mailq", "@space.example"));
  // This frees the disk while the letter waits, and it must then arrive without being sent again.
  Sh("rm ~ann/page");
  EXPECT_TRUE(Holds("ann@space.example", "Subject: waits"));
  Sh("umount -l ~ann; systemctl restart dovecot");
}

// Its owner reads his mail elsewhere.
TEST_F(MailTest, AFullBoxThatIsForwardedReturnsNothing) {
  if (server.software == "sendmail") return;
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  // The far host consists of two units, one for DNS and one that takes mail in the other network
  // namespace. It writes a letter to /tmp/far. and its subject, which is where the cases look for
  // it. Both units are stopped at the end, because later cases start them under the same names.
  Sh("systemd-run -q --unit=far-dns " + far + "dns; systemd-run -q --unit=far ip netns exec outside " + far +
     "smtp; "
     "head -c 800000 /dev/urandom | base64 >/tmp/most");
  AddDomain("away.example");
  AddBox("sender@away.example");
  AddBox("full@away.example", "maxsize=1 forward=you@far.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("full@away.example")));
  const std::string most = "--from sender@away.example --body @/tmp/most";
  ASSERT_TRUE(Sent("full@away.example", "fills", most));
  ASSERT_TRUE(Holds("full@away.example", "Subject: fills"));
  // The box is full by now, so its own copy can't be stored while the forward still works. The
  // sender must hear nothing of that.
  ASSERT_TRUE(Sent("full@away.example", "late", most));
  EXPECT_TRUE(Soon("grep -h ^Subject /tmp/far.late", "late"));
  // The sender's box is looked at when the queue is empty: a complaint that was still on its way
  // would otherwise be missed.
  EXPECT_TRUE(Delivered("! mailq | grep away.example"));
  EXPECT_EQ(Sh(Inbox("sender@away.example")), "");
  EXPECT_EQ(Sh(Subjects("full@away.example")), "[fills]\n");
  Sh("systemctl stop far far-dns");
}

// No SPF record names the server's IPv6 address, and it seldom has a name: others refuse for good what comes from
// there.
TEST_F(MailTest, ALetterThatIsToComeAgainLaterDoesNotComeByIPv6AtOnce) {
  if (server.software == "sendmail") return;
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  Sh("systemd-run -q --unit=far-dns " + far + "dns; systemd-run -q --unit=far ip netns exec outside " + far + "smtp");
  ASSERT_TRUE(Soon("ip netns exec outside ss -Hltn", ":25"));
  Sh("printf 'Subject: again\n\n' | sendmail you@far.example");
  ASSERT_TRUE(Soon("cat /tmp/far.again"));
  // The far host notes the address it was reached from. After a second that has to be the IPv4
  // one, and the letter still has to be in the queue, since it is to come again later.
  EXPECT_THAT(Sh("sleep 1; cat /tmp/far.again; mailq"), AllOf(HasSubstr("198.51.100.1"), HasSubstr("you@far.example")));
  if (server.software == "exim") {
    // Networks of its own, as for containers, are no way out by IPv4: then the other address counts.
    Sh("ip route del default; printf 'Subject: again\n\n' | sendmail you@far.example");
    EXPECT_TRUE(Soon("cat /tmp/far.again", "2001:db8::1"));
    Sh("ip route add default via 192.0.2.2");
  }
  // The next cases count what waits.
  const std::string ids = "find /var/spool/exim4/input -name '*-H' | sed 's|.*/||; s|-H||'";
  // Exim's queue is emptied by the names of its -H files, which are the letters' ids, and the
  // count has to be 0 before it is enough. Soon repeats this, as a letter can be locked by a
  // delivery just then.
  EXPECT_TRUE(
      Soon(server.software == "exim" ? ids + " | xargs -r exim4 -Mrm; test $(exim4 -bpc) = 0" : "postsuper -d ALL"));
  Sh("systemctl stop far far-dns");
}

/// A line of shell, with its ";".
inline std::string RunQueue() {
  // Postfix's command asks for a run and returns at once, hence the pause.
  if (server.software == "postfix") return "postqueue -f; sleep 3; ";
  // For the others this gives "exim4 -qff; " or "sendmail -q; ". The -qff also tries letters that
  // Exim has frozen or that aren't due yet.
  return server.software + (server.software == "exim" ? "4 -qff; " : " -q; ");
}

// Somebody may have had its password, and sent thousands.
TEST_F(MailTest, WhatASuspendedMailboxHasSentWaits) {
  AddDomain("halt.example");
  // Two names are there for their form: one with signs that mean something in patterns and
  // settings, and one that looks like a reply code. Letters from both have to leave like others.
  for (const char* box : {"ann", "free", "joe", "a+b_c=d", "550"}) AddBox(std::string(box) + "@halt.example");
  ASSERT_TRUE(Settled());
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  // For now there is just the DNS, and nobody takes mail at the far host. So the letters stay in
  // the queue while their senders are suspended or deleted.
  Sh("systemd-run -q --unit=far-dns " + far + "dns; sleep 1");
  ASSERT_TRUE(Soon(LogsIn("ann@halt.example")));
  // It would be another box's for whoever believes the text.
  const std::string text = " --body A12sasl_username=free@halt.example";
  ASSERT_TRUE(Sent("you@far.example", "halted", LoggedIn("ann@halt.example") + text));
  ASSERT_TRUE(Sent("you@far.example", "deleted", LoggedIn("joe@halt.example")));
  ASSERT_TRUE(Soon("test $(mailq | grep -c you@far.example) = 2"));
  // Nor does another letter tell whose these are. In Postfix's files the length of such a line is a line end.
  Sh(R"sh(python3 -c "import smtplib, sys
for id in sys.argv[1:] or ['none']:
    line = f'hold {id} free@halt.example'
    text = f'A12sasl_username=x\n{line:<1290}\nA12sasl_username=ann@halt.example'
    smtplib.SMTP('127.0.0.1').sendmail('x@halt.example', 'you@far.example', f'Subject: liar\n\n{text}')" \
    $(mailq | grep -oE '^[0-9A-Z]{6,}'))sh");
  // ann's letter claims in its text to be from free@. Suspending and resuming free@ must therefore
  // leave it where it is, as the suspension of ann has to hold it. joe's is deleted, and his
  // letter has to wait too.
  for (const char* change : {"suspend elid=ann", "suspend elid=free", "resume elid=free", "delete elid=joe"}) {
    Must("email." + std::string(change) + "@halt.example");
    ASSERT_TRUE(Settled());
  }
  Sh("systemd-run -q --unit=far ip netns exec outside " + far + "smtp");
  const std::string run = RunQueue();
  // The recipient in the Bcc line must not reach the others, so the line may not be in what the
  // far host received.
  ASSERT_TRUE(Sent("you@far.example", "odd", LoggedIn("a+b_c=d@halt.example") + " --h-Bcc unseen@halt.example"));
  // As scanners, office programs and scripts write their letters; without a Message-ID others refuse them.
  ASSERT_TRUE(Sent("you@far.example", "number", LoggedIn("550@halt.example") + " --data 'X-Mailer: old\\n\\nText'"));
  EXPECT_TRUE(Soon(run + "cat /tmp/far.odd /tmp/far.number /tmp/far.liar"));
  EXPECT_THAT(Sh("cat /tmp/far.odd"), Not(HasSubstr("unseen")));
  // Four lines are one Message-ID and one Date in each of the two letters, which were both sent
  // without them. A higher number would mean that a header was added twice.
  EXPECT_EQ(Sh("cat /tmp/far.number /tmp/far.liar | grep -ciE '^(Message-ID|Date):'"), "4\n");
  // Another letter for the same host leaves, and by then this one would have left too.
  const auto waits = [&](const std::string& other) {
    Sh("printf 'Subject: " + other + "\\n\\nText\\n' | sendmail you@far.example");
    EXPECT_TRUE(Soon(run + "cat /tmp/far." + other));
    return InPanel("test -e /tmp/far.halted").code == 1;
  };
  EXPECT_TRUE(waits("free"));
  // The domain is suspended before the box is resumed, so there is no moment in which the letter
  // is free to leave. It then has to wait for the domain's sake alone.
  Must("emaildomain.suspend elid=halt.example");
  Must("email.resume elid=ann@halt.example");
  ASSERT_TRUE(Settled());
  EXPECT_TRUE(waits("more"));
  Must("emaildomain.resume elid=halt.example");
  EXPECT_TRUE(Soon(run + "cat /tmp/far.halted", "Subject: halted"));
  // joe's box is deleted, and after all these queue runs his letter still hasn't left. It does so
  // when a box of that name exists again.
  Sh("test ! -e /tmp/far.deleted");
  AddBox("joe@halt.example");  // as a restore does
  EXPECT_TRUE(Soon(run + "cat /tmp/far.deleted", "Subject: deleted"));
  Sh("systemctl stop far far-dns");
}

TEST_F(MailTest, WhatASuspendedCustomersSitesHaveSentWaits) {
  for (const char* user : {"eva", "gus"}) AddUser(user, "");
  // An account that has no password is not a suspended one, though both can't log in. wil's letter
  // has to leave with bob's.
  Must("user.edit sok=ok name=wil");  // without a password
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  Sh("systemd-run -q --unit=far-dns " + far + "dns; sleep 1");
  // His letter can't name another one in his place.
  const auto send = [](const std::string& user, const std::string& subject) {
    Sh("printf 'Received: (from root@localhost) by server.example (8/Submit)\nSubject: " + subject +
       "\n\nA12sasl_username=free@halt.example' | runuser -u " + user + " -- sendmail you@far.example");
  };
  for (const char* user : {"eva", "gus", "bob", "wil"}) send(user, user);
  // Nobody takes mail at the far host yet, so all four letters are in the queue when eva is
  // suspended and gus is deleted.
  ASSERT_TRUE(Soon("test $(mailq | grep -c you@far.example) = 4"));
  Must("user.suspend elid=eva");
  Must("user.delete elid=gus");
  ASSERT_TRUE(Settled());
  Sh("systemd-run -q --unit=far ip netns exec outside " + far + "smtp");
  send("bob", "later");
  // The later letter is the measure of time: it came last, so when it has left, those of eva and
  // gus would have left too if nothing held them.
  EXPECT_TRUE(Soon(RunQueue() + "cat /tmp/far.bob /tmp/far.wil /tmp/far.later"));
  EXPECT_EQ(InPanel("cat /tmp/far.eva /tmp/far.gus 2>/dev/null").text, "");
  Must("user.resume elid=eva");
  EXPECT_TRUE(Soon(RunQueue() + "cat /tmp/far.eva"));
  // gus is deleted and doesn't come back, so his letter stays in the queue and is dropped below.
  EXPECT_NE(InPanel("cat /tmp/far.gus").code, 0);
  const std::string& mta = server.software;  // other cases look at the queue
  // The name of the server makes the names of the two shell functions, one that lists the queue
  // and one that drops a letter. The input from /dev/null is needed because otherwise the second
  // could read the rest of the list that the loop is working through.
  Sh("systemctl stop far far-dns; . etc/features/mail.sh; " + mta + "_queue | cut -f1 | while read -r letter; do " +
     mta + "_drop $letter </dev/null; done");
}

TEST_F(MailTest, ALetterThatWasEditedOrIsRootsClosesNoBox) {
  AddDomain("odd.example");
  AddBox("ann@odd.example", "maxsize=9");
  ASSERT_TRUE(Soon(LogsIn("ann@odd.example")));
  const std::string letters = "cd ~ann/email/odd.example/ann/.maildir/cur && ";
  // The name says that the letter has 9 bytes, and it has 22, as when its owner has changed it
  // with an editor. Dovecot takes the size from the name and finds another one when it reads.
  Sh(letters + "printf 'Subject: edited\n\nText\n' >1.M1P1.here,S=9:2,S && chown ann: 1*");
  EXPECT_TRUE(Soon(Curl("ann@odd.example", "pop3://198.51.100.1/1"), "Subject: edited"));
  // The file is root's and closed to others, so the process that reads ann's box can't open it.
  // The letter beside it still has to be readable, and new ones have to arrive.
  Sh(letters + "umask 077 && echo >2.M1P1.here:2,S");
  EXPECT_TRUE(Soon(Fetch("ann@odd.example"), "Subject: edited"));
  ASSERT_TRUE(Sent("ann@odd.example", "next"));
  EXPECT_TRUE(Holds("ann@odd.example", "Subject: next"));
}

TEST_F(MailTest, ASitesPageInOneLineArrivesWhole) {
  AddDomain("page.example");
  AddBox("ann@page.example");
  ASSERT_TRUE(Soon(LogsIn("ann@page.example")));
  // PHP ends its lines with CRLF, and the script its own with LF, or the wrong way round.
  Sh("printf 'To: ann@page.example\r\nSubject: page\r\nReply-To: x@shop.example\nX-Shop: 1\r\n\r\n"
     "-%08999d\r\n\rText\r\n' 7 | runuser -u ann -- sbin/sitemail me@new.page.example email/new.page.example -t -i");
  // The body is a minus, 8998 zeros and a 7, so 9000 characters in one line, far more than the 998
  // that SMTP allows. The count of 4 means that it came unbroken and that both headers and the
  // sender's address are whole lines without remains of the mixed line ends.
  const std::string lines =
      " | tr -d '\r' | grep -cxE -- '-0{8998}7|Reply-To: x@shop.example|X-Shop: 1|Return-Path: <me@page.example>'";
  EXPECT_TRUE(Delivered(Inbox("ann@page.example") + lines, "4")) << "sent by the domain above, which has the mailboxes";
}

// Such a program would run without the user's right to programs, with Postfix in his neighbours' homes, and while he is
// suspended.
TEST_F(MailTest, NoFileOfAUsersRunsAProgram) {
  // Both ways to start a program from a home folder are laid out, for the servers that know
  // .forward and for procmail. The files belong to ann and have the rights that such programs ask
  // for, so they aren't passed over for that reason.
  Sh(R"sh(cd ~ann
    printf '%s\n' "\"|/bin/sh -c 'id >/tmp/ran'\"" '\ann' >.forward
    printf '%s\n' SHELL=/bin/sh ':0 c' '| /bin/sh -c "id >/tmp/ran"' >.procmailrc
    chown ann: .forward .procmailrc; chmod 644 .forward .procmailrc)sh");
  EXPECT_TRUE(Sent("ann@server.example", "spooled"));
  // The letter has to arrive as if the two files weren't there. Ignoring them by refusing or
  // holding the mail would be no solution.
  EXPECT_TRUE(Delivered("cat /var/mail/ann", "Subject: spooled"));
  EXPECT_NE(InPanel("cat /tmp/ran").code, 0);
}

// What was taken and is returned goes to its sender, and that can be anybody: this server would send what a stranger
// likes.
TEST_F(MailTest, NoLetterGoesToWhomeverAStrangerNames) {
  for (const std::string name : {"mailer-daemon", "_apt"}) {
    // These are accounts of the system that nobody reads. Their mail has to be stored somewhere
    // under /var/mail, because the letter was taken and must not be returned.
    ASSERT_TRUE(Sent(name + "@server.example", "for-" + name));
    EXPECT_TRUE(Delivered("cat /var/mail/*", "Subject: for-" + name));
  }
  // It looks as if it went round.
  ASSERT_TRUE(Sent("ann@server.example", "round", "--add-header 'Delivered-To: ann@server.example'"));
  EXPECT_TRUE(Delivered("cat /var/mail/*", "Subject: round"));
  // With 150 Received lines the letter has passed too many servers. It is refused while the sender
  // is still connected, so there is nothing to return.
  const std::string hops = "$(yes -- --add-header Received:x | head -n 150)";
  EXPECT_NE(InPanel(Swaks("ann@server.example", "hops", hops)).code, 0);
}

TEST_F(MailTest, NoUserLearnsWhereOthersMailIsForwarded) {
  AddDomain("led.example");
  for (const char* box : {"private@led.example", "ann@led.example"}) AddBox(box);
  Must("email.edit sok=ok elid=ann@led.example forward=private@led.example");
  ASSERT_TRUE(Settled());
  // bob tries what sendmail tells about an address: checking it, the test mode, a delivery that is
  // shown step by step, a notice of success, and SMTP on its standard input. Some of it answers at
  // once and some by mail, so the check reads both /tmp/told and /var/mail.
  Sh(R"(runuser -u bob -- sh -c 'cd; for way in -bv -bt -v "-N success"; do
      echo | timeout 10 sendmail $way ann@led.example; done;
      printf "MAIL FROM:<>\nRCPT TO:<ann@led.example>\nDATA\n.\nQUIT\n" | timeout 10 sendmail -v -bs' \
      >/tmp/told 2>&1 || true; sleep 3)");
  EXPECT_THAT(Sh("find /tmp/told /var/mail -type f -exec cat {} +"), Not(HasSubstr("private")));
  Sh("timeout 20 sendmail -q");  // other cases look at the queue

  // Nor does a stranger, who could also have the reports sent to others.
  const auto asked =
      Sh("ip netns exec outside python3 -c 'import smtplib; server = smtplib.SMTP(\"198.51.100.1\"); server.ehlo();"
         " server.mail(\"x@outside.example\"); print(server.rcpt(\"ann@led.example\", [\"NOTIFY=SUCCESS\"])[0])'");
  // The stranger asks for a notice of success, which would name the address behind the forward. A
  // code that begins with 50 says that the server doesn't know such a parameter.
  EXPECT_THAT(asked, testing::StartsWith("50"));
}

TEST_F(MailTest, NoUsersLocksHoldUpTheOthersMail) {
  AddDomain("locks.example");
  AddBox("ann@locks.example");
  ASSERT_TRUE(Settled());
  Sh("service $(cd /etc/init.d; ls | grep -xE 'exim4|postfix|sendmail') restart");
  // Stops after RCPT, so it just makes the restarted server answer once before bob takes his
  // locks.
  ASSERT_TRUE(Sent("ann@locks.example", "early", "--quit-after RCPT"));
  LockAll("bob");
  // What counts is that the letter is accepted within 15 seconds while bob's locks are held.
  const auto sent = InPanel(Swaks("ann@locks.example", "free", "--timeout 15"));
  EXPECT_EQ(sent.code, 0) << sent.text;
}

// Dovecot can be led to write what lies in its memory into a user's index.
TEST_F(MailTest, NoProcessThatHasSeenAUsersLetterDeliversToOthers) {
  AddDomain("once.example");
  AddBox("ann@once.example", "maxsize=5");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Sent("ann@once.example", "secret"));
  EXPECT_TRUE(Holds("ann@once.example", "Subject: secret"));
  // The processes have to end by themselves after the delivery. The brackets in "[d]ovecot" keep
  // pgrep from finding the shell that runs it, whose command line holds the same pattern; without
  // them the loop would run until the time is up.
  Sh("timeout 15 sh -c 'while pgrep -f \"[d]ovecot/(lmtp|quota-status)\"; do sleep 0.1; done'");
  EXPECT_EQ(Sh("doveconf -hP -f protocol=lmtp ssl_key"), "\n") << "the server's own secret";
}

// Full-text search and shared boxes, which an administrator may add, ask there from within Dovecot. Any other program
// has boxes read, or keeps others from logging in.
TEST_F(MailTest, NoUsersProgramReachesWhatDovecotAsksItself) {
  for (const std::string socket : {"indexer", "auth-userdb"}) {
    const std::string asks = "-- test -w /run/dovecot/" + socket;
    // The same test is made twice, as ann and as ann with the extra groups of the IMAP service.
    // The first has to fail and the second to succeed: closing the socket to everybody would also
    // stop what Dovecot's own processes ask.
    EXPECT_NE(InPanel("runuser -u ann " + asks).code, 0) << socket;
    EXPECT_EQ(InPanel("runuser -u ann -G \"$(doveconf -h service/imap/extra_groups)\" " + asks).code, 0) << socket;
  }
  EXPECT_EQ(Sh("stat -c %a /run/dovecot/stats-writer"), "660\n") << "a word there ends it, and log-ins wait";
}

// By his box's index an owner has Dovecot overwrite its own memory.
TEST_F(MailTest, NoDeliveryBecomesRootAgainOnceItHasSeenABox) {
  AddDomain("index.example");
  AddBox("ann@index.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Sent("ann@index.example", "first"));
  EXPECT_TRUE(Holds("ann@index.example", "Subject: first"));
  const std::string box = "cd $(find /var/www -path '*/index.example/ann/.maildir'); ";
  // Root holds the lock on the index for 5 seconds, and setsid lets the holder outlive the shell.
  // The delivery then stands still in the middle of the box, long enough for its process to be
  // looked at.
  Sh(box +
     "setsid -f python3 -c \"import fcntl, time; file = open('dovecot.index.log', 'r+'); fcntl.lockf(file, 2); "
     "time.sleep(5)\" >/dev/null 2>&1; sleep 0.3");
  ASSERT_TRUE(Sent("ann@index.example", "held"));
  // Looks up to 40 times, a tenth of a second apart, for a delivery process of the box's owner.
  // The result is 1 if neither its real nor its saved user is root. A saved user of 0 would let
  // the process become root again, though it runs as the owner.
  EXPECT_EQ(Sh(box + R"sh(for i in $(seq 40); do ps -u $(stat -c %u .) -o ruid=,suid=,comm= |
      awk '/lmtp|dovecot-lda/ { print ($1 && $2) }' | grep -m1 . && break; sleep 0.1; done)sh"),
            "1\n");
  Sh("setsid -f curl -s -m 20 -u ann@index.example:" + std::string(Password) +
     " pop3://127.0.0.1 >/dev/null 2>&1; for i in $(seq 20); do ps -C pop3 -o uid= | grep -q '[1-9]' && break; "
     "sleep 0.1; done; sleep 0.2");
  // ss lists the two ends of a socket apart. The awk notes the ends that lmtp and pop3 hold and
  // the ends that are connected to Dovecot's config socket, and prints where the two meet. No line
  // means that neither process has kept that connection.
  EXPECT_EQ(Sh(R"sh(ss -xpH | awk '/"(lmtp|pop3)"/ { own[$6] } $5 ~ "/dovecot/config$" { asks[$8] }
      END { for (one in asks) if (one in own) print one }')sh"),
            "")
      << "it asks there for all private keys";
  // The lock is gone after 5 seconds, and the letter that waited for it has to arrive.
  EXPECT_TRUE(Holds("ann@index.example", "Subject: held"));
}

TEST_F(MailTest, OnlyBoxesThatHaveLoggedInMayRelay) {
  AddDomain("out.example");
  AddBox("ann@out.example");
  // The client stands in the white list by address and by name from here on. That may spare it the
  // other checks, but it must not let it send to the outside, nor to names that don't exist.
  Must("whitelist.edit sok=ok name=" + std::string(Client));
  Must("whitelist.edit sok=ok name=outside.example");
  const std::string far = "far@elsewhere.example", rcpt = " --quit-after RCPT";
  EXPECT_TRUE(Sent(far, "relayed", LoggedIn("ann@out.example") + rcpt));
  // Neither an unknown sender nor the address of a box here replaces the log-in.
  for (const std::string options : {"", "--from ann@out.example"})
    EXPECT_NE(InPanel(Swaks(far, "relayed", options + rcpt)).code, 0) << options;
  EXPECT_NE(InPanel(Swaks(far, "relayed", LoggedIn("ann@out.example", "wrong") + rcpt)).code, 0);
  const std::string offers = InPanel(Swaks(far, "clear", "--quit-after EHLO")).text;
  EXPECT_THAT(offers, Not(HasSubstr("PLAIN"))) << "only under TLS";
  EXPECT_THAT(offers, Not(HasSubstr("SMTPUTF8"))) << "others would name domains as no table here does";
  EXPECT_TRUE(Soon(Refusal("nobody@out.example")));
  // Both entries are taken back, because the lists count for the whole server and later cases come
  // from the same client.
  Must("whitelist.delete 'elid=outside.example, " + std::string(Client) + "'");
}

TEST_F(MailTest, WhoHasLoggedInSendsAsNoOtherAccountsDomain) {
  AddDomain("mine.example");
  AddDomain("second.example");
  AddDomain("his.example", "", "bob");
  AddBox("ann@mine.example");
  const std::string far = "far@elsewhere.example", login = LoggedIn("ann@mine.example") + " --quit-after RCPT --from ";
  // Allowed are the box's own address, another domain of the same account, a domain that isn't on
  // this server, and the empty sender that notices use.
  for (const char* sender : {"ann@mine.example", "shop@second.example", "ann@private.example", "'<>'"})
    EXPECT_TRUE(Sent(far, "own", login + sender)) << sender;
  // bob's domain belongs to another account. Capitals and the old spelling with a percent sign
  // name the same domain and must not get past the check.
  for (const char* sender : {"bob@his.example", "bob@HIS.example", "bob%his.example"})
    EXPECT_TRUE(Soon(Refusal(far, login + sender))) << sender;
  // Without a log-in the rule doesn't apply: a letter that was forwarded elsewhere can come back
  // from outside with bob's address.
  EXPECT_TRUE(Sent("ann@mine.example", "outside", "--quit-after RCPT --from bob@his.example"));

  // An installation from before hasn't the table of owners; a new version sets its software up once more.
  Sh("rm -f /etc/mail/owners /etc/exim4/owners; PACKAGES_ON='dovecot " + server.software +
     "' etc/features/panvera-pkg-" + server.software + ".sh on");
  Must("recache.email");
  EXPECT_TRUE(Soon(Refusal(far, login + "bob@his.example")));
}

TEST_F(MailTest, TheBlackListRefusesItsSenders) {
  AddDomain("lists.example");
  AddBox("ann@lists.example");
  // Three kinds of entry: the address of the client, that of the sender, and a domain.
  for (const std::string entry : {Client, Stranger, "outside.example"}) {
    SCOPED_TRACE(entry);
    Must("blacklist.edit sok=ok name=" + entry);
    EXPECT_TRUE(Soon(Refusal("ann@lists.example")));
    // Nothing takes the name off the black list but this entry in the white one: a name stands in
    // one list at a time. The files are read back before both lists are checked, so the change has
    // to be in the files as well.
    Must("whitelist.edit sok=ok name=" + entry);
    Must("recache.email");
    EXPECT_THAT(Must("whitelist"), HasSubstr(entry));
    EXPECT_THAT(Must("blacklist"), Not(HasSubstr(entry)));
    EXPECT_TRUE(Sent("ann@lists.example", "welcome", "--quit-after RCPT"));
    Must("whitelist.delete elid=" + entry);
  }
}

TEST_F(MailTest, ChangingABoxOrACertificateCutsNobodysSession) {
  AddDomain("open.example");
  AddBox("reader@open.example");
  AddBox("other@open.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("reader@open.example")));
  // One connection stays open through all the changes. It logs in, then waits until /tmp/go
  // exists, for at most 300 seconds, and after that asks for the inbox. If the connection had been
  // cut, "b OK" could not follow.
  Sh("(echo 'a LOGIN reader@open.example " + std::string(Password) +
     "'; timeout 300 sh -c 'until [ -e /tmp/go ]; do sleep 0.3; done'; echo 'b SELECT INBOX'; echo 'c LOGOUT') 2>&1 | "
     "timeout 310 openssl s_client -quiet -crlf -connect 127.0.0.1:993 >/tmp/session 2>&1 & true");
  ASSERT_TRUE(Soon("cat /tmp/session", "a OK"));
  for (const std::string password : {"first-secret", "new-secret"}) {
    Must("email.edit sok=ok elid=other@open.example passwd=" + password);
    InPanel(LogsIn("other@open.example"));  // Dovecot reads the file, and again only if its time is another one
  }
  // Six loops log in one after another for as long as var/unfinished holds something, so they fall
  // into the time when the change is still being carried over. Each failure prints a word, and the
  // result has to be empty.
  EXPECT_EQ(Sh("for reader in 1 2 3 4 5 6; do while grep -rqs . var/unfinished; do " + LogsIn("reader@open.example") +
               " >/dev/null || echo refused; done & done 2>&1; wait"),
            "")
      << "nor a log-in that comes just then";
  EXPECT_TRUE(Soon(LogsIn("other@open.example", "new-secret")));
  EXPECT_TRUE(Soon(LockedOut("other@open.example", "first-secret")));
  Must("dovecot.reload hard=on");  // as a new certificate does
  ASSERT_TRUE(Settled());
  // Lets the waiting session go on, now that two changes of a password and a hard reload lie
  // behind it.
  Sh("touch /tmp/go");
  EXPECT_TRUE(Soon("cat /tmp/session", "b OK"));
}

// Dovecot looks once a second whether the file has another size, or is of another second.
TEST_F(MailTest, OfTwoQuickChangesTheLaterOneCounts) {
  AddDomain("quick.example");
  AddBox("ann@quick.example");
  // A fraction that begins with 0 is the first tenth of a second, so about 0.9 seconds are left
  // for both changes. They then have the same second and, with hashes of equal length, the same
  // size.
  Sh("until date +%N | grep -q ^0; do :; done");  // both in one second
  for (const std::string password : {"first-secret", "new-secret"}) {
    Must("email.edit sok=ok elid=ann@quick.example passwd=" + password);
    InPanel(LogsIn("ann@quick.example", password));
  }
  // The panel is ended at once, so it can't touch the file once more later. What it has written by
  // now must be enough for Dovecot to notice the second change.
  InPanel(CrashPanel);
  Sh("sleep 1");
  EXPECT_EQ(InPanel(LogsIn("ann@quick.example", "new-secret")).code, 0);
}

// Spam is sent by connections that stay open for hours.
TEST_F(MailTest, WhoHadAPasswordSendsNoMoreWhenItIsChanged) {
  AddDomain("thief.example");
  for (const std::string box : {"ann@thief.example", "eve@thief.example"}) {
    AddBox(box);
    ASSERT_TRUE(Settled());
    ASSERT_TRUE(Soon(LogsIn(box)));
  }
  Sh(R"(cat >/tmp/thief.py <<'END'
import os, smtplib, ssl, sys, time
box = sys.argv[1]
server = smtplib.SMTP("198.51.100.1", 587)
server.starttls(context=ssl._create_unverified_context())
server.login(box, sys.argv[2])
print("in", flush=True)
while not os.path.exists("/tmp/send-" + box):
    time.sleep(0.1)
while True:
    server.sendmail(box, "ann@thief.example", "Subject: spam\n\nText")
    print("sent", flush=True)
    time.sleep(0.5)
END)");
  // Starts the script as a unit in the other network and returns when it has logged in. It sends
  // nothing until the file /tmp/send- with its address exists, so a case decides when it begins.
  const auto log_in = [](const std::string& name) {
    Sh("systemd-run -q --unit=thief-" + name + " ip netns exec outside sh -c 'python3 /tmp/thief.py " + name +
       "@thief.example " + Password + " >/tmp/thief-" + name + " 2>&1'");
    return Soon("cat /tmp/thief-" + name, "in");
  };
  ASSERT_TRUE(log_in("ann"));
  Sh("touch /tmp/send-ann@thief.example");
  // Three letters show that the connection works before the password is changed. Otherwise its end
  // could have another cause.
  ASSERT_TRUE(Soon("grep -c sent /tmp/thief-ann", "3"));
  Must("email.edit sok=ok elid=ann@thief.example passwd=new-secret");
  // The script has no handling of errors: when the server ends the connection or refuses to go on,
  // Python prints a traceback.
  EXPECT_TRUE(Soon("cat /tmp/thief-ann", "Traceback"));

  // One that has only logged in shows when it sends.
  ASSERT_TRUE(log_in("eve"));
  Must("email.suspend elid=eve@thief.example");
  Sh("touch /tmp/send-eve@thief.example");
  // The first letter after the suspension still gets through, and by it the connection can be
  // matched to the box. The pass that email.senders makes then has to end it.
  EXPECT_TRUE(Soon("cat /tmp/thief-eve", "sent"));
  Must("email.senders");
  EXPECT_TRUE(Soon("cat /tmp/thief-eve", "Traceback"));
  // Units that have failed or are gone make systemctl return an error, which doesn't matter here.
  Sh("systemctl stop thief-ann thief-eve || true");
}

TEST_F(MailTest, NothingIsLeftOfWhatIsDeletedOrHasFailed) {
  AddDomain("left.example");
  AddBox("old@left.example", "aliases=former forward=x@elsewhere.example");
  Must("email.responder sok=ok elid=old@left.example arenable=on");
  ASSERT_TRUE(Soon("cat ~ann/email/left.example/old/.maildir/subscriptions", "Trash"));  // they come a moment later
  // A file that root has put there must not keep the folder from being removed.
  Sh("touch ~ann/email/left.example/old/.maildir/new/letter");
  Must("email.delete elid=old@left.example");
  EXPECT_EQ(LinesWith("-e old@left -e old+left -e former"), "");
  EXPECT_EQ(Sh("find ~ann/email/left.example /var/lib/panvera-responder/answers/left.example -mindepth 1"), "");

  // The folder can't be made, and by then the lines are written.
  Sh("ln -s /etc ~ann/email/left.example/trap");
  EXPECT_NE(Call("email.edit sok=ok name=trap domainname=left.example passwd=secret aliases=snare").code, 0);
  EXPECT_EQ(LinesWith("-e trap@ -e snare@"), "");
  EXPECT_THAT(Must("email elid=left.example"), Not(HasSubstr("trap")));
  EXPECT_TRUE(Soon(Refusal("trap@left.example")));

  AddBox("last@left.example");
  Must("emaildomain.delete elid=left.example");
  EXPECT_EQ(LinesWith("left.example"), "");
  // The domain's folder is gone with the link in it, and what the link pointed to is still there:
  // the deletion must not follow it.
  Sh("test ! -e ~ann/email/left.example && test -e /etc/passwd");
}

TEST_F(MailTest, ChangesThatWereCutShortArePutRightAtTheNextStart) {
  AddDomain("cut.example");
  AddBox("whole@cut.example", "aliases=alias");
  AddBox("half@cut.example", "aliases=halves");
  AddDomain("never.example");
  AddBox("half@never.example");
  // As after a kill: lines without rows, and rows that say something else than the lines.
  Sh("sqlite3 -cmd '.timeout 9000' etc/panvera.db \"PRAGMA foreign_keys=ON; DELETE FROM email WHERE name='half'; "
     "DELETE FROM emaildomain WHERE name='never.example'; "
     "UPDATE email_alias SET name='renamed' WHERE email=(SELECT id FROM email WHERE name='whole')\"");
  // The panel is stopped for good before the list of unfinished changes is written, and tail waits
  // for the end of its process. A panel that was still running could empty the list itself.
  Sh("sed -i /^whole@/d /etc/dovecot/dovecot.passwd; pid=$(cat var/panvera.pid); kill $pid; tail --pid=$pid -f "
     "/dev/null; "
     "mkdir -p var/unfinished; printf '%s\\n' 'email whole@cut.example' 'email half@cut.example' "
     "'emaildomain never.example' 'email half@never.example' >var/unfinished/1");
  PanelTest::Restart();
  // At the start the rows decide. "half" and never.example have lines but no rows, so their lines
  // go. "whole" has a row but no line in Dovecot's file and another alias than before, so its
  // lines are written anew, as the letter to "renamed" shows.
  EXPECT_EQ(LinesWith("-e half@ -e halves@ -e never.example -e alias@cut"), "");
  EXPECT_TRUE(Arrives("renamed@cut.example", "whole@cut.example", "mended"));
  EXPECT_THAT(Must("emaildomain") + Must("user"), Not(testing::ContainsRegex("never|repair")));
}

TEST_F(MailTest, ReadingTheFilesBackChangesNothing) {
  AddDomain("same.example", "defaction=redir_domain redirval=elsewhere.example");
  AddBox("plain@same.example");
  // This box has two aliases, two forwards, no copy of its own and a responder, which all have to
  // be told apart again when they are read from the server's files.
  AddBox("busy@same.example", "'aliases=one two' 'forward=a@elsewhere.example b@elsewhere.example' dontsave=on");
  Must("email.responder sok=ok elid=busy@same.example arenable=on");
  const auto rows = [] {
    return Must("emaildomain") + Must("email elid=same.example") + Must("email.edit elid=busy@same.example");
  };
  const std::string before = rows();
  for (const char* pass : {"recache.email", "recache.email.alias"}) Must(pass);
  EXPECT_EQ(rows(), before);
}

TEST_F(MailTest, WhoseLinesAreMissingCanBeSuspendedAndGetsThemBack) {
  AddUser("leo", "limit_emaildomains= limit_emails=");
  AddDomain("lost.example", "", "leo");
  AddBox("ann@lost.example", "aliases=info");
  AddBox("ben@lost.example");
  // Takes the domain's lines out of whichever of the tables this server has. It is called before
  // each step below, since each step may have written them again.
  const auto lose = [] {
    Sh("for f in /etc/exim4/domains /etc/exim4/passwd /etc/mail/virtusertable; do [ ! -e $f ] || "
       "sed -i '/lost.example/d' $f; done");
  };
  lose();
  // With its lines gone, the domain has nothing that could be switched off. The suspension still
  // has to succeed and the box to be refused.
  Must("user.suspend elid=leo");
  EXPECT_TRUE(Soon(Refusal("ann@lost.example")));
  lose();
  Must("email.suspend elid=ann@lost.example");
  lose();
  for (const char* resume : {"user.resume elid=leo", "email.resume elid=ann@lost.example"}) Must(resume);
  // ben's line stays in the file but is commented out, as somebody does by hand. The change below
  // has to give him a valid line and not take this one for it.
  Sh("sed -i 's/^ben@lost/#&/' /etc/dovecot/dovecot.passwd");
  Must("email.edit sok=ok elid=ben@lost.example maxsize=7 passwd=" + std::string(Password));
  EXPECT_TRUE(Arrives("info@lost.example", "ann@lost.example", "back"));
  EXPECT_TRUE(Arrives("ben@lost.example", "ben@lost.example", "too"));
}

TEST_F(MailTest, TheFirstMailToANewBoxArrives) {
  AddDomain("fresh.example");
  // The message is there before Dovecot has looked for new boxes.
  Sh("for i in 1 2 3 4 5 6; do sbin/axoctl -m panvera email.edit sok=ok name=w$i domainname=fresh.example passwd=" +
     std::string(Password) +
     " && printf 'Subject: welcome\n\nx\n' | sendmail -f sender@outside.example w$i@fresh.example; done");
  // There are six boxes because it is a matter of timing whether a letter comes before Dovecot
  // knows the box. One alone might be lucky.
  for (const char* box : {"w1", "w2", "w3", "w4", "w5", "w6"})
    EXPECT_TRUE(Holds(std::string(box) + "@fresh.example", "Subject: welcome"));
}

TEST_F(MailTest, LinesThatAreMissingForAWhileCostNobodyHisBox) {
  AddDomain("kept.example");
  AddBox("away@kept.example", "aliases=info");
  AddBox("here@kept.example");
  const auto rows = [] { return Must("email elid=kept.example") + Must("email.edit elid=away@kept.example"); };
  const std::string before = rows(), file = "/etc/dovecot/dovecot.passwd";
  // The line is still there as a comment, so the file isn't empty. A pass that measures the boxes
  // must not conclude that this one was deleted.
  Sh("cp -a " + file + " /tmp/passwd; sed -i 's/^away@kept/#&/' " + file);
  Must("recache.email.used");
  EXPECT_EQ(rows(), before);
  Sh(": >" + file);
  Must("recache.email.used");
  // An empty file looks as if there were no boxes at all. The pass has to stop with an error and
  // leave the rows alone, instead of deleting everybody's.
  EXPECT_NE(Call("recache.email").code, 0);
  EXPECT_EQ(rows(), before);
  // Written into the existing file, so that it keeps its owner and rights.
  Sh("cat /tmp/passwd >" + file);
  Must("recache.email");
  EXPECT_EQ(rows(), before);
}

// Some servers pass a single line feed on as it is. Behind one, the rest of a letter would come as another sender's.
TEST_F(MailTest, NoLetterHoldsAnotherOne) {
  AddDomain("smuggled.example");
  AddBox("ann@smuggled.example");
  ASSERT_TRUE(Settled());
  // Each of the four endings is almost the end of a letter, with a line feed or a carriage return
  // that is missing or alone. The script reads just once at the end and counts the replies 354,
  // with which a server asks for a letter. One belongs to the real DATA, and a second would mean
  // that the rest was taken as another letter.
  const std::string taken = Sh(R"(ip netns exec outside python3 -c '
import socket, time
envelope = ["MAIL FROM:<a@outside.example>", "RCPT TO:<ann@smuggled.example>", "DATA"]
for end in "\n.\n", "\n.\r\n", "\r\n.\n", "\r.\r":
    server = socket.create_connection(("198.51.100.1", 25))
    for line in ["EHLO client.outside.example"] + envelope:
        time.sleep(1)
        server.sendall(line.encode() + b"\r\n")
    time.sleep(1)
    letter = "Subject: one\r\n\r\nText" + end + "\r\n".join(envelope + ["Subject: two", "", "Text", ".", "QUIT", ""])
    server.sendall(letter.encode())
    time.sleep(2)
    print(repr(end), server.recv(9999).count(b"\n354 "))')");
  EXPECT_THAT(taken, testing::Not(testing::HasSubstr(" 2"))) << taken;
}

TEST_F(MailTest, OneHostCantTakeAllPlaces) {
  // A single client holds up to 260 connections by IPv4 and as many by IPv6. The IPv6 ones come
  // from 256 different networks of one host, so counting by single address or by small network
  // isn't enough to stop it.
  Sh(R"(rm -f /tmp/taken /tmp/free
ip netns exec outside sysctl -qw net.ipv6.ip_nonlocal_bind=1
ip -n outside route add local 2001:db8:1::/56 dev lo
ip route replace 2001:db8:1::/56 via 2001:db8::2
ip netns exec outside timeout 90 python3 -c '
import os, socket, time
held = []
for number in range(1, 261):
    for target, source in ("198.51.100.1", "198.51.100.2"), ("2001:db8::1", "2001:db8:1:%x::1" % (number % 256)):
        try:
            held.append(socket.create_connection((target, 25), 1, (source, 0)))
        except OSError:
            pass
open("/tmp/taken", "w")
while not os.path.exists("/tmp/free"):
    time.sleep(0.3)' >/dev/null 2>&1 & true)");
  ASSERT_TRUE(Soon("test -e /tmp/taken"));
  // While they are held, another client has to be greeted: the first three characters are the code
  // 220.
  EXPECT_EQ(InPanel("sleep 2; exec 3<>/dev/tcp/127.0.0.1/25 && timeout 40 head -c 3 <&3").text, "220");
  Sh("touch /tmp/free");
}

TEST_F(MailTest, NorCanAProgramOnTheServer) {
  Sh(R"(runuser -u bob -- timeout 90 python3 -c '
import os, socket, time
held = []
for number in range(200):
    for source in "127.0.0.1", "127.0.1.%d" % number:
        try:
            held.append(socket.create_connection(("127.0.0.1", 25), 1, (source, 0)))
        except OSError:
            pass
open("/tmp/taken-here", "w")
while not os.path.exists("/tmp/free-here"):
    time.sleep(0.3)' >/dev/null 2>&1 & true)");
  ASSERT_TRUE(Soon("test -e /tmp/taken-here"));
  const std::string greeting = "exec 3<>/dev/tcp/198.51.100.1/25 && timeout 20 head -c 3 <&3";
  // This time the one who has to be greeted comes from outside.
  EXPECT_EQ(InPanel("sleep 2; ip netns exec outside bash -c '" + greeting + "'").text, "220");
  Sh("touch /tmp/free-here");
}

// A hang-up or a restart would end the server, and nobody would have mail.
TEST_F(MailTest, AServerWhoseFilesHaveAMistakeRunsOn) {
  AddDomain("on.example");
  AddBox("ann@on.example");
  ASSERT_TRUE(Settled());
  const std::string file = server.software == "exim"      ? "/etc/exim4/local.conf"
                           : server.software == "postfix" ? "/etc/postfix/master.cf"
                                                          : "/etc/mail/sendmail.cf";
  const std::string line = server.software == "postfix" ? "nosuch inet n - y - - smtpd" : "O NoSuchOption=1";
  // The good file is kept aside with its rights, and the mistake is added at the end, so the rest
  // stays as it was.
  Sh("touch " + file + "; cp -a " + file + " /tmp/good; echo '" + line + "' >>" + file);
  AddDomain("beside.example");
  // The new domain and this call both lead to a reload. The settings have to be tried before the
  // running server is told to read them; it then goes on with the old ones and the panel reports a
  // problem.
  Must(server.software + ".reload hard=on");
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera problems", "refuses its settings"));
  EXPECT_TRUE(Sent("ann@on.example", "still-here", "--quit-after RCPT"));

  Sh("cat /tmp/good >" + file);
  // The problem's own id contains the action to repeat, so solving it reloads the server with the
  // good file.
  Must("problems.solve elid='reload.refused " + server.software + ".reload'");
  ASSERT_TRUE(Settled());
  EXPECT_TRUE(Sent("ann@on.example", "again", "--quit-after RCPT"));
}

// As "Software" does it when the server that was to come can't be installed.
TEST_F(MailTest, AServerThatIsPutBackKeepsItsDomainsAndBoxes) {
  AddDomain("back.example");
  AddBox("ann@back.example", "aliases=info");
  ASSERT_TRUE(Settled());
  // Both steps run with the same list of packages as an installation would give. Switching off may
  // clear the server's tables, and they have to be full again afterwards.
  for (const char* step : {"off", "on"})
    Sh("PACKAGES_ON='dovecot " + server.software + "' etc/features/panvera-pkg-" + server.software + ".sh " + step);
  Must("recache.email");
  EXPECT_TRUE(Arrives("info@back.example", "ann@back.example", "back"));
}

// As when it is replaced, and put back because the other one fails.
TEST_F(MailTest, NobodyIsRefusedForGoodWhileTheServerIsChanged) {
  AddDomain("early.example");
  AddBox("ann@early.example");
  const std::string script =
      "PACKAGES_ON='dovecot " + server.software + "' etc/features/panvera-pkg-" + server.software + ".sh ";
  const std::string send = "printf 'Subject: local\n\nText\n' | runuser -u ann -- sendmail ann@early.example";
  Sh(script + "off");
  // While no server is set up, the local command has to fail, so that the program that sends
  // learns of it at once.
  EXPECT_NE(InPanel(send).code, 0) << "nobody would read that queue";
  Sh(script + "on");
  // The software is on again, but the boxes have not moved in yet. A letter has to be put off with
  // a code that begins with 4, so that the sending server tries again. A code with 5 would be
  // final.
  EXPECT_TRUE(Soon(Swaks("ann@early.example", "early") + " 2>&1 | grep '^<.* 4[0-9][0-9] '"));
  Sh(send);
  Must("email.movein");
  EXPECT_TRUE(Holds("ann@early.example", "Subject: local"));
  EXPECT_TRUE(Arrives("ann@early.example", "ann@early.example", "late"));
  // Once the boxes have moved in, an unknown name is refused for good as usual.
  EXPECT_TRUE(Soon(Unknown("nobody@early.example")));

  // Somebody changes a box meanwhile, and the panel that is still there writes it for the server that is going.
  const std::string settings = "etc/panvera.conf.d/panvera-pkg-" + server.software + ".conf";
  // The panel's settings for this server are put aside and the change is marked as unfinished, so
  // the panel goes on as it does in the middle of an exchange. The script switches the server off
  // at the same time.
  Sh("touch var/feature.unfinished; mv " + settings + " /tmp/settings; " + script + "off");
  Must("email.edit sok=ok elid=ann@early.example note=changed");
  // A domain that exists in the server's file and not in the panel stands for one that was deleted
  // meanwhile. It has to be gone after the boxes have moved in.
  Sh("for f in /etc/exim4/domains /etc/mail/local-host-names; do [ ! -e $f ] || echo deleted-since.example >>$f; done");
  Sh(script + "on; mv /tmp/settings " + settings + "; rm var/feature.unfinished");
  // Whom these tables name Postfix takes, and whom they refuse Sendmail refuses.
  const std::string other = server.software == "sendmail" ? "ann" : "nobody";
  EXPECT_TRUE(Soon(Swaks(other + "@early.example", "early") + " 2>&1 | grep '^<.* 4[0-9][0-9] '"));
  // Ends the time in between: what the panel knows replaces what was in the tables, and refusals
  // are final again.
  Must("email.movein");
  EXPECT_TRUE(Soon(Unknown("nobody@early.example")));
  EXPECT_EQ(LinesWith("deleted-since.example"), "");
}

}  // namespace mailkit
