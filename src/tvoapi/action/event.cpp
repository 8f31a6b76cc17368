#include <libaxo/axostr.h>
#include <tvoapi/action/registry.h>

#include <algorithm>
#include <map>
#include <set>
#include <utility>
#include <vector>

namespace tvo_api {

using action::logger;

Event::Event(const std::string& action, const std::string& name, Priority priority, const std::string& relative)
    : action_(action),
      name_(name),
      priority_(priority),
      relative_(relative),
      came_(++ActionPrivate::Get().events_made) {
  AXO_LOG(logger, EXT, "Register event '%s' for action '%s'", name.c_str(), action.c_str());
  if (const auto mark = relative.rfind('#'); mark != std::string::npos) {
    number_ = static_cast<int>(str::Int(relative.substr(mark + 1)));
    relative_.resize(mark);
  }
  auto& all = ActionPrivate::Get();
  auto& list = all.events[action];
  list.insert(priority == Before ? list.begin() : list.end(), this);
  // Calls of the start may have settled the order already.
  if (const auto target = all.actions.find(action); target != all.actions.end()) target->second->events_ = nullptr;
  guard_ = ModuleGuard(this);
}

Event::~Event() {
  AXO_LOG(logger, EXT, "Drop event '%s' for action '%s'", name_.c_str(), action_.c_str());
  ActionPrivate::Get().events[action_].remove(this);
}

void Event::BeforeExecute(Session&) const {}
void Event::AfterExecute(Session&) const {}
void GlobalEvent::BeforeAction(Session&) const {}
void GlobalEvent::AfterAction(Session&) const {}

std::string Event::priority() const {
  return (priority_ == Before ? "before " : "after ") + relative_ + "#" + str::Str(number_);
}

EventList& Event::Sort(EventList& list) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  list.sort([](const Event* a, const Event* b) {
    if (a->priority_ != b->priority_) return a->priority_ == Before;
    return a->priority_ == Before ? a->came_ > b->came_ : a->came_ < b->came_;
  });
  std::map<std::string, const Event*> named;
  for (const Event* event : list)
    if (!event->name_.empty()) named[event->name_] = event;
  if (list.size() < 2 || named.empty()) return list;

  // Neighbours that belong together come in the order of their numbers, the greatest first.
  const auto by_number = [&list](auto together) {
    std::vector<const Event*> sorted(list.begin(), list.end());
    for (auto from = sorted.begin(); from != sorted.end();) {
      const auto to = std::find_if(from, sorted.end(), [&](const Event* event) { return !together(*from, event); });
      std::stable_sort(from, to, [](const Event* a, const Event* b) { return a->number_ > b->number_; });
      from = to;
    }
    list.assign(sorted.begin(), sorted.end());
  };
  by_number([](const Event* a, const Event* b) { return a->priority_ == b->priority_; });

  // An event moves next to the one that it names, after that one has moved to its own place. Circles end where they
  // close.
  std::set<const Event*> visited;
  const auto unvisited = [&](const Event* event) { return !visited.contains(event); };
  for (auto at = list.begin(); (at = std::find_if(list.begin(), list.end(), unvisited)) != list.end();) {
    std::vector<std::pair<const Event*, const Event*>> chain;
    for (const Event* event = *at; visited.insert(event).second;) {
      const auto target = named.find(event->relative_);
      if (target == named.end()) break;
      chain.emplace_back(event, target->second);
      event = target->second;
    }
    while (!chain.empty()) {
      const auto [event, target] = chain.back();
      chain.pop_back();
      if (event == target) continue;
      AXO_DEBUG(logger, "priority stack move '%s' %s '%s'", event->name_.c_str(),
                event->priority_ == Before ? "before" : "after", target->name_.c_str());
      list.remove(event);
      auto place = std::find(list.begin(), list.end(), target);
      if (event->priority_ != Before) ++place;
      list.insert(place, event);
    }
  }

  by_number(
      [](const Event* a, const Event* b) { return a->priority_ == b->priority_ && a->relative_ == b->relative_; });
  return list;
}

const EventList& Action::events() const {
  if (const auto sorted = events_.load()) return *sorted;
  auto& all = ActionPrivate::Get();
  axo_thread::SafeSection section(all.lock);
  if (!events_) events_ = &Event::Sort(all.events[name_]);
  return *events_;
}

}  // namespace tvo_api
