#pragma once
#include <string>
#include <vector>

namespace account {

struct Outcome {
  int code;
  std::string output;
};

/// Runs one of the server's tools and waits for it. `input` is all that it can read.
Outcome Run(const std::vector<std::string>& command, const std::string& input = {});

/// The same for a tool that changes accounts. It waits some seconds while another one, of an administrator or of a
/// package, has their files.
Outcome Change(const std::vector<std::string>& command, const std::string& input = {});

}  // namespace account
