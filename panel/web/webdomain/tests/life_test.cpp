/*
 * Follows sites through suspension, resumption, dropping and deletion, alone or with their owner,
 * and checks the nginx files, the served pages and the panel's rows against each other. Several
 * tests take a snapshot with Configuration() and compare it at the end, so it has to be taken
 * before the step that must leave no trace.
 */
#include <web/tests/sites.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Suspension and deletion, of sites and of their owners, with nginx behind them.
class Life : public web::tests::SitesOn<web::tests::Nginx> {
 protected:
  // The newline before the field's name keeps a longer name that ends in "active" from matching.
  static bool Active(const std::string& site) {
    return Must("webdomain.edit elid=" + site).find("\nactive: on") != std::string::npos;
  }
  // A dangling link counts as existing too: -e alone follows the link and would miss it.
  static bool Exists(const std::string& path) { return InPanel("test -e " + path + " -o -L " + path).code == 0; }
};

TEST_F(Life, SitesRestWithTheirOwnerButOneThatHeStoppedStaysStopped) {
  AddUser("ann", "limit_webdomains= limit_ssl=on");
  AddSite("tls.example", "secure=on aliases=www.tls.example 'ipaddrs=192.0.2.1 2001:db8::1'", "ann");
  AddSite("plain.example", "", "ann");
  AddSite("stopped.example", "", "ann");
  AddSite("lost.example", "secure=on", "ann");
  AddSite("neighbour.example");
  // Ann stops this site herself before the panel suspends her. That difference decides later which
  // sites come back with her.
  Must("webdomain.suspend elid=stopped.example su=ann");
  Must("user.suspend elid=ann");
  ASSERT_TRUE(Answers("https://www.tls.example/", "has been suspended", "", Ip6));
  // A suspended secure site still answers over TLS, with status 503 and with its max-age header.
  EXPECT_THAT(Get("https://tls.example/"), AllOf(HasSubstr(" 503 "), HasSubstr("max-age=31536000")));
  EXPECT_THAT(Get("http://plain.example/"), HasSubstr("has been suspended"));
  EXPECT_THAT(Get("http://neighbour.example/"), HasSubstr("<h1>neighbour.example"));
  EXPECT_THAT(Sh("cat /etc/nginx/vhosts/ann/plain.example.conf"), Not(HasSubstr("ssl")));
  // A site added while its owner is suspended starts suspended, and comes back with the others
  // when she is resumed.
  AddSite("late.example", "", "ann");
  EXPECT_TRUE(Answers("http://late.example/", "has been suspended"));

  Sh("rm $(find var -name lost.example.conf)");  // its parked file: it is saved anew
  Must("user.resume elid=ann");
  ASSERT_TRUE(Answers("https://lost.example/", "<h1>lost.example"));
  EXPECT_THAT(Get("https://tls.example/"), HasSubstr("<h1>tls.example"));
  EXPECT_THAT(Get("http://late.example/"), HasSubstr("<h1>late.example"));

  // This site is suspended although ann is active again: it waits for its files until
  // webdomain.wake is called for her.
  AddSite("coming.example", "awaits_files=on", "ann");
  EXPECT_TRUE(Answers("http://coming.example/", "has been suspended"));
  Must("webdomain.wake user=ann");
  EXPECT_TRUE(Answers("http://coming.example/", "<h1>coming.example"));
  // Neither user.resume nor webdomain.wake has started the site that ann stopped. Only the
  // explicit resume below does, in a list that also names a site which is already running.
  EXPECT_THAT(Get("http://stopped.example/"), HasSubstr("has been suspended"));
  EXPECT_FALSE(Active("stopped.example"));

  Must("webdomain.resume 'elid=plain.example, stopped.example' su=ann");
  EXPECT_TRUE(Answers("http://stopped.example/", "<h1>stopped.example"));
}

TEST_F(Life, ASiteIsFoundByItsNameAsPeopleWriteIt) {
  AddSite("müller.example");
  EXPECT_THAT(Must("-o xml webdomain"), HasSubstr("<name orig=\"xn--mller-kva.example\">"));
  Must("webdomain.redirect.edit sok=ok plid=müller.example path=/old url=http://new.example/");
  Must("webdomain.suspend elid=müller.example");
  EXPECT_FALSE(Active("müller.example"));
  // Two names are given but only one is a site, which matches the 1 in the reply.
  EXPECT_THAT(Must("-o xml webdomain.delete 'elid=müller.example, none.example'"), HasSubstr(">1<"));
  EXPECT_EQ(Sh("find /etc/nginx/vhosts -name 'xn--mller*'"), "");
}

// They would bring the site's files back, and whoever gets its name next would find visitors led there.
TEST_F(Life, ChangesThatWaitBesideADeletionBringNothingBack) {
  AddSite("gone.example");
  // The shell holds the configuration lock while five calls are started half a second apart, the
  // deletion first, so that they pile up behind it. Each call closes its copy of descriptor 9,
  // which leaves the lock to the shell alone. After the unlock, wait lets all of them finish
  // before the files are searched.
  Sh("exec 9>var/webconfig.lock; flock 9; for call in delete 'edit sok=ok' 'edit sok=ok' suspend 'edit sok=ok'; do "
     "sbin/axoctl -m panvera webdomain.$call elid=gone.example 9>&- >/dev/null 2>&1 & sleep 0.5; done; "
     "flock -u 9; wait");
  EXPECT_EQ(Sh("find /etc/nginx/vhosts /etc/logrotate.d/web /var/www/httpd-logs -name 'gone.example*'"), "");
}

TEST_F(Life, AGroupThatTheServerRefusesChangesNothing) {
  AddSite("first.example");
  AddSite("second.example", "secure=on");
  const Broken broken(web::tests::Nginx);
  // Taken with the server already broken, so that only the effect of the refused call is compared.
  const std::string before = Configuration();
  EXPECT_NE(Call("webdomain.suspend 'elid=first.example, second.example'").code, 0);
  EXPECT_EQ(Configuration(), before);
  EXPECT_TRUE(Active("first.example"));
}

TEST_F(Life, OnlyItsOwnerAndAdministratorsTouchASite) {
  AddSite("mine.example");
  const std::string before = Configuration();
  // Even bob, the owner, is refused a deletion with webreconfigure=on; the other requests come
  // from a stranger, once through the confirmation form.
  for (const char* request : {"suspend su=eve", "delete remove_directory=on su=eve",
                              "delete.confirm sok=ok remove_directory=on su=eve", "delete webreconfigure=on su=bob"})
    EXPECT_NE(Call("webdomain." + std::string(request) + " elid=mine.example").code, 0) << request;
  // Names of nothing are passed over, and no hook takes them for a path.
  for (const char* name : {"unknown.example", "..", "../vhosts"}) {
    Must(std::string("webdomain.delete remove_directory=on su=eve elid=") + name);
    // The result is left open here. What counts is that the configuration and the folder are
    // unchanged after the loop.
    Call(std::string("user.delete elid=") + name);
  }
  EXPECT_EQ(Configuration(), before);
  EXPECT_TRUE(Active("mine.example") && Exists(Root("mine.example")));
}

TEST_F(Life, TheFolderGoesOnlyWhenAskedAndWithItsLink) {
  const std::string name = "xn--e1afmkfd.example";
  AddSite("kept.example");
  AddSite("пример.example");
  // Its folder lies in bob's home but outside www, hence the path ../top below.
  AddSite("top.example", "home=top");
  As("bob", "ln -s kept.example " + Root("other"));
  EXPECT_THAT(Must("webdomain.delete.confirm su=bob elid=" + name), HasSubstr("remove_directory: on"));

  // The second is not the caller's, so the first stays too.
  AddSite("foreign.example", "", "eve");
  EXPECT_NE(Call("webdomain.delete remove_directory=on su=bob 'elid=" + name + ", foreign.example'").code, 0);
  EXPECT_TRUE(Exists(Root("пример.example/index.html")));

  // Without remove_directory the files stay; they are then read through the link "other", which
  // leads to kept.example.
  Must("webdomain.delete elid=kept.example");
  Must("webdomain.delete.confirm sok=ok remove_directory=on su=bob 'elid=" + name + ", top.example'");
  EXPECT_TRUE(Exists(Root("other/index.html")));
  // The site can be reached under both its ASCII and its readable name, and one of them would stay
  // as a dangling link if only the folder were removed.
  for (const auto& path : {Root(name), Root("пример.example"), Root("../top")}) EXPECT_FALSE(Exists(path)) << path;
  // No folder set aside under a temporary name may be left either.
  EXPECT_EQ(Sh("find /var/www/bob -name '*todelete*'"), "");
  AddSite("again.example", "aliases=kept.example");  // its names are free
}

TEST_F(Life, ALinkInThePathLeadsNoDeletionOutOfTheHome) {
  AddSite("victim.example");
  AddSite("trap.example", "home=deep/victim.example", "eve");
  As("eve", "cd /var/www/eve/data && rm -r deep && ln -s /var/www/bob/data/www deep");
  EXPECT_NE(Call("webdomain.delete remove_directory=on su=eve elid=trap.example").code, 0);
  EXPECT_TRUE(Exists(Root("victim.example/index.html")));
}

TEST_F(Life, ADroppedSiteKeepsItsRowAndComesBackWithASave) {
  AddSite("dropped.example", "aliases=www.dropped.example");
  Must("webdomain.delete webreconfigure=on elid=dropped.example");
  EXPECT_FALSE(Exists("/etc/nginx/vhosts/bob/dropped.example.conf"));
  // Suspending and resuming the owner doesn't put the dropped site back. It stays in the list of
  // webdomain.bad until it is saved.
  Must("user.suspend elid=bob");
  Must("user.resume elid=bob");
  EXPECT_THAT(Must("webdomain.bad"), HasSubstr("dropped.example"));
  Must("backup2.metadata command=dump user=bob filename=tmp/bob.xml");
  // The dots in the pattern stand for the characters around the name, such as quotes. A dropped
  // site still goes into the owner's backup.
  EXPECT_EQ(InPanel("grep -q 'webdomain.edit. elid=.dropped.example' tmp/bob.xml").code, 0);
  // A save without any change is enough, and the alias returns with it because the rows were kept.
  Edit("dropped.example", "");
  EXPECT_TRUE(Answers("http://www.dropped.example/", "<h1>dropped.example"));
}

TEST_F(Life, ADeletedUserLeavesTheConfigurationAsItWas) {
  const std::string before = Configuration();
  AddUser("tom", "limit_webdomains= limit_ssl=on");
  AddSite("tom1.example", "secure=on ddosshield=on", "tom");
  AddSite("tom2.example", "", "tom");
  Must("webdomain.suspend elid=tom2.example");
  // A file that no site made lies in tom's folder; it has to go with him as well.
  Sh("echo '# by hand' >/etc/nginx/vhosts/tom/extra.conf");
  Must("user.delete elid=tom");
  // The shield of tom1.example may leave this file behind empty, which is accepted. With any
  // content left it stays, and the comparison fails.
  Sh("find /etc/nginx/conf.d -name tvolimitreq.conf -empty -delete");
  EXPECT_EQ(Configuration(), before);
  EXPECT_THAT(Must("webdomain"), Not(HasSubstr("tom")));
}
