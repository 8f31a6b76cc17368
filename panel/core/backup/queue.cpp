#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/db/table.h>
#include <storage/token.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/datapass/tables.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <ctime>
#include <mutex>
#include <utility>

#include "pieces.h"

// "backup2.item": sbin/backup2 asks here whose backup is to be made next, and tells how it ended.
namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

enum { Waiting = 0, Done = 1, HandedOut = 2, Failed = 3 };

constexpr char FailedProblem[] = "backup2_failed", NightProblem[] = "backup2_night";
constexpr char OfCustomers[] = "of customers";  // no user's name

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

std::string Now() {
  return axo_date::DateTime().AsDateTime();
}

/// Seconds of the day.
long TimeOfDay() {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  localtime_r(&now, &local);
  return local.tm_hour * 3600L + local.tm_min * 60 + local.tm_sec;
}

void AddRow(const std::string& name, const std::string& date) {
  const auto row = tvo_db::GetCache()->Get<BackupTable>();
  row->New();
  row->Name = name;
  row->BackupName = date;
  row->Post();
}

/// Whether one of the full backups in a local folder began later than that, and is still there.
bool HasBackupSince(const std::string& folder, const std::string& user, const std::string& time) {
  StringVector files;
  GetInfoFiles(files, folder, false, user, "");
  return std::ranges::any_of(files, [&](const std::string& file) {
    StringMap info = GetInfo(file);
    return info["type"] == "full" && info.contains("finished") && !info.contains("deleted") && info["created"] > time;
  });
}

/// Suspended users of whom all that they have is stored: nothing has changed there since. One whose backup failed isn't
/// saved yet, nor one whose last backup is gone. It takes a full one, for the others go a week after he is deleted. And
/// in the first day an import can still bring his files.
StringVector SavedForGood() {
  const std::string panels = "var/backup/panvera";
  const bool configured = HasBackup();
  StringVector saved;
  for (const auto rows = tvo_db::GetCache()->Query(
           "SELECT q.name AS name, u.backup AS backup, u.backup_token AS token, MAX(h.changedate) AS changed"
           " FROM backup_queue q JOIN users u ON u.name = q.name"
           " JOIN history_users h ON h.reference = u.id AND h.active_new IS NOT NULL"
           // Many servers have no password for root: he counts as inactive, and what is his changes all the same.
           " WHERE u.active = 'off' AND u.level = ? AND q.status = ? GROUP BY q.name, u.backup, u.backup_token",
           16, int(Done));
       !rows->Eof(); rows->Next()) {
    const std::string name = rows->AsString("name");
    const std::string changed = axo_date::DateTime(rows->AsString("changed")).AddDays(1).AsDateTime();
    const bool taken = configured && rows->AsString("backup") == "on", own = bool(BackupToken(rows->AsString("token")));
    if ((!taken || HasBackupSince(panels, name, changed)) &&
        (!own || HasBackupSince(axo_file::ConcatPath(panels + ".private", name), name, changed)))
      saved.push_back(name);
  }
  return saved;
}

void CreateNewQueue(const std::string& date) {
  AXO_LOG(logger, EXTINFO, "Prepare new queue for %s", date.c_str());
  tvo_api::DeleteProblem(NightProblem, "");
  const auto db = tvo_db::GetCache();
  const StringVector saved = SavedForGood();
  const std::string others = saved.empty() ? "" : db->Sql(" WHERE name NOT IN (?)", saved);
  db->Query("UPDATE backup_queue SET backup_name = ?, in_queue = 'on', status = ?" + others, date, int(Waiting));
  db->ClearCache("backup_queue");

  const bool configured = HasBackup();
  const std::string taken = configured ? " OR u.backup = 'on'" : "";
  for (const auto& name : db->Column("SELECT u.name FROM users u LEFT JOIN backup_queue q ON q.name = u.name"
                                     " WHERE u.level = ? AND q.name IS NULL AND (u.backup_token IS NOT NULL" +
                                         taken + ")",
                                     16))
    AddRow(name, date);
  if (!configured) return;
  const auto root = db->Get<BackupTable>();
  if (!root->FindByField(root->Name, "root")) return AddRow("root", date);
  root->Started.Set(Now());
  root->Post();
}

void Start(const std::string& date) {
  const auto db = tvo_db::GetCache();
  StringVector dropped;
  int waiting = 0;
  for (const auto rows = db->Query("SELECT q.id, q.in_queue, q.name, u.backup FROM backup_queue q"
                                   " LEFT JOIN users u ON u.name = q.name");
       !rows->Eof(); rows->Next()) {
    const std::string name = rows->AsString("name");
    if (name != "root" && rows->AsString("backup") != "on") {
      AXO_LOG(logger, EXTINFO, "Drop user '%s' from backup queue", name.c_str());
      dropped.push_back(rows->AsString("id"));
    } else if (rows->AsString("in_queue") == "on") {
      ++waiting;
    }
  }
  const auto row = db->Get<BackupTable>();
  for (const auto& id : dropped)
    if (row->Find(id)) row->Delete();
  if (!waiting) return CreateNewQueue(date);
  AXO_LOG(logger, EXTINFO, "Old queue not processed yet. %d users left in it", waiting);
}

void HandOut(tvo_api::Session& ses) {
  const auto row = tvo_db::GetCache()->Get<BackupTable>();
  // Several ask at once: each gets another one.
  if (!row->DbFindForUpdate("in_queue = 'on' ORDER BY started LIMIT 1")) {
    AXO_LOG(logger, EXTINFO, "Nothing to backup");
    return;
  }
  row->Started.Set(Now());
  row->InQueue = false;
  row->Status = HandedOut;
  row->Post();
  ses.NewNode("date", row->BackupName);
  ses.NewNode("item", row->Name);
}

/// Who was handed out, and how he ended isn't told yet: the answer may have been lost with a panel that was killed.
void TellHandedOut(tvo_api::Session& ses) {
  for (const auto rows =
           tvo_db::GetCache()->Query("SELECT name, backup_name FROM backup_queue WHERE status = ?", int(HandedOut));
       !rows->Eof(); rows->Next()) {
    ses.NewElem();
    ses.AddChildNode("name", rows->AsString("name"));
    ses.AddChildNode("date", rows->AsString("backup_name"));
  }
  ses.NewNode("open", "on");
}

/// What was moved to a suspended user isn't in his last backup.
struct EventHandOver : tvo_api::Event {
  EventHandOver() : Event("datapass.finalize", "backup2", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.Param("type") != "commit") return;
    const auto queue = datapass::GetPassCache()->Get<datapass::DataPassQueueTable>(ses.Param("queue"));
    const auto row = tvo_db::GetCache()->Get<BackupTable>();
    if (!row->FindByField(row->Name, queue->NewOwner) || int(row->Status) != Done) return;
    row->Status = Waiting;
    row->Post();
  }
};

/// Administrators aren't shown what belongs to a customer. A storage that is down must not fill their page either, so
/// they have one problem for all customers. `night` is given for one who hadn't failed before: they are told anew, once
/// a night. Else somebody whose own storage never answers would hide for ever that others aren't saved any more.
void TellAdministrators(const std::string& night = "") {
  static std::mutex alone;
  static std::string told;
  const std::lock_guard section(alone);
  if (!night.empty() && std::exchange(told, night) != night) tvo_api::DeleteProblem(FailedProblem, OfCustomers);
  StringSet failed;
  tvo_api::GetProblems(FailedProblem, failed);
  failed.erase("root");
  failed.erase(OfCustomers);
  if (failed.empty()) {
    tvo_api::DeleteProblem(FailedProblem, OfCustomers);
    return;
  }
  std::string names, reasons;
  size_t shown = 0;
  for (const auto& user : failed) {
    if (++shown > 20) break;
    str::inpl::Append(names, user, ", ");
    str::inpl::Append(reasons, user + ": " + tvo_api::GetProblemInfo(FailedProblem, user), "\n");
  }
  if (failed.size() > 20) names += ", ... (+" + std::to_string(failed.size() - 20) + ")";
  tvo_api::RegisterProblem(FailedProblem, OfCustomers, tvo_api::ProblemError, 0)
      .add_param("user", names)
      .add_info(reasons)
      .Post();
}

/// Without a user the night itself has ended before its time. The row stays as it is when a backup ends outside of the
/// hours for backups; its failure must be known all the same.
void Finish(const std::string& user, const std::string& status, bool open) {
  if (user.empty()) {
    tvo_api::RegisterProblem(NightProblem, "", tvo_api::ProblemError, 0).Post();
    return;
  }
  const auto row = tvo_db::GetCache()->Get<BackupTable>();
  if (!row->FindByField(row->Name, user)) return;
  const long end = str::Int(status);
  if (open) {
    row->Ended.Set(Now());
    row->Status = static_cast<int>(end);
    row->Post();
  }
  if (end == Done) ForgetFailure(user);
  if (end != Failed) return;
  const std::string reason = axo_task::GetInfo("sbin/backup2", user, "backup2")["result"];
  const bool before = tvo_api::HasProblem(FailedProblem, user);
  tvo_api::RegisterProblem problem(FailedProblem, user, tvo_api::ProblemError, 0);
  problem.add_param("user", user).add_info(reason);
  if (user != "root") problem.add_owner(user);
  problem.Post();
  if (user != "root") TellAdministrators(before ? "" : row->BackupName.AsString());
}

class ActionBackupItem : public tvo_api::Action {
 public:
  ActionBackupItem() : Action("backup2.item", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session& ses) const override {
    const bool open =
        !axo_file::Exists("var/backup2.lock") && IsOpen(axo_cf::GetParam("BackupTimeInterval"), TimeOfDay());
    const bool start = ses.Param("start") == "on";
    if (!start && ses.Has("finish")) return Finish(ses.Param("user"), ses.Param("finish"), open);
    if (!open) return;
    if (start) return Start(ses.Param("date"));
    if (ses.Checked("handed_out")) return TellHandedOut(ses);
    HandOut(ses);
  }
};

}  // namespace

void ForgetFailure(const std::string& user) {
  tvo_api::DeleteProblem(FailedProblem, user);
  if (tvo_api::HasProblem(FailedProblem, OfCustomers)) TellAdministrators();
}

namespace {

TVO_MODULE(backup2, "tvodb") {
  tvo_db::GetCache()->Register<BackupTable>();
  new ActionBackupItem;
  new EventHandOver;
  AddDownload();
  AddUserDelete();
}

}  // namespace
}  // namespace backup2
