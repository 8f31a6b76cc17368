/*
 * Keeps the steps of a wizard in the order in which they run. Add only puts a step at one end and
 * notes where it wants to go; Sort moves it later, when the wizard is executed, first next to the
 * step it names and then by weight. All this happens inside one list, whose iterators stay valid
 * while steps are spliced.
 */
#include <libaxo/axostr.h>
#include <tvoapi/wizard/action.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <utility>
#include <vector>

namespace tvo_api {

using wizard::logger;

void WizardAction::Add(const std::string& step, Wizard::Priority priority, const std::string& after) {
  Step record{step, priority, after, {}, 100};
  // "user#50" means next to `user` with weight 50; "#50" gives a weight alone.
  if (const auto mark = after.rfind('#'); mark != std::string::npos) {
    record.weight = static_cast<int>(str::Int(after.substr(mark + 1)));
    record.after.resize(mark);
  }
  // ApplyAnchors empties `after`, but ApplyWeights still has to know who shares a neighbour.
  record.anchor = record.after;
  steps_.insert(priority == Wizard::After ? steps_.end() : steps_.begin(), record);
  if (!after.empty()) need_sort_ = true;
}

bool WizardAction::Remove(const std::string& step) {
  const auto record = std::find_if(steps_.begin(), steps_.end(), [&](auto& known) { return known.step_name == step; });
  if (record != steps_.end()) steps_.erase(record);
  return !steps_.empty();
}

bool WizardAction::Has(const std::string& step) const {
  return std::any_of(steps_.begin(), steps_.end(), [&](auto& known) { return known.step_name == step; });
}

void WizardAction::Sort() const {
  if (!need_sort_) return;
  axo_thread::SafeSection section(sort_lock_);
  // Another thread may have sorted while this one waited. The flag falls only after the work, so
  // whoever finds it down sees a finished order.
  if (!need_sort_) return;
  if (steps_.size() > 1) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    ApplyAnchors();
    ApplyWeights();
  }
  need_sort_ = false;
}

// A step moves next to the one that it names, after that one has moved to its own place. Each moves once, so circles
// end.
void WizardAction::ApplyAnchors() const {
  std::map<std::string, Steps::iterator> named;
  for (auto step = steps_.begin(); step != steps_.end(); ++step) named.try_emplace(step->step_name, step);
  for (bool moved = true; moved;) {
    moved = false;
    for (auto at = steps_.begin(); at != steps_.end(); ++at) {
      std::vector<std::pair<Steps::iterator, Steps::iterator>> chain;
      for (auto step = at; !step->after.empty();) {
        // Taken out while it is read: A after B with B after A gives two moves, then the chain
        // ends.
        const auto target = named.find(std::exchange(step->after, {}));
        if (target == named.end()) break;
        chain.emplace_back(step, target->second);
        step = target->second;
      }
      if (chain.empty()) continue;
      AXO_LOG(logger, TRACE, "%s Sort iteration stack.size() = %d", "Sort", static_cast<int>(chain.size()));
      moved = true;
      // From the far end: with A after B and B after C, B goes to C first and A follows it.
      for (; !chain.empty(); chain.pop_back()) {
        const auto [step, target] = chain.back();
        const bool before = step->priority == Wizard::Before;
        AXO_DEBUG(logger, "Move '%s' %s '%s'", step->step_name.c_str(), before ? "before" : "after",
                  target->step_name.c_str());
        steps_.splice(before ? target : std::next(target), steps_, step);
      }
    }
  }
}

// Neighbours next to the same step come in the order of their weights, the greatest first.
void WizardAction::ApplyWeights() const {
  for (bool moved = true; moved;) {
    moved = false;
    for (auto at = steps_.begin(), next = std::next(at); next != steps_.end(); next = std::next(at)) {
      // Weights 10, 30, 20 become 30, 20, 10; equal ones keep their order.
      if (at->anchor != next->anchor || at->weight >= next->weight) {
        at = next;
        continue;
      }
      AXO_DEBUG(logger, "priority move '%s' <=> '%s'", at->step_name.c_str(), next->step_name.c_str());
      steps_.splice(at, steps_, next);
      moved = true;
    }
  }
}

}  // namespace tvo_api
