#pragma once
#include <storage/token.h>
#include <tvoapi/session.h>

#include <string>

/// From the values of a form to a storage that works.
namespace backup2 {

/// The applications of the panel's maker or owner at the providers that let nobody in with a password: their ids and
/// secrets are settings.
void AddProviderSettings();
/// Forgets what their programs keep of the log-in to a storage that is left. It asks nobody, so it can't hang.
void ForgetLogin(const BackupToken& token);
/// Whether storages of that type let the panel in with a code, which is good only once.
bool TakesCode(const std::string& type);
/// Whether a storage of that type can be reached with the panel's settings.
bool IsOffered(const std::string& type);

/// The storage that a form describes, without its type and archive password. What it needs is made: a folder, which
/// goes with a failed request, a bucket, or a key for the server at the other end.
BackupToken GetToken(const tvo_api::Session& ses);
/// "LOGIN@HOST" of the form's SSH server. Refuses what ssh would take for an option.
std::string GetSshUrl(const tvo_api::Session& ses);
/// Stores a file, fetches it back and deletes it. Throws when the storage doesn't do what it should.
void _CheckStorage(tvo_api::Session& ses, const BackupToken& token);

/// Where the keys are noted down that the panel has put on SSH servers for this caller. No customer meets another
/// one's.
std::string GetKeyFile(const tvo_api::Session& ses);

}  // namespace backup2
