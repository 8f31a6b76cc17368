#include <database/driver_tools.h>
#include <database/mysql/server.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <libaxo/db/driver.h>

namespace tvopriv_dbms_mysql {
namespace {

/// Our own addresses on the way to a host.
StringSet AddressesTowards(const std::string& host) {
  StringSet addresses;
  for (const auto& ip : axo_net::GetHostIp(host)) {
    const axo_net::SockAddr there(ip, 9);
    const ResHandle way(socket(there.family(), SOCK_DGRAM | SOCK_CLOEXEC, 0));  // this sends nothing
    sockaddr_storage own;
    socklen_t size = sizeof own;
    auto* const here = reinterpret_cast<sockaddr*>(&own);
    // A kernel without IPv6 has no such socket.
    if (way && connect(way, there.addr(), there.addrsize()) == 0 && getsockname(way, here, &size) == 0)
      addresses.insert(axo_net::SockAddr(here).ip());
  }
  return addresses;
}

}  // namespace

std::string EnabledHost(const std::string& host) {
  return host.starts_with(DisabledPrefix) ? host.substr(DisabledPrefix.size()) : host;
}

std::string Name(const std::string& name) {
  return axo_db::QuoteName(name, '`');
}

std::string Pattern(const std::string& db) {
  return str::Replace(db, {{"_", "\\_"}, {"%", "\\%"}});
}

std::string NameInPattern(const std::string& pattern) {
  return str::Replace(pattern, {{"\\_", "_"}, {"\\%", "%"}});
}

Server::Server(std::shared_ptr<axo_db::Connection> connection, axo_db::ConnectionParams params)
    : connection_(std::move(connection)),
      params_(std::move(params)),
      version_(str::Trim(Query("SELECT VERSION()")->Str())),
      our_hosts_{Query("SELECT SUBSTRING_INDEX(USER(), '@', -1)")->Str()} {
  if (std::string host = *our_hosts_.begin(); host != MainHost && !test::Ip(host))
    our_hosts_.merge(AddressesTowards(axo_db::SplitHost(params_.host).host));
  AXO_LOG(tvopriv_dbms::logger, EXTINFO, "MySQL version '%s'", version_.c_str());
  Query("SET wait_timeout = 604800");  // it is idle while a client program works
  std::string rest = version_;
  const long major = str::Int(str::GetWord(rest, '.')), minor = str::Int(rest);
  if (major != 10 && (major > 5 || (major == 5 && minor > 6))) {
    dispatch_ = std::make_shared<mysql_dispatch::MySQL57Dispatch>();
  } else {
    dispatch_ = std::make_shared<mysql_dispatch::MySQLDispatch>();
  }
}

std::string Server::Who(const std::string& user, const std::string& host) const {
  return host.empty() ? Quote(user) : Quote(user) + "@" + Quote(host);
}

std::string Server::IsDb(const std::string& db) const {
  return Pattern(db) == db ? "Db = " + Quote(db) : "Db IN (" + Quote(db) + ", " + Quote(Pattern(db)) + ")";
}

bool Server::IsMariaDb() const {
  return str::Lower(version_).find("mariadb") != std::string::npos;
}

bool Server::IsMySql8() const {
  return !IsMariaDb() && str::CompareVersion(version_, "8.0") >= 0;
}

bool Server::Since(const std::string& mariadb, const std::string& mysql) const {
  return str::CompareVersion(version_, IsMariaDb() ? mariadb : mysql) >= 0;
}

std::string Server::OursFirst() const {
  std::string order;
  for (const auto& host : our_hosts_) order += "Host LIKE " + Quote("%" + host) + " OR ";
  // Of a name and an address MariaDB takes the first, and MySQL the other.
  return order + "0 DESC, Host" + (IsMariaDb() ? " DESC" : "");
}

std::vector<Account> Server::AllAccounts(const std::string& user) const {
  // Since 10.4 MariaDB's "Password" is empty for all ways to log in but the usual one.
  const std::string hash = IsMariaDb() && Since("10.4", "") ? "authentication_string" : PasswordField();
  std::vector<Account> accounts;
  for (auto row = Query("SELECT Host, " + std::string(Since("10.4", "8.0") ? "plugin" : "''") + ", " + hash +
                        " FROM mysql.user WHERE User = " + Quote(user) + " AND Host <> '' ORDER BY " + OursFirst());
       !row->Eof(); row->Next())
    accounts.push_back({row->AsString(0), row->AsString(1), row->AsString(2)});
  return accounts;
}

std::vector<Account> Server::Accounts(const std::string& user) const {
  auto accounts = AllAccounts(user);
  std::erase_if(accounts, [](const Account& account) { return account.hash.ends_with(StandInHash); });
  return accounts;
}

Account Server::StandIn() const {
  // The older way is an option since MySQL 8.4, and gone since 9.0.
  if (IsMySql8()) return {MainHost, "caching_sha2_password", "$A$005$" + std::string(23, '0') + StandInHash};
  return {MainHost, "", "*" + StandInHash};
}

void Server::DropStandIns(const std::string& user) const {
  for (const auto& account : AllAccounts(user))
    if (account.hash.ends_with(StandInHash)) Query("DROP USER " + Who(user, account.host));
}

void Server::Disconnect(const std::string& user, const std::string& db) const {
  for (auto row = Query("SELECT ID, USER, DB FROM information_schema.PROCESSLIST"
                        " WHERE COMMAND <> 'Daemon' AND USER <> 'system user'");
       !row->Eof(); row->Next()) {
    const std::string id = row->AsString(0), name = row->AsString(1);
    if ((!user.empty() && name != user) || (!db.empty() && row->AsString(2) != db) || IsAdministrator(name)) continue;
    try {
      Query("KILL " + id);
    } catch (const axo_db::Fail&) {  // it may have ended by itself
      if (!Query("SELECT 1 FROM information_schema.PROCESSLIST WHERE ID = " + id)->Eof()) throw;
    }
  }
}

std::string Server::IdentifiedAs(const Account& login) const {
  if (login.plugin.empty() && login.hash.starts_with("0x24"))  // "$"
    return IdentifiedAs({login.host, "caching_sha2_password", str::hex::Decode(login.hash.substr(2))});
  const bool native = login.plugin.empty() || login.plugin == "mysql_native_password";
  if (native)
    return (IsMySql8() ? " IDENTIFIED WITH mysql_native_password AS " : " IDENTIFIED BY PASSWORD ") + Quote(login.hash);
  // The hashes of MySQL 8 hold any bytes.
  const bool binary = IsMySql8() && !login.hash.empty();
  return " IDENTIFIED WITH " + Name(login.plugin) + " AS " +
         (binary ? "0x" + str::hex::Encode(login.hash) : Quote(login.hash));
}

}  // namespace tvopriv_dbms_mysql
