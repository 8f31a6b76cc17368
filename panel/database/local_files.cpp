/*
 * Writes the server lists of two web clients as PHP code, and keeps the password in root's MySQL
 * client file in step with a changed one. Both list writers read db_server, number the rows from 1
 * and collect all entries before the one write at the end. Names and hosts pass through PhpText on
 * their way into the PHP code. The MySQL writer also stores which number belongs to which server,
 * so its table and its file have to come from the same pass.
 */
#include "local_files.h"

#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/db/driver.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/dbms.h>
#include <tvodb/tvodb.h>

#include "common.h"

namespace tvopriv_action_database {
namespace {

// Port 0 stands for none given, and the entry then has no 'port' at all. Number 2 with host db1,
// port 3307 and name Main gives 2 => array('auth_type' => 'cookie', 'host' => 'db1', 'port' =>
// '3307', 'extension' => 'mysqli', 'verbose' => 'Main').
std::string Entry(int number, const std::string& host, const std::string& name) {
  const auto address = axo_db::SplitHost(host);
  return str::Str(number) + " => array('auth_type' => 'cookie', 'host' => " + PhpText(address.host) + ", " +
         (address.port ? "'port' => '" + str::Str(address.port) + "', " : "") +
         "'extension' => 'mysqli', 'verbose' => " + PhpText(name) + ")";
}

// With a port it is another server than the one that root's client talks to.
bool IsThisMachine(std::string host) {
  if (!test::Ip(host)) {
    // Names are compared as text and not resolved, so another alias of this machine counts as
    // foreign.
    const bool local = host == "localhost" || host == axo_net::GetHostName();
    AXO_DEBUG(logger, "%s", local ? "Host is local hostname" : "Hostname is not localhost or machine hostname. Skip");
    return local;
  }
  if (host == "127.0.0.1" || host == "::1") {
    AXO_DEBUG(logger, "IP-address is localhost");
    return true;
  }
  StringMap interfaces;
  axo_net::GetIpIfaceMap(interfaces);
  const bool local = interfaces.contains(host);
  AXO_DEBUG(logger, "%s",
            local ? "IP-address is local" : "IP-address is not localhost or any machine IP-address. Skip");
  return local;
}

}  // namespace

std::string PhpText(const std::string& text) {
  // Backslashes go first: the second step adds one before each quote, and doubling that one would
  // let the quote end the PHP string. So a\'b becomes a\\'b and then a\\\'b.
  return "'" + str::Replace(str::Replace(text, "\\", "\\\\"), "'", "\\'") + "'";
}

void FillConfigIni() {
  const std::string path = axo_cf::GetPath("phpmyadmin-servers");
  if (path.empty() || !axo_file::Exists(path)) return;
  const auto link = tvo_db::GetCache()->Get<DbConfigLink>();
  link->DbDelete("1=1");  // the numbers are the key, and may change places
  std::string entries;
  // The order decides the numbers: ids 3 and 7 get 1 and 2, and once 3 is gone, 7 gets 1.
  const auto rows = tvo_db::GetCache()->Query("SELECT id, host, name FROM db_server WHERE type = 'mysql' ORDER BY id");
  for (int number = 1; !rows->Eof(); rows->Next(), ++number) {
    str::inpl::Append(entries, Entry(number, rows->AsString("host"), rows->AsString("name")), ", ");
    link->New();
    link->Server = rows->AsInt("id");
    link->ConfigId = number;
    link->Post();
  }
  if (!entries.empty()) axo_file::Write(path, "<?php $cfg['Servers'] = array(" + entries + "); ?>\n");
}

std::pair<std::string, std::string> PostgreSqlAddress(const std::string& host) {
  const auto address = axo_db::SplitHost(host);
  return {address.host, str::Str(address.port ? address.port : 5432)};
}

void FillPgAdminConfig() {
  const std::string path = axo_cf::GetPath("phppgadmin-servers");
  if (path.empty() || !axo_file::Exists(path)) return;
  // The same for each server, so it is built once; its last parenthesis closes the array that each
  // entry opens.
  const std::string rest = ", 'sslmode' => 'allow', 'defaultdb' => 'template1', 'pg_dump_path' => " +
                           PhpText(axo_file::GetFullPath("pg_dump")) + ", 'pg_dumpall_path' => " +
                           PhpText(axo_file::GetFullPath("pg_dumpall")) + ")";
  std::string entries;
  const auto rows = tvo_db::GetCache()->Query("SELECT name, host FROM db_server WHERE type = 'postgresql'");
  for (int number = 1; !rows->Eof(); rows->Next(), ++number) {
    const auto [host, port] = PostgreSqlAddress(rows->AsString("host"));
    str::inpl::Append(entries,
                      str::Str(number) + " => array('desc' => " + PhpText(rows->AsString("name")) + ", 'host' => " +
                          PhpText(host) + ", 'port' => " + port + rest,
                      ", ");
  }
  if (!entries.empty()) axo_file::Write(path, "<?php $conf['servers'] = array(" + entries + "); ?>\n");
}

void ChangeLocalConfig(const std::string& host, const std::string& old_password, const std::string& new_password) {
  if (!IsThisMachine(host)) return;
  AXO_DEBUG(logger, "Host is local, should change local root cfg");
  if (!axo_file::Exists("/root/.my.cnf")) {
    AXO_DEBUG(logger, "No root cfg. Skip");
    return;
  }
  const std::string current = dbms::GetMycnfPassword();
  // Without this check an empty old password would match a missing one, and the new password would
  // be written.
  if (current.empty()) return;
  AXO_DEBUG(logger, "Compare the password in root cfg with the old one");
  if (current != old_password) {
    AXO_DEBUG(logger, "'password' field in 'client' section in root cfg has unknown value. Skip");
    return;
  }
  AXO_DEBUG(logger, "'password' field in 'client' section in root cfg has appropriate value, change it");
  dbms::SetMycnfPassword(new_password);
}

}  // namespace tvopriv_action_database
