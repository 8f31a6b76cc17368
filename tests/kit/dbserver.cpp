#include "kit/dbserver.h"

#include <signal.h>
#include <sys/stat.h>

#include <filesystem>
#include <map>

#include "kit/testkit.h"

namespace testkit {
namespace {

std::map<std::string, std::unique_ptr<DbServer>> servers;

}  // namespace

DbServer& DbServer::Get(const std::string& type) {
  auto& server = servers[type];
  if (!server) server.reset(new DbServer(type));
  return *server;
}

void DbServer::EndAll() {
  servers.clear();
}

DbServer::DbServer(const std::string& type) {
  const std::string folder = WorkDir() + "/" + type;
  std::string line, ready;
  if (type == "mysql") {
    user_ = "root";
    socket_ = folder + "/socket";
    ready = "test -S " + socket_;
    const std::string with = With("mariadb-server"),
                      options = " --no-defaults --user=root --datadir=" + folder + "/data --tmpdir=" + folder + " ";
    std::filesystem::create_directory(folder);
    Must(with + "mariadb-install-db" + options + "--auth-root-authentication-method=normal --skip-test-db");
    line = "exec " + with + "mariadbd" + options + "--skip-networking --socket=" + socket_ +
           " --innodb-buffer-pool-size=32M --innodb-log-file-size=16M --max-connections=60"
           // As unusual as an administrator can make it: it believes no program that says how its letters are written.
           " --skip-character-set-client-handshake --character-set-server=gbk";
  } else {
    user_ = "postgres";
    socket_ = folder;
    ready = "grep -q ready " + folder + "/postmaster.pid";
    // It refuses to run as root.
    const std::string program = With("postgresql") +
                                "setpriv --reuid=postgres --regid=postgres --clear-groups --pdeathsig KILL "
                                "/usr/lib/postgresql/15/bin/";
    std::filesystem::create_directory(folder);
    chmod(WorkDir().c_str(), 0711);
    Must(With("postgresql") + "chown postgres " + folder);
    Must("cd " + folder + " && " + program + "initdb -D " + folder +
         " -U postgres -A trust -E UTF8 --locale=C --no-sync");
    line = "cd " + folder + " && exec " + program + "postgres -D " + folder + " -k " + folder +
           " -c listen_addresses= -c fsync=off -c max_connections=60";
  }
  // Its data is of no use to anybody. PostgreSQL ends its helpers at SIGQUIT.
  server_ = std::make_unique<Server>(line, ready, type == "mysql" ? SIGKILL : SIGQUIT);
}

}  // namespace testkit
