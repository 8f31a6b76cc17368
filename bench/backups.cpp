// The night of a server with 1,000 customers (or as many as CUSTOMERS says), of whom each 20th has changed something
// since Sunday. Their backups go to another machine over SSH, encrypted: at most 10 minutes, and it is told what they
// read, write and send. Meanwhile a client asks for a site, a mailbox and a page of the panel without pause. None
// fails, and the median is at most 1.2 times that of a quiet hour. The core stays below 200 MB. That takes
// 40 minutes; 60 customers take three.
#include <fcntl.h>
#include <kit/panel.h>
#include <kit/server.h>
#include <sched.h>
#include <trials/hosting.h>

#include <algorithm>
#include <array>
#include <functional>
#include <sstream>
#include <thread>
#include <vector>

#include "crowd.h"

namespace {

constexpr int Clients = 8, ChangeOneOf = 20;

/// A small site. Random text, for copies of one file would need no room in an archive.
constexpr char FillHomes[] = R"(
  mkdir /tmp/shop
  for n in $(seq 200); do head -c 4000 /dev/urandom | base64 >/tmp/shop/$n.html; done
  for site in /var/www/c*/data/www/c*.example; do
    cp -r /tmp/shop $site/ && chown -R --reference=$site $site/shop || exit
  done)";

/// The storage is the host beyond eth0, on which nothing else is sent: the client is on the server itself. What the
/// storage's commands cost this machine belongs to another one, so they are busybox's, which are the cheapest.
constexpr char StartStorage[] = R"(
  useradd -m -s /bin/ash keeper && echo keeper:keeper-secret | chpasswd && mkdir -p /run/sshd &&
  ip netns exec outside /usr/sbin/sshd -o MaxStartups=100)";
constexpr char Settings[] =
    "backup2.settings sok=ok enabled=on full_count=3 daily_count=5 storage_type=stype_sftp url_sftp=192.0.2.2 "
    "admname=keeper auth_type=bypassword passwd=keeper-secret path_sftp=panel arch_password=archive-secret "
    "confirm=archive-secret";

/// Runs the night, and tells: seconds to the end of its last upload, seconds of processor time, bytes read, written
/// (also through pipes) and sent.
constexpr char Night[] = R"py(
import ctypes, os, resource, subprocess, time
def sent(): return int(open('/sys/class/net/eth0/statistics/tx_bytes').read())
ctypes.CDLL(None).prctl(36, 1)  # PR_SET_CHILD_SUBREAPER: what goes into the background counts too
before, began = sent(), time.time()
subprocess.run(['sbin/backup2'], check=True, stdout=subprocess.DEVNULL)
seconds = time.time() - began  # the connection stays for a while
while True:
    try: os.wait()
    except ChildProcessError: break
used = resource.getrusage(resource.RUSAGE_CHILDREN)
moved = dict(line.split(': ') for line in open('/proc/self/io'))
print(seconds, used.ru_utime + used.ru_stime, int(moved['rchar']), int(moved['wchar']), sent() - before)
)py";

struct Question {
  const char* name;
  std::function<bool()> ask;
};
const std::array Questions = {
    Question{"site",
             [] {
               return bench::Exchange(SOCK_STREAM, 80, "GET /shop/1.html HTTP/1.0\r\nHost: c1.example\r\n\r\n")
                   .starts_with("HTTP/1.1 200");
             }},
    Question{"mailbox",
             [] {
               const std::string box = "a LOGIN info@c1.example c1-secret\r\nb SELECT INBOX\r\nc LOGOUT\r\n";
               return bench::Exchange(SOCK_STREAM, 143, box).find("\r\nb OK") != std::string::npos;
             }},
    Question{"page",
             [] { return bench::Answer("func=webdomain&su=c1&out=html").find("c1.example") != std::string::npos; }},
};
struct Answers {
  bench::Times times;
  int missing = 0;
};
using Visit = std::array<Answers, Questions.size()>;

class Backups : public trials::HostingTest {
 protected:
  /// What the client gets while the work is done. The work tells how many seconds it took, without what follows it.
  static Visit During(const std::function<double()>& work) {
    Visit visit;
    std::vector<double> rounds;
    const double began = bench::Now();
    double seconds;
    {
      const std::jthread client([&](std::stop_token stop) {
        // Mail passwords pass without TLS only on the server itself.
        const std::string network = "/proc/" + std::to_string(system().Pid()) + "/ns/net";
        ASSERT_EQ(setns(ResHandle(open(network.c_str(), O_RDONLY | O_CLOEXEC)), CLONE_NEWNET), 0);
        while (!stop.stop_requested()) {
          rounds.push_back(bench::Now());
          for (size_t n = 0; n < Questions.size(); ++n) Ask(Questions[n], visit[n]);
        }
      });
      seconds = work();
    }
    const auto after = std::lower_bound(rounds.begin(), rounds.end(), began + seconds * 1000);
    for (Answers& answers : visit) answers.times.resize(after - rounds.begin());
    return visit;
  }

  /// A week begins on Sunday, with a full backup. `number` is 0 for the first of two nights in one week. Returns how
  /// many seconds it took.
  static double RunNight(const std::string& name, int number) {
    const bool sunday = Sh("date -u +%w") == "0\n";
    const int hours = 24 * (number - (sunday ? 0 : 1));
    // A positive offset lies in the west, where it is earlier.
    std::istringstream told(Sh("TZ=DAY" + std::to_string(-hours) + " python3 -c " + testkit::Quote(Night)));
    double seconds = 0, busy = 0, read = 0, written = 0, sent = 0;
    told >> seconds >> busy >> read >> written >> sent;
    printf("%s: %.0f s, %.0f s of processor time; %.0f MB read, %.0f MB written, %.0f MB sent\n", name.c_str(), seconds,
           busy, read / 1e6, written / 1e6, sent / 1e6);
    EXPECT_EQ(Sh("sqlite3 etc/panvera.db 'SELECT name FROM backup_queue WHERE status != 1'"), "") << name;
    EXPECT_TRUE(number == 0 || seconds < 600) << name;
    return seconds;
  }

  static void Compare(const Visit& quiet, const Visit& busy) {
    printf("%-10s %8s %8s %8s %8s\n", "ms, median", "quiet", "at night", "answers", "missing");
    for (size_t n = 0; n < Questions.size(); ++n) {
      const double before = bench::Median(quiet[n].times), now = bench::Median(busy[n].times);
      printf("%-10s %8.2f %8.2f %8zu %8d   %.2f times\n", Questions[n].name, before, now, busy[n].times.size(),
             busy[n].missing, now / before);
      EXPECT_LE(now, 1.2 * before) << Questions[n].name;
      EXPECT_EQ(quiet[n].missing + busy[n].missing, 0) << Questions[n].name;
    }
  }

 private:
  static void Ask(const Question& question, Answers& answers) {
    const double began = bench::Now();
    bool answered = false;
    EXPECT_NO_THROW(answered = question.ask()) << question.name;
    answers.times.push_back(bench::Now() - began);
    answers.missing += !answered;
  }
};

TEST_F(Backups, NobodyFeelsTheNight) {
  const int count = getenv("CUSTOMERS") ? atoi(getenv("CUSTOMERS")) : 1000;
  setlinebuf(stdout);
  bench::Reach(system());
  bench::Crowd().Grow(count, Clients);
  Sh(FillHomes);
  Sh("sqlite3 -cmd '.timeout 9000' etc/panvera.db \"UPDATE users SET backup = 'on'\"");
  Restart();
  testkit::Must(testkit::With("busybox-static") + "cp /bin/busybox ash");
  Sh("install " + testkit::WorkDir() + "/ash /bin/");
  Sh(StartStorage);
  Must(Settings);
  ASSERT_TRUE(Soon("curl -sf -H Host:c1.example http://192.0.2.1/shop/1.html"));

  RunNight("Sunday, all", 0);
  const int changed = std::max(1, count / ChangeOneOf);
  Sh("for n in $(seq " + std::to_string(changed) +
     "); do echo new >>/var/www/c$n/data/www/c$n.example/shop/1.html; done");
  const Visit quiet = During([] {
    std::this_thread::sleep_for(std::chrono::seconds(30));
    return 30;
  });
  const Visit busy = During([&] { return RunNight("The next night, " + std::to_string(changed) + " changed", 1); });
  Compare(quiet, busy);
  EXPECT_EQ(Sh("cat var/backup/panvera/c*/*/*.info | grep -c type=incremental"), std::to_string(count) + "\n");

  const int megabytes = std::stoi(Sh("awk '/VmHWM/ { print $2 }' /proc/$(cat var/panvera.pid)/status")) / 1024;
  printf("The core had %d MB at most\n", megabytes);
  EXPECT_LT(megabytes, 200);
}

}  // namespace
