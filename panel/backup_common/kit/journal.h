#pragma once
#include <libaxo/axofile.h>

#include <string>

namespace backup2 {

/// Notes in a local folder that a backup is being copied, so that what a broken run leaves in the storage is found and
/// deleted. The note stays until RemoveItem, whatever happens to the process.
class Cleanup {
 public:
  /// `hash` marks a backup whose name ends with "#".
  Cleanup(const std::string& dir, const std::string& token, const std::string& user, const std::string& date,
          bool hash);
  Cleanup(const Cleanup&) = delete;
  Cleanup& operator=(const Cleanup&) = delete;

  /// The copy is complete. Others wait for the journal until this object is gone.
  void RemoveItem();
  /// Whether an earlier copy of that backup broke off, and what it has left may still be there.
  bool IsAgain() const { return is_again_; }

 private:
  std::string path_;
  std::string entry_;
  axo_file::Lock lock_;
  bool is_again_;
};

/// Whether it is a date, or "custom". A date gets its normal form.
bool CheckDate(std::string& date);

}  // namespace backup2
