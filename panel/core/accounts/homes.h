#pragma once
#include <libaxo/axofile_safe.h>
#include <sys/types.h>

#include <string>

/// The folders of customers' homes. Each enters his own, the web servers pass all, and nobody else does.
namespace tvopriv_sysuser_unix {

extern gid_t SecureGroup;  // the number of account::SecureGroupName
extern gid_t HomesGroup;   // that of account::HomesGroupName

/// The customers' folders for temporary files.
inline const std::string TemporaryFolders = "/var/www/php-bin-tmp/";

/// The one around a home in its usual place.
std::string HomeFolder(const std::string& name);

/// Its rights: he enters it, and who serves the sites passes. Nobody else does, whatever groups he has.
inline constexpr int Passable = 0510;

/// Lets in a folder's owner with these rights, and who serves the sites.
void Close(const axo_file::safe::Folder& top, int rights, uid_t uid);

/// Keeps all customers but its owner out of a folder, file or socket, whatever everybody may do there. Else, once an
/// administrator has followed a guide's "chmod -R 755 /var/www", a neighbour's program that waits for it would be in at
/// once, and stay. Where the file system has no ACLs, only the rights count.
void BarCustomers(const std::string& path, uid_t owner = 0);

/// Finds the two groups, and makes them where they are missing. Then it closes what an administrator, or an earlier
/// version, has left open.
void SetUpHomes();

/// Closes the homes and what lies beside them again after an administrator's "chmod -R" or "chown -R". To be called
/// each minute.
void GuardHomes();

}  // namespace tvopriv_sysuser_unix
