#include <database/driver_tools.h>
#include <database/mysql/mysql.h>
#include <libaxo/axoenv.h>
#include <tvoapi/action.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/checks.h>

using tvopriv_dbms::logger;

namespace tvopriv_dbms_mysql {
namespace {

std::string OsMajorVer() {
  return str::CGetWord(axo_env::GetOsVersion(), '.');
}

bool IsCentOS8() {
  return axo_env::IsRedHatFamily(axo_env::GetOsType()) && OsMajorVer() == "8";
}

/// The dump program of MySQL 8 asks for statistics that other servers don't have.
std::string GetDefaultMysqldumpOpts() {
  const bool ubuntu20 = axo_env::GetOsType() == axo_env::Ubuntu && OsMajorVer() == "20";
  return IsCentOS8() || ubuntu20 ? "--column-statistics=0" : "";
}

std::string DefaultOptionFile() {
  if (!axo_env::IsDebianFamily(axo_env::GetOsType())) return "/etc/my.cnf";
  // Debian's my.cnf only includes these.
  const std::string mariadb = "/etc/mysql/mariadb.conf.d/50-server.cnf", mysql = "/etc/mysql/mysql.conf.d/mysqld.cnf";
  return !axo_file::Exists(mariadb) && axo_file::Exists(mysql) ? mysql : mariadb;
}

std::string DefaultProgram() {
  const std::string mysqld = "/usr/sbin/mysqld", mariadbd = "/usr/sbin/mariadbd";
  return !axo_file::Exists(mysqld) && axo_file::Exists(mariadbd) ? mariadbd : mysqld;
}

void FixMysqldIni() {
  if (!IsCentOS8()) return;
  const tvo_api::Fix fix("fix_TVO-1375_mysqld_ini_centos_8", true);
  if (!fix) return;
  try {
    if (axo_cf::GetPath("mysqld.ini") == "/etc/my.cnf") axo_cf::SetPath("mysqld.ini", "/etc/my.cnf.d/mysql-server.cnf");
    if (axo_cf::GetPath("mysql_restart") == "service mariadb restart")
      axo_cf::SetPath("mysql_restart", "service mysqld restart");
  } catch (const std::exception&) {
    // It is in the log, and the administrator can set both paths himself.
  }
}

TVO_MODULE(dbms_mysql, "database") {
  axo_cf::AddParam("MySQLDumpOptions", GetDefaultMysqldumpOpts());
  const std::string options = axo_cf::GetParam("MySQLDumpOptions");
  apistat::Info(options.empty() ? "MySQLDumpOptions not used" : "MySQLDumpOptions used - '" + options + "'");
  axo_cf::SetPathDefault("mysqld", DefaultProgram());
  axo_cf::SetPathDefault("mysqld.ini", DefaultOptionFile());
  // It reads all its files for this, and leaves the running server alone.
  axo_cf::SetPathDefault("mysql_test", axo_cf::GetPath("mysqld") + " --user=mysql --verbose --help >/dev/null");
  FixMysqldIni();
  tvopriv_dbms::RegisterDriver("mysql", std::make_shared<dbms::Provider::Derived<dbms::MySQL>>());
}

}  // namespace
}  // namespace tvopriv_dbms_mysql

namespace dbms {

MySQL::MySQL(const axo_db::ConnectionParams& params) : Interface(params), server_(connection_, params) {
  if (!server_.Since("5.5", "5.5.3")) return;
  server_.Query("SET lock_wait_timeout = 60");  // a site's open transaction could hold a request for a day
  // After a hundred connections that break off, which a customer's program makes in a second, a server elsewhere would
  // refuse all who come from this machine.
  try {
    server_.Query("SET GLOBAL max_connect_errors = 4294967295");
  } catch (const axo_db::Fail&) {  // a rented one may let nobody set it
  }
}

std::string MySQL::GetServerVer() const {
  try {
    const auto row = server_.Query("SHOW VARIABLES LIKE 'version'");
    return row->Eof() ? "" : row->AsString(1);
  } catch (const axo_err::Error&) {
    return "";
  }
}

int MySQL::GetMaxUsernameLen() {
  AXO_DEBUG(logger, "current mysql server version string: '%s'", server_.version().c_str());
  const std::string number = str::CGetWord(server_.version(), '-');
  if (server_.IsMariaDb() && test::VersionsCompare(number, "5.5.31") > 0) return 32;
  return test::VersionsCompare(number, "5.7.8") >= 0 ? 32 : 16;
}

}  // namespace dbms

void my_job::Reinstall(const std::string& server) {
  tvo_api::Submit("db.server.edit", {{"elid", server}, {"reinstall", "on"}});
}
