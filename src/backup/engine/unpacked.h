#pragma once
#include <string>

namespace backup_engine {

/// For a folder into which somebody's archive was unpacked: removes devices, pipes, sockets and, if wanted, links, and
/// takes the rights away that a file gives beyond those of its user.
void KeepPlain(const std::string& folder, bool links);

/// Moves all that is in a folder into another one. Folders fill up those that are there, anything else replaces what is
/// in the way; no link is followed.
void MoveOver(const std::string& from, const std::string& to);

}  // namespace backup_engine
