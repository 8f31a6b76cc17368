/*
 * Looks for a path's last part in the listing of its parent, and climbs one folder each time a
 * listing throws.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <storage/network/gone.h>

#include <algorithm>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

}  // namespace

bool IsGone(const std::function<StringVector(const std::string& folder)>& list, const std::string& path) {
  const auto [parent, name] = axo_file::SplitPath(path);
  try {
    const StringVector names = list(parent);
    return std::find(names.begin(), names.end(), name) == names.end();
  } catch (const std::exception& e) {
    AXO_DEBUG(logger, "Can't list '%s': %s", parent.c_str(), e.what());
    // With no parent left the answer is false: a server that refuses each listing proves nothing.
    return !parent.empty() && IsGone(list, parent);
  }
}

}  // namespace backup2
