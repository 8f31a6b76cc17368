#pragma once
#include <libaxo/axotypes.h>

#include <functional>

namespace tvo_features {

/// For a module's constructor: refuses a request of the page "Software" that would take away the last of these packages
/// while `users` names something that depends on them. The administrator reads the first few of those names.
///
///   tvo_features::KeepWhileInUse({"httpd", "httpd-itk", "nginx"}, SiteNames);  // one may take the other's place
///   tvo_features::KeepWhileInUse({"phpfpm"}, NamesOfSitesWithFpm);
void KeepWhileInUse(const StringSet& packages, std::function<StringVector()> users);

}  // namespace tvo_features
