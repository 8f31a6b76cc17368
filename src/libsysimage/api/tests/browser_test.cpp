/*
 * Drives the whole panel through a browser, first as an administrator and then as the user bob,
 * with a web server that the suite's setup starts. The single test is one long path on which later
 * steps need the earlier ones: repositories are added, a template is installed and its macro
 * changed, the administrator writes a recipe and restricts it, and bob writes his own. The file
 * name recipe_2 near the end depends on that order as well.
 */
#include <kit/browser.h>
#include <kit/panel.h>

namespace {

using testing::HasSubstr;
using testing::Not;

// The name in the metadata block is what the lists show and what the test looks for there.
std::string Recipe(const std::string& name) {
  return "#!/bin/sh\n# metadata_begin\n# recipe: " + name + "\n# revision: 1\n# metadata_end\necho " + name + "\n";
}

/// The whole panel, with a repository of templates and one of recipes on a web server beside it.
struct TemplatesInTheBrowser : testkit::PanelTest {
  static void SetUpTestSuite() {
    if (!Host({})) return;
    // One archive holds a metainfo.xml with the macro "size" at 5, the other the recipe "various";
    // metadata.xml describes the first. The "cd -" has to come before the last printf, because the
    // config's path is relative to the directory the shell started in.
    const auto ready = InPanel(R"(mkdir -p /srv/site /srv/image /srv/archive /srv/templates /srv/recipes && cd /srv &&
      echo '<doc><macro><elem name="size">5</elem></macro></doc>' >image/metainfo.xml && tar -czf site/d12.tar.gz -C image . &&
      echo '<doc><elem><osname>Debian-12</osname><type>linux</type><filename>d12.tar.gz</filename><macro/>
        <utcmtime>2026-01-02 03:04:05</utcmtime><support><elem version="5.0">panvera</elem></support></elem></doc>' \
        >site/metadata.xml &&
      printf '#!/bin/sh\n# metadata_begin\n# recipe: various\n# revision: 1\n# metadata_end\n' >archive/various &&
      tar -czf site/recipes.tar.gz -C archive . && { setsid python3 -m http.server -d site 8000 >web.log 2>&1 & } && cd - &&
      printf '%s\n' 'path ostemplatedir /srv/templates' 'path recipedir /srv/recipes' 'Option UserRecipes' >>etc/panvera.conf)");
    ASSERT_EQ(ready.code, 0) << ready.text;
    // The server runs in the background, so the shell returns before it listens. Its first answer
    // is awaited here.
    ASSERT_TRUE(Soon("curl -s 127.0.0.1:8000/metadata.xml"));
    Restart();
    AddUser("bob");
  }
};

TEST_F(TemplatesInTheBrowser, ATemplateIsInstalledAndRecipesAreWritten) {
  testkit::Browser browser(system());
  const auto open = [&](const std::string& func) { browser.Open(PanelUrl + "?func=" + func); };
  LogIn(browser, "root");
  // Nothing is there at first, not even a place where templates come from.
  const auto add_repository = [&](const std::string& list, const std::string& address) {
    browser.Press("nav a[href='?func=" + list + "']");
    browser.Press(".toolbar button.do-repo");
    browser.Press(".toolbar button.new");
    browser.Type("[name=name]", "central");
    browser.Type("[name=location]", address);
    browser.Press("form.sheet button.main");
    // Opens the entry just added and saves it unchanged. Its own location must not count as taken
    // by another.
    browser.Press("tbody a");
    browser.Press("form.sheet button.main");  // its name stays
    EXPECT_THAT(browser.Text("tbody"), HasSubstr(address));
    browser.Press(".toolbar .back");
  };
  add_repository("recipeaxo", "http://127.0.0.1:8000/recipes.tar.gz");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("various"));
  add_repository("quimbar", "http://127.0.0.1:8000");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("Debian-12"));
  browser.Press(".toolbar button.do-installtemplate");
  browser.Press("form.sheet button.main");
  // The installation goes on after the form has closed, so the list is asked until it shows the
  // template as installed; only then can its macros be opened.
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera -o xml quimbar", "<installed>on"));
  open("quimbar");
  browser.Tick("tbody input[name=elid]");
  browser.Press(".toolbar button.do-macros");
  browser.Press("tbody a");
  // The archive gives the macro the value 5, so 7 in the list shows that the form's value was
  // kept.
  browser.Type("[name=value]", "7");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("7"));

  // An administrator's recipe is for everybody until he says otherwise.
  const auto write = [&](const std::string& name) {
    open("recipeaxo");
    browser.Press(".toolbar button.new");
    browser.Type("[name=fdata]", Recipe(name));
    browser.Press("form.sheet button.main");
    EXPECT_THAT(browser.Text("tbody"), HasSubstr(name));
  };
  write("ours");
  browser.Tick("tbody input[name=elid]");
  browser.Press(".toolbar button.do-props");
  // This counts again further down, where bob must not find "ours" in his list.
  browser.Type("[name=access]", "admin");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody tr"), HasSubstr("Administrators"));
  EXPECT_EQ(browser.Errors(), "");

  LogIn(browser, "bob");
  EXPECT_FALSE(browser.Has("nav a[href='?func=quimbar']"));
  write("his");
  EXPECT_THAT(browser.Text("tbody"), Not(HasSubstr("ours")));
  browser.Press("tbody a");
  browser.Type("[name=fdata]", "no header");
  browser.Tick("form.sheet button.do-apply");
  // Applying keeps the form open, so the refusal has to be read there. The text has no metadata
  // block and therefore no name.
  browser.Await("[name=saveerror_trigger][value=on]");
  EXPECT_THAT(browser.Text("form.sheet"), HasSubstr("needs a name"));
  // In another window he has changed it meanwhile.
  InPanel("echo : >>/srv/recipes/local/recipe_2");
  browser.Type("[name=fdata]", Recipe("his_own"));
  // The first press is refused because the file differs from the text the form was opened with.
  // The second, with the notice in view, saves over it.
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text(".notice.bad"), HasSubstr("has changed since you opened it"));
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("his_own"));
  EXPECT_EQ(browser.Errors(), "");
}

}  // namespace
