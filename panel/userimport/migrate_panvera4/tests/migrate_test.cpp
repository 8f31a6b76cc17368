// The program as the administrator runs it, beside a stand-in for the old panel. The present one is a recorder.
#include "migration.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testkit::FakePanel;
using testkit::ReadFile;
using testkit::WriteFile;

// Covers the checks made before a command does any work. Each row runs the real program once and
// pins both the exit code and part of the message. The binary of the old panel is then spoilt in
// two steps, and the order matters: chmod needs the file that the later rm takes away.
TEST_F(MigrateTest, ChecksTheCommandLineAndTheOldPanelBeforeAnything) {
  const struct {
    const char* arguments;
    int code;
    const char* text;
  } cases[] = {{"", 0, "Usage: migrate_panvera4"},
               {"COLLECT", 1, "Usage: migrate_panvera4"},
               {"collect -x", 1, "bad option -x\n"},
               {"--no-apache-conf collect", 1, "bad option collect\n"},
               {"prepare", 1, "run 'collect' first"}};
  for (const auto& c : cases) {
    const auto run = Run(c.arguments);
    EXPECT_EQ(run.code, c.code) << c.arguments;
    EXPECT_THAT(run.text, HasSubstr(c.text));
  }
  // Mode 600 leaves the file in place without an execute bit, which stops even root from running
  // it. That must read differently from a missing file, which the next pair of lines checks.
  Must("chmod 600 /usr/local/panvera/bin/panvera");
  EXPECT_THAT(Run("collect").text, HasSubstr("failed to run '/usr/local/panvera/bin/panvera -v'"));
  Must("rm /usr/local/panvera/bin/panvera");
  EXPECT_THAT(Run("collect").text, HasSubstr("there is no executable '/usr/local/panvera/bin/panvera'"));
}

TEST_F(MigrateTest, CollectsAccountsAndWhatTheyOwn) {
  // chpasswd -e stores the given hash as it is, so the test can look for the same string in the
  // store. The single quotes keep the shell from expanding $6 and $x.
  Must(
      "useradd -u 2001 -d /var/www/anna/data -s /bin/bash anna; echo 'anna:$6$x$hash' | chpasswd -e; useradd -u 2002 "
      "boris");
  {
    // The new panel is asked a single question while collecting. ElementsAre fails on any further
    // request, so a new question in the program needs a new answer and a new matcher here.
    FakePanel panel(Socket, {"<doc><ok/></doc>"});
    const auto run = Run("collect");
    ASSERT_EQ(run.code, 0) << run.text;
    EXPECT_THAT(panel.Requests(), ElementsAre(HasSubstr("elid=DefaultHomeDir")));
  }
  const std::string store = Stored();
  // Each part is a run of neighbouring elements, so it pins their order and that nothing stands
  // between them. A part that closes with </data> also proves that no element follows. Stored()
  // has removed the line breaks and the indentation, which is why the strings can be written
  // without them.
  for (const char* part :
       {"<storelist type=\"optionlist\"><elem><Quota>on</Quota></elem></storelist>",
        "name=\"preset.edit\"><elem><name>Basic</name><limit_quota/><limit_bandwidth>0</limit_bandwidth>"
        "<limit_php_mode_fcgi_apache>on</limit_php_mode_fcgi_apache>"
        "<limit_php_mode_fcgi_nginxfpm>on</limit_php_mode_fcgi_nginxfpm></elem></data>",
        "<elem><name>anna</name><level>16</level><uid>2001</uid><gid>2001</gid><home>/var/www/anna/data</home>"
        "<shell>/bin/bash</shell><active>on</active></elem><elem><name>boris</name>",
        "name=\"user.edit\"><elem><elid>anna</elid><preset>Basic</preset><limit_quota>1000</limit_quota></elem>"
        "<elem><elid>boris</elid><limit_ssl>on</limit_ssl></elem></data>",
        "<elem><name>local</name><type>mysql</type><host>localhost</host><username>root</username>",
        "<elem><name>shop</name><reference>db_server</reference><db_server_name>local</db_server_name>"
        "<reference>users</reference><users_name>anna</users_name></elem>",
        "<elem><owner>anna</owner><hash>on</hash><name>anna</name><passwd>$6$x$hash</passwd>",
        "<elem><owner>anna</owner><name>root</name>",
        "<elem><name>helper</name><level>29</level><active>off</active></elem></data>"})
    EXPECT_THAT(store, HasSubstr(part));
  // Both names must be absent from the store, but only 'gone' is looked for in the log. An account
  // that is left out with an error has to be told to the administrator.
  EXPECT_THAT(store, AllOf(Not(HasSubstr("chief")), Not(HasSubstr("gone"))));
  EXPECT_THAT(Errors(), HasSubstr("\tUser 'gone' is left out"));
  // The store holds password hashes and keys, so only the owner may enter the folder or read the
  // file. SetUp deletes /root/.my.cnf, hence the one seen here was written by this run.
  EXPECT_EQ(Must("stat -c %a var/panvera4data var/panvera4data/meta.xml /root/.my.cnf"), "700\n600\n400\n");
  // The password is a#"b. In a MySQL option file an unquoted # would begin a comment and cut the
  // value to "a", so the value is put in quotes and its own quote gets a backslash.
  EXPECT_EQ(Must("cat /root/.my.cnf"), "[client]\npassword = \"a#\\\"b\"\n");
  // One package on a line, and the order counts, since 'prepare' installs from this list from top
  // to bottom.
  EXPECT_EQ(ReadFile("var/pkg5set"),
            "mb2md\npanvera-pkg-logrotate\npanvera-pkg-dovecot\npanvera-pkg-exim\npanvera-pkg-greylisting-exim\n"
            "panvera-pkg-pureftpd\npanvera-pkg-mysql\npanvera-pkg-bind\npanvera-pkg-nginx\npanvera-pkg-httpd-itk\n"
            "panvera-pkg-php\npanvera-pkg-phpfpm\npanvera-pkg-roundcube\n");
}

// Collecting changes the rights in the old panel, so a second run can no longer read the first
// state there. The test breaks the first run after that change and expects the second to store the
// rights as they were, followed by what it newly finds.
TEST_F(MigrateTest, RightsOutliveACollectingThatWasCutOff) {
  // Users who share a right and an action are joined with blanks in one element, as "anna boris"
  // for sslcert. An element with an empty name is legal and has to survive as well.
  const std::string rights =
      "<data type=\"custom\" name=\"userrights\"><elem><name>sslcert</name><action>part_allow</action><users>anna "
      "boris</users></elem><elem><name/><action>deny</action><users>anna</users></elem><elem><name>email</name>"
      "<action>part_deny</action><users>helper</users></elem><elem><name>webdomain</name><action>part_deny</action>"
      "<users>helper</users></elem>";
  // The user list becomes unreadable, which makes the run fail at a point where the rights have
  // already been dealt with. The good reply waits in the working folder and is put back below.
  Must("mv /usr/local/panvera/replies/user users; echo broken >/usr/local/panvera/replies/user");
  {
    FakePanel panel(Socket, {"<doc><ok/></doc>"});
    EXPECT_EQ(Run("collect").code, 1);
  }
  // Proof that the old panel had been changed before the failure: access was opened there although
  // the run ended with 1. Calls() also deletes the record, so a later look would show only newer
  // calls.
  EXPECT_THAT(Calls(), AllOf(HasSubstr("access.edit elid=cert ftype=allow sok=ok\n"),
                             HasSubstr("axoadmin.edit atype=allow elid=helper sok=ok\n")));
  EXPECT_THAT(Errors(), HasSubstr("The right to 'oldtool' is left out for 'anna'"));
  // From here the old panel describes other rights than at first, namely a single denial of 'db'.
  // If the second run relied on this reply alone, everything in the string above would be lost.
  Must(
      "mv users /usr/local/panvera/replies/user; echo '<doc><elem><name>db</name><status>deny</status></elem></doc>' "
      ">/usr/local/panvera/replies/access");
  FakePanel panel(Socket, {"<doc><ok/></doc>"});
  EXPECT_EQ(Run("collect").code, 0);
  // The string starts at <doc>, so the earlier rights must be the first thing in the store, and
  // the new denial is appended to the same data element with an empty user list.
  EXPECT_THAT(Flat(ReadFile(Store)),
              HasSubstr("<doc>" + rights + "<elem><name>db</name><action>deny</action><users/></elem></data>"));
}

// Rights are given back through groups, and a run that failed halfway is completed by the next. In
// the first run the 'denyall' group is refused; the second run has to ask for that group and its
// members and for nothing that has succeeded before.
TEST_F(MigrateTest, RestoresRightsInGroups) {
  // The users are chosen to fall into different cases. The panel's answers below don't know 'aaa',
  // and they list 'chief' as an administrator of level 30; neither appears in any expected call.
  // 'anna' is a plain user and 'helper' an administrator of level 29.
  WriteFile(Store, R"(<doc><data type="custom" name="userrights">
    <elem><name>sslcert</name><action>part_allow</action><users>aaa anna chief helper</users></elem>
    <elem><name>db</name><action>part_allow</action><users>anna</users></elem>
    <elem><name>email</name><action>part_deny</action><users>anna</users></elem>
    <elem><name>file</name><action>deny</action><users>aaa anna helper</users></elem>
    <elem><name>user</name><action>allow</action><users>anna</users></elem>
    <elem><name/><action>part_allow</action><users>anna</users></elem></data></doc>)");
  // 'user' and 'admin' are compared as whole calls, because "userrights" begins with "user" too
  // and a prefix test would answer it with the wrong list.
  const auto answer = [](const std::string& call) -> std::string {
    if (call == "user") return "<doc><elem><name>anna</name></elem></doc>";
    if (call == "admin")
      return "<doc><elem><name>helper</name><level>29</level></elem><elem><name>chief</name><level>30</level></elem>"
             "</doc>";
    // The functions that a group may contain. Both come back in one call as "one, two", which is
    // how everything is closed before single functions are opened again.
    if (call.starts_with("userrights&")) return "<doc><elem><name>one</name></elem><elem><name>two</name></elem></doc>";
    return "<doc><ok/></doc>";
  };
  // sslcert and db both need the refused group, yet it is asked for once. The other group is made
  // by its own calls: email is suspended in it, then anna is added. A plain 'deny' needs no group,
  // so 'file' is suspended for anna directly. 'user' with 'allow' leads to no call.
  EXPECT_EQ(Asked("name=denyall", answer),
            R"(optionlist&elid=EnableOldBackup
user
admin
userrights.group.edit&atype=atinhereted&default=off&level=level_16&name=denyall_group_user&sok=ok&user=anna
userrights.group.edit&atype=atinhereted&default=off&level=level_16&name=allowall_group_admin&sok=ok&user=anna
userrights.suspend&elid=email&plid=#allowall_group_admin&sok=ok
userrights.group.users.resume&elid=anna&plid=allowall_group_admin&sok=ok
userrights.suspend&elid=file&plid=anna
)");
  EXPECT_THAT(Errors(), HasSubstr("Error creating userrights group named 'denyall_group_user'"));
  // Now nothing is refused. The group is made, all its functions are suspended, and then each
  // right is resumed and its user added: sslcert for anna, sslcert for helper, db for anna. Email
  // and file are missing from the list because the first run has done them.
  EXPECT_EQ(Asked("", answer), R"(optionlist&elid=EnableOldBackup
user
admin
userrights.group.edit&atype=atinhereted&default=off&level=level_16&name=denyall_group_user&sok=ok&user=anna
userrights&elid=#denyall_group_user
userrights.suspend&elid=one, two&plid=#denyall_group_user&sok=ok
userrights.resume&elid=sslcert&plid=#denyall_group_user&sok=ok
userrights.group.users.resume&elid=anna&plid=denyall_group_user&sok=ok
userrights.resume&elid=sslcert&plid=#denyall_group_user&sok=ok
userrights.group.users.resume&elid=helper&plid=denyall_group_user&sok=ok
userrights.resume&elid=db&plid=#denyall_group_user&sok=ok
userrights.group.users.resume&elid=anna&plid=denyall_group_user&sok=ok
)") << "only what was missing";
}

// Covers web sites with their certificates, addresses, aliases, redirects, protected folders and
// Apache configuration. The files of the site are real ones, because passwords and folder rules
// are read from disk and not from the old panel.
TEST_F(MigrateTest, CollectsSitesWithAllThatIsTheirs) {
  // The password file mixes a line with a carriage return, an empty line and a hash with a colon
  // in it. Expected are joe with "$apr1$x" and ann with "y:z": the name ends at the first colon,
  // and the empty line gives no user. The rule for "/" names a file outside the site, so its
  // folder is stored but no users are.
  Must(R"(useradd -u 2001 -d /var/www/anna/data anna 2>/dev/null; w=/var/www/anna/data/www/a
          mkdir -p $w/private && chmod 755 /var /var/www && printf 'x\nAuthUserFile "%s/.users"\n' $w >$w/private/.htaccess &&
          printf 'joe:$apr1$x\r\n\nann:y:z\n' >$w/.users && echo 'AuthUserFile /etc/shadow' >$w/.htaccess && chown -R anna $w)");
  // Holds what must be told apart when the file is split by site: two hosts of one name, a
  // DocumentRoot inside a nested block that isn't the host's own, a ServerName that can't serve as
  // a file name, and one Directory that belongs to the site beside one that doesn't.
  WriteFile("httpd.conf", R"(<VirtualHost 192.0.2.1:80 >
	ServerName a.example:80
	<IfModule x>
		DocumentRoot /wrong
	</IfModule>
	DocumentRoot /var/www/anna/data/www/a
</VirtualHost>
<VirtualHost 192.0.2.1:443>
	ServerName a.example
	SSLEngine on
	DocumentRoot /var/www/anna/data/www/a
</VirtualHost>
<VirtualHost *:80>
	ServerName ../../../bad
</VirtualHost>
<Directory /var/www/anna/data/www/a>
	Options -Indexes
</Directory>
<Directory /other>
</Directory>
)");
  Must("mv httpd.conf /etc");
  Collect();
  const std::string store = Stored();
  // The second site shows the fallbacks: its name is stored in punycode, and because its
  // certificate 'lost' can't be had it gets 'selfsigned'. The first keeps its own certificate
  // 'mine', which stands in the store ahead of the sites that refer to it.
  for (const char* part :
       {"name=\"sslcert.add\"><elem><crttype>existing</crttype><username>anna</username><crtname>mine</crtname>"
        "<crt>CERT</crt><key>KEY</key></elem></data><data type=\"db\" name=\"webdomain\"><elem>"
        "<dropped_down>on</dropped_down><hsts>off</hsts><name>a.example</name><reference>users</"
        "reference><users_name>anna</"
        "users_name>"
        "<docroot>/var/www/anna/data/www/a</docroot><charset>cp1251</charset><secure>on</secure><ssl_port>443</"
        "ssl_port>"
        "<ssl_cert>mine</ssl_cert><php>on</php><php_mode>php_mode_fcgi</php_mode>"
        "<autosubdomain>autosubdomain_subdir</autosubdomain><log_access>on</log_access>"
        "<rotation_period>every_week</rotation_period><analyzer_period>every_day</analyzer_period></elem>"
        "<elem><dropped_down>on</dropped_down><hsts>off</hsts><name>xn--e1afmkfd.example</name>",
        "<charset>off</charset><ssl_cert>selfsigned</ssl_cert><secure>on</secure></elem>",
        "</data><data type=\"db\" "
        "name=\"webdomain_ipaddr\"><elem><value>192.0.2.1</value><reference>webdomain</reference>"
        "<webdomain_name>a.example</webdomain_name></elem><elem><value>2001:db8::1</value>",
        "</data><data type=\"db\" name=\"webdomain_alias\"><elem><name>www.a.example</name>",
        "<elem><name>xn--e1afmkfd.a.example</name>",
        "</data><data type=\"func\" name=\"webreconfigure.restore\"><elem>"
        "<backupdir_apache>var/panvera4data/httpd/</backupdir_apache></elem></data><data type=\"func\" "
        "name=\"webdomain.error.edit\"><elem><plid>a.example</plid><code>404</code><uri>/404.html</uri></elem></"
        "data>",
        "<path>/old</path><url>https://b.example/</url><status>302</status></elem></data>",
        // The folder "www" belongs to the second site, but the first one is as good, and comes first.
        "name=\"webdomain.diraccess.edit\"><elem><plid>a.example</plid><path>/private</path></elem>"
        "<elem><plid>a.example</plid><path>/</path></elem></data>",
        "name=\"webdomain.diraccess.user.edit\"><elem><plid>a.example/private</plid><name>joe</name>"
        "<passwd>$apr1$x</passwd><hash>on</hash></elem><elem><plid>a.example/private</plid><name>ann</name>"
        "<passwd>y:z</passwd><hash>on</hash></elem></data>"})
    EXPECT_THAT(store, HasSubstr(part));
  // SetUp leaves etc empty, so the list is made by the run. It has to contain the charset of
  // a.example, cp1251, which is written here in capitals.
  EXPECT_EQ(ReadFile("etc/charset"), "UTF-8\nCP1251");
  EXPECT_THAT(Errors(), HasSubstr("certificate 'lost' of the web domain 'xn--e1afmkfd.example'"));

  // The file of a.example has 7 lines from the first host, 5 from the second and 3 from its
  // Directory, 15 together. The grep for '^<' shows only tags without indentation, so the nested
  // IfModule is counted but not listed. No other file may exist, so the host with the odd name
  // left none.
  EXPECT_EQ(Must("ls -A var/panvera4data/httpd; grep -c . var/panvera4data/httpd/a.example.conf; grep -h '^<' "
                 "var/panvera4data/httpd/a.example.conf"),
            "a.example.conf\n15\n<VirtualHost 192.0.2.1:80 >\n</VirtualHost>\n<VirtualHost 192.0.2.1:443>\n"
            "</VirtualHost>\n<Directory /var/www/anna/data/www/a>\n</Directory>\n");
  // With the option the configuration is kept in one piece. The httpd folder of the run before
  // must be gone too, or an import could find both forms.
  Collect(" --no-apache-conf");
  EXPECT_EQ(Must("ls var/panvera4data"), "httpd.conf\nmeta.xml\ntaken.xml\n");
}

// Covers firewall, name servers, brand and backup plans, and then a second collecting after the
// old panel has lost its firewall rules.
TEST_F(MigrateTest, CollectsTheServersOwnSettings) {
  Collect();
  // Kept in a variable because it is checked twice. It ends inside the second rule, so it fixes
  // the first one entirely and that the two are neighbours.
  const std::string rules =
      "name=\"firewall.edit\"><elem><action>deny</action><proto>any</proto><port/><src_ip>10.0.0.0/8</"
      "src_ip><src_net/>"
      "<deny_ips/><allow_ips/><_coretest>on</_coretest><_local_ip>127.0.0.1</_local_ip></elem>"
      "<elem><action>allow</action><proto>tcp</proto><port>2000</port><src_ip/>";
  const std::string store = Stored();
  // The id of a plan is its name without the blank and the sign: "Night #1" becomes "Night1", and
  // the plan's contents refer to it by that id in plid. The storage keeps the full name. Folders
  // to leave out follow as elements of their own with include off.
  for (const std::string& part :
       {rules,
        std::string("name=\"load_dns_zone\"><elem><name>a.example</name><owner>anna</owner><type>master</type></elem>"
                    "<elem><name>b.example</name><type>slave</type></elem></data>"
                    "<data type=\"func\" name=\"slaveserver.edit\"><elem><url>192.0.2.5</url><username>root</username>"
                    "<password>secret</password><nocheck>on</nocheck></elem></data>"
                    "<data type=\"func\" name=\"dnsparam\"><elem><ns>ns1.example</ns><ns>ns2.example</ns>"
                    "<email>root@a.example</email></elem></data>"),
        std::string("name=\"brand\"><elem><logo>Anna and co</logo><theme>tessel</theme></elem></data>"),
        std::string("<elem><type>local</type><name>Night #1</name><search_backups>off</search_backups>"
                    "<storagepath4>backup</storagepath4><path>/backup</path></elem><elem><type>ftp</type>"
                    "<name>restore 1</name><search_backups>off</search_backups><storagepath4/><url>f.example/d</url>"),
        std::string(
            "<storage_name>Night #1</storage_name><sok>ok</sok><archiver>tgz</archiver>"
            "<backup_type>full</backup_type><rewrite_today>on</rewrite_today><dlimit>3</dlimit><wlimit/><mlimit/>"
            "<id>Night1</id><name>Night #1</name>"),
        std::string("<run_every>every_week</run_every><time_hour>3</time_hour><time_min>30</time_min>"
                    "<autostart>on</autostart></elem>"),
        std::string(
            "<include>on</include><type>files</type><filename>/usr/local</filename></elem><elem><sok>ok</sok>"
            "<plid>Night1</plid><include>off</include><type>files</type>"
            "<filename>/usr/local/axo5/tmp</filename></elem><elem><sok>ok</sok><plid>Night1</plid>"
            "<include>off</include><type>db</type><owner>*</owner><allnames>one</allnames><name>shop</name></elem>"),
        std::string("<type>admindomain</type><allnames>all</allnames></elem>")})
    EXPECT_THAT(store, HasSubstr(part));
  // The ftp storage "restore 1" is stored, but no plan may be made from it.
  EXPECT_THAT(store, Not(HasSubstr("<id>restore")));
  EXPECT_THAT(Errors(), AllOf(HasSubstr("backup plan #3 - unsupported type 'cloud'"), HasSubstr("content 'odd'")));

  // The old panel has no rules now. A new one there comes on top.
  Must(
      "cat /usr/local/panvera/replies/firewallexpert | grep -c elem; test $? = 1 && cd /usr/local/panvera/replies && "
      "echo '<doc><elem><action>drop</action><protocol>udp</protocol></elem></doc>' >firewallexpert");
  // The old panel now lists the udp rule alone. The rules of the first collecting must still be in
  // the store beside it, since they can't be read anywhere else.
  Collect();
  EXPECT_THAT(Stored(), AllOf(HasSubstr(rules), HasSubstr("<proto>udp</proto>")));
}

// Follows 'prepare' through refusal, failure, repetition and a cut-off drop. Dropping the sites
// can't be repeated from the start, so each stage checks through the recorded calls how much the
// old panel was asked.
TEST_F(MigrateTest, TheOldPanelGivesItsSitesUpOnce) {
  // A store without sites, while the old panel still has a.example. Going on would lose that site,
  // so the program stops after the listing; neither a backup nor a drop is recorded.
  WriteFile(Store, "<doc/>");
  Must("echo '<doc><elem><name>a.example</name></elem></doc>' >/usr/local/panvera/replies/wwwdomain");
  EXPECT_THAT(Run("prepare").text, HasSubstr("were not collected"));
  EXPECT_EQ(Calls(), "wwwdomain\n");
  Must("rm /usr/local/panvera/replies/wwwdomain");

  WriteFile("var/pkg5set", "one\ntwo\npanvera-pkg-roundcube\nthree");
  // The package script compares its argument with the contents of 'broken', so this makes the
  // installation of 'two' fail and no other.
  WriteFile("broken", "two");
  const auto failed = Run("prepare");
  EXPECT_EQ(failed.code, 1);
  EXPECT_THAT(failed.text, HasSubstr("Failed to install package 'two'"));
  // The script writes the name before it fails, therefore 'two' is in the list. 'three' is not, as
  // the first failure ends the run.
  EXPECT_EQ(ReadFile("installed"), "one axo5\ntwo axo5\n");
  // The backup comes before the drop, and both before the packages, since they had happened when
  // the installation failed.
  EXPECT_EQ(Calls(), "wwwdomain\nwwwdomain.backup\nwwwdomain.dropall\n");

  // No package has an empty name, so from now on each installation succeeds. The run starts again
  // with 'one' and reaches 'three'.
  WriteFile("broken", "");
  EXPECT_EQ(Run("prepare").code, 0);
  EXPECT_THAT(ReadFile("installed"), EndsWith("one axo5\ntwo axo5\nthree axo5\n"));
  EXPECT_THAT(Errors(), HasSubstr("'panvera-pkg-roundcube' is left out"));
  EXPECT_THAT(Run("collect").text, HasSubstr("has no web domains any more"));
  EXPECT_EQ(system().Run("cat /usr/local/panvera/calls").code, 1) << "neither asked it again";
  EXPECT_EQ(ReadFile(Store), "<doc/>");

  // A mark that says "begun" stands for a drop that was cut off. The drop is asked for again,
  // without the listing and the backup that normally precede it.
  WriteFile("var/panvera4data/dropped", "begun");
  EXPECT_EQ(Run("prepare").code, 0);
  EXPECT_EQ(Calls(), "wwwdomain.dropall\n") << "a new backup would be an empty one";
}

// Runs the same import three times: on a new panel, after a week of use, and after a kill. What
// has been accepted is never sent again, and what was refused is tried again.
TEST_F(MigrateTest, ImportsWhatIsMissingAndNothingTwice) {
  WriteFile(Store, R"(<doc>
  <storelist type="paramlist"><elem><MTA>exim</MTA></elem></storelist>
  <storelist type="pathlist"><elem><aliases>/etc/aliases</aliases></elem><elem><exim-passwd>/etc/old.passwd</exim-passwd></elem>
    <elem><httpd.conf>/etc/old.conf</httpd.conf></elem></storelist>
  <data type="func" name="firewall.edit">
    <elem><name>a</name><name>b</name><sok>no</sok></elem>
    <elem><name>bad</name></elem>
  </data>
  <data type="func" name="brand"><elem/><elem/></data>
  <data type="email" name="email"><elem/></data>
  <data type="func" name="db.server.edit"><elem><name>old</name><type>mysql</type><host>127.0.0.1</host></elem></data>
  <data type="db" name="db_assign"><elem><name>shop</name><db_server_name>old</db_server_name></elem></data>
</doc>)");
  // The alias 'info' points to a virtuser and continues on an indented line. Both lines have to
  // go, or the rest would be read as part of the entry before it.
  Must(
      "echo x >/etc/old.conf; echo box >/etc/old.passwd; printf 'root: anna\\ninfo: virtuser_1,\\n  "
      "more\\npostmaster: "
      "root\\n' >/etc/aliases");
  const std::string servers = "<doc><elem><name>MySQL</name><type>mysql</type><host>localhost</host></elem></doc>";
  std::vector<std::string> requests;
  // Answers are used up in the order of the requests: the joined rule is accepted, 'bad' is
  // refused, 'brand' is unknown, then come the list of servers and the database.
  Import({"<doc><ok/></doc>", "<doc><error type='value' object='name'/></doc>",
          "<doc><error type='missed' object='function'><param name='object'>function</param><param "
          "name='value'>brand</param></error></doc>",
          servers, "<doc><ok/></doc>"},
         requests);
  // One 'brand' request for two elements: after the answer that there is no such function the
  // second isn't sent. No server is created, because the list has one of the same type and host,
  // and the database is tied to its name, 'MySQL', in place of 'old'.
  EXPECT_THAT(requests,
              ElementsAre(AllOf(HasSubstr("func=firewall.edit"), HasSubstr("name=a%2C%20b"), HasSubstr("sok=ok")),
                          HasSubstr("name=bad"), HasSubstr("func=brand"), HasSubstr("func=db.server"),
                          AllOf(HasSubstr("func=injection"), HasSubstr("elid=db%5Fassign"),
                                HasSubstr("db_server_name=MySQL"))));
  EXPECT_THAT(Errors(), AllOf(HasSubstr("\tError executing 'firewall.edit' with arg 'name'='bad'\n"),
                              HasSubstr("no function 'brand'")));
  // Four files are printed, but "box" appears once: after the import only one of the mailbox file
  // and its .bak has the line. The old Apache file is unchanged.
  EXPECT_EQ(Must("cat /etc/old.conf /etc/old.passwd /etc/old.passwd.panvera4.bak /etc/aliases"),
            "x\nbox\nroot: anna\npostmaster: root\n");

  // The panel works for a week, and the same command is given again.
  Must("echo new >/etc/old.passwd");
  // Three requests are left: the refused rule and both 'brand' elements, which the panel now
  // knows. The mailbox file has new contents by this time and must not be treated as an old one
  // again.
  Import({"<doc><error type='exists' object='name'/></doc>", "<doc><ok/></doc>", "<doc><ok/></doc>"}, requests);
  EXPECT_THAT(requests, ElementsAre(HasSubstr("name=bad"), HasSubstr("func=brand"), HasSubstr("func=brand")));
  EXPECT_EQ(Must("cat /etc/old.passwd"), "new\n");

  // A kill between the panel's answer and the note of it.
  WriteFile("var/panvera4data/done", "+1/1\n");
  // Without this the messages of the earlier runs would still be in the log, and 'bad' would be
  // found there.
  std::filesystem::remove("var/migrate_errors.log");
  // The first and the last request get the same answer, 'exists', yet only the one for 'db_assign'
  // may be logged as an error.
  Import({"<doc><error type='exists' object='name'/></doc>", "<doc><ok/></doc>", "<doc><ok/></doc>", servers,
          "<doc><error type='exists' object='name'/></doc>"},
         requests);
  EXPECT_THAT(Errors(), AllOf(Not(HasSubstr("'bad'")), HasSubstr("'db_assign'") /* this one is somebody else's */));
}

TEST_F(MigrateTest, SitesGetWhatTheNewServerHas) {
  WriteFile(Store, R"(<doc>
  <storelist type="pathlist"><elem><DefaultHomeDir>/srv/users</DefaultHomeDir></elem></storelist>
  <data type="db" name="users"><elem><name>anna</name><home>/home/anna</home></elem>
    <elem><name>eve</name><home>/var/www/eve/data</home></elem></data>
  <data type="func" name="sslcert.add"><elem><username>anna</username><crtname>bad</crtname></elem></data>
  <data type="db" name="webdomain">
    <elem><name>a</name><users_name>anna</users_name><ssl_cert>bad</ssl_cert><php_mode>php_mode_fcgi</php_mode></elem>
    <elem><name>b</name><users_name>anna</users_name><ssl_cert>good</ssl_cert><php_mode>php_mode_cgi</php_mode></elem>
    <elem><name>c</name><users_name>eve</users_name><php_mode>php_mode_mod</php_mode></elem></data>
  <data type="func" name="webreconfigure.restore"><elem/></data></doc>)");
  std::filesystem::create_directory("conf");
  // The block for /var/www/ is the pattern for the other homes. The lines x and y around it show
  // that nothing but the block is copied.
  WriteFile("conf/panvera.conf", "x\n<Directory /var/www/>\n\tRequire all granted\n</Directory>\ny\n");
  const auto answer = [](const std::string& call) -> std::string {
    // The modes on offer depend on the owner, whose name ends the call. Anna has cgi and
    // fcgi_apache, eve only cgi.
    if (call.starts_with("webdomain.edit"))
      return "<doc><slist name='php_mode'><msg>php_mode_cgi</msg>" +
             std::string(call.ends_with("anna") ? "<msg>php_mode_fcgi_apache</msg>" : "") + "</slist></doc>";
    if (call.starts_with("pathlist"))
      return "<doc><elem><apache-conf.d>" + std::filesystem::current_path().string() +
             "/conf</apache-conf.d></elem></doc>";
    return "<doc><ok/></doc>";
  };
  // The import of the certificate 'bad' is refused, so the site that names it must not ask for it
  // afterwards.
  const std::string asked = Asked("crtname=bad", answer);
  // Site a gets php_mode_fcgi_apache for the old php_mode_fcgi, and 'selfsigned' for the refused
  // certificate. Site b keeps both its values. Site c wanted php_mode_mod, which isn't offered to
  // eve, and falls back to php_mode_cgi with a message in the log.
  for (const char* part : {"name=a&php_mode=php_mode_fcgi_apache&ssl_cert=selfsigned&",
                           "name=b&php_mode=php_mode_cgi&ssl_cert=good&", "name=c&php_mode=php_mode_cgi&"})
    EXPECT_THAT(asked, HasSubstr(part));
  EXPECT_THAT(Errors(), AllOf(HasSubstr("'php_mode_mod'"), HasSubstr("certificate 'bad'")));
  // The default folder and anna's home each get a copy of the block. Eve lives under /var/www,
  // where the existing block already applies, so she gets none.
  EXPECT_EQ(ReadFile("conf/panvera-homes.conf"),
            "# Homes that were here before the panel. They have the same rules as those in /var/www.\n"
            "<Directory \"/srv/users/\">\n\tRequire all granted\n</Directory>\n"
            "<Directory \"/home/anna/\">\n\tRequire all granted\n</Directory>\n");
}

// Checks that 'finish' stops the old panel and its start-up entries but leaves alone what the
// administrator added, even inside the same folder.
TEST_F(MigrateTest, RetiresTheOldPanel) {
  // The daemon is a copy of sleep, started twice with different arguments to tell the processes
  // apart. The pauses make sure that the one with 300 is the older.
  Must(
      R"sh(printf '%s\n' '1 1 * * * /usr/local/panvera/sbin/rotate' '2 2 * * * /usr/local/panvera/mine' '3 3 * * * rotate' |
       crontab - && printf '#!/bin/sh\n/usr/local/panvera/sbin/webgated\n /usr/local/panvera/sbin/x\nmine' >/etc/rc.local && chmod 755 /etc/rc.local
       cp /bin/sleep /usr/local/panvera/sbin/webgated
       (setsid /usr/local/panvera/sbin/webgated 300 >/dev/null 2>&1 &); sleep 0.1
       (setsid /usr/local/panvera/sbin/webgated 301 >/dev/null 2>&1 &); sleep 0.1)sh");
  const auto run = Run("finish");
  EXPECT_EQ(run.code, 0) << run.text;
  EXPECT_EQ(Calls(), "exit\n");
  // Only the job that runs a program from the old panel's sbin goes. A script next to sbin and a
  // command that merely shares the name 'rotate' stay.
  EXPECT_EQ(Must("crontab -l"), "2 2 * * * /usr/local/panvera/mine\n3 3 * * * rotate\n");
  // The edited file keeps its mode 755, and the copy beside it still has all 4 lines. The panel's
  // binary ends with mode 600 and so can't be started any more.
  EXPECT_EQ(Must("cat /etc/rc.local; stat -c %a /etc/rc.local /usr/local/panvera/bin/panvera; grep -c . "
                 "/etc/rc.local.tvo5backup"),
            "#!/bin/sh\n /usr/local/panvera/sbin/x\nmine\n755\n600\n4\n");
  // The third field is the argument of sleep. The older process was ended and the younger lives
  // on, until the kill here cleans it up.
  EXPECT_EQ(Must("pgrep -a webgated | cut -d' ' -f3; kill $(pgrep webgated)"), "301\n");
}

}  // namespace
