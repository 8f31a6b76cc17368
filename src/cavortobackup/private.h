#pragma once
#include <backup/kit/build.h>

/// What the sources of this folder share: the pages that the build for virtual machines has of its own.
namespace cavorto_backup {

// Each makes the functions of one source.

/// The form of a plan, and the switch of its schedule.
void MakePlanPages();
void MakeRulePages();
/// What modules report when they have prepared or restored an item in their own time.
void MakeReports();
void MakeExtraction();

/// Puts a file or folder of an item back within the request.
void RestoreFile(tvo_api::Session& ses, const backup_pages::ChosenFile& file);

}  // namespace cavorto_backup
