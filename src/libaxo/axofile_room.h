#pragma once
#include <string>

namespace axo_file {

/// Whether so little is left on the disk of a path that the server could stop working: 2 %, or half a gigabyte on a
/// large one. Who writes what others send, without a known end, looks here now and then.
bool IsFull(const std::string& path);

}  // namespace axo_file
