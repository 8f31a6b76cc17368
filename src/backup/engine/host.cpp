/*
 * Keeps the process's one Host in a Singleton and fills the registries of backup kinds, archive
 * formats and storages, each class under its short name. SetHost moves the caller's value into
 * that object. GetHost returns a reference to it, so a later SetHost also changes what earlier
 * callers of GetHost see.
 */
#include <backup/engine/archiver.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/host.h>
#include <backup/engine/storage_cloud.h>

namespace backup_engine {

namespace {

Host& TheHost() {
  return Singleton<Host>::Instance();
}

}  // namespace

void SetHost(Host host) {
  TheHost() = std::move(host);
}

const Host& GetHost() {
  return TheHost();
}

void RegisterBackupTypes() {
  auto& types = Singleton<backup_type::Types>::Instance();
  types.Register<backup_type::FullBackup>("full");
  types.Register<backup_type::IncrementalBackup>("inc");
  types.Register<backup_type::DifferentialBackup>("diff");
}

void RegisterArchivers() {
  Singleton<archiver::Formats>::Instance().Register<archiver::TgzArchiver>("tgz");
}

void RegisterStorages(bool local, bool cloud) {
  auto& storages = Singleton<storage::Storages>::Instance();
  if (local) storages.Register<storage::LocalStorage>("local");
  storages.Register<storage::FtpStorage>("ftp");
  storages.Register<storage::FtpsStorage>("ftps");
  // FTP and FTPS are registered whatever the flags say.
  if (!cloud) return;
  storages.Register<storage::DropboxStorage>("dropbox");
  storages.Register<storage::YandexStorage>("yandex");
}

}  // namespace backup_engine
