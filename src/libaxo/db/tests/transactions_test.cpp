/*
 * Puts the record cache through transactions of several threads, of a disk that takes no more and
 * of processes killed at work, and compares what it says with what SQL finds. The fixture commits
 * two users at level 0; its tests let threads share that one cache, each in a transaction of its
 * own. Reading begins a transaction just as writing does, so a mere look is often followed by a
 * commit, without which the thread would stay with its old state.
 */
#include <libaxo/axojob.h>
#include <malloc.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>

#include "dbkit.h"

using namespace dbkit;

namespace {

class Transactions : public Database {
 protected:
  Transactions() : cache(params, 256) {
    cache.Register<User>();
    cache.Register<Site>();
    auto user = cache.Get<User>();
    // The first round finds ann empty and fills it, the second finds it filled and takes bob.
    for (const char* name : {"ann", "bob"}) {
      user->New();
      user->Name = name;
      user->Level = 0;
      user->Post();
      (ann.empty() ? ann : bob) = user->Id.AsString();
    }
    cache.Commit();
  }

  int Level(const std::string& id) { return cache.Get<User>(id)->Level; }
  void SetLevel(const std::string& id, int level) {
    auto user = cache.Get<User>(id);
    user->Level = level;
    user->Post();
  }

  axo_db::Cache cache;
  std::string ann, bob;
};

TEST_P(Transactions, OthersSeeAChangeAfterTheCommitAndNotBefore) {
  Worker writer, reader;
  writer.Run([&] { SetLevel(ann, 5); });
  reader.Run([&] { EXPECT_EQ(Level(ann), 0); });
  writer.Run([&] { cache.Commit(); });
  reader.Run([&] {
    // Ends the transaction in which the reader saw 0; the next read begins a new one.
    cache.Commit();
    EXPECT_EQ(Level(ann), 5);
    cache.Commit();
  });
}

// Each case once led to a cache that went on serving what was no longer true.
TEST_P(Transactions, ARecordReadBeforeAnotherCommitNeverReplacesTheNewerOne) {
  const std::function<void()> others[] = {[&] { SetLevel(ann, 5); },
                                          [&] {  // drops the record from the common cache once more
                                            SetLevel(ann, 4);
                                            cache.Commit();
                                            cache.Query("UPDATE users SET level=5 WHERE id=" + ann);
                                            cache.ClearCache("users");
                                            cache.Commit();
                                            Level(bob);
                                          }};
  for (const auto& change : others) {
    SetLevel(ann, 0);
    cache.Commit();
    cache.Query("UPDATE users SET note='' WHERE 1=0");
    cache.ClearCache("users");  // nothing is cached now
    cache.Commit();
    Worker slow, quick;
    slow.Run([&] { EXPECT_EQ(Level(ann), 0); });
    quick.Run([&] {
      change();
      cache.Commit();
    });
    // The 0 that slow has read was true in its own transaction, but this commit comes after the
    // other's 5 and must not carry the 0 to later readers.
    slow.Run([&] { cache.Commit(); });
    quick.Run([&] {
      EXPECT_EQ(Level(ann), 5);
      cache.Commit();
    });
  }
}

TEST_P(Transactions, ChangesOfOneRecordByTwoThreadsAreBothThere) {
  Worker one, other;
  one.Run([&] { EXPECT_EQ(Level(ann), 0); });
  other.Run([&] {
    SetLevel(ann, 5);
    cache.Commit();
  });
  one.Run([&] {
    auto user = cache.Get<User>(ann);
    // This thread has read level 0 before. A post that wrote back the whole record would undo the
    // other's 5.
    user->Note = "one";
    user->Post();
    cache.Commit();
  });
  EXPECT_EQ(Level(ann), 5);
  EXPECT_EQ(cache.Get<User>(ann)->Note, "one");
  cache.Commit();
}

// SQLite has one lock for all, and whoever waits for it may have read much by then.
TEST_P(Transactions, AChangeGoesByWhatOthersHaveLeft) {
  if (GetParam() != "sqlite") return;
  Worker late;
  late.Run([&] { EXPECT_EQ(Level(ann), 0); });
  SetLevel(ann, 5);
  cache.Commit();
  late.Run([&] {
    // No commit lies between this and the 0 read above: it is the write to bob that must make the
    // thread see what was committed meanwhile.
    SetLevel(bob, 1);
    EXPECT_EQ(Level(ann), 5);
    cache.Commit();
  });
}

TEST_P(Transactions, ManyThreadsLoseNothing) {
  constexpr int kThreads = 20, kRounds = 50;
  std::vector<std::thread> threads;
  std::atomic<int> failures = 0;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < kRounds; ++i) {
        try {
          auto user = cache.Get<User>();
          // Adding 1 is a read and a write: if two threads started from the same level, one of the
          // steps would be lost.
          user->AssertForUpdate(i % 2 ? ann : bob);
          user->Level += 1;
          user->Post();
          auto site = cache.Get<Site>();
          site->New();
          site->Name = std::to_string(t) + "." + std::to_string(i);
          site->Owner = user->Id;
          site->Post();
          // Rounds 9, 19, 29, 39 and 49 are taken back. They are odd, so all fall on ann: 20
          // threads leave her 20 * 20 = 400 and bob 20 * 25 = 500, together the 900 expected
          // below.
          if (i % 10 == 9) {
            cache.Rollback();
          } else {
            cache.Commit();
          }
          Level(ann);  // leaves reads of all ages in the cache
          cache.Commit();
        } catch (const std::exception& e) {
          // An exception leaving the thread's function would end the process. A failed round is
          // not repeated, so the sums below need zero failures.
          ADD_FAILURE() << e.what();
          ++failures;
          cache.Rollback();
        }
      }
    });
  }
  for (auto& thread : threads) thread.join();
  ASSERT_EQ(failures, 0);
  EXPECT_EQ(Level(ann) + Level(bob), kThreads * kRounds * 9 / 10);
  EXPECT_EQ(cache.Query("SELECT COUNT(*) FROM sites")->Int(), kThreads * kRounds * 9 / 10);
  for (const auto& id : {ann, bob}) {
    EXPECT_EQ(Level(id), cache.Query("SELECT level FROM users WHERE id=" + id)->Int()) << "the cache tells the truth";
  }
  cache.Commit();
}

// The file may grow no more: what a full disk does to it.
class FullDisk {
 public:
  FullDisk() {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit none = {0, before_.rlim_max};
    // By default this signal kills the process; ignored, it lets the write fail with an error. It
    // is ignored before the limit falls and restored after the limit is lifted, so it can't strike
    // in between.
    signal_ = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &none);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &before_);
    std::signal(SIGXFSZ, signal_);
  }

 private:
  rlimit before_;
  void (*signal_)(int);
};

TEST(FullDisk, AFailedCommitIsAnErrorAndLeavesTheOldState) {
  axo_db::JobCache cache(Params("full.db"), 256);
  cache.Register<User>();
  auto user = cache.Get<User>();
  user->New();
  user->Name = "ann";
  user->Level = 0;
  user->Post();
  const std::string id = user->Id;
  // Takes the cache off the thread's list as it commits, so the job run by axo_job::Commit() finds
  // nothing left to end.
  axo_db::CommitDatabases();
  axo_job::Commit();

  user->Level = 5;
  user->Post();
  {
    const FullDisk full;
    EXPECT_THROW(axo_db::CommitDatabases(), axo_err::Error);
  }
  axo_job::Rollback();
  EXPECT_EQ(cache.Get<User>(id)->Level, 0);
  EXPECT_EQ(cache.Query("SELECT level FROM users")->Int(), 0);

  // The same thread goes on as if nothing had been.
  user->Find(id);
  user->Level = 6;
  user->Post();
  axo_db::CommitDatabases();
  axo_job::Commit();
  EXPECT_EQ(cache.Query("SELECT level FROM users")->Int(), 6);
  axo_job::Rollback();
}

// Former values that hang on each other once took all memory, and the commit of some 100,000 of them the stack.
TEST_P(Transactions, ARecordThatIsPostedAgainAndAgainKeepsOnlyItsLastValues) {
  constexpr int kPosts = 200, kSize = 200'000;
  auto user = cache.Get<User>(ann);
  user->Note = std::string(kSize, 'x');
  user->Post();
  const auto used = [] {
    const auto memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
  };
  const size_t before = used();
  for (int i = 1; i <= kPosts; ++i) SetLevel(ann, i);
  // If each post kept the former note, 200 * 200,000 = 40,000,000 bytes would pile up; a quarter
  // of that is allowed.
  EXPECT_LT(used(), before + kPosts * kSize / 4);
  cache.Rollback();
}

TEST_P(Transactions, TheThreadsJobsEndTheTransaction) {
  axo_db::JobCache jobs(params, 256);
  jobs.Register<User>();
  // The rollback goes first: after the commit the level would be 9 either way.
  for (const bool commit : {false, true}) {
    auto user = jobs.Get<User>(ann);
    user->Level = 9;
    user->Post();
    commit ? axo_job::Commit() : axo_job::Rollback();
    EXPECT_EQ(cache.Query("SELECT level FROM users WHERE id=" + ann)->Int(), commit ? 9 : 0);
    cache.Commit();
  }
}

TEST_P(Transactions, AThreadThatForgetsItsTransactionHoldsUpNobody) {
  // The thread is over, its change neither committed nor rolled back. The next change of the same
  // record must not wait for it.
  std::thread([&] { SetLevel(ann, 5); }).join();
  SetLevel(ann, 6);
  cache.Commit();
  EXPECT_EQ(cache.Query("SELECT level FROM users WHERE id=" + ann)->Int(), 6);
  cache.Commit();
}

DBKIT_ALL_DATABASES(Transactions);

// A process that adds pairs of records until it is killed, and tells each number when its commit has returned.
[[noreturn]] void AddPairs(int out) {
  axo_db::Cache cache(Params("killed.db"), 256);
  cache.Register<User>();
  cache.Register<Site>();
  auto user = cache.Get<User>();
  auto site = cache.Get<Site>();
  for (;;) {
    user->New();
    user->Name = user->Id.AsString();
    user->Post();
    site->New();
    site->Name = user->Id.AsString();
    site->Owner = user->Id;
    site->Post();
    const int id = user->Id;
    // The number is told only after this returns. A child killed in between leaves a pair nobody
    // heard of, so more may be stored than was told.
    cache.Commit();
    if (write(out, &id, sizeof id) != sizeof id) _exit(1);
  }
}

TEST(Killed, WhatWasCommittedIsThereAndNothingByHalf) {
  std::vector<int> done;
  for (int round = 0; round < 100; ++round) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      close(ends[0]);
      AddPairs(ends[1]);
    }
    // If the parent kept this end open, reading on after the kill would wait forever instead of
    // meeting the end of the pipe.
    close(ends[1]);
    int id;
    ASSERT_EQ(read(ends[0], &id, sizeof id), ssize_t(sizeof id));
    done.push_back(id);
    usleep(rand() % 5000);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    while (read(ends[0], &id, sizeof id) == sizeof id) done.push_back(id);
    close(ends[0]);
  }
  axo_db::Cache cache(Params("killed.db"), 256);
  std::set<int> stored;
  for (auto q = cache.Query("SELECT id FROM users"); !q->Eof(); q->Next()) stored.insert(q->AsInt(0));
  for (const int id : done) EXPECT_TRUE(stored.contains(id)) << id;
  // No user lacks a site, and the next line finds as many sites as users: so each has exactly one.
  EXPECT_EQ(cache.Query("SELECT COUNT(*) FROM users u LEFT JOIN sites s ON s.owner=u.id WHERE s.id IS NULL")->Int(), 0);
  EXPECT_EQ(cache.Query("SELECT COUNT(*) FROM sites")->Int(), int(stored.size()));
  EXPECT_EQ(cache.Query("PRAGMA integrity_check")->Str(), "ok");
  cache.Commit();
}

}  // namespace
