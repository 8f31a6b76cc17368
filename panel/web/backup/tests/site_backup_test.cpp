/*
 * Checks on a running panel that what backup.list saves brings sites back through the restore
 * functions. Save turns the list into ready command lines; a test then deletes the site, runs them
 * and compares forms, lists or web answers with those from before. Save has to run before the
 * deletion, since the list names only sites that exist. Other tests call a restore directly with
 * fields made by hand.
 */
#include <libaxo/axoxml.h>
#include <web/tests/lists.h>

#include <map>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

class SiteBackup : public web::tests::ListsOn<web::tests::Nginx> {
 protected:
  static void SetUpTestSuite() {
    if (!Serve(web::tests::Nginx)) return;
    AddModule("sitepeer");  // it has the backup's functions
    // The restart follows AddModule so that the panel runs with the new module.
    Restart();
  }

  static axo_xml::Xml List(const std::string& params) {
    return axo_xml::XmlString(Must("-o xml backup.list " + params));
  }

  /// The calls that bring back a site and all that hangs on it, as the backup makes them.
  static std::vector<std::string> Save(const std::string& site) {
    std::vector<std::string> calls;
    const auto list = List("alldata=on");
    // Takes the site's own element and those that depend on it, which leaves out the owner's
    // phpconf. The site comes first in the list, so at(0) is its own restore and the later calls
    // find it in place.
    for (const auto& elem : list.GetNodes("/doc/elem[backup[type='webdomain']/name='" + site +
                                          "' or backup/depend[@type='webdomain']/@name='" + site + "']")) {
      std::map<std::string, std::string> values;
      for (auto value = elem.FindNode("data").FirstChild(); value; value = value.Next()) {
        std::string& text = values[value.Name()];
        text += (text.empty() ? "" : ",") + value.Str();
      }
      const auto backup = elem.FindNode("backup");
      // Set after the data, so the owner named in the backup part wins over a field of that name.
      values["owner"] = backup.Text("owner");
      calls.push_back("restore." + backup.Text("type"));
      for (const auto& [name, text] : values) calls.back() += " " + name + "=" + Quote(text);
    }
    return calls;
  }
};

TEST_F(SiteBackup, ListsAUsersSitesAndWhatTheyNeed) {
  AddSite("list.example", "secure=on");
  // Belongs to another user, so the filter on bob has to leave it out.
  AddSite("hers.example", "", "eve");
  const std::string site = "/doc/elem[backup/name='list.example' and backup/type='webdomain']";
  const auto summary = List("filter=on username=bob");
  EXPECT_EQ(summary.GetNode(site + "/backup/path").Str(), Root("list.example"));
  // Without "alldata" the list is a summary, and no element carries form values.
  EXPECT_FALSE(summary.GetNode(site + "/data | //backup[name='hers.example']"));
  // Five types of the site and its lists, the applications and phpconf.
  EXPECT_EQ(summary.GetNodes("/doc/module[@name='webdomain']/type").size(), 7u);
  Must("userrights.suspend plid=bob elid=webdomain.edit");  // or nobody's backup would be made
  EXPECT_TRUE(List("alldata=on").GetNode(site + "/backup/depend[@type='sslcert' and @name='bob%#%list.example']"));
  // The right is given back because later tests share this user.
  Must("userrights.resume plid=bob elid=webdomain.edit");
}

TEST_F(SiteBackup, ASiteComesBackAsItWasButNeverOverAStrangers) {
  const std::string site = "xn--e1afmkfd.example";
  AddSite(site,
          "secure=on home=web/shop aliases=shop.example dirindex=start.html ipaddrs=192.0.2.1,2001:db8::1 "
          "foreground=on");
  // The id line is cut from the form, since a site made anew gets another id.
  const std::string form = Must("webdomain.edit elid=" + site + " | grep -v '^ *id:'"), restore = Save(site).at(0);
  Must("webdomain.delete remove_directory=on elid=" + site);

  // Another user now holds the name. The restore must fail with "exists" rather than change her
  // site.
  AddSite(site, "", "eve");
  EXPECT_THAT(Call("-o xml " + restore).text, HasSubstr("type=\"exists\" object=\"name\""));
  Must("webdomain.delete elid=" + site);

  const std::string root = "/var/www/bob/data/web/shop";
  // The second run meets the site that the first has made and must change it without an error,
  // with the same path in its answer.
  for (int times = 0; times < 2; ++times) EXPECT_THAT(Must(restore), HasSubstr("path: " + root + "\n"));
  EXPECT_EQ(Must("webdomain.edit elid=" + site + " | grep -v '^ *id:'"), form);
  EXPECT_EQ(Sh("ls -A " + root), "");
  As("bob", "echo Restored >" + root + "/start.html");
  // One request covers the alias, the certificate, the IPv6 address and the index page, all of
  // which were set only before the deletion.
  EXPECT_TRUE(Answers("https://shop.example/", "Restored", "", Ip6));
  // The owner himself may not call the restore function.
  EXPECT_NE(Call(restore + " su=bob").code, 0);
}

TEST_F(SiteBackup, ErrorPagesRedirectsAndPasswordsComeBack) {
  const std::string site = "xn--d1acufc.example", folder = " plid=" + site + "/closed";
  Add(site);
  AddAll(site);
  Must("webdomain.diraccess.user.edit sok=ok name=out passwd=out-secret" + folder);
  // Suspended before saving, so that the right password must still be refused after the restore.
  Must("webdomain.diraccess.user.suspend elid=out" + folder);
  const std::string root = Root(site), kept = "/var/www/bob/data/kept";
  // A file stands in for the site's folder while the list is made; the real folder is put back
  // before the site is deleted.
  As("bob", "mv " + root + " " + kept + "; touch " + root);  // or nobody's backup would be made
  const auto restores = Save(site);
  As("bob", "rm " + root + "; mv " + kept + " " + root);
  Must("webdomain.delete elid=" + site);
  // The order within a round matters: the site, then its directories, then their users. The second
  // round shows that existing objects are accepted.
  for (int times = 0; times < 2; ++times)
    for (const auto& restore : restores) Must(restore);
  ExpectAll("http://" + site);
  EXPECT_THAT(Get("http://" + site + "/closed/", "-u out:out-secret"), HasSubstr(" 401 "));
  // A backup that others could write would lead a neighbour's visitors away.
  for (const auto& restore : restores) EXPECT_NE(Call(restore + " owner=eve").code, 0) << restore;
}

// One site is suspended by itself, the other only through its owner. Both come back while he is
// suspended, and resuming him must open just the second.
TEST_F(SiteBackup, ASuspendedSiteComesBackSuspendedForTheSameReason) {
  AddUser("sam", "limit_webdomains=");
  for (const char* site : {"own.example", "with.example"}) AddSite(site, "", "sam");
  Must("webdomain.suspend elid=own.example");
  Must("user.suspend elid=sam");
  // Both are saved after the owner's suspension, when the two sites look alike to a visitor.
  const std::string restores[] = {Save("own.example").at(0), Save("with.example").at(0)};
  Must("webdomain.delete 'elid=own.example, with.example'");
  for (const auto& restore : restores) Must(restore);
  EXPECT_TRUE(Answers("http://with.example/", "has been suspended"));
  Must("user.resume elid=sam");
  EXPECT_TRUE(Answers("http://with.example/", "<h1>with.example"));
  EXPECT_THAT(Get("http://own.example/"), HasSubstr("has been suspended"));
}

TEST_F(SiteBackup, WhoIsShutOutOfAFolderStaysSoWithACommaInHisName) {
  AddSite("first.example");
  const std::string folder = " plid=first.example/closed";
  Must("webdomain.diraccess.add sok=ok su=bob 'name=Smith, Ann' passwd=ann-secret plid=first.example path=closed");
  // In elid a comma and space part the names of a list, so the one inside this name is doubled:
  // "Smith, Ann" is written "Smith, , Ann".
  Must("webdomain.diraccess.user.suspend 'elid=Smith, , Ann'" + folder);
  const std::string users = "webdomain.diraccess.user elid=/closed plid=first.example", before = Must(users);
  // Makes sure that the list shows the suspension; otherwise the comparison at the end would prove
  // nothing about it.
  EXPECT_THAT(before, HasSubstr("off"));
  // Goes through the whole dump and restore by file, not through calls built by Save, so the name
  // with its comma has to survive that format too.
  Must("backup2.metadata command=dump user=bob filename=tmp/bob.xml");
  Must("webdomain.delete elid=first.example");
  Must("backup2.metadata command=restore report_owner=root ours=on user=bob filename=tmp/bob.xml");
  EXPECT_EQ(Must(users), before);
}

// An older server took it.
TEST_F(SiteBackup, AWeakCertificateCostsNoSite) {
  Sh("openssl req -x509 -newkey rsa:1024 -nodes -subj /CN=weak.example -keyout /srv/key -out /srv/crt");
  Must("sslcert.add sok=ok su=bob crttype=existing crtname=weak key=\"$(cat /srv/key)\" crt=\"$(cat /srv/crt)\"");
  // The site must be made even though its certificate isn't accepted, with a self-signed one in
  // its place.
  EXPECT_THAT(Must("restore.webdomain name=weak.example owner=bob secure=on ssl_cert=weak"),
              HasSubstr("has a self-signed one now"));
  // Falling back to another certificate must not switch the site's encryption off.
  EXPECT_THAT(Must("webdomain.edit elid=weak.example"), HasSubstr("secure: on"));
}

TEST_F(SiteBackup, WhatIsMissingHereCostsNoSiteAndOpensNoFolder) {
  AddUser("tom", "limit_webdomains=");
  for (const char* field : {"php=on php_mode=php_mode_mod", "secure=on", "cgi=on", "analyzer=awstats"}) {
    // Must demands that the restore succeeds, and the answer has to tell what was refused. Each
    // field is tried on a new site, so one refusal can't hide another.
    EXPECT_THAT(Must("restore.webdomain name=less.example owner=tom " + std::string(field)), HasSubstr("refused: "));
    Must("webdomain.delete elid=less.example");
  }
  AddSite("less.example", "", "tom");
  // A malformed value is a different matter from a missing feature: the answer has to name it.
  EXPECT_THAT(Call("restore.webdomain name=less.example owner=tom nginx_data=x email=a@b@c").text, HasSubstr("a@b@c"));
  EXPECT_NE(Call("restore.webdomain.diraccess plid=less.example owner=tom 'path=/a{b'").code, 0);
  // The folder's protection couldn't be restored, so the site has to be off rather than show the
  // folder to everyone.
  EXPECT_THAT(Must("webdomain.edit elid=less.example"), HasSubstr("active: off"));
}

TEST_F(SiteBackup, MissingAddressesAreReplacedAsTheFormSays) {
  // The sites are part of a user's data, so "user" brings the question, with this server's
  // addresses as choices.
  EXPECT_THAT(Must("-o xml backups.restore datatypes=db,user"),
              AllOf(HasSubstr("<rest_ipsrc>auto<"), HasSubstr("<msg>2001:db8::1</msg>")));
  EXPECT_THAT(Must("-o xml backups.restore datatypes=db"), Not(HasSubstr("rest_ipsrc")));

  const struct {
    const char *fields, *addresses;
  } cases[] = {{"ipaddrs=10.9.9.9 rest_ipsrc=none", ""},
               {"ipaddrs=192.0.2.1,2001:db8::1 rest_ipsrc=none", "192.0.2.1, 2001:db8::1"},
               {"ipaddrs=10.9.9.9 rest_ipsrc=manual", ""},
               {"ipaddrs=10.9.9.9 rest_ipsrc=auto", "192.0.2.1, 2001:db8::1"},
               {"ipaddrs=10.9.9.9", "192.0.2.1, 2001:db8::1"},
               {"ipaddrs=192.0.2.1 rest_ipsrc=auto", "192.0.2.1"},
               {"ipaddrs=192.0.2.1 rest_ipsrc=manual rest_ipaddrs=2001:db8::1", "192.0.2.1"},
               {"ipaddrs=10.9.9.9,192.0.2.1 rest_ipsrc=manual rest_ipaddrs=2001:db8::1", "192.0.2.1, 2001:db8::1"}};
  for (const auto& c : cases) {
    // Call and not Must, for a refused restore is a valid outcome here: if the list has no such
    // site, its address reads as empty text, which is what those cases expect.
    Call(std::string("restore.webdomain name=moved.example owner=bob ipsrc=manual ") + c.fields);
    const auto sites = axo_xml::XmlString(Must("-o xml webdomain"));
    EXPECT_EQ(sites.GetNode("/doc/elem[name='moved.example']/ipaddr").Str(), c.addresses) << c.fields;
    // Each case starts without the site. Call is used again because there may be none to delete.
    Call("webdomain.delete elid=moved.example");
  }
}
