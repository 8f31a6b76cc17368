#include <backup_common/kit/ask.h>
#include <backup_common/kit/removal.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <storage/token.h>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

axo_proc::Execute Deletion(const std::string& info_file, bool force) {
  std::vector<std::string> argv{"sbin/backup2_copy", "--delete", info_file};
  if (force) argv.push_back("--force");
  return axo_proc::Execute(argv, axo_proc::Execute::OutAndErr);
}

/// Only when the panel says so: what keeps it from answering must not cost a living user his backup.
bool IsGone(const std::string& user, const std::string& uid) {
  try {
    const std::string current = Ask("panvera", "func=user.edit", {{"elid", user}}).value("uid");
    if (current == uid || current.empty() || uid.empty()) return false;
    AXO_DEBUG(logger, "User uid mismatch. Initial uid: %s. Current: %s", uid.c_str(), current.c_str());
    return true;
  } catch (const axo_err::Error& e) {
    return e.type() == "value" && e.object() == "elid";
  }
}

}  // namespace

void CheckDeletedUser(const std::string& user, const std::string& id, const std::string& uid) {
  if (user == "root") return;
  if (!IsGone(user, uid)) return;
  // What he has in a storage of his own is his, but the next one of that name must not see the list.
  axo_file::Remove(axo_file::ConcatPath("var/backup/panvera.private", user, id));
  const std::string folder = Ask("panvera", "func=backup2.settings", {}).value("local_dir");
  const std::string info_file = GetInfoFile(folder, user, id);
  // It was whole when he was deleted, and is kept for a while as all others are.
  if (GetInfo(info_file).contains("deleted")) return;
  auto deletion = Deletion(info_file, true);
  const std::string output = deletion.Str();
  AXO_DEBUG(logger, "Delete backup for removed user %s", user.c_str());
  if (const int code = deletion.Result())
    AXO_LOG(logger, WARNING, "Cant delete backup for removed user %d. Output: %s", code, output.c_str());
}

void DelBackupOnError(const std::string& folder, const std::string& user, const std::string& id) {
  auto deletion = Deletion(GetInfoFile(folder, user, id), false);
  const std::string output = deletion.Str();
  if (const int code = deletion.Result())
    AXO_LOG(logger, WARNING, "Cant delete error backup. Code: %d. Str: %s", code, output.c_str());
}

void DeleteAfterImport(const Settings& settings, const std::string& user, const std::string& id) {
  const std::string path = GetInfoFile(settings.local_dir(), user, id);
  AXO_LOG(logger, INFO, "Backup is disabled. Delete backup after import %s", path.c_str());
  const axo_xml::XmlNode storage = settings.params().GetNode("/doc/storage");
  auto deletion = Deletion(path, true);
  deletion.SetEnv("BACKUP_TOKEN", BackupToken(storage ? storage.Str() : "").Str());
  const std::string output = deletion.Str();
  if (const int code = deletion.Result())
    AXO_LOG(logger, WARNING, "Cant delete backup after import. %d. Output: %s", code, output.c_str());
}

}  // namespace backup2
