#include <backup/engine/fsinfo.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <sys/vfs.h>

#include <stdexcept>

namespace backup_engine::fs {

std::uint64_t FreeSpaceSize(const std::string& path) {
  struct statfs info;
  if (statfs(path.c_str(), &info) != 0) throw std::runtime_error("Cannot run statfs on " + path);
  return std::uint64_t(info.f_bsize) * info.f_bfree;
}

void FsInfo(std::vector<FS>& list) {
  axo_proc::Execute mount({"mount"}, axo_proc::Execute::OutPipe);
  const std::string text = mount.Str();
  if (mount.Result() != 0) return;
  for (const auto& line : str::Split<StringList>(text, "\n")) {
    const auto words = str::Split<StringVector>(line, " ");
    if (words.size() > 2) list.push_back({words[0], words[2]});
  }
}

void FillBadFs(std::vector<std::string>& list) {
  list.insert(list.end(), {"sysfs", "proc", "udev", "devpts", "tmpfs", "cgroup", "none"});
}

}  // namespace backup_engine::fs
