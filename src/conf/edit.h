#pragma once
#include <conf/file.h>
#include <libaxo/axojob.h>

#include <optional>
#include <string>

namespace conf {

/// What became different between two texts, so that it can be taken back though others have changed more since.
class Patch {
 public:
  Patch(const std::string& before, const std::string& after);
  /// None when the place is no longer to be found.
  std::optional<std::string> Revert(const std::string& text) const;

 private:
  size_t begin_;
  std::string before_, removed_, added_, after_;  // with the lines around it
};

/// A change of a file that goes with its request.
class Edit : public axo_job::Job {
 public:
  /// Makes it.
  Edit(std::shared_ptr<File> file, const Document& now, std::shared_ptr<const Document> next);
  ~Edit() override;
  void Commit() noexcept override;
  void Rollback() noexcept override;

 private:
  friend class File;
  void Undo();

  const std::shared_ptr<File> file_;
  const axo_thread::Id thread_ = axo_thread::Current();
  const Patch patch_;
  const bool created_;
  unsigned save_ = 0;  // the one that it belongs to, once there was one
  bool undone_ = false;
};

}  // namespace conf
