/*
 * Drives a running mail server through the panel's commands and judges it by its tables and by
 * which letters it takes. The cases cover edits by hand, suspensions, bans, failing map programs,
 * reports of heavy senders and a server installed anew. They change the real files and programs of
 * the test machine, so those that replace a program, a setting or the host's name put it back at
 * their end. Servers take up a change with a delay, hence Soon around many checks.
 */
#pragma once
#include <email/tests/mailkit.h>
#include <libaxo/axostr.h>

// What Postfix and Sendmail have to do with the tables in /etc/mail. Included as mail_cases.h is.
namespace mailkit {

using testing::HasSubstr;
using testing::Not;

TEST_F(MailTest, EditsByHandAreReadBackAndOtherLinesStay) {
  AddDomain("hand.example");
  AddDomain("dropped.example");
  AddBox("ann@hand.example", "aliases=old forward=near@elsewhere.example");
  AddBox("dropped@hand.example");
  // Takes in the panel's own changes first, so that the later pass has just the edits by hand to
  // read.
  Must("recache.email");
  // The edits drop one domain with its box, rename an alias, put a comment behind a target and
  // blanks around a comma. They also add an address of an unknown domain, a ban that stands twice,
  // and a ban with a "Connect:" key.
  Sh(R"(cd /etc/mail
    sed -i '/dropped/d; s/^old@hand/new@hand/; s/^@hand.example.*/@hand.example   devnull  # for now/' virtusertable
    sed -i 's/near@elsewhere.example/far@elsewhere.example , further@elsewhere.example/' aliases
    printf '# by hand\nstray@nowhere.example root\n' >>virtusertable
    printf 'twice.example REJECT\ntwice.example REJECT\nConnect:203.0 REJECT\n' >>access)");
  for (const char* pass : {"recache.email", "recache.email.alias"}) Must(pass);

  EXPECT_THAT(Must("emaildomain.edit elid=hand.example"), HasSubstr("defaction: ignore\n"));
  for (const char* value : {"aliases: new\n", "forward: far@elsewhere.example further@elsewhere.example\n"})
    EXPECT_THAT(Must("email.edit elid=ann@hand.example"), HasSubstr(value));
  // The renamed alias must not turn up as a box of its own, nor the address whose domain the panel
  // doesn't know.
  EXPECT_THAT(Must("emaildomain") + Must("email"), Not(testing::ContainsRegex("dropped|stray|\nnew")));
  // Whatever the list shows can be deleted.
  Must("blacklist.delete elid=twice.example");
  // The entry is deleted as the list spells it, which can differ from its key in the table.
  Must("blacklist.delete elid=" + str::Trim(Sh("sbin/axoctl -m panvera blacklist | grep 203.0")));
  // Had only the first of the two equal lines been deleted, the ban would still be found here.
  EXPECT_EQ(LinesWith("-e twice.example -e 203.0"), "");

  const std::string tables = "cd /etc/mail; cat virtusertable aliases access local-host-names", before = Sh(tables);
  AddDomain("brief.example");
  AddBox("ann@brief.example", "aliases=info forward=far@elsewhere.example");
  // Leaves a suspension mark in the access table, which has to go although only the domain is
  // deleted, not the box by itself.
  Must("email.suspend elid=ann@brief.example");
  Must("emaildomain.delete elid=brief.example");
  // Whole files are compared, so comments and lines written by hand must have survived too.
  EXPECT_EQ(Sh(tables), before);
}

TEST_F(MailTest, ABanAndASuspensionOfOneDomainLeaveEachOtherAlone) {
  AddDomain("banned.example");
  AddDomain("target.example");
  AddBox("ann@banned.example");
  AddBox("ann@target.example");
  Must("whitelist.edit sok=ok name=banned.example");
  Must("emaildomain.suspend elid=banned.example");
  // The whitelist's OK for the domain must not outweigh its suspension.
  EXPECT_TRUE(Soon(Refusal("ann@banned.example"), "Account disabled"));
  Must("blacklist.edit sok=ok name=banned.example");
  EXPECT_TRUE(Soon(Refusal("ann@banned.example"), "Account disabled"));
  Must("emaildomain.resume elid=banned.example");
  // Deleting the domain takes its suspension mark away, but the ban on the same name has to stay,
  // also after the tables are read back.
  Must("emaildomain.delete elid=banned.example");
  Must("recache.email");
  EXPECT_THAT(Must("blacklist"), HasSubstr("banned.example"));
  // Shows that the box takes letters at all, so that the refusal below is due to the banned
  // sender.
  ASSERT_TRUE(Sent("ann@target.example", "welcome", "--quit-after RCPT"));
  EXPECT_TRUE(Soon(Refusal("ann@target.example", "--from ann@banned.example")));
}

TEST_F(MailTest, NoUserStopsASenderOrADomainBelowHisOwn) {
  AddDomain("below.famous.example");
  AddBox("ann@below.famous.example");
  AddDomain("victim.example");
  AddBox("ann@victim.example");
  AddDomain("famous.example", "", "bob");
  AddBox("boss@famous.example");
  const auto welcome = [] {
    // The box itself, another name at the domain, and a domain below it: a suspension must stop
    // none of them as senders to others.
    for (const std::string sender : {"boss@famous.example", "news@famous.example", "news@sub.famous.example"})
      EXPECT_TRUE(Sent("ann@victim.example", "welcome", "--quit-after RCPT --from " + sender)) << sender;
  };
  ASSERT_TRUE(Soon(Unknown("news@famous.example")));
  welcome();
  Must("email.suspend elid=boss@famous.example su=bob");
  Must("emaildomain.suspend elid=famous.example su=bob");
  // Waits until the suspension is in force; otherwise the second round of letters could pass
  // merely for being early.
  ASSERT_TRUE(Soon(Refusal("news@famous.example"), "disabled"));
  welcome();
  EXPECT_TRUE(Sent("ann@below.famous.example", "welcome", "--quit-after RCPT"));

  Must("blacklist.edit sok=ok name=famous.example");
  for (const std::string sender : {"boss@famous.example", "news@famous.example"})
    EXPECT_TRUE(Soon(Refusal("ann@victim.example", "--from " + sender))) << "nor does he lift a ban";
}

TEST_F(MailTest, ASuspendedBoxTakesNoMailByAnyWay) {
  AddDomain("ways-in.example");
  AddBox("ann@ways-in.example", "aliases=info forward=far@elsewhere.example");
  ASSERT_TRUE(Sent("info@ways-in.example", "welcome", "--quit-after RCPT"));
  Must("email.suspend elid=ann@ways-in.example");
  // Turning on a responder writes the box's entries again, and the pass after it reads them back.
  // Neither may open the suspended box.
  Must("email.responder sok=ok elid=ann@ways-in.example arenable=on");
  Must("recache.email");
  EXPECT_THAT(Must("email.edit elid=ann@ways-in.example"), HasSubstr("active: off"));
  // The second address is the box's entry in the aliases file, reached directly at the server's
  // own name, past the virtual user table.
  for (const char* to : {"info@ways-in.example", "ann+ways-in.example@server.example"})
    EXPECT_TRUE(Soon(Refusal(to))) << to;
}

TEST_F(MailTest, AMapThatIsCutFailsTheRequestAndTheOldOneServes) {
  AddDomain("maps.example");
  const bool postfix = server.software == "postfix";
  const std::pair<std::string, std::string> maps[] = {{"aliases", postfix ? "postalias" : "newaliases"},
                                                      {"virtusertable", postfix ? "postmap" : "makemap"}};
  for (const auto& [table, maker] : maps) {
    // As on a full disk.
    const std::string program = "$(readlink -f /usr/sbin/" + maker + ")";
    Sh(R"(printf '%s\n' '#!/bin/sh' 'for table; do :; done' 'table=${table#*=}' 'echo cut >"$table.db"' \
      'echo "$table: no space" >&2; exit 1' >/tmp/full; chmod +x /tmp/full; mount --bind /tmp/full )" +
       program);
    // The folder's listing is compared along with the checksum, so a half-made map left under
    // another name shows as well.
    const std::string map = "sha1sum /etc/mail/" + table + ".db; ls /etc/mail", before = Sh(map);
    EXPECT_TRUE(Fails("email.edit sok=ok name=lost plid=maps.example passwd=secret forward=far@elsewhere.example",
                      "/etc/mail/" + table));
    EXPECT_EQ(Sh(map), before);
    Sh("umount " + program);
  }
  EXPECT_EQ(LinesWith("-e lost@ -e lost+"), "");
  // In the second round the aliases were already saved when the other map failed, so the rollback
  // had to make their map again. "devnull" proves that it is filled and not just empty of the lost
  // box.
  EXPECT_EQ(Sh("grep -aoe lost+ -e devnull /etc/mail/aliases.db | sort -u"), "devnull\n");
}

TEST_F(MailTest, AdministratorsHearOfWhoeverSendsSpam) {
  AddDomain("stolen.example");
  for (const char* box : {"ann@stolen.example", "quiet@stolen.example"}) AddBox(box);
  Sh("echo 'ManyLettersAnHour 3' >>etc/panvera.conf");
  // Anybody can write into the log.
  Sh("runuser -u bob -- sh -c 'logger -p mail.info -t sm-mta 1: by:eve:9:x; "
     "for i in 1 2; do echo | sendmail quiet@stolen.example ann@stolen.example; done'");
  // Or have the mail server say something of an address.
  Sh("ip netns exec outside python3 -c 'import smtplib; server = smtplib.SMTP(\"198.51.100.1\"); server.ehlo();"
     " server.mail(\"x@outside.example\"); server.docmd(\"rcpt\", \"to:by:eve@stolen.example:9:x\")'");
  // One letter to three recipients counts as 3 and reaches the limit set above; the single one
  // from the other box stays below it.
  ASSERT_TRUE(Sent("a@elsewhere.example,b@elsewhere.example,c@elsewhere.example", "x", LoggedIn("ann@stolen.example")));
  ASSERT_TRUE(Sent("a@elsewhere.example", "x", LoggedIn("quiet@stolen.example")));
  const std::string problems = "sbin/axoctl -m panvera email.senders; sbin/axoctl -m panvera problems";
  // Two rounds with two recipients each make the 4.
  EXPECT_TRUE(
      Soon(problems, "name of bob letters went to 4 recipients within an hour, most of them from /var/www/bob"));
  EXPECT_TRUE(Soon(problems, "name of ann@stolen.example letters went to 3"));
  // Neither the name forged in the log nor the box with one letter may be reported.
  EXPECT_THAT(Must("problems"), AllOf(HasSubstr("from 198.51.100.2. "), Not(testing::ContainsRegex("of (eve|quiet)"))));
  Sh("sed -i /ManyLetters/d etc/panvera.conf");
}

TEST_F(MailTest, AServerThatComesAnewGetsAllDomainsAndBoxes) {
  AddDomain("moved.example");
  AddBox("ann@moved.example", "aliases=info");
  // The rows of the domain and the box stay while the server is gone; the new one has to get its
  // tables from them.
  Software("-" + server.software);
  // As hosters' images call it. Strict servers refuse letters by that.
  const std::string far = "/usr/bin/python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
  Sh("systemd-run -q --unit=far-dns " + far + "dns; systemd-run -q --unit=far ip netns exec outside " + far +
     "smtp; "
     "hostname web1; echo 127.0.1.1 web1 >>/etc/hosts");
  Software("+" + server.software);
  // Sent to the alias and looked for in the box, so both lines must have been written anew.
  EXPECT_TRUE(Arrives("info@moved.example", "ann@moved.example", "moved"));
  Sh("printf 'Subject: greets\n\n' | sendmail you@far.example");
  // The far host notes the name it was greeted with, which must be a full one although the host is
  // called just "web1".
  EXPECT_TRUE(Delivered("grep X-Peer /tmp/far.greets", " here.example"));
  Sh("hostname server.example; systemctl stop far far-dns");
}

}  // namespace mailkit
