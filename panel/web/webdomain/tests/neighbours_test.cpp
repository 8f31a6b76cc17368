/*
 * Checks how sites work together with DNS domains, certificates, PHP versions and modules that ask
 * about them, on one server with nginx, BIND and PHP-FPM. Bob and eve get their limits once for
 * the suite, while users with narrower rights are added by the tests that need them. Most refusals
 * are paired with a similar request that succeeds, so the pair shows where the border between two
 * accounts runs.
 */
#include <web/tests/sites.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

// What sites have to do with DNS domains, certificates and other modules; on nginx and BIND.
class Neighbours : public web::tests::SiteTest {
 protected:
  static void SetUpTestSuite() {
    const std::string php = web::tests::PhpFpmPackages;
    if (!Serve(web::tests::Nginx, php + " bind9 bind9-utils bind9-dnsutils", "+bind +php +phpfpm")) return;
    const std::string fpm = "limit_php_mode_fcgi_nginxfpm=on limit_php_mode=php_mode_fcgi_nginxfpm";
    for (const std::string user : {"bob", "eve"})
      Must("user.edit sok=ok limit_domains=100 limit_webdomains= limit_ssl=on " + fpm + " elid=" + user);
    // The module sitepeer passes questions on as another module would; the last but two of the
    // tests needs it.
    AddModule("sitepeer");
    Restart();
  }

  static std::string Form(const std::string& site, const std::string& more = "") {
    return Must("webdomain.edit elid=" + site + " " + more);
  }

  /// Waits until the site shows that certificate of bob's.
  static testing::AssertionResult Shows(const std::string& site, const std::string& cert) {
    // The openssl client prints the certificate that the server sends, and this text is compared
    // with the stored file. The sites share one address, so -servername has to name the wanted
    // one. The file is read once, before the waiting starts.
    return Soon("openssl s_client -connect 192.0.2.1:443 -servername " + site + " </dev/null",
                Sh("cat /var/www/httpd-cert/bob/" + cert + ".crt"));
  }
};

TEST_F(Neighbours, ADomainBringsItsSiteAndTakesItAlong) {
  const std::string add = "domain.edit sok=ok ip_existing=192.0.2.1 ";
  Must(add + "name=shop.example webdomain=on su=bob");
  Must(add + "name=магазин.example webdomain=on owner=bob");
  for (const char* site : {"shop.example", "xn--80aairftm.example"})  // as one from the sites' own form
    EXPECT_THAT(Form(site), HasSubstr("php: on")) << site;
  for (const char* name : {"news.example", "blog.example", "hers.example"}) Must(add + "su=bob name=" + name);
  // Bob has the domain news.example, so eve can't have a site of that name.
  EXPECT_THAT(Call("webdomain.edit sok=ok su=eve ipaddrs=192.0.2.1 name=news.example").text,
              HasSubstr("another account"));
  // Two of the aliases are domains of bob's and one, mail.example, is not. That matters when the
  // domains are deleted below.
  AddSite("portal.example", "secure=on 'aliases=news.example blog.example mail.example'");
  // This name has no domain of its own; it is refused because it lies below the name of bob's
  // site.
  EXPECT_THAT(Call("webdomain.edit sok=ok su=eve ipaddrs=192.0.2.1 name=login.portal.example").text,
              HasSubstr("another account"));
  // Who may have no domains isn't asked about them, but can't take their names either.
  AddUser("nan", "limit_domains=0 limit_webdomains=");
  EXPECT_THAT(Call("webdomain.edit sok=ok su=nan ipaddrs=192.0.2.1 name=ftp.hers.example").text,
              HasSubstr("another account"));
  Must("webdomain.edit sok=ok su=nan ipaddrs=192.0.2.1 name=nan.example");
  // The rule works the other way too: a name that nan's site holds, or one below it, can't become
  // eve's domain.
  for (const std::string zone : {"nan.example", "www.nan.example"})
    EXPECT_THAT(Call(add + "su=eve name=" + zone).text, HasSubstr("another account"));
  Must("webdomain.edit sok=ok su=nan elid=nan.example aliases=www.nan.example");
  // A domain owned by the administrators is closed to users as well, whether or not they may have
  // domains themselves.
  Must(add + "name=hoster.example owner_admins=on");
  for (const std::string user : {"eve", "nan"})
    EXPECT_THAT(Call("webdomain.edit sok=ok ipaddrs=192.0.2.1 name=hoster.example su=" + user).text,
                HasSubstr("another account"));
  // A domain that an administrator gave to nan opens its names to him, although his own limit is
  // 0.
  Must(add + "name=nans-other.example owner=nan");
  Must("webdomain.edit sok=ok su=nan ipaddrs=192.0.2.1 name=nans-other.example aliases=www.nans-other.example");
  // Names below the server's own lead here. Who was given one has those below it.
  EXPECT_THAT(Call("webdomain.edit sok=ok su=nan ipaddrs=192.0.2.1 name=www.server.example").text,
              HasSubstr("another account"));
  AddSite("nan.server.example", "", "nan");
  Must("webdomain.edit sok=ok su=nan ipaddrs=192.0.2.1 name=shop.nan.server.example");
  // The name lies below bob's domain but was given to eve, so she may use it and what is below it.
  // The next site gives her even hers.example itself, while the domain stays bob's.
  Must(add + "name=eves.hers.example owner=eve");
  Must("webdomain.edit sok=ok su=eve ipaddrs=192.0.2.1 name=www.eves.hers.example");
  AddSite("hers.example", "", "eve");
  // An administrator's restore brings back what he had given away.
  for (const std::string zone : {"eves.hers.example su=eve", "hers.example su=bob"}) {
    // The domains are deleted and added again while eve's sites still use their names. Without the
    // two extra parameters such a conflict is what the refusals above are about.
    Must("domain.delete elid=" + zone);
    Must(add + "for_admin=on given_names=on name=" + zone);
  }
  ASSERT_TRUE(Answers("http://news.example/", "<h1>portal.example"));
  EXPECT_THAT(Get("http://www.shop.example/"), HasSubstr("<h1>shop.example"));
  EXPECT_THAT(Get("http://www.xn--80aairftm.example/"), HasSubstr("<h1>магазин.example"));

  // Without webdomain=on only the domain goes, and its site stays in the list below.
  Must("domain.delete.request sok=ok su=bob elid=xn--80aairftm.example");
  // With webdomain=on the result depends on the site: shop.example is deleted, news and
  // blog.example were mere aliases and leave portal.example, and hers.example stays because it is
  // eve's.
  Must(
      "domain.delete.request sok=ok su=bob webdomain=on 'elid=shop.example, news.example, blog.example, hers.example'");
  EXPECT_THAT(Must("webdomain"),
              AllOf(Not(HasSubstr("shop.example")), HasSubstr("xn--80aairftm.example"), HasSubstr("hers.example")));
  EXPECT_THAT(Form("portal.example"), AllOf(HasSubstr("aliases: mail.example\n"), HasSubstr("secure: on")));
  // The site that went with its domain leaves its folder behind.
  Sh("test -d " + Root("shop.example"));

  // Who may have no site is told so, and gets no domain either.
  AddUser("sam", "limit_domains=1");
  EXPECT_NE(Call(add + "name=sam.example webdomain=on su=sam").code, 0);
  EXPECT_THAT(Must("-o xml domain su=sam"), Not(HasSubstr("<elem")));
}

TEST_F(Neighbours, ACertificateStaysWhileASiteUsesItAndIsReplacedThere) {
  AddSite("a.example", "secure=on aliases=b.example");
  ASSERT_TRUE(Shows("a.example", "a.example"));
  // The certificate is named as its owner sees it and by the key with the owner in front. The
  // third request brings its own use_count, which must not outweigh the real use.
  for (const char* who : {"su=bob elid=a.example", "elid=bob%#%a.example", "su=bob elid=a.example use_count=-1"})
    EXPECT_THAT(Call(std::string("-o xml sslcert.delete ") + who).text, HasSubstr("cert_used")) << who;
  for (const char* who : {"", " su=bob"})
    EXPECT_THAT(Must(std::string("-o xml sslcert") + who), HasSubstr("<webdomains>a.example</webdomains>"));

  // New texts under the old name reach the visitors too.
  Sh("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=a.example -keyout /tmp/new.key -out /tmp/new.crt");
  const std::string texts = " crt=" + Quote(Sh("cat /tmp/new.crt")) + " key=" + Quote(Sh("cat /tmp/new.key"));
  Must("sslcert.hardreplace elid=bob%#%a.example" + texts);
  // Comes before the wait, since Shows compares with the stored file: were that still the old one,
  // the wait would prove nothing.
  Sh("cmp /tmp/new.crt /var/www/httpd-cert/bob/a.example.crt");
  EXPECT_TRUE(Shows("a.example", "a.example"));

  Must(
      "sslcert.add sok=ok su=bob crttype=selfsigned name=other domain=b.example email=a@b.example code=XX state=XX "
      "city=XX org=XX department=XX");
  // The form proposes the site's name and its alias as the places where the certificate is to be
  // replaced.
  EXPECT_THAT(Must("sslcert.replace su=bob elid=a.example"), HasSubstr("wwwdomains: a.example b.example"));
  Must("sslcert.replace sok=ok su=bob elid=a.example 'wwwdomains=a.example b.example' ssl_cert=other");
  EXPECT_TRUE(Shows("a.example", "other"));
  // The same deletion was refused above; it succeeds now because the site has moved to the other
  // certificate.
  Must("sslcert.delete su=bob elid=a.example");

  AddSite("shop.wide.example", "secure=on");
  Must(
      "sslcert.add sok=ok su=bob crttype=selfsigned name=next domain=*.wide.example email=a@b.example code=XX state=XX "
      "city=XX org=XX department=XX");
  // The certificate for *.wide.example covers shop.wide.example, so it is offered as a
  // replacement.
  EXPECT_THAT(Must("-o xml sslcert.replace su=bob elid=shop.wide.example"), HasSubstr("<val>next</val>"));
}

TEST_F(Neighbours, ASiteIsSavedAndSuspendedThoughItsOwnerMayNotSeeCertificates) {
  AddUser("ida", "limit_webdomains= limit_ssl=on");
  AddSite("ida.example", "secure=on", "ida");
  Must("userrights.suspend plid=ida elid=sslcert.edit");
  // The second variable is initialised with the command in the first, which works because
  // declarators are evaluated from left to right.
  const std::string file = "cat /etc/nginx/vhosts/ida/ida.example.conf", before = Sh(file);
  // A save without changes must keep the certificate lines although ida has lost the right to
  // sslcert.edit.
  Edit("ida.example", "");
  EXPECT_EQ(Sh(file), before);
  // Giving the full key with the owner in front doesn't let eve use a certificate of ida's.
  EXPECT_THAT(Call("webdomain.edit sok=ok su=eve name=eve.example secure=on ssl_cert=ida%#%ida.example").text,
              HasSubstr("no certificate"));
  Must("user.suspend elid=ida");
  EXPECT_TRUE(Answers("https://ida.example/", "has been suspended"));
}

TEST_F(Neighbours, OthersLearnWhichSitesUseANameOrAnAddress) {
  AddSite("mid.busy.test", "aliases=www.mid.busy.test ipaddrs=2001:db8::1");
  AddSite("notbusy.test", "ipaddrs=2001:db8::1", "eve");
  const struct {
    // Names match only at a dot: mid.busy.test lies below busy.test, but notbusy.test doesn't, and
    // id.busy.test is merely the end of its text. The second question asks for a name below an
    // alias, which leads to the site too.
    const char *question, *sites;
  } cases[] = {{"type=domainname&name=busy.test", "mid.busy.test"},
               {"type=domainname&name=deep.www.mid.busy.test", "mid.busy.test"},
               {"type=domainname&name=id.busy.test", ""},
               {"type=specdomainname&name=busy.test", ""},
               {"type=ipaddr&name=2001:db8::1", "mid.busy.test notbusy.test"},
               {"type=ipaddr&name=192.0.2.77", ""}};
  for (const auto& c : cases) {
    const std::string ask = "sbin/axoctl -m panvera -o xml sitepeer.call call=objbusy query=" + Quote(c.question);
    // The two quoted pieces join into one argument for the shell. The last grep keeps site names
    // ending in busy.test, and xargs puts them on one line with spaces; with no names it still
    // prints a newline, hence the one added to the expectation.
    EXPECT_EQ(
        Sh(ask + "'&precision=object' | grep -o 'webdomain[^<]*<' | grep -o '[a-z.]*busy.test<' | tr -d '<' | xargs"),
        c.sites + std::string("\n"))
        << c.question;
    // At this precision only the kind of object is looked for, so "webdomain" must appear exactly
    // when the list of sites isn't empty.
    EXPECT_EQ(Sh(ask + "'&precision=object_type'").find("webdomain") != std::string::npos, *c.sites != 0) << c.question;
  }
}

TEST_F(Neighbours, ANewVersionOfPhpIsStoredForThatUsersSitesInThatMode) {
  AddSite("cgi.example", "php_mode=php_mode_cgi");
  AddSite("mod.example", "php_mode=php_mode_mod");
  AddSite("evecgi.example", "php_mode=php_mode_cgi", "eve");
  // The call runs as bob but names eve as the user. It must still change bob's sites alone, and
  // only the one in the CGI mode.
  Must("setusercgi elid=php81 su=bob user=eve");
  EXPECT_THAT(Form("cgi.example"), HasSubstr("php_cgi_version: php81"));
  for (const char* site : {"mod.example", "evecgi.example"}) EXPECT_THAT(Form(site), Not(HasSubstr("php81"))) << site;
}

TEST_F(Neighbours, WhatTheServersFilesSayComesIntoTheRowOnce) {
  AddSite("hand.example", "charset=UTF-8");
  // The values are chosen to collide: nginx and apache disagree on dirindex, charset is empty, the
  // email comes from apache alone, and 77 is given as a gzip level.
  const std::string found =
      " found.nginx_filled=on found.apache_filled=on"
      " found.nginx_value_filled_dirindex=start.html found.apache_value_filled_dirindex=loses.html"
      " found.nginx_value_filled_ssi=off found.nginx_value_filled_charset= found.apache_value_filled_email=a@b.example"
      " found.nginx_value_filled_gzip_level=77";
  // Nothing is taken over when the check is switched off, or when the request already brings
  // values for the form's own fields.
  for (const char* unchecked : {"nodbcheck=on", "dirindex=x ssi=on"})
    EXPECT_THAT(Form("hand.example", unchecked + found), Not(HasSubstr("web_dbvalue_updated"))) << unchecked;
  EXPECT_NE(Call("webdomain.edit elid=hand.example su=eve" + found).code, 0);

  // Exactly two fields are named as changed, dirindex and ssi, and nginx wins over apache. The
  // empty charset, apache's email and the level 77 leave the row's values as they were.
  EXPECT_THAT(Form("hand.example", found),
              AllOf(HasSubstr("has_changed_fields: on"), testing::ContainsRegex("too: \"[^\"]+\", \"[^\"]+\"\n"),
                    HasSubstr("dirindex: start.html\n"), HasSubstr("ssi: off\n"), HasSubstr("charset: UTF-8\n"),
                    HasSubstr("email: webmaster@"), HasSubstr("gzip_level: 5\n")));
  // The row already agrees with the files after the first opening, so the same request reports
  // nothing more.
  EXPECT_THAT(Form("hand.example", found),
              AllOf(Not(HasSubstr("web_dbvalue_updated")), HasSubstr("dirindex: start.html\n")));
}
