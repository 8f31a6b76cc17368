#include <backup_common/kit/token.h>
#include <core/backup/state.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/db/table.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

namespace backup2 {
namespace {

/// Whose backup is to be made, and how the last one ended.
class BackupTable : public axo_db::Table {
 public:
  BackupTable()
      : Table("backup_queue", 255),
        BackupName(this, "backup_name", 255),
        Started(this, "started"),
        InQueue(this, "in_queue"),
        Ended(this, "ended"),
        Status(this, "status") {
    Id.info().access_read = Id.info().access_write = axo_access::AccessNone;
    for (auto [field, value] :
         {std::pair<axo_db::Field*, const char*>{&Started, "1970-01-01 00:00:00"}, {&InQueue, "on"}}) {
      field->info().nullable = false;
      field->info().default_value = value;
      field->info().has_default = true;
    }
  }

  axo_db::StringField BackupName;
  axo_db::DateTimeField Started;
  axo_db::BoolField InQueue;
  axo_db::DateTimeField Ended;
  axo_db::IntField Status;
};

TVO_MODULE(backup2, "tvodb") {
  tvo_db::GetCache()->Register<BackupTable>();
}

}  // namespace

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
