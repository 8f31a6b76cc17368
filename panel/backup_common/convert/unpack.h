#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <stdexcept>
#include <string>

/// Archives and files of strangers. Whoever made them may have meant to harm: a link can stand wherever a file is
/// expected.
namespace convert {

/// The disk would be full.
struct NoRoom : std::runtime_error {
  NoRoom() : runtime_error("There is no room to unpack the archive") {}
};

/// Unpacks a tar archive, however it is compressed, into a new folder. It can write nowhere else, and brings no devices
/// and no rights. `members` and options before them choose what is unpacked, as tar has them.
///
/// Throws std::runtime_error with the reason, or NoRoom. What was unpacked by then stays.
void Unpack(const axo_file::safe::File& archive, const std::string& folder, const StringVector& members = {});

/// The name of its first member; of a large archive nothing else is read.
std::string FirstMember(const axo_file::safe::File& archive);

/// The text of a regular file below a folder. Empty when there is none, as with axo_file::ReadE; throws for one that is
/// far too large to be what it should.
std::string ReadText(const axo_file::safe::Folder& folder, const std::string& path, std::int64_t largest = 64 << 20);

/// Its lines.
StringVector ReadLines(const axo_file::safe::Folder& folder, const std::string& path);

/// The names in a folder below that one, sorted. A missing folder has none.
StringSet Names(const axo_file::safe::Folder& folder, const std::string& path);

}  // namespace convert
