#pragma once

/// What an installation of an earlier version needs once. Each is remembered as done.
namespace tvopriv_action_database {

/// The option EnableAltMySQL is DockerInstalled now.
void DockerOptionFix();
/// The addresses of phpMyAdmin and phpPgAdmin were "extaction" lines, and are paths now.
void ExtActionFix();
/// Writes phpMyAdmin's list of servers.
void MysqlExtDbFix();
/// Takes over the accounts of the table db_account.
void UserPasswordsFix();
/// Customers could let others into their MySQL databases by GRANT.
void GrantingFix();
/// When its name servers failed, a MySQL server on another machine refused the sites here.
void HostsFix();

}  // namespace tvopriv_action_database
