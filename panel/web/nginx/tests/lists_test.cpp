#include <web/tests/lists.h>

using Lists = web::tests::ListsOn<web::tests::Nginx>;

#include <web/tests/list_cases.h>

namespace web::tests {

TEST_F(Lists, AProtectedFolderWhoseDeletionIsKilledLetsItsUsersInOrIsGone) {
  const std::string url = "http://killed.example/closed/", files = "ls -A /var/lib/panvera-passwords 2>/dev/null; true";
  Add("killed.example");
  const std::string before = Sh(files);
  Protect("killed.example", "closed");
  ASSERT_TRUE(Answers(url, "For members", Ann));
  // The server's test comes last, when the passwords have been set aside.
  Sh("echo 'path nginx-configtest touch /tmp/testing; kill -9 $(cat var/panvera.pid)' >>etc/panvera.conf");
  Restart();
  EXPECT_NE(Call("webdomain.diraccess.delete elid=/closed plid=killed.example").code, 0);
  Sh("test -e /tmp/testing && sed -i /nginx-configtest/d etc/panvera.conf && rm -f var/panvera.pid");
  Restart();
  EXPECT_THAT(Must("webdomain.diraccess elid=killed.example"), HasSubstr("/closed"));
  EXPECT_THAT(Get(url), HasSubstr(" 401 "));
  EXPECT_THAT(Get(url, Ann), HasSubstr("For members"));
  Must("webdomain.diraccess.delete elid=/closed plid=killed.example");
  EXPECT_EQ(Sh(files), before);
}

// Strangers may be able to upload a page, and a page may let its visitor say what it includes.
TEST_F(Lists, OnlyPagesInsideAProtectedFolderIncludeItsFiles) {
  Add("part.example", "secure=on");
  for (const std::string page : {"page.shtml", "closed/page.shtml"})
    Put("part.example", page, "[<!--#include virtual=\"/closed/a.png\" --><!--#include virtual=\"$arg_part\" -->]"
        "<!--#include file=\"./open.txt\" --><!--#include virtual=\"//closed/a.png\" -->"
        "<!--#include virtual=\"/./closed/a.png\" --><!--#include virtual=\"/././closed/a.png\" -->");
  Put("part.example", "open.txt", "For everybody");
  Put("part.example", "comments.html", "<!--#include file=\"open.txt\" -->");
  Protect("part.example", "closed");
  Protect("part.example", "a part.2/" + std::string(100, 'x'));
  for (const std::string site : {"http://part.example/", "https://part.example/"}) {
    EXPECT_THAT(Get(site + "page.shtml?part=/closed/", Ann),
                AllOf(HasSubstr("]For everybody"), Not(HasSubstr("For members"))));
    EXPECT_THAT(Get(site + "closed/page.shtml?part=/closed/", Ann), HasSubstr("[For membersFor members]"));
  }
  EXPECT_THAT(Get("http://part.example/comments.html"), HasSubstr("<!--#include"));
  EXPECT_EQ(InPanel("grep crit /var/www/httpd-logs/part.example.error.log").text, "");
}

// nginx has the keys of all sites there, and what their visitors send.
TEST_F(Lists, NoPagesRegularExpressionShowsTheServersMemory) {
  Add("match.example");
  Put("match.example", "page.shtml",
      R"(<!--#set var="a" value="aaaa" --><!--#if expr="$a = /(?=(?1))(?(DEFINE)(a+\K))/" -->)"
      R"(<!--#echo var="0" encoding="none" --><!--#endif -->[end])");
  EXPECT_THAT(Get("http://match.example/page.shtml"), HasSubstr("[end]"));
}

// The first order of a certificate brings a location for all sites, and nginx takes each name once.
TEST_F(Lists, NoProtectedFolderStandsInTheWayOfWhatTheServerAddsLater) {
  Add("early.example");
  Sh("rm -f /etc/nginx/vhosts-includes/letsencrypt.conf");
  for (const std::string folder : {".well-known/acme-challenge", "awstatsicons"})
    EXPECT_THAT(Call("-o xml webdomain.diraccess.edit sok=ok mode=manual plid=early.example path=" + folder).text,
                HasSubstr("site_servers_folder"));
  Must("letsencrypt_setaliases");
  Sh("nginx -t 2>&1");
}

}  // namespace web::tests
