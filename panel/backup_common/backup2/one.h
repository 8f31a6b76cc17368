#pragma once
#include <string>

namespace backup2 {

/// The state of a user's backup while it runs, and after it has failed. Its lock is held as long as the backup runs.
std::string StateFile(const std::string& user);

/// Makes one user's backup of that day, and the copy in his own storage, where they aren't there yet. Throws when one
/// of them could not be made, which doesn't count as a backup then, and when databases or files are missing from it.
///
/// With `later` nothing goes to a storage of his own, which can be as slow as he likes. Where that leaves something to
/// do, Later is written to standard output; another call does it.
void BackupOne(const std::string& user, const std::string& date, bool later);
inline constexpr char Later[] = "later\n";

}  // namespace backup2
