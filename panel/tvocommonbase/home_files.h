#pragma once
#include <libaxo/axofile_safe.h>
#include <sys/types.h>

#include <optional>
#include <string>

/// What administrators do to the files in customers' homes, mostly by a guide, and how these are the customers' again.
namespace home_files {

/// The folders that containers have as their own, each with a slash at its end: what is mounted, but not here. Their
/// programs are others there, and go on to write and read as such.
std::string InContainers();

/// Gives a customer back what `taker` has in a folder of his. So it is after "chown -R www-data", and after "rsync -a",
/// by which root fetches it from an old server: it leaves all to a number of that server. The copying can take hours,
/// so for an hour after each find calls without a `taker` give back what has come since, but not to a container. Where
/// the group `servers` got in, the web servers still do. True when anything came back.
bool Return(const axo_file::safe::Folder& folder, const std::string& owner, std::optional<uid_t> taker,
            const std::string& servers = {});

/// Guides for WordPress let the web server in by the files' group alone ("chmod 750"). Here it is in nobody's.
void LetServersIn(const axo_file::safe::Folder& folder, const std::string& owner, const std::string& group);

/// Whether a customer's link stands there, from when an administrator had all of /var/www open to him. It can lead to
/// any folder of root's, or to a neighbour's. An administrator's own is the web server's after "chown -R www-data".
bool IsPlanted(const std::string& path);

}  // namespace home_files
