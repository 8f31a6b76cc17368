#pragma once
#include <storage/token.h>
#include <tvoapi/session.h>

#include <string>

/// The folder of the server's storage, which belongs to one server alone.
namespace backup2 {

/// Writes into the storage's folder that it is this server's, and into the token that it needs that. Another server's
/// is refused, unless the form says to take it over.
void ClaimFolder(const tvo_api::Session& ses, BackupToken& token);

/// What a storage is left with, or comes back with, when nothing else about it changes: a folder that has lost its note
/// is claimed anew.
void KeepClaim(const BackupToken& old, BackupToken& token);

/// Forgets what lies here of the backups in a storage. The folder itself stays: it can be a link to another disk. So do
/// files of programs at work, and those of the server that a restore has replaced.
void ForgetLists(const std::string& folder);

/// Registers "backup2.storage", with which each night begins, and the first start of a server's copy.
void AddStorageCheck();

}  // namespace backup2
