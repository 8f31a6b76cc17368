#include <backup_common/kit/token.h>
#include <core/backup/state.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/stdconfig.h>

namespace backup2 {

bool HasBackup() {
  return bool(BackupToken(axo_cf::GetParam("BackupToken")));
}

std::string Status(const std::string& name, const std::string& in_queue, const std::string& ended, int status) {
  const std::string program = "sbin/backup2", queue = "backup2";
  if (in_queue == "on") return "pre";
  if (status == 3) return "err";
  if (status == 1) return ended;
  if (status != 2) return {};
  const bool failed = !axo_task::IsRuning(program, name, queue) &&
                      str::Lower(axo_task::GetInfo(program, name, queue)["status"]) == "err";
  return failed ? "err" : "run";
}

}  // namespace backup2
