#pragma once
#include <libaxo/axodate.h>

#include <optional>
#include <string>
#include <vector>

/// When a zone's keys take their next step. However late that is, no step breaks the chain from the parent's DS record.
namespace key_schedule {

struct Key {
  std::string identifier, type, key_tag, algorithm, size, period;
  bool active = false, next_key = false, published = false;
  axo_date::DateTime activate_time, inactive_time, delete_time;
};
using Keys = std::vector<Key>;

struct Step {
  enum What { Succeed, Activate, Delete };
  What what;
  Key key;  // that gets a successor, takes over, or goes
};

/// What is due for the keys of that type.
std::optional<Step> NextStep(const Keys& keys, const std::string& type, const axo_date::DateTime& now);

/// When the successor that is made now takes over.
axo_date::DateTime SuccessorTime(const Key& current, const axo_date::DateTime& now);

/// It lacks an active key of a type, and no parent relies on the others.
bool NeedsNewKeys(const Keys& keys);

}  // namespace key_schedule
