/*
 * Gives the list cases their common ground: ListsOn is a fixture for one set-up of servers, which
 * grants rights once, makes sites with known files, fills their lists and checks the answers.
 * AddAll and ExpectAll belong together: the second expects just the entries and texts that Add and
 * AddAll have made.
 */
#pragma once
#include <web/tests/sites.h>

namespace web::tests {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

/// Sites with error pages, redirects and protected folders. They have CGI where there is an Apache, which then serves
/// them behind nginx too.
template <const Servers& servers>
class ListsOn : public SiteTest {
 protected:
  // Set-ups are told apart by their address, which works because the template takes a reference.
  static constexpr bool HasApache = &servers != &Nginx;
  static constexpr char Ann[] = "-u ann:ann-secret";

  static void SetUpTestSuite() {
    if (Serve(servers) && HasApache) Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  }

  static void Add(const std::string& site, const std::string& fields = "") {
    AddSite(site, (HasApache ? "cgi=on " : "") + fields);
    Put(site, "missing.html", "Our own notice");
    for (const char* file : {"closed/index.html", "closed/a.png"}) Put(site, file, "For members");
  }

  /// One of each, made by the owner.
  static void AddAll(const std::string& site) {
    Must("webdomain.error.edit sok=ok su=bob code=404 uri=missing.html plid=" + site);
    Must("webdomain.redirect.edit sok=ok su=bob status=301 path=/old/ url=http://new.example plid=" + site);
    Protect(site, "closed");
  }

  static void Protect(const std::string& site, const std::string& path) {
    // The path is quoted for the shell, as it may hold blanks.
    Must("webdomain.diraccess.add sok=ok su=bob name=ann passwd=ann-secret plid=" + site + " 'path=" + path + "'");
  }

  static void ExpectAll(const std::string& url) {
    SCOPED_TRACE(url);
    ASSERT_TRUE(Answers(url + "/closed/a.png", " 401 "));
    // A page and a picture, since nginx may serve pictures itself while Apache makes the pages.
    for (const char* path : {"/none", "/none.png"})
      EXPECT_THAT(Get(url + path), AllOf(HasSubstr(" 404 "), HasSubstr("Our own notice")));
    EXPECT_THAT(Get(url + "/old/a"), AllOf(HasSubstr(" 301 "), HasSubstr("Location: http://new.example/a\r"),
                                           HasSubstr("Cache-Control: max-age=3600\r")));
    // A wrong password must fail as well, also for a path that the server has to tidy first.
    for (const char* path : {"/closed/", "/closed/index.html", "//closed/./a.png"})
      EXPECT_THAT(Get(url + path, "--path-as-is -u ann:wrong"), HasSubstr(" 401 ")) << path;
    for (const char* path : {"/closed/", "/closed/a.png"}) EXPECT_THAT(Get(url + path, Ann), HasSubstr("For members"));
  }
};

}  // namespace web::tests
