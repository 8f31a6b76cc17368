#pragma once
#include <libaxo/axodate.h>

#include "record.h"

/// What differs from server to server, and so has a name in a test file: "mpre_HostIP", "mpre_CurrentDate",
/// "mpre_nodeip_NODE" and "mpre_path_NAME".
namespace apiprobe {

/// Empty for an unknown name.
std::string GetPresetMacrosValue(const XmlNode& request, const std::string& name, const std::string& manager);
/// Gives the fields that the request's `localmacro` names their values, or those of the command line.
void ApplyMacros(const XmlNode& request, const std::string& manager);
void RegenerateRandomNumber(const XmlNode& request, const std::string& manager);

/// Plays a request of the type "console": runs its command, with macros in parentheses, and checks what it prints.
void RunCommand(const XmlNode& request, const std::string& manager, const axo_date::AccurateDateTime& start);
/// The node that the request's test file is meant for, on a cluster; else nothing.
std::string NodeOf(const XmlNode& request, const std::string& manager);

}  // namespace apiprobe
