// Whole sites, with settings drawn by a fixed seed, and the real servers as judges.
#include <kit/testkit.h>
#include <libaxo/axostr.h>

#include <set>

#include "merge.h"
#include "site/values.h"

using namespace axo_template;
using testkit::ReadFile;
using testkit::Shell;
using testkit::WriteFile;

namespace {

const testkit::Needs packages("apache2 nginx-light");

struct Server {
  // Goes to GetConfigType and is also the name of the test's instance.
  std::string type;
  StringVector templates;
  // Runs where main.conf and site.conf are written. With -t the server only checks its
  // configuration and leaves, so the exit code is the verdict.
  std::string test;
  std::string mainFile;
  std::string stockSite;  // the distribution's, for a file that somebody else wrote
  std::string handWritten;
};

const Server kNginx = {"Nginx",
                       {"nginx-vhosts", "nginx-access"},
                       "touch fastcgi.conf; mkdir -p snippets; nginx -t -e stderr -p . -c $PWD/main.conf",
                       "pid pid;\nevents {}\nhttp {\naccess_log off;\ninclude site.conf;\n}\n",
                       "/etc/nginx/sites-available/default",
                       "\t# mine\n\tlocation /mine {\n\t\treturn 204;\n\t}\n"};
const Server kApache = {"Apache",
                        {"apache2-vhosts", "apache2-directory"},
                        "for m in mpm_prefork authz_core alias dir ssl headers vhost_alias; do "
                        "echo LoadModule ${m}_module /usr/lib/apache2/modules/mod_$m.so; done >modules.conf; "
                        "APACHE_LOG_DIR=. apache2 -t -d $PWD -f main.conf",
                        "Include modules.conf\nServerName localhost\nErrorLog error.log\nInclude site.conf\n",
                        "/etc/apache2/sites-available/000-default.conf",
                        "\t# mine\n\t<Location /mine>\n\t\tRequire all denied\n\t</Location>\n"};

/// Each line behind the starts of the sections around it: what a file says, whatever the order.
std::multiset<std::string> Meaning(const std::string& file) {
  // A multiset, since order doesn't matter but a line that is there twice does. A block "server
  // {", "listen 80;", "}" gives ": server {", "server {: listen 80;" and "server {: }": a start is
  // noted before it opens, an end before it closes.
  std::multiset<std::string> meaning;
  StringVector lines, open;
  str::Split(file, "\n", lines);
  for (const auto& line : lines) {
    // Sorted words, so that "Options +A +B" and "Options +B +A" mean the same.
    const auto words = str::Split<std::multiset<std::string>>(line, " ");
    meaning.insert(str::Join(open, " ") + ": " + (line.starts_with("Options") ? str::Join(words, " ") : line));
    if (line == "}" || line.starts_with("</")) {
      // Needs a start for each end, or there is nothing to take off.
      open.pop_back();
    } else if (line.ends_with('{') || line.starts_with('<')) {
      open.push_back(line);
    }
  }
  return meaning;
}

class SiteTest : public testing::TestWithParam<Server> {
 protected:
  std::string Save(ParserTemplate& parser, const StringMap& before, const StringMap& after) {
    // The templates share one configuration: the second is merged into what the first has left.
    for (const auto& name : GetParam().templates)
      Merge(parser, ReadFile(testkit::SourceDir() + "/src/template/tests/site/" + name + ".template"), before, after);
    return parser.GetConfig();
  }

  std::string Save(const std::string& live, const StringMap& before, const StringMap& after) {
    ParserTemplate parser(GetConfigType(GetParam().type, live));
    return Save(parser, before, after);
  }

  // The framework makes a new fixture for each test, so each one starts from the same seed,
  // whichever tests run before it.
  std::mt19937 random{1};
};

}  // namespace

TEST_P(SiteTest, AnEditedSiteEqualsANewOne) {
  StringMap before;
  std::string live;
  ParserTemplate veteran(GetConfigType(GetParam().type, ""));
  for (int save = 0; save < 200; ++save) {
    StringMap after = SomeSite(random);
    live = Save(live, before, after);
    // Compared by meaning, because an edited file keeps its old order and a new one follows the
    // templates.
    ASSERT_EQ(Meaning(live), Meaning(Save("", {}, after))) << "save " << save << "\n" << live;
    // Here the text itself must match: an index kept through many saves has to put lines exactly
    // where a fresh one does.
    ASSERT_EQ(Save(veteran, before, after), live) << "one parser for all saves, save " << save;
    ASSERT_EQ(Meaning(Save(live, before, after)), Meaning(live)) << "save " << save;
    before = after;
  }
}

TEST_P(SiteTest, TheServerTakesEverySaveAndHandWrittenLinesStay) {
  const Server& server = GetParam();
  ASSERT_EQ(Shell("openssl req -x509 -newkey ed25519 -nodes -subj /CN=x -keyout site.key -out site.crt").code, 0);
  WriteFile("main.conf", server.mainFile);
  // Drops the empty lines, as a merge does; otherwise the result couldn't begin with this text.
  const std::string stock = Shell("grep . " + server.stockSite).text;

  StringMap before;
  std::string live = stock;
  for (int save = 0; save < 15; ++save) {
    StringMap after = SomeSite(random);
    after.erase("OWNER");  // the lines of these two need modules from other packages
    after["PHP_MODE"] = "php_mode_cgi";
    live = Save(live, before, after);
    if (save == 0) live.insert(live.find('\n', live.find(" " + after["NAME"], stock.size())) + 1, server.handWritten);
    ASSERT_THAT(live, testing::AllOf(testing::StartsWith(stock), testing::HasSubstr(server.handWritten)));
    // GetConfig leaves out the final line feed.
    WriteFile("site.conf", live + "\n");
    const auto judged = Shell(server.test);
    ASSERT_EQ(judged.code, 0) << judged.text << live;
    before = after;
  }
}

// Names of instances may have only letters, digits and underscores, which both types satisfy.
INSTANTIATE_TEST_SUITE_P(Servers, SiteTest, testing::Values(kNginx, kApache),
                         [](const auto& test) { return test.param.type; });
