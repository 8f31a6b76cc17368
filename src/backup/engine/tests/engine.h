/*
 * Gives a test the host settings, backup types, archivers and storages that the engine looks up,
 * and empties the working directory afterwards.
 */
#pragma once
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>

#include <filesystem>

/// An installation with nothing but the backups' settings.
class Engine : public testing::Test {
 protected:
  Engine() {
    backup_engine::Host host;
    host.name = "panvera";
    host.path = [](const std::string& name) { return name == "BackupTmpDir" ? testkit::WorkDir() + "/tmp" : ""; };
    backup_engine::SetHost(host);
    backup_engine::RegisterBackupTypes();
    backup_engine::RegisterArchivers();
    backup_engine::RegisterStorages();
    std::filesystem::create_directories("tmp");
    std::filesystem::permissions("tmp", std::filesystem::perms(0700));
    // Other users may pass through this folder but not list it: an archiver that runs as the
    // customer has to reach the home below it.
    std::filesystem::permissions(testkit::WorkDir(), std::filesystem::perms(0711));
  }
  ~Engine() override {
    axo_job::Commit();
    for (const auto& entry : std::filesystem::directory_iterator(".")) std::filesystem::remove_all(entry);
  }
};
