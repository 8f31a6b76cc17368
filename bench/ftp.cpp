// One new FTP account among 10,000, on vsftpd and ProFTPD: at most 5 times one hash and a rewrite of the same file.
// "ftp.reconfigure" of accounts that haven't changed: at most 2 times their decryptions and hashes alone.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <kit/panel.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axostr_random.h>
#include <unistd.h>

#include <fstream>

#include "ask.h"

namespace {

constexpr int Accounts = 10000, Reconfigured = 1000;

// Copies the account "first": its line for all, and its row and settings for those from argv[2] up to argv[3].
constexpr char Fill[] = R"py(
import os, shutil, sqlite3, sys
file, begin, end, lines = sys.argv[1], *map(int, sys.argv[2:])
rest = open(file).readline().removeprefix('first')
open(file, 'a').writelines('u%d%s' % (n, rest) for n in range(lines))
db = sqlite3.connect('etc/panvera.db', timeout=30)
for n in range(begin, end):
    db.execute("INSERT INTO ftp_users(id, name, active, enabled, home, password, hash, users)"
               " SELECT ?, ?, active, enabled, home, password, hash, users FROM ftp_users WHERE name = 'first'",
               (n + 100000, 'u%d' % n))
    if os.path.isdir('/etc/vsftpd/users'):
        shutil.copy('/etc/vsftpd/users/first', '/etc/vsftpd/users/u%d' % n)
db.commit()
)py";

std::string user_file;  // as it is seen from outside the system
int number = 0;

void Ask(const std::string& query) {
  bench::Ask(query + "&out=xml");
}

void NewByHand(benchmark::State& state) {
  const std::string fresh = user_file + ".new";
  for (auto _ : state) {
    std::ofstream(fresh) << std::ifstream(user_file).rdbuf() << str::Crypt("secret1", str::CryptSha256);
    const int file = open(fresh.c_str(), O_WRONLY);
    fsync(file);
    close(file);
    std::filesystem::rename(fresh, user_file + ".copy");
  }
}

void NewByPanel(benchmark::State& state) {
  for (auto _ : state) Ask("func=ftp.user.edit&sok=ok&owner=bob&passwd=secret1&name=new" + std::to_string(++number));
}

void ReconfigureByHand(benchmark::State& state) {
  const axo_crypto::RsaPrivateKey key(2048);
  const std::string stored = axo_crypto::crypt::Crypt(key, "secret1");
  for (auto _ : state)
    for (int n = 0; n < Reconfigured; ++n) str::Crypt(axo_crypto::crypt::Decrypt(key, stored), str::CryptSha256);
}

void ReconfigureByPanel(benchmark::State& state) {
  for (auto _ : state) Ask("func=ftp.reconfigure");
}

BENCHMARK(NewByHand)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10)->Repetitions(3);
BENCHMARK(NewByPanel)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10)->Repetitions(3);
BENCHMARK(ReconfigureByHand)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);
BENCHMARK(ReconfigureByPanel)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

class FtpBench : public testkit::PanelTest {
 protected:
  static void Run(const std::string& package, const std::string& file) {
    Software("+" + package);
    AddUser("bob", "limit_ftp_users=100000");
    Must("ftp.user.edit sok=ok owner=bob passwd=secret1 name=first");
    user_file = bench::RootOf(system()) + file;
    Add(file, 0, Reconfigured, Accounts);
    Measure("Reconfigure");
    Add(file, Reconfigured, Accounts, 0);
    Measure("New");
  }

 private:
  static void Measure(const std::string& names) {
    bench::Reach(system());
    // The library frees its own reporter after the first run, and then uses it again.
    benchmark::ConsoleReporter reporter(benchmark::ConsoleReporter::OO_None);
    benchmark::RunSpecifiedBenchmarks(&reporter, names);
  }

  static void Add(const std::string& file, int begin, int end, int lines) {
    std::string line = "python3 -c " + testkit::Quote(Fill) + " " + file;
    for (const int argument : {begin, end, lines}) line += " " + std::to_string(argument);
    if (const auto filled = InPanel(line); filled.code != 0) throw std::runtime_error(filled.text);
    Must("ftp.user.edit sok=ok elid=first");  // the panel has read the file
  }
};

struct Vsftpd : FtpBench {
  static void SetUpTestSuite() { Host({.installed = "vsftpd libpam-pwdfile"}); }
};
struct Proftpd : FtpBench {
  static void SetUpTestSuite() { Host({.installed = "proftpd-core proftpd-mod-crypto"}); }
};

TEST_F(Vsftpd, Speed) {
  Run("vsftpd", "/etc/vsftpd/passwd");
}

TEST_F(Proftpd, Speed) {
  Run("proftpd", "/etc/proftpd/ftpd.passwd");
}

}  // namespace
