// A node's share of a cluster's backups and restores. The master's balancer (balancer.h) calls these functions.
#include <backup/engine/backup.h>
#include <backup/engine/error.h>
#include <backup/engine/helper.h>
#include <backup/engine/listing_pack.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/request.h>
#include <backup/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_group.h>
#include <tvoapi/tvoapi.h>

namespace axo_backup {
namespace {

using backup_engine::EBackup;
using backup_engine::ListingPack;
using tvo_api::Session;

/// Whoever says what root saves and puts back, and where, is root.
constexpr auto Masters = axo_access::AccessSuper;

/// The ids become folders that root empties and fills.
std::string BackupId(const Session& ses) {
  const std::string id = ses.Param("backup");
  if (!backup_engine::backup_system::IsBackupId(id)) throw EBackup("bad_id", id);
  return id;
}

std::string PlanId(const Session& ses) {
  const std::string id = ses.Param("plan");
  if (id.empty() || id.front() == '.' || id.find_first_of("/\n") != std::string::npos) throw EBackup("bad_id", id);
  return id;
}

std::string RunFolder(const std::string& plan, const std::string& backup, const char* what) {
  return backup_engine::settings_directory() + "/" + plan + "-" + backup + "-" + what;
}

std::string WorkFolder(const std::string& backup) {
  return axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), "restorenode_" + backup);
}

void Extract(const std::string& pack, const std::string& folder) {
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(folder, &closed);
  try {
    ListingPack(pack).Extract(folder);
  } catch (const EBackup& error) {
    AXO_LOG(backup_pages::logger, WARNING, "'%s' stays empty: %s", folder.c_str(), error.what());
  }
}

void Start(const std::string& id, const char* queue, StringVector params) {
  params.insert(params.begin(), {"-m", tvo_api::GetAxoName()});
  axo_task::LongTask(Runner, id, tvo_api::GetAxoName() + queue)
      .SetParams(params)
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

/// Asks the runner once what it has made. `folder` goes with the answer that all is done; without it there is nothing
/// to ask for.
void Poll(Session& ses, const std::string& folder, const char* mark, StringVector params) {
  if (!axo_file::Exists(folder)) {
    ses.NewNode("finished", "on");
    return;
  }
  params.insert(params.begin(), {Runner, "-m", tvo_api::GetAxoName()});
  const std::string output = axo_proc::Execute(params, axo_proc::Execute::OutPipe).Str();
  std::string pack;
  bool finished = false;
  if (output.empty()) {
    finished = axo_file::Exists(axo_file::ConcatPath(folder, mark));
  } else {
    const axo_xml::XmlString answer(output);
    pack = answer.GetRoot().Text("pack");
    finished = bool(answer.GetNode("/doc/finished"));
  }
  ses.NewNode("pack", pack);
  if (!finished) return;
  ses.NewNode("finished", "on");
  axo_file::Remove(folder);
}

struct BackupNode : tvo_api::ModuleAction {
  BackupNode() : ModuleAction("backup.backupnode", Masters) {}

  void ModuleExecute(Session& ses) const override {
    const backup_engine::UseBackupTmp in_use;
    const std::string plan = PlanId(ses), backup = BackupId(ses);
    const std::string settings = RunFolder(plan, backup, "settings"), listings = RunFolder(plan, backup, "listings");
    axo_file::Remove(settings);
    Extract(ses.Param("settings"), settings);
    Extract(ses.Param("pack"), listings);
    Start(plan + "." + backup, ".backup.runpack",
          {"--plan", plan, "--backup", backup, "--listings", listings, "--settings", settings, "backupnode"});
  }
};

struct BackupGetBackuped : tvo_api::ModuleAction {
  BackupGetBackuped() : ModuleAction("backup.getbackuped", Masters) {}

  void ModuleExecute(Session& ses) const override {
    const std::string plan = PlanId(ses), backup = BackupId(ses), settings = RunFolder(plan, backup, "settings");
    Poll(ses, settings, "finished", {"--plan", plan, "--backup", backup, "--settings", settings, "getbackuped"});
  }
};

struct RestoreNode : tvo_api::ModuleAction {
  RestoreNode() : ModuleAction("backup.restorenode", Masters) {}

  void ModuleExecute(Session& ses) const override {
    const std::string backup = BackupId(ses), work = WorkFolder(backup);
    const std::string settings = work + "/settings", listings = work + "/listings";
    axo_file::Remove(work);
    Extract(ses.Param("settings"), settings);
    Extract(ses.Param("pack"), listings);
    Start(backup, ".backup.restorenode",
          {"--backup", backup, "--workdir", work, "--listings", listings, "--settings", settings, "restorenode"});
  }
};

struct GetRestored : tvo_api::ModuleAction {
  GetRestored() : ModuleAction("backup.getrestored", Masters) {}

  void ModuleExecute(Session& ses) const override {
    const std::string backup = BackupId(ses), work = WorkFolder(backup);
    Poll(ses, work, "restore_finished",
         {"--backup", backup, "--workdir", work, "--settings", work + "/settings", "getrestored"});
  }
};

}  // namespace

void MakeNodePages() {
  new BackupNode;
  new BackupGetBackuped;
  new RestoreNode;
  new GetRestored;
}

}  // namespace axo_backup
