/*
 * Tests what the panel writes into Apache's files and what it reads back from them. The suite sets
 * up one server, and its tests change sites through the panel or by hand and then compare the
 * files' text or ask the asker module. Several take a picture of the whole state, let a request
 * fail and expect the same picture again. As the server is shared, a test that breaks or adds
 * something for all sites has to undo it or leave it harmless for the next.
 */
#include "apache.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

class ApacheFiles : public web::tests::ApacheTest {
 protected:
  static void SetUpTestSuite() {
    if (!Serve(web::tests::Apache, "libapache2-mod-php8.2")) return;
    Allow("limit_cgi=on limit_php_mode_mod=on");
    AddModule("apache_asker");
    // Comes last, so that the panel starts with the module and its settings in place.
    Restart();
  }

  /// Puts lines by hand into the plain host, and behind all.
  static void Write(const std::string& site, const std::string& in_host, const std::string& behind = "") {
    Settle();  // Apache must not read half of the file
    std::string text = Text(site);
    // The first closing line counts, so the text lands in the host that stands first in the file.
    // Without such a line find returns npos, and insert throws.
    text.insert(text.find("</VirtualHost>"), in_host);
    Sh("printf %s " + Quote(text + behind) + " >" + File(site));
  }

  static std::string Ask(const std::string& params) {
    // Joins the XML into one line without spaces between the tags, so that a test can look for a
    // chain of elements as one string.
    return Must("-o xml ask " + params + " | tr -d '\\n\\t' | sed 's/> *</></g'");
  }
};

TEST_F(ApacheFiles, EverySettingGoesAsItCame) {
  AddSite("merge.example");
  // Sorted words let a line come back at another place, but show each one that is lost or left
  // over. The ports come along because a Listen line could stay behind as well.
  const auto words = [] {
    return Sh("cat /etc/apache2/ports.conf; tr ' ' '\\n' <" + File("merge.example") + " | sort");
  };
  const std::string fresh = Text("merge.example"), sorted = words();
  Edit("merge.example", "");
  // A save without changes has to give the same text byte for byte, order included.
  EXPECT_EQ(Text("merge.example"), fresh);

  // Each row turns something on, names a text that must then appear, and turns it off again. The
  // third leaves out redirect_http and ssl_port on its way back: secure=off alone has to remove
  // their traces. The second gives the IPv6 address first and still expects the IPv4 one in front.
  const struct {
    const char *on, *shows, *off;
  } settings[] = {
      {"aliases=b.example", "ServerAlias b.example", "aliases="},
      {"'ipaddrs=2001:db8::1 192.0.2.1'", "<VirtualHost 192.0.2.1:80 [2001:db8::1]:80>", "ipaddrs=192.0.2.1"},
      {"secure=on redirect_http=on ssl_port=8443 ipaddrs=2001:db8::1", "<VirtualHost [2001:db8::1]:8443>",
       "secure=off ipaddrs=192.0.2.1"},
      {"log_access=off log_error=off", "ErrorLog /dev/null", "log_access=on log_error=on"},
      {"ssi=off charset=UTF-8", "AddDefaultCharset UTF-8", "ssi=on charset=off"},
      {"cgi=on 'cgi_ext=.pl .cgi'", "AddHandler cgi-script .pl .cgi", "cgi=off"},
      {"php=on php_mode=php_mode_mod", "open_basedir \"/var/www/bob/data:.\"", "php=off"},
      {"autosubdomain=autosubdomain_dir aliases=b.example analyzer=awstats", "/www/b.example/webstat\">",
       "autosubdomain=off aliases= analyzer=off"},
  };
  for (const auto& setting : settings) {
    Edit("merge.example", setting.on);
    EXPECT_THAT(Text("merge.example"), HasSubstr(setting.shows));
    Edit("merge.example", setting.off);
    EXPECT_EQ(words(), sorted) << setting.on;
  }
  EXPECT_THAT(Complaints(), Not(HasSubstr(" web ")));
}

// Debian's /etc/hosts leads the server's name to 127.0.1.1, and WordPress calls its own site for its jobs.
TEST_F(ApacheFiles, ASiteThatIsCalledLikeTheServerReachesItself) {
  AddSite("server.example", "secure=on");
  Put("server.example", "cron.txt", "Done");
  // Two addresses in one call: "DoneDone" comes only if both HTTPS and HTTP answer.
  EXPECT_TRUE(Soon("curl -sSk https://server.example/cron.txt http://server.example/cron.txt", "DoneDone"));
  // By hand.
  Sh("sed -i 's|</VirtualHost>|& |; 1i #<VirtualHost 192.0.2.9:80>\\n#</VirtualHost>' " + File("server.example"));
  // The other site's file now has a space behind its closing lines and a host that is commented
  // out. Saving a new site has to cope with both.
  AddSite("later.example");
}

// Lines written by hand have to outlive the loss of the redirect, a change of address, a
// suspension, an edit during it and the return. The last request uses the new alias over HTTP, as
// secure=off has removed the other host.
TEST_F(ApacheFiles, AnAdministratorsLinesSurvive) {
  AddSite("hand.example", "secure=on redirect_http=on");
  Write("hand.example", "\tRewriteEngine on\n\tRewriteRule ^/hand https://by.hand/ [R]\n");
  Edit("hand.example", "redirect_http=off ipaddrs=2001:db8::1");
  Must("webdomain.suspend elid=hand.example");
  Edit("hand.example", "aliases=hand2.example ipaddrs=192.0.2.1 secure=off");
  EXPECT_THAT(Text("hand.example"), Not(HasSubstr("2001:db8::1"))) << "the stand-in moves along";
  Must("webdomain.resume elid=hand.example");
  EXPECT_TRUE(Answers("http://hand2.example/hand", "Location: https://by.hand/"));
}

TEST_F(ApacheFiles, WhatItsTestRefusesLeavesNothing) {
  AddSite("awake.example", "foreground=on");
  AddSite("asleep.example");
  Must("webdomain.suspend elid=asleep.example");
  const Broken broken(web::tests::Apache);
  // Gathers what a refused request could leave behind: the configuration, the list of sites,
  // folders and links, and the content of temporary files by checksum.
  const auto state = [] {
    return Configuration() + Must("webdomain") +
           Sh("find /var/www/*/ /etc/apache2/vhosts* | sort; find tmp/apache var/usrtmp -type f -exec md5sum {} + | "
              "sort");
  };
  // Taken while the configuration is already broken, so that the mistake itself is part of both
  // pictures.
  const std::string before = state();
  // A new site, an edit of the default site, one of a suspended site, a suspension, a return and
  // the bare test: each has to pass on Apache's own message and change nothing.
  for (const char* request :
       {"webdomain.edit sok=ok name=new.example owner=eve secure=on ssl_port=7443 cgi=on php=on",
        "webdomain.edit sok=ok elid=awake.example aliases=x.example foreground=off autosubdomain=autosubdomain_dir",
        "webdomain.edit sok=ok elid=asleep.example aliases=x.example", "webdomain.suspend elid=awake.example",
        "webdomain.resume elid=asleep.example", "ask call=web.configtest"}) {
    EXPECT_THAT(Call(request).text, HasSubstr("Invalid command 'Nonsense'")) << request;
    EXPECT_EQ(state(), before) << request;
  }
  // The same test for nginx succeeds, for Apache's mistake is none of its business.
  Must("ask call=web.configtest with=server=nginx");
}

TEST_F(ApacheFiles, AMistakeInThemHidesNoSiteFromThePanel) {
  AddUser("max", "limit_webdomains=");
  AddSite("max.example", "", "max");
  {
    // Lives to the end of the block. The panel starts, lists the site, reports the problem and
    // deletes the user while Apache refuses its settings.
    const Broken broken(web::tests::Apache);
    Restart();
    EXPECT_THAT(Must("webdomain"), HasSubstr("max.example"));
    EXPECT_THAT(Must("problems"), HasSubstr("refuses its settings"));
    Must("user.delete elid=max");
  }
  // Only now can Apache's own test pass again. It also shows that nothing still refers to the
  // deleted user's folder.
  Sh("test ! -e /etc/apache2/vhosts/max && apachectl -t");
}

TEST_F(ApacheFiles, AKillDuringItsTestLeavesNothingOfANewSite) {
  const auto state = [] { return Configuration() + Sh("ls -A /etc/apache2/vhosts-default"); };
  const std::string before = state();
  // Puts a script in the place of apachectl. It kills the panel as soon as the new site's file
  // exists, and otherwise runs the real one, so the panel dies between writing and the end of the
  // test.
  Sh("printf '%s\\n' '[ ! -e " + File("killed.example") +
     " ] || kill -9 $(cat var/panvera.pid)' 'exec sbin/apachectl.sh $1' >/root/killer && "
     "echo 'path apachectl sh /root/killer' >>etc/panvera.conf");
  Restart();
  EXPECT_NE(Call("webdomain.edit sok=ok name=killed.example owner=bob ipaddrs=2001:db8::1 secure=on ssl_port=5443 "
                 "foreground=on")
                .code,
            0);
  // The file has to be there still, or the kill came too early and the next start would have
  // nothing to tidy up. The killer's line goes first, lest it strike again.
  Sh("test -e " + File("killed.example") + " && sed -i /killer/d etc/panvera.conf && rm -f var/panvera.pid");
  Restart();
  EXPECT_EQ(state(), before);
}

TEST_F(ApacheFiles, OnlyRootRestoresFromACopy) {
  AddSite("copy.example");
  // Marks the copy with a line of its own. The dot in the pattern matches the slash, which would
  // otherwise end sed's expression.
  Sh("sed 's/^<.VirtualHost>/\\t# From the copy\\n&/' " + File("copy.example") + " >/root/copy.conf");
  // The same wish with bob's rights: the panel has to ignore the copy.
  Edit("copy.example", "su=bob restore=on backup_apache_conf=/root/copy.conf PHP_HANDLER=evil ssl=on create_statdir=");
  EXPECT_THAT(Text("copy.example"), Not(HasSubstr("From the copy")));
  // As root, the copy comes back and the request is applied on top of it, so both the mark and the
  // new alias show.
  Edit("copy.example", "restore=on backup_apache_conf=/root/copy.conf aliases=copy2.example");
  EXPECT_THAT(Text("copy.example"), testing::AllOf(HasSubstr("From the copy"), HasSubstr("copy2.example")));
}

TEST_F(ApacheFiles, ASitesNameTakesNobodysFileAway) {
  // An ordinary file already has the name that the next site would use in this folder. The folder
  // own.example likewise exists before its site, which gets its home elsewhere.
  Sh("echo '# Not a link' >/etc/apache2/vhosts-default/other.conf");
  Put("own.example", "keep.txt", "Mine");
  AddSite("other.conf");
  AddSite("own.example", "home=www/elsewhere autosubdomain=autosubdomain_dir");
  Sh("test -f /etc/apache2/vhosts-default/other.conf && test -f " + Root("own.example") + "/keep.txt");
}

TEST_F(ApacheFiles, SettingsAreReadBack) {
  AddSite("read.example", "secure=on ssl_port=6443 'ipaddrs=192.0.2.1 2001:db8::1' log_error=off");
  // There is no cgi_ext in the answer, because CGI is off and the reader leaves the field unset.
  EXPECT_THAT(Ask("elid=read.example"),
              HasSubstr("<form>email=webmaster@read.example;charset=off;dirindex=index.php index.html;log_access=on;"
                        "log_error=off;ssl_port=6443;ssi=on;</form>"));
  const std::string values = "elid=read.example 'params=x ssl_protocols' 'headers=X Strict-Transport-Security'";
  // Without ssl=on the same question gets no values at all.
  EXPECT_THAT(Ask(values), Not(HasSubstr("<elem>")));
  EXPECT_THAT(Ask(values + " ssl=on"),
              testing::AllOf(HasSubstr("+TLSv1.3</value>"), HasSubstr("<value>max-age=31536000;</value>")));

  Edit("read.example", "secure=off cgi=on cgi_ext=.pl ssi=off 'aliases=r1.example r2.example'");
  const std::string root = Root("read.example");
  std::string sections;
  // Only the first path is a folder of this site. The second has a wildcard, the third merely
  // begins with the same letters, as read.example2 does, and the last lies elsewhere, so the
  // description below has only /closed.
  for (const std::string& path : {root + "/closed", root + "/*/closed", root + "2/closed", std::string("/srv")})
    sections += "<Directory \"" + path + "\">\n\tAuthUserFile \"/etc/passwords\"\n</Directory>\n";
  // The quoted texts hold a # and spaces, which mustn't end them. Of the two patterns only the
  // second stands for one fixed path: it comes back as /en, while /old/(.*) isn't listed.
  Write("read.example",
        "\tDirectoryIndex hand.html\n\tErrorDocument 404 \"/a#b\"\n\tRedirect 301 \"/a b\" \"http://c/\"\n"
        "\tRedirectMatch 301 \"/old/(.*)\" \"http://c/$1\"\n\tRedirectMatch 301 \"^\\Q/en\\E$\" \"http://c/en/a\"\n",
        sections);
  // The line by hand adds to the panel's own DirectoryIndex instead of replacing it.
  EXPECT_THAT(Ask("elid=read.example"),
              HasSubstr("index.html hand.html;log_access=on;log_error=off;cgi_ext=.pl;ssi=off;"));

  const std::string site =
      "<alias>read.example</alias><alias>r1.example</alias><alias>r2.example</alias><ipaddr>192.0.2.1</ipaddr>"
      "<ipaddr>[2001:db8::1]</ipaddr><error><code>404</code><uri>/a#b</uri></error>"
      "<redirect><path>/a b</path><url>http://c/</url><status>301</status></redirect>"
      "<redirect><path>/en</path><url>http://c/en/a</url><status>301</status></redirect>"
      "<diraccess><auth_file>/etc/passwords</auth_file><auth_dir>/closed</auth_dir></diraccess></webdomain>";
  EXPECT_THAT(Ask(""), HasSubstr(site));
  Must("webdomain.suspend elid=read.example");
  // A suspended site is described just as before.
  EXPECT_THAT(Ask(""), HasSubstr(site));
}

TEST_F(ApacheFiles, AChangeByHandShowsInTheFormOnce) {
  const std::string form = "webdomain.edit elid=form.example su=bob", told = "web_dbvalue_updated";
  AddSite("form.example", "secure=on cgi=on charset=UTF-8");
  EXPECT_THAT(Must(form), Not(HasSubstr(told)));
  Sh("sed -i 's/DirectoryIndex.*/DirectoryIndex hand.html/' " + File("form.example"));
  EXPECT_THAT(Must(form), testing::AllOf(HasSubstr(told + ": dirindex"), HasSubstr("dirindex: hand.html\n")));
  // The form was only opened, not saved, yet the first opening took the value over: the second
  // shows it without the notice.
  EXPECT_THAT(Must(form), testing::AllOf(Not(HasSubstr(told)), HasSubstr("dirindex: hand.html\n")));
}

TEST_F(ApacheFiles, AChangeOfTheWebServersTakesItsPortsAndGivesThemBack) {
  const auto ports = [] { return InPanel("grep -o '^[[:space:]]*Listen.*' /etc/apache2/ports.conf").text; };
  AddSite("again.example", "secure=on");
  Sh("echo 'Listen 8090' >>/etc/apache2/ports.conf");  // an administrator's own site
  const std::string before = ports();
  // The length of the log so far, so that only later complaints count at the end.
  const size_t earlier = Complaints().size();
  Must("ask call=webreconfigure.initialize");
  // Initializing again must not add a port twice.
  EXPECT_EQ(ports(), before);

  Must("ask call=webreconfigure.initialize with=shutdown=on");
  // The panel takes away its own ports and leaves the administrator's.
  EXPECT_EQ(ports(), "Listen 8090\n");
  EXPECT_TRUE(Soon("! systemctl is-active apache2"));
  Restart();
  Must("ask call=webreconfigure.webserver with=listen_default=on");
  EXPECT_EQ(ports(), "Listen 8090\nListen 80\n");
  // Port 443 isn't back yet. Saving a site with HTTPS has to bring it.
  Edit("again.example", "");
  EXPECT_TRUE(Answers("https://again.example/", "<h1>again.example"));
  EXPECT_THAT(Complaints().substr(earlier), Not(HasSubstr("apache.restart' (hard")));
}

}  // namespace
