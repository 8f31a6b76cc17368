/*
 * Answers what is mounted on this server, how much space is free and whether a disk that should be
 * there is missing, from the kernel's and the system's mount tables, statfs and the output of
 * `mount`.
 */
#include <backup/engine/fsinfo.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <mntent.h>
#include <sys/vfs.h>

#include <cstdio>
#include <memory>
#include <stdexcept>

namespace backup_engine::fs {
namespace {

StringSet MountPoints(const char* table) {
  StringSet points;
  // A table that can't be opened gives an empty set, no error.
  const std::unique_ptr<FILE, int (*)(FILE*)> file(setmntent(table, "re"), endmntent);
  mntent entry;
  char line[8192];
  while (file && getmntent_r(file.get(), &entry, line, sizeof line))
    if (*entry.mnt_dir == '/') points.insert(axo_file::GoodPath(entry.mnt_dir));  // swap has none
  return points;
}

}  // namespace

std::uint64_t FreeSpaceSize(const std::string& path) {
  struct statfs info;
  if (statfs(path.c_str(), &info) != 0) throw std::runtime_error("Cannot run statfs on " + path);
  // Widened before multiplying, as 4096 * 2500000 doesn't fit 32 bits. f_bfree also counts blocks
  // that are reserved for root.
  return std::uint64_t(info.f_bsize) * info.f_bfree;
}

std::string MissingDisk(const std::string& path) {
  const StringSet mounted = MountPoints("/proc/self/mounts");
  // The closing slash keeps "/mnt/disk2" from passing as a path below "/mnt/disk", and lets the
  // mount point itself count.
  const std::string folder = axo_file::RealPath(path) + "/";
  for (const std::string& point : MountPoints("/etc/fstab")) {
    if (mounted.contains(point)) continue;
    const std::string real = axo_file::RealPath(point);  // it may be a link
    if (!mounted.contains(real) && folder.starts_with(real + "/")) return point;
  }
  return {};
}

void FsInfo(std::vector<FS>& list) {
  axo_proc::Execute mount({"mount"}, axo_proc::Execute::OutPipe);
  const std::string text = mount.Str();
  if (mount.Result() != 0) return;
  for (const auto& line : str::Split<StringList>(text, "\n")) {
    const auto words = str::Split<StringVector>(line, " ");
    // A line reads "/dev/sda1 on /home type ext4 (rw)": word 0 is the source, word 2 the mount
    // point.
    if (words.size() > 2) list.push_back({words[0], words[2]});
  }
}

void FillBadFs(std::vector<std::string>& list) {
  list.insert(list.end(), {"sysfs", "proc", "udev", "devpts", "tmpfs", "cgroup", "none"});
}

}  // namespace backup_engine::fs
