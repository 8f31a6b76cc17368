#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axotypes.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/crypted.h>

#include <map>
#include <string>

/// The containers that the panel runs. So far they are all MySQL servers, and the module of databases asks for them.
namespace docker {

/// A row for each container of ours. No other is ever stopped or removed.
class DockerContainers : public axo_db::CustomTable {
 public:
  DockerContainers();

  axo_db::StringField Names;
  axo_db::StringField Image;
  axo_db::StringField Type;
  axo_db::StringField Status;
};

/// A row for each image that a database server was made of. Like the two folders it outlasts the server, so that the
/// next one of that image finds the data. The module "docker_mysql" registers and writes it.
class DbMySQLServers : public axo_db::IdTable {
 public:
  DbMySQLServers();

  /// The row of a server that is in the panel's list; the name of a deleted one may be another's by now.
  bool FindByServer(const std::string& name);
  /// What SetDockerContainer takes.
  StringMap Parameters() const;

  axo_db::ReferenceField Server;  // NULL: deleted, or not added yet
  axo_db::StringField ServerName;
  axo_db::StringField Version;  // the image
  axo_db::IntField Port;
  axo_db::StringField Hostname;  // the address on which the port is published
  axo_db::StringField MountDir;  // its settings
  axo_db::StringField HomeDir;   // its data
  axo_db::CryptedField RootPasswd;
};

struct DockerImageData {
  std::string dispname;
  std::string image;
};
using DockerImages = std::map<std::string, DockerImageData>;

/// Adds the images of that type that the panel offers, by their keys.
void GetDockerImagesData(DockerImages& images, const std::string& type);
/// Whether the image is one of that product, in that version or a later one.
bool VersionGreaterOrEqual(const std::string& product, const std::string& version, const std::string& image);

bool IsDockerInstalled();
/// Whether the container's image is being updated.
bool CheckUpdateRuning(const std::string& name);

enum class Operation { run, start, stop, exec, rm, pull, ps, restart, inspect };

/// Both run a line of shell, whose values the caller has escaped, and answer what it printed. They throw "mysqlserver"
/// with "docker_error" when it fails.
std::string DockerOperation(Operation operation, const std::string& arguments);
std::string DockerOperation(const std::string& line);

/// One that isn't there is no error.
void StopAndRemoveContainer(const std::string& name);
/// Throws Exists("container") when there is one of that name, whoever has made it.
void RefuseTakenName(const std::string& name);
/// Throws "mysqlserver" with "stopped" and its last words when the container's program has ended.
void RefuseDeadContainer(const std::string& name);

/// "192.0.2.1:3310", "[2001:db8::1]:3310".
std::string HostAndPort(const std::string& address, const std::string& port);

/// Runs a MySQL container, and returns when its server answers. The parameters are "name", "type", "image",
/// "install_dir", "conf_dir", "host" and "port".
///
/// An image makes a new server whose root has no password. That happens only without "port": such a container has no
/// network, and is neither waited for nor recorded. One with a port is refused unless its folder has a server's data.
///
/// With `reinstall` it takes the place of the container `old_name`, whose row must be unchanged as yet; a rollback
/// brings that one back.
class SetDockerContainer : public axo_job::SafeJob {
 public:
  SetDockerContainer(StringMap parameters, const std::string& old_name, bool reinstall);

 private:
  void onRollback() override;

  StringMap parameters_;
  StringMap before_;
};

}  // namespace docker
