#pragma once
#include <libaxo/axotypes.h>

#include "print.h"

namespace apiprobe {

/// How many of the panel's functions a run has called.
class Metric {
 public:
  void AddAction(const std::string& action);
  /// Asks the manager for its functions.
  size_t CalculateAllActionsCount();

  StringList tested_actions;
  StringList all_actions;
  std::string manager;  // of the last test file
  PrintResult* printer = nullptr;
  int total_time = 0;  // milliseconds
};

inline Metric metric;

}  // namespace apiprobe
