#pragma once
#include <libaxo/axofile_safe.h>

#include <string>

/// Mailboxes of the previous version. It could keep a box's folders as files in the format mbox.
namespace userimport {

/// Makes a Maildir of the mbox files in `files`: a new folder of `place` that goes with its last handle. A letter gets
/// the same name each time. Throws Error("userimport", "mb2md_execute", address) when not all come, also for want of
/// room.
axo_file::safe::Folder ConvertLetters(const std::string& user, const std::string& address,
                                      const axo_file::safe::Folder& files, const axo_file::safe::Folder& place);

/// Moves the letters of a Maildir into a box, but for those that it has. `path` is the box's folder in the home. Throws
/// Error("userimport", "extract_mailbox_path", path) when there is none.
void AddLetters(const std::string& user, const std::string& home, const std::string& path,
                const axo_file::safe::Folder& letters);

/// Whether a folder holds mbox files.
bool HasLetterFiles(const axo_file::safe::Folder& folder);

}  // namespace userimport
