#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>

#include <string>

/// pg_hba.conf, whose "host" lines say from where a user may reach a database. All other lines stay as they are. A
/// failed request takes a change back.
namespace tvopriv_dbms_postgresql {

/// The folder with the settings of this machine's newest cluster. A version that was removed leaves its own behind.
std::string ClusterFolder();

/// The folder in which one of the server's files lies. The server's account can name any path, and lead its own folders
/// anywhere, but root writes only where PostgreSQL keeps its files. Throws for any other place.
axo_file::safe::Folder SettingsFolder(const std::string& file);

/// The file that the server names, if it is on this machine, else that of the newest cluster. Throws
/// Fail("missed_config") when there is none.
std::string GetHbaConfFile(const std::string& named);

void GetHbaRemoteAccess(const std::string& file, const std::string& db, const std::string& user, bool& remote,
                        StringSet& addresses);

// These answer whether the file has changed.

/// Replaces the pair's lines. `remote` without addresses means from anywhere. Throws Value("addr_list"), and has then
/// changed nothing.
bool SetHbaRemoteAccess(const std::string& file, const std::string& db, const std::string& user, bool remote,
                        const StringSet& addresses);
/// In the lines of all databases.
bool RenameHbaRemoteAccess(const std::string& file, const std::string& from, const std::string& to);
/// In the lines of all users.
bool RenameHbaDatabase(const std::string& file, const std::string& from, const std::string& to);

}  // namespace tvopriv_dbms_postgresql
