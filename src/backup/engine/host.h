#pragma once
#include <libaxo/axosession.h>

#include <functional>
#include <string>

/// What the older backup system and its build for virtual machines share: plans, backups, listings, archives, storages.
/// All of it lies in this name space, since other libraries of a process have classes of the same names.
namespace backup_engine {

/// What the engine must know of the program that uses it.
struct Host {
  /// The manager's short name: settings lie in "etc/.NAME-backup".
  std::string name;
  /// Where they lie instead, for work on another server's behalf.
  std::string settings;
  /// A path of the configuration, and a parameter of it; empty when it isn't set.
  std::function<std::string(const std::string&)> path, param;
  /// A text of the request's page that isn't in the reply itself.
  std::function<std::string(const axo_session::BaseSession&, const std::string&)> message;
  /// Whether it is the build for virtual machines. Rules of its plans say more, and rank otherwise.
  bool machines = false;
};

/// To be called once, before anything else here.
void SetHost(Host host);
const Host& GetHost();

/// Makes the kinds of backups, archives and storages known by their names. Twice does no harm.
void RegisterBackupTypes();
void RegisterArchivers();
/// Without `local`, folders of this server are no storages; without `cloud`, no accounts with providers.
void RegisterStorages(bool local = true, bool cloud = true);

}  // namespace backup_engine
