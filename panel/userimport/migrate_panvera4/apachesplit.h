#pragma once
#include <string>

namespace migrate4 {

/// One file for each site of the old Apache, with its hosts and the settings of their folders as they were written.
constexpr char HostsDir[] = "var/panvera4data/httpd/";

/// The file of a site in that folder; hosts that differ only in the port share it. Throws for a name that would lead
/// elsewhere.
std::string GetConfName(std::string name);

/// Writes these files from Apache's configuration, in place of those of an earlier run. Throws axo_err::Error when it
/// can't be read whole.
void SplitApacheConf(const std::string& path);

}  // namespace migrate4
