// Mail and the other modules: certificates, transfers, backups and accounts.
#include <kit/browser.h>

#include "mailkit.h"

const mailkit::Server mailkit::server = mailkit::Exim;

namespace mailkit {

using testing::HasSubstr;
using testing::Not;

class Neighbours : public MailTest {
 protected:
  static constexpr char Limits[] = "limit_emaildomains= limit_emails= limit_ssl=on";

  static void AddCertificate(const std::string& owner, const std::string& name, const std::string& org) {
    Must("sslcert.add sok=ok crttype=selfsigned code=XX state=XX city=XX department=XX email=a@b.example su=" + owner +
         " name=" + name + " domain=" + name + ".example org=" + org);
  }

  static std::string Query(const std::string& sql) {
    return Line("sqlite3 -cmd '.timeout 30000' etc/panvera.db " + testkit::Quote(sql));
  }

  static void ExpectShown(const std::string& name, const std::string& text) {
    for (const int port : {993, 465}) EXPECT_TRUE(Soon(Shown(name, port), text)) << port;
  }
};

TEST_F(Neighbours, ADomainFollowsItsCertificate) {
  AddUser("cat", Limits);
  AddCertificate("cat", "one", "First");
  AddCertificate("cat", "two", "Second");
  AddCertificate("ann", "anns", "Foreign");
  AddDomain("anns.cert.example");
  AddDomain("cert.example", "secure=on ssl_name=one secure_alias=imap.cert.example", "cat");
  ExpectShown("imap.cert.example", "First");
  EXPECT_EQ(Value("sslcert su=cat", "string(//elem[name='one']/emaildomains)"), "cert.example");
  EXPECT_EQ(Value("emaildomain.edit su=cat name=other.example", "count(//slist[@name='ssl_name']/*[@key='two'])"), "1");

  const std::string edit = "emaildomain.edit sok=ok su=cat elid=cert.example ";
  const struct {
    std::string request, words;
  } cases[] = {{edit + "ssl_name=anns", "owner's certificates"},
               {edit + "secure_alias=mail.xcert.example", "name below it"},
               {edit + "secure_alias=../cert.example", "name below it"},
               {edit + "secure_alias=mail.anns.cert.example", "another account"},
               {"emaildomain.edit sok=ok su=cat name=imap.cert.example secure=on secure_alias=imap.cert.example",
                "for mail already"},
               {"emaildomain.edit sok=ok elid=anns.cert.example secure=on ssl_name=anns", "allowed HTTPS"},
               {"sslcert.delete su=cat elid=one", "use"},
               {"sslcert.delete elid=cat%#%one", "use"}};
  for (const auto& c : cases) EXPECT_TRUE(Fails(c.request, c.words));

  testkit::Browser browser(system());
  LogIn(browser, "cat");
  browser.Open(PanelUrl + "?func=emaildomain.edit&elid=cert.example");
  Must("sslcert.replace sok=ok su=cat elid=one ssl_cert=two 'email_domains=cert.example imap.cert.example'");
  browser.Press("form.sheet button.main");  // it still has the former one
  EXPECT_EQ(browser.Text("h1"), "Mail domains");
  Must("sslcert.delete su=cat elid=one");
  ExpectShown("imap.cert.example", "Second");
  // The first of these has a chain and covers the domain itself, the next one neither.
  for (const std::string name : {"Chained/CN=cert.example", "Third/CN=two.example"}) {
    Sh("openssl req -x509 -newkey rsa:2048 -nodes -subj /O=" + name + " -keyout /tmp/key -out /tmp/crt");
    Must("sslcert.hardreplace elid=cat%#%two \"crt=$(cat /tmp/crt)\" \"key=$(cat /tmp/key)\"" +
         std::string(name[0] == 'C' ? " \"cacrt=$(cat /tmp/crt)\"" : ""));
    ExpectShown("imap.cert.example", name.substr(0, name.find('/')));
  }

  AddDomain("plain.example", "", "cat");
  browser.Open(PanelUrl + "?func=emaildomain.edit&elid=plain.example");
  Must("emaildomain.edit sok=ok su=cat elid=plain.example secure=on ssl_name=two");
  browser.Press("form.sheet button.main");  // it was open before the domain had one
  EXPECT_EQ(browser.Text("h1"), "Mail domains");
  EXPECT_EQ(Value("emaildomain.edit elid=plain.example", "string(//ssl_name)"), "two");

  // Whoever may not look at certificates keeps his.
  Must("userrights.suspend plid=cat elid=sslcert");
  browser.Open(PanelUrl + "?func=emaildomain.edit&elid=cert.example");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Mail domains");
  EXPECT_EQ(Value("emaildomain.edit elid=cert.example", "string(//ssl_name)"), "two");
  Must("userrights.resume plid=cat elid=sslcert");

  Must(edit + "secure_alias=");
  ExpectShown("mail.cert.example", "Third");
  EXPECT_EQ(Sh("find /etc -name 'imap.cert.example*'"), "");
  Must(edit + "secure=off");
  EXPECT_EQ(Sh("find /etc -name '*.cert.example*'"), "");
}

TEST_F(Neighbours, ADomainIsHandedOverWithMailRulesAndCertificate) {
  for (const char* user : {"giver", "heir"}) AddUser(user, Limits);
  AddDomain("pass.example", "secure=on", "giver");
  AddDomain("empty.example", "secure=on ssl_name=mail.pass.example", "giver");
  AddDomain("below.pass.example", "", "giver");
  const std::string box = "box@pass.example";
  AddBox(box, "aliases=alias");
  Must("addsorter name=rule what_1=subject text_1=sorted deed_1=fileinto folder_1=Sorted plid=" + box);
  ASSERT_TRUE(Arrives(box, box, "before"));
  // He knows the password of a box that goes, and could read the others through it.
  AddBox("other@pass.example");
  Sh("cd ~giver/email/pass.example/box/.maildir && runuser -u giver -- ln -s ../../other/.maildir .Other && "
     "runuser -u giver -- ln -s ~heir/email/heir.example/box/.maildir .Heirs && runuser -u giver -- ln -s .Sorted "
     ".Same");

  // He would go on getting the letters, also those of a box that comes later.
  Must("addsorter script=on name=shown plid=" + box);
  Sh("cd ~giver/email/pass.example && mkdir -p later && echo 'discard;' >box/.sieve/shown.sieve && "
     "echo 'discard;' | tee other/.dovecot.sieve >later/.dovecot.sieve && chown -R giver: .");

  Sh("sed -i '/^other@pass/d' /etc/dovecot/dovecot.passwd");

  Must("user.suspend elid=giver");  // it wakes with its new owner
  HandOver("pass.example", "giver", "heir");
  ASSERT_EQ(End(), "done") << Newest("error");
  EXPECT_TRUE(Soon(LogsIn("other@pass.example"))) << "with its line missing before";
  EXPECT_THAT(Newest("error"), HasSubstr("box/.maildir/.Heirs, email/pass.example/box/.maildir/.Other"));
  EXPECT_EQ(Sh("find ~heir/email -type l"), Sh("ls -d ~heir/email/pass.example/box/.maildir/.Same"));
  ASSERT_TRUE(Settled());

  EXPECT_EQ(Value("emaildomain su=heir", "count(//elem)"), "3");
  EXPECT_EQ(Must("emaildomain su=giver") + Must("sslcert su=giver") + LinesWith("/giver/"), "");
  EXPECT_TRUE(Arrives("alias@pass.example", box, "after"));
  EXPECT_TRUE(Soon(Fetch(box), "Subject: before"));
  ASSERT_TRUE(Sent(box, "sorted"));
  EXPECT_TRUE(Delivered(Fetch(box, "Sorted"), "Subject: sorted"));
  AddBox("later@pass.example");
  for (const std::string one : {"other@pass.example", "later@pass.example"}) EXPECT_TRUE(Arrives(one, one, "kept"));
  EXPECT_EQ(Value("email.sorter elid=" + box, "string(//elem[name='shown']/state)"), "off");
  ExpectShown("mail.pass.example", "mail.pass.example");
  EXPECT_EQ(Sh("find ~giver/email -mindepth 1; find ~heir/email -ignore_readdir_race ! -user heir; find "
               "/etc/dovecot/ssl -xtype l"),
            "");
}

TEST_F(Neighbours, DeliveriesThatAnOwnerHoldsUpLeaveTheOthersPlaces) {
  AddUser("holder", Limits);
  AddDomain("free.example");
  AddBox("ann@free.example");
  HoldUpMail("holder", "held.example", 11);
  EXPECT_TRUE(Soon("ps -C lmtp -o euser= | grep -c holder", "100"));
  EXPECT_TRUE(Arrives("ann@free.example", "ann@free.example", "free"));
}

TEST_F(Neighbours, DeliveriesThatFailKeepNobodyElseWaiting) {
  for (const std::string name : {"calm", "fails"}) {
    AddDomain(name + ".example", "", name == "calm" ? "ann" : "bob");
    AddBox("box@" + name + ".example");
  }
  const std::string box = "box@fails.example", rule = "~bob/email/fails.example/box/.dovecot.sieve";
  ASSERT_TRUE(Arrives(box, box, "before"));
  ASSERT_TRUE(Settled());
  WriteCrashingRule("bob", rule);
  Sh("doveadm reload; sleep 1; for letter in $(seq 40); do echo | sendmail " + box + "; done");
  EXPECT_TRUE(Arrives("box@calm.example", "box@calm.example", "calm"));
  EXPECT_EQ(Sh("journalctl -q -u dovecot | grep 'lmtp.*throttling' || true"), "");
  Sh("rm " + rule);
  EXPECT_TRUE(Arrives(box, box, "after"));
}

// Twenty messages a second come to a full box, and its owner's mail program has a session in which it keeps others.
// Each notes what the server has taken.
constexpr char Busy[] = R"(import imaplib, os, smtplib, ssl, threading, time
host, box, taken = '198.51.100.1', 'box@moving.example', open('/tmp/taken', 'w')
def send(name):
  with smtplib.SMTP(host, 25, 'client.outside.example') as server:
    server.sendmail('sender@outside.example', box, 'Subject: %s\n\nText\n' % name)
def keep(name, sessions=[]):
  if not sessions:
    sessions.append(imaplib.IMAP4_SSL(host, ssl_context=ssl._create_unverified_context()))
    sessions[0].login(box, 'box-secret')
  try:
    if sessions[0].append('INBOX', None, None, b'Subject: %s\r\n\r\nText\r\n' % name.encode())[0] != 'OK':
      raise OSError
  except imaplib.IMAP4.abort:
    sessions.clear()
    raise
def work(task, name):
  number = 0
  while not os.path.exists('/tmp/enough'):
    number += 1
    try:
      task('%s%d' % (name, number))
      taken.write('%s%d\n' % (name, number))
    except (OSError, imaplib.IMAP4.error, smtplib.SMTPException):
      pass
    time.sleep(.2)
works = [(keep, 'kept')] + [(send, 'sent%d-' % thread) for thread in range(5)]
threads = [threading.Thread(target=work, args=each) for each in works]
for thread in threads: thread.start()
for thread in threads: thread.join())";

TEST_F(Neighbours, MailThatComesWhileItsDomainIsHandedOverArrivesOnce) {
  for (const char* user : {"leaver", "taker"}) AddUser(user, Limits);
  AddDomain("moving.example", "", "leaver");
  const std::string box = "box@moving.example";
  AddBox(box);
  ASSERT_TRUE(Arrives(box, box, "first"));
  Sh("cd ~leaver/email/moving.example/box/.maildir/new && yes 'Subject: old' | head -n 5000 | "
     "runuser -u leaver -- split -a 4 -l 1 - 1.old");
  Sh("(ip netns exec outside python3 -c " + testkit::Quote(Busy) +
     " >/tmp/busy 2>&1; touch /tmp/over) >/dev/null 2>&1 & true");
  for (const std::string name : {"kept1", "sent"}) ASSERT_TRUE(Delivered(Inbox(box) + " | grep " + name));
  HandOver("moving.example", "leaver", "taker");
  ASSERT_EQ(End(), "done") << Newest("error");
  Sh("sleep 2; touch /tmp/enough");
  ASSERT_TRUE(Soon("cat /tmp/over")) << Sh("cat /tmp/busy");

  const std::string names = Inbox(box) + " | sed -n 's/^Subject: //p' | sort >/tmp/names; ";
  EXPECT_TRUE(Delivered(names + "! sort /tmp/taken | comm -23 - /tmp/names | grep ."));
  EXPECT_EQ(Sh(names + "uniq -cd /tmp/names | xargs; cat /tmp/busy"), "5000 old\n");
  EXPECT_EQ(Sh("find ~leaver/email -mindepth 1; find ~taker/email -ignore_readdir_race ! -user taker"), "");
}

TEST_F(Neighbours, RulesAreCheckedAndComeBackFromWhatTheirFormsSay) {
  AddDomain("rules.example");
  for (const char* box : {"ann@rules.example", "copy@rules.example"}) AddBox(box);
  const std::string add = "addsorter su=ann plid=ann@rules.example ", home = "~ann/email/rules.example/";
  Must(add + "name=own what_1=size compare_1=under size_1=5 deed_1=fileinto folder_1=Small");
  const std::string id = Value("email.sorter elid=ann@rules.example", "string(//elem/id)");
  const struct {
    std::string request, words;
  } cases[] = {{add + "name=own", "already"},
               {add + "name=x what_1=subject 'text_1=a\nb'", "one short line"},
               {add + "name=x what_1=size 'size_1=1) {'", "number of KiB"},
               {add + "name=x deed_1=pipe", "not valid"},
               {add + "name=x deed_1=fileinto folder_1=../x", "folder's name"},
               {add + "name=x deed_1=redirect 'address_1=|id'", "mail address"},
               {add + "name=../x script=on", "imported script"},
               {"email.sorter elid=ann@rules.example su=bob", "no mailbox"},
               {"email.sorter.cond.delete su=bob elid=1 plid=ann@rules.example/" + id, "no mailbox"},
               {"email.sorter.delete plid=copy@rules.example elid=" + id, "no such rule"}};
  for (const auto& c : cases) EXPECT_TRUE(Fails(c.request, c.words));

  // As a backup carries them.
  std::string copy = "addsorter name=own pos=pos_last plid=copy@rules.example";
  for (const std::string kind : {"cond", "action"}) {
    const std::string way =
        Value("email.sorter." + kind + " plid=rules.example/ann@rules.example elid=" + id, "string(/doc/plid)");
    copy += " " + Line("sbin/axoctl -m panvera email.sorter." + kind + ".edit elid=1 plid=" + way +
                       " | sed -n 's/^\\([a-z]*\\): \\?/\\1_1=/p' | tr '\\n' ' '");
  }
  Must(copy);
  EXPECT_EQ(Sh("cat " + home + "copy/.sieve/*"), Sh("cat " + home + "ann/.sieve/*"));

  // A webmail's filters, which it has Dovecot put there and follow. That looks for new boxes once a second.
  ASSERT_TRUE(Soon("doveadm user -f home ann@rules.example", "/ann"));
  Sh("rm " + home + "ann/.dovecot.sieve; echo 'stop;' | doveadm sieve put -a -u ann@rules.example mine");
  Must(add + "name=more");
  EXPECT_THAT(Sh("cat " + home + "ann/.dovecot.sieve"), testing::ContainsRegex("\"mine\";\ninclude .*rule-" + id));
  EXPECT_EQ(Sh("cd " + home + "ann/.sieve; cat mine.sieve; rm -r mine.sieve tmp"), "stop;\n");

  // A script from elsewhere stays as it is, and root follows no link.
  Sh("cd " + home + "ann; echo 'keep;' >.sieve/old.sieve; ln -sf /etc/hostname .dovecot.sieve");
  const std::string host = Sh("cat /etc/hostname");
  Must(add + "name=old script=on pos=" + id);
  EXPECT_THAT(Sh("cat " + home + "ann/.dovecot.sieve"), testing::ContainsRegex("\"old\";\ninclude .*rule-" + id));
  EXPECT_EQ(Sh("cat /etc/hostname"), host);
  EXPECT_THAT(Must("-o xml email.sorter.action.edit sok=ok deed=redirect address=none@rules.example "
                   "plid=ann@rules.example/" +
                   id),
              HasSubstr("forward_to_nobody"));
  Must("email.sorter.delete plid=ann@rules.example elid=" + id);
  Sh("rm " + home + "ann/.dovecot.sieve");
  Must("recache.email.filter");
  EXPECT_EQ(Sh("cd " + home + "ann; ls .sieve; grep -c old .dovecot.sieve"), "old.sieve\n1\n");
}

TEST_F(Neighbours, TheWizardMakesAMailDomainAndACustomerARule) {
  testkit::Browser browser(system());
  const std::string panel = "https://127.0.0.1:1500/panvera";
  Sh("sbin/webgated 127.0.0.1 1500");
  ASSERT_TRUE(Soon("curl -ks " + panel));
  Must(
      "user.add sok=ok name=wiz passwd=wiz-secret confirm=wiz-secret limit_emaildomains= limit_emails= emaildomain=on "
      "emaildomain_name=wiz.example");
  AddBox("wiz@wiz.example", "su=wiz");

  browser.Open(panel);
  browser.Type("[name=username]", "wiz");
  browser.Type("[name=password]", "wiz-secret");
  browser.Press("form.sheet button.main");
  browser.Open(panel + "?func=email&elid=wiz.example");
  const auto open = [&browser](const std::string& button) {
    browser.Tick("tbody [name=elid]");
    browser.Press(".do-" + button);
  };
  const auto add = [&browser](const std::string& field, const std::string& value) {
    browser.Press(".do-new");
    browser.Type("[name=" + field + "]", value);
    browser.Press("form.sheet button.main");
    EXPECT_THAT(browser.Text("tbody"), HasSubstr(value));
  };
  const auto back = [&browser] {
    browser.Open(browser.Eval("[...document.links].find(link => link.textContent == 'Back').href"));
  };
  open("sorter");
  add("name", "Letters");
  open("conds");
  add("text", "weekly");
  back();
  open("actions");
  add("folder", "News");
  back();
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("Works"));
  back();
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("wiz.example"));
}

TEST_F(Neighbours, TheDefaultUserMayHaveMailThoughHeWasThereBeforeIt) {
  AddUser("www-root");
  ASSERT_EQ(Query("DELETE FROM userprops WHERE name LIKE 'limit_email%' AND "
                  "users=(SELECT id FROM users WHERE name='www-root')"),
            "");
  Restart();
  AddDomain("default.example", "", "www-root");
  AddBox("admin@default.example");
}

TEST_F(Neighbours, BoxesLogInWhicheverWayTheirPasswordsAreKept) {
  AddDomain("auth.example");
  AddBox("hashed@auth.example");
  const auto keep = [](const std::string& way) {
    Sh("sed -i /^EmailAuth/d etc/panvera.conf; echo EmailAuth " + way + " >>etc/panvera.conf");
    Restart();
  };
  const auto rewrite = [](const std::string& box) {
    Must("email.suspend elid=" + box);
    Must("email.resume elid=" + box);
    Must("email.edit sok=ok maxsize=7 elid=" + box);
    Must("recache.email");
    ASSERT_TRUE(Settled());  // else Dovecot may still go by the old line
    EXPECT_TRUE(Soon(LogsIn(box))) << box;
  };
  keep("plain");
  AddBox("clear@auth.example");
  EXPECT_TRUE(Fails("email.edit sok=ok elid=clear@auth.example passwd={PLAIN}x", "curly"));
  rewrite("hashed@auth.example");
  keep("dovecot");
  rewrite("clear@auth.example");
}

TEST_F(Neighbours, WhoGuessesAtOneWebmailDelaysNoOther) {
  AddDomain("guess.example");
  AddBox("ann@guess.example");
  ASSERT_TRUE(Settled());
  const std::string login = "curl -sS -m 4 imap://127.0.0.1/ -u ann@guess.example:";
  ASSERT_TRUE(Soon(login + Password));
  Sh("seq 60 | xargs -P 20 -I% " + login + "% >/dev/null 2>&1 || true");
  const Output output = InPanel(login + Password);
  EXPECT_EQ(output.code, 0) << output.text;
}

TEST_F(Neighbours, WhoMayNoLongerLogInIsCutOff) {
  AddUser("dan", Limits);
  AddDomain("cut.example", "", "dan");
  for (const char* box : {"thief", "shut", "gone", "last"}) AddBox(std::string(box) + "@cut.example");
  ASSERT_TRUE(Settled());
  ASSERT_TRUE(Soon(LogsIn("last@cut.example")));
  // Prints whose sessions are open.
  Sh(R"(cat >/tmp/open.py <<'END'
import imaplib, ssl, time
insecure = ssl._create_unverified_context()
boxes = {}
for name in ("thief", "shut", "gone", "last"):
    boxes[name] = imaplib.IMAP4_SSL("127.0.0.1", ssl_context=insecure)
    boxes[name].login(name + "@cut.example", "box-secret")
while boxes:
    print(*boxes, flush=True)
    time.sleep(1)
    for name in list(boxes):
        try: boxes[name].noop()
        except imaplib.IMAP4.abort: del boxes[name]
print("none")
END
    timeout 300 python3 /tmp/open.py >/tmp/open 2>&1 & true)");
  const struct {
    const char *request, *open;
  } steps[] = {{"emaildomain", "thief shut gone last\n"},
               {"email.edit sok=ok elid=thief@cut.example passwd=other-secret", "\nshut gone last\n"},
               {"email.suspend elid=shut@cut.example", "\ngone last\n"},
               {"email.delete elid=gone@cut.example", "\nlast\n"},
               {"user.suspend elid=dan", "\nnone\n"}};
  for (const auto& [request, open] : steps) {
    Must(request);
    EXPECT_TRUE(Soon("cat /tmp/open", open)) << request;
  }
}

TEST_F(Neighbours, AServerWithoutUsersGetsOneWhoMayHaveMail) {
  Must("user.delete 'elid=" + Query("SELECT group_concat(name, ', ') FROM users WHERE level=16") + "'");
  EXPECT_THAT(Must("emaildomain.edit"), HasSubstr("owner: www-root"));
  AddDomain("first.example", "", "www-root");
  AddBox("admin@first.example");
}

}  // namespace mailkit
