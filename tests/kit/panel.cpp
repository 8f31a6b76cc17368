#include "kit/panel.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <regex>
#include <stdexcept>
#include <thread>

#include "kit/browser.h"

namespace testkit {

namespace {

constexpr char Network[] = R"(
  set -e
  ip netns add outside
  ip link add eth0 type veth peer name eth0 netns outside
  number=0
  for ip in ip 'ip -n outside'; do
    number=$((number + 1))
    printf '%s\n' "addr add 192.0.2.$number/24 dev eth0" "addr add 2001:db8::$number/64 dev eth0 nodad" \
      'link set lo up' 'link set eth0 up' | $ip -batch -
  done
  ip route add default via 192.0.2.2
  # It refuses each question at once. By default it would say so only once a second.
  ip netns exec outside sh -c 'cd /proc/sys/net; echo 0 >ipv4/icmp_ratelimit; echo 0 >ipv6/icmp/ratelimit' || true
  echo 'nameserver 127.0.0.1' >/etc/resolv.conf  # a question is refused at once, unless a test has a name server
  mkdir -p /etc/network
  printf 'auto eth0\niface eth0 inet static\n\taddress 192.0.2.1/24\niface eth0 inet6 static\n\taddress 2001:db8::1/64\n' \
    >/etc/network/interfaces)";

std::string Succeeded(const std::string& what, const Output& output) {
  if (output.code != 0) throw std::runtime_error(what + ": " + output.text);
  return output.text;
}

}  // namespace

void PanelTest::SetUpTestSuite() {
  if (Boot({})) Install();
}

bool PanelTest::Host(const Packages& packages) {
  if (!Boot(packages)) return false;
  Succeeded("the network", InPanel(Network));
  Install();
  // As with the system's resolver: else each question would wait for the Internet.
  Succeeded("the resolvers", InPanel("echo 'PublicResolvers 192.0.2.2' >>etc/panvera.conf"));
  return true;
}

void PanelTest::Software(const std::string& changes) {
  const std::string named =
      std::regex_replace(changes, std::regex("(^| )([-+])(?!panvera-pkg-|tvo-)"), "$1$2panvera-pkg-");
  Succeeded(named, InPanel("timeout 900 sbin/feature " + named));
}

void PanelTest::AddUser(const std::string& name, const std::string& fields) {
  Must("user.edit sok=ok name=" + name + " passwd=" + name + "-secret " + fields);
}

std::string PanelTest::Must(const std::string& request) {
  return Succeeded(request, Call(request));
}

testing::AssertionResult PanelTest::Soon(const std::string& line, const std::string& text) {
  using namespace std::chrono;
  const auto begin = steady_clock::now();
  for (int tries = 1;; ++tries) {
    const auto last = InPanel(line);
    if (last.code == 0 && last.text.find(text) != std::string::npos) return testing::AssertionSuccess();
    // A line can cost more than what it waits for, and on a busy machine few tries fit into the time.
    const auto waited = duration_cast<milliseconds>(steady_clock::now() - begin);
    if (waited > seconds(120) && tries >= 12)
      return testing::AssertionFailure() << line << " ends with " << last.code << " and prints: " << last.text;
    std::this_thread::sleep_for(std::clamp(waited / 10, milliseconds(150), milliseconds(1000)));
  }
}

void PanelTest::LogIn(Browser& browser, const std::string& user) {
  static int logins = 0;
  const std::string ask = "curl -ksS " + PanelUrl, key = "0123456789abcdef" + std::to_string(++logins);
  if (InPanel(ask).code != 0) InPanel("sbin/webgated 127.0.0.1 1500");
  if (const auto up = Soon(ask); !up) throw std::runtime_error(up.message());
  Must("session.newkey username=" + user + " key=" + key);
  browser.Open(PanelUrl + "?func=auth&key=" + key);
}

void PanelTest::ReachCore() {
  std::filesystem::remove_all("tmp");  // the core's sockets
  std::filesystem::create_directory_symlink("/proc/" + std::to_string(system().Pid()) + "/root" + PanelDir() + "/tmp",
                                            "tmp");
}

void PanelTest::LockAll(const std::string& user) {
  Succeeded("the locks", InPanel("runuser -u " + user + R"sh( -- python3 -c "
import fcntl, subprocess, time
find = 'find /run /etc /var/lib /var/spool -type f -readable -newer /proc/1 -print0 2>/dev/null'
held = [open(path, 'rb') for path in subprocess.run(find, shell=True, capture_output=True).stdout.split(b'\0') if path]
for file in held:
    for lock, kind in (fcntl.lockf, fcntl.LOCK_SH), (fcntl.flock, fcntl.LOCK_EX):
        try: lock(file, kind | fcntl.LOCK_NB)
        except OSError: pass
time.sleep(20)
" >/dev/null 2>&1 & sleep 2)sh"));
}

std::string PanelTest::Complaints() {
  return InPanel("grep -E '^[^]]*] [^ ]+ [^ ]*(WARNING|ERROR|FATAL) ' var/panvera.log").text;
}

void PanelTest::Install() {
  // An installation that was in use on this machine is no new one.
  const auto made =
      InPanel("rm -rf var tmp etc/panvera* etc/*.cache && echo root:" + std::string(RootPassword) + " | chpasswd");
  ASSERT_EQ(made.code, 0) << made.text;
  Restart();
}

void PanelTest::Restart() {
  // One that crashes at its end leaves the file.
  const auto stopped = InPanel(
      "pid=$(cat var/panvera.pid 2>/dev/null) && kill $pid || exit 0;"
      " timeout 120 tail --pid=$pid -f /dev/null && ! grep -x $pid var/panvera.pid");
  ASSERT_EQ(stopped.code, 0) << stopped.text;
  const auto started = Call("whoami");
  ASSERT_EQ(started.code, 0) << started.text << InPanel("tail -n 30 var/panvera.log").text;
}

void PanelTest::AddModule(const std::string& name) {
  const auto added = InPanel("cp ../tests/lib/" + name + ".so lib/ && echo '<axodata><library name=\"" + name +
                             "\"/></axodata>' >etc/xml/" + name + ".xml");
  ASSERT_EQ(added.code, 0) << added.text;
}

Output PanelTest::Call(const std::string& request) {
  return system().Run("sbin/axoctl -m panvera " + request, PanelDir(), 300);
}

Output PanelTest::InPanel(const std::string& line) {
  return system().Run(line, PanelDir());
}

}  // namespace testkit
