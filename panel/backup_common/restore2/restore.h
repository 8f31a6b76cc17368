#pragma once
#include <string>

namespace restore2 {

/// What becomes of a user who is here when his backup comes.
enum class Present {
  Replaced,   // by what the backup has
  Completed,  // he gets what is missing
  Left,       // nothing comes: he may be somebody else
};

/// What was asked for.
struct Job {
  std::string user;
  std::string date;         // of the backup that comes back whole, or
  std::string list;         // the file that names the chosen paths
  std::string name;         // the user who gets it
  bool chosen = false;      // he was named for it, and may be somebody else than the one who had that name
  std::string owner, type;  // of the report
  bool save_old = false;    // keeps what is replaced
  Present present = Present::Replaced;
};

/// What can't be brought back stands in the owner's report, and the rest comes back.
void Restore(const Job& job);

}  // namespace restore2
