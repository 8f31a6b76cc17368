#include "docker.h"

#include <core/feature/catalog/in_use.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <chrono>

namespace docker {
namespace {

axo_log::Module logger("auxiliary", "panvera");

using axo_proc::Escape;
using tvo_api::Session;

constexpr char ImagesFile[] = "etc/templates/panvera_docker_images.xml";
constexpr std::chrono::seconds AttemptTime(5);
constexpr int ServerUser = 999;  // as in the images

/// For commands whose failure is an answer.
bool Succeeds(std::initializer_list<std::string> command) {
  return axo_proc::Execute(command, 0).Result() == 0;
}

std::string TimeZone() {
  std::string path = axo_file::Exists("/etc/localtime") ? axo_file::RealPath("/etc/localtime") : "";
  str::GetWord(path, "/zoneinfo/");
  return path.empty() ? "UTC" : path;
}

void RefuseEmptyFolder(const std::string& folder) {
  if (!axo_file::Exists(axo_file::ConcatPath(folder, "mysql"))) throw axo_err::Error("mysqlserver", "no_data", folder);
}

void Run(StringMap parameters) {
  std::string line = axo_cf::GetParam("DockerMysqlParams");
  // Each refused log-in is a line, and Docker would keep them all.
  if (line.find("--log-") == std::string::npos)
    line += " --log-driver json-file --log-opt max-size=10m --log-opt max-file=3";
  // Root in there could leave links and set-uid programs in the two folders, and so an image of somebody who means harm
  // would read and run what it likes out here. Nor is the folder the server's own, who could open it to customers: by a
  // set-uid program of his they would read the data of all containers. The group lets him in.
  axo_file::Attrs(0770, 0, 0).Set(parameters["install_dir"]);
  line += " --security-opt no-new-privileges --user " + str::Str(ServerUser) + ":0";
  // One server works for several customers. The whole folder: Docker starts no container whose file is gone, as when the
  // panel is removed.
  line += " -e LD_PRELOAD=/panvera/cleanmemory.so -v " + Escape(axo_file::RealPath("lib")) + ":/panvera:ro";
  line +=
      " -e TZ=_time_zone_ --hostname _name_ --name _name_ -v _install_dir_:/var/lib/mysql"
      " -v _conf_dir_:/etc/mysql/conf.d ";
  if (parameters.contains("port")) {
    StringSet addresses{parameters["host"]};
    // Sites know it by the loopback's, and would be down when it is opened to others.
    if (parameters["host"] != "0.0.0.0") addresses.insert("127.0.0.1");
    for (const auto& address : addresses) line += "-p " + Escape(HostAndPort(address, parameters["port"])) + ":3306 ";
  } else {
    line += "-e MYSQL_ALLOW_EMPTY_PASSWORD=1 --network none ";
  }
  line += "-d _image_";
  if (VersionGreaterOrEqual("mysql", "8.0", parameters["image"]))
    line += " --default-authentication-plugin=mysql_native_password";
  parameters["time_zone"] = TimeZone();
  StringMap words;
  for (const auto& [key, value] : parameters) words["_" + key + "_"] = Escape(value);
  DockerOperation(Operation::run, str::Replace(line, words));
}

/// Asks without a password: while the server is down, its port is open to any program of a customer. Once it runs, it
/// refuses that.
bool Answers(const std::string& host) {
  try {
    axo_db::Connect({.type = "mysql", .host = host, .user = "root"});
    return true;
  } catch (const axo_err::Error& error) {
    return error.xml().Str().find("Access denied") != std::string::npos;
  }
}

void AwaitServer(StringMap parameters) {
  const auto attempts = str::Int(axo_cf::GetParam("DockerMaxAttempt"));
  if (attempts < 0) throw axo_err::Error("mysqlserver", "count_error");
  const std::string host = HostAndPort(parameters["host"], parameters["port"]);
  const auto limit = std::chrono::steady_clock::now() + attempts * AttemptTime;
  while (!Answers(host)) {
    RefuseDeadContainer(parameters["name"]);
    if (std::chrono::steady_clock::now() >= limit) throw axo_err::Error("mysqlserver", "count_error");
    axo_proc::Sleep(1000);
  }
}

void Record(StringMap parameters, const std::string& old_name) {
  const auto container = tvo_db::GetCache()->Get<DockerContainers>();
  if (old_name != parameters["name"] && container->Find(old_name)) container->Delete();
  if (!container->Find(parameters["name"])) {
    container->New();
    container->Names = parameters["name"];
  }
  container->Image = parameters["image"];
  container->Type = parameters["type"];
  container->Status = "installed";
  container->Post();
}

struct ActionExec : tvo_api::Action {
  ActionExec() : Action("docker.exec", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    if (ses.Param("command") != "restart") throw axo_err::Value("command", ses.Param("command"));
    const std::string name = ses.Param("container");
    if (!tvo_db::GetCache()->Get<DockerContainers>()->Find(name)) throw axo_err::Missed("container", name);
    DockerOperation(Operation::restart, Escape(name));
    ses.Ok();
  }
};

/// Waits for the MySQL server of that name, if it is in a container.
struct ActionCheckRestart : tvo_api::ConstAction {
  ActionCheckRestart() : ConstAction("docker.check.restart", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const auto server = tvo_db::GetCache()->Get<DbMySQLServers>();
    if (server->FindByServer(ses.Param("container"))) AwaitServer(server->Parameters());
    ses.Ok();
  }
};

struct ActionInstall : tvo_api::FormAction {
  ActionInstall() : FormAction("docker.install", axo_access::AccessAdmin) {}

  // The task of the page "Software", which then shows how it goes. At its end the panel starts anew.
  void Set(Session& ses, const std::string&) const override {
    axo_task::LongTask task("sbin/feature", "docker", "feature");
    task.SetParam("+panvera-pkg-docker").Start(axo_task::AtCommit | axo_task::Reenter);
    ses.Ok(Session::OkList, "func=feature");
  }
};

StringVector ContainerNames() {
  StringVector names;
  const auto rows = tvo_db::GetCache()->Query("SELECT names FROM docker_container ORDER BY names");
  for (; !rows->Eof(); rows->Next()) names.push_back(rows->Str());
  return names;
}

TVO_MODULE(docker, "periodic tvodb") {
  axo_cf::AddParam("DockerIntIp", "");
  axo_cf::AddParam("DockerMysqlParams", "--restart unless-stopped");
  tvo_db::GetCache()->Register<DockerContainers>();
  tvo_features::KeepWhileInUse({"docker"}, ContainerNames);
  new ActionExec;
  new ActionCheckRestart;
  new ActionInstall;
  tvo_api::AddFeature("docker");
}

}  // namespace

// ---- Tables

DockerContainers::DockerContainers()
    : CustomTable("docker_container"),
      Names(this, "names", 255),
      Image(this, "image", 255),
      Type(this, "type", 32),
      Status(this, "status", 32) {
  Names.info().primary = true;
  Names.info().nullable = false;
}

DbMySQLServers::DbMySQLServers()
    : IdTable("db_mysql_servers"),
      Server(this, "db_server", "db_server", axo_db::ReferenceType::SetNull),
      ServerName(this, "server_name", 255),
      Version(this, "version", 255),
      Port(this, "port"),
      Hostname(this, "hostname", 255),
      MountDir(this, "mount_dir", 255),
      HomeDir(this, "home_dir", 255),
      RootPasswd(this, "root_passwd", tvo_db::GetPrivateKey()) {
  AddIndex(axo_db::IndexType::Unique, Version);
}

bool DbMySQLServers::FindByServer(const std::string& name) {
  return DbFind("server_name = ? AND db_server IS NOT NULL", name);
}

StringMap DbMySQLServers::Parameters() const {
  return {{"name", ServerName},   {"type", "mysql"},  {"image", Version},       {"install_dir", HomeDir},
          {"conf_dir", MountDir}, {"host", Hostname}, {"port", Port.AsString()}};
}

// ---- Images

void GetDockerImagesData(DockerImages& images, const std::string& type) {
  if (!axo_file::Exists(ImagesFile)) {
    AXO_LOG(logger, WARNING, "Docker images file '%s' not found", ImagesFile);
    return;
  }
  const axo_xml::XmlFile list(ImagesFile);
  for (const auto& version : list.GetNodes("/docker/" + type + "/version"))
    images[version.GetProp("name")] = {version.GetProp("dispname"), version.Text("image")};
}

bool VersionGreaterOrEqual(const std::string& product, const std::string& version, const std::string& image) {
  return image.find(product) != std::string::npos &&
         str::CompareVersion(image.substr(image.rfind(':') + 1), version) >= 0;
}

// ---- The engine

bool IsDockerInstalled() {
  return axo_cf::FindOption("DockerInstalled");
}

bool CheckUpdateRuning(const std::string& name) {
  return axo_task::IsRuning("sbin/axoctl", "docker_update_" + name, "docker");
}

std::string DockerOperation(Operation operation, const std::string& arguments) {
  static const StringVector words = {"run", "start", "stop", "exec", "rm", "pull", "ps", "restart", "inspect"};
  return DockerOperation("docker " + words.at(static_cast<int>(operation)) + " " + arguments);
}

std::string DockerOperation(const std::string& line) {
  AXO_DEBUG(logger, "docker command = %s", line.c_str());
  axo_proc::Execute command(line, axo_proc::Execute::OutAndErr);
  const std::string output = command.Str();
  if (command.Result() != 0) throw axo_err::Error("mysqlserver", "docker_error", output);
  return output;
}

void StopAndRemoveContainer(const std::string& name) {
  if (Succeeds({"docker", "stop", "--", name})) Succeeds({"docker", "rm", "--", name});
}

void RefuseTakenName(const std::string& name) {
  if (Succeeds({"docker", "container", "inspect", "--", name})) throw axo_err::Exists("container", name);
}

void RefuseDeadContainer(const std::string& name) {
  const std::string state =
      DockerOperation(Operation::inspect, "--type container -f '{{.State.Status}}' " + Escape(name));
  if (str::Trim(state) != "running")
    throw axo_err::Error("mysqlserver", "stopped", DockerOperation("docker logs --tail 8 " + Escape(name)));
}

std::string HostAndPort(const std::string& address, const std::string& port) {
  return (address.find(':') == std::string::npos ? address : "[" + address + "]") + ":" + port;
}

SetDockerContainer::SetDockerContainer(StringMap parameters, const std::string& old_name, bool reinstall)
    : parameters_(std::move(parameters)) {
  for (const char* key : {"name", "type"})
    if (parameters_[key].empty()) throw axo_err::Value(key, "");
  const bool published = parameters_.contains("port");
  if (published) RefuseEmptyFolder(parameters_["install_dir"]);
  if (!reinstall || old_name != parameters_["name"]) RefuseTakenName(parameters_["name"]);  // the undo would remove it

  const auto server = tvo_db::GetCache()->Get<DbMySQLServers>();
  if (reinstall && server->FindByServer(old_name)) before_ = server->Parameters();
  try {
    if (reinstall) StopAndRemoveContainer(old_name);
    Run(parameters_);
    if (!published) return;
    AwaitServer(parameters_);
    Record(parameters_, old_name);  // only now: a written row keeps all other changes waiting
  } catch (...) {
    Rollback();
    throw;
  }
}

void SetDockerContainer::onRollback() {
  StopAndRemoveContainer(parameters_["name"]);
  if (before_.empty()) return;
  Run(before_);
  AwaitServer(before_);
}

}  // namespace docker
