#pragma once
#include <libaxo/axofile.h>

#include <string>

namespace backup2 {

/// Tells as long as it lives that something of this user is being restored. Several may at once.
class ComingBack {
 public:
  explicit ComingBack(const std::string& user);
  ~ComingBack();

 private:
  const std::string path_;
  axo_file::Lock lock_;
};

/// Whether he is, or is being moved in from another server, or waits for that. Half of a user would pass for a good
/// backup, and come back from it the next time.
bool IsComingBack(const std::string& user);

}  // namespace backup2
