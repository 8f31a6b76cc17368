#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <tvoapi/action.h>

#include <atomic>
#include <map>
#include <string>

namespace tvo_api {

/// All functions of the process, and the events that hang on their names. It changes only while modules are made or go.
struct ActionPrivate {
  static ActionPrivate& Get() {
    static auto instance = new ActionPrivate;
    return *instance;
  }

  std::map<std::string, Action*> actions;
  std::map<std::string, EventList> events;
  int events_made = 0;
  /// Guards what requests settle on demand: menu bits, and the order of events.
  axo_thread::SafeLock lock;
  std::atomic<bool> menu_built{false};
};

namespace action {

extern axo_log::Module logger;

/// The events on every function.
const EventList& GlobalEvents();

/// What leaves a function without an error. They are no errors, so that nobody takes them for one.
struct SkipMarker {
  int depth;
};
struct SkipElementMarker {};

}  // namespace action
}  // namespace tvo_api
