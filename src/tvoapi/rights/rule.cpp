/*
 * Joins group names with spaces and turns a rule's bits into number text and back; serialize drops
 * bits outside Full and Inherit.
 */
#include <libaxo/axostr.h>
#include <tvoapi/rights.h>

namespace tvo_api::rights {

void AccessRule::addGroup(const std::string& name) {
  if (name.empty()) return;
  if (!groups_.empty()) groups_ += " ";
  groups_ += name;
}

std::string AccessRule::serialize() const {
  return str::Str(static_cast<long>(bits_ & (Full | Inherit)));
}

void AccessRule::deserialize(const std::string& text) {
  bits_ = static_cast<std::uint32_t>(str::Int(text));
}

}  // namespace tvo_api::rights
