#pragma once
#include <sys/select.h>
#include <sys/time.h>

/// The one place where a front-server process waits. In each turn of its loop everybody says what he waits for, one
/// select waits for all of it, and then everybody asks what has happened to his own.
///
/// It also keeps the clock by which the front server measures time, in milliseconds: read from the system only at the
/// start of a turn and after the wait. It is no time of day, and goes on evenly when somebody sets that.
class Events {
 public:
  enum Kind : int { In = 1, Out = 2, Except = 4 };
  static constexpr int kCapacity = FD_SETSIZE;

  Events();

  /// Forgets all descriptors for the next turn. The time of waking stays.
  void Clear();
  /// Wakes the wait for any of the kinds. Throws for a descriptor that select can't watch.
  void Expect(int fd, int kinds);
  /// Wakes the wait at that time, if nothing earlier does.
  void SetTimeout(long long time);
  /// False when a signal cut it short: then nothing is known of any descriptor. Without SetTimeout it takes 5 seconds
  /// at most.
  bool Wait();

  bool HasIn(int fd) const;
  bool HasOut(int fd) const;
  /// Forgets one descriptor.
  void Clear(int fd);

  /// Whether nobody waits for anything.
  bool empty() const { return !max_ && !dummy_; }
  /// One more than the highest descriptor.
  int max() const { return max_; }
  /// Somebody waits for something that has no descriptor yet.
  void AddDummy() { dummy_ = true; }

  static long long CurrentTime() { return clock_; }
  /// The time in `delta` milliseconds, on a grid of tenths of a second, so that many deadlines wake us once.
  static long long SameTime(int delta);
  static long long Convert(const timeval& time);

  // For a library that fills the sets itself: it must call Raise with its highest descriptor.
  fd_set read, write, except;
  void Raise(int fd);

 private:
  static void ReadClock();

  static long long clock_;

  int max_ = 0;
  bool dummy_ = false;
  long long deadline_ = 0;
  int ready_ = 0;
};
