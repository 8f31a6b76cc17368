#pragma once
#include <core/services/services.h>
#include <libaxo/axoxml.h>

#include <optional>

namespace services {

/// The server's processes at the moment of the first question: a full server has thousands.
class Processes {
 public:
  /// Running when a process has one of the names, which have commas between them, or the pid file names a live one.
  /// StateUnknown without names and without such a file.
  State StateOf(const std::string& names, const std::string& pid_file) const;

 private:
  mutable std::optional<StringSet> names_;
};

/// The state of a service by its row. One that has none gets it from the catalogue, and is put under monitoring if it
/// runs and the catalogue asks for that. Adds the names that it hides to `excluded`.
///
/// Without `check` nobody looks at processes, and Running only means that the panel could.
int CheckXmlAndDb(const std::string& name, axo_xml::Xml& catalogue, StringSet& excluded, axo_thread::SafeLock& lock,
                  bool check, const Processes& processes = {});

// For modules outside: nothing in this repository calls these.

int CheckStateByBinList(const std::string& binpath);

}  // namespace services
