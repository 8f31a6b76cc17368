#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>
#include <tvoapi/misc_cf.h>

#include <functional>

using testkit::ReadFile;
using testkit::Shell;
using testkit::WriteFile;

namespace {

const testkit::Needs packages("mariadb-server php-cli postgresql");

template <class Set>
std::function<void(const ConfRef&)> Put(const std::string& name, const std::string& value) {
  return [=](const ConfRef& file) { file.Get<Set>()->Set(name, value); };
}

std::function<void(const ConfRef&)> PutIn(const std::string& section, const std::string& name,
                                          const std::string& value) {
  return [=](const ConfRef& file) { file.Get<misc_cf::Section>()->Get(section).lines.Set(name, value); };
}

// The configuration files as Debian brings them: one line changes, and their own programs read the new value.
TEST(RealFiles, ChangeInOneLineThatTheirProgramsUnderstand) {
  const struct {
    const char* what;
    ConfRef (*open)(const std::string&, bool);
    std::string source;
    std::function<void(const ConfRef&)> change;
    const char* lines;  // as diff tells them
    std::string ask;
    const char* answer;
  } cases[] = {
      {"a value before a comment", &misc_cf::CfgFile::Config, "/etc/postgresql/15/main/postgresql.conf",
       Put<misc_cf::Option>("max_connections", "50"),
       "< max_connections = 100\t\t\t# (change requires restart)\n"
       "> max_connections = 50\t\t\t# (change requires restart)\n",
       "/usr/lib/postgresql/15/bin/postgres -C max_connections --config-file=file -D . 2>&-", "50\n"},
      {"a value with a comment sign in it", &misc_cf::CfgFile::Config, "/etc/postgresql/15/main/postgresql.conf",
       Put<misc_cf::Option>("log_line_prefix", "'%m # '"),
       "< log_line_prefix = '%m [%p] %q%u@%d '\t\t# special values:\n> log_line_prefix = '%m # '\t\t# special "
       "values:\n",
       "/usr/lib/postgresql/15/bin/postgres -C log_line_prefix --config-file=file -D . 2>&-", "%m # \n"},
      {"a name that comes twice", &misc_cf::CfgFile::Config, "twice", Put<misc_cf::Option>("port", "5434"),
       "< port = 5433 # mine\n> port = 5434 # mine\n",
       "/usr/lib/postgresql/15/bin/postgres -C port --config-file=file -D . 2>&-", "5434\n"},
      {"a new line", &misc_cf::CfgFile::Config, "/etc/postgresql/15/main/postgresql.conf",
       Put<misc_cf::Option>("geqo", "off"), "> geqo = off\n",
       "/usr/lib/postgresql/15/bin/postgres -C geqo --config-file=file -D . 2>&-", "off\n"},
      {"a section's line", &misc_cf::INIFile::Config, "/etc/mysql/mariadb.conf.d/50-server.cnf",
       PutIn("mysqld", "bind-address", "0.0.0.0"),
       "< bind-address            = 127.0.0.1\n> bind-address            = 0.0.0.0\n",
       "my_print_defaults --defaults-file=file mysqld | grep bind", "--bind-address=0.0.0.0\n"},
      {"a new line in a section", &misc_cf::INIFile::Config, "/etc/mysql/mariadb.conf.d/50-server.cnf",
       PutIn("mysqld", "max_connections", "50"), "> max_connections = 50\n",
       "my_print_defaults --defaults-file=file mysqld | grep connections", "--max_connections=50\n"},
      {"a new section", &misc_cf::INIFile::Config, "/etc/mysql/mariadb.conf.d/50-server.cnf", PutIn("mine", "x", "1"),
       "> [mine]\n> x = 1\n", "my_print_defaults --defaults-file=file mine", "--x=1\n"},
      {"a value with a comment sign in quotes", &misc_cf::INIFile::Config, "/usr/lib/php/8.2/php.ini-production",
       PutIn("Session", "session.save_path", "\"5;/tmp/a\""), "> session.save_path = \"5;/tmp/a\"\n",
       "php -n -c file -r 'echo ini_get(\"session.save_path\");'", "5;/tmp/a"},
      {"a line before all sections", &misc_cf::INIFile::Config, "/usr/lib/php/8.2/php.ini-production",
       Put<misc_cf::MultiOption>("memory_limit", "99M"), "> memory_limit = 99M\n", "grep -m1 '^[^;]' file",
       "memory_limit = 99M\n"},
  };
  Shell("mkdir conf.d");  // postgresql.conf asks for it
  WriteFile("twice", "port = 5432\nport = 5433 # mine\n");
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    const std::string before = ReadFile(test.source);
    WriteFile("file", before);
    test.change(test.open("file", false));
    EXPECT_EQ(Shell("diff " + test.source + " file | grep '^[<>]'").text, test.lines);
    EXPECT_EQ(Shell(test.ask).text, test.answer);
    axo_job::Rollback();
    EXPECT_EQ(ReadFile("file"), before);
  }
}

TEST(INIFile, FindsLinesByNameAndValueAndKeepsSectionsApart) {
  WriteFile("a.ini", "[ s ]\nx = 2\n!include dir\nflag\n; of t\n[t]");
  const ConfRef file = misc_cf::INIFile::Config("a.ini", false);
  const auto options = file.Get<misc_cf::MultiOption>();
  EXPECT_TRUE(options->Set("extension", "x.so"));
  EXPECT_FALSE(options->Set("extension", "x.so"));
  EXPECT_TRUE(options->Set("extension", "y.so"));
  EXPECT_TRUE(options->Ject("extension", "x.so"));
  EXPECT_FALSE(options->Ject("extension", "x.so"));
  const auto sections = file.Get<misc_cf::Section>();
  ASSERT_TRUE(sections->Find("s"));
  ASSERT_TRUE(sections->lines.Find("flag"));
  EXPECT_EQ(sections->lines.value.Str(), "");
  sections->lines.value.Set("on");
  sections->lines.Post();
  sections->lines.Set("new", "1");
  sections->Get("t").lines.Set("y", "1");
  EXPECT_EQ(ReadFile("a.ini"),
            "extension = y.so\n[ s ]\nx = 2\n!include dir\nflag = on\nnew = 1\n; of t\n[t]\ny = 1\n");
  sections->Get("s").Delete();
  EXPECT_EQ(ReadFile("a.ini"), "extension = y.so\n; of t\n[t]\ny = 1\n");
  axo_job::Commit();
}

TEST(HostsFile, KeepsNamesOfAnAddress) {
  WriteFile("hosts", "# all\n127.0.0.1\tlocalhost  # me\n10.0.0.1\thost1 host1alias\n");
  const auto hosts = misc_cf::HostsFile::Get<misc_cf::HostEnt>("hosts", false);
  ASSERT_TRUE(hosts->Find("10.0.0.1"));
  EXPECT_TRUE(hosts->host.Has("host1alias"));
  hosts->host.Delete("host1");
  hosts->host.Append("www");
  hosts->Post();
  hosts->Create("::1");
  hosts->host = {"ip6-localhost", "ip6-loopback"};
  hosts->Post();
  EXPECT_EQ(ReadFile("hosts"),
            "# all\n127.0.0.1\tlocalhost  # me\n10.0.0.1\thost1alias www\n::1\tip6-localhost ip6-loopback\n");
  axo_job::Commit();
}

}  // namespace
