// PHP. The list of settings: at most 3 times one "php-cgi -i". A value of the server for 1,000 users: at most 3 times
// cp of as many php.ini. And 1,000 customers have pools.
#include <benchmark/benchmark.h>
#include <kit/panel.h>
#include <web/php/tests/php.h>

namespace {

// Shared by all measurements and raised before each run, so `$n` never repeats: "Change/ByHand"
// copies to a new folder and "Change/ByPanel" sets a new value each time.
int number = 0;

class PhpBench : public web::tests::PhpTest {
 public:
  // The shell takes the time around the work itself, so the way into the panel's system is not
  // counted.
  static void Measure(benchmark::State& state, const std::string& work) {
    for (auto _ : state) {
      // The work's output is dropped, which leaves the nanoseconds as the text to parse. A bare
      // `exit` passes on the status of the failed work, and that becomes the exception below.
      const auto spent = InPanel("n=" + std::to_string(++number) + "; began=$(date +%s%N); { " + work +
                                 "; } >/dev/null || exit; echo $(($(date +%s%N) - began))");
      if (spent.code != 0) throw std::runtime_error(spent.text);
      state.SetIterationTime(std::stod(spent.text) / 1e9);
    }
  }

 protected:
  static void SetUpTestSuite() { ServeFpm(); }

  // This registers the work and runs nothing; the test starts each group later by a part of its
  // name.
  static void Add(const char* name, const std::string& work, int iterations) {
    benchmark::RegisterBenchmark(name, Measure, work)
        ->Unit(benchmark::kMillisecond)
        ->UseManualTime()
        ->Iterations(iterations)
        ->Repetitions(3)
        ->ReportAggregatesOnly();
  }
};

// Copies of bob, each with his own account and folders.
constexpr char MoreUsers[] = R"py(
import os, sqlite3
db = sqlite3.connect('etc/panvera.db')
db.row_factory = sqlite3.Row
bob = dict(db.execute("SELECT * FROM users WHERE name = 'bob'").fetchone())
for n in range(1000):
    row = dict(bob, id=10000 + n, uid=10000 + n, name=f'u{n}', home=f'/var/www/u{n}/data')
    db.execute(f"INSERT INTO users ({','.join(row)}) VALUES ({','.join('?' * len(row))})", list(row.values()))
    for folder in row['home'] + '/php-bin', f'/var/www/php-bin/u{n}':
        os.makedirs(folder)
    os.chown(row['home'], row['uid'], -1)
    open('/etc/passwd', 'a').write('{name}:x:{uid}:{gid}::{home}:/bin/false\n'.format(**row))
    open(row['home'] + '/php-bin/.php.ini', 'w').write('memory_limit = 64M\n')
db.commit()
)py";

TEST_F(PhpBench, Speed) {
  AddSite("bob.example", "php=on php_mode=php_mode_fcgi_nginxfpm");
  Add("Report/ByHand", "php-cgi -i", 3);
  Add("Report/Server", "sbin/axoctl -m panvera phpconf", 3);
  Add("Report/User", "sbin/axoctl -m panvera phpconf su=bob", 3);
  benchmark::ConsoleReporter reporter;  // the library frees its own after the first run, and then uses it again
  benchmark::RunSpecifiedBenchmarks(&reporter, "Report");

  // The new users get a php.ini each through the panel; the 1,000 copies in inis are what cp has
  // to match.
  Sh("python3 -c " + testkit::Quote(MoreUsers) +
     " && mkdir /var/www/inis && for n in $(seq 1000); do cat /etc/php/8.2/cgi/php.ini >/var/www/inis/$n; done");
  // The script wrote the users straight into the database, past the running panel.
  Restart();
  Add("Change/ByHand", "cp -r /var/www/inis /var/www/copies$n", 1);
  Add("Change/ByPanel", "sbin/axoctl -m panvera phpconf.set_param elid=max_input_vars cgi_value=$n", 1);
  // The filter matches anywhere in a name. "Pools/Change" would match too, so it is registered
  // after this run.
  benchmark::RunSpecifiedBenchmarks(&reporter, "Change");
  // `grep -l` prints one line for each file with the setting, so 1000 means that the change
  // reached u0 to u999. The pattern leaves bob out.
  EXPECT_EQ(Sh("grep -l '^max_input_vars' /var/www/php-bin/u*/php.ini | wc -l"), "1000\n");

  Put("bob.example", "index.php", "<?php echo 'Run by ', get_current_user();");
  // In each copy of bob's pool the whole word "bob" becomes u0 to u999, except in lines that begin
  // with "group": the new users share bob's group.
  Sh("cd /etc/php/8.2/fpm/pool.d && "
     "for n in $(seq 0 999); do sed \"/^group/!s/\\bbob\\b/u$n/g\" bob.conf >u$n.conf; done");
  Add("Pools/Begin", "systemctl reload php8.2-fpm", 1);
  // The added comment makes bob's file differ before each reload without changing a setting.
  Add("Pools/Change", "echo '; $n' >>/etc/php/8.2/fpm/pool.d/bob.conf; systemctl reload php8.2-fpm", 3);
  benchmark::RunSpecifiedBenchmarks(&reporter, "Pools");
  EXPECT_TRUE(Answers("http://bob.example/index.php", "Run by bob"));
  // The 1,000 copied pools and bob's own.
  EXPECT_EQ(Sh("ls /var/www/php-fpm | wc -l"), "1001\n");
}

}  // namespace
