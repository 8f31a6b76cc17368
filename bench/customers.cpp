// 1,000 customers (or as many as CUSTOMERS says), each with site, zone, database, mail box and FTP account.
// The panel's own share of each operation, which is the core's CPU time: at the last at most 1.5 times that at the
// 10th. Every list of the menus, and those of its first row: below 30 ms a page, also while customers are made. The
// core: starts in less than 2 s, and stays below 150 MB. And the first customer's site and zone, asked all the time,
// never miss an answer.
#include <fcntl.h>
#include <kit/panel.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/reshandle.h>
#include <sched.h>
#include <trials/hosting.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <sstream>
#include <thread>

#include "crowd.h"

namespace {

using namespace std::chrono_literals;
using bench::Do, bench::Exchange, bench::Limits, bench::Making, bench::Median, bench::Now, bench::Operation,
    bench::Times;

constexpr int Early = 10, Rounds = 5, Clients = 4;

// After `Making` the customer stays; this leaves nothing of him.
const std::vector<Operation> Using = {
    {"new record", "domain.record.edit&sok=ok&su=#&plid=#.example&rtype=a&name=shop&ip=192.0.2.1"},
    {"change site", "webdomain.edit&sok=ok&su=#&elid=#.example&aliases=shop.#.example"},
    {"change customer", "user.edit&sok=ok&elid=#&fullname=Somebody" + Limits},
    {"suspend customer", "user.suspend&elid=#"},
    {"resume customer", "user.resume&elid=#"},
    {"delete customer", "user.delete&elid=#"},
};

std::string Ask(const std::string& query) {
  return bench::Ask("func=" + query);
}

// Asks for the first customer's site and zone from the other host, until it is destroyed.
class Visitor {
 public:
  explicit Visitor(const std::string& network) : thread_([=, this](std::stop_token stop) { Visit(network, stop); }) {}
  ~Visitor() {
    thread_.request_stop();
    thread_.join();
    printf("The first customer was asked %d times: his site missed %d, his zone %d\n", asked_, site_, zone_);
    EXPECT_GT(asked_, 0);
    EXPECT_EQ(site_ + zone_, 0);
  }

 private:
  void Visit(const std::string& network, std::stop_token stop) {
    using namespace std::string_literals;
    ASSERT_EQ(setns(ResHandle(open(network.c_str(), O_RDONLY | O_CLOEXEC)), CLONE_NEWNET), 0);
    for (; !stop.stop_requested(); std::this_thread::sleep_for(2ms), ++asked_) {
      const std::string page = Exchange(SOCK_STREAM, 80, "GET /first.txt HTTP/1.0\r\nHost: c1.example\r\n\r\n");
      site_ += !page.starts_with("HTTP/1.1 200");
      const std::string address = Exchange(SOCK_DGRAM, 53, "id\0\0\0\1\0\0\0\0\0\0\2c1\7example\0\0\1\0\1"s);
      zone_ += address.find("\0\4\300\0\2\1"s) == std::string::npos || address[7] == 0;
    }
  }

  int asked_ = 0, site_ = 0, zone_ = 0;
  std::jthread thread_;
};

class Customers : public trials::HostingTest {
 protected:
  struct Cost {
    double own, whole;
  };
  using Costs = std::map<std::string, Cost>;
  using Pages = std::map<std::string, Times>;

  bench::Crowd crowd_;

  // The core's process as this machine sees it.
  static int Core() {
    return std::stoi(testkit::Shell("pgrep -o -x core --nslist pid --ns " + std::to_string(system().Pid())).text);
  }

  // The web server reads the last change in the background, and its old workers take long to give their memory back.
  // Both empty the processor's caches, which would count as the core's time.
  static void Settle() {
    Ask("db.unfinished");  // as cron does each minute
    Sh("for try in $(seq 400); do ls -A var/unfinished | grep . || [ $(pgrep -cx nginx) -gt $(($(nproc) + 1)) ] || "
       "break; sleep 0.05; done");
  }

  // The next customer comes and goes a few times.
  Costs Measure() {
    clockid_t core;
    if (clock_getcpuclockid(Core(), &core) != 0) throw std::runtime_error("no core");
    std::map<std::string, Times> own, whole;
    for (int round = 0; round < Rounds; ++round) {
      const std::string name = "guest" + std::to_string(++guests_);
      for (const auto* table : {&Making, &Using}) {
        for (const Operation& operation : *table) {
          Settle();
          const double used = Now(core), began = Now();
          Do(operation, name);
          whole[operation.name].push_back(Now() - began);
          own[operation.name].push_back(Now(core) - used);
        }
      }
    }
    Costs costs;
    for (const auto& [name, times] : own) costs[name] = {Median(times), Median(whole[name])};
    return costs;
  }

  // The server's programs and daemons empty the processor's caches, the more the larger they are, and what else the
  // machine does varies. So the panel with few customers is another one, measured beside the full one.
  static Costs MeasureSmallPanel() {
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    const testkit::Output small = testkit::Shell("CUSTOMERS=" + std::to_string(Early) + " " + self);
    if (small.code != 0) throw std::runtime_error(small.text);
    Costs costs;
    std::istringstream lines(small.text);
    for (std::string line; std::getline(lines, line);) {
      if (str::GetWord(line) != "cost") continue;
      const double own = std::stod(str::GetWord(line));
      const double whole = std::stod(str::GetWord(line));
      costs[line] = {own, whole};
    }
    return costs;
  }

  void Compare(const Costs& early, const Costs& late) const {
    const int last = crowd_.size() + 1;
    printf("%-18s %20s %20s\n", "ms, median", "the panel's own", "programs, daemons");
    printf("%-18s %9d %10d %9d %10d\n", "at customer", Early, last, Early, last);
    for (const auto* table : {&Making, &Using}) {
      for (const Operation& operation : *table) {
        const Cost &a = early.at(operation.name), &b = late.at(operation.name);
        printf("%-18s %9.1f %10.1f %9.1f %10.1f   own share %.2f times\n", operation.name.c_str(), a.own, b.own,
               a.whole - a.own, b.whole - b.own, b.own / a.own);
        EXPECT_TRUE(b.own <= 1.5 * a.own) << operation.name;
      }
    }
  }

  // Those of the administrator's menu, and of a customer's.
  static Pages Lists() {
    Pages lists;
    for (const std::string who : {"", "&su=c1"}) {
      const axo_xml::XmlString menu(Ask("menu&out=xml" + who));
      for (const auto& node : menu.GetNodes("//node[@type='list']")) {
        const std::string list = node.GetProp("name");
        // That of the backups has no rows until they are set up.
        if (bench::Answer("func=" + list + "&out=devel" + who).find("<error ") != std::string::npos) continue;
        lists[list + who];
        AddListsOfRow(lists, list, who);
      }
    }
    return lists;
  }

  static void AddListsOfRow(Pages& lists, const std::string& list, const std::string& who) {
    const axo_xml::XmlString page(Ask(list + "&out=devel" + who));
    const std::string key = page.GetNode("/doc/metadata").GetProp("key");
    const auto row = page.GetNode("/doc/elem[1]/" + (key.empty() ? "id" : key));
    if (!row) return;
    for (const auto& button : page.GetNodes("//toolbtn[@type='list' or @type='editlist']")) {
      const std::string query = button.GetProp("func") + who + "&elid=" + str::url::Encode(row.Str());
      const axo_xml::XmlString behind(bench::Answer("func=" + query + "&out=devel"));
      if (behind.GetNode("/doc[not(error)]/metadata[@type='list']")) lists[query];
    }
  }

  static void Turn(Pages& lists) {
    for (auto& [list, times] : lists) {
      const double began = Now();
      Ask(list + "&out=html&p_cnt=50");
      times.push_back(Now() - began);
    }
  }

  static void Compare(const Pages& quiet, const Pages& busy) {
    printf("%-56s %9s %14s\n", "a page, ms, median", "quiet", "during changes");
    for (const auto& [list, times] : quiet) {
      printf("%-56s %9.1f %14.1f\n", list.c_str(), Median(times), Median(busy.at(list)));
      EXPECT_TRUE(std::max(Median(times), Median(busy.at(list))) < 30) << list;
    }
  }

  static void CheckCore() {
    const int megabytes = std::stoi(Sh("awk '/VmHWM/ { print $2 }' /proc/$(cat var/panvera.pid)/status")) / 1024;
    Sh("pid=$(cat var/panvera.pid); kill $pid; tail -s 0.05 --pid=$pid -f /dev/null");
    const double began = Now();
    Must("whoami");
    const double start = Now() - began;
    printf("The core had %d MB at most, and starts in %.0f ms\n", megabytes, start);
    EXPECT_LT(megabytes, 150);
    EXPECT_LT(start, 2000);
  }

 private:
  int guests_ = 0;
};

TEST_F(Customers, TheLastCostsLikeTheTenth) {
  const int asked = getenv("CUSTOMERS") ? atoi(getenv("CUSTOMERS")) : 1000;
  const int count = asked == Early ? Early : std::max(asked, 3 * Early);
  setlinebuf(stdout);
  bench::Reach(system());

  crowd_.Grow(1);
  Sh("echo first >/var/www/c1/data/www/c1.example/first.txt");
  ASSERT_TRUE(Soon("curl -sf -H Host:c1.example http://192.0.2.1/first.txt && dig @192.0.2.1 +short c1.example",
                   "first\n192.0.2.1"));
  crowd_.Grow(2);  // meanwhile the workers end that don't know the site
  const Visitor visitor(bench::RootOf(system()) + "/run/netns/outside");
  crowd_.Grow(Early - 1);
  if (count == Early) {  // see MeasureSmallPanel
    for (const auto& [name, cost] : Measure()) printf("cost %f %f %s\n", cost.own, cost.whole, name.c_str());
    return;
  }

  crowd_.Grow(count - Early, Clients);
  Pages quiet = Lists(), busy = quiet;
  {
    const std::jthread reader([&](std::stop_token stop) {
      do EXPECT_NO_THROW(Turn(busy));
      while (!stop.stop_requested());
    });
    crowd_.Grow(count - 1);
  }
  const Costs few = MeasureSmallPanel();
  Compare(few, Measure());
  crowd_.Grow(count);
  for (int round = 0; round < Rounds; ++round) Turn(quiet);
  Compare(quiet, busy);
  CheckCore();
}

}  // namespace
