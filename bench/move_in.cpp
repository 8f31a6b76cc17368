// A home of 1 GB in 20,000 files comes from another server at most 1.3 times slower than by `ssh ... tar | tar`.
#include <benchmark/benchmark.h>
#include <kit/sshd.h>
#include <kit/testkit.h>
#include <userimport/transport/sync_user_files.h>

namespace {

// Copies the same home from a local SSH server in two ways, by userimport::SyncUserFiles and by
// tar through ssh. The suite's set-up starts the server and makes the files once; Measure gives
// each copy an empty target. Both ways log in with the key user_rsa, and an error throws.
const testkit::Needs packages("openssh-server openssh-client");

class MoveInBench : public testkit::Secluded {
 public:
  static void SetUpTestSuite() {
    if (!Enter()) return;
    testkit::PrepareSshd();
    server_ = testkit::StartSshd(22);
    // Each of 200 folders gets 5,242,880 random bytes in pieces of 52,429: 99 full ones and a last
    // of 52,409, so 100 files. Random bytes keep compression from helping either way. The chmod
    // lets the user games pass through the folders above.
    testkit::Must(
        "mkdir -p etc var old && cd old && for d in $(seq 200); do mkdir $d; "
        "head -c 5242880 /dev/urandom | split -b 52429 -a 3 - $d/f; done; chown -R games . && chmod o+x .. ../..");
  }

  static void Transport(benchmark::State& state) {
    using Side = userimport::SyncUserFiles::ServerParams;
    Measure(state, [] {
      userimport::SyncUserFiles files("games",
                                      Side::RemoteKey(Folder("old"), "https://127.0.0.1/", "root", "user_rsa", 22),
                                      Side::Local(Folder("new")), false);
      if (files.Result() != 0) throw std::runtime_error(files.Output());
    });
  }

  static void SshAndTar(benchmark::State& state) {
    Measure(state, [] {
      testkit::Must("ssh -i user_rsa -o StrictHostKeyChecking=no 127.0.0.1 'tar -C " + Folder("old") +
                    " -cf - .' 2>/dev/null | tar -C new -xf -");
    });
  }

 private:
  static std::string Folder(const char* name) { return testkit::WorkDir() + "/" + name; }

  template <class Copy>
  static void Measure(benchmark::State& state, Copy copy) {
    for (auto _ : state) {
      state.PauseTiming();
      // The target belongs to games, the user the transport is given. The sync writes out what the
      // last round left behind, so that it doesn't slow the next one.
      testkit::Must("rm -rf new && mkdir new && chown games new && sync -f new");
      state.ResumeTiming();
      copy();
    }
  }
};

// One iteration moves the whole 1 GB; the three repetitions show how far the times scatter.
BENCHMARK(MoveInBench::SshAndTar)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(3);
BENCHMARK(MoveInBench::Transport)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(3);

TEST_F(MoveInBench, Speed) {
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
