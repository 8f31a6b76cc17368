/*
 * Checks apache::Conf against a file named site: one sample is read field by field, an empty file
 * is filled through the data sets and compared as text, and bad values and an unclosed section
 * must throw. Post writes to the file, which is why the tests can read the result back directly;
 * TearDown rolls the job back after each test.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>
#include <tvoapi/tvoapi.h>
#include <web/httpdtools/conf.h>

using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

// Several lines here are traps: a ServerName in a comment and one as an argument must not be taken
// for the host's, servername in lower case must, and the ServerAlias goes on in the next line. The
// Location holds directives that don't belong to the host, and the Alias inside the host must not
// appear as a top-level one.
const std::string Site = R"(User apache
<VirtualHost 192.0.2.1:80 [2001:db8::1]:80>
	# ServerName comment.example
	servername a.example
	Unknown ServerName argument.example
	ServerAlias b.example  c.example \
d.example
	ErrorDocument 404 "/faq#missing"
	Redirect 301 "/old page" "http://a.example/#new"
	Redirect /short http://b.example/
	Redirect gone /gone
	<Location /inner>
		<If "%{HTTP_HOST} == 'x'">
			ErrorDocument 500 /inner
		</If>
		AddDefaultCharset koi8-r
	</Location>
	Alias /in /host
	SuexecUserGroup bob bob
</VirtualHost>
<VirtualHost 192.0.2.1:443>
	ServerName a.example
	SSLEngine on
	<IfModule headers_module>
		<IfModule other_module>
		</IfModule>
		Header always set Strict-Transport-Security "max-age=1; preload"
	</IfModule>
</VirtualHost>
<Directory "/var/www/a">
	Options +Includes -ExecCGI
	AddHandler cgi-script .cgi .pl
</Directory>
)";

class ConfTest : public testing::Test {
 protected:
  ConfRef Open(const std::string& text) {
    WriteFile("site", text);
    return apache::Conf::Config("site", false);
  }
  void SetUp() override { tvo_api::SetAxoName("panvera"); }
  void TearDown() override { axo_job::Rollback(); }
};

}  // namespace

TEST_F(ConfTest, ReadsASiteAsApacheDoes) {
  const auto file = Open(Site);
  const auto host = file.Get<apache::Host>();
  ASSERT_TRUE(host->Find("a.example"));
  EXPECT_THAT(host->bind_list.List(), testing::ElementsAre("192.0.2.1:80", "[2001:db8::1]:80"));
  EXPECT_EQ(host->AssignUserID.Str(), "bob bob");
  // The key is the whole value: the double blank stays, and the continued line is joined with one
  // blank.
  EXPECT_TRUE(host->ServerAlias.Find("b.example  c.example d.example"));
  ASSERT_TRUE(host->ErrorDocument.Find("404"));
  EXPECT_EQ(apache::Unquote(host->ErrorDocument.url.Str()), "/faq#missing");
  EXPECT_FALSE(host->ErrorDocument.Find("500")) << "it belongs to a location";
  EXPECT_EQ(host->AddDefaultCharset.Str(), "");

  std::string redirects;
  auto& redirect = host->Redirect;
  for (redirect.First(); !redirect.Eof(); redirect.Next())
    redirects += redirect.status.Str() + "|" + redirect.path.Str() + "|" + redirect.url.Str() + "\n";
  EXPECT_EQ(redirects, "301|\"/old page\"|\"http://a.example/#new\"\n|/short|http://b.example/\ngone|/gone|\n");

  ASSERT_TRUE(host->Find("a.example ssl"));
  // The empty IfModule inside must not end the outer one, or the Header after it would be lost.
  ASSERT_TRUE(host->IfModule.Find("headers_module") && host->IfModule.Header.Find("always"));
  EXPECT_EQ(host->IfModule.Header.val.Str(), "\"max-age=1; preload\"");

  const auto directory = file.Get<apache::Directory>();
  ASSERT_TRUE(directory->Find("\"/var/www/a\"") && directory->AddHandler.Find("cgi-script"));
  EXPECT_TRUE(directory->Options.Has("+Includes"));
  EXPECT_EQ(directory->AddHandler.ext.Str(), ".cgi .pl");
  EXPECT_TRUE(file.Get<TopDataSet<apache::ApacheTop>>()->Find("User"));
  EXPECT_FALSE(file.Get<apache::Alias>()->First()) << "the only one belongs to a host";
}

TEST_F(ConfTest, WritesNewSections) {
  const auto file = Open("");
  const auto host = file.Get<apache::Host>();
  host->Create("a.example ssl");
  host->bind_list = {"192.0.2.1:443", "192.0.2.2:443"};
  host->Post();
  host->ServerAlias.Add("b.example c.example");
  host->SetEnvIf.Set("Host", "^b", "B=0");
  host->SetEnvIf.Set("Host", "^c", "C=1");
  // Variable and condition match the first call, so B=0 turns into B=1 in its place above ^c, and
  // no third line comes.
  host->SetEnvIf.Set("Host", "^b", "B=1");
  host->Redirect.Create("/a");
  host->Redirect.url.Set("/b");
  host->Redirect.status.Set("302");
  host->Redirect.Post();
  host->IfModule.Create("headers_module");
  host->IfModule.Post();
  host->IfModule.Header.Set("always", "set", "A", "1");
  host->IfModule.Header.Set("always", "set", "B", "2");

  const auto directory = file.Get<apache::Directory>();
  directory->Create("/var/www");
  directory->Require.Set("user bob");
  directory->Post();
  directory->php_admin_value.Set("open_basedir", "/a");
  directory->php_admin_value.Set("open_basedir", "/b");
  directory->php_admin_flag.Set("engine", "on");
  directory->FilesMatch.Create("\\.php$");
  directory->FilesMatch.SetHandler.Set("fcgid-script");
  directory->FilesMatch.Post();

  // The comparison is exact, down to the tabs: the php_admin lines have two even though they stand
  // directly in the Directory.
  EXPECT_EQ(ReadFile("site"), R"(<VirtualHost 192.0.2.1:443 192.0.2.2:443>
	ServerName a.example
	SSLEngine on
	ServerAlias b.example c.example
	SetEnvIf Host ^b B=1
	SetEnvIf Host ^c C=1
	Redirect 302 /a /b
	<IfModule headers_module>
		Header always set A 1
		Header always set B 2
	</IfModule>
</VirtualHost>
<Directory /var/www>
	Require user bob
		php_admin_value open_basedir "/b"
		php_admin_flag engine on
	<FilesMatch \.php$>
		SetHandler fcgid-script
	</FilesMatch>
</Directory>
)");
}

TEST_F(ConfTest, ChangesOnlyWhatIsAskedAndNoValueBecomesADirective) {
  const auto host = Open(Site).Get<apache::Host>();
  host->Assert("a.example");
  // Written as they are, these would add a directive, close the host, open a section, or join the
  // next line to this one by the backslash at the end.
  for (const char* value : {"a@b\nInclude /etc/shadow", "a@b\n</VirtualHost>", "a@b\n<Location />", "a@b \\"}) {
    host->ServerAdmin.Set(value);
    EXPECT_NE(Caught([&] { host->Post(); }), "nothing") << value;
  }
  host->Assert("a.example");
  host->Redirect.Assert("/short");
  host->Redirect.status.Set("302");
  host->Redirect.Post();
  EXPECT_EQ(ReadFile("site"), str::Replace(Site, "Redirect /short", "Redirect 302 /short"));
}

TEST_F(ConfTest, ASectionWithoutItsEndIsAnError) {
  // Skip counts tags without comparing their names, so the closing VirtualHost tag ends the
  // Location, and the host then runs out of lines.
  EXPECT_EQ(Caught([&] { Open("<VirtualHost *>\n<Location />\n</VirtualHost>\n").Get<apache::Host>()->First(); }),
            "web open_section");
}
