/*
 * Prepares a backup of chosen things: it names the archive, builds the shell commands that send it
 * to the storage, and at last files its listing and info locally. The constructor writes the info
 * file first, because the commands read it. Publish comes last, as it moves that file away.
 */
#include <backup_common/kit/custom.h>
#include <backup_common/kit/side_files.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>

namespace backup2 {

CustomBackup::CustomBackup(std::string folder, std::string user, const std::string& date)
    : folder_(std::move(folder)),
      user_(std::move(user)),
      name_("C" + date + "." + user_ + ".tgz"),
      info_(axo_file::ConcatPath(folder_, "custom." + user_ + ".info")) {
  axo_file::Replace(
      info_, "type=custom\ndate=" + date + "\ncreated=" + axo_date::DateTime().AsDateTime() + "\nlast-slice=" + name_);
}

std::string CustomBackup::listing() const {
  return axo_file::ConcatPath(folder_, "custom." + user_ + ".tgz");
}

std::string CustomBackup::Put() const {
  return "sbin/backup2_copy --put --info-file " + axo_proc::Escape(info_);
}

// Whether the old backup is there is tested again whenever the command runs, so once its info file
// is gone only the sending is left. If the deletion fails, nothing is sent.
std::string CustomBackup::hook(const std::string& local_dir) const {
  const std::string put = Put() + " --%c %p/%f";
  const std::string old = local_dir.empty() ? "" : GetInfoFile(local_dir, user_, "custom");
  if (old.empty() || !axo_file::Exists(old)) return put;
  const std::string path = axo_proc::Escape(old);
  return "{ ! test -e " + path + " || sbin/backup2_copy --delete " + path + "; } && " + put;
}

// Uses the same info file, so it has to run before Publish.
axo_proc::Execute CustomBackup::StoreListing() const {
  return {Put() + " --no-delete --isolated " + axo_proc::Escape(listing()), axo_proc::Execute::OutAndErr};
}

void CustomBackup::Publish(const std::string& local_dir) const {
  const std::string folder = MkLocalDir(local_dir, user_, "custom");
  // From the second one on it is a backup.
  for (const std::string& path : {listing(), info_})
    axo_file::Move(path, axo_file::ConcatPath(folder, axo_file::Name(path)));
}

}  // namespace backup2
