/*
 * Checks what sites add to the file manager and to the user forms: the mark on folders that can be
 * protected, the form that sets a password, and the list of character sets. The tests share the
 * two sites and the folders that the suite sets up once, one site lying inside the other.
 */
#include <gmock/gmock.h>
#include <libaxo/axoxml.h>
#include <web/tests/sites.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class SiteFiles : public web::tests::SiteTest {
 protected:
  // The folder a.example2 belongs to no site but begins with a site's name, so comparing paths as
  // mere text would take it for part of a.example.
  static void SetUpTestSuite() {
    if (!Serve(web::tests::Nginx)) return;
    AddSite("a.example");
    AddSite("inner.example", "home=www/a.example/inner");
    As("bob", "cd ~/www && mkdir a.example2 a.example2/sub a.example/sub a.example/inner/sub");
  }

  // Each marked name is followed by a semicolon, so two marked folders give "inner;sub;" and none
  // gives an empty string.
  static std::string Marked(const std::string& request) {
    std::string names;
    const axo_xml::XmlString list(Must("-o xml file " + request));
    for (const auto& name : list.GetNodes("/doc/elem[diraccess_action='on']/name")) names += name.Str() + ";";
    return names;
  }
};

TEST_F(SiteFiles, OnlyFoldersOfASiteCanBeProtected) {
  EXPECT_EQ(Marked("su=bob elid=www"), "a.example;");
  EXPECT_EQ(Marked("path=" + Root("a.example")), "inner;sub;");
  EXPECT_EQ(Marked("su=bob plid=/www elid=a.example2"), "");
  EXPECT_THAT(Must("-o xml file out=devel su=bob elid=www"), HasSubstr("file.diraccess"));
  EXPECT_THAT(Must("-o xml file out=devel su=bob"), Not(HasSubstr("file.diraccess")));

  const std::string form = "file.diraccess su=bob plid=/www elid=";
  EXPECT_THAT(Must(form + "a.example"), AllOf(HasSubstr("webdomain: a.example\n"), HasSubstr("path: /\n")));
  // The innermost site wins: the folder is /sub of inner.example, not /inner/sub of a.example.
  EXPECT_THAT(Must(form + "a.example/inner/sub"), AllOf(HasSubstr(": inner.example\n"), HasSubstr("path: /sub\n")));
  EXPECT_THAT(Call(form + "a.example2").text, HasSubstr("none of your sites"));
}

TEST_F(SiteFiles, AFolderGetsItsPasswordAndThenAnotherUser) {
  // The password has characters that mean something in a query, and a space; a wrong decoding
  // would show as a failed login below.
  const std::string save = "file.diraccess sok=ok webdomain=a.example path=/sub 'passwd=a&b=%c secret'";
  Put("a.example", "sub/index.html", "For members");
  EXPECT_THAT(Call(save + " su=eve name=eve").text, HasSubstr("isn't yours"));
  Must(save + " su=bob name=ann plid=/www/a.example elid=sub");
  // Saving for sam adds him beside ann: the loop below logs in as both.
  Must(save + " su=bob name=sam");
  ASSERT_TRUE(Answers("http://a.example/sub/", " 401 "));
  for (const std::string name : {"ann", "sam"})
    EXPECT_THAT(Get("http://a.example/sub/", "-u '" + name + ":a&b=%c secret'"), HasSubstr("For members")) << name;
}

TEST_F(SiteFiles, AUsersFormOffersTheServersCharacterSets) {
  // The file has an empty line and names in small letters, while the form is expected to show
  // KOI8-R.
  Sh("printf 'utf-8\\n\\nkoi8-r\\n' >etc/charset");
  for (const std::string form : {"user.edit elid=bob", "preset.edit"})
    EXPECT_THAT(Must("-o xml " + form + " out=devel"),
                AllOf(HasSubstr("<slist name=\"limit_charset\""), HasSubstr(">KOI8-R<")));
}

}  // namespace
