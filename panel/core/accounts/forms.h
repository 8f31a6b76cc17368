#pragma once
#include <tvodb/limit.h>

#include <string>

namespace tvo_api {
class Session;
}

/// What the forms of users, administrators and presets do alike, and the pieces of which their modules are made.
namespace account {

/// Refuses a new account whose name is taken by anybody, and a new name for an old one: the server's account, its home
/// and all that belongs to it keep theirs.
void SetName(const tvo_limit::UserCursor& user);
/// Takes the password from the request. Only its hash is kept.
void SetPassword(const tvo_api::Session& ses, const tvo_limit::UserCursor& user);
/// Logs out whoever uses an account that was suspended or has got another password or level. Who changes his own
/// password stays.
void DropSessions(const tvo_api::Session& ses, const tvo_limit::UserCursor& user);

/// Leaves out what the server doesn't have, and offers the web mail programs that it has.
void TuneForm(tvo_api::Session& ses);
/// Whether a changed limit is granted.
void SetEnabled(tvo_api::Session& ses, const std::string& field, const std::string& value);

/// Tells of a disk space that was meant in GiB: nothing could be uploaded, and letters would go back.
void WarnOfLittleSpace(tvo_api::Session& ses);

// To be called by the modules' constructors.
void MakeUserBackup();
void MakeAdminBackup();
void MakeDiskSpace();

}  // namespace account
