#pragma once
#include <libaxo/axoproc.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <memory>
#include <string>

#include "pipe.h"

namespace tvotar {

class Draft;

/// What is packed from one folder, and who reads it: root when no user is named.
struct Tree {
  std::string root;
  StringVector entries;  // paths below the root
  std::string user;
};

/// What regular files take on the disk: each once, and what their further names would add.
struct Sizes {
  std::int64_t real = 0, further = 0;
  std::int64_t gone = 0;  // names that weren't there any more when their turn came

  /// A line that begins with a tab, as no path does.
  std::string Line() const;
  bool Read(const std::string& line);
};

/// A process that looks at files as the tree's user, and their listing lines. It has nothing of the environment.
/// Status 0: all was looked at. What can't be looked at below an entry is left to tar, which names it; an entry itself
/// must be readable, and one of them must be there. The last line is that of Sizes.
struct Look {
  axo_proc::Execute process;
  std::unique_ptr<WideInput> lines;
};

/// All paths of the tree, in the order of a listing, with the folders that lead to the entries; without sockets and
/// devices. `*` in a pattern matches "/" too. Memory grows with the names of the largest folder, and a little with
/// files that have several names. What the draft `known` has just so is left out.
Look Walk(const Tree& tree, const StringVector& excluded, const Draft* known = nullptr);

/// The files of a draft that aren't any more what they were.
Look LookAgain(const Tree& tree, const Draft& draft);

}  // namespace tvotar
