/*
 * Tests the switch of HTTP/2 for all sites by the panel's requests, the tool itself and the sites'
 * files. The first test goes from on to off and back and compares whole texts, so that a stray
 * change shows too. The second kills the tool at several moments and counts the files.
 */
#include <web/tests/sites.h>

using Http2 = web::tests::SitesOn<web::tests::Nginx>;

TEST_F(Http2, AllSitesHaveItUntilAnAdministratorSwitchesItOff) {
  const std::string files = "cat /etc/nginx/vhosts/bob/* var/usrtmp/panvera/bob/nginx/*";
  const std::string shown = "sbin/axoctl -m panvera websettings";
  // The brackets keep the pattern from matching the shell that runs this command.
  const std::string ended = "! pgrep -f '[s]bin/websettings' && ";  // until then another change would be dropped
  Must("admin.edit sok=ok name=adam passwd=adam-secret");
  AddSite("fast.example", "secure=on");
  AddSite("rest.example", "secure=on ssl_port=8443");
  Must("webdomain.suspend elid=rest.example");
  EXPECT_TRUE(Answers("https://fast.example/", "HTTP/2 200", "--http2"));
  const std::string with = Sh(files);
  EXPECT_EQ(Sh(files + " | grep -c 'ssl http2;'"), "3\n");

  Must("websettings sok=ok http2=off su=adam");
  ASSERT_TRUE(Soon(ended + shown, "http2: off"));
  EXPECT_TRUE(Answers("https://fast.example/", "HTTP/1.1 200", "--http2"));
  Restart();
  EXPECT_TRUE(Soon(shown, "http2: off")) << "a new start leaves it so";
  const std::string without = Sh(files);
  Edit("fast.example", "");
  EXPECT_EQ(Sh(files), without);
  {
    // The tool's nginx test fails here, so its rollback must restore the files it has already
    // rewritten.
    const Broken broken(web::tests::Nginx);
    EXPECT_THAT(InPanel("sbin/websettings --http2 on").text, testing::HasSubstr("Nonsense"));
    EXPECT_EQ(Sh(files), without);
  }

  Must("websettings sok=ok http2=on");
  ASSERT_TRUE(Soon(ended + shown, "http2: on"));
  EXPECT_EQ(Sh(files), with);
}

TEST_F(Http2, AKillCostsNoSiteItsFile) {
  // None of these lines has the word yet, so a run has all 2000 files to replace.
  Sh("mkdir /srv/sites; for i in $(seq 2000); do echo 'listen 192.0.2.1:443 ssl;' >/srv/sites/$i; echo $i /srv/sites/$i; "
     "done >var/nginx_http2_configs");
  for (const char* seconds : {"0.03", "0.05", "0.07", "0.09", "0.11"}) {
    InPanel(std::string("timeout -s KILL ") + seconds + " sbin/websettings --http2 on");
    EXPECT_EQ(Sh("ls /srv/sites | wc -l"), "2000\n") << seconds;
  }
}
