#pragma once
#include <libaxo/axotypes.h>

#include <stdexcept>

namespace tvo_features {

/// What the administrator reads on the page when his change has failed.
struct Failure : std::runtime_error {
  using runtime_error::runtime_error;
};

/// Runs a program to its end and returns its output. A daemon that it leaves behind is not waited for.
/// Throws Failure with the `trouble` and the program's last complaints.
std::string Run(const StringVector& argv, const std::string& trouble, const std::string& input = {});

}  // namespace tvo_features
