#pragma once

namespace tvopriv_sysuser_unix {

/// Keeps customers from what root's programs run, read or replace in the folders for temporary files, or have in memory,
/// from their sockets and passwords, and from programs by which they would leave their group. To be called at the start
/// and each minute: packages and administrators undo it.
void GuardRootsPrograms();

}  // namespace tvopriv_sysuser_unix
