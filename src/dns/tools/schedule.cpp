#include <dns/dnssec.h>
#include <dns/tools/schedule.h>

#include <algorithm>

namespace key_schedule {
namespace {

axo_date::DateTime Plus(axo_date::DateTime time, int days) {
  return time.AddDays(days);
}

/// The newest of its kind.
const Key* Find(const Keys& keys, const std::string& type, bool (*is)(const Key&)) {
  const auto found =
      std::find_if(keys.rbegin(), keys.rend(), [&](const Key& key) { return key.type == type && is(key); });
  return found == keys.rend() ? nullptr : &*found;
}

bool IsCurrent(const Key& key) {
  return key.active;
}

bool IsPending(const Key& key) {
  return !key.active && !key.next_key;
}

bool IsOld(const Key& key) {
  return !key.active && key.next_key;
}

/// A key for which the parent vouches stays until it vouches for the next one.
bool MayLeave(const Key* key, const Key* successor) {
  return !key || !key->published || (successor && successor->published);
}

}  // namespace

std::optional<Step> NextStep(const Keys& keys, const std::string& type, const axo_date::DateTime& now) {
  const Key* current = Find(keys, type, IsCurrent);
  const Key* pending = Find(keys, type, IsPending);
  const Key* old = Find(keys, type, IsOld);
  if (old && old->delete_time < now && MayLeave(old, current)) return Step{Step::Delete, *old};
  if (pending) {
    if (pending->activate_time < now && MayLeave(current, pending)) return Step{Step::Activate, *pending};
    return {};
  }
  if (!current) return {};
  // A KSK's successor comes as early as it can: the owner has to take it to his registrar.
  if (type == "ksk" ? !old : Plus(current->inactive_time, -tvo_dns::OverlapDays) < now)
    return Step{Step::Succeed, *current};
  return {};
}

axo_date::DateTime SuccessorTime(const Key& current, const axo_date::DateTime& now) {
  const auto earliest = Plus(now, current.type == "ksk" ? 2 * tvo_dns::OverlapDays : tvo_dns::LeastOverlapDays);
  return current.inactive_time < earliest ? earliest : current.inactive_time;
}

bool NeedsNewKeys(const Keys& keys) {
  return !(Find(keys, "ksk", IsCurrent) && Find(keys, "zsk", IsCurrent)) && std::ranges::none_of(keys, &Key::published);
}

}  // namespace key_schedule
