#pragma once

/// What the sources of the module "backup2_list" add to it. Made by its constructor.
namespace tvopriv_action_backup2 {

/// "backup2.list": the caller's own backups, and what each of them holds.
void AddOwnLists();
/// "backup2.superlist": all backups, for administrators.
void AddAdminLists();
/// "backup2.superlist.roots": the server's own files.
void AddServerFiles();
/// What restores whole users.
void AddUserRestores();
/// What leads to the programs that send backups to a browser.
void AddDownloads();
/// The daily picture's section about backups.
void AddUsage();
/// The forms that bring backups from elsewhere.
void AddImports();

}  // namespace tvopriv_action_backup2
