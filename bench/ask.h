#pragma once
#include <kit/panel.h>
#include <libaxo/axoclient.h>

#include <filesystem>
#include <stdexcept>
#include <string>

// Calls to the panel of a test system from this process, so that no client's start is measured with them.
namespace bench {

/// The system's root folder as this machine sees it.
inline std::string RootOf(const testkit::System& system) {
  return "/proc/" + std::to_string(system.Pid()) + "/root";
}

/// From now on Ask speaks to this system's panel. Only its socket is brought here: within the installation a client
/// would start a core that has died, and on this machine.
inline void Reach(const testkit::System& system) {
  std::filesystem::remove_all("tmp");
  std::filesystem::create_symlink(RootOf(system) + testkit::PanelDir() + "/tmp", "tmp");
}

/// As root, whatever the answer is.
inline std::string Answer(const std::string& query) {
  return axo_client::Connect("panvera", true)->Ask(query, "bench");
}

/// An error is thrown.
inline std::string Ask(const std::string& query) {
  const std::string answer = Answer(query);
  if (answer.find("<error ") != std::string::npos) throw std::runtime_error(query + ": " + answer);
  return answer;
}

}  // namespace bench
