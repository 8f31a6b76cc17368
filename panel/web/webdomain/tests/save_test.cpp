/*
 * Saves sites through webdomain.edit and checks the outcome in the form read back, in the nginx
 * files, over HTTP and in the folders on disk. Most refusals go through Refusal, which shortens a
 * reply to the error's type and object or to "saved", so that a table of inputs can be run in one
 * loop. A row that ends in "saved" leaves a real site behind and later rows may need it, so rows
 * can't be reordered freely. Other tests let the server's own check fail, or kill the panel during
 * a save, and then look for leftovers. Two tests change the host name and set it back at their
 * end.
 */
#include <web/tests/sites.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

// The save of a site, with nginx behind it.
class Save : public web::tests::SitesOn<web::tests::Nginx> {
 protected:
  // Without sok=ok the form is just opened and nothing is saved. The reply has one "name: value"
  // line for each value, so a list such as ipaddrs takes several lines.
  static std::string Form(const std::string& site) { return Must("webdomain.edit elid=" + site); }
  // The path holds bob's folder, so this reads the files of his sites only.
  static std::string File(const std::string& site) { return Sh("cat /etc/nginx/vhosts/bob/" + site + ".conf"); }

  /// "TYPE/OBJECT" of the error with which a save is refused.
  static std::string Refusal(const std::string& fields) {
    // Call is used and not Must, because a refusal is an expected outcome here.
    const std::string reply = Call("-o xml webdomain.edit sok=ok " + fields).text;
    const auto error = reply.find("<error");
    // The search starts at the error element, so attributes of earlier elements don't count; the 2
    // skips the equals sign and the opening quote. An error with type="value" and object="name"
    // gives "value/name".
    const auto prop = [&](const std::string& name) {
      const auto start = reply.find(name + "=\"", error) + name.size() + 2;
      return reply.substr(start, reply.find('"', start) - start);
    };
    return error == std::string::npos ? "saved" : prop("type") + "/" + prop("object");
  }
};

TEST_F(Save, ANameAndAnOwnerAreEnough) {
  Must("webdomain.edit sok=ok name=Plain.Example. owner=bob");
  EXPECT_TRUE(Answers("http://plain.example/", "<h1>plain.example</h1>"));
  // No address was sent, so the site has to answer on IPv6 as well as on IPv4.
  EXPECT_TRUE(Answers("http://plain.example/", "<h1>plain.example</h1>", "", Ip6));
  // The folder and its first page must belong to the site's owner, or he couldn't change them.
  EXPECT_EQ(Sh("stat -c '%U %a' " + Root("plain.example") + " " + Root("plain.example/index.html")),
            "bob 755\nbob 644\n");
}

TEST_F(Save, AnInternationalNameGetsALinkAndACertificateOfItsOwn) {
  Must("webdomain.edit sok=ok name=пример.example secure=on su=bob");
  EXPECT_TRUE(Answers("https://xn--e1afmkfd.example/", "<h1>пример.example</h1>"));
  // The real folder has the ASCII name. The readable name is a relative link beside it, and the
  // certificate is named after the readable form.
  EXPECT_EQ(Sh("readlink " + Root("пример.example")), "xn--e1afmkfd.example\n");
  EXPECT_THAT(Form("xn--e1afmkfd.example"), HasSubstr("ssl_cert: пример.example\n"));
  Edit("xn--e1afmkfd.example", "ssl_cert=selfsigned");  // that one again
}

TEST_F(Save, AFieldThatIsNotSentStaysAsItIs) {
  AddSite("whole.example",
          "secure=on ssl_port=8443 'aliases=b.whole.example a.whole.example' 'ipaddrs=192.0.2.1, 2001:db8::1' "
          "charset=UTF-8 dirindex=start.html srv_gzip=on gzip_level=7 hsts=off log_error=off");
  // Form and nginx file are both kept, so a value that is lost in just one of them shows up as
  // well.
  const std::string form = Form("whole.example"), file = File("whole.example");
  Edit("whole.example", "owner=");  // a program's empty one
  Edit("whole.example", "dirindex=other.html");
  EXPECT_THAT(File("whole.example"), HasSubstr("other.html"));
  // This undoes the change before it, now as bob himself. Both texts must match exactly, which
  // also holds the aliases to the order in which they were stored.
  Edit("whole.example", "dirindex=start.html su=bob");
  EXPECT_EQ(Form("whole.example"), form);
  EXPECT_EQ(File("whole.example"), file);

  // A list that is sent replaces the old one as a whole; nothing is merged into it.
  Edit("whole.example", "aliases=c.whole.example ipaddrs=192.0.2.1");
  EXPECT_THAT(File("whole.example"),
              AllOf(HasSubstr("c.whole.example"), Not(HasSubstr("a.whole.example")), Not(HasSubstr("2001:db8"))));
  // The alias dropped above has to be given up everywhere, or its name would still count as taken.
  AddSite("a.whole.example");  // free again
}

TEST_F(Save, NoValueBecomesADirective) {
  AddSite("checked.example");
  const std::string before = Configuration();
  const struct {
    const char *field, *value;
  } cases[] = {{"name", "other.example"},
               {"aliases", "a.example;include"},
               {"aliases", "*.*.checked.example"},
               {"aliases", "128/25.2.0.192.in-addr.arpa"},
               {"email", "a@b.example\nInclude /etc/shadow"},
               {"dirindex", "a.html;autoindex on"},
               {"dirindex", "a.html\nb.html"},
               {"charset", "off;"},
               {"cgi_ext", ".cgi\"x"},
               {"analyzer_lang", "/../../shadow"},
               {"analyzer", "../x"},
               {"ssl_port", "80"},
               {"ssl_port", "443 default_server"},
               {"ssl_cert", "a\"b"},
               {"gzip_level", "10"},
               {"expire_period", "1d;"},
               {"expire_times", "expire_times_d;"},
               {"nginx_limitrequest", "1r/s;"},
               {"autosubdomain", "on"},
               {"php_mode", "x"},
               {"php_cgi_version", "../x"},
               {"ssi", "on;"},
               {"ipaddrs", "198.51.100.7"},
               {"ipaddrs", "192.0.2.1:81"}};
  // Quote carries semicolons, quotes and line breaks through the shell unchanged, so that the
  // panel itself gets to judge them.
  for (const auto& [field, value] : cases)
    EXPECT_EQ(Refusal(std::string("elid=checked.example su=bob ") + field + "=" + Quote(value)),
              std::string("value/") + field)
        << value;
  // A dollar sign in a certificate's name has a message of its own, so it is matched by text and
  // not by type and object.
  EXPECT_THAT(Call("webdomain.edit sok=ok su=bob elid=checked.example 'ssl_cert=a$b'").text,
              HasSubstr("under another name"));
  EXPECT_EQ(Configuration(), before);
}

TEST_F(Save, WhatIsThePanelsOrTheAdministratorsComesFromNoUser) {
  AddSite("mine.example");
  const std::string before = Form("mine.example");
  // The save succeeds: fields that a user may not set are passed over without an error, and the
  // form afterwards shows that none of them took effect.
  Edit("mine.example",
       "su=bob owner=eve users=1 docroot=/etc active=off dropped_down=on int_suspend=on foreground=on basedir=off");
  EXPECT_EQ(Form("mine.example"), before);
  EXPECT_THAT(File("mine.example"), AllOf(Not(HasSubstr("default_server")), HasSubstr(Root("mine.example"))));
  // With somebody else's site the answer is an error about access. What it names as its object is
  // left open.
  EXPECT_THAT(Refusal("elid=mine.example su=eve"), testing::StartsWith("access/"));
}

TEST_F(Save, ANameAnswersForOneOwnerOnly) {
  AddSite("taken.example", "'aliases=also.example *.wild.example deep.down.example'");
  // These two files are not the panel's own, yet nginx reads names from them. A name in a
  // server_name line is held, while one that stands only in a comment, like noted.example, stays
  // free.
  Sh("echo 'server { listen 192.0.2.1:80; server_name roots.example; } # noted.example' >/etc/nginx/sites-enabled/own");
  Sh("echo 'server { listen 192.0.2.1:80; server_name roots-too.example; }' >/etc/nginx/conf.d/own.conf");
  // A wildcard covers any depth, so *.wild.example holds a.b.wild.example, but not wild.example
  // itself. It works the other way too: *.down.example is refused to eve because bob has
  // deep.down.example. Bob may split his own wildcard with own.wild.example. Refused rows leave
  // nothing behind, which is why e.example can be tried again and again.
  const struct {
    const char *fields, *outcome;
  } cases[] = {{"owner=bob name=TAKEN.example", "exists/name"},
               {"owner=bob name=also.example", "exists/aliases"},
               {"owner=eve name=e.example aliases=taken.example", "exists/aliases"},
               {"owner=eve name=a.b.wild.example", "exists/aliases"},
               {"owner=eve name=e.example 'aliases=*.down.example'", "exists/aliases"},
               {"owner=eve name=wild.example", "saved"},
               {"owner=bob name=own.wild.example", "saved"},
               {"su=eve name=roots.example", "access/domain"},
               {"su=eve name=roots-too.example", "access/domain"},
               {"su=eve name=noted.example", "saved"},
               {"owner=nobody name=e.example", "missed/users"}};
  for (const auto& [fields, outcome] : cases) EXPECT_EQ(Refusal(fields), outcome) << fields;
}

TEST_F(Save, OnlyAnAdministratorGivesTheServersOwnNameOrAPublicSuffixAway) {
  // The host's name and the two names in the parameter are the server's own. The mixed case in the
  // parameter checks that names are compared without regard to case.
  Sh("hostname panel.host.example");
  Must("paramlist.edit sok=ok elid=ServerNameParam 'value=Admin.own.example panel.host.example'");
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  // The rows about given.example tell a story in order. The administrator gives it
  // panel.host.example; bob may then save the site with that alias still in place; he drops it;
  // from then on he can't take it back, and neither can the lower administrator.
  const struct {
    const char *fields, *outcome;
  } cases[] = {
      {"su=eve name=panel.host.example", "web/servers_name"},
      {"su=eve for_admin=on name=panel.host.example", "web/servers_name"},  // from a customer's own archive
      {"su=eve name=hers.example aliases=panel.host.example", "web/servers_name"},
      {"su=eve name=hers.example 'aliases=*.host.example'", "web/servers_name"},
      {"su=eve name=192.0.2.1", "web/address_name"},
      {"su=eve name=co.uk", "value/name"},
      {"su=eve name=hers.example 'aliases=*.co.uk'", "value/name"},
      {"su=eve name=host.example aliases=www.panel.host.example", "access/domain"},
      {"su=eve name=host.example aliases=www.host.example", "saved"},
      {"su=eve elid=host.example 'aliases=*.host.example'", "web/servers_name"},
      {"owner=bob name=given.example 'aliases=panel.host.example *.host.example'", "exists/aliases"},
      {"owner=bob name=given.example aliases=panel.host.example", "saved"},
      {"su=bob elid=given.example charset=UTF-8 'aliases=panel.host.example also.given.example'", "saved"},
      {"su=bob elid=given.example aliases=also.given.example", "saved"},
      {"su=bob elid=given.example aliases=panel.host.example", "web/servers_name"},
      // Browsers send a super administrator's login there.
      {"authinfo=low:low-secret1 elid=given.example aliases=panel.host.example", "web/servers_name"},
      {"authinfo=low:low-secret1 elid=given.example aliases=admin.own.example", "web/servers_name"},
      {"authinfo=low:low-secret1 su=bob given_names=on for_admin=on elid=given.example aliases=panel.host.example",
       "web/servers_name"},
      // A restore by an administrator below, of a backup that he could have changed.
      {"su=bob given_names=others for_admin=on elid=given.example aliases=panel.host.example", "web/servers_name"},
      {"authinfo=low:low-secret1 elid=given.example foreground=on", "saved"}};
  for (const auto& [fields, outcome] : cases) EXPECT_EQ(Refusal(fields), outcome) << fields;
  // With HSTS browsers would refuse the panel's own certificate there.
  EXPECT_THAT(Form("given.example"), AllOf(HasSubstr("foreground: off"), HasSubstr("hsts: off")));
  EXPECT_THAT(Form("host.example"), HasSubstr("hsts: on"));
  // A field update already proposes hsts off for the server's name, before anything is saved.
  EXPECT_THAT(Must("webdomain.edit sv_field=name owner=bob name=panel.host.example"), HasSubstr("hsts: off"));
  EXPECT_THAT(Must("webdomain.edit sv_field=name owner=bob name=www.typed.example"),
              HasSubstr("aliases: typed.example"));
  EXPECT_THAT(Must("webdomain.edit sv_field=name owner=bob name=typed.example currname=www.typed.example "
                   "aliases=typed.example"),
              HasSubstr("aliases: www.typed.example"));
  // The default role was given for the IPv6 address. Bob keeps it while he changes something else,
  // but loses it when he moves the site to 192.0.2.1.
  Edit("given.example", "foreground=on ipaddrs=2001:db8::1");
  EXPECT_EQ(Refusal("su=bob elid=given.example charset=off"), "saved");
  EXPECT_THAT(Form("given.example"), HasSubstr("foreground: on"));
  EXPECT_EQ(Refusal("su=bob elid=given.example ipaddrs=192.0.2.1"), "saved");
  EXPECT_THAT(Form("given.example"), HasSubstr("foreground: off"));
  EXPECT_THAT(File("given.example"), Not(HasSubstr("default_server")));
  // The tests that follow count on this name again.
  Sh("hostname server.example");
}

TEST_F(Save, ANameByWhichASuperAdministratorOpensThePanelIsNoCustomers) {
  // The host's name is former.example for the first login only. After it is changed to web1 below,
  // just the line in the configuration can still protect the old name.
  Sh("hostname former.example; sbin/webgated 127.0.0.1 1500");
  AddSite("opened.example", "'aliases=*.opened.example'");
  // Logs in under the given Host header and waits for a text in the reply. By default that is the
  // user element of the desktop, which shows that the login worked.
  const auto open = [](const std::string& host, const std::string& who, const char* shown = "<user name=") {
    EXPECT_TRUE(Soon(
        "curl -ksS -H 'Host: " + host + ":1500' -d 'func=desktop&out=xml&authinfo=" + who + "' " + PanelUrl, shown));
  };
  const std::string root = std::string("root:") + RootPassword;
  open("former.example", root);
  EXPECT_TRUE(Soon("grep -x 'OpenedNames former.example' etc/panvera.conf"));
  Sh("hostname web1");  // as hosters' images call it
  for (const char* host : {"Panel.hoster.example", "192.0.2.1"}) open(host, root);
  // These hosts belong to bob's site already, the second through its wildcard, so the login gets
  // another answer and neither is noted.
  for (const char* host : {"opened.example", "a.opened.example"}) open(host, root, "site_gets_session");
  open("hers.example", "bob:bob-secret");
  // With -x the whole line has to match. It shows that the name is stored in lower case and that
  // the address, bob's hosts and the name from bob's own login were left out.
  EXPECT_TRUE(Soon("grep -x 'OpenedNames former.example panel.hoster.example' etc/panvera.conf"));
  // The administrator's row gives panel.hoster.example to eve. Only after it can the last row, a
  // change by eve to that very site, succeed.
  const struct {
    const char *fields, *outcome;
  } cases[] = {{"su=eve name=panel.hoster.example", "web/servers_name"},
               {"su=eve name=former.example", "web/servers_name"},
               {"su=eve name=hoster.example 'aliases=*.hoster.example'", "web/servers_name"},
               {"su=eve name=hoster.example", "saved"},
               {"su=eve name=hers.example", "saved"},
               {"su=bob name=b.opened.example aliases=a.opened.example", "saved"},
               {"owner=eve name=panel.hoster.example", "saved"},
               {"su=eve elid=panel.hoster.example aliases=a.panel.hoster.example", "saved"}};
  for (const auto& [fields, outcome] : cases) EXPECT_EQ(Refusal(fields), outcome) << fields;
  Sh("hostname server.example; pkill -x webgated");
}

TEST_F(Save, TheFolderStaysInTheHomeAndReplacesNothing) {
  // Prepares what the homes below run into: a link that leads out of the home, a plain file, and a
  // folder with a page in it.
  As("bob", "cd /var/www/bob/data && ln -s /etc out && echo mine >file && mkdir old && echo kept >old/index.html");
  // The home itself is refused like a path outside it, and out/x is refused because the link is
  // followed. A plain file is reported for docroot, as the path is fine but no folder can be
  // there.
  const struct {
    const char *home, *outcome;
  } cases[] = {{"../x", "access/home"}, {".", "access/home"},   {"~", "access/home"},    {"out/x", "access/home"},
               {"a$b", "value/home"},   {"a\"b", "value/home"}, {"www/*", "value/home"}, {"file", "access/docroot"}};
  for (const auto& [home, outcome] : cases)
    EXPECT_EQ(Refusal("owner=bob name=folder.example home=" + Quote(home)), outcome) << home;

  // The folder exists already and is taken as it is; the check at the end finds its page still
  // saying "kept".
  AddSite("old.example", "home='~/old'");
  // A new home for an existing site doesn't move the folder. The save succeeds and the reply warns
  // with the old path.
  EXPECT_THAT(Must("-o xml webdomain.edit sok=ok elid=old.example home=new"),
              testing::AllOf(HasSubstr("webdomain_folder_stays"), HasSubstr("/data/old<")));
  // Doubled and closing slashes are dropped, and every folder made on the way to the last must
  // belong to bob, as the find at the end shows.
  AddSite("bare.example", "home=/var/www/bob/data/a//b/c/ skip_wwwskel=on");
  // What moves in takes the place of the first page, and of nothing else.
  for (const std::string site : {"empty.example", "busy.example"}) {
    AddSite(site);
    if (site == "busy.example") Put(site, "own.txt", "mine");
    Must("webdomain.firstpage.drop home=moved su=bob elid=" + site);
  }
  // The first page is gone from empty.example. In busy.example it stays, because own.txt beside it
  // shows that the site is in use.
  EXPECT_EQ(Sh("cd /var/www/bob/data && ls -d moved && ls www/busy.example www/empty.example"),
            "moved\nwww/busy.example:\nindex.html\nown.txt\n\nwww/empty.example:\n");
  EXPECT_EQ(Sh("cd /var/www/bob/data && cat file old/index.html && find a -printf '%p %u\\n'"),
            "mine\nkept\na bob\na/b bob\na/b/c bob\n");
}

TEST_F(Save, WhatTheServerRefusesLeavesNothingBehind) {
  // Covers the places where a save leaves things: the owner's files, the certificates and the
  // nginx configuration.
  const std::string all = "find /var/www/eve /var/www/httpd-cert/* /etc/nginx 2>/dev/null | sort";
  const Broken broken(web::tests::Nginx);
  // Taken after Broken has done its part, so that the broken configuration is in both lists and
  // doesn't count as a difference.
  const std::string before = InPanel(all).text;
  EXPECT_EQ(Refusal("owner=eve name=отказ.example secure=on"), "web/configtest");
  EXPECT_EQ(InPanel(all).text, before);
  // The name is looked for both as typed and by the start of its ASCII form, since either could be
  // left in a list.
  EXPECT_THAT(Must("webdomain.aliases") + Must("sslcert su=eve"), Not(testing::ContainsRegex("xn--80a|отказ")));
}

TEST_F(Save, TheOwnersLimitsAndTheServersAbilitiesHold) {
  AddUser("sam", "limit_webdomains=1");
  // The three refused saves must not use up the single site that sam may have, or the plain one
  // after them would fail.
  EXPECT_EQ(Refusal("owner=sam name=sam.example secure=on"), "limit/limit_ssl");
  EXPECT_EQ(Refusal("owner=sam name=sam.example cgi=on"), "missed/feature");
  EXPECT_EQ(Refusal("owner=sam name=sam.example php=on php_mode=php_mode_mod"), "web/php_mode");
  EXPECT_EQ(Refusal("owner=sam name=sam.example"), "saved");
  EXPECT_EQ(Refusal("owner=sam name=sam2.example"), "limit/limit_webdomains");
  // A new site with an option that its owner may not have is refused, as above. An existing one is
  // saved with that option switched off.
  EXPECT_EQ(Refusal("elid=sam.example secure=on cgi=on datapass=on"), "saved");  // without both
  EXPECT_THAT(Form("sam.example"), AllOf(HasSubstr("\nsecure: off"), HasSubstr("\ncgi: off")));
}

TEST_F(Save, APortOfAnotherProgramIsRefused) {
  AddSite("port.example", "ssl_port=1500");
  Sh("sbin/webgated 192.0.2.1 1500");
  // The port has to be in use before the next save, otherwise the check could run too early and
  // find it free.
  ASSERT_TRUE(Soon("curl -ks https://192.0.2.1:1500/panvera"));
  EXPECT_EQ(Refusal("elid=port.example secure=on"), "web/ssl_port_busy");
  // A site without HTTPS doesn't hold its port, and the loopback address is nobody's to choose.
  EXPECT_EQ(Refusal("su=bob name=port2.example ipaddrs=192.0.2.1 secure=on ssl_port=1500"), "web/ssl_port_busy");
  // Nothing listens on this address, so the port is not busy. What is refused is bob's choice of a
  // port other than 443.
  EXPECT_EQ(Refusal("su=bob elid=port.example secure=on ipaddrs=2001:db8::1"), "value/ssl_port");
  // Browsers look for the panel at all addresses of its name.
  Must("admin.edit sok=ok name=lower passwd=low-secret1");
  EXPECT_EQ(Refusal("authinfo=lower:low-secret1 elid=port.example secure=on ipaddrs=2001:db8::1"), "value/ssl_port");
  Edit("port.example", "secure=on ipaddrs=2001:db8::1");
  EXPECT_EQ(Refusal("su=bob elid=port.example nginx_proxy_local=on"), "saved");
  EXPECT_THAT(File("port.example"), Not(HasSubstr("127.0.0.1")));
  // HTTP/2 is switched off for the server first, so that http2 in the site's file could only come
  // from the request below.
  Must("nginx.http2.final http2=off");
  // Suspending writes the site's file as well, so the extra fields have to be ignored there just
  // as in a save.
  Must("webdomain.suspend su=bob elid=port.example nginx_proxy_local=on http2_on=on");
  EXPECT_THAT(File("port.example"), Not(testing::ContainsRegex("127.0.0.1|http2")));
}

TEST_F(Save, OnlyAnAdministratorGivesASiteHundredsOfNames) {
  // The shell runs seq inside the double quotes and makes 201 names, from 1.many.example to
  // 201.many.example.
  const std::string names = " \"aliases=$(seq -s ' ' -f %g.many.example 201)\"";
  EXPECT_EQ(Refusal("su=bob name=many.example ipaddrs=192.0.2.1" + names), "web/many_names");
  AddSite("many.example", names);
  // Bob may send the whole list back, because the site has these names already.
  EXPECT_EQ(Refusal("su=bob elid=many.example" + names), "saved");
  // An archive that he imports for somebody can hold any number.
  const std::string more = " \"aliases=$(seq -s ' ' -f %g.more.example 1001)\"";
  EXPECT_EQ(Refusal("su=bob for_admin=on name=more.example ipaddrs=192.0.2.1" + more), "web/many_names");
  // One that is sent again and again is looked up once.
  EXPECT_EQ(InPanel("timeout 5 sbin/axoctl -m panvera webdomain.edit sok=ok su=bob name=again.example "
                    "ipaddrs=192.0.2.1 \"aliases=$(yes a.bc | head -n 25000 | tr '\\n' ' ')\"")
                .code,
            0);
}

TEST_F(Save, OnlyAnAdministratorGivesAnotherPortThan443) {
  // A mail server may just be down.
  EXPECT_EQ(Refusal("su=bob name=smtp.example ipaddrs=192.0.2.1 secure=on ssl_port=25"), "value/ssl_port");
  // From a backup a site comes back all the same.
  const std::string restore = "webdomain.edit sok=ok su=bob ipaddrs=192.0.2.1 secure=on ssl_port=8447 skip_wwwskel=on ";
  // Without the two flags the save isn't refused, but the port falls back to 443. With both of
  // them, 8447 is kept.
  Must(restore + "name=own443.example");
  EXPECT_THAT(Form("own443.example"), HasSubstr("ssl_port: 443"));
  Must(restore + "name=own8447.example for_admin=on given_names=on");
  EXPECT_THAT(Form("own8447.example"), HasSubstr("ssl_port: 8447"));
}

TEST_F(Save, NewSitesGoToTheAddressWithTheFewest) {
  AddSite("crowd.example");
  AddSite("crowd2.example");
  Sh("ip addr add 192.0.2.7/24 dev eth0; ip addr add 172.17.0.1/16 dev eth0");  // the second as Docker's
  for (const std::string site : {"free.example", "least.example"}) {
    Must("webdomain.edit sok=ok owner=bob name=" + site);
    EXPECT_THAT(Form(site), HasSubstr("ipaddrs: 192.0.2.7\nipaddrs: 2001:db8::1\n"));
  }
}

TEST_F(Save, WhoSendsVisitorsToASelfSignedCertificateIsTold) {
  AddSite("early.example", "secure=on");
  const std::string save = "-o xml webdomain.edit sok=ok elid=early.example redirect_http=on";
  EXPECT_THAT(Must(save), HasSubstr("webdomain_untrusted"));
  // The same save again: the redirect is on already, so nothing new has been decided and the
  // warning is left out.
  EXPECT_THAT(Must(save), Not(HasSubstr("webdomain_untrusted"))) << "he knows";
  // Browsers that have seen HSTS refuse plain HTTP for the site, so switching HTTPS off brings a
  // warning of its own.
  EXPECT_THAT(Must("-o xml webdomain.edit sok=ok elid=early.example secure=off"), HasSubstr("webdomain_hsts"));
}

TEST_F(Save, AnAddressHasOneDefaultSite) {
  AddSite("first.example", "foreground=on aliases=kept.example autosubdomain=autosubdomain_dir");
  // The later site takes the default role even from another owner's site, and the warning names
  // the site that lost it.
  EXPECT_THAT(Must("-o xml webdomain.edit sok=ok name=second.example owner=eve ipaddrs=192.0.2.1 foreground=on"),
              AllOf(HasSubstr("webdomain_foreground_off"), HasSubstr("first.example")));
  // No site has this name, so the answer shows which one is the default at the address.
  EXPECT_TRUE(Answers("http://unknown.example/", "<h1>second.example</h1>"));
  // The former default still has to answer for its own alias.
  EXPECT_THAT(Get("http://kept.example/"), HasSubstr("<h1>first.example</h1>"));
  EXPECT_THAT(Form("first.example"), AllOf(HasSubstr("foreground: off"), HasSubstr("\nautosubdomain: off")));
}

TEST_F(Save, EachAnalyzerKeepsItsReports) {
  AddSite("stat.example", "analyzer=awstats");
  Put("stat.example", "webstat/report", "of the first");
  Edit("stat.example", "analyzer=webalizer");
  // The new analyzer has pages about the site at once, and the first one's report is out of sight
  // but not deleted, as switching back shows.
  EXPECT_THAT(Sh("cat " + Root("stat.example/webstat/*")),
              AllOf(HasSubstr("stat.example"), Not(HasSubstr("of the first"))));
  Edit("stat.example", "analyzer=awstats");
  EXPECT_EQ(Sh("cat " + Root("stat.example/webstat/report")), "of the first");
}

TEST_F(Save, AKillInTheMiddleLeavesNoHalfOfASite) {
  const std::string before = Configuration();
  // The server's test is the last step of a save.
  const std::string settings = "etc/panvera.conf.d/panvera-pkg-nginx.conf";
  // The command that tests the server is replaced by one that kills the panel, so the save stops
  // when everything before that step has been done. The settings are copied first, to be put back
  // afterwards.
  Sh("cp " + settings + " /tmp/settings && sed -i 's|sbin/nginxtest.sh|kill -9 $(cat var/panvera.pid)|' " + settings);
  Restart();
  EXPECT_NE(Call("webdomain.edit sok=ok name=half.example owner=bob secure=on ddosshield=on").code, 0);
  // The folder must be there at this point; otherwise the save stopped too early and the checks
  // below would prove nothing.
  Sh("test -d " + Root("half.example") + " && cp /tmp/settings " + settings);
  // By the first request after the kill the site and its certificate have to be gone from the
  // lists, and then its folder and its configuration too.
  for (const char* list : {"webdomain", "sslcert"}) EXPECT_THAT(Must(list), Not(HasSubstr("half.example"))) << list;
  EXPECT_THAT(Sh("ls -A /var/www/bob/data/www"), Not(HasSubstr("half.example")));
  EXPECT_EQ(Configuration(), before);
}

// A repair can fail at each start, and its site be deleted meanwhile by who wants to keep the files.
TEST_F(Save, AnOldNoteRemovesNoFolderThatHasBeenUsed) {
  // Writes by hand the note of an unfinished save, with the site's owner and folder, for two sites
  // that are in fact complete.
  for (const std::string site : {"used.example", "fresh.example"}) {
    AddSite(site);
    Sh("mkdir -p var/unfinished && echo 'webdomain " + site + " owner=bob docroot=" + Root(site) +
       "' >var/unfinished/" + site);
  }
  Put("used.example", "page.html", "Precious");
  // Deleting the sites leaves their folders, so at the next start the notes point to folders
  // without a site.
  Must("webdomain.delete 'elid=used.example, fresh.example'");
  Restart();
  // The folder that holds just the first page is removed, the one with page.html stays. The
  // closing cat hides the failure that ls reports for the missing name.
  EXPECT_EQ(Sh("cd /var/www/bob/data/www && ls -d used.example fresh.example 2>/dev/null | cat"), "used.example\n");
}
