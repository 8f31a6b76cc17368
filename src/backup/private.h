#pragma once
#include <backup/kit/build.h>
#include <libaxo/axoaccess.h>

#include <string>

/// What the sources of this folder share.
namespace axo_backup {

/// The program that saves and restores.
constexpr char Runner[] = "sbin/backuprun";

// Each makes the functions of one source. `level` may see backups, and save and restore what is its own.

void MakePlanPages();
void MakeFilterPages();
void MakeNewPage(axo_access::AccessMask level);
void MakeNodePages();
void MakeFilesPages();

void RestoreFile(tvo_api::Session& ses, const backup_pages::ChosenFile& file);

}  // namespace axo_backup
