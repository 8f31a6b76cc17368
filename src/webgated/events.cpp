/*
 * Wraps select for a loop. A turn begins with Clear; until Wait, callers can only add descriptors
 * or bring the deadline forward. Wait leaves its answer in the same sets, so HasIn and HasOut must
 * be asked before the next Clear. The clock is shared by the process and moves only when a turn is
 * cleared or a wait ends, so whatever runs in between sees one time.
 */
#include "events.h"

#include <libaxo/axolog.h>

#include <algorithm>
#include <ctime>
#include <stdexcept>

namespace {

axo_log::Module logger("main", "core");

constexpr int kDefaultWait = 5000;
constexpr int kGrid = 100;

// Somebody may set the machine's clock. Had it gone back an hour, whatever waits for a second would wait that long.
long long Now() {
  timespec up{};
  clock_gettime(CLOCK_MONOTONIC, &up);
  return Events::Convert({up.tv_sec, up.tv_nsec / 1000});
}

bool CanWatch(int fd) {
  return fd >= 0 && fd < Events::kCapacity;
}

}  // namespace

long long Events::clock_ = 0;

Events::Events() {
  Clear();
  deadline_ = clock_ + kDefaultWait;
}

void Events::ReadClock() {
  clock_ = Now();
}

void Events::Clear() {
  FD_ZERO(&read);
  FD_ZERO(&write);
  FD_ZERO(&except);
  max_ = 0;
  dummy_ = false;
  ReadClock();
}

void Events::Expect(int fd, int kinds) {
  if (!CanWatch(fd)) throw std::runtime_error("Too many open files to wait for another one");
  if (kinds & In) FD_SET(fd, &read);
  if (kinds & Out) FD_SET(fd, &write);
  if (kinds & Except) FD_SET(fd, &except);
  Raise(fd);
  AXO_LOG(logger, EXT, "Expect fd = %d events = %o", fd, static_cast<unsigned>(kinds));
}

void Events::Raise(int fd) {
  max_ = std::max(max_, fd + 1);
}

void Events::SetTimeout(long long time) {
  deadline_ = std::min(deadline_, time);
}

bool Events::Wait() {
  const long long now = Now();
  const long long left = std::max(deadline_ - now, 0LL);
  AXO_LOG(logger, EXT, "Timeout: sec = %d", static_cast<int>(left / 1000));
  timeval timeout{left / 1000, left % 1000 * 1000};
  ready_ = select(max_, &read, &write, &except, &timeout);
  ReadClock();
  if (ready_ < 0) return false;
  if (!ready_) AXO_LOG(logger, EXT, "Timeout with %lld = %lld - %lld", left, deadline_, now);
  // Clear leaves the deadline alone, so it is reset here. After a signal the earlier one stays for
  // the next wait.
  deadline_ = now + kDefaultWait;
  return true;
}

bool Events::HasIn(int fd) const {
  // An exceptional condition counts as readable, and in HasOut as writable, so that the owner acts
  // and meets the error itself.
  return ready_ && CanWatch(fd) && (FD_ISSET(fd, &read) || FD_ISSET(fd, &except));
}

bool Events::HasOut(int fd) const {
  return ready_ && CanWatch(fd) && (FD_ISSET(fd, &write) || FD_ISSET(fd, &except));
}

void Events::Clear(int fd) {
  if (!CanWatch(fd)) return;
  FD_CLR(fd, &read);
  FD_CLR(fd, &write);
  FD_CLR(fd, &except);
  if (fd + 1 == max_) max_ = fd;
}

long long Events::SameTime(int delta) {
  // With the clock at 12345, a delta of 1000 gives 13345 and so 13300; 20 gives 12365, whose tick
  // 12300 has passed, and so 12400.
  const long long time = clock_ + delta;
  if (time % kGrid == 0) return time;
  long long tick = time - time % kGrid;
  while (tick <= clock_) tick += kGrid;
  return tick;
}

long long Events::Convert(const timeval& time) {
  // Rounds up, so that no time comes out too early: 1500 microseconds count as 2 milliseconds.
  return time.tv_sec * 1000LL + (time.tv_usec + 999) / 1000;
}
