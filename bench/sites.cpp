// Sites, in a system that vanishes. The panel's own share of a save (the servers' tests do nothing here): below 30 ms,
// at 10 sites and at 10,000. Their list: at most twice the bare query. Bringing them all back after a change of the web
// servers: at most a test of one file and 30 ms for each, and one test of all. That takes minutes.
#include <benchmark/benchmark.h>
#include <kit/panel.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <sqlite3.h>
#include <web/tests/sites.h>

#include <cstdlib>

#include "ask.h"

namespace {

using bench::Ask;

// SITES=300 makes a short run.
const int Many = std::getenv("SITES") ? std::atoi(std::getenv("SITES")) : 10000;

// Copies of the site 0.example, with its rows, files and folders, until there are so many.
constexpr char CopySite[] = R"py(
import glob, os, sqlite3, sys
total = int(sys.argv[1])
db = sqlite3.connect('etc/panvera.db', timeout=30)
db.row_factory = sqlite3.Row
site = db.execute("SELECT * FROM webdomain WHERE name = '0.example'").fetchone()
rows = [('webdomain', site)] + [(table, db.execute(f"SELECT * FROM {table} WHERE webdomain = {site['id']}").fetchone())
                                for table in ('webdomain_alias', 'webdomain_ipaddr')]
paths = [(path, os.stat(path), os.path.isfile(path) and open(path).read())
         for folder in ('/etc/*/vhosts/bob', '/etc/nginx/vhosts-resources', '/var/www/httpd-logs', '/var/www/bob/data/www')
         for path in glob.glob(folder + '/0.example*')]
for n in range(db.execute('SELECT COUNT(*) FROM webdomain').fetchone()[0], total):
    renamed = lambda text: text.replace('0.example', f's{n}.example') if isinstance(text, str) else text
    for table, row in rows:
        values = [100 * total + n if key in ('id', 'webdomain') else renamed(row[key]) for key in row.keys()]
        db.execute(f"INSERT INTO {table} VALUES ({','.join('?' * len(values))})", values)
    for path, stat, text in paths:
        os.mkdir(renamed(path)) if text is False else open(renamed(path), 'w').write(renamed(text))
        os.chown(renamed(path), stat.st_uid, stat.st_gid)
db.commit()
)py";

void BareQuery(const std::string& file) {
  sqlite3* opened = nullptr;
  sqlite3_open(file.c_str(), &opened);
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> db(opened, sqlite3_close);
  const auto ignore = [](void*, int, char**, char**) { return 0; };
  if (sqlite3_exec(
          db.get(),
          "SELECT w.id, w.name, u.name, w.docroot, u.home, w.php, w.php_mode, w.secure, w.cgi, w.active, "
          "w.analyzer, w.foreground, w.php_cgi_version, a.value FROM webdomain w JOIN users u ON w.users = u.id "
          "LEFT JOIN webdomain_ipaddr a ON a.webdomain = w.id WHERE w.dropped_down = 'off' ORDER BY w.id",
          ignore, nullptr, nullptr) != SQLITE_OK)
    throw std::runtime_error(sqlite3_errmsg(db.get()));
}

class SiteBench : public web::tests::SiteTest {
 protected:
  static void FillUpTo(int sites) { Sh("python3 -c " + testkit::Quote(CopySite) + " " + std::to_string(sites)); }

  /// The processor time of the panel itself, in ms. It tells more on a busy machine.
  static double PanelsWork() {
    return std::stod(Sh("awk '{ print ($14 + $15) * 10 }' /proc/$(cat var/panvera.pid)/stat"));
  }

  template <class Work>
  static void Measure(const std::string& name, int iterations, Work work, int repetitions = 3) {
    bench::Reach(system());
    benchmark::RegisterBenchmark(name.c_str(),
                                 [=](benchmark::State& state) {
                                   const double before = PanelsWork();
                                   for (auto _ : state) work();
                                   state.counters["panel_cpu_ms"] = (PanelsWork() - before) / iterations;
                                 })
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime()
        ->Iterations(iterations)
        ->Repetitions(repetitions)
        ->ReportAggregatesOnly();
    benchmark::ConsoleReporter reporter(
        benchmark::ConsoleReporter::OO_None);  // the library frees its own after the first run, and then uses it again
    benchmark::RunSpecifiedBenchmarks(&reporter);
    benchmark::ClearRegisteredBenchmarks();
  }
};

// The most that a save can have to do: TLS, and a file for each of two servers.
class Saves : public SiteBench {
 protected:
  static void SetUpTestSuite() { Serve(web::tests::NginxBeforeApache); }
};

TEST_F(Saves, Speed) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("0.example", "cgi=on secure=on");
  // After the next reload there is no other, which would keep the saves waiting.
  Sh(R"(printf '%s\n' 'path apachectl ctl() { [ $1 = configtest ] || sbin/apachectl.sh "$@"; }; ctl' )"
     "'path nginx-configtest true' 'WebRestartDelay 100000' >>etc/panvera.conf");
  Restart();
  Edit("0.example", "");
  Settle();

  // What is left of the tests in a save is the start of two shells.
  Measure("TwoShells", 20, [] {
    for (int server = 0; server < 2; ++server) axo_proc::Execute("ulimit -n; true", axo_proc::Execute::OutAndErr).Str();
  });
  int number = 0;
  const std::string save = "func=webdomain.edit&sok=ok&out=xml&";
  for (const int sites : {10, Many}) {
    FillUpTo(sites);
    const std::string among = "/" + std::to_string(sites);
    Measure("Change" + among, 20, [&] { Ask(save + "elid=0.example&dirindex=i" + std::to_string(++number)); });
    Measure("New" + among, 5, [&] { Ask(save + "owner=bob&cgi=on&name=n" + std::to_string(++number) + ".example"); });
  }
  const std::string copy = testkit::WorkDir() + "/copy.db";
  Sh("sqlite3 etc/panvera.db '.backup copy.db'");
  testkit::WriteFile(copy, axo_file::Read(bench::RootOf(system()) + testkit::PanelDir() + "/copy.db"));
  Measure("List/BareQuery", 10, [&copy] { BareQuery(copy); });
  Measure("List/Page", 10, [] { Ask("func=webdomain&out=html&p_cnt=50"); });
  Measure("List/All", 10, [] { Ask("func=webdomain&out=xml"); });
}

class Reconfiguration : public SiteBench {
 protected:
  static void SetUpTestSuite() { Serve(web::tests::Nginx); }
};

TEST_F(Reconfiguration, Speed) {
  AddSite("0.example", "log_error=off");  // nginx keeps each log open, and a container may allow 20,000 files
  Settle();
  FillUpTo(Many);
  Sh("echo 'user www-data; events {} http { include /etc/nginx/vhosts/bob/0.example.conf; }' >/etc/nginx/one.conf");
  Measure("TestOneFile/20times", 1, [] { Sh("for n in $(seq 20); do nginx -qt -c /etc/nginx/one.conf; done"); });

  Measure(
      "Drop", 1, [] { Ask("func=webreconfigure.initialize&out=xml&shutdown=on"); }, 1);
  const auto restore = [] {
    EXPECT_THAT(Ask("func=webreconfigure.restore&out=xml"), testing::Not(testing::HasSubstr("bad_domains")));
  };
  Measure("Restore", 1, restore, 1);
  const std::string last = "s" + std::to_string(Many - 1) + ".example";
  Put(last, "index.html", "The last one");
  EXPECT_TRUE(Answers("http://" + last + "/", "The last one"));
  Measure("TestAll", 1, [] { Sh("ulimit -n $(ulimit -Hn); nginx -qt"); });
}

}  // namespace
