#pragma once
#include <string>

/// Commands that nobody waits for, such as the reload of a server whose settings have changed. They run in the
/// background, about a second after the last one came; what was asked for several times until then runs once. A failure
/// is only logged. When the panel ends, it doesn't wait for them.
///
/// A command is a line for the shell: outside values in it must have gone through axo_proc::Escape.
namespace tvo_api {

/// Needs the module "execute".
void ExecuteLater(const std::string& command);
/// Only if the thread's current work succeeds.
void ExecuteOnCommit(const std::string& command);

}  // namespace tvo_api
