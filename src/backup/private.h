#pragma once
#include <libaxo/axoaccess.h>

#include <string>

/// What the sources of this folder share.
namespace axo_backup {

/// The program that saves and restores.
constexpr char Runner[] = "sbin/backuprun";
/// Where it works unless an administrator has chosen another folder.
std::string DefaultTmpDir();

// Each makes the functions of one source. `level` may see backups, and save and restore what is its own.

void MakePlanPages();
void MakeFilterPages();
void MakeRunPages(axo_access::AccessMask level);
void MakeListPages(axo_access::AccessMask level);
void MakeDataPages(axo_access::AccessMask level);
void MakeNodePages();
void MakeFilesPages();

}  // namespace axo_backup
