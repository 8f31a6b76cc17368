/*
 * Judges from one statvfs call whether blocks or inodes run short; a path that can't be examined
 * counts as not full.
 */
#include <libaxo/axofile_room.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cstdint>

namespace axo_file {

bool IsFull(const std::string& path) {
  constexpr std::uint64_t half_gigabyte = 1ULL << 29;
  struct statvfs disk {};
  if (statvfs(path.c_str(), &disk) != 0 || !disk.f_blocks) return false;
  // From 25 GiB up, the half gigabyte is the smaller limit.
  const auto left = std::min<std::uint64_t>(disk.f_blocks / 50, half_gigabyte / disk.f_frsize);
  return disk.f_bavail < left || (disk.f_files && disk.f_favail < disk.f_files / 50);
}

}  // namespace axo_file
