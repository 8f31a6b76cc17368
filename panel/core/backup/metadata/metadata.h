#pragma once
#include <core/backup/backup_action.h>

#include <string>

namespace tvopriv_action_metadata {

/// Writes all that a user has into a document which only root can read.
void Dump(const std::string& user, const std::string& filename);

/// Makes it again from such a document, for the same user or one of another name, who is made if he is missing. With
/// `type` and `name` only that object of that list. What the panel refuses is in the report of the context's
/// `report_owner`, and the rest goes on.
void Restore(const backup2::BackupContext& context);

/// The same with the administrators' own DNS zones, which are nobody's: they travel in the server's backup.
void DumpZones(const std::string& filename);

/// Makes those again that are missing. One that somebody has by now stays his, with all below it.
void RestoreZones(const backup2::BackupContext& context);

}  // namespace tvopriv_action_metadata
