#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axotypes.h>
#include <tvoapi/session.h>

#include <functional>
#include <string>

namespace plugin_virusdie {

extern axo_log::Module logger;

/// What the vendor's package is unpacked into.
inline const std::string ScannerDir = "/usr/local/vdserver";
/// The plug-in's own folder in the installation.
inline const std::string WorkDir = "var/virusdie";

/// Runs a step as a transaction of its own and waits for it. A failure is only logged. The caller must not have changed
/// rows: the step would wait for him.
void RunApart(const std::function<void()>& step);

/// Changes some of a user's limits ("limit_..." and its value) and keeps all others. Throws what user.edit throws.
void ChangeLimits(const tvo_api::Session& ses, const std::string& user, const StringMap& changed);

}  // namespace plugin_virusdie

namespace tvopriv_virusdie {

using plugin_virusdie::logger;

}  // namespace tvopriv_virusdie
