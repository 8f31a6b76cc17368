#include "impostor.h"

#include <arpa/inet.h>
#include <database/driver_tools.h>
#include <database/interface.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <libaxo/db/driver.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <set>
#include <sstream>

namespace tvopriv_dbms {
namespace {

/// An address and port as the kernel's lists have them: each four bytes as a number.
std::string KernelText(const axo_net::SockAddr& place) {
  std::array<std::uint32_t, 4> words{};
  const bool ip4 = place.family() == AF_INET;
  inet_pton(place.family(), place.ip().c_str(), words.data());
  std::string text;
  for (std::size_t word = 0; word < (ip4 ? 1 : words.size()); ++word) text += str::Format("%08X", words[word]);
  return text + str::Format(":%04X", place.port());
}

enum class Step { Listens, Connected };

/// The accounts whose programs take connections to that TCP port of this machine, or have taken one. Such a program can
/// have ended its side already, with all answers sent in advance.
std::set<uid_t> Takers(const std::string& ip, int port, Step step) {
  const axo_net::SockAddr place(ip, port);
  StringSet names = {KernelText(place), KernelText({"::", port})};
  if (place.family() == AF_INET) names.insert({KernelText({"0.0.0.0", port}), KernelText({"::ffff:" + ip, port})});
  std::set<uid_t> accounts;
  for (const char* list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
    std::ifstream lines(list);
    std::string line, number, local, remote, state, queues, timer, retries;
    std::getline(lines, line);  // the headings
    // Those that listen stand first.
    for (uid_t account; std::getline(lines, line);) {
      std::istringstream words(line);
      words >> number >> local >> remote >> state >> queues >> timer >> retries >> account;
      const Step its = state == "0A" ? Step::Listens : Step::Connected;
      if (!words || its > step) break;
      if (its == step && names.contains(local)) accounts.insert(account);
    }
    // Who has the IPv4 port leaves others only that of IPv6, which any customer can take beside it.
    if (!accounts.empty() && step == Step::Listens) break;
  }
  return accounts;
}

/// Also the accounts as which web servers run the scripts of all.
bool IsCustomers(uid_t account) {
  static const StringSet shared = {"www-data", "apache", "nobody"};
  return shared.contains(axo_user::NameByUid(account)) ||
         !tvo_db::GetCache()->Query("SELECT 1 FROM users WHERE level=16 AND uid=?", static_cast<int>(account))->Eof();
}

void RefuseImpostors(const axo_db::ConnectionParams& server, Step step) {
  auto [host, port] = axo_db::SplitHost(server.host);
  if (host == "0.0.0.0") host = "127.0.0.1";  // a container that listens on every address
  const bool postgresql = server.type == "postgresql";
  // MySQL's usual way on this machine is a socket that only it can make; an address means TCP.
  const bool by_socket = port == 0 && !postgresql && (host.empty() || host == "localhost");
  if (!server.socket.empty() || host.starts_with('/') || by_socket) return;
  // By whatever name it is called: Debian's /etc/hosts leads this machine's own to 127.0.1.1.
  const auto addresses = axo_net::GetHostIp(host);
  const auto is_here = [](const std::string& ip) { return ip.starts_with("127.") || dbms::IsLocalHost(ip); };
  if (std::ranges::none_of(addresses, is_here)) return;
  std::set<uid_t> accounts;
  for (const auto& ip : addresses) accounts.merge(Takers(ip, port ? port : postgresql ? 5432 : 3306, step));
  // Docker can lead a port to a container without any program of this machine, and connections to its public address
  // even where one listens.
  if (accounts.empty() && postgresql && step == Step::Listens)
    throw axo_db::Fail("connect", server.host, "No server listens there");
  for (const uid_t account : accounts)
    if (IsCustomers(account))
      throw axo_db::Fail("connect", server.host,
                         "A program of '" + axo_user::NameByUid(account) + "' has taken the server's port");
}

/// A customer can take all of PostgreSQL's locks, and keep them. Then nobody gets in, not even to end his connection.
bool IsOutOfLocks(const axo_db::ConnectionParams& server, const axo_db::Fail& error) {
  return server.type == "postgresql" && dbms::IsLocalHost(server.host) &&
         error.xml().GetNode("//param[@name='dbms_report']").Str().find("out of shared memory") != std::string::npos;
}

/// Guides have people set root's password by "ALTER USER", which ends his log-in by the socket: no database would be
/// saved any more. The server's own account still has one, and gives it back beside that password.
bool GivesSocketBack(const axo_db::ConnectionParams& server, const axo_db::Fail& error) {
  if (server.type != "mysql" || server.host != "localhost" || server.user != "root" ||
      error.xml().GetNode("//param[@name='dbms_report']").Str().find("Access denied") == std::string::npos)
    return false;
  AXO_LOG(logger, WARNING, "%s", "MariaDB refuses root by its socket: he gets that way in again");
  const std::string sql =
      "SET @back = (SELECT CONCAT('ALTER USER root@localhost IDENTIFIED VIA mysql_native_password USING ',"
      " QUOTE(authentication_string), ' OR unix_socket') FROM mysql.user WHERE User = 'root' AND Host = 'localhost'"
      " AND plugin = 'mysql_native_password'); EXECUTE IMMEDIATE @back";
  return axo_proc::Execute({"runuser", "-u", "mysql", "--", "mariadb", "-e", sql}, 0).Result() == 0;
}

}  // namespace

std::shared_ptr<axo_db::Connection> Reach(const axo_db::ConnectionParams& server) {
  RefuseImpostors(server, Step::Listens);
  for (int tries = 1;; ++tries) {
    try {
      auto connection = axo_db::Connect(server);
      // Where many wait at a port, a new connection comes a second later: by then it can be somebody else's.
      RefuseImpostors(server, Step::Connected);
      return connection;
    } catch (const axo_db::Fail& error) {
      if (tries == 1 && GivesSocketBack(server, error)) continue;
      if (tries == 50 || !IsOutOfLocks(server, error)) throw;
    }
    // A large dump takes them only for a moment. The server's processes for clients name their address, and who means
    // harm is back at once.
    const bool kept = tries > 25;
    if (kept)
      axo_proc::Execute({"pkill", "-u", "postgres", "-f", R"(^postgres: .+(\[local\]|\([0-9]+\)) )"}, 0).Result();
    axo_proc::Sleep(kept ? 5 : 200);
  }
}

}  // namespace tvopriv_dbms
