// What the module checks and keeps by itself, whatever the server.
#include <kit/browser.h>
#include <libaxo/axoxml.h>

#include "mailkit.h"

const mailkit::Server mailkit::server = mailkit::Exim;

namespace mailkit {

using testing::HasSubstr;
using testing::Not;

// A request has to fail with its own words, and what LinesWith finds for "example" has to be the
// same before and after. A refusal that came too late, with a line already written, would pass the
// first check and show in the second.
TEST_F(MailTest, NoValueBecomesACommandAFileOrASecondLine) {
  AddDomain("check.example");
  AddBox("taken@check.example", "aliases=alias");
  // This box keeps nothing and hands its mail to taken@. One case below asks taken@ to forward to
  // circle@ without saving either: a letter would then go round between the two with no box to
  // stay in, so the request has to be refused although both addresses exist.
  AddBox("circle@check.example", "forward=taken@check.example dontsave=on");
  const std::string tables = LinesWith("example");
  // The password and the user stand in the prefix, so that a case with a wrong name or alias fails
  // for that and not for a field left out. The case that wants "fill this in" is written without
  // the prefix because the missing password is its point.
  const std::string box = "email.edit sok=ok domainname=check.example passwd=secret su=ann ";
  const std::string domain = "emaildomain.edit sok=ok su=ann ";
  const struct {
    std::string request, words;
  } cases[] = {
      {box + "'name=a`id`'", "not valid"},
      {box + "name=-x", "not valid"},
      {box + "name=../x", "not valid"},
      {box + "name=x@other.example", "not valid"},
      {box + "name=TAKEN", "is taken"},
      {box + "name=alias", "is taken"},
      {box + "name=x aliases=taken", "is taken"},
      {box + "name=x aliases=x", "is taken"},
      {box + "name=x aliases=a:b", "not valid"},
      {box + "name=x 'forward=|id@x.example'", "mail address"},
      {box + "name=x forward=/etc/passwd", "mail address"},
      {box + "name=x forward=:include:/etc/shadow@x.example", "mail address"},
      {box + "name=x forward=x@check.example", "itself"},
      {box + "name=x dontsave=on", "would be lost"},
      {"email.edit sok=ok elid=taken@check.example dontsave=on forward=circle@check.example", "would be lost"},
      {box + "name=x confirm=other", "differ"},
      {"email.edit sok=ok domainname=check.example name=x", "fill this in"},
      {"email.edit sok=ok elid=taken@check.example 'passwd=a\nb'", "one line"},
      {"email.responder sok=ok elid=taken@check.example 'arsubj=a\nBcc: x@y.example'", "one short line"},
      {domain + "name=CHECK.example", "already"},
      {domain + "name=0/25.2.0.192.in-addr.arpa", "enter a domain"},
      {domain + "name=server.example", "server itself"},
      {domain + "name=Gmail.com for_admin=on", "Anybody can have an address"},  // an archive says that it is hers
      {domain + "name=x.example ipsrc=203.0.113.1", "this server's addresses"},
      {domain + "name=x.example defaction=redir_email 'redirval=|id'", "mail address"},
      {domain + "name=x.example defaction=redir_domain redirval=x.example", "another domain"},
      {"blacklist.edit sok=ok 'name=${run{id}}'", "IP address"},
  };
  for (const auto& c : cases) EXPECT_TRUE(Fails(c.request, c.words));
  EXPECT_EQ(LinesWith("example"), tables);
}

TEST_F(MailTest, AUserReachesOnlyHisOwn) {
  AddDomain("anns.example");
  AddBox("ann@anns.example");
  // The request names ann as the owner but is made as bob. It goes through and the domain becomes
  // his, as the form read two lines below says: what a user writes there doesn't count.
  Must("emaildomain.edit sok=ok name=bobs.example owner=ann su=bob");
  AddBox("bob@bobs.example", "su=bob");
  EXPECT_THAT(Must("emaildomain.edit elid=bobs.example"), HasSubstr("owner: bob"));
  // The three replies are joined so that one check covers them. The form for a new box is among
  // them because it offers domains to choose from, and a name in that list would tell as much as
  // one in a table.
  EXPECT_THAT(Must("emaildomain su=bob") + Must("email su=bob") + Must("email.edit su=bob"), Not(HasSubstr("anns")));
  // The answer is the same "There is no mail" for reading, measuring, changing and deleting, so
  // bob doesn't learn whether the name exists. One request names his own domain beside ann's and
  // has to fail too.
  for (const std::string request :
       {"emaildomain.edit elid=anns.example", "emaildomain.delete 'elid=bobs.example, anns.example'",
        "emaildomain.suspend elid=anns.example", "emaildomain.getsize elids=anns.example", "email elid=anns.example",
        "email.edit sok=ok name=x passwd=secret plid=anns.example", "email.edit elid=ann plid=anns.example",
        "email.edit sok=ok elid=ann@anns.example passwd=stolen", "email.delete elid=ann@anns.example",
        "email.responder sok=ok elid=ann@anns.example arenable=on"})
    EXPECT_TRUE(Fails(request + " su=bob", "There is no mail"));
  EXPECT_TRUE(Fails("whitelist su=bob", "may not"));
  // Else authorities would write to him when he asks for that name's certificate.
  Sh("echo ServerNameParam panel.hoster.example >>etc/panvera.conf");
  // The parent domain is refused like the panel's own name, since whoever has hoster.example could
  // receive mail in its name. For bob, for_admin=on doesn't lift this.
  for (const char* name : {"panel.hoster.example", "hoster.example", "panel.hoster.example for_admin=on"})
    EXPECT_TRUE(Fails(std::string("emaildomain.edit sok=ok su=bob name=") + name, "People log in to this server"));
  // They may have been his when a backup was made that nobody could change since.
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  // Two names with two starters make four restores. Deleting afterwards is the probe: it ends with
  // 0 when the restore has made the domain, and that has to be so exactly when root started it. It
  // also clears the name, so nothing of one round is left for the next.
  for (const char* name : {"panel.hoster.example", "hoster.example"})
    for (const std::string starter : {"low", "root"}) {
      Sh("echo '<doc><elem name=\"emaildomain.edit\"><param name=\"name\">" + std::string(name) +
         "</param></elem></doc>' >tmp/then.xml");
      Must("backup2.metadata command=restore ours=on sealed=on user=bob filename=tmp/then.xml report_owner=" + starter);
      EXPECT_EQ(Call("emaildomain.delete elid=" + std::string(name)).code == 0, starter == "root") << name;
    }

  // The file is root's, so it counts towards the whole but not towards the owner. The awk below
  // adds the "whole" lines and subtracts the "owner" ones. The domain is asked for twice, in
  // different case: counted twice, it would give 6000 and not 3000.
  Sh("head -c 3000 /dev/zero >~ann/email/anns.example/ann/.maildir/new/roots");
  // Dovecot may have written its indexes meanwhile, as the owner.
  EXPECT_EQ(Sh("sbin/axoctl -m panvera emaildomain.getsize 'elids=anns.example, Anns.example' | "
               "awk '/^whole/ { n += $2 } /^owner/ { n -= $2 } END { print n }'"),
            "3000\n");

  Must("emaildomain.delete elid=bobs.example just_clear_db=on su=bob");
  EXPECT_EQ(LinesWith("bobs.example"), "");
}

TEST_F(MailTest, ABoxIsFoundByItsAddress) {
  for (const char* domain : {"found.example", "other.example"}) {
    AddDomain(domain);
    AddBox(std::string("desk@") + domain);
  }
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=globalindex&elid=Desk@found");
  EXPECT_EQ(browser.Text("main .found"), "Mailboxes, address: desk@found.example");
  browser.Press("main .found button");
  EXPECT_THAT(browser.Text("tbody"), testing::AllOf(HasSubstr("found.example"), Not(HasSubstr("other.example"))));
}

TEST_F(MailTest, ABoxTellsWithWhichNameOneLogsIn) {
  AddDomain("почта.example");
  AddBox("ann@почта.example");
  const std::string box = Must("email.edit elid=ann@почта.example"), tag = "\nlogin: ";
  ASSERT_THAT(box, HasSubstr(tag));
  // The assertion before this line is needed. Without the tag, find gives npos, and adding the
  // tag's 8 characters wraps round to 7: the log-in would be tried with some text from the form's
  // beginning instead of a clear failure.
  const size_t begin = box.find(tag) + tag.size();
  EXPECT_TRUE(Soon(LogsIn(box.substr(begin, box.find('\n', begin) - begin))));
}

TEST_F(MailTest, FormsBeginWithWhatCanServe) {
  AddUser("fay", "limit_emaildomains= limit_emails= limit_ssl=on");
  // The server's own name is "mail." and the domain, and no customer gets a certificate for it.
  Sh("hostname mail.fays.example");
  // The host name is changed just while the domain is made, since that is when the names for its
  // certificate are chosen. The form is read after the name is put back, so it shows what was
  // stored. With "mail.fays.example" taken by the server, the bare domain has to remain.
  AddDomain("fays.example", "secure=on", "fay");
  Sh("hostname server.example");
  EXPECT_THAT(Must("emaildomain.edit elid=fays.example"), HasSubstr("secure_alias: fays.example\n"));
  // This domain merely passes mail on to the other one. A new box is of use in fays.example, so
  // that has to be the form's first choice, although "alias" comes first in the alphabet.
  AddDomain("alias.example", "defaction=redir_domain redirval=fays.example", "fay");
  EXPECT_EQ(Value("email.edit su=fay", "string(//slist[@name='domainname']/*[1])"), "fays.example");
  Must("emaildomain.delete elid=fays.example");

  // A customer comes to the server that has the name of his old one's mail.
  AddDomain("moves.example", "secure=on", "fay");
  AddBox("box@moves.example");
  // The command stands last and empty, so that "dump" or "restore" can be added to the same line
  // and both work on the same file.
  const std::string dump = "backup2.metadata user=fay filename=tmp/fay.xml report_owner=root command=";
  Must(dump + "dump");
  Must("emaildomain.delete elid=moves.example");
  // The restore has to choose the names again: the dump was made while the server had another
  // name, and now "mail.moves.example" is the server's own. Taken over as saved, the alias
  // couldn't get its certificate.
  Sh("hostname mail.moves.example");
  Must(dump + "restore");
  Sh("hostname server.example");
  EXPECT_EQ(Value("email su=fay", "string(//elem/domain)"), "moves.example");
  EXPECT_THAT(Must("emaildomain.edit elid=moves.example"), HasSubstr("secure_alias: moves.example\n"));
  Must("emaildomain.delete elid=moves.example");
}

TEST_F(MailTest, LimitsHold) {
  AddUser("dan", "limit_emaildomains=1 limit_emails=1 limit_email_quota=10");
  AddDomain("dan.example", "", "dan");
  // The number in the answer is what there would be afterwards: one domain exists, this one would
  // be the second, and one is allowed. The refusal for mailboxes further down counts the same way.
  EXPECT_TRUE(Fails("emaildomain.edit sok=ok name=more.example su=dan", "2 mail domains"));
  AddBox("one@dan.example");
  // AddBox gave no size, so the box has the owner's limit of 10 MiB. One more than that is refused
  // on the next line.
  EXPECT_THAT(Must("email.edit elid=one@dan.example"), HasSubstr("maxsize: 10\n"));
  EXPECT_TRUE(Fails("email.edit sok=ok elid=one@dan.example maxsize=11", "11 MiB"));
  // These two are remarks and no refusals: Must succeeds, and the reply names both the small size
  // and the address that nobody has.
  EXPECT_THAT(Must("-o xml email.edit sok=ok elid=one@dan.example maxsize=2 forward=none@dan.example"),
              testing::AllOf(HasSubstr("box_without_room"), HasSubstr("forward_to_nobody")));
  AddDomain("left.example");
  AddBox("ann@left.example", "aliases=boss");
  // The forward names the alias "boss", not ann herself, and the domain's default names her
  // address. When she is deleted the reply has to list both, so aliases must be followed before
  // the forwards are searched.
  AddBox("info@left.example", "forward=boss@left.example");
  Must("emaildomain.edit sok=ok elid=left.example defaction=redir_email redirval=ann@left.example");
  EXPECT_THAT(Must("-o xml email.delete elid=ann@left.example"),
              testing::ContainsRegex("forwards_to_deleted.*\\*@left.example, info@left.example"));
  // Without su= this is the administrator's request, and still dan's limit counts, because the
  // domain is his.
  EXPECT_TRUE(Fails("email.edit sok=ok name=two plid=dan.example passwd=secret", "2 mailboxes"));
  // The shell makes the lists, each with 1001 entries where 1000 are taken. The double quotes
  // around them keep a list together as one argument: otherwise the spaces from seq would split it
  // into many.
  for (const char* list : {"aliases=$(seq -s' ' 1001)", "forward=$(seq -s' ' -f %g@x.example 1001)"})
    EXPECT_TRUE(Fails(std::string("email.edit sok=ok elid=one@dan.example su=dan \"") + list + '"', "have 1000 other"));

  // But an administrator brings back all that he had.
  const std::string backup = "backup2.metadata user=dan filename=tmp/dan.xml report_owner=root ours=on command=";
  Must(backup + "dump");
  Must("email.delete elid=one@dan.example");
  // The new box takes the one place that dan's limit leaves, so the restore has to go beyond it.
  // Both boxes in the list afterwards show that it neither refused nor replaced one with the
  // other.
  AddBox("two@dan.example");
  Must(backup + "restore");
  EXPECT_THAT(Must("email su=dan"), testing::AllOf(HasSubstr("\none "), HasSubstr("\ntwo ")));

  // A box from before the limit keeps its size when something else is changed.
  Must("user.edit sok=ok elid=dan limit_emaildomains= limit_emails= limit_email_quota=");
  AddBox("free@dan.example");
  Must("user.edit sok=ok elid=dan limit_emaildomains= limit_emails= limit_email_quota=10");
  // The form sends the empty size back unchanged, as dan, whose limit is 10 by now. It must
  // neither be refused for that nor be filled with the 10 that a new box gets.
  Must("email.edit sok=ok elid=free@dan.example maxsize= note=mine su=dan");
  EXPECT_EQ(Value("email.edit elid=free@dan.example", "string(//maxsize)"), "");
}

TEST_F(MailTest, ALockedOrVastBoxKeepsNoOtherFromBeingMeasured) {
  AddDomain("locked.example");
  AddDomain("measured.example", "", "bob");
  AddBox("box@locked.example");
  AddBox("box@measured.example");
  // The log-in comes first because Dovecot then makes the index files. The lock below opens
  // dovecot.index.log with 'r+', which fails when there is none.
  ASSERT_TRUE(Soon(LogsIn("box@locked.example")));
  Sh("runuser -u bob -- sh -c 'head -c 3M /dev/zero >~bob/email/measured.example/box/.maildir/new/1'");
  const std::string lock =
      "import fcntl, time; file = open('dovecot.index.log', 'r+'); fcntl.lockf(file, 2); "
      "print(flush=True); time.sleep(60)";
  // The script prints a line once it holds the lock, and head waits for that line at the pipe. So
  // the measuring can't begin before the box is locked.
  Sh("cd ~ann/email/locked.example/box/.maildir && mkfifo /tmp/held && "
     "(runuser -u ann -- python3 -c " +
     testkit::Quote(lock) + " >/tmp/held 2>&1 &) && head -n 1 /tmp/held");
  AddBox("vast@locked.example");
  const std::string gigabytes =
      "import sys; sys.stdout.buffer.write(bytes.fromhex('28b52ffd0040' + '02001041' * 32768 + '0b000041'))";
  // On disk this letter has 6 + 4 * 32768 + 4 = 131082 bytes, about an eighth of a MiB, which is
  // shown as 0. A larger number would mean that its unpacked size was taken.
  Sh("runuser -u ann -- sh -c " +
     testkit::Quote("python3 -c \"" + gigabytes + "\" >~ann/email/locked.example/vast/.maildir/new/1"));
  // The lock is held for 60 seconds and the pass may take 50. If it waited for the lock, timeout
  // would end it and the code would not be 0.
  EXPECT_EQ(InPanel("timeout 50 sbin/axoctl -m panvera recache.email.used").code, 0);
  EXPECT_EQ(Sh("sqlite3 etc/panvera.db \"SELECT used FROM email WHERE path LIKE '%/measured.example/box'\""), "3\n");
  EXPECT_EQ(Sh("sqlite3 etc/panvera.db \"SELECT used FROM email WHERE path LIKE '%/vast'\""), "0\n")
      << "it was unpacked for that";
}

TEST_F(MailTest, APasswordTravelsAsItsHash) {
  AddDomain("hash.example");
  AddBox("old@hash.example");
  // Asking for the hash helps no user, not even for his own box. The same request without su=ann,
  // just below, gets it.
  EXPECT_THAT(Must("email.edit elid=old@hash.example needhash=on su=ann"), Not(HasSubstr("passwd: ")));
  const std::string hash =
      Sh("sbin/axoctl -m panvera email.edit elid=old@hash.example needhash=on | sed -n 's/^passwd: //p' | tr -d '\\n'");
  EXPECT_THAT(hash, testing::StartsWith("{SHA512-CRYPT}$6$"));
  // The hash is handed on as it is, without anybody knowing the password. That the copy accepts
  // the usual password in the log-in further down shows that it was stored as a hash and not
  // hashed once more.
  Must("email.edit sok=ok name=copy plid=hash.example disablepasswordcheck=yes 'passwd=" + hash + "'");
  // Without hash=on the braces are part of what was typed. The log-in below therefore uses the
  // whole text "{PLAIN}typed", and "typed" alone isn't meant to be the password.
  Must("email.edit sok=ok name=typed plid=hash.example passwd={PLAIN}typed");
  // With hash=on a user hands in a hash himself, and its cost is then his choice, while the server
  // pays it at each log-in. The list has high costs in several schemes, a scheme in small letters,
  // and encoded forms, which must not hide what is inside.
  for (const char* endless :
       {"{SHA512-CRYPT}$6$rounds=999999999$salt$x", "{blf-crypt}$2y$31$x", "{PBKDF2}$1$x$999999999$x",
        "{BLF-CRYPT}$2y$12$x", "{SHA512-CRYPT}$6$rounds=99999$salt$x",
        "{ARGON2ID}$argon2id$v=19$m=9999999,t=3,p=1$x$x", "{CRYPT.B64}JDYkcm91bmRzPTk5OTk5OTk5OSR4", "{OTP.B64}eA=="})
    EXPECT_TRUE(Fails("email.edit sok=ok elid=copy@hash.example hash=on su=ann 'passwd=" + std::string(endless) + "'",
                      "too long to check"));
  // From a backup the box comes back nevertheless.
  Sh("echo \"<doc><elem name='email.edit'><param name='name'>slow</param><param name='domainname'>hash.example</param>"
     "<param name='passwd'>{OTP.B64}eA==</param></elem></doc>\" >tmp/slow.xml");
  Must("backup2.metadata command=restore report_owner=root user=ann filename=tmp/slow.xml");
  EXPECT_THAT(Must("email su=ann"), HasSubstr("slow ")) << Sh("cat var/backup2_restore_report.root.xml");
  EXPECT_THAT(Sh("cat var/backup2_restore_report.root.xml"), HasSubstr("change_field"));
  EXPECT_TRUE(Soon(LogsIn("copy@hash.example")));
  EXPECT_TRUE(Soon(LogsIn("typed@hash.example", "{PLAIN}typed")));
  // No file of the panel or of Dovecot may hold the password in clear. grep ends with 1 when it
  // finds nothing, so the text is compared and not the code.
  EXPECT_EQ(InPanel("grep -rl " + std::string(Password) + " etc var /etc/dovecot").text, "");
}

TEST_F(MailTest, TheOlderBackupBringsDomainsAndBoxesBack) {
  Sh("echo 'Option EnableOldBackup' >>etc/panvera.conf");
  Restart();
  AddDomain("old.example", "defaction=redir_email redirval=all@old.example");
  AddBox("all@old.example", "aliases=info forward=x@far.example note=mine");
  AddBox("shut@old.example");
  Must("email.suspend elid=shut@old.example");
  Must("email.responder sok=ok elid=all@old.example arenable=on arsubj=Away 'arbody=Back soon'");
  // The entry is put in twice, after name= and after folder_1=, so the second one brings script=on
  // along in both places. That makes one rule of another kind between two plain ones, and the
  // order of the three has to survive as well.
  for (const char* rule : {"one", "webmail script=on", "two"})
    Must("addsorter plid=all@old.example name=" + std::string(rule) +
         " what_1=subject match_1=contains text_1=x what_2=size compare_2=over size_2=9 deed_1=fileinto folder_1=" +
         rule);
  // Everything a restore could lose is joined into one text: the domain, the box, its responder,
  // the list with the suspended box, and the rules. sed cuts the number at the beginning of each
  // rule, which may be another one after the restore.
  const auto state = [] {
    return Must("emaildomain.edit elid=old.example") + Must("email.edit elid=all@old.example") +
           Must("email.responder elid=all@old.example") + Must("email elid=old.example") +
           Sh("sbin/axoctl -m panvera email.sorter elid=all@old.example | sed 's/^[0-9]*//'");
  };
  const std::string before = state();
  // The list is read while the domain still exists, and is used after the deletion.
  const axo_xml::XmlString list(Must("-o xml backup.list alldata=on filter=on username=ann"));
  Must("emaildomain.delete elid=old.example");

  for (int time = 0; time < 2; ++time) {  // also over what is there
    for (const auto& item : list.GetNodes("/doc/elem[starts-with(backup/type, 'email')]")) {
      // Fields from both halves of an entry go into one request. "data" is read second, so where
      // both halves have a field of the same name, its value counts. Nodes that aren't elements
      // are passed over.
      StringMap params;
      for (const char* half : {"backup", "data"})
        if (const auto values = item.FindNode(half))
          for (auto value = values.FirstChild(); value; value = value.Next())
            if (value.IsNode()) params[value.Name()] = value.Str();
      if (params["box"].ends_with("@old.example") || params["name"] == "old.example") {
        // The entry's own type chooses the function, so a domain goes to restore.emaildomain and a
        // box to restore.email. The values are quoted because some hold spaces, as "Back soon"
        // does.
        std::string request = "restore." + params["type"];
        for (const auto& [name, value] : params) request += " " + testkit::Quote(name + "=" + value);
        Must(request);
      }
    }
    EXPECT_EQ(state(), before);
  }
  EXPECT_NE(Call("restore.email partname=sorter1 box=all@old.example owner=ann name=two what_1=x deed_1=keep").code, 0);
  EXPECT_EQ(state(), before) << "the rule that is here stays when the saved one isn't taken";
  Must("restore.emaildomain partname=metadata name=old.example owner=ann active=off int_suspend=on");
  EXPECT_EQ(state(), before) << "it was suspended with its owner, who isn't any more";
  EXPECT_TRUE(Soon(LogsIn("all@old.example"))) << "by its hash";
  Must("restore.email partname=metadata box=slow@old.example name=slow domainname=old.example owner=ann "
       "'passwd={BLF-CRYPT}$2y$12$x' 'aliases=all late'");
  EXPECT_THAT(Must("email.edit elid=slow@old.example"), HasSubstr("aliases: late\n")) << "\"all\" is a box";
  EXPECT_TRUE(Fails("restore.email partname=metadata box=new@old.example name=new domainname=old.example passwd=" +
                        std::string(Password) + " owner=bob",
                    "no mail domain"))
      << "somebody else had the domain";
  // Here no domainname is given, so the domain has to be taken from the address, and its capitals
  // must not make it look like a domain that nobody has.
  EXPECT_TRUE(
      Fails("restore.email partname=metadata box=new@OLD.example name=new owner=bob passwd=" + std::string(Password),
            "no mail domain"));
  Must("user.edit sok=ok limit_emaildomains= limit_emails= limit_ssl=on elid=ann");
  // One names a certificate that isn't there, the other a name that lies in another domain. In
  // both cases the domain comes back, with a remark, instead of being left out. It is deleted
  // after each round so that the second restore makes it anew.
  for (const std::string gone : {"ssl_name=gone", "ssl_name=selfsigned secure_alias=mail.old.example"}) {
    EXPECT_THAT(Must("restore.emaildomain partname=metadata name=bare.example owner=ann secure=on " + gone),
                HasSubstr("restored without SSL"));
    Must("emaildomain.delete elid=bare.example");
  }
}

TEST_F(MailTest, ACertificateThatIsGoneDoesNotKeepDovecotDown) {
  ASSERT_TRUE(Settled());
  // Both blocks are written alike, but the key of "gone" is a link to nowhere. Dovecot reads such
  // a file while it reads its settings, so one missing key makes the whole configuration fail. The
  // check may put aside that one block and has to leave "good" alone.
  Sh(R"(cd /etc/dovecot/certs; ln -s /nowhere ../ssl/gone.key
    block() {
      printf 'local_name %s {\n\tssl_cert = </etc/dovecot/private/dovecot.pem\n\tssl_key = <%s\n}\n' $1 $2 >$1.conf
    }
    block good /etc/dovecot/private/dovecot.key; block gone /etc/dovecot/ssl/gone.key)");
  Must("dovecot.certs.check");
  EXPECT_EQ(Sh("doveconf -n >/dev/null && ls /etc/dovecot/certs"), "gone.conf.away\ngood.conf\n");
  Sh("ln -sf /etc/dovecot/private/dovecot.key /etc/dovecot/ssl/gone.key");  // as once their disk is mounted
  Must("dovecot.certs.check");
  EXPECT_EQ(Sh("doveconf -n >/dev/null && ls /etc/dovecot/certs"), "gone.conf\ngood.conf\n");
}

TEST_F(MailTest, DovecotStartsThoughACustomerHasTakenAllNamesInTmp) {
  // The file system's own top folder takes the one inode, so nobody can create a file in /tmp, as
  // when all names were taken. The second restart lets Dovecot go on with the real /tmp.
  EXPECT_EQ(InPanel("mount -t tmpfs -o nr_inodes=1 tmpfs /tmp; systemctl restart dovecot").code, 0);
  Sh("umount /tmp; systemctl restart dovecot");
}

TEST_F(MailTest, ACustomerMakesHisMailInTheBrowser) {
  AddUser("eve", "limit_emaildomains= limit_emails=");
  testkit::Browser browser(system());
  const std::string panel = "https://127.0.0.1:1500/panvera";
  Sh("sbin/webgated 127.0.0.1 1500");
  ASSERT_TRUE(Soon("curl -ks " + panel));
  browser.Open(panel);
  browser.Type("[name=username]", "eve");
  browser.Type("[name=password]", "eve-secret");
  browser.Press("form.sheet button.main");
  browser.Open(panel + "?func=emaildomain.edit");
  // The name is typed and shown in its own letters, in the list and in the form. Mail uses the
  // xn-- form of it, as the addresses in the delivery below do.
  browser.Type("[name=name]", "bücher.example");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("tbody a"), "bücher.example");
  browser.Press("tbody a");
  EXPECT_EQ(browser.Eval("document.querySelector('#in-name').value"), "bücher.example");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Mail domains");
  browser.Open(panel + "?func=email.edit");
  browser.Type("[name=name]", "eve");
  browser.Type("[name=passwd]", Password);
  browser.Type("[name=aliases]", "info");
  browser.Press("form.sheet button.main");
  browser.Press("tbody a");
  browser.Type("[name=maxsize]", "20");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("0 / 20"));
  EXPECT_TRUE(Arrives("info@xn--bcher-kva.example", "eve@xn--bcher-kva.example", "hello"));
  Sh("runuser -u eve -- mkdir -p ~eve/emails/kept");
  // The question before deleting has to mention mail for the home folder, which contains "email",
  // and for "email" itself. "emails" begins with the same letters but is another folder, so
  // comparing beginnings alone would give a false warning there.
  for (const auto& [folder, told] : {std::pair{"", true}, {"email", true}, {"emails", false}}) {
    browser.Open(panel + "?func=file&elid=" + folder);
    EXPECT_EQ(
        browser.Eval("document.querySelector('.do-delete').dataset.confirm").find("All mail") != std::string::npos,
        told)
        << folder;
  }
  // The list of mailboxes comes last on purpose: the browser stays on it, filtered, and the lines
  // after the loop tick and delete the box there. With the order turned round they would delete
  // the domain.
  for (const std::string list : {"emaildomain", "email"}) {
    browser.Open(panel + "?func=" + list + ".filter");
    browser.Type("[name=name]", "e");
    browser.Press("form.sheet button.main");
    EXPECT_THAT(browser.Text("tbody"), HasSubstr("bücher.example")) << list;
  }
  browser.Tick("tbody [name=elid]");
  browser.Press(".do-delete");
  EXPECT_EQ(Must("email su=eve"), "");
}

}  // namespace mailkit
