#include <backup/engine/archiver.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/host.h>
#include <backup/engine/storage_base.h>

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

}  // namespace backup_engine
