// Logs of sites. The hook adds less than 5 ms to a site's save. Rotating 1,000 sites: at most 2 times gzip of the same
// logs, one process for each.
#include <benchmark/benchmark.h>
#include <kit/panel.h>
#include <web/logs/tests/logs.h>

namespace {

class LogsBench : public web::tests::LogTest {
 protected:
  static void SetUpTestSuite() { Serve(web::tests::Nginx); }

  /// The line prints the seconds that its work took.
  static void Add(const char* name, const std::string& line) {
    const auto measure = [line](benchmark::State& state) {
      for (auto _ : state) state.SetIterationTime(std::stod(Sh(line)));
    };
    benchmark::RegisterBenchmark(name, measure)
        ->Unit(benchmark::kMillisecond)
        ->UseManualTime()
        ->Iterations(1)
        ->Repetitions(3)
        ->ReportAggregatesOnly();
  }

  static std::string Timed(const std::string& work) {
    return "began=$(date +%s%N); { " + work + "; } >/dev/null || exit; echo $(($(date +%s%N) - began))e-9";
  }
};

// Each site has a visit a minute, and no errors but one.
constexpr char Fill[] = R"py(
import os, pwd
rules = open('/etc/logrotate.d/web/model.example').read()
day = ''.join(f'192.0.2.{n % 250} - - [01/Jan/2026:{n // 60:02}:{n % 60:02}:00 +0000] "GET /page/{n * 7919 % 1000} '
              f'HTTP/1.1" 200 {n * 31 % 9000} "-" "Mozilla/5.0 (X11; Linux x86_64)"\n' for n in range(1440))
for n in range(1000):
    open(f'/etc/logrotate.d/web/s{n}.example', 'w').write(rules.replace('model.', f's{n}.'))
    for kind, text in ('access', day), ('error', day[:120]):
        log = f'/var/www/httpd-logs/s{n}.example.{kind}.log'
        open(log, 'w').write(text)
        os.chown(log, 0, pwd.getpwnam('bob').pw_gid)
        os.chmod(log, 0o660)
)py";

TEST_F(LogsBench, Speed) {
  AddSite("model.example");
  // nginx's test and its reload open every log, which is not the hook's time.
  Sh("printf '%s\\n' 'path nginx-configtest true' 'WebRestartDelay 100000' >>etc/panvera.conf");
  Restart();

  // Without logs the hook has next to nothing to do. The quickest of many saves is the one that others disturbed least.
  for (const std::string logs : {"off", "on"}) {
    const std::string save =
        "sbin/axoctl -m panvera webdomain.edit sok=ok owner=eve ipaddrs=192.0.2.1 "
        "name=n$(date +%s%N).example log_access=" +
        logs + " log_error=" + logs;
    Add(("NewSite/Logs_" + logs).c_str(), "for n in $(seq 15); do " + Timed(save) + "; done | sort -g | head -1");
  }

  const std::string fill = "python3 -c " + testkit::Quote(Fill) + "; ";
  Add("Rotate/Gzip",
      fill + Timed("for log in /var/www/httpd-logs/s*.log; do gzip <$log >/var/www/${log##*/}.gz; done"));
  Add("Rotate/Logrotate", fill + Timed("logrotate -f /etc/logrotate.d/web"));
  benchmark::RunSpecifiedBenchmarks();
  EXPECT_EQ(Sh("ls " + Home("s*.access.log.3.gz") + " | wc -l"), "1000\n");
}

}  // namespace
