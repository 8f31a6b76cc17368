#pragma once
#include <libaxo/axoproc.h>
#include <libaxo/axotypes.h>

#include <memory>
#include <string>

#include "pipe.h"

namespace tvotar {

/// What is packed from one folder, and who reads it: root when no user is named.
struct Tree {
  std::string root;
  StringVector entries;  // paths below the root
  std::string user;
};

/// A process that looks at files as the tree's user, and their listing lines. It has nothing of the environment.
/// Status 0: all was looked at. What can't be looked at below an entry is left to tar, which names it; an entry itself
/// must be readable, and one of them must be there.
struct Look {
  axo_proc::Execute process;
  std::unique_ptr<WideInput> lines;
};

/// All paths of the tree, in the order of a listing, with the folders that lead to the entries; without sockets and
/// devices. `*` in a pattern matches "/" too. Memory grows with the names of the largest folder alone.
Look Walk(const Tree& tree, const StringVector& excluded);

/// The files of a draft that aren't any more what they were.
Look LookAgain(const Tree& tree, const ResHandle& draft);

}  // namespace tvotar
