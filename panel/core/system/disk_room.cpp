// Tells administrators of a disk that fills up, while there is still time: on a full one databases and mail stand still.
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>

#include <algorithm>
#include <cstdint>
#include <optional>

namespace tvopriv_disk_room {
namespace {

constexpr char LowDisk[] = "disk_room", Period[] = "ServerDisksCheckPeriod";

/// None for a path that isn't there.
std::optional<dev_t> DeviceOf(const std::string& path) {
  struct stat info {};
  if (stat(path.c_str(), &info) != 0) return {};
  return info.st_dev;
}

/// The top folders of the disks that hold what is the panel's or its customers'.
StringSet Disks() {
  StringSet disks;
  StringVector paths = {axo_file::GetCurrentDir(), axo_cf::GetPath("DefaultHomeDir"), "/var/lib/mysql",
                        "/var/lib/postgresql", "/var/lib/docker", "/var/log", "/var/spool", "/tmp", "/"};
  // Databases that have moved to a larger disk.
  const std::string moved = "my_print_defaults mysqld | sed -n 's/^--datadir=//p'; pg_lsclusters -h | awk '{print $6}'";
  for (const auto& path : str::Words(axo_proc::Execute(moved, axo_proc::Execute::OutPipe).Str())) paths.push_back(path);
  for (std::string path : paths) {
    const auto device = DeviceOf(path);
    if (!device) continue;
    path = axo_file::RealPath(path);  // two links can lead to one disk
    while (path != "/") {
      const std::string folder = axo_file::SplitPath(path).first, above = folder.empty() ? "/" : folder;
      if (DeviceOf(above) != device) break;
      path = above;
    }
    disks.insert(path);
  }
  return disks;
}

/// What the disk runs out of, "space" or "files", and how many percent of it are left.
std::pair<std::string, std::uint64_t> Shortage(const std::string& disk) {
  // Once told of, it is over only when clearly more is free: else each temporary file would bring the notice back.
  const std::uint64_t percent = tvo_api::HasProblem(LowDisk, disk) ? 13 : 10, enough = percent << 29;  // 5 GiB
  struct statvfs now {};
  if (statvfs(disk.c_str(), &now) != 0) return {};
  const auto left = [](std::uint64_t free, std::uint64_t all) { return free * 100 / std::max<std::uint64_t>(all, 1); };
  const std::uint64_t space = left(now.f_bavail, now.f_blocks), files = left(now.f_favail, now.f_files);
  if (now.f_blocks && space < percent && now.f_bavail * now.f_frsize < enough) return {"space", space};
  if (now.f_files && files < percent / 2) return {"files", files};
  return {};
}

struct CheckDisks : tvo_api::Action {
  CheckDisks() : Action("disk.room", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session&) const override {
    StringSet cured;
    tvo_api::GetProblems(LowDisk, cured);
    for (const auto& disk : Disks()) {
      const auto [what, left] = Shortage(disk);
      if (what.empty()) continue;
      cured.erase(disk);
      tvo_api::RegisterProblem(LowDisk, disk, tvo_api::ProblemError, 60)
          .add_param("disk", disk)
          .add_param("left", std::to_string(left))
          .add_message("what", what)
          .Post();
    }
    for (const auto& disk : cured) tvo_api::DeleteProblem(LowDisk, disk);
  }
};

TVO_MODULE(disk_room, "periodic problems") {
  axo_cf::AddParam(Period, "15");
  new CheckDisks;
  periodic::RegisterAction("disk.room", "", Period);
}

}  // namespace
}  // namespace tvopriv_disk_room
