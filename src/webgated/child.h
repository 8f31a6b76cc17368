#pragma once
#include <libaxo/axoproc.h>
#include <libaxo/reshandle.h>

#include <list>
#include <string>

#include "events.h"

/// The workers that a master has started. One of them at a time accepts connections; it closes its standard output when
/// it has enough, and serves what it has.
class Children {
 public:
  /// Starts a worker unless one accepts. The descriptor tells it where to listen.
  void Start(int fd);
  size_t Count() const { return children_.size(); }
  /// Whether a worker takes new connections.
  bool Accepting() const;

  void GetEvents(Events& events);
  void Process(Events& events);
  /// Forgets those that have ended.
  void Collect();
  /// Tells all to stop listening.
  void Kill();
  void WaitAll();

 private:
  struct Child {
    explicit Child(int fd);
    static bool Finished(const Child& child) { return !child.process.IsAlive(); }

    ResHandle pipe;  // its standard output, until it closes that
    mutable axo_proc::Execute process;
    std::string output;  // the beginning of a line
  };

  std::list<Child> children_;
  long long next_start_ = 0;
};
