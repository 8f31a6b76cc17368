#pragma once
#include <signal.h>
#include <time.h>

#include <cerrno>

namespace axo_proc {

/// While it lives, writing to a peer that has gone is an error of that call and no signal to this process.
class NoBrokenPipe {
 public:
  NoBrokenPipe() {
    sigset_t pending;
    sigpending(&pending);
    pending_ = sigismember(&pending, SIGPIPE);
    sigemptyset(&signal_);
    sigaddset(&signal_, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signal_, &before_);
  }
  ~NoBrokenPipe() {
    const int error = errno;
    constexpr timespec at_once{};
    if (!pending_) sigtimedwait(&signal_, nullptr, &at_once);
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    errno = error;
  }
  NoBrokenPipe(const NoBrokenPipe&) = delete;
  NoBrokenPipe& operator=(const NoBrokenPipe&) = delete;

 private:
  sigset_t signal_, before_;
  bool pending_;
};

}  // namespace axo_proc
