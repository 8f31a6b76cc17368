#pragma once
#include <string>

/// Other programs' files that name the panel's database servers.
namespace tvopriv_action_database {

/// Writes the MySQL servers into the file at the path "phpmyadmin-servers", if there is one, and their numbers into
/// db_configassign. Without any server the file stays. A failed request doesn't take it back.
void FillConfigIni();
/// The same for the PostgreSQL servers and the path "phppgadmin-servers". They have no numbers to remember.
void FillPgAdminConfig();
/// Host and port, as phpPgAdmin knows a server.
std::pair<std::string, std::string> PostgreSqlAddress(const std::string& host);
/// The text in single quotes, as PHP reads it.
std::string PhpText(const std::string& text);

/// After the administrator of a MySQL server got a new password: /root/.my.cnf gets it too, if the server is on this
/// machine and the file holds the old one.
void ChangeLocalConfig(const std::string& host, const std::string& old_password, const std::string& new_password);

}  // namespace tvopriv_action_database
