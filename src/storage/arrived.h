#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// What is left to do for a customer's files once they have come.
namespace backup2 {

/// Removes files that have come only in part, as their owner: the next time they would pass for his own. The paths are
/// relative to the folder.
void RemoveCut(const std::string& user, const std::string& folder, const StringSet& files);

/// The same for Dovecot's lists of letters that have come out of a backup: new letters get higher numbers than any that
/// came since that was made. Mail programs know those, and would show the old letter in the place of a new one.
void SkipNumbers(const std::string& user, const std::string& folder, const StringSet& lists);

}  // namespace backup2
