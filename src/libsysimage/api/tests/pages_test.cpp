/*
 * Sends requests to a small panel and checks the XML it answers with and the files it leaves on
 * disk. ann acts as administrator, bob and eve as plain users who must not get at each other's
 * recipes. The suite is set up once, with one config and one web server for its tests. The last
 * test takes the recipe folder out of that config and nothing here puts it back, so tests that
 * need recipes belong before it.
 */
#include <core/tests/corekit.h>
#include <kit/testkit.h>

#include <filesystem>

// The pages in a small panel, with a repository of templates and an archive of recipes on a web server beside it.
namespace {

using namespace corekit;
using testkit::ReadFile;
using testkit::WriteFile;

// Two indexes differ in nothing but the time, so a later one can only make the template newer. The
// tags stand out of order on purpose of the test below, which expects them sorted.
std::string Index(const std::string& time) {
  return "<doc><elem><osname>Debian-12</osname><type>linux</type><filename>d12.tar.gz</filename><utcmtime>" + time +
         "</utcmtime><tags>linux, debian</tags><macro/><support><elem version=\"1.0\">trial</elem></support>"
         "<description lang=\"en\">Debian</description></elem></doc>";
}

std::string Recipe(const std::string& name) {
  return "#!/bin/sh\n# metadata_begin\n# recipe: " + name + "\n# revision: 1\n# metadata_end\necho " + name + "\n";
}

struct TemplatePages : CoreTest {
  static void SetUpTestSuite() {
    namespace fs = std::filesystem;
    Install(testkit::PanelDir(), testkit::SourceDir());
    // The programs are links to one launcher. An existing link is left alone, since create_symlink
    // throws when the name is taken.
    for (const char* program : {"imgdeploy", "jobrunner", "axoctl"})
      if (!fs::exists(std::string("sbin/") + program))
        fs::create_symlink("../bin/launcher", std::string("sbin/") + program);
    for (const auto& file : fs::directory_iterator(testkit::SourceDir() + "/src/libsysimage/api/pages"))
      fs::copy(file, "etc/xml/");
    WriteFile("etc/xml/with_templates.xml", "<axodata><library name=\"libsysimage-api\"/></axodata>");
    const std::string here = testkit::WorkDir();
    // The first address is that of the folder in which metadata.xml lies, the second that of the
    // archive itself.
    WriteFile("etc/trial.conf", "path ostemplatedir " + here + "/templates\npath recipedir " + here +
                                    "/recipes\nOsTemplatesURL http://127.0.0.1:8000\n"
                                    "path RecipesURL http://127.0.0.1:8000/recipes.tar.gz\nOption UserRecipes\n");
    WriteFile("web/metadata.xml", Index("2026-01-02 03:04:05"));
    WriteFile("image/metainfo.xml", "<doc><macros><elem name=\"size\">5</elem></macros></doc>");
    WriteFile("archive/hello", Recipe("hello"));
    // Packing with -C puts the files at the top of each archive, without the folder "image" or
    // "archive" in their paths.
    testkit::Shell(
        "mkdir -p templates recipes && tar -czf web/d12.tar.gz -C image . && tar -czf web/recipes.tar.gz -C archive .");
    testkit::SystemTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    // Up to 300 tries, 0.1 seconds apart, give the server about half a minute to open its port.
    // The panel starts only after that, so its first fetch finds the server.
    system().Run(
        "{ setsid python3 -m http.server -d web 8000 >web.out 2>&1 & }; for i in $(seq 300); do "
        "bash -c ': </dev/tcp/127.0.0.1/8000' 2>/dev/null && break; sleep 0.1; done");
    Start();
  }

  const Browser ann{"ann", "ann's word"}, bob{"bob", "bob's:word"}, eve{"eve", "eve's word"};
};

TEST_F(TemplatePages, InstallATemplateAndUpdateItOnce) {
  const std::string id = "Veltrano__Debian-12";
  const auto state = [&](const std::string& name) { return Text(ann.Ask("func=quimbar"), "/doc/elem/" + name); };
  // An installation runs on after its request is answered. This asks up to 200 times, 0.1 seconds
  // apart, and then simply returns; a job that takes longer is noticed by the check that follows.
  const auto wait = [&] {
    for (int i = 0; i < 200 && state("installing") != "off"; ++i) usleep(100000);
  };
  EXPECT_EQ(Error(bob.Ask("func=quimbar")), "access function");
  EXPECT_EQ(Error(ann.Ask("func=quimbar.fetch")), "");
  EXPECT_EQ(state("id") + " " + state("installed"), id + " off");
  EXPECT_EQ(Error(ann.Ask("func=quimbar.install&elid=" + id)), "");
  wait();
  EXPECT_EQ(state("installed"), "on");
  EXPECT_EQ(state("tags"), "debian,linux");

  EXPECT_EQ(Error(ann.Ask("func=quimbar.edit&sok=ok&autoupdate=on&restrict=off&elid=" + id)), "");
  EXPECT_EQ(state("autoupdate") + state("restrict"), "onoff");
  // The time of this file tells whether an installation took place: the same time means that
  // nothing was unpacked again.
  const auto installed = [&] { return std::filesystem::last_write_time("templates/" + id + "/metainfo.xml"); };
  const auto first = installed();
  ann.Ask("func=quimbar.updateall");
  wait();
  EXPECT_EQ(installed(), first) << "nothing is newer";
  // A later time in the index is all that makes the template newer, and the panel learns of it
  // only through the fetch, which therefore comes before updateall.
  WriteFile("web/metadata.xml", Index("2026-02-02 03:04:05"));
  ann.Ask("func=quimbar.fetch");
  ann.Ask("func=quimbar.updateall");
  wait();
  const auto second = installed();
  EXPECT_NE(second, first);
  EXPECT_EQ(state("autoupdate"), "on");
  // A second round must find nothing to do. Were the new time not remembered with the template,
  // each updateall would install it again.
  ann.Ask("func=quimbar.updateall");
  wait();
  EXPECT_EQ(installed(), second);

  // Ids that lead out of the folder must not reach a file: ".." is refused as an id, "../recipes"
  // when it is to be deleted.
  EXPECT_EQ(Error(ann.Ask("func=quimbar.edit&elid=..")), "elid ..");
  EXPECT_EQ(Error(ann.Ask("func=quimbar.delete&elid=..%2Frecipes")), "access file");
  EXPECT_EQ(Error(ann.Ask("func=quimbar.delete&elid=" + id)), "");
  EXPECT_EQ(state("installed"), "off");
}

TEST_F(TemplatePages, KeepRepositories) {
  // Both lists have to pass the same cases, as they share the handling of repositories.
  for (const std::string list : {"quimbar", "recipeaxo"}) {
    const auto save = [&](const std::string& params) {
      return Error(ann.Ask("func=" + list + ".repo.edit&sok=ok&" + params));
    };
    const std::string address = "&location=http://127.0.0.1:8000/none";
    // Decoded, these are "../../x", ".." and "a/b", names that would lead to another folder. They
    // are refused as names, before the location, which doesn't exist either, is tried.
    for (const char* name : {"..%2F..%2Fx", "..", "a%2Fb"})
      EXPECT_EQ(save("name=" + std::string(name) + address), "value name");
    // With an id the request changes an entry instead of adding one, so an unknown id is the error
    // and no name is checked.
    EXPECT_EQ(save("elid=..%2Fx" + address), "value elid");
    // The name is good this time, so the fetch is reached and fails. The error has the type
    // "quimbar" for both lists.
    EXPECT_EQ(save("name=other" + address), "quimbar bad_location");
    EXPECT_EQ(Texts(ann.Ask("func=" + list + ".repo"), "/doc/elem/name"), "Veltrano") << "a failed one isn't kept";
  }
  // Two underscores part the repository from the rest in an id such as "#local__recipe_1", so a
  // repository of recipes can't have them in its own name.
  EXPECT_EQ(Error(ann.Ask("func=recipeaxo.repo.edit&sok=ok&name=a__b&location=x")), "value name");
}

TEST_F(TemplatePages, RecipesBelongToTheirWriters) {
  // `more` holds what varies: "filename" for the file to write, "filename_old" and "elid" for the
  // recipe that is being changed.
  const auto save = [](const Browser& who, const std::string& name, const std::string& more) {
    return Error(who.Ask("func=recipeaxo.edit&sok=ok&" + Query({{"fdata", Recipe(name)}}) + more));
  };
  const auto names = [](const Browser& who) { return Texts(who.Ask("func=recipeaxo"), "/doc/elem/name"); };
  EXPECT_EQ(Error(ann.Ask("func=recipeaxo.update")), "");
  EXPECT_EQ(save(bob, "his", ""), "");
  EXPECT_EQ(save(ann, "ours", "&filename=ours.sh"), "");
  // The name inside the recipe has to be unique here; another file name doesn't help.
  EXPECT_EQ(save(ann, "ours", "&filename=twice.sh"), "exists recipe");
  // bob gets his own recipe besides the one from the archive, eve only the latter, and bob's is
  // missing even from the administrator's list.
  EXPECT_EQ(names(bob), "his|hello");
  EXPECT_EQ(names(eve), "hello");
  EXPECT_EQ(names(ann), "ours|hello");

  // bob gave no file name, so his recipe was stored as recipe_1. The "%23" is an encoded "#".
  const std::string his = "%23local__recipe_1";
  EXPECT_EQ(Error(eve.Ask("func=recipeaxo.edit&elid=" + his)), "access recipe");
  EXPECT_EQ(save(eve, "hers", "&filename_old=recipe_1&elid=" + his), "access recipe");
  // Here only the old file name is sent, without an id: it must be checked as well, or eve could
  // write over a recipe by naming its file.
  EXPECT_EQ(save(eve, "hers", "&filename_old=ours.sh"), "access recipe");
  EXPECT_EQ(Error(eve.Ask("func=recipeaxo.delete&elid=" + his)), "access function");
  EXPECT_EQ(Error(eve.Ask("func=recipeaxo.props&elid=" + his)), "access function");
  EXPECT_EQ(save(bob, "his_own", "&filename_old=recipe_1&elid=" + his), "");
  // The recipe has a new name but stays in its file, as no other file name was asked for.
  EXPECT_EQ(ReadFile("recipes/local/recipe_1"), Recipe("his_own"));

  // Saved without leaving the form: a refusal shows there and leaves the recipe as it was.
  const auto apply = [&](const std::string& text, const std::string& digest = {}) {
    return bob.Ask("func=recipeaxo.edit&sv_field=apply&filename_old=recipe_1&elid=" + his + "&" +
                   Query({{"fdata", text}, {"digest", digest}}));
  };
  EXPECT_EQ(Text(apply("no header"), "/doc/saveerror"), "saveerror_other");
  EXPECT_EQ(ReadFile("recipes/local/recipe_1"), Recipe("his_own"));
  EXPECT_EQ(Text(apply(Recipe("his_own")), "/doc/filename_old"), "recipe_1");
  // A digest that doesn't fit the stored text means that the recipe changed after the form was
  // opened. The calls above send an empty digest and aren't held back by it.
  EXPECT_EQ(Text(apply(Recipe("other"), "of another text"), "/doc/saveerror"), "saveerror_changed");
  // The session is bob's own and valid, so the refusal can only come from the header that names
  // another site. The list below shows that "planted" wasn't stored.
  EXPECT_EQ(Error(Ask("func=recipeaxo.edit&sv_field=apply&" + Query({{"fdata", Recipe("planted")}}),
                      {{"HTTP_COOKIE", "trialses5=" + bob.Id()}, {"HTTP_SEC_FETCH_SITE", "cross-site"}})),
            "access site");
  EXPECT_EQ(names(bob), "his_own|hello");

  // Its access goes with a recipe that gets another name.
  EXPECT_EQ(Error(ann.Ask("func=recipeaxo.props&sok=ok&access=admin&elid=%23local__ours.sh")), "");
  // The recipe keeps its name and moves to another file: "ours" isn't reported as existing, the
  // old file goes, and the access set a moment ago is found under the new id.
  EXPECT_EQ(save(ann, "ours", "&filename=new.bat&filename_old=ours.sh&encoding=WINDOWS-1251&elid=%23local__ours.sh"),
            "");
  EXPECT_FALSE(std::filesystem::exists("recipes/local/ours.sh"));
  EXPECT_EQ(Text(ann.Ask("func=recipeaxo.props&elid=%23local__new.bat"), "/doc/access"), "admin");
  // The new file has CRLF line ends. Its text is plain ASCII, which WINDOWS-1251 writes with the
  // same bytes, so nothing else differs.
  EXPECT_EQ(ReadFile("recipes/local/new.bat"), str::Replace(Recipe("ours"), "\n", "\r\n"));
  EXPECT_EQ(save(ann, "x", "&filename=..%2Fx"), "value filename");
  EXPECT_EQ(Error(bob.Ask("func=recipeaxo.delete&elid=" + his)), "");
  EXPECT_EQ(names(bob), "hello");
}

// Without it they could only fail, in the menu and every night.
TEST_F(TemplatePages, AreThereForWhatHasAFolder) {
  testkit::Shell("sed -i /recipedir/d etc/trial.conf");
  Restart();
  EXPECT_EQ(Error(ann.Ask("func=quimbar")), "");
  // The function is missing altogether, which is another error than the "access function" a user
  // without rights gets.
  EXPECT_EQ(Error(ann.Ask("func=recipeaxo")), "missed function");
}

}  // namespace
