// A hosting company's first day, from an empty server to a customer who leaves. What a person does is done in the
// browser, with the forms' own defaults; whether it works is asked of the daemons, by their clients.
#include <tvocommonbase/datapass/tests/transfers.h>

#include <initializer_list>
#include <memory>
#include <utility>

#include "hosting.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// No other word on the server holds one of these names.
const std::string First = "annika", Second = "bertram", Domain = "teashop.example", Box = "info@" + Domain;
const std::string Secret = "Long-secret-17";

const std::string Https = "curl -sSf -m 40 --cacert /root/root.crt --capath /nowhere https://" + Domain;
const std::string Imap = "curl -sSk -m 20 --ssl-reqd -u " + Box + ":" + Secret + " 'imap://mail." + Domain + "/";
const std::string Smtp = "swaks -n --server mail." + Domain + " --port 587 --tls --auth PLAIN --auth-user " + Box +
                         " --auth-password " + Secret + " --from " + Box + " --to friend@far.example";

/// All that the first customer pays for: a line that succeeds while he has it, and what it prints.
const struct {
  std::string line, text;
} Services[] = {
    {Https + "/ | grep 'Tea for two'", ""},
    {"curl -sSl -m 20 -u " + First + ":" + Secret + " ftp://" + Domain + "/www/", Domain},
    {Imap + "INBOX;UID=1'", "New WordPress Site"},
    {Smtp + " --quit-after RCPT", ""},
    {"mariadb --no-defaults -u teashop -p" + Secret + " teashop -e 'SHOW TABLES'", "wp_posts"},
    {"crontab -l -u " + First + " | grep -v '^#' | grep brew", ""},
    {"sshpass -p " + Secret + " ssh -o StrictHostKeyChecking=no " + First + "@" + Domain + " id", First},
};

class FirstDay : public datapass::tests::Transfers<trials::HostingTest> {
 protected:
  using Fields = std::initializer_list<std::pair<std::string, std::string>>;

  static void SetUpTestSuite() {
    if (!Host({.installed = Debs})) return;
    // What ./run adds to an installation.
    Sh(R"(printf 'listen {\n\tip *\n\tport 1500\n}\n' >etc/webgated.conf &&
      sed "s|@HOME@|$PWD|" etc/dist/system/usr/local/lib/systemd/system/panvera.service >/etc/systemd/system/panvera.service &&
      systemctl enable --now panvera ssh)");
    Sh("systemctl disable --now cron");  // its rounds would meet the restarts at random
    // There is no world to be asked for other names.
    Sh("sed -i 's/^options {/& recursion no;/' /etc/bind/named.conf.options");
  }

  void SetUp() override {
    Transfers::SetUp();
    if (!IsSkipped() && !HasFatalFailure()) browser = std::make_unique<testkit::Browser>(system());
  }

  // -- What a person does.

  void Menu(const std::string& page) { browser->Press("nav a[href='?func=" + page + "']"); }

  void Operate(const std::string& row, const std::string& button) {
    browser->Tick("tbody input[value='" + row + "']");
    browser->Press(".toolbar .do-" + button);
    ExpectNoTrouble();
  }

  void Fill(Fields fields) {
    for (const auto& [name, value] : fields) browser->Type("[name=" + name + "]:not([type=hidden])", value);
  }

  void Send(Fields fields = {}) {
    Fill(fields);
    browser->Press("form.sheet button.main");
    ExpectNoTrouble();
  }

  void Add(const std::string& page, Fields fields) {
    Menu(page);
    browser->Press(".toolbar .do-new");
    Send(fields);
  }

  void ExpectNoTrouble() {
    const std::string trouble = browser->Text(".notice.bad, .wrong") + browser->Errors();
    if (!trouble.empty()) throw std::runtime_error(browser->Text("h1") + ": " + trouble);
  }

  // -- The steps.

  void ChooseSoftware() {
    LogIn(*browser, "root");
    Install(*browser, "web", {"nginx", "php", "phpfpm"});
    Install(*browser, "dns", {}, "dns", "BIND");
    Install(*browser, "mysql", {"mysql"});
    Install(*browser, "email", {"opendkim"}, "mta", "Exim");
    Install(*browser, "ftp", {}, "ftp", "vsftpd");
  }

  /// A certificate authority that asks our name server, and a far host that takes mail.
  static void StartTheWorld() {
    Sh(R"(cd /root && openssl req -x509 -newkey rsa:2048 -nodes -keyout api.key -out api.crt -subj /CN=localhost \
        -addext subjectAltName=DNS:localhost && cat api.crt >>/etc/ssl/certs/ca-certificates.crt &&
      echo '{"pebble": {"listenAddress": "127.0.0.1:14000", "managementListenAddress": "127.0.0.1:15000",
        "certificate": "/root/api.crt", "privateKey": "/root/api.key", "httpPort": 80, "tlsPort": 443}}' >pebble.json &&
      systemd-run -E PEBBLE_VA_NOSLEEP=1 -E PEBBLE_WFE_NONCEREJECT=0 \
        pebble -config /root/pebble.json -dnsserver 192.0.2.1:53)");
    Sh("echo LetsencryptDirectory https://localhost:14000/dir >>etc/panvera.conf");
    Until("curl -sSf -o /root/root.crt https://localhost:15000/roots/0");

    Sh(R"(ip -n outside addr add 198.51.100.2/32 dev eth0 &&
      printf '$TTL 60\n@ SOA @ root 1 60 60 60 60\n@ NS @\n@ MX 1 @\n@ A 198.51.100.2\n' >/etc/bind/far.zone &&
      echo 'zone "far.example" { type master; file "/etc/bind/far.zone"; };' >>/etc/bind/named.conf.default-zones &&
      rndc reconfig)");
  }

  void MakeCustomer() {
    LogIn(*browser, "root");
    Menu("user");
    browser->Press(".toolbar .do-wizard");
    browser->Tick("[type=checkbox][name=limit_shell]");
    Send({{"name", First}, {"passwd", Secret}});
    Send({{"webdomain_name", Domain}});  // the form fills in the mail domain
    Send();
    Until("dig +short @192.0.2.1 www." + Domain, "192.0.2.1");
    Until("curl -sS http://www." + Domain, Domain);
  }

  void OrderAsCustomer() {
    LogIn(*browser, First);
    Add("db", {{"name", "teashop"}, {"username", "teashop"}, {"password", Secret}});
    Add("email", {{"name", "info"}, {"passwd", Secret}});
    Add("scheduler", {{"command", "echo brew"}});
    Menu("webdomain");
    Operate(Domain, "letsencrypt");
    Send();
    Until(Https);
  }

  void InstallWordPress() {
    // Debian's own wp-config.php would keep the installer from making one.
    Sh("lftp -u " + First + "," + Secret +
       " -e 'set ssl:verify-certificate no; set net:max-retries 20; "
       "set net:reconnect-interval-base 2; mirror -R -L " +
       "-P 4 --no-perms -x ^wp-config.php -x ^.htaccess /usr/share/wordpress www/" + Domain + "; exit' " + Domain);
    Until(Imap + "'", "INBOX");
    browser->Open("https://" + Domain + "/wp-admin/setup-config.php?step=1");
    Fill({{"dbname", "teashop"}, {"uname", "teashop"}, {"pwd", Secret}});
    browser->Press("[type=submit]");
    browser->Press(".step a");
    browser->Await("#pass-strength-result.strong");  // it suggests a password
    Fill({{"weblog_title", "Tea for two"}, {"user_name", "keeper"}, {"admin_email", Box}});
    browser->Press("[type=submit]");
    ASSERT_THAT(browser->Text("body"), HasSubstr("WordPress has been installed"));
    browser->Open("about:blank");
  }

  /// The panel sends its mails through the server that "Software" has set up.
  void GetNotices() {
    LogIn(*browser, First);
    Menu("usrparam");
    Fill({{"email", Box}});
    browser->Press("form.sheet button.main");
    Until(Imap + "INBOX;UID=2;SECTION=TEXT' | base64 -di >/root/mail", "");
    browser->Open(str::Trim(Sh("grep -o 'https://[^ ]*' /root/mail")));
    EXPECT_EQ(browser->Text("h1"), "Password and notices");
    EXPECT_EQ(browser->Text(".notice:not([hidden])"), "") << "the address is confirmed";
    browser->Open("about:blank");
  }

  static void ExpectSigned(const std::string& subject) {
    // Each time anew, for the restart of the system ends it.
    Sh("systemd-run -q -p Restart=on-failure -p RestartSec=3 ip netns exec outside /usr/bin/python3 " +
       testkit::SourceDir() + "/panel/email/tests/far_host.py smtp");
    Until("ip netns exec outside ss -Hltn", ":25");
    Until(Smtp + " --h-Subject " + subject);
    EXPECT_TRUE(Soon("dkimverify </tmp/far." + subject, "signature ok")) << InPanel("cat /tmp/far.*").text;
  }

  static void ExpectAllWorks() {
    for (const auto& service : Services) EXPECT_TRUE(Soon(service.line, service.text));
  }

  void SuspendAndResume() {
    const std::string idler = "pgrep -u " + First + " -x sleep";
    Sh("systemd-run -q -p Type=exec -p User=" + First + " sleep infinity && " + idler);
    LogIn(*browser, "root");
    Menu("user");
    Operate(First, "suspend");
    for (const auto& service : Services) EXPECT_TRUE(Soon("! { " + service.line + "; }"));
    EXPECT_TRUE(Soon("! " + idler));
    Operate(First, "resume");
    ExpectAllWorks();
  }

  void Reboot() {
    browser->Open("about:blank");
    system().Reboot();
    Until("curl -ksS " + PanelUrl, "password");
    ExpectAllWorks();
  }

  void PassDomain() {
    LogIn(*browser, "root");
    Add("user", {{"name", Second}, {"passwd", Secret}});
    Menu("webdomain");
    Operate(Domain, "passredirect");
    Send();
    browser->Open("about:blank");
    ASSERT_EQ(End(), "done") << Newest("error");

    for (const std::string list : {"webdomain", "domain", "emaildomain", "email"}) {
      EXPECT_THAT(Must(list + " su=" + Second), HasSubstr(Domain)) << list;
      EXPECT_THAT(Must(list + " su=" + First), Not(HasSubstr(Domain))) << list;
    }
    EXPECT_THAT(Must("sslcert su=" + Second), HasSubstr(Domain + "_le"));
    Sh("echo '<?php system(\"id -un\");' | runuser -u " + Second + " tee ~" + Second + "/www/" + Domain + "/who.php");
    EXPECT_TRUE(Soon(Https + "/who.php", Second));
    EXPECT_TRUE(Soon(Https, "Tea for two"));
    EXPECT_TRUE(Soon(Imap + "INBOX;UID=1'", "New WordPress Site"));
    ExpectSigned("second");
  }

  /// How many rows each table has, but histories, locks and the panel's own properties.
  static std::string Rows() {
    return Sh(
        "sqlite3 -cmd '.timeout 20000' etc/panvera.db .dump | grep -o '^INSERT INTO [^ ]*' | "
        "grep -vE 'history| source$| props$' | sort | uniq -c");
  }

  /// The files where customers leave theirs, but for what the first of them brings for all that follow.
  static constexpr char Files[] =
      "find /etc /home /run/php /var/www /var/spool/cron /var/mail /var/cache/bind /var/lib/bind /var/lib/dovecot "
      "/var/lib/php/sessions -type f ! -path '/etc/nginx/vhosts-includes/*' ! -name .waiting ! -name 'dhparam*' "
      "! -name 'managed-keys.bind*' | sort";  // named writes the last when it likes

  void DeleteBoth() {
    LogIn(*browser, "root");
    Menu("user");
    // The other way round it would be refused: the site may use the first one's database.
    for (const auto& name : {Second, First}) Operate(name, "delete");

    const std::string names = "'" + First + "|" + Second + "|teashop'";
    const std::string places =
        "/etc /home /run/php /var/www /var/spool/cron /var/mail /var/cache/bind /var/lib/bind "
        "/var/lib/dovecot /var/lib/php etc var www";
    const std::string traces[] = {
        "find " + places + " /var/lib/mysql | grep -E " + names,
        "find " + places + " /tmp /var/tmp -nouser",
        // But for logs, the record of past requests, and the copies that the system's tools keep of its accounts.
        "grep -rIlE " + names + " " + places + " --exclude='*.log' --exclude='*.progress.xml' --exclude='*-'",
        "mariadb -e 'SELECT user FROM mysql.user UNION SELECT db FROM mysql.db' | grep -E " + names,
        "sqlite3 -cmd '.timeout 20000' etc/panvera.db 'SELECT * FROM props' | grep -E " + names,
        "dig +short @192.0.2.1 " + Domain,
        "ps -eo user:32,args | grep -E " + names + " | grep -v grep",
    };
    for (const auto& line : traces) EXPECT_TRUE(Soon("! { " + line + "; } 2>/dev/null | grep ."));
    EXPECT_EQ(Newest("status"), "done");
  }

  /// But that the public resolver doesn't answer, and that a start is slow on a loaded machine, which are true in here.
  /// A browser that leaves a page early on a busy machine is no fault.
  static std::string ComplaintsOfAllLogs() {
    return InPanel(
               "grep -rE --include='*.log' '^[^]]*] [^ ]+ [^ ]*(WARNING|ERROR|FATAL) ' var | "
               "grep -vE 'dig DS-records|operation is too slow|Connection 0x[0-9a-f]+ closed with error'")
        .text;
  }

  std::unique_ptr<testkit::Browser> browser;
};

TEST_F(FirstDay, FromAnEmptyServerToACustomerWhoLeaves) {
  ChooseSoftware();
  StartTheWorld();
  Must("cloudflare.periodic");  // its file for the web server comes with the first round, whoever uses it
  Until("sqlite3 etc/panvera.db 'SELECT name FROM cloudflare_settings'", "last_refresh_time");
  const std::string rows = Rows();
  Sh(std::string(Files) + " >/root/files");

  MakeCustomer();
  OrderAsCustomer();
  ASSERT_NO_FATAL_FAILURE(InstallWordPress());
  GetNotices();
  ExpectAllWorks();
  ExpectSigned("first");
  for (const char* round : {"periodic", "problems.autosolve"}) Must(round);
  SuspendAndResume();
  Reboot();
  ASSERT_NO_FATAL_FAILURE(PassDomain());
  DeleteBoth();

  EXPECT_EQ(Rows(), rows);
  EXPECT_EQ(Sh(std::string(Files) + " | comm -13 /root/files -"), "");
  EXPECT_EQ(ComplaintsOfAllLogs(), "");
}

}  // namespace
