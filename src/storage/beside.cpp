/*
 * Shares one file between two paths by a hard link, else by a copy.
 */
#include <libaxo/axolog.h>
#include <storage/beside.h>
#include <unistd.h>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

}  // namespace

void Link(const std::string& from, const std::string& to) {
  AXO_DEBUG(logger, "Copy from '%s' to '%s'", from.c_str(), to.c_str());
  if (link(from.c_str(), to.c_str()) == 0) return;
  // Linking fails too when both names already lead to one file; nothing is left to do.
  if (axo_file::Info(from).IsSame(axo_file::Info(to, axo_file::IgnoreMissed))) return;
  MakeBeside(to, [&](const std::string& fresh) { axo_file::CopyFile(from, fresh); });
}

}  // namespace backup2
