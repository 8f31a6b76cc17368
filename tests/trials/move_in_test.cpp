// A customer moves in from another server with this panel, by the wizard.
#include <kit/browser.h>
#include <kit/server.h>
#include <kit/system.h>

#include <future>

#include "customer.h"

namespace {

/// Amy's server is the old one. This is the new one, with a line between them.
class MoveIn : public trials::CustomerTest {
 protected:
  static void SetUpTestSuite() {
    CustomerTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    MakeCustomer();
    const std::string debs = Debs + std::string(" postgresql php8.2-pgsql");
    new_ = std::make_unique<testkit::System>(testkit::Packages{.installed = debs});
    const std::string enter = "nsenter -n -t " + std::to_string(new_->Pid()) + " ip link ";
    testkit::Must(enter + "add eth0 type veth peer name line0 && " + enter + "set line0 netns " +
                  std::to_string(system().Pid()));
    Sh("ip addr add 198.51.100.1/24 dev line0 && ip link set line0 up && ln -sfn $PWD /usr/local/axo5 && "
       "sbin/webgated 198.51.100.1 1500 && mkdir -p /run/sshd && /usr/sbin/sshd");
    const std::string software = AllSoftware + std::string(" +postgresql");
    New("ip addr add 198.51.100.2/24 dev eth0 && ip link set eth0 up && echo nameserver 127.0.0.1 >/etc/resolv.conf && "
        "mkdir -p /etc/network && "
        "printf 'auto eth0\\niface eth0 inet static\\n\\taddress 198.51.100.2/24\\n' >/etc/network/interfaces && "
        "rm -rf var tmp etc/panvera* etc/*.cache && "
        // The world still knows the old server.
        "echo 'PublicResolvers 198.51.100.1' >etc/panvera.conf && timeout 900 sbin/feature " +
        str::Replace(software, "+", "+panvera-pkg-"));
    const std::string key =
        New("sbin/axoctl -m panvera userimport.panvera5_remote itype=panvera5_remote "
            "url=https://198.51.100.1:1500/panvera | sed -n 's/^fmasterkey: //p'");
    Sh("mkdir -p /root/.ssh && echo " + testkit::Quote(key) + " >>/root/.ssh/authorized_keys");
    // Each is the other's secondary name server, as with many a pair.
    New("sbin/axoctl -m panvera slaveserver.edit sok=ok username=root url=https://198.51.100.1:1500/panvera password=" +
        std::string(RootPassword));
    New("ip route add 192.0.2.0/24 via 198.51.100.1");
    New("echo root:" + std::string(RootPassword) + " | chpasswd && sbin/webgated 0.0.0.0 1500 >/dev/null 2>&1");
    Until("curl -ksS https://198.51.100.2:1500/panvera");
    Must("slaveserver.edit sok=ok username=root url=https://198.51.100.2:1500/panvera password=" +
         std::string(RootPassword));
    Until("dig @198.51.100.2 +short alone.example soa | grep .");
  }
  static void TearDownTestSuite() {
    new_.reset();
    CustomerTest::TearDownTestSuite();
  }

  /// Runs a line of shell in the new server's panel.
  static std::string New(const std::string& line) {
    const auto done = new_->Run("cd " + testkit::Quote(testkit::PanelDir()) + " && { " + line + "; }");
    if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
    return done.text;
  }

  /// Goes through the wizard's pages, and returns the last one's words. `same` are those who are here, as the
  /// administrator knows.
  static std::string Import(const std::string& users, const std::string& while_it_runs = "",
                            const std::string& same = "") {
    New("sbin/webgated 127.0.0.1 1500 2>/dev/null; for i in $(seq 50); do curl -ksS " + PanelUrl +
        " >/dev/null && exit; sleep 0.2; done; exit 1");
    testkit::Browser browser(*new_);
    static int logins = 0;
    const std::string key = "0123456789abcdef" + std::to_string(++logins);
    New("sbin/axoctl -m panvera session.newkey username=root key=" + key);
    browser.Open(PanelUrl + "?func=auth&key=" + key);
    browser.Open(PanelUrl + "?func=userimport");
    browser.Press("form.sheet button.main");
    browser.Type("[name=url]", "198.51.100.1");
    browser.Press("form.sheet button.main");
    for (const auto& [field, chosen] : {std::pair("userlist", users), {"same_users", same}})
      browser.Eval("for (const user of document.querySelector('[name=\"" + std::string(field) +
                   "[]\"]')?.options ?? []) user.selected = " + testkit::Browser::Js(chosen) +
                   ".split(',').includes(user.value); ''");
    const auto meanwhile = std::async(std::launch::async, [&] {
      if (!while_it_runs.empty()) New(while_it_runs);
    });
    browser.Press("form.sheet button.main");
    for (int i = 0; i < 300 && !browser.Has("[name=last_stat]"); ++i) testkit::Shell("sleep 1");
    const std::string said = browser.Eval(
        "['last_errors', 'last_stat'].map(name => document.querySelector(`[name=${name}]`)?.value).join('\\n')");
    New("for i in $(seq 600); do sbin/axoctl -m panvera longtask | grep -E ' (pre|run) ' || exit 0; sleep 0.5; done; "
        "exit 1");
    return said;
  }

  inline static std::unique_ptr<testkit::System> new_;
};

TEST_F(MoveIn, BringsWhatACustomerHas) {
  // What she has made herself. She has no shell, so the old panel has to give her one for the while.
  Call("user.edit", "elid=amy&name=amy&preset=Small&limit_shell=off&" + std::string(Limits));
  Call("db.users.edit", "su=amy&plid=amy_my->MySQL&username=a_reader&password=amy-secret&select=on");
  Sh("mariadb -u amy_my -pamy-secret amy_my -e 'CREATE TABLE amy_more.t (a INT); CREATE TABLE t (a TEXT); INSERT INTO "
     "t VALUES (\"my row\"); "
     "CREATE TRIGGER r BEFORE INSERT ON t FOR EACH ROW SET NEW.a = UPPER(NEW.a); "
     "CREATE VIEW later AS SELECT 42 + COUNT(*) FROM amy_more.t' && "
     "psql -q postgresql://amy_pg:amy-secret@localhost/amy_pg -c \"CREATE TABLE t AS SELECT 'her row'\" && "
     "printf 'Subject: letter\\n\\nfrom home\\n' >/tmp/letter && "
     "curl -sSk -T /tmp/letter -u box@amy.example:amy-secret imaps://192.0.2.1/INBOX && "
     "su -s /bin/sh amy -c 'cd && echo my page >www/elsewhere/own.txt && "
     "echo \"<? echo 6 * 7;\" >www/elsewhere/short.php'");
  Must("phpconf.edit sok=ok plid=native elid=short_open_tag fpm_value=On");  // for everybody there
  Call("domain.edit", "su=amy&name=a.alone.example&ip=192.0.2.7");  // the new server has a copy of the zone above it
  Call("domain.record.delete", "plid=amy.example&elid=_dmarc.amy.example. TXT  v=DMARC1; p=none; aspf=r; sp=none");
  Call("domain.record.edit", "su=amy&plid=amy.example&name=_dmarc&rtype=cname&domain=reports.example.");
  Sh("echo '# mine' >/etc/nginx/vhosts-resources/amy.example/app.conf");
  const std::string before = Must("-o xml user.edit elid=amy");

  const std::string made = Import("amy");
  for (const char* line :
       {"Users: made: 1,", "Domains: made: 4,", "Certificates: made: 2,", "Sites: made: 2,", "Mailboxes: made: 2,",
        "FTP accounts: made: 2,", "Jobs: made: 3,", "doesn't sign domains", "/amy.example/app.conf"})
    EXPECT_THAT(made, testing::HasSubstr(line));
  EXPECT_EQ(New("sbin/axoctl -m panvera problems | grep -i import || true"), "");
  EXPECT_EQ(New("ls /var/www/amy/data/userimport_dump* 2>/dev/null || true"), "");
  EXPECT_EQ(Must("-o xml user.edit elid=amy"), before) << "the old server is as it was";
  EXPECT_NE(Sh("dig @192.0.2.1 +short alone.example soa"), "");

  // She gets in with her old passwords, what rested rests, and her records came along.
  const std::pair<const char*, const char*> seen[] = {
      {"sbin/axoctl -m panvera auth username=amy password=amy-secret", "level=16"},
      {"curl -sS -m 30 ftp://amy_ftp:amy-secret@198.51.100.2/", "elsewhere"},
      {"curl -sSk -m 30 -u box@amy.example:amy-secret imaps://198.51.100.2/", "INBOX"},
      {"curl -sSk --connect-to ::198.51.100.2: -u ann:amy-secret -w '%{http_code}' https://amy.example/closed/", "404"},
      {"curl -sSk --connect-to ::198.51.100.2: -w '%{redirect_url}' https://amy.example/old", "//far.example/new"},
      {"curl -sSk -m 30 -u box@amy.example:amy-secret 'imaps://198.51.100.2/INBOX;MAILINDEX=1'", "from home"},
      {"curl -sSk --connect-to ::198.51.100.2: https://amy.example/own.txt", "my page"},
      {"curl -sSk --connect-to ::198.51.100.2: https://amy.example/short.php", "42"},
      {"mariadb --no-defaults -u amy_reader -pamy-secret amy_my -e 'SELECT * FROM t'", "my row"},
      {"mariadb -u amy_my -pamy-secret amy_my -e 'INSERT INTO t VALUES (\"order\") RETURNING a'", "ORDER"},
      {"mariadb -u amy_my -pamy-secret amy_my -e 'SELECT * FROM later'", "42"},
      {"mariadb -e 'SHOW CREATE DATABASE amy_my'", "CHARACTER SET latin1"},
      {"psql postgresql://amy_pg:amy-secret@localhost/amy_pg -c 'SELECT * FROM t'", "her row"},
      {"sbin/axoctl -m panvera -o xml email.edit elid=locked@amy.example", "<active>off"},
      {"sbin/axoctl -m panvera -o xml ftp.user.edit elid=amy_locked", "<active>off"},
      {"sbin/axoctl -m panvera email.responder elid=box@amy.example", "Back soon"},
      {"sbin/axoctl -m panvera email.sorter elid=box@amy.example", "Bills"},
      {"cat /var/www/amy/data/email/amy.example/box/.sieve/*", "contains \"subject\" \"bill\""},
      {"crontab -l -u amy", "### 6 5 * * 2,5"},
      {"sbin/axoctl -m panvera phpconf.settings su=amy plid=native elid=native", "memory_limit: 1G"},
      {"sbin/axoctl -m panvera phpconf su=amy elid=native | grep max_input_vars", "3000"},
      {"dig @127.0.0.1 +short txt note.alone.example", "one, two"},
      {"dig @127.0.0.1 +short txt alone.example", "ip4:198.51.100.2"},
      {"dig @127.0.0.1 +short cname _dmarc.amy.example", "reports.example."},
      // She may use Apache's module once this server has it.
      {"sqlite3 etc/panvera.db 'SELECT name, value FROM userprops'", "limit_php_mode_mod|on"},
  };
  for (const auto& [line, text] : seen)
    EXPECT_THAT(New("for i in $(seq 50); do " + std::string(line) + " 2>&1 | grep -F -- " + testkit::Quote(text) +
                    " && exit; sleep 0.2; done; " + line + " 2>&1 || true"),
                testing::HasSubstr(text));

  // She signs her mail with the key that the world knows.
  const std::string key =
      "sbin/axoctl -m panvera -o xml emaildomain.edit elid=amy.example backup2=on | "
      "grep -o '<dkim_key>[^<]*'";
  EXPECT_EQ(New(key), Sh(key));

  // Again, when she lives here: nothing is doubled or taken back, and she stays on the net.
  Sh("su -s /bin/sh amy -c 'cd && mkdir www/elsewhere/later && echo secret >www/elsewhere/later/a.txt'");
  Call("webdomain.diraccess.add", "su=amy&plid=amy.example&path=/later&name=ann&passwd=amy-secret");
  New("sbin/axoctl -m panvera dnsparam sok=ok usednssec=on && "
      "echo newer >/var/www/amy/data/www/elsewhere/own.txt && "
      "sbin/axoctl -m panvera email.edit sok=ok elid=box@amy.example passwd=new-secret confirm=new-secret");
  EXPECT_THAT(Import("amy",
                     "for i in $(seq 40); do curl -sSk --connect-to ::198.51.100.2: https://amy.example/own.txt; "
                     "sleep 0.3; done >/tmp/seen"),
              testing::Not(testing::ContainsRegex("made: [1-9]|failed: [1-9]")));
  EXPECT_EQ(New("sort -u /tmp/seen"), "newer\n");
  EXPECT_EQ(
      New("curl -sSk --connect-to ::198.51.100.2: -o /dev/null -w '%{http_code}' https://amy.example/later/a.txt"),
      "401")
      << "what has come since isn't open to everybody";
  // Her registrar goes on vouching for the keys of the old server.
  const std::string anchors =
      Sh("dig @192.0.2.1 amy.example DNSKEY | dnssec-dsfromkey -2 -f - amy.example | "
         "awk '{ print $1, \"static-ds\", $4, $5, $6, \"\\\"\" $7 \"\\\";\" }'");
  New("echo 'trust-anchors { " + anchors + "};' >/run/anchor");
  EXPECT_THAT(New("for i in $(seq 100); do delv @127.0.0.1 -a /run/anchor +root=amy.example www.amy.example 2>&1 | "
                  "grep -F validated && exit; sleep 0.2; done; sbin/axoctl -m panvera domain"),
              testing::HasSubstr("; fully validated"));
  EXPECT_EQ(New("cat /var/www/amy/data/www/elsewhere/own.txt; cd /var/www/amy/data/email/amy.example/box/.maildir; "
                "find cur new -type f | wc -l"),
            "newer\n1\n");
  EXPECT_THAT(New("curl -sSk -m 30 -u box@amy.example:new-secret imaps://198.51.100.2/"), testing::HasSubstr("INBOX"));

  // And once more, for what is here: all is there once. She has come back to work there.
  Call("email.responder", "su=amy&elid=box@amy.example&arenable=off");
  Call("email.resume", "su=amy&elid=locked@amy.example");
  New("crontab -l -u amy | sed 's/^7 /8 /' | crontab -u amy - && sbin/axoctl -m panvera userimport.users sok=ok "
      "snext=ok "
      "itype=panvera5_remote userlist=amy remote_user=root url=https://198.51.100.1:1500/panvera "
      "servername=198.51.100.1 ssh_port=22 auth_type=bykey import_files=on shell_auto=on ipaddrs=198.51.100.2 "
      "overwrite_mode=replace && for i in $(seq 200); do ls var/userimport_params* >/dev/null 2>&1 || break; "
      "sleep 0.2; done");
  EXPECT_EQ(
      New("cat /var/www/amy/data/www/elsewhere/own.txt; crontab -l -u amy | grep -E '^[0-9#]+ .*(date|true|false)'"),
      "my page\n7 */3 * * 1-5\tdate +\\%F >/dev/null 2>&1\n### 6 5 * * 2,5\ttrue\n6 5 4 3 *\tfalse\n");
  EXPECT_THAT(New("sbin/axoctl -m panvera problems"), testing::Not(testing::HasSubstr("Not all files")));
  EXPECT_THAT(New("sbin/axoctl -m panvera email.responder elid=box@amy.example"), testing::HasSubstr("arenable: off"));
  EXPECT_THAT(New("sbin/axoctl -m panvera -o xml email.edit elid=locked@amy.example"),
              testing::HasSubstr("<active>on"));
  EXPECT_EQ(
      New("at='curl -sSk --connect-to ::198.51.100.2: -o /dev/null -w'; for i in $(seq 50); do "
          "$at '%{redirect_url}' https://amy.example/old | grep -q far && break; sleep 0.2; done; $at "
          "'%{redirect_url} ' "
          "https://amy.example/old; $at '%{http_code} ' https://amy.example/closed/; $at '%{http_code} ' "
          "-u ann:amy-secret https://amy.example/closed/; sbin/axoctl -m panvera email.sorter elid=box@amy.example | "
          "grep -c Bills; cd /var/www/amy/data/email/amy.example/box/.maildir; "
          "find cur new -type f | wc -l"),
      "https://far.example/new 401 404 1\n1\n")
      << "Is she still suspended, or does nginx wait?\n"
      << New("date; ls var/userimport_params*; ps ax | grep -E 'sbin/userimport|flock'; "
             "head -n 1 /etc/nginx/vhosts/amy/amy.example.conf; "
             "grep -aE 'func=user.(suspend|resume)|Failed to call' var/panvera.log | tail; "
             "sbin/axoctl -m panvera problems");
}

TEST_F(MoveIn, WhoCannotComeWholeIsNamedAndTheOthersCome) {
  for (const std::string user : {"bea", "cid", "dan"}) {
    Call("user.edit", "name=" + user + "&passwd=" + user + "-secret&" + std::string(Limits));
    Call("webdomain.edit",
         "su=" + user + "&name=" + user + ".example&ipaddrs=192.0.2.1&secure=on&aliases=" + user + "-too.example");
    Sh("su -s /bin/sh " + user + " -c 'cd && echo by " + user + " >www/" + user + ".example/own.txt'");
  }
  Call("webdomain.edit", "su=cid&name=open.example&ipaddrs=192.0.2.1&secure=on&cgi=on");  // here he can have neither
  Sh("su -s /bin/sh cid -c 'cd && touch www/open.example/form.cgi'");
  Call("webdomain.edit", "owner=dan&name=dan.bea.example&ipaddrs=192.0.2.1");  // an administrator's gift
  Call("emaildomain.edit", "su=bea&name=bea.example&secure=on&ssl_name=bea.example");
  Call("emaildomain.edit", "su=dan&name=büro.example&secure=on");
  New("sbin/axoctl -m panvera user.edit sok=ok name=cid passwd=other-secret limit_webdomains= && "
      "sbin/axoctl -m panvera user.edit sok=ok name=eve passwd=eve-secret limit_webdomains= && "
      "sbin/axoctl -m panvera webdomain.edit sok=ok su=eve name=cid.example ipaddrs=198.51.100.2 "
      "aliases=dan-too.example");
  Sh("rm /var/www/httpd-cert/bea/bea.example.*");

  const std::string made = Import("bea,cid,dan", "sleep 5; ip link set eth0 down; sleep 20; ip link set eth0 up");
  for (const char* line : {"lost the files of the certificate bea.example", "User cid was not imported",
                           "dan.example doesn't answer as dan-too.example", "Users: made: 2, here before: 0, failed: 1",
                           "Sites: made: 3, here before: 0, failed: 0", "Mail domains: made: 2,", "dan:\n"})
    EXPECT_THAT(made, testing::HasSubstr(line));
  const std::string same = Import("cid", "", "cid");
  for (const char* line :
       {"cid.example belongs to somebody else", "open.example works without HTTPS", "open.example works without CGI",
        "Sites: made: 1,", "Users: made: 0, here before: 1, failed: 0"})
    EXPECT_THAT(same, testing::HasSubstr(line));
  for (const std::string user : {"bea", "dan"})
    EXPECT_THAT(New("for i in $(seq 100); do curl -sSk --connect-to ::198.51.100.2: https://" + user +
                    ".example/own.txt | grep '^by' && exit; sleep 0.2; done"),
                testing::HasSubstr("by " + user));
  EXPECT_THAT(New("sbin/axoctl -m panvera emaildomain.edit elid=büro.example"), testing::HasSubstr("secure: on"));
  EXPECT_THAT(New("sbin/axoctl -m panvera -o xml user"), testing::Not(testing::HasSubstr("<active>off")));
}

/// What ends without a word must not leave a customer off the net, or with half a file.
TEST_F(MoveIn, WhoseCopyingIsKilledArrivesAllTheSame) {
  Call("user.edit", "name=kim&passwd=kim-secret&" + std::string(Limits));
  Sh("su -s /bin/sh kim -c 'cd && mkdir -p www/big && head -c 300000000 /dev/urandom | split -b 30000000 - www/big/'");
  const std::string sums = "cat /var/www/kim/data/www/big/* | md5sum", problems = "sbin/axoctl -m panvera problems",
                    state = "sbin/axoctl -m panvera -o xml user.edit elid=kim | grep -o '<active>[a-z]*'";
  for (const std::string user : {"kim", "kimberly"})
    New(problems + ".register level=error name=import msg_object=files param_value=" + user + " id='" + user + " 1'");
  Import("kim",
         "for i in $(seq 9000); do [ -e /var/www/kim/data/www/big/aa ] && break; sleep 0.01; done; "
         "kill -9 $(pgrep -x userimport)");
  EXPECT_EQ(New(state), "<active>off\n");
  New("sbin/axoctl -m panvera userimport.continue; for i in $(seq 100); do sbin/axoctl -m panvera longtask | "
      "grep -E ' (pre|run) ' || exit 0; sleep 0.5; done");
  EXPECT_EQ(New(sums), Sh(sums));
  EXPECT_EQ(New(state), "<active>on\n");
  EXPECT_THAT(New(problems),
              testing::AllOf(testing::HasSubstr("user kimberly"), testing::Not(testing::HasSubstr("user kim "))));
}

/// He is woken there for the copying.
TEST_F(MoveIn, WhoWasSuspendedRestsOnBothServersAlsoWhenThePanelIsKilled) {
  Call("user.edit", "name=lea&passwd=lea-secret&" + std::string(Limits));
  for (const std::string zone : {"lea", "lea2", "lea3"})
    Call("domain.edit", "su=lea&ip=192.0.2.1&name=" + zone + ".example");
  Call("user.suspend", "elid=lea");
  New("(sbin/axoctl -m panvera userimport.users sok=ok snext=ok itype=panvera5_remote userlist=lea remote_user=root "
      "url=https://198.51.100.1:1500/panvera servername=198.51.100.1 ssh_port=22 auth_type=bykey import_files=on "
      "shell_auto=on ipaddrs=198.51.100.2 >/dev/null 2>&1 &); for i in $(seq 900); do "
      "ls var/userimport_params* >/dev/null 2>&1 && break; sleep 0.02; done; sleep 1; kill -9 $(pgrep -x core)");
  const std::string state = "sbin/axoctl -m panvera -o xml user.edit elid=lea | grep -o '<active>[a-z]*'";
  const std::string ended =
      "; for i in $(seq 300); do ls var/userimport_params* >/dev/null 2>&1 || exit 0; sleep 0.2; done";
  EXPECT_NE(New(state + ended), "<active>on\n");  // he may not have been made yet
  EXPECT_EQ(Sh(state), "<active>off\n");
}

}  // namespace
