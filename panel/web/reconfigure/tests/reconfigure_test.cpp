/*
 * Drops the configuration of sites on real servers, has it restored, and then asks for the sites
 * over HTTP. The sites are made once for the whole suite and shared by its tests, so a test that
 * adds sites or breaks files clears up behind itself. The usual path is webreconfigure.initialize,
 * which drops with shutdown=on, and then webreconfigure.restore, which lists under bad_domains
 * what it could not bring back. The order of the tests counts, since the later ones change the
 * servers and then the address.
 */
#include <gmock/gmock.h>
#include <web/tests/sites.h>

namespace {

using testing::HasSubstr;
using testing::Not;

// Its sites differ in what a rewrite could lose: owner, certificate, alias, port, error page,
// redirect, closed folder, unusual names and suspension.
class Reconfigure : public web::tests::SiteTest {
 protected:
  // The sites n1.example to n6.example; bob has those with odd numbers, eve the others.
  static constexpr int Plain = 6;

  static void SetUpTestSuite() {
    if (!Serve({web::tests::NginxBeforeApache.packages, "+nginx"}, "", "", "nginx")) return;
    for (int n = 1; n <= Plain; ++n) AddSite("n" + std::to_string(n) + ".example", "", n % 2 ? "bob" : "eve");
    AddSite("tls.example",
            "secure=on ssl_port=8443 aliases=other.example ddosshield=on 'ipaddrs=192.0.2.1 2001:db8::1'");
    AddSite("bücher.example");
    // The first label has 60 letters, near the 63 that DNS allows, and the whole name has 73.
    AddSite(std::string(60, 'x') + ".long.example");
    AddSite("asleep.example");
    Put("tls.example", "missing.html", "Our own notice");
    Put("tls.example", "closed/index.html", "For members");
    Must("webdomain.error.edit sok=ok plid=tls.example code=404 uri=/missing.html");
    Must("webdomain.redirect.edit sok=ok plid=tls.example path=/old url=http://new.example/");
    Must("webdomain.diraccess.add sok=ok plid=tls.example path=closed name=ann passwd=ann-secret");
    Must("webdomain.diraccess.user.edit sok=ok plid=tls.example/closed name=out passwd=out-secret");
    // Suspended, so that the right password of this user must still give 401 later, while ann gets
    // in.
    Must("webdomain.diraccess.user.suspend plid=tls.example/closed elid=out");
    Must("webdomain.suspend elid=asleep.example");
  }

  static void ExpectAllServed() {
    // The heading names the site and not the host asked for, which shows that the alias leads to
    // the right one.
    EXPECT_TRUE(Answers("https://other.example:8443/", "<h1>tls.example"));
    EXPECT_TRUE(Answers("http://asleep.example/", "suspended"));
    const std::string tls = "https://tls.example:8443";
    EXPECT_TRUE(Answers(tls + "/none", "Our own notice"));
    EXPECT_THAT(Get(tls + "/old"), HasSubstr("Location: http://new.example/"));
    EXPECT_THAT(Get(tls + "/closed/", "-u out:out-secret"), HasSubstr(" 401 "));
    EXPECT_THAT(Get(tls + "/closed/", "-u ann:ann-secret"), HasSubstr("For members"));
    // The text leaves out the first letters of the name, so the encoding of the ü does not matter.
    EXPECT_THAT(Get("http://xn--bcher-kva.example/"), HasSubstr("cher.example"));
    for (int n = 1; n <= Plain; ++n) {
      const std::string site = "n" + std::to_string(n) + ".example";
      EXPECT_THAT(Get("http://" + site + "/"), HasSubstr("<h1>" + site));
    }
  }
};

TEST_F(Reconfigure, DropsAllSitesAndWritesTheSameFilesAgainWithOneWholeTest) {
  const std::string before = Configuration();
  // Without shutdown=on it must leave all files as they are, and bob may not call it at all.
  Must("webreconfigure.initialize");
  EXPECT_EQ(Configuration(), before);
  EXPECT_NE(Call("webreconfigure.initialize shutdown=on su=bob").code, 0);

  // The script notes its arguments and then becomes the real nginx, so /tmp/runs gets one line for
  // each test of the configuration.
  Sh("printf '#!/bin/sh\\necho \"$*\" >>/tmp/runs\\nexec /usr/sbin/nginx \"$@\"\\n' >/tmp/counted; "
     "chmod +x /tmp/counted; echo 'path nginx-configtest /tmp/counted -t' >>etc/panvera.conf");
  Restart();
  // The filter leaves one site in the list, yet all have to be dropped and restored.
  Must("webdomain.filter sok=ok name=n1.example");
  Must("webreconfigure.initialize shutdown=on");
  EXPECT_EQ(Sh("find /etc/nginx/vhosts -type f"), "");
  EXPECT_TRUE(Answers("http://n1.example/", " 503 "));
  // A customer who saves a site now would take the ports that the next servers need.
  Sh("touch var/feature.unfinished");
  // Neither a change of an existing site nor a new one may pass.
  for (const std::string site : {"elid=n1.example", "name=new.example"})
    EXPECT_THAT(Call("webdomain.edit sok=ok su=bob " + site).text, HasSubstr("being replaced just now")) << site;

  // Else the first site that is back gets the visitors of all others.
  Must("webreconfigure.webserver listen_default=on");
  EXPECT_THAT(Sh("cat /etc/nginx/conf.d/panel-host.conf"),
              testing::AllOf(HasSubstr("listen 192.0.2.1:80;"), HasSubstr("listen [2001:db8::1]:80;")));
  // Also when one that is back already changes.
  Must("webreconfigure.finalize bulk=on elid=n1.example");
  Must("webdomain.redirect.edit sok=ok plid=n1.example path=/a url=http://b.example/");
  EXPECT_TRUE(Answers("http://n1.example/a", "b.example"));
  EXPECT_TRUE(Answers("https://tls.example/", " 503 ")) << "search engines would drop a site that is not found";
  // Takes the redirect away again, or the configuration could not equal the first one at the end.
  Must("webdomain.redirect.delete plid=n1.example elid=/a");
  // Forgets the tests counted so far; only those of the restore matter.
  Sh("rm /tmp/runs");

  EXPECT_THAT(Must("webreconfigure.restore"), Not(HasSubstr("bad_domains")));
  Sh("rm var/feature.unfinished");
  Must("webdomain.filter drop=on");
  Sh("sed -i /counted/d etc/panvera.conf");
  // A single line: the sites came back with one test of the whole configuration, not with one for
  // each of them.
  EXPECT_EQ(Sh("cat /tmp/runs"), "-t\n");
  EXPECT_EQ(Configuration(), before);
  EXPECT_EQ(Sh("stat -c %U /var/lib/nginx/body"), "www-data\n");
  ExpectAllServed();
}

TEST_F(Reconfigure, ANewVersionSavesTheSitesThatStandOnceMore) {
  const std::string before = Configuration();
  // As an earlier version wrote them.
  Sh("sed -i '/^\tset $static_file/d; s/try_files $static_file/try_files $uri/' $(find /etc/nginx/vhosts -type f) && "
     "echo '0 etc/templates/default/nginx-vhosts.template' >var/installed");
  Restart();
  EXPECT_THAT(Must("webreconfigure.restore"), Not(HasSubstr("bad_domains")));
  // The older form is gone, so the files were really written again.
  EXPECT_THAT(Sh("cat /etc/nginx/vhosts/*/*"), Not(HasSubstr("try_files $uri @fallback")));
  EXPECT_TRUE(Soon("test ! -e var/feature.unfinished"));  // "Software" is set up again beside it
  // Compares only the size, so lines may have changed places.
  EXPECT_EQ(Configuration().size(), before.size());
  ExpectAllServed();
}

TEST_F(Reconfigure, SitesWhoseFilesWentWithThePackageOfNginxComeBack) {
  // Nothing is dropped by the panel here, so restore cannot rely on files that it put aside.
  Sh("rm -r /etc/nginx/vhosts/* /etc/nginx/vhosts-resources/*");
  EXPECT_THAT(Must("webreconfigure.restore"), Not(HasSubstr("bad_domains")));
  ExpectAllServed();
}

TEST_F(Reconfigure, SitesWhoseAddressIsGoneGetAnotherOneOnlyWhenAsked) {
  Sh("ip addr add 192.0.2.9/24 dev eth0");
  AddSite("gone.example", "secure=on ssl_port=8443 ipaddrs=192.0.2.9");
  AddSite("gone2.example", "secure=on ipaddrs=192.0.2.9");
  Sh("ip addr del 192.0.2.9/24 dev eth0 && systemctl restart nginx");
  Must("problems.autosolve");  // as every five minutes
  Edit("n1.example", "aliases=another.example su=bob");
  // Two sites without their address must not keep others from being changed.
  EXPECT_TRUE(Answers("http://another.example/", "<h1>n1.example"));
  EXPECT_THAT(Must("-o xml problems"), AllOf(HasSubstr("gone.example, gone2.example"), HasSubstr("<autosolve>off<")));
  const auto list = [] { return Must("-o xml webdomain.edit elid=gone.example"); };
  Edit("gone.example", "aliases=also.example ssl_port=8444");
  // With autosolve=on the sites must keep the lost address, which the form still has to offer, as
  // the next check shows.
  Call("problems.solve autosolve=on 'elid=webdomain.lostaddresses sites'");
  EXPECT_THAT(list(), AllOf(HasSubstr("<ipaddrs>192.0.2.9<"), HasSubstr("<val>192.0.2.9<")));
  // It was only late.
  Sh("ip addr add 192.0.2.9/24 dev eth0");
  // The alias given while the address was away is served as soon as it is back.
  EXPECT_TRUE(Answers("http://also.example/", "<h1>gone.example", "", "192.0.2.9"));
  Must("problems.autosolve");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("gone2.example")));
  // A further one is for those who were given it.
  Sh("ip addr del 192.0.2.9/24 dev eth0; ip addr add 192.0.2.10/24 dev eth0");
  Must("problems.autosolve");
  Must("problems.solve 'elid=webdomain.lostaddresses sites'");
  for (const std::string site : {"gone.example", "gone2.example"})
    EXPECT_THAT(Must("-o xml webdomain.edit elid=" + site), HasSubstr("<ipaddrs>192.0.2.1<")) << site;
  Sh("ip addr del 192.0.2.10/24 dev eth0");
  EXPECT_TRUE(Answers("http://also.example/", "<h1>gone.example"));
  EXPECT_TRUE(Answers("http://gone2.example/", "<h1>gone2.example"));
  // Once a site has moved, the lost address can no longer be chosen.
  EXPECT_NE(Call("webdomain.edit sok=ok elid=gone.example ipaddrs=192.0.2.9").code, 0);
  Must("webdomain.delete 'elid=gone.example, gone2.example'");
}

TEST_F(Reconfigure, ARefusedSiteStaysDroppedAloneUntilTheNextAttempt) {
  // The first is good only with the rest of the configuration.
  Sh("cd /etc/nginx; echo 'log_format own $status;' >conf.d/a.conf; "
     "echo 'access_log /dev/null own;' >vhosts-resources/n1.example/own.conf");
  Must("webreconfigure.initialize shutdown=on");
  Sh("echo 'nonsense;' >/etc/nginx/vhosts-resources/xn--bcher-kva.example/own.conf");
  // The line break right after the name shows that no other site is listed.
  EXPECT_THAT(Must("webreconfigure.restore"), HasSubstr("bad_domains: bücher.example\n"));
  EXPECT_THAT(Must("problems"), HasSubstr("Not all came back"));
  EXPECT_TRUE(Answers("http://n1.example/", "<h1>n1.example"));
  Sh("touch var/feature.unfinished");  // another change of "Software"
  // Unlike in the first test, where all sites were down, a new one can be saved although one is
  // still missing.
  AddSite("meanwhile.example");
  Sh("rm var/feature.unfinished");
  Must("webdomain.delete elid=meanwhile.example");
  EXPECT_THAT(Must("webreconfigure.restore"), HasSubstr("bad_domains: bücher.example\n"));

  Sh("rm /etc/nginx/vhosts-resources/*/own.conf");
  EXPECT_THAT(Must("webreconfigure.restore"), Not(HasSubstr("bad_domains")));
  EXPECT_TRUE(Answers("http://xn--bcher-kva.example/", "cher.example"));
  const std::string problems = "sqlite3 etc/panvera_problems.db ";
  // Dates the last attempt far back, so that autosolve makes another one now.
  Sh(problems + "\"UPDATE problems SET date_lastsolve='2020-01-01 00:00:00'\"");
  Must("problems.autosolve");
  // The word before the number keeps 10 from passing for 0: "Left: 10" does not contain "Left: 0".
  EXPECT_TRUE(
      Soon(problems + "\"SELECT 'Left: ' || count(*) FROM problems WHERE name='web_reconfigure' AND solved='off'\"",
           "Left: 0"));
}

TEST_F(Reconfigure, SitesFollowEveryChangeOfTheServersWithTheLinesOfTheAdministrator) {
  const auto add = [](const std::string& file, const std::string& line) {
    // The range ends at the first indented line, so the new line is put in once, above it and with
    // the same indent.
    Sh("sed -i '0,/^\\t/s//\\t" + line + "\\n\\t/' /etc/" + file);
  };
  add("nginx/vhosts/bob/n1.example.conf", "add_header X-Mine yes;");
  add("nginx/vhosts/bob/n5.example.conf", "nonsense;");  // costs the site its lines, but not its place
  // Asks for a site up to ten times a second during all changes of servers, and keeps what it saw
  // for the check below.
  Sh("systemd-run -u visitor sh -c 'while sleep 0.1; do curl -s 192.0.2.1 -H Host:n1.example; done >/root/seen'");
  for (const auto& [change, server] : {std::pair{"+httpd-itk", "nginx"}, {"-nginx", "Apache"}}) {
    SCOPED_TRACE(change);
    Software(change);
    EXPECT_TRUE(Answers("http://n1.example/", std::string("Server: ") + server));
    // The header stands in nginx's file of the site, so it is expected exactly as long as nginx
    // answers.
    EXPECT_EQ(Get("http://n1.example/").find("X-Mine: yes") != std::string::npos, server == std::string("nginx"));
    ExpectAllServed();
  }
  // The bad line in n5.example must not be blamed on its neighbour.
  EXPECT_THAT(Sh("cat var/panvera.log"), Not(HasSubstr("vhosts/bob/n3.example' fails by itself")));
  // From here on ExpectAllServed would fail, because it wants this site suspended.
  Must("webdomain.resume elid=asleep.example");
  EXPECT_TRUE(Answers("http://asleep.example/", "<h1>asleep.example"));

  add("apache2/vhosts/bob/n1.example", "# Mine");
  Must("webreconfigure.initialize shutdown=on");
  Must("webreconfigure.restore");
  EXPECT_THAT(Sh("cat /etc/apache2/vhosts/bob/n1.example"), HasSubstr("\t# Mine\n"));

  // nginx reads no .htaccess.
  Sh("cd /var/www/bob/data/www/n1.example && mkdir closed && echo secret >closed/file.txt && "
     "echo 'Require all denied' >closed/.htaccess && chown -R bob: closed");
  EXPECT_TRUE(Answers("http://n1.example/closed/file.txt", "403 Forbidden"));
  Sh("rm /etc/nginx/conf.d/panel-host.conf");  // as if it came for the first time
  Software("+nginx");
  EXPECT_TRUE(Answers("http://n1.example/", "Server: nginx"));
  Sh("systemctl stop visitor");
  EXPECT_EQ(Sh("grep -aoE 'Welcome to nginx!|Debian Default Page' /root/seen | sort | uniq -c"), "")
      << "browsers would keep it for days";
  EXPECT_EQ(Sh("curl -s 127.0.0.1 -H Host:$(hostname)"), "There is no site here.\n") << "nor at a later address";
  // With nginx in front the mode of the folder has to do what .htaccess did: 1700 lets in nobody
  // but the owner.
  EXPECT_TRUE(Soon("stat -c %a /var/www/bob/data/www/n1.example/closed", "1700"));
  EXPECT_THAT(Get("http://n1.example/closed/file.txt"), Not(HasSubstr("secret")));
}

// The last one, for it takes the server's address.
TEST_F(Reconfigure, BehindARouterNamesAreNotLedToThePrivateAddress) {
  for (const std::string address : {"10.0.0.4", "10.0.0.5"}) {
    Sh("ip addr flush dev eth0 scope global; ip addr add " + address + "/24 dev eth0");
    Must("problems.autosolve");
    const std::string solve = "problems.solve 'elid=webdomain.lostaddresses sites'";
    // Refused until the public address is known; the same call has to succeed after the next line.
    EXPECT_THAT(Call(solve).text, HasSubstr("First enter the public address"));
    Must("ipaddrlist.edit sok=ok elid=" + address + " public=203.0.113.5");
    Must(solve);
    // The name is tied to the private address for this one request, so no DNS is needed.
    EXPECT_TRUE(Soon("curl -s --resolve n1.example:80:" + address + " http://n1.example/", "<h1>n1.example"));
  }
}

}  // namespace
