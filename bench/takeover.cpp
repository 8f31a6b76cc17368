// A server of the previous major version with 40 sites and 200 mailboxes. Reading it takes at most 1.3 times as long
// as its client needs for as many empty answers, and the import of 300 users at most 1.3 times as long as the same
// requests over one connection.
#include <benchmark/benchmark.h>
#include <kit/panel.h>

#include <chrono>

#include "ask.h"

namespace {

constexpr int Users = 300;

class TakeoverBench : public testkit::PanelTest {
 public:
  static void Collect(benchmark::State& state) {
    // EmptyAnswers takes the number of its requests from the lines of this file, so it must hold
    // those of this run alone.
    for (auto _ : state) Time(state, "rm -f /usr/local/panvera/calls; sbin/migrate_panvera4 collect");
  }
  static void EmptyAnswers(benchmark::State& state) {
    // With 250 lines in the file, axoctl is started 250 times, one after another.
    for (auto _ : state)
      Time(state, "cd /usr/local/panvera; for i in $(seq $(wc -l <calls)); do sbin/axoctl -m panvera -o xml x; done");
  }
  static void Import(benchmark::State& state) {
    // Outside the measured time, which is only what Time reports. The store is filled once, which
    // suits the single iteration.
    Store();
    for (auto _ : state) Time(state, "sbin/migrate_panvera4 import");
  }
  static void Requests(benchmark::State& state) {
    // Names begin with "b", those of Import with "a", so the two sets of 300 users don't collide
    // on the same server.
    for (auto _ : state)
      for (int i = 0; i < Users; ++i) bench::Ask("func=injection&elid=users&out=xml" + User("b", i, "&", "=", ""));
  }

 protected:
  static void Fill() {
    Sh("bash " + testkit::SourceDir() + "/panel/userimport/migrate_panvera4/tests/oldpanel.sh");
    // Keeps three of the script's replies and writes the others anew. A list is a file named after
    // its function; the form of one element has the element's name after a comma, such as
    // "wwwdomain.edit,s1.example". All sites share one form, and so do all mailboxes.
    Sh(R"sh(cd /usr/local/panvera/replies && ls | grep -vE '^(feature|pathlist|paramlist)$' | xargs rm &&
      echo '<doc><elem><MailDir>on</MailDir></elem></doc>' >optionlist
      { echo '<doc>'; for f in wwwdomain emaildomain email; do echo "<elem><name>$f</name></elem>"; done; echo '</doc>'; } >eventlist
      site='<owner>anna</owner><docroot>/var/www/anna/data/www</docroot><ip>192.0.2.1</ip><php>phpcgi</php>'
      { echo '<doc>'; for i in $(seq 40); do echo "<elem><name>s$i.example</name></elem>"
        echo "<doc>$site</doc>" >wwwdomain.edit,s$i.example; done; echo '</doc>'; } >wwwdomain
      { echo '<doc>'; for i in $(seq 200); do echo "<elem><name>b$i@a.test</name></elem>"
        echo '<doc><quota>50</quota></doc>' >email.edit,b$i@a.test; done; echo '</doc>'; } >email)sh");
  }

  /// A store with nothing but users.
  static void Store() {
    std::string rows;
    for (int i = 0; i < Users; ++i) rows += "<elem>" + User("a", i, "<", ">", "</") + "</elem>";
    testkit::WriteFile("rows", "<doc><data type='db' name='users'>" + rows + "</data></doc>");
    // The file written above under a bare name is read here from WorkDir(), so both must mean the
    // same folder.
    Sh("rm -f var/panvera4data/done; cp " + testkit::WorkDir() + "/rows var/panvera4data/meta.xml");
    Must("optionlist.edit elid=EnableOldBackup value=on sok=ok");
    Restart();
  }

  static void Sh(const std::string& line) {
    const auto done = InPanel(line);
    if (done.code) throw std::runtime_error(line + ": " + done.text);
  }

 private:
  // Writes the same fields for both ways of creating a user. With "<", ">" and "</" the name
  // becomes "<name>a0</name>"; with "&", "=" and an empty end it becomes "&name=b0", as a query
  // has no closing part.
  static std::string User(const std::string& prefix, int number, const std::string& before, const std::string& after,
                          const std::string& end) {
    std::string text;
    const std::string name = prefix + std::to_string(number);
    for (const auto& [field, value] : StringMap{{"name", name}, {"level", "16"}, {"active", "on"}, {"home", "/x"}})
      text += before + field + after + value + (end.empty() ? "" : end + field + ">");
    return text;
  }

  // Takes the time around the whole call, including the way into the panel's system, which Collect
  // and EmptyAnswers thus bear alike. The redirection applies to the last command of the line, and
  // a loop counts as one. A failing command throws before any time is set.
  static void Time(benchmark::State& state, const std::string& line) {
    const auto began = std::chrono::steady_clock::now();
    Sh(line + " >/dev/null");
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count());
  }
};

// Benchmarks run in the order of these lines, and EmptyAnswers needs the file that Collect leaves
// behind.
BENCHMARK(TakeoverBench::Collect)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);
BENCHMARK(TakeoverBench::EmptyAnswers)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);
BENCHMARK(TakeoverBench::Import)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);
BENCHMARK(TakeoverBench::Requests)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

TEST_F(TakeoverBench, Speed) {
  Fill();
  bench::Reach(system());
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
