/*
 * Runs the tools request of a test library in an installed panel and looks at what it did to
 * Apache: the lines of ports.conf, the site's file and the restarts asked for. SetUpTestSuite
 * installs the library, points the panel at the Apache paths and keeps a copy of ports.conf. SetUp
 * puts that copy back before each test, and Changes compares with it, so a test sees just its own
 * changes.
 */
#include <kit/panel.h>

using testing::HasSubstr;

namespace {

const std::string Ports = "/etc/apache2/ports.conf";
const std::string Site = "/etc/apache2/vhosts/root/a.example";

class ApacheTools : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "apache2"})) return;
    Sh("cp ../tests/lib/httpdtools_caller.so lib/web_apache_vhostgen.so && a2enmod -q ssl && "
       "mkdir -p /etc/apache2/vhosts/root /etc/apache2/vhosts-default && cp " +
       Ports +
       " /root/ports.conf && "
       "echo 'IncludeOptional vhosts/*/*' >/etc/apache2/conf-enabled/sites.conf && "
       "printf '%s\\n' 'WebModules apache' 'Option EnableWebTemplate' 'path apache.conf " +
       Ports +
       "' "
       "'path apache-vhosts /etc/apache2/vhosts' 'path apache-vhosts-default /etc/apache2/vhosts-default' "
       ">>etc/panvera.conf");
    Restart();
  }

  void SetUp() override {
    PanelTest::SetUp();
    if (!IsSkipped()) Sh("cp /root/ports.conf " + Ports + "; rm -f " + Site + " var/restarts");
  }

  static std::string Sh(const std::string& line) {
    const auto output = InPanel(line);
    EXPECT_EQ(output.code, 0) << line << "\n" << output.text;
    return output.text;
  }

  /// How the main file differs from Debian's, and which restarts were asked for since the last look.
  static std::string Changes() {
    // The list of restarts goes once it is read, but the diff stays until ports.conf changes back,
    // so an added Listen line shows up again in later calls.
    return InPanel("diff /root/ports.conf " + Ports + " | grep '^[<>]'; cat var/restarts 2>&-; rm -f var/restarts")
        .text;
  }

  static std::string Save(const std::string& text) { return "tools file=" + Site + " text=" + testkit::Quote(text); }
};

}  // namespace

TEST_F(ApacheTools, ASpecialPortComesAndGoes) {
  Sh("echo 'NameVirtualHost 192.0.2.1:80' >>" + Ports);
  Must("tools add='192.0.2.1:80 192.0.2.1:443'");
  EXPECT_EQ(Changes(), "soft ") << "only the line for an old Apache goes";
  Must("tools add=192.0.2.1:80");
  EXPECT_EQ(Changes(), "");

  Must("tools add='192.0.2.1:8443 [2001:db8::1]:8443 127.0.0.1:8080'");
  EXPECT_EQ(Changes(), "> Listen 192.0.2.1:8443\n> Listen [2001:db8::1]:8443\n> Listen 127.0.0.1:8080\nsoft hard ");
  Sh("systemctl restart apache2");
  EXPECT_TRUE(Soon("ip netns exec outside curl -sI 'http://[2001:db8::1]:8443/'", "Apache"));

  Must("tools drop='192.0.2.1:80 192.0.2.1:8443 2001:db8::1:8443 127.0.0.1:8080'");
  EXPECT_EQ(Changes(), "> Listen 127.0.0.1:8080\nsoft hard ");
  EXPECT_THAT(Complaints(), testing::Not(HasSubstr(" web ")));
}

TEST_F(ApacheTools, APortThatIsOpenOnAllAddressesGetsNoSecondLine) {
  Sh("echo 'Listen 8443' >>" + Ports);
  // Listen 8443 already covers the address, so the diff shows just the line that the test wrote,
  // and no restart.
  Must("tools add=192.0.2.1:8443");
  EXPECT_EQ(Changes(), "> Listen 8443\n");
}

TEST_F(ApacheTools, AFailedRequestLeavesNothing) {
  Must(Save("# first"));
  EXPECT_EQ(Changes(), "soft ");
  // This asks for a new text and a port and then fails, so both have to be gone afterwards.
  EXPECT_EQ(Call(Save("# second") + " add=192.0.2.1:8443 fail=on").code, 1);
  EXPECT_THAT(Call(Save("NoSuchDirective")).text, HasSubstr("Invalid command 'NoSuchDirective'"));
  EXPECT_THAT(Call("tools add=192.0.2.1:99999").text, HasSubstr("configtest"));
  EXPECT_EQ(Changes(), "");
  EXPECT_EQ(Sh("cat " + Site + "; ls -A /etc/apache2/vhosts/root tmp/apache"),
            "# first\n/etc/apache2/vhosts/root:\na.example\n\ntmp/apache:\n");
}

TEST_F(ApacheTools, TheOldFileIsOutOfApachesSightDuringTheTest) {
  // With this line still read, the configuration test would fail whatever the new text is.
  Sh("echo NoSuchDirective >" + Site);
  Must(Save("# mended"));
}

TEST_F(ApacheTools, AfterAKillOnlyTheLinesOfSitesThatCameStay) {
  AddUser("bob");
  Sh("sqlite3 -cmd '.timeout 10000' etc/panvera.db \"INSERT INTO webdomain (id, name, users, secure, ssl_port, "
     "dropped_down) SELECT 1, 'a.example', id, 'on', 8444, 'off' FROM users WHERE name = 'bob'; "
     "INSERT INTO webdomain_ipaddr (id, webdomain, value) VALUES (1, 1, '2001:db8::1')\"");
  // printf repeats its format for each further argument, so both ports get a line here and an
  // entry in the list of unfinished work below. Port 8444 is the ssl_port of the site inserted
  // above; 8443 belongs to no site here, so its line goes at the restart.
  Sh("printf 'Listen [2001:db8::1]:%s\\n' 8443 8444 >>" + Ports);
  Sh("mkdir -p var/unfinished && printf 'apache.listen [2001:db8::1]:%s\\n' 8443 8444 >var/unfinished/99");
  Restart();
  EXPECT_EQ(Changes(), "> Listen [2001:db8::1]:8444\nsoft hard ");
}

TEST_F(ApacheTools, TheChainFollowsTheCertificate) {
  Sh("openssl req -x509 -newkey ed25519 -nodes -subj /CN=a -keyout /root/a.key -out /root/a.crt; cp /root/a.crt "
     "/root/ca");
  const std::string hosts =
      "<VirtualHost *:80>\n\tServerName a.example\n</VirtualHost>\n<VirtualHost *:443>\n\tServerName a.example\n"
      "\tSSLEngine on\n\tSSLCertificateFile /root/a.crt\n\tSSLCertificateKeyFile /root/a.key\n";
  const std::string change = "tools file=" + Site + " cacrt_path=/root/ca site=";
  Must(change + "a.example");
  EXPECT_EQ(Changes(), "") << "the site has no file";

  Must(Save(hosts + "</VirtualHost>"));
  Must(change + "a.example");
  // The host with the certificate gets the chain; the one on port 80 stays as it was.
  EXPECT_EQ(Sh("cat " + Site), hosts + "\tSSLCertificateChainFile \"/root/ca\"\n</VirtualHost>\n");
  EXPECT_THAT(Call(change + "b.example").text, HasSubstr("was not found"));
  // Without the chain's file the directive has to go, which brings the text back to the start.
  Sh("rm /root/ca");
  Must(change + "a.example");
  EXPECT_EQ(Sh("cat " + Site), hosts + "</VirtualHost>\n");
  EXPECT_EQ(Changes(), "soft soft soft ");
}

TEST_F(ApacheTools, FindsTheSectionsOfAFolder) {
  Sh("mkdir -p /srv/site/closed && ln -s site /srv/alias");
  std::string text;
  // The first path leads to the folder through the link, the second by its wildcard; the other two
  // don't name it. The folder's own path comes last in the answer although no section has it.
  for (const std::string path : {"\"/srv/alias/closed\"", "/srv/site/*/closed", "/srv/other/closed", "/srv/site"})
    text += "<Directory " + path + ">\n</Directory>\n";
  Must(Save(text));
  EXPECT_THAT(Must("-o xml tools docroot=/srv/site elid=closed path= file=" + Site),
              HasSubstr(">/srv/alias/closed /srv/site/*/closed /srv/site/closed<"));
}
