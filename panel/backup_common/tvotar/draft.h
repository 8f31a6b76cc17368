#pragma once
#include <istream>
#include <string>
#include <string_view>

#include "look.h"
#include "pipe.h"
#include "tar.h"

namespace tvotar {

/// Lines of a listing that is being made, in a file without a name, so that a kill leaves nothing and memory stays
/// small. Each has a mark before it.
class Draft {
 public:
  enum Mark : char {
    Kept = '=',    // an older archive has it, just so
    Packed = '+',  // this archive has it
    Linked = '*',  // the same, but without content: it refers to the file's first name
    Lost = '-',    // it couldn't be packed: unreadable, or gone by then
  };

  /// Takes the lines that a process tells. `base` is the listing of an older archive, or null; `date` that of this one.
  /// The files lie in the folder.
  Draft(std::istream& told, std::istream* base, const std::string& date, const std::string& folder);

  /// Whether there are files to pack; folders alone don't count.
  bool HasFiles() const { return has_files_; }
  /// Packs with tar, as the tree's user. Returns whether it got all. Throws when tar fails, or gives what it wasn't
  /// asked for: the user could have changed it.
  bool Pack(const Tree& tree, const Sink& archive);

  const ResHandle& lines() const { return lines_; }
  const ResHandle& links() const { return links_; }
  const Sizes& sizes() const { return sizes_; }

 private:
  class Names;

  ResHandle lines_;
  ResHandle names_;   // for tar, each with a zero at its end
  ResHandle places_;  // of their marks
  ResHandle links_;   // the first names for those that are marked so, in the order of the lines
  bool has_files_ = false;
  Sizes sizes_;
};

/// Reads a draft from its beginning.
class DraftLines {
 public:
  explicit DraftLines(const Draft& draft);
  bool Next();
  Draft::Mark mark() const { return static_cast<Draft::Mark>(text_[0]); }
  /// With the name of its archive, and before it the first name if the file has its content there.
  std::string_view line() const { return std::string_view(text_).substr(1); }
  std::string_view path() const { return line().substr(0, line().find('\t')); }
  std::string_view type() const;
  const std::string& first() const { return first_; }

 private:
  WideInput in_, links_;
  std::string text_, first_;
};

}  // namespace tvotar
