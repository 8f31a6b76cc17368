#pragma once
#include <string>

/// What the administrator has set for the whole plug-in, and whether its scanner is there.
namespace plugin_virusdie {

/// A setting of the plug-in's own, or the default when it was never stored.
std::string GetPropValue(const std::string& name, const std::string& otherwise);
/// An empty value goes back to the default.
void SetPropValue(const std::string& name, const std::string& value);

/// Whether users may get mails about their scans, and administrators about all.
bool IsPostNotifyEnabled();
bool IsAdminNotifyEnabled();

/// Whether the scanner is installed. Without it the plug-in has only its settings page.
bool VirusdieInstalled();

/// Texts of the scanner's own configuration. Without that file they are empty, and storing one does nothing.
std::string GetConfigValueStr(const std::string& key);
void SetConfigValueStr(const std::string& key, const std::string& value);

}  // namespace plugin_virusdie
