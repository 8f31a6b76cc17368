#pragma once
#include <core/docker/docker.h>
#include <libaxo/axolog.h>
#include <tvoapi/action.h>

#include <memory>
#include <string>

namespace docker {

/// Removes a container and its row at the commit; after a rollback it runs again.
class RmDockerContainer : public axo_job::SafeJob {
 public:
  explicit RmDockerContainer(std::string name) : name_(std::move(name)) {}

 private:
  void onCommit() override;
  void onRollback() override;

  const std::string name_;
};

}  // namespace docker

/// MySQL servers in containers. To the pages they are servers like others, at an address and a port of this machine.
namespace tvopriv_docker_mysql {

extern axo_log::Module logger;

using ContainerCursor = std::shared_ptr<docker::DbMySQLServers>;

/// Null for a server that is in no container.
ContainerCursor ContainerOf(const std::string& server_name);
/// Tells the pages when the request is about a server in a container.
void SetDockerIParam(tvo_api::Session& ses, const std::string& server_name);

/// The key of an offered image; empty for any other.
std::string ImageKey(const std::string& image);
std::string DataFolder(const std::string& image_key);
/// The row of the image's server, also of a deleted one, while its data are there; else null.
ContainerCursor KeptServer(const std::string& image);

/// It becomes a container's name, a host name and a folder. Throws Value("name").
void ValidateServerName(const std::string& name);
/// Where a port can be published: an IPv4 address. Throws Value("host"), or "mysqlserver" with "ipv6".
void ValidateAddress(const std::string& address);

/// Before a container is made, replaced or removed; a name is empty where there is no such container. Keeps other
/// requests from doing the same until this one ends, and notes it on disk. Throws "mysqlserver" with "busy", and
/// Exists("container") when the new name is taken.
void BeginChange(const std::string& data_folder, const std::string& old_name, const std::string& new_name);
/// After that, before a row gets its lost data folder anew: a server without a password that a kill leaves in there
/// must not pass for the row's.
void NoteNewFolder(const std::string& data_folder);

/// "docker_add_mysql_container": runs a server, and gives its root the password. The pages then add it to their list.
class DockerAddMysqlContainer : public tvo_api::Action {
 public:
  DockerAddMysqlContainer() : Action("docker_add_mysql_container", axo_access::AccessSuper) {}
  void Execute(tvo_api::Session& ses) const override;

  /// The statement that gives root, at that host or else at any, the password.
  static std::string GetMySQLCommand(const std::string& image, const std::string& password,
                                     const std::string& host = {});

 private:
  /// Whether "docker exec" succeeds with these arguments.
  [[gnu::format(printf, 1, 2)]] static bool TrySetMySQLData(const char* format, ...);
  static void AwaitNewServer(const std::string& name, const std::string& image);
  static void SetRootPassword(tvo_api::Session& ses, StringMap parameters, const std::string& password);
};

/// The hooks on the pages: that of the server's form, and those that have work only once there is an engine.
void AddServerFormEvent();
void AddContainerEvents();

}  // namespace tvopriv_docker_mysql
