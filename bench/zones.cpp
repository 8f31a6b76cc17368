// Changes among 10,000 zones on BIND, until the server answers with them. A record: at most 2 times named-checkzone and
// "rndc reload ZONE" run by hand. A new zone: at most 1.5 times named-checkconf and "rndc reconfig".
#include <benchmark/benchmark.h>
#include <kit/panel.h>

namespace {

// Shared by all four benchmarks, so that no name is asked for before it is made: records get 1 to
// 20, new zones 21 to 30. By hand it is also the serial of z1.test, which has to grow for a
// changed zone.
int number = 0;

class ZoneBench : public testkit::PanelTest {
 public:
  static void RecordByHand(benchmark::State& state) {
    Measure(state, "sed -i \"s/ SOA ns root [0-9]*/ SOA ns root $n/; \\$a h$n A 192.0.2.1\" /etc/bind/zones/z1.test",
            "named-checkzone -q z1.test /etc/bind/zones/z1.test && rndc reload z1.test", "h$n.z1.test");
  }

  static void RecordByPanel(benchmark::State& state) {
    Measure(state, "true", Panel + "domain.record.edit sok=ok plid=own.test rtype=a name=h$n ip=192.0.2.1",
            "h$n.own.test");
  }

  static void ZoneByHand(benchmark::State& state) {
    // New zones all use the file of z2.test, whose names are relative and so fit any zone. It has
    // an address only for "ns", hence the name asked for.
    Measure(
        state,
        R"(echo "zone \"n$n.test\" { type master; file \"/etc/bind/zones/z2.test\"; };" >>/etc/bind/named.conf.local)",
        "named-checkconf && rndc reconfig", "ns.n$n.test");
  }

  static void ZoneByPanel(benchmark::State& state) {
    Measure(state, "true", Panel + "domain.edit sok=ok owner_admins=on ip=192.0.2.1 name=n$n.test", "n$n.test");
  }

 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "bind9 bind9-utils bind9-dnsutils"})) return;
    Software("+bind");
    // Written straight into BIND's files, without the panel. The single quotes keep $TTL from the
    // shell.
    InPanel(R"(for n in $(seq 10000); do
      printf '$TTL 60\n@ SOA ns root 0 60 60 600 60\n@ NS ns\nns A 192.0.2.1\n' >/etc/bind/zones/z$n.test
      echo "zone \"z$n.test\" { type master; file \"/etc/bind/zones/z$n.test\"; };"
    done >>/etc/bind/named.conf.local)");
    Must("domain.edit sok=ok owner_admins=on ip=192.0.2.1 name=own.test");
    // Waits until BIND answers for the new zone, so that loading the 10,000 others doesn't fall
    // into the first measurement.
    EXPECT_TRUE(Soon("dig @127.0.0.1 +short own.test", "192.0.2.1"));
  }

 private:
  static inline const std::string Panel = "sbin/axoctl -m panvera ";

  // All three strings are shell text in which $n is the new number. The clock starts after
  // `prepare` and stops once the answer for `name` contains 192, so the dig calls are included. If
  // `change` fails, a bare `exit` passes its status on, and that throws. Its output is dropped, as
  // only the nanoseconds may be left to parse. With +norecurse the server answers from what it has
  // itself.
  static void Measure(benchmark::State& state, const std::string& prepare, const std::string& change,
                      const std::string& name) {
    for (auto _ : state) {
      const auto spent =
          InPanel("n=" + std::to_string(++number) + "; " + prepare + "; began=$(date +%s%N); { " + change +
                  "; } >/dev/null || exit; for try in $(seq 500); do dig @127.0.0.1 +norecurse +short " + name +
                  " | grep -q 192 && break; done; echo $(($(date +%s%N) - began))");
      if (spent.code != 0) throw std::runtime_error(spent.text);
      state.SetIterationTime(std::stod(spent.text) / 1e9);
    }
  }
};

BENCHMARK(ZoneBench::RecordByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);
BENCHMARK(ZoneBench::RecordByPanel)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);
BENCHMARK(ZoneBench::ZoneByHand)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(5);
BENCHMARK(ZoneBench::ZoneByPanel)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(5);

TEST_F(ZoneBench, Speed) {
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
