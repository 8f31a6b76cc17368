#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <sstream>

#include "container.h"

namespace tvopriv_docker_mysql {
namespace {

using axo_proc::Escape;
using docker::DockerOperation;
using docker::Operation;
using tvo_api::Session;
using namespace std::chrono_literals;

constexpr int FirstPort = 3310;
constexpr char ClientFile[] = "panvera.def";
constexpr char ClientFileInside[] = "/etc/mysql/conf.d/panvera.def";
constexpr char InitDone[] = "init process done. Ready for start up";  // behind "MySQL" or "MariaDB"

/// Counts DockerMaxAttempt attempts by the time that they stand for, and looks each second meanwhile.
class Attempts {
 public:
  bool IsNegative() const { return max_ < 0; }

  /// Whether the condition came true before the attempts were used up. It is tried at least once.
  template <class Condition>
  bool Await(std::chrono::seconds each, const Condition& condition) {
    const auto begin = std::chrono::steady_clock::now();
    for (const long before = used_; !condition(); axo_proc::Sleep(1000)) {
      used_ = before + (std::chrono::steady_clock::now() - begin) / each;
      if (used_ >= max_) return false;
    }
    return true;
  }

 private:
  const long max_ = str::Int(axo_cf::GetParam("DockerMaxAttempt"));
  long used_ = 0;
};

std::string Required(const Session& ses, const std::string& name) {
  const std::string value = ses.Param(name);
  if (value.empty()) throw axo_err::Value(name, value);
  return value;
}

bool IsRecorded(const std::string& column, const std::string& value) {
  return tvo_db::GetCache()->Get<docker::DbMySQLServers>()->DbFind(column + " = ?", value);
}

// Two servers on the same files would ruin them. One that was made without the pages has a container and no server.
bool IsInUse(const ContainerCursor& server) {
  const auto container = tvo_db::GetCache()->Get<docker::DockerContainers>();
  return !server->Server.IsNull() ||
         (container->Find(server->ServerName) && container->Image == server->Version.AsString());
}

int FreePort(const std::string& host) {
  const auto busy = [&](int port) {
    return std::ranges::any_of(StringSet{host, "127.0.0.1"}, [port](const std::string& address) {
      return axo_net::SockAddr(address, port).IsBusy(axo_net::SockAddr::Tcp);
    });
  };
  for (int port = FirstPort; port <= 0xFFFF; ++port)
    if (!busy(port) && !IsRecorded("port", str::Str(port))) return port;
  throw axo_err::Value("host", host);  // not an address of this machine
}

// A server keeps its folder when it is renamed, so that of this name may be another's.
std::string NewSettingsFolder(const std::string& name, int port) {
  const std::string folder = axo_file::ConcatPath("/etc/tvomysql", name);
  return IsRecorded("mount_dir", folder) ? folder + "@" + str::Str(port) : folder;
}

void WriteSettings(const std::string& folder) {
  const axo_file::Attrs open_folder(0755), open_file(0644);  // the server doesn't run as root
  if (!axo_file::Exists(folder)) new axo_job::CreateDir(folder, &open_folder);
  // As they come, a single connection can take the prepared statements of all, and most sites fail then. And where
  // there is a binary log, as in MySQL 8, it holds all that was written in 30 days and fills the disk, and only root
  // can make triggers and functions, or load dumps that have them. And MySQL doesn't start while a program of a
  // customer's has nearly all that the kernel gives for native AIO. And tables with large files would come back from no
  // backup. And one database user could take all connections, by a program that forgets to close them, or the disk, by
  // a query that joins two tables without a condition.
  const std::string text =
      "[mysqld]\nmax_prepared_stmt_count = 1048576\nloose_log_bin_trust_function_creators = 1\n"
      "loose_innodb_use_native_aio = 0\nloose_binlog_expire_logs_seconds = 86400\nmax_allowed_packet = 64M\n"
      "max_user_connections = 100\nloose_tmp_disk_table_size = 5G\n"
      "loose_innodb_temp_data_file_path = ibtmp1:12M:autoextend:max:5G\n";
  new axo_job::CreateFile(axo_file::ConcatPath(folder, "custom.cnf"), text, &open_file);
}

void Pull(const std::string& image) {
  try {
    DockerOperation(Operation::pull, Escape(image));
  } catch (const axo_err::Error&) {
    throw axo_err::Error("mysqlserver", "pull", image);
  }
}

std::string Literal(const std::string& text) {
  return "'" + str::Replace(text, {{"\\", "\\\\"}, {"'", "''"}, {"\n", "\\n"}, {"\r", "\\r"}}) + "'";
}

}  // namespace

std::string DockerAddMysqlContainer::GetMySQLCommand(const std::string& image, const std::string& password,
                                                     const std::string& host) {
  const std::string root = host.empty() ? "'root'" : "'root'@" + Literal(host);
  if (docker::VersionGreaterOrEqual("mysql", "5.7", image) || docker::VersionGreaterOrEqual("mariadb", "10.2", image))
    return "ALTER USER " + root + " IDENTIFIED BY " + Literal(password) + ";";
  return "SET PASSWORD FOR " + root + " = PASSWORD(" + Literal(password) + ");";
}

bool DockerAddMysqlContainer::TrySetMySQLData(const char* format, ...) {
  char arguments[4096];
  va_list values;
  va_start(values, format);
  const int size = std::vsnprintf(arguments, sizeof arguments, format, values);
  va_end(values);
  if (size < 0 || size >= std::ssize(arguments)) throw axo_err::Error("mysqlserver", "format", format);
  try {
    // The client would repeat a statement that fails, and the log would have the password.
    DockerOperation(Operation::exec, std::string(arguments) + " >/dev/null 2>&1");
    AXO_DEBUG(logger, "mysql is ready");
    return true;
  } catch (const axo_err::Error&) {
    AXO_DEBUG(logger, "mysql not ready");
    return false;
  }
}

// While an image fills the folder it runs a server that it stops again: that is not the one to talk to.
void DockerAddMysqlContainer::AwaitNewServer(const std::string& name, const std::string& image) {
  const auto filled = [&] {
    docker::RefuseDeadContainer(name);
    return DockerOperation("docker logs " + Escape(name)).find(InitDone) != std::string::npos;
  };
  const auto answers = [&] {
    docker::RefuseDeadContainer(name);
    return TrySetMySQLData("-i %s mysql --defaults-file=%s", Escape(name).c_str(), ClientFileInside);
  };
  if (Attempts attempts; !attempts.IsNegative()) {
    if (attempts.Await(10s, filled)) AXO_DEBUG(logger, "MySQL %s", InitDone);
    if (attempts.Await(5s, answers)) return;
  }
  docker::StopAndRemoveContainer(name);
  DockerOperation("docker rmi " + Escape(image));
  throw axo_err::Error("mysqlserver", "count_error");
}

// In a container of its own that has no network: until then anybody who reached the port would be root.
void DockerAddMysqlContainer::SetRootPassword(Session& ses, StringMap parameters, const std::string& password) {
  const std::string name = parameters["name"], image = parameters["image"];
  const std::string client_file = axo_file::ConcatPath(parameters["conf_dir"], ClientFile);
  const std::string command_file = axo_file::ConcatPath(parameters["conf_dir"], ".command");
  const axo_file::Attrs open(0644), secret(0600);
  new axo_job::CreateFile(client_file, "[client]\nuser = root\npassword = \n", &open);
  parameters.erase("port");
  new docker::SetDockerContainer(parameters, "", false);
  ses.ProgressAddSteps(1);
  ses.ProgressNextStep("server_prepare");
  AwaitNewServer(name, image);

  // An image has further roots. Only that of the socket is of use, and we come in as that one.
  const std::string further =
      "SELECT Host FROM mysql.user WHERE User = 'root' AND Host <> '%' ORDER BY Host = 'localhost'";
  std::istringstream hosts(
      DockerOperation(Operation::exec, Escape(name) + " mysql -u root -N -e " + Escape(further) + " 2>/dev/null"));
  std::string commands = GetMySQLCommand(image, password);
  for (std::string host; hosts >> host;)
    commands +=
        host == "localhost" ? GetMySQLCommand(image, password, host) : "DROP USER 'root'@" + Literal(host) + ";";
  new axo_job::CreateFile(command_file, commands, &secret);
  ses.ProgressAddSteps(1);
  ses.ProgressNextStep("server_settings");
  const auto set = [&] {
    docker::RefuseDeadContainer(name);
    return TrySetMySQLData("-i %s mysql -u root < %s", Escape(name).c_str(), Escape(command_file).c_str());
  };
  if (!Attempts().Await(5s, set)) throw axo_err::Error("mysqlserver", "count_error");

  for (const auto& file : {command_file, client_file}) new axo_job::RemoveFile(file);
  docker::StopAndRemoveContainer(name);
}

void DockerAddMysqlContainer::Execute(Session& ses) const {
  const std::string password = Required(ses, "passwd"), name = Required(ses, "name");
  const std::string image = Required(ses, "version"), host = Required(ses, "host");
  ValidateServerName(name);
  ValidateAddress(host);
  const std::string key = ImageKey(image);
  if (key.empty()) throw axo_err::Value("version", image);
  const std::string data_folder = DataFolder(key);
  const auto server = tvo_db::GetCache()->Get<docker::DbMySQLServers>();
  BeginChange(data_folder, "", name);
  const bool recorded = server->DbFind("home_dir = ?", data_folder);
  const bool kept = recorded && axo_file::Exists(data_folder);
  if (recorded && IsInUse(server)) throw axo_err::Exists("version", image);
  // It may hold the databases of a server that an earlier installation of the panel has made, and that still runs.
  if (!recorded && axo_file::Dir(data_folder, axo_file::IgnoreMissed).Read())
    throw axo_err::Exists("data", data_folder);
  const int free_port = FreePort(host);

  if (!recorded) {
    server->New();
    server->Port = free_port;
    server->MountDir = NewSettingsFolder(name, free_port);
    server->HomeDir = data_folder;
  }
  server->ServerName = name;
  server->Version = image;
  server->Hostname = host;
  if (!kept) {
    AXO_DEBUG(logger, "path %s", data_folder.c_str());
    NoteNewFolder(data_folder);
    const axo_file::Attrs closed(0700);
    new axo_job::CreateDir(data_folder, &closed);
    server->RootPasswd = password;
  }
  WriteSettings(server->MountDir);

  ses.ProgressAddSteps(2);
  ses.ProgressNextStep("server_download");
  Pull(image);
  if (!kept) SetRootPassword(ses, server->Parameters(), password);
  new docker::SetDockerContainer(server->Parameters(), "", false);
  server->Post();
}

}  // namespace tvopriv_docker_mysql
