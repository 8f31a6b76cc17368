// One new FTP account among 10,000, on vsftpd and ProFTPD: at most 5 times one hash and a rewrite of the same file.
// Both sides start programs for it; "ByHand" is openssl, cat and mv.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

namespace {

std::string file;
int number = 0;

class FtpBench : public testkit::PanelTest {
 public:
  static void ByHand(benchmark::State& state) {
    Measure(state, "{ cat " + file + "; openssl passwd -5 secret1; } >" + file + ".new && mv " + file + ".new " + file +
                       ".copy");
  }
  static void ByPanel(benchmark::State& state) {
    Measure(state, "sbin/axoctl -m panvera ftp.user.edit sok=ok owner=bob passwd=secret1 name=new$n");
  }

 protected:
  static void SetUpTestSuite() { Host({.offered = "vsftpd libpam-pwdfile proftpd-core pure-ftpd"}); }

  static void Run(const std::string& path, const std::string& columns) {
    file = path;
    InPanel("h=$(openssl passwd -5 secret1); for n in $(seq 10000); do echo \"u$n:$h" + columns + "\"; done >>" + file);
    Must("ftp.user.edit sok=ok owner=bob passwd=secret1 name=new" + std::to_string(++number));
    benchmark::RunSpecifiedBenchmarks();
  }

 private:
  static void Measure(benchmark::State& state, const std::string& change) {
    for (auto _ : state) {
      const auto spent = InPanel("n=" + std::to_string(++number) + "; began=$(date +%s%N); { " + change +
                                 "; } >/dev/null || exit; echo $(($(date +%s%N) - began))");
      if (spent.code != 0) throw std::runtime_error(spent.text);
      state.SetIterationTime(std::stod(spent.text) / 1e9);
    }
  }
};

BENCHMARK(FtpBench::ByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10)->Repetitions(3);
BENCHMARK(FtpBench::ByPanel)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10)->Repetitions(3);

TEST_F(FtpBench, Speed) {
  Software("+vsftpd");
  AddUser("bob", "limit_ftp_users=1000");
  Run("/etc/vsftpd/passwd", "");
  Software("+proftpd -vsftpd");
  Run("/etc/proftpd/ftpd.passwd", ":500:500::/var/www/bob/data/:/bin/false");
}

}  // namespace
