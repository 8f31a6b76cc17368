#pragma once
#include <cstdint>
#include <string>
#include <vector>

/// The file systems of this server.
namespace backup_engine::fs {

struct FS {
  std::string type;   // the source, which is the kind for those that only the kernel has
  std::string point;  // where it is mounted
};

/// In bytes. Throws std::runtime_error.
std::uint64_t FreeSpaceSize(const std::string& path);
/// The mount point in /etc/fstab below which the path lies, if nothing is mounted there: the path is on another disk
/// then than its owner believes.
std::string MissingDisk(const std::string& path);
/// Add what is mounted, and the sources that no backup takes.
void FsInfo(std::vector<FS>& list);
void FillBadFs(std::vector<std::string>& list);

}  // namespace backup_engine::fs
