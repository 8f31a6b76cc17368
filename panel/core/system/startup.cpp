// Small modules whose whole work is done at the start.
#include <backup/init.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <tvoapi/autotask.h>
#include <tvoapi/gdpr.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

namespace {

axo_log::Module logger("auxiliary", "panvera");

TVO_MODULE(sysstat, "panvera") {
  axo_cf::SetPathDefault("DiskStatDir", axo_cf::GetPath("DefaultHomeDir"));
}

// Whoever has plans of the older backup system keeps it.
TVO_MODULE(backup, "tvodb") {
  // A missing folder counts as one without plans, so a new server doesn't fail here.
  const bool has_plans = axo_file::Dir("etc/.panvera-backup/plans", axo_file::IgnoreMissed).Read();
  // Either is enough: a plan that exists, or the option in the configuration.
  if (!has_plans && !axo_cf::FindOption("EnableOldBackup")) return;
  for (const char* feature : {"oldbackup", "panverabackup"}) tvo_api::AddFeature(feature);
  axo_backup::Init({.balancer = "", .local_storage = true, .need_type_files = true, .level = axo_access::Admin});
}

// What users agreed to outlives them, marked as theirs who are gone.
void DeletedUsersJournalFix() {
  tvo_api::Fix fix("fix_TVO-777_gdpr_deleted_user_journal", true);
  if (!fix) return;
  StringSet users;
  // These are the accounts that still exist. HideDeletedUsersJournal gets the whole set, so the
  // query must be read to its end first.
  for (auto rows = tvo_db::GetCache()->Query("SELECT name FROM users WHERE level = 16"); !rows->Eof(); rows->Next())
    users.insert(rows->AsString("name"));
  tvo_api::gdpr::HideDeletedUsersJournal(users);
}

TVO_MODULE(panvera_gdpr, "tvodb gdpr_misc") {
  // An error in the journal must not keep the panel from starting, so it ends here as a warning.
  try {
    DeletedUsersJournalFix();
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The journal of agreements is looked through at the next start: %s", error.what());
  }
}

TVO_MODULE(metric_collector, "") {
  axo_cf::AddParam("MetricReceiverAddr", "");
  // Cron starts it at minutes 0, 5, 10 and so on. The path is made absolute from the folder in
  // which the panel runs.
  tvo_api::task::Schedule(axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/metric"), "*/5 * * * *",
                          "Panvera metric task");
}

}  // namespace
