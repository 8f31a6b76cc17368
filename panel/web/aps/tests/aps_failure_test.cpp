// An installation that is refused, or fails, leaves nothing behind.
#include "aps.h"

namespace {

using testing::HasSubstr;

// Each test takes State() once its own setup is done and compares it after the failures, so
// whatever a test changes in between has to be put back first.
class ApsFailure : public web::tests::ApsWithDatabase {
 protected:
  /// All that the wizard sends; later fields hold.
  static std::string Install(const std::string& fields, const std::string& application = "Blog") {
    std::string request = "aps.install sok=ok su=bob webdomain=a.example elid=feed/" + application + "/1.0";
    for (const char* field : {"type=mysql", "mysql_id=main", "name=--newdb--", "newname=second", "password=db-secret"})
      request += std::string(" requirements_my_blog_") + field;
    // The caller's fields come last so that they override the defaults: webdomain=b.example moves
    // the installation away from a.example.
    return request + " my_blog_admin_name=boss my_blog_admin_password=boss-secret my_blog_look=dark " + fields;
  }

  // Kept out of Install because one case below takes the existing user "old" instead.
  static inline const std::string NewUser =
      " requirements_my_blog_username=--newusr-- requirements_my_blog_newusername=second";
};

TEST_F(ApsFailure, AFailingScriptLeavesTheSiteAsItWasAndNoDatabase) {
  Enable();
  AddSite("b.example", Php);
  // These files give the failing installation something to overwrite; State() holds their
  // checksums, so a changed page or setting shows up.
  Put("b.example", "index.php", "The old page");
  Put("b.example", "config.php", "The old settings");
  Put("b.example", "images/a.jpg", "A photo");
  Must("db.edit sok=ok su=bob server=MySQL name=old username=old password=old-secret");
  EXPECT_THAT(Must("aps.install.settings su=bob elid=feed/Blog/1.0 sv_field=requirements_my_blog_username"
                   " requirements_my_blog_type=mysql requirements_my_blog_name=old requirements_my_blog_username=old"),
              HasSubstr("old-secret"));
  const std::string before = State();
  // In turn: new database and user in the site's root, the same in a new folder, a new database
  // for an existing user, and a new user for an existing database.
  for (const std::string& fields :
       {NewUser, NewUser + " path=new/blog", std::string("requirements_my_blog_username=old"),
        NewUser + " requirements_my_blog_name=old"}) {
    // The request itself is accepted, hence Must; the failure shows in the reply, which leads to
    // the list of problems.
    EXPECT_THAT(Must("-o xml " + Install("webdomain=b.example my_blog_title=fail " + fields)),
                HasSubstr("func=problems"))
        << fields;
    // What has come into a folder that was there is not the script's to lose.
    if (fields.find("path=") == std::string::npos) As("bob", "rm " + Root("b.example") + "/images/upload.php");
    EXPECT_EQ(State(), before) << fields;
  }
  EXPECT_THAT(Must("problems su=bob"), HasSubstr("script of \"Blog\" has failed"));
  // One line for each of the four cases, with nothing but asterisks where the two passwords would
  // stand.
  EXPECT_EQ(Sh("grep -c 'Gave up with [*]* and [*]*.' var/panvera.log"), "4\n");
  Must("db.delete su=bob 'elid=old->MySQL'");
}

TEST_F(ApsFailure, RefusesBeforeAnythingIsMade) {
  Enable();
  // Makes out/blog look like a path within the site although it leads to /etc.
  As("bob", "ln -s /etc " + Root("a.example") + "/out");
  const std::string before = State();
  const std::pair<const char*, const char*> cases[] = {{"path=../../..", "access(path)"},
                                                       {"path=out/blog", "access(path)"},
                                                       {"webdomain=eve.example owner=eve", "ERROR"},
                                                       {"my_blog_posts=51", "value(my_blog_posts)"},
                                                       {"my_blog_admin_password_confirm=other", "aps_confirm"},
                                                       {"service=other", "value(service)"}};
  for (const auto& [fields, error] : cases)
    EXPECT_THAT(Refusal(Install(NewUser + " " + fields)), HasSubstr(error)) << fields;
  // The feed puts nosuch in place of mysqli in this package, and Summary writes the key's colon as
  // a hyphen.
  EXPECT_THAT(Refusal(Install(NewUser, "Picky")), HasSubstr("php-extension: nosuch"));
  // The package would be copied there, as bob's.
  As("bob", "cd && mkdir -p aps_tmp && mv aps_tmp kept && ln -s /var/www/eve/data/www aps_tmp");
  EXPECT_THAT(Refusal(Install(NewUser)), HasSubstr("ERROR file"));
  EXPECT_EQ(Sh("find /var/www/eve -user bob"), "");
  As("bob", "cd && rm aps_tmp && mv kept aps_tmp");
  // The limit is set to the number of databases already assigned, so that one more is too many.
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_php_mode_fcgi_nginxfpm=on limit_db_users=3 limit_db=" +
       std::string("$(sqlite3 etc/panvera.db 'SELECT COUNT(*) FROM db_assign')"));
  EXPECT_THAT(Refusal(Install(NewUser)), HasSubstr("ERROR limit"));
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_php_mode_fcgi_nginxfpm=on limit_db_users=3 limit_db=3");
  EXPECT_EQ(State(), before);
  As("bob", "rm " + Root("a.example") + "/out");
}

}  // namespace
