#pragma once
#include <conf/config.h>
#include <conf/document.h>
#include <conf/place.h>
#include <libaxo/axothread.h>

#include <cstdint>
#include <list>
#include <memory>
#include <string>

namespace conf {

class Edit;

/// A file that is in use, with what was last read of it.
class File : public std::enable_shared_from_this<File> {
 public:
  File(BaseCachedConfig& owner, Place place) : owner_(owner), place_(std::move(place)) {}

  const Place& place() const { return place_; }
  std::shared_ptr<const Format> format() const;
  const axo_file::Attrs& new_file() const;

  /// The file as it is now.
  std::shared_ptr<const Document> Read();
  /// Replaces its text, as a change that a failed request takes back. The write lock is held, and `now` is what Read
  /// gave since.
  void Write(const Document& now, std::shared_ptr<const Document> next);

  void Save();
  void Rollback();
  void Drop();
  /// When it was last read; 0 while changes wait for the end of their request.
  std::time_t Used() const;

 private:
  friend class Edit;
  std::shared_ptr<const Document> Keep(std::shared_ptr<const Document> document, const Version& version,
                                       std::int64_t read_at);
  void Finish(SaveReason reason);

  BaseCachedConfig& owner_;
  const Place place_;

  mutable axo_thread::SafeLock lock_;  // guards the rest
  std::shared_ptr<const Document> document_;
  Version version_;
  std::int64_t read_at_ = 0;
  std::time_t used_ = 0;
  std::list<Edit*> edits_;  // not yet final, of all threads, oldest first
  unsigned saves_ = 0;
};

}  // namespace conf
