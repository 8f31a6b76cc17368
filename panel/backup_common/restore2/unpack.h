#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <future>
#include <string>

namespace restore2 {

/// A tar that puts files below a folder as their owner, without anything of this program's environment.
class Unpacker {
 public:
  enum Trust {
    Ours,     // all modes come back
    Foreign,  // no file gets the rights of its owner or group
  };

  /// `size` is that of the backup in its storage: it has two days, and more for a very large one. With `keep` files
  /// that are there stay. What an earlier one has left in part that was killed goes first.
  Unpacker(const std::string& user, const std::string& folder, Trust trust, std::int64_t size,
           const std::string& umask = "022", bool keep = false);

  /// Takes the members. They need no end mark.
  const ResHandle& in() const { return in_; }
  /// Ends the stream. Returns the files that aren't back, a line each. With `whole`, when all members have come, it
  /// throws std::runtime_error if tar failed and named none. So it does when the server has no room for what tar says.
  std::string Finish(bool whole = true);
  /// After that: those of them that are there in part.
  const StringSet& cut() const { return cut_; }
  /// The last step: these go, or may stay.
  void CleanUp(bool remove);

 private:
  const std::string user_, folder_;
  axo_file::safe::File words_;  // that tar says: they outlive a kill
  axo_proc::Execute tar_;
  std::shared_future<int> result_;
  std::future<bool> full_;  // whether it was killed for what it said
  StringSet cut_;
  ResHandle in_;  // goes first: then tar ends
};

}  // namespace restore2
