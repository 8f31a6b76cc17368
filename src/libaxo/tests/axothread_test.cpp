/*
 * Exercises thread handles, locks, conditions, per-thread values, published thread states and
 * thread lists. Most tests start a second thread, let it act on an object captured by reference,
 * and join it before that object goes out of scope. Where the order of events matters, it is
 * forced by joins, promises or a held lock. State tests look threads up by a textual id that the
 * thread registers itself with InitState.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_list.h>
#include <libaxo/axothread_state.h>
#include <signal.h>

#include <chrono>
#include <future>

namespace {

using namespace axo_thread;
using testing::ElementsAre;
using testing::HasSubstr;

// Runs a function in a thread and waits for it.
template <class Body>
void InThread(Body body) {
  Handle thread(std::move(body));
  // The join lets a body capture the caller's locals by reference, and makes what it wrote visible
  // to the caller afterwards.
  thread.join();
}

TEST(Handle, RunsAndJoins) {
  Handle empty;
  EXPECT_FALSE(empty.joinable() || empty == Current());
  EXPECT_EQ(testkit::Caught([&] { empty.get_id(); }), "There is no thread associated with this handle");

  Id ran = None;
  Handle thread([&] {
    ran = Current();
    throw 1;  // ends the thread quietly
  });
  // Read while the handle still has its thread, to compare with the id the thread saw for itself.
  const Id id = thread.get_id();
  thread.join();
  EXPECT_TRUE(IsSame(ran, id));
  EXPECT_EQ(testkit::Caught([&] { thread.join(); }), "This thread is not joinable");
}

// A POSIX thread inherits the signal mask of its creator, so the caller blocks SIGUSR1 first and
// the new thread must still find it unblocked.
TEST(Handle, StartsWithoutBlockedSignals) {
  sigset_t usr1, mask;
  sigemptyset(&usr1);
  sigaddset(&usr1, SIGUSR1);
  pthread_sigmask(SIG_BLOCK, &usr1, nullptr);
  // Starts as true so that the test fails if the body does not run.
  bool blocked = true;
  InThread([&] {
    sigset_t own;
    // With a null set the call changes nothing and only reports the current mask.
    pthread_sigmask(SIG_BLOCK, nullptr, &own);
    blocked = sigismember(&own, SIGUSR1);
  });
  EXPECT_FALSE(blocked);
  // Unblocks the signal again and, in the same call, fetches the mask from before, which shows
  // that starting a thread left the caller's own mask alone.
  pthread_sigmask(SIG_UNBLOCK, &usr1, &mask);
  EXPECT_TRUE(sigismember(&mask, SIGUSR1));
}

TEST(SafeLock, BelongsToItsThread) {
  SafeLock lock;
  int sum = 0;
  {
    const SafeSection outer(lock);
    { const SafeSection inner(lock); }
    // The inner section has ended by now, but its release must undo only its own entry.
    EXPECT_TRUE(lock.IsOwner());
    InThread([&] { EXPECT_FALSE(lock.IsOwner()); });
  }
  EXPECT_FALSE(lock.IsOwner());
  // Two threads add 10,000 each. Without mutual exclusion some increments would overwrite each
  // other and the sum would fall short of 20,000.
  const auto add = [&] {
    for (int i = 0; i < 10'000; ++i) {
      const SafeSection section(lock);
      ++sum;
    }
  };
  Handle a(add), b(add);
  a.join();
  b.join();
  EXPECT_EQ(sum, 20'000);
}

TEST(Condition, GivesTheLockAwayWhileItWaits) {
  SafeLock lock;
  Condition condition;
  SafeSection section(lock);
  // The deadline has long passed and nobody notifies, so the wait gives up, with the lock held
  // again.
  EXPECT_FALSE(condition.WaitUntil(section, 0));
  bool done = false;
  // This thread can't enter its section while the main thread holds the lock, so done can become
  // true only if Wait releases it. The loop around Wait covers wakeups without a notification and
  // a notification that came earlier.
  Handle other([&] {
    const SafeSection inside(lock);
    done = true;
    condition.NotifyOne();
  });
  while (!done) condition.Wait(section);
  EXPECT_TRUE(lock.IsOwner());
  other.join();
  // Waiting through an inner section is refused: releasing one level would leave the outer one
  // holding the lock, and no other thread could get in to notify.
  SafeSection nested(lock);
  EXPECT_EQ(testkit::Caught([&] { condition.Wait(nested); }), "Bad safe section");
}

TEST(RwLock, LetsTheWriterIn) {
  RwLock lock;
  {
    // The writer may lock again for writing and for reading in its own thread, but TryLockWrite
    // fails even for that thread.
    const LockWrite write(lock), again(lock);
    const LockRead read(lock);
    EXPECT_FALSE(TryLockWrite(lock));
    InThread([&] { EXPECT_FALSE(TryLockWrite(lock)); });
  }
  {
    // With false the lock is taken for reading: another thread can read alongside, while a writer
    // is kept out.
    const LockReadWrite read(lock, false);
    InThread([&] {
      const LockRead together(lock);
      EXPECT_FALSE(TryLockWrite(lock));
    });
  }
  EXPECT_TRUE(TryLockWrite(lock));
}

TEST(NamedLocks, KeepNamesApart) {
  MultiMutex names;
  names.Lock("a");
  // MultiMutex does not let its holder in twice, unlike the MultiSafeLock below, where a nested
  // section on the same name passes.
  EXPECT_FALSE(names.TryLock("a"));
  EXPECT_TRUE(names.TryLock("b"));
  names.Unlock("a");
  EXPECT_TRUE(names.TryLock("a"));

  MultiSafeLock owners;
  std::atomic<bool> entered = false;
  // Declared outside the block because it must be joined after the outer section ends; joining
  // inside would wait forever for a thread that waits for "a".
  Handle other;
  {
    const MultiSafeSection outer(owners, "a");
    { const MultiSafeSection nested(owners, "a"); }
    InThread([&] { const MultiSafeSection aside(owners, "b"); });
    other = Handle([&] {
      const MultiSafeSection waiting(owners, "a");
      entered = true;
    });
    // Gives the other thread time to reach its section. If it is slow to start, the check below
    // still passes, so a correct lock can't fail here by timing.
    axo_proc::Sleep(20);
    EXPECT_FALSE(entered);
  }
  other.join();
  EXPECT_TRUE(entered);
}

TEST(AutoKey, GivesEachThreadItsOwn) {
  // Static because the member functions of a local struct can't use the automatic variables around
  // it.
  static std::atomic<int> alive = 0;
  struct Slot {
    Slot() { ++alive; }
    ~Slot() { --alive; }
    int value = 0;
  };
  AutoKey<Slot> key;
  InThread([&] {
    // The first access creates the thread's Slot and the next one finds the same, hence a value of
    // 2 with one Slot alive. The end of the thread destroys it.
    ++key->value;
    EXPECT_EQ(++key->value, 2);
    EXPECT_EQ(alive, 1);
  });
  EXPECT_EQ(alive, 0);
}

// --- States ---

TEST(State, IsSeenByOthers) {
  // ready holds the reader back until the state is complete, and seen keeps the worker from
  // finishing while it is inspected.
  std::promise<void> ready, seen;
  Handle thread([&] {
    InitState("worker", "started");
    SetStateC("file.read");
    SetInfo("ip", "192.0.2.1");
    ready.set_value();
    seen.get_future().wait();
  });
  ready.get_future().wait();
  State state = GetState("worker");
  EXPECT_EQ(state.Word() + " " + state.GetInfo("ip") + state.GetInfo("nothing"), "file.read 192.0.2.1");
  EXPECT_TRUE(state.MayFail() && !state.Failed());
  EXPECT_LE(long{axo_date::AccurateDateTime()} - long{state.Changed()}, 1);
  // The id belongs to the first thread, so this one stays unregistered: its info is not kept, and
  // nothing may be printed about it.
  InThread([] {
    testing::internal::CaptureStdout();
    InitState("worker", "second");  // taken
    SetInfo("ip", "x");
    EXPECT_EQ(GetInfo("ip") + testing::internal::GetCapturedStdout(), "");
  });
  seen.set_value();
  thread.join();
  // The state can still be read by id after its thread has been joined.
  EXPECT_EQ(GetState("worker").Word(), "finished");
}

TEST(State, StopsAThreadAtItsNextStep) {
  SetStateC("nothing");  // not registered
  InThread([] {
    InitState("victim", "started");
    FailIt("nobody");
    SetStateC("a");
    // This only sets a mark. The thread stops at its own next state change, which throws Aborted.
    FailIt("victim");
    {
      // Holds the mark off until this object goes; the end of the inner one must not lift the
      // protection early.
      const NoFail whole;
      { const NoFail inner; }
      SetStateC("b");
    }
    EXPECT_THROW(SetStateC("c"), Aborted);
    EXPECT_THROW(SetStateS("c"), Aborted);
    // The refused changes to "c" threw before storing anything, so "b" is still there.
    EXPECT_EQ(GetState("victim").Word(), "b");
    // A state change in a destructor during unwinding must not throw, since a second exception
    // leaving it would end the process. The mark is still set, yet "cleaning" gets through.
    struct Cleaner {
      ~Cleaner() { SetStateC("cleaning"); }
    };
    try {
      const Cleaner cleaner;
      throw 1;
    } catch (int) {
    }
    EXPECT_EQ(GetState("victim").Word(), "cleaning");
    // After this call "d" passes despite the mark; once InitState has run, "e" is stopped again.
    SetFailState("last");
    SetStateC("d");
    InitState("other", "again");  // keeps the id and the mark
    EXPECT_THROW(SetStateC("e"), Aborted);
    SetNoFail();
  });
}

TEST(State, StaysWholeUnderLoad) {
  std::atomic<bool> stop = false;
  Handle thread([&] {
    InitState("busy", "started");
    while (!stop) {
      SetStateC("constant");
      SetStateS("text that needs memory of its own");
    }
  });
  // The writer keeps switching between a literal and a longer text while this loop reads. Each
  // read must yield one whole word, not a mix and not released memory.
  for (int i = 0; i < 2'000; ++i) {
    const std::string word = GetState("busy").Word();
    ASSERT_TRUE(word == "constant" || word == "text that needs memory of its own" || word == "started" ||
                word == "finished")
        << word;
  }
  stop = true;
  thread.join();
}

// --- Lists ---

TEST(List, CollectsItsThreads) {
  List list(0, 5);
  std::atomic<bool> stop = false;
  const auto body = [&stop] {
    while (!stop) axo_proc::Sleep(1);
  };
  list.Start("worker", body);
  list.Start(List::NoInitState, body);
  // A name is taken while its thread is in the list, and the refused start adds nothing to the
  // size.
  EXPECT_THROW(list.Start("worker", body), axo_err::Exists);
  EXPECT_EQ(list.Size(), 2);
  std::vector<std::string> ids;
  list.GetList(ids);
  EXPECT_THAT(ids, ElementsAre(testing::MatchesRegex("[0-9a-f]{16}"), "worker"));
  // Returns although both bodies are still looping, so an unknown id is not waited for.
  list.Wait("unknown");
  // Has to come before the waits, because the bodies loop until they see it.
  stop = true;
  list.Wait("worker");
  // The name is free again after Wait, and a body that throws is collected like others.
  list.Start("worker", [] { throw 1; });
  list.WaitAll();
  EXPECT_EQ(list.Size(), 0);
}

TEST(List, StopsThoseThatTakeTooLong) {
  axo_log::Init("threads", axo_log::WARNING);
  const auto began = std::chrono::steady_clock::now();
  {
    // The block makes the list's destructor run before the time and the log are checked. Left
    // alone, the thread would go through a thousand sleeps; the destructor has to cut that short.
    List list(1, 5);
    list.Start("slow", [] {
      for (int i = 0; i < 1000; ++i) axo_proc::Sleep(10);
    });
  }
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(5));
  axo_log::Close();
  EXPECT_THAT(testkit::ReadFile("var/threads.log"), HasSubstr("Trying to terminate thread 'slow'"));
}

}  // namespace
