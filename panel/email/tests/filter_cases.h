#pragma once
#include "filterkit.h"

/// What the filters do with every mail server.
namespace mailkit {

TEST_F(FilterTest, MailIsSignedForItsOwnDomainAndNoOther) {
  AddDomain("signed.example");
  AddDomain("neighbour.example", "", "bob");
  AddBox("ann@signed.example");
  AddBox("bob@neighbour.example");
  Sign("signed.example", "");
  const std::string record = Sign("signed.example", "dkim_selector=2026.Sel_2");
  EXPECT_THAT(Must("emaildomain.edit elid=signed.example"), HasSubstr("2026.Sel_2._domainkey.signed.example"));
  Must("emaildomain.edit sok=ok elid=signed.example defaction=ignore");  // keeps the key

  const std::string names = R"( --h-From '=?UTF-8?Q?D=C3=B6e=2C_Ann?= <ann@signed.example>')"
                            R"( --h-To "J. O'Brien <you@far.example>")"
                            " --h-List-Unsubscribe-Post List-Unsubscribe=One-Click";
  ASSERT_TRUE(Sent("you@far.example", "own", LoggedIn("ann@signed.example") + names));
  EXPECT_TRUE(Delivered(Far("verify own 2026.Sel_2._domainkey.signed.example " + record) + " || ! cat /tmp/far.own"));
  // Long header fields are folded, even within the list of signed fields, so all white space goes
  // before the search. [^;]* keeps the match inside the h= tag.
  EXPECT_THAT(Sh("tr -d '[:space:]' </tmp/far.own"),
              testing::ContainsRegex("h=[^;]*[Ll]ist-[Uu]nsubscribe-[Pp]ost[:;]"));
  ASSERT_TRUE(Sent("you@far.example", "forged", LoggedIn("bob@neighbour.example") + " --h-From ann@signed.example"));
  // Looked for first, since a letter that never came would show no signature either.
  ASSERT_TRUE(Delivered("cat /tmp/far.forged", "From: ann@signed.example"));
  EXPECT_THAT(Sh("cat /tmp/far.forged"), Not(HasSubstr("DKIM-Signature")));

  Must("emaildomain.delete elid=signed.example");
  EXPECT_EQ(InPanel("ls -A /etc/opendkim/keys; grep -rs signed.example /etc/opendkim").text, "");
}

// After a change of its name a company sends as its new domain, by the boxes of the old one.
TEST_F(FilterTest, ABoxSignsForItsAccountsOtherDomainsToo) {
  for (const char* domain : {"former.example", "renamed.example"}) AddDomain(domain);
  AddBox("ann@former.example");
  const std::string record = Sign("renamed.example", "");
  ASSERT_TRUE(Sent("you@far.example", "renamed", LoggedIn("ann@former.example") + " --from ann@renamed.example"));
  EXPECT_TRUE(Delivered(Far("verify renamed dkim._domainkey.renamed.example " + record)));
  Must("emaildomain.delete 'elid=former.example, renamed.example'");
}

// His programs can write whatever Postfix itself writes there, and so can a stranger. Also a stranger's letter that a
// rule of a mailbox sends on leaves as the mailbox's owner.
TEST_F(FilterTest, OnlyTheirOwnersSitesSignForItsDomains) {
  if (server.software.starts_with("sendmail")) return;
  AddDomain("shop.example");
  const std::string record = Sign("shop.example", "");
  ASSERT_TRUE(Settled());
  // The shell fills in ann's number when it runs the printf below, so the forged line names the
  // right user.
  const std::string id = "$(id -u ann)", forged = "Received: by server.example (Postfix, from userid " + id + ")";
  // "signatures" is the number of lines with d=shop.example. A subdomain's letter is signed by the
  // domain above it. A redirected letter, one from another account and one handed in over the port
  // get none, the last two although they carry the forged line.
  const struct {
    std::string sender, domain, subject, header, signatures;
  } letters[] = {
      {"runuser -u ann -- sendmail", "shop.example", "order", "X-Mailer: shop", "1"},
      {"runuser -u ann -- sendmail", "tea.shop.example", "below", "X-Mailer: shop", "1"},
      {"runuser -u ann -- sendmail", "shop.example", "passed", "X-Sieve-Redirected-From: info@shop.example", "0"},
      {"runuser -u bob -- sendmail", "shop.example", "forged", forged, "0"},
      {"curl -sT - smtp://127.0.0.1 --mail-from a@shop.example --mail-rcpt", "shop.example", "port", forged, "0"},
  };
  for (const auto& [sender, domain, subject, header, signatures] : letters) {
    Sh("printf \"From: a@" + domain + "\nSubject: " + subject + "\n" + header + "\n\n\" | " + sender +
       " you@far.example");
    // grep -c prints 0 but ends with 1 when nothing matches, which is a valid answer here. With 2,
    // as for a file that is not there yet, the command still fails.
    EXPECT_TRUE(Delivered("grep -c 'd=shop.example' /tmp/far." + subject + " || test $? = 1", signatures)) << subject;
  }
  EXPECT_TRUE(Delivered(Far("verify order dkim._domainkey.shop.example " + record)));
  // Makes a Cc line of 99 addresses, 3 + 99 * 17 = 1686 characters, then a line of 1000 times "
  // <a>" and one of 4000 zeros. Each is longer than the 998 characters that mail allows in a line,
  // and the signature has to hold all the same.
  Sh("{ printf 'Cc:%99s\n' | sed 's/ / you@far.example,/g'; printf 'From: a@shop.example\nSubject: page\n\n'; "
     "printf %04000d 0 | sed 's/0000/ <a>/g'; printf '\n%04000d' 0; } | "
     "runuser -u ann -- sbin/sitemail '' . you@far.example");
  EXPECT_TRUE(Delivered(Far("verify page dkim._domainkey.shop.example " + record)))
      << "many recipients, a whole page and an attachment, each in one line";
  Must("emaildomain.delete elid=shop.example");
}

TEST_F(FilterTest, SpamIsMarkedForThoseWhoWantIt) {
  AddDomain("spam.example", "spamassassin=on");
  AddDomain("plain.example");
  AddBox("on@spam.example", "spamassassin=on");
  AddBox("off@spam.example", "aliases=alias");
  AddBox("ann@plain.example", "spamassassin=on");
  // None is a number above 0: "5." lacks its decimals, and "5;" has a character that is no digit.
  for (const char* score : {"many", "5.", "-", "5;"})
    EXPECT_EQ(Call("spamassassin sok=ok 'required_score=" + std::string(score) + "'").code, 1) << score;
  Must("spamassassin sok=ok rewrite_subject=[junk] report_safe=0");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon("spamc -d 127.0.0.1 -K"));
  // All have one filter: who could teach it would have others' mail marked.
  EXPECT_THAT(Sh("printf 'Subject: a\\n\\na\\n' | spamc"), HasSubstr("autolearn=disabled"));
  // Five idle connections would have everybody's mail wait, and pass unmarked.
  EXPECT_NE(InPanel("runuser -u nobody -- spamc -d 127.0.0.1 -K").code, 0);
  // Marked only where domain and box both have the filter on. The second letter goes to an alias
  // of a box without it, the third to a box whose domain lacks it.
  EXPECT_TRUE(SpamArrives("on@spam.example", "on@spam.example", "[junk] offer"));
  EXPECT_TRUE(SpamArrives("alias@spam.example", "off@spam.example", "offer"));
  EXPECT_TRUE(SpamArrives("ann@plain.example", "ann@plain.example", "offer"));
}

// Some messages that take it minutes are enough for that.
TEST_F(FilterTest, ABusySpamFilterHoldsUpNoMail) {
  AddDomain("busy.example", "spamassassin=on");
  AddBox("ann@busy.example", "spamassassin=on");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("ann@busy.example")));
  // A stopped process keeps its socket, so connections still succeed but get no answer. Until the
  // CONT below only EXPECT is used: an ASSERT that fails would leave the filter stopped for later
  // tests.
  Sh("systemctl kill -s STOP spamd");
  EXPECT_TRUE(Sent("ann@busy.example", "unmarked", "--timeout 60"));
  EXPECT_TRUE(Holds("ann@busy.example", "Subject: unmarked"));
  Sh("systemctl kill -s CONT spamd");
}

// Their accounts own some of what they read, and of where they write: root would obey it, or follow a link.
TEST_F(FilterTest, NoFilterBecomesRootByItsOwnFiles) {
  // The brackets keep grep from finding its own command line, which holds "[s]pamd" and not
  // "spamd".
  EXPECT_EQ(InPanel("ps -eo ruser=,args= | grep -E '^root .*([s]pamd|[o]pendkim |[p]ostgrey |[c]lamav-milter )'").text,
            "");
  ASSERT_TRUE(Soon("pidof clamd"));
  // Tried in the mount namespace of clamd, as the user clamav. The error must be that of a
  // read-only mount, which holds even for a file's owner.
  EXPECT_THAT(InPanel("nsenter -m -t $(pidof clamd) runuser -u clamav chmod u+w /etc/clamav/freshclam.conf").text,
              HasSubstr("Read-only"));
}

TEST_F(FilterTest, AVirusIsRefusedForThoseWhoWantIt) {
  AddDomain("virus.example", "avcheck=on");
  AddDomain("virus.ex", "", "bob");  // begins as the other one does
  AddBox("ann@virus.example");
  AddBox("bob@virus.ex");
  ASSERT_TRUE(Settled());
  const std::string refused = Swaks("ann@virus.example", "sick", Virus) + " 2>&1 | grep -E '^<\\*\\* +55.*virus'";
  ASSERT_TRUE(Soon(refused));
  // Refused before and after, so the scanner was at work while the letter for the other domain
  // passed.
  EXPECT_TRUE(Soon(refused + " && " + Swaks("bob@virus.ex", "sick", Virus) + " && " + refused));
  EXPECT_TRUE(Arrives("ann@virus.example", "ann@virus.example", "sound"));

  // Whoever reaches the scanner can end it.
  const std::string reach = "/usr/bin/python3 -c 'import socket; socket.socket(1).connect(\"/run/clamav/clamd.ctl\")'";
  Sh(reach);
  // Connecting needs write permission on the socket; without it Python ends with an exception and
  // a code other than 0.
  EXPECT_NE(InPanel("runuser -u nobody -- " + reach).code, 0);

  // As after another mail server, which has a group of its own.
  Sh("chgrp root /run/clamav/clamd.ctl; PACKAGES_ON='" + server.software + "' etc/features/panvera-pkg-clamav.sh on");
  EXPECT_TRUE(Soon(refused));
}

// A dozen such letters would take all its places, and gigabytes of memory.
TEST_F(FilterTest, NoSmallLetterKeepsTheVirusScannerBusy) {
  ASSERT_TRUE(Soon("pidof clamd"));
  // The archive holds two files, each with 160000 * 57 = 9120000 characters of script, which
  // shrink to little as they repeat. It is sent as one chunk: its length in 4 bytes, the data, and
  // 4 zero bytes for the end. After 10 seconds without an answer recv throws, and the text lacks
  // "stream: OK".
  const auto answer = InPanel(R"sh(cat >/tmp/busy.py <<'END'
import io, socket, struct, zipfile
archive = io.BytesIO()
with zipfile.ZipFile(archive, "w", zipfile.ZIP_DEFLATED) as files:
    script = 'eval("\\x61"+"b");function f(a){return unescape("%61%62")}' * 160000
    for name in "ab":
        files.writestr(name + ".html", name + "<html><script>" + script + "</script></html>")
clamd = socket.socket(socket.AF_UNIX)
clamd.settimeout(10)
clamd.connect("/run/clamav/clamd.ctl")
clamd.sendall(b"zINSTREAM\0" + struct.pack("!I", len(archive.getvalue())) + archive.getvalue() + bytes(4))
print(clamd.recv(99))
END
python3 /tmp/busy.py 2>&1; rm /tmp/busy.py)sh");
  EXPECT_THAT(answer.text, HasSubstr("stream: OK"));
}

TEST_F(FilterTest, AFirstAttemptIsGreylistedForThoseWhoWantIt) {
  if (server.software.find("postgrey") == std::string::npos) return;
  AddDomain("grey.example", "greylist=on");
  AddDomain("white.example");
  AddBox("on@grey.example", "greylist=on");
  AddBox("off@grey.example", "aliases=alias");
  AddBox("ann@white.example");
  EXPECT_TRUE(Soon(Greylisted("on@grey.example")));
  for (const char* to : {"off@grey.example", "alias@grey.example", "ann@white.example"})
    EXPECT_TRUE(Sent(to, "first", "--quit-after RCPT")) << to;

  // With the client on the list even a first attempt passes; once it is taken off, the same
  // recipient is greylisted again.
  Must("greylist.edit sok=ok name=" + std::string(Client));
  EXPECT_TRUE(Sent("on@grey.example", "first", "--quit-after RCPT"));
  EXPECT_THAT(Must("greylist"), HasSubstr(Client));
  Must("greylist.delete elid=" + std::string(Client));
  EXPECT_TRUE(Soon(Greylisted("on@grey.example")));
}

}  // namespace mailkit
