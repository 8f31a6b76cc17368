#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// What comes out of a backup that others could have changed: they may run the storage, or know its password.
///
/// It is applied only as far as the one who restores could set it himself. Each part goes to the customer whose backup
/// it is, and the server's own only comes back for highest administrators. What gives somebody power is named in a
/// warning and not refused, for after the loss of a server there may be no other backup.
///
/// A listing speaks for its own storage alone, and names are compared as the panel stores them.
namespace backup2 {

/// Whether nobody else can change what lies in a folder, or put another in its place. Who writes there decides what a
/// restore does as root.
bool IsForRootAlone(const std::string& folder);

/// Whether customers' programs can read a file. A disk on the network, or one that Windows has formatted, may keep no
/// rights.
bool IsOpenToAll(const std::string& file);

/// Parameters that tell the panel as whom, or how, it runs a function. No backup sets them, and no other server.
extern const StringSet NotFromBackups;

}  // namespace backup2
