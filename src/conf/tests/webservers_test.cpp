/*
 * Changes configuration files of Apache and nginx through small models of their syntax, then has
 * the servers' own programs or grep tell what became of them. The models derive from ConfDataSet:
 * a Parse takes a section or statement from the Cf reader, lets nested sets take what they know
 * and skips the rest. One table of cases drives the test. A case names the file's text, a change,
 * the lines that diff must show, and a shell command with its answer. After that the job is rolled
 * back and the file must be as before.
 */
#include <conf/config.h>
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>

#include <functional>

using testkit::Caught;
using testkit::ReadFile;
using testkit::Shell;
using testkit::WriteFile;

namespace {

// The cases read the configuration files that these packages install, and run their programs.
const testkit::Needs packages("apache2 nginx-light");

// The files of web servers: sections inside sections, and words that end lines.

namespace apache {

struct Section : ConfDataSet {
  Section(const std::string& word, ConfDataSet* parent = nullptr) : ConfDataSet(parent), word_(word) {}

 protected:
  // Takes a section from its opening tag to the closing one. The words of the tag go into the
  // first declared field, so a derived type must declare that one before its others. Lines inside
  // are offered to the nested sets, then to the section's own fields, and skipped if neither wants
  // them; the end of the text ends the loop as well.
  bool Parse(Cf& cf) const override {
    if (!cf.Is("<" + word_) || !cf.Rest(">")) return false;
    cf.CacheField(*fields()[0]);
    cf.SkipLine();
    while (cf.Next() && !cf.Is("</" + word_)) {
      if (!cf.ParseSlaves() && !cf.CacheLine()) cf.SkipLine();
    }
    // The reader stands at the closing tag here, so new lines go in before it and stay inside the
    // section.
    cf.SetInsertPos();
    return true;
  }

 private:
  std::string word_;
};

struct IfModule : Section {
  explicit IfModule(ConfDataSet* parent) : Section("IfModule", parent) {}
  dd::Field module{this, "module"}, Header{this, "Header"};

 protected:
  std::string NewRecordTemplate() const override { return "\t<IfModule __module__>\n\t</IfModule>\n"; }
  // Header isn't in the template, so its line is made with this prefix, one tab deeper than the
  // tags: "\t\tHeader set Y \"#\"".
  std::string FieldPrefix(const std::string& name) const override { return "\t\t" + name + " "; }
};

struct Alias : LineDataSet {
  explicit Alias(ConfDataSet* parent) : LineDataSet("ServerAlias", parent) {}
  dd::Field name{this, "name"};
};

struct Host : Section {
  Host() : Section("VirtualHost") {}
  dd::ArrayField bind_list{this, "bind_list", ' '};
  dd::Field ServerName{this, "ServerName"}, CustomLog{this, "CustomLog"}, SSLEngine{this, "SSLEngine"};
  Alias aliases{this};
  IfModule modules{this};

 protected:
  std::string NewRecordTemplate() const override {
    return "<VirtualHost __bind_list__>\n\tServerName __ServerName__\n</VirtualHost>\n";
  }
  // Hosts for plain and encrypted connections often share a name, so the key tells them apart:
  // "a.com" and "a.com ssl".
  std::string KeyVal(const RecordPtr& record) const override {
    return record.Get(ServerName.index()) + (record.Get(SSLEngine.index()) == "on" ? " ssl" : "");
  }
};

struct Listen : LineDataSet {
  Listen() : LineDataSet("Listen") {}
  dd::Field bind{this, "bind"};
};

const str::Enum Names("User", "Group", nullptr);

// A # counts as a comment only at the start of a line, which keeps the one in the CustomLog value
// of Site. Letter case is ignored, as Site writes "virtualhost" and "servername".
struct Conf : AxoCachedConfig<Conf> {
  Conf()
      : AxoCachedConfig({.marks = ">",
                         .comments = {{"#", "\n", ConfComment::AtLine}},
                         .joined_lines = true,
                         .any_case = true,
                         .sections = {"<", "</"}}) {
    Add<Host>(), Add<Listen>(), Add<TopDataSet<Names>>();
  }
};

}  // namespace apache

namespace nginx {

// Call it when the opening brace has just been read. It stops at the matching closing one, as
// inner blocks are consumed by the recursion, or at the end of the text.
void SkipBlock(Cf& cf) {
  while (cf.Next() && cf.token() != "}") {
    if (cf.token() == "{") SkipBlock(cf);
  }
}

struct Directive : ConfDataSet {
  explicit Directive(ConfDataSet* parent = nullptr) : ConfDataSet(parent) {}
  dd::Field name{this, "name"}, value{this, "value"};

  // Create also finds a line that is there already: "listen" in Server gets its new value in
  // place, while a name not yet in the block gets a new line. The line is posted here, so callers
  // needn't do it.
  void Set(const std::string& wanted, const std::string& text) {
    Create(wanted);
    value.Set(text);
    Post();
  }

 protected:
  bool Parse(Cf& cf) const override {
    cf.CacheField(name);
    // A brace before the semicolon means that this is a block, which is left to others.
    if (!cf.Until(";", "{")) return false;
    cf.CacheField(value);
    // The record ends at its semicolon and not with the line, so several can share a line and be
    // changed one by one.
    cf.EndHere();
    return true;
  }
  std::string NewRecordTemplate() const override { return "\t__name__ __value__;\n"; }
};

struct Block : ConfDataSet {
  Block(const std::string& word, ConfDataSet* parent = nullptr) : ConfDataSet(parent), word_(word) {}
  dd::Field name{this, "name"};

 protected:
  bool Parse(Cf& cf) const override {
    // The other way round than in Directive: a semicolon that comes first makes it a plain
    // statement, even if it begins with the same word.
    if (cf.token() != word_ || !cf.Until("{", ";")) return false;
    // What stands between the word and the brace is the name: "/" for "location / {", and empty
    // for "server {", which is why the cases look servers up by "".
    cf.CacheField(name);
    while (cf.Next() && cf.token() != "}") {
      // Blocks that no nested set takes, such as "if" in a server, are passed over whole;
      // otherwise their closing brace would end this block too early.
      if (!cf.ParseSlaves() && cf.Until("{")) SkipBlock(cf);
    }
    cf.SetInsertPos();
    cf.EndHere();
    return true;
  }
  std::string NewRecordTemplate() const override { return word_ + " __name__ {\n}\n"; }

 private:
  std::string word_;
};

struct Location : Block {
  explicit Location(ConfDataSet* parent) : Block("location", parent) {}
  Directive lines{this};
};
struct Server : Block {
  Server() : Block("server") {}
  Location locations{this};
  Directive lines{this};
};
struct Http : Block {
  Http() : Block("http") {}
  Directive lines{this};
};

// Quotes remain part of a value, so whoever sets one with special characters writes them too. A #
// begins a comment only at the start of a word: "/x#a" is one word.
struct Conf : AxoCachedConfig<Conf> {
  Conf()
      : AxoCachedConfig(
            {.marks = "{};", .quotes = "\"'", .keep_quotes = true, .comments = {{"#", "\n", ConfComment::AtWord}}}) {
    Add<Http>(), Add<Server>(), Add<Directive>();
  }
};

}  // namespace nginx

template <class Set>
std::function<void(const ConfRef&)> At(const std::string& key, std::function<void(Set&)> change) {
  // Captures copies, because the change runs long after the arguments of At are gone.
  return [=](const ConfRef& file) {
    const auto set = file.Get<Set>();
    set->Assert(key);
    change(*set);
    set->Post();
  };
}

const std::string Site = R"(# Sites
<IfModule mod_dir.c>
<virtualhost 127.0.0.1:80 \
             [::1]:80>
  servername a.com
  # ServerName no.com
  ServerAlias www.a.com
  CustomLog /dev/null \
    "%h # \"%r\""
  <IfModule mod_headers.c>
    Header set X "a>b"
  </IfModule>
  <Location />
    Require all granted
  </Location>
</virtualhost>
</IfModule>
)";

const std::string Server =
    R"(server { listen 127.0.0.1:81; server_name "a b" x; location / { return 301 /x#a; } } # one line
server {
  listen
    127.0.0.1:82  # two lines
  ; location ~ "\.(a{2}|b)$" { internal; root /x; }
  if ($host = "x;y") { return 404; }
}
)";

// The server is asked, not the library.
constexpr char Apache[] =
    "(echo ServerName x; for i in mpm_event authz_core dir headers; do echo Include mods-available/$i.load; done;"
    " echo Include $PWD/file) >all; apache2 -d /etc/apache2 -f $PWD/all -t -D DUMP_VHOSTS 2>&1 | ";
// Includes the file under test in a minimal main file with a pid file of its own. It ends with a
// pipe, so a case must append the filter.
constexpr char Nginx[] =
    "printf 'pid %s/pid; events {} http { access_log off; include %s/file; }' $PWD $PWD >all; nginx -T -c $PWD/all "
    "2>&1 | ";

TEST(WebServers, UnderstandWhatBecameOfTheirFiles) {
  const struct {
    const char* what;
    ConfRef (*open)(const std::string&, bool);
    std::string text;
    std::function<void(const ConfRef&)> change;
    const char* lines;  // as diff tells them
    std::string ask;
    const char* answer;
  } cases[] = {
      {"a value", &apache::Conf::Config, ReadFile("/etc/apache2/apache2.conf"),
       At<TopDataSet<apache::Names>>("User", [](auto& user) { user.value.Set("daemon"); }),
       "< User ${APACHE_RUN_USER}\n> User daemon\n",
       ". /etc/apache2/envvars; APACHE_RUN_DIR=$PWD apache2 -f $PWD/file -t -D DUMP_RUN_CFG 2>&1 | grep -o '^User.*\"'",
       "User: name=\"daemon\"\n"},
      {"a line that must not depend on a module", &apache::Conf::Config, ReadFile("/etc/apache2/ports.conf"),
       [](const ConfRef& file) {
         const auto ports = file.Get<apache::Listen>();
         // 443 is in the file already, so there is nothing to post.
         EXPECT_FALSE(ports->Create("443"));
         EXPECT_TRUE(ports->Create("8081"));
         ports->Post();
       },
       "> Listen 8081\n", "grep -A1 'Listen 80$' file", "Listen 80\nListen 8081\n"},
      {"a value over two lines", &apache::Conf::Config, Site,
       At<apache::Host>("a.com",
                        [](auto& host) {
                          // The backslash and line end vanish, but the spaces around them stay:
                          // one before and four after make five.
                          EXPECT_EQ(host.CustomLog.Str(), "/dev/null     \"%h # \\\"%r\\\"\"");
                          host.CustomLog.Set("/dev/null \"# %h\"");
                        }),
       "<   CustomLog /dev/null \\\n<     \"%h # \\\"%r\\\"\"\n>   CustomLog /dev/null \"# %h\"\n",
       std::string(Apache) + "grep -c a.com", "2\n"},
      {"a name, an alias and a section", &apache::Conf::Config, Site,
       At<apache::Host>("a.com",
                        [](auto& host) {
                          host.aliases.Create("b.com");
                          host.aliases.Post();
                          host.modules.Create("mod_dir.c");
                          host.modules.Header.Set("set Y \"#\"");
                          host.modules.Post();
                          host.ServerName.Set("c.com");
                        }),
       "<   servername a.com\n>   servername c.com\n> \tServerAlias b.com\n> \t<IfModule mod_dir.c>\n> \t\tHeader set "
       "Y "
       "\"#\"\n> \t</IfModule>\n",
       std::string(Apache) + "grep -o '[a-z.]*[.]com' | sort -u", "c.com\n"},
      {"a host that must not depend on a module", &apache::Conf::Config, Site,
       [](const ConfRef& file) {
         const auto hosts = file.Get<apache::Host>();
         hosts->New();
         hosts->bind_list = {"127.0.0.1:80", "127.0.0.2:80"};
         hosts->ServerName.Set("d.com");
         hosts->Post();
       },
       "> <VirtualHost 127.0.0.1:80 127.0.0.2:80>\n> \tServerName d.com\n> </VirtualHost>\n",
       std::string(Apache) + "grep -o 'namevhost [a-z.]*'", "namevhost a.com\nnamevhost d.com\n"},

      {"a new line in a block", &nginx::Conf::Config, ReadFile("/etc/nginx/nginx.conf"),
       At<nginx::Http>("", [](auto& http) { http.lines.Set("server_names_hash_max_size", "1024"); }),
       "> \tserver_names_hash_max_size 1024;\n", "nginx -t -c $PWD/file 2>&1 | grep -o 'syntax is ok'",
       "syntax is ok\n"},
      {"words in a block of one line", &nginx::Conf::Config, Server,
       At<nginx::Server>("",
                         [](auto& server) {
                           server.lines.Set("listen", "127.0.0.1:83");
                           server.lines.Find("server_name");
                           // Takes out only the statement, so the spaces on both sides remain, as
                           // the two in the expected line show.
                           server.lines.Delete();
                           server.locations.Assert("/");
                           server.locations.lines.Set("return", "404");
                         }),
       "< server { listen 127.0.0.1:81; server_name \"a b\" x; location / { return 301 /x#a; } } # one line\n"
       "> server { listen 127.0.0.1:83;  location / { return 404; } } # one line\n",
       std::string(Nginx) + "grep -o 'test is.*'", "test is successful\n"},
      {"a word over two lines", &nginx::Conf::Config, Server,
       [](const ConfRef& file) {
         const auto servers = file.Get<nginx::Server>();
         servers->First();
         servers->Next();
         // Only the address is replaced; the line breaks and the comment before the semicolon
         // stay.
         servers->lines.Set("listen", "127.0.0.1:84");
         servers->locations.First();
         // Inside quotes the semicolon, brace and # are plain text, so the value is taken.
         servers->locations.lines.Set("root", "\"/x;} #\"");
         // Without quotes the same characters would end the statement and open another server, so
         // the value is refused. The expected diff shows no trace of it.
         EXPECT_THAT(Caught([&] { servers->lines.Set("root", "/x; } server { listen 99"); }),
                     testing::StartsWith("value"));
       },
       "<     127.0.0.1:82  # two lines\n<   ; location ~ \"\\.(a{2}|b)$\" { internal; root /x; }\n"
       ">     127.0.0.1:84  # two lines\n>   ; location ~ \"\\.(a{2}|b)$\" { internal; root \"/x;} #\"; "
       "}\n",
       std::string(Nginx) + "grep -o 'test is.*'", "test is successful\n"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    WriteFile("before", test.text);
    WriteFile("file", test.text);
    test.change(test.open("file", false));
    // Keeps the changed lines alone, without diff's line numbers and separators.
    EXPECT_EQ(Shell("diff before file | grep '^[<>]'").text, test.lines);
    EXPECT_EQ(Shell(test.ask).text, test.answer);
    // Only now, since the command above has to see the changed file.
    axo_job::Rollback();
    EXPECT_EQ(ReadFile("file"), test.text);
  }
}

}  // namespace
