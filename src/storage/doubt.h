#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// What comes out of a backup that others could have changed. They may run the storage, or have its password.
///
/// It is applied only as far as the one who restores, or the customer whose it is, could set it himself: each part goes
/// to the one whose backup it is. What gives power over the server, or over what a user may open, only highest
/// administrators get back, and a warning names it, for after the loss of a server there may be no other backup.
namespace backup2 {

/// Whether nobody else can change what lies in a folder, or put another in its place. Who writes there decides what a
/// restore does as root.
bool IsForRootAlone(const std::string& folder);

/// Parameters that tell the panel as whom, or how, it runs a function. No backup sets them.
extern const StringSet NotFromBackups;

}  // namespace backup2
