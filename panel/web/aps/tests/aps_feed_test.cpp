// The catalogue, and what a bad feed can do to it.
#include <tvocommonbase/datapass/tests/transfers.h>

#include "aps.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// Lets the panel fetch a feed that the tests write themselves, and checks what this leaves in the
// aps table and what installations do with the packages. SetUp writes three pages with Blog, Shop
// and Wiki and fetches them with aps.cache, so a test starts from that catalogue; one that needs
// other entries calls Feed and fetches again. The module and the site a.example are made once for
// the whole suite. Results are read back from the table, from the panel's answers and from files
// on the disk.
class ApsFeed : public datapass::tests::Transfers<web::tests::ApsTest> {
 protected:
  using ApsTest::Refusal;

  static void SetUpTestSuite() {
    if (!Prepare("")) return;
    AddModule("sitepeer");  // it has "backup.list"
    Restart();
    AddSite("a.example", Php);
  }

  void SetUp() override {
    ApsTest::SetUp();
    // Returning here keeps the feed from being written and fetched for a test that the base has
    // already skipped.
    if (IsSkipped()) return;
    // Three pages let a test damage the middle one and leave the first readable. The two versions
    // of Blog are there to tell an enabled version from the default one.
    Feed("{ entry Blog 1.0; entry Blog 2.0; } | page 1 3; entry Shop 1.0 | page 2 3; entry Wiki 1.0 | page 3 3");
    Must("aps.cache");
  }

  /// Hands a site of bob's over to eve, and returns how that ends.
  static std::string Pass(const std::string& site) {
    const std::string form = "passdomain owner=bob name=" + site;
    // The new owner and the sites are not made up here: the form is asked for the values it
    // proposes, and these are sent back.
    std::string request = form + " sok=ok maxtrys=1";
    for (const std::string field : {"new_owner", "webdomains"})
      request += " " + field + "=" + testkit::Quote(Value(form, "string(/doc/" + field + ")"));
    // Must covers only the request itself. How the hand-over turns out is read from End, which the
    // tests compare with "done" and "failed".
    Must(request);
    return End();
  }

  /// Each version, with "+" when it is enabled and "!" when it is the default.
  static std::string Catalogue() {
    // Starting at the sixth character drops "feed/", so an enabled default feed/Blog/1.0 reads
    // Blog/1.0+!. The inner query sorts, which keeps the order fixed for the comparisons.
    return Sql(
        "SELECT group_concat(v, ' ') FROM (SELECT substr(catalog_id, 6) || iif(userusable = 'on', '+', '') ||"
        " iif(userdefault = 'on', '!', '') AS v FROM aps ORDER BY catalog_id)");
  }
};

TEST_F(ApsFeed, FillsTheCatalogueAndKeepsTheAdministratorsChoices) {
  EXPECT_EQ(Catalogue(), "Blog/1.0 Blog/2.0 Shop/1.0 Wiki/1.0\n");
  EXPECT_THAT(Must("aps.catalog.apps elid=Blog"), testing::ContainsRegex("Blog .2.0-1. +A Blog"));
  // A fetch enables nothing by itself, so bob can't install Blog yet.
  EXPECT_THAT(Refusal("aps.install.start elid=feed/Blog/1.0 su=bob"), HasSubstr("ERROR missed(aps)"));
  Must("aps.catalog.apps.resume 'elid=feed/Blog/1.0, feed/Blog/2.0, feed/Shop/1.0'");
  // Blog/1.0 was the first of its application to be enabled and becomes the default; Blog/2.0 is
  // enabled beside it without taking that over.
  EXPECT_EQ(Catalogue(), "Blog/1.0+! Blog/2.0+ Shop/1.0+! Wiki/1.0\n");
  Must("aps.catalog.apps.default elid=feed/Blog/2.0");
  // The number is the default's and the asterisk stands for further enabled versions, so this has
  // to come before Blog/2.0 is suspended.
  EXPECT_THAT(Must("-o xml aps.user_catalog su=bob"), HasSubstr("<version>2.0-1*</version>"));
  EXPECT_THAT(Refusal("aps.user_catalog elid=a.example su=eve"), HasSubstr("ERROR access"));
  Must("aps.catalog.apps.suspend elid=feed/Blog/2.0");

  const std::string entries = Sql("SELECT * FROM aps_entry");
  // Fetching an unchanged feed again must leave the entries exactly as they were.
  Must("aps.cache");
  EXPECT_EQ(Sql("SELECT * FROM aps_entry"), entries);

  // What has left the feed goes, unless it is installed. A rule enables the newest of the others.
  Must("restore.aps owner=bob webdomain=a.example catalog_id=feed/Shop/1.0 path=/shop");
  Sh("echo '<doc><updaterules><onupdate name=\"Blog\" quantity=\"2\" force=\"yes\"/></updaterules></doc>' "
     ">etc/templates/aps_settings.xml");
  Feed("entry Blog 3.0 | page 2 3; rm /srv/feed/all.atom3");
  Must("aps.cache");
  // The rule would otherwise apply to later fetches too.
  Sh("rm etc/templates/aps_settings.xml");
  // Shop is installed in a.example and stays, though no longer enabled, while Wiki is gone. A
  // quantity of 2 enables Blog 3.0 and 2.0, with the newest as default; 1.0, enabled until now, is
  // switched off.
  EXPECT_EQ(Catalogue(), "Blog/1.0 Blog/2.0+ Blog/3.0+! Shop/1.0\n");
  EXPECT_THAT(Must("-o xml backup.list alldata=on"), HasSubstr("<entry_summary_de>Ein Shop</entry_summary_de>"));
}

TEST_F(ApsFeed, AnApplicationGoesWithItsSiteToANewOwner) {
  AddSite("moves.example");
  Must("restore.aps owner=bob webdomain=moves.example catalog_id=feed/Shop/1.0 path=" + Root("moves.example") + "/shop");
  // The process holds a lock on bob's data directory for a minute, so the hand-over has to succeed
  // while the old owner is still using it.
  Sh("systemd-run -q --uid=bob flock /var/www/bob/data sleep 60");  // he would rather keep it
  ASSERT_EQ(Pass("moves.example"), "done") << Newest("error");
  // The recorded path must have moved along with the files, from bob's directory to eve's.
  EXPECT_THAT(Must("-o xml aps.user_catalog su=eve elid=moves.example"),
              HasSubstr(">" + Root("moves.example", "eve") + "/shop<"));
}

TEST_F(ApsFeed, OneThatIsDownOrCutOffTakesNothingAway) {
  const std::string before = Catalogue();
  // With the first page readable the command succeeds and merely reports aps_incomplete. An entry
  // that is missing from such a fetch must not count as having left the feed.
  for (const char* damage : {"truncate -s 150 all.atom2", "echo '<html/>' >all.atom2", "rm all.atom2"}) {
    Sh(std::string("cd /srv/feed && ") + damage);
    EXPECT_THAT(Must("-o xml aps.cache"), HasSubstr("aps_incomplete")) << damage;
    EXPECT_EQ(Catalogue(), before) << damage;
    EXPECT_THAT(Must("aps.catalog.apps elid=Shop"), HasSubstr("feed/Shop/1.0")) << damage;
  }
  // With the first page bad the command itself fails. The order matters, as sed needs a whole file
  // to work on.
  for (const char* damage : {"sed -i s/page=3/page=999999999/ all.atom", "truncate -s 150 all.atom", "rm all.atom"}) {
    Sh(std::string("cd /srv/feed && ") + damage);
    EXPECT_THAT(Refusal("aps.cache"), HasSubstr("failed_fetch_aps")) << damage;
    EXPECT_EQ(Catalogue(), before) << damage;
  }
}

TEST_F(ApsFeed, AHostilePackageGetsNothingOfTheServer) {
  // The Up entries must not get into the catalogue at all, because of their ids, format or
  // platform. The others are listed and have to fail when they are opened.
  Feed(R"(
    pack meta 'ln -sf /etc/shadow APP-META.xml'
    pack licence 'ln -sf /etc/shadow LICENSE; ln -s /srv out'
    pack climbs 'touch ../aps-climbed; zip -q /srv/feed/climbs.zip ../aps-climbed'
    head -c 500 /srv/feed/blog.zip >/srv/feed/cut.zip
    whole=$(stat -c %s /srv/feed/blog.zip)
    { for bad in meta licence climbs cut; do entry $bad 1 $bad; done
      size=100 entry long 1; size=999999 entry short 1; size=$whole entry plain 1 plain; size=$whole entry moved 1 moved
      id=feed/licence/1/out/through entry through 1
      id=feed/../../etc entry Up 1; id=feed%2F..%2Fetc entry Up 2; id=alone entry Up 3; id=feed/ entry Up 4
      format=2.0 entry Up 5; platform=Windows entry Up 6
    } | page 2 3)");
  Must("aps.cache");
  EXPECT_THAT(Must("aps.catalog"), Not(HasSubstr("Up")));

  const std::string open = "aps.install.license quick=on owner=bob webdomain=a.example elid=feed/";
  // This one opens, so the refusals below are due to the single packages and not to the feed as a
  // whole.
  EXPECT_THAT(Must(open + "moved/1"), HasSubstr("Be kind"));
  const std::pair<const char*, const char*> cases[] = {
      {"meta/1", "unzip_proc"},     {"cut/1", "unzip_proc"}, {"long/1", "bad_size"},           {"short/1", "bad_size"},
      {"plain/1", "fail_to_fetch"}, {"licence/1", "file"},   {"licence/1/out/through", "file"}};
  for (const auto& [id, error] : cases) EXPECT_THAT(Refusal(open + id), HasSubstr(std::string("ERROR ") + error)) << id;
  // A package that can't be fetched or unpacked leaves no directory, and -A would show hidden
  // remains as well. The licence package does unpack and is refused only when its file is read.
  EXPECT_EQ(Sh("ls -A var/aps | grep -v Blog"), "licence\nmoved\n");
  // Either outcome will do here; what counts is that the file appears nowhere outside the
  // package's own directory.
  Call(open + "climbs/1");
  EXPECT_EQ(Sh("find . -name aps-climbed ! -path './var/aps/climbs/1/*'"), "");
  EXPECT_THAT(Sh("ls /srv"), Not(HasSubstr("through")));
}

TEST_F(ApsFeed, IsFetchedAtTheStartUntilItHasComeWithTheExtraOne) {
  // Page 9 doesn't belong to the three pages of the main feed, so Extra can come only through
  // ApsExtRepository.
  Feed("entry Extra 1.0 | page 9 9");
  Sh("sed -i /ApsRepositoryUpdated/d etc/panvera.conf && "
     "echo 'ApsExtRepository https://127.0.0.1:8443/all.atom9' >>etc/panvera.conf");
  Restart();
  // The mark in the configuration isn't enough: it was deleted above, and Extra has to be listed
  // by the time it is back.
  EXPECT_TRUE(Soon("grep -q ApsRepositoryUpdated etc/panvera.conf && sbin/axoctl -m panvera aps.catalog", "Extra"));
  Sh("sed -i /ApsExtRepository/d etc/panvera.conf");
}

TEST_F(ApsFeed, AKillDuringTheScriptBringsBackWhatWasReplaced) {
  // The script creates "running" as a sign that it has begun, then sleeps for 60 seconds, which
  // leaves time for the kill.
  Feed(R"(
    slow() { echo "<application xmlns='urn:aps'><settings><setting id='pin' type='password'/></settings>
               <mapping url='/' path='htdocs'/><configuration-script-language/></application>" >APP-META.xml
             echo '<?php touch(getenv("HOME") . "/running"); sleep(60);' >scripts/configure; }
    pack slow slow; format=1 entry slow 1 slow | page 2 3)");
  Must("aps.cache");
  Put("a.example", "kill/index.php", "The old page");
  const std::string fields = " owner=bob webdomain=a.example path=kill name=slow";
  Must("aps.install.settings" + fields);
  // Sent to the background, because the command would otherwise wait for the sleeping script.
  Sh("(sbin/axoctl -m panvera aps.install sok=ok common_pin=pin-secret" + fields + " >/dev/null 2>&1 &)");
  ASSERT_TRUE(Soon("test -e /var/www/bob/data/running"));
  AddUser("meanwhile");  // the script keeps nobody waiting
  EXPECT_THAT(Refusal("aps.install sok=ok common_pin=pin-secret" + fields), HasSubstr("aps_install(busy)"));
  EXPECT_EQ(Pass("a.example"), "failed");
  EXPECT_THAT(Newest("error"), HasSubstr("being installed"));
  // The unpacking directory is planted by hand, so that the restart has one to remove.
  Sh("mkdir var/aps/.unpack.01234567.tmp && " + CrashPanel);
  Restart();
  EXPECT_EQ(Sh("cat " + Root("a.example") + "/kill/index.php"), "The old page");
  EXPECT_THAT(Must("-o xml problems su=bob"), HasSubstr(Root("a.example") + "/kill"));
  EXPECT_EQ(Sh("find var/aps /var/www/bob/data/aps_tmp -name '*.tmp'"), "");
  EXPECT_EQ(InPanel("grep -ra pin-secret var/*.log").text, "");
}

TEST_F(ApsFeed, InstallsTheOlderFormats) {
  // Format 1 has settings and mapping directly below the application, 1.1 inside a service. The
  // same script serves both and finds the nested data mapping through WEB__data_DIR.
  Feed(R"(
    old() { echo "<application xmlns='urn:aps'>$1</application>" >APP-META.xml
            echo '<?php file_put_contents(getenv("WEB__data_DIR") . "/said",
              getenv("SETTINGS_word") . " at " . getenv("BASE_URL_PATH"));' >scripts/configure
            mkdir htdocs/data; }
    settings="<settings><setting id='word'/></settings>"
    mapping="<mapping url='/' path='htdocs'><mapping url='data'/></mapping>"
    language="<configuration-script-language>php</configuration-script-language>"
    pack one 'old "$settings$mapping$language"'
    pack eleven 'old "<service id=\"common\">$settings<provision><url-mapping>$mapping</url-mapping>
      <configuration-script name=\"configure\">$language</configuration-script></provision></service>"'
    { format=1 entry one 1 one; format=1.1 entry eleven 1 eleven; } | page 2 3)");
  Must("aps.cache");
  for (const std::string name : {"one", "eleven"}) {
    Must("aps.install sok=ok owner=bob webdomain=a.example common_word=hello path=old/" + name + " name=" + name);
    EXPECT_EQ(As("bob", "cat " + Root("a.example") + "/old/" + name + "/data/said"), "hello at /old/" + name + "/");
  }
}

}  // namespace
