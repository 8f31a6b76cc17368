#pragma once
#include <backup/engine/data.h>
#include <tvoapi/session.h>

#include <string>

/// What became of the items of a backup or a restore, in words.
namespace backup_pages {

/// What users call a type of data; empty when it has no name.
std::string DatatypeMsg(const tvo_api::Session& ses, const std::string& type);
/// Why an item failed.
std::string MakeErrorDescription(const tvo_api::Session& ses, const backup_engine::backup_system::Data& item);
/// What an item lacks; empty when it lacks nothing. `kind` is "backup" or "restore": the section "KIND_warnings" has
/// the texts.
std::string MakeWarningDescription(const tvo_api::Session& ses, const std::string& kind,
                                   const backup_engine::backup_system::Data& item);

}  // namespace backup_pages
