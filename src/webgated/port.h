#pragma once
#include <list>
#include <memory>

#include "binding.h"
#include "daemon.h"
#include "events.h"

/// All that a front-server process listens on. Each address serves plain HTTP and HTTPS: the first byte of a connection
/// tells them apart.
class Main {
 public:
  /// Opens the sockets that the bindings don't bring. One that can't be opened is left out; throws when none is left.
  explicit Main(BindingList& bindings);

  /// Waits for new connections.
  void GetListen(Events& events);
  /// Waits for those that are there.
  void GetEvents(Events& events);
  /// Works on them, and accepts new ones until the process has its load. Returns what it has then.
  int Process(const Events& events, int load);
  /// Stops listening. What is connected stays.
  void Shutdown();

  /// A file that tells the next process where this one listens. It has no name, only this descriptor.
  ResHandle Settings();

 private:
  class Port;
  template <class Action>
  void ForPorts(Action action);

  std::list<std::shared_ptr<Port>> ports_;
  ResHandle settings_;
};

/// How many descriptors a process may have open before it takes no more connections.
constexpr int kMaxLoad = 256;
/// And how many the master may have when no worker can take them.
constexpr int kCrowdedLoad = 2 * kMaxLoad;
