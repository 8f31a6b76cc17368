// Backups and restores on their way: how they begin, what they tell, and what is left to do when they end.
#include <backup/engine/backup.h>
#include <backup/engine/backup_limit.h>
#include <backup/engine/error.h>
#include <backup/engine/helper.h>
#include <backup/engine/listing.h>
#include <backup/engine/plan.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/banner.h>
#include <backup/kit/build.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/results.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/error.h>
#include <tvoapi/problems.h>

#include <algorithm>
#include <ranges>

namespace backup_pages {
namespace {

using backup_engine::DataListing;
using backup_engine::FileBases;
using backup_engine::Plan;
using backup_engine::Storages;
using backup_engine::backup_system::Backup;
using backup_engine::backup_system::Data;
using backup_engine::backup_system::SuperAuth;
using tvo_api::Session;

constexpr auto Admins = axo_access::AccessAdmin;

struct BackupRun : tvo_api::GroupAction {
  BackupRun() : GroupAction("backup.plan.run", Admins) {}

  void ProcessOne(Session& ses, const std::string& elid) const override {
    const Plan plan(elid);
    StartBackup(ses, elid);
    ses.NewBanner("runbackup", Session::Banner::Info)
        .SetLink("longtask", Session::Banner::Func)
        .SetParam("plan", plan.name());
  }
};

// ---- What runs

void AddItem(const axo_xml::XmlNode& parent, const Data& item) {
  parent.AppendChild("item")
      .SetProp("type", item.type())
      .SetProp("name", item.name())
      .SetProp("owner", item.owner())
      .SetProp("status", item.get("state"));
}

void AddItems(const axo_xml::XmlNode& parent, const std::string& folder) {
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (backup_engine::listing::IsListingFilename(dir.name())) AddItem(parent, DataListing<Data>(dir.FullName()).data);
}

struct BackupStatus : tvo_api::ConstAction {
  BackupStatus() : ConstAction("backup.status", Admins) {}

  void Execute(Session& ses) const override {
    const std::string plan = ses.Param("elid");
    if (plan.empty() || plan.front() == '.' || plan.find('/') != std::string::npos) return;
    const std::string folder = axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), plan);
    for (axo_file::Dir runs(folder, axo_file::IgnoreMissed); runs.Read();)
      for (axo_file::Dir run(runs.FullName(), axo_file::IgnoreMissed); run.Read();) {
        if (!backup_engine::listing::IsListingFilename(run.name())) continue;
        try {
          AddItem(ses.xml.GetRoot(), DataListing<Data>(run.FullName()).data);
        } catch (const std::exception& error) {  // it is being written
          AXO_DEBUG(logger, "'%s' can't be read: %s", run.FullName().c_str(), error.what());
        }
      }
  }
};

struct RestoreStatus : tvo_api::ConstAction {
  RestoreStatus() : ConstAction("restore.status", Admins) {}

  void Execute(Session& ses) const override {
    for (axo_file::Dir dir(backup_engine::GetBackupTmpDir()); dir.Read();) {
      if (!dir.HasPrefix("restore") || !dir.Info(axo_file::IgnoreMissed).IsDir()) continue;
      axo_xml::Xml run;
      AddItems(run.SetRoot("restore"), dir.FullName());
      if (run.GetNode("/restore/item")) ses.xml.GetRoot().AppendChild(run.GetRoot());
    }
  }
};

// ---- What has ended

/// What users read of a run that didn't go as it should.
struct Outcome {
  std::string errors, warnings;

  void Add(std::string& texts, const std::string& text) const { str::inpl::Append(texts, text, "\n\n"); }

  /// False when all is well.
  bool Report(const std::string& kind, const std::string& id, const std::string& param, const std::string& value,
              const std::string& owner) const {
    if (errors.empty() && warnings.empty()) return false;
    const bool failed = !errors.empty();
    tvo_api::RegisterProblem problem(kind + (failed ? "_errors" : "_warnings"), id,
                                     failed ? tvo_api::ProblemError : tvo_api::ProblemWarning, 60);
    // Of what has to be looked at, nothing is hidden by something else that failed.
    problem.add_param(param, value).add_info(str::Append(errors, warnings, "\n\n"));
    if (!owner.empty() && tvo_api::UserExists(owner)) problem.add_owner(owner);
    problem.Post();
    return true;
  }
};

struct BackupFinish : tvo_api::Action {
  BackupFinish() : Action("backup.finish", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    const std::string id = ses.Param("backup"), owner = ses.Param("owner");
    if (!Backup::Exists(id)) return;
    Backup backup(id, false);
    const Plan plan(backup.Plan());
    // Whoever calls may see nothing in it, and it is full all the same.
    const auto items = backup.GetAlldata(SuperAuth());
    Outcome outcome;
    for (const Data& item : items)
      if (item.get("state") == "done") outcome.Add(outcome.warnings, MakeWarningDescription(ses, "backup", item));
    for (const Data& item : backup.GetFaileddata(SuperAuth()))
      if (item.get("state") == "fail") outcome.Add(outcome.errors, MakeErrorDescription(ses, item));

    const bool is_refused = items.empty() && !outcome.errors.empty() && backup.type() == "full";
    if (items.empty()) backup.Delete();
    try {
      tvo_api::Submit(ses, "backup.deleteold", {{"elid", plan.id()}, {"refused", is_refused ? id : ""}});
    } catch (const axo_err::Error& error) {  // the next one tries again
      AXO_LOG(logger, WARNING, "Old backups of plan '%s' stay: %s", plan.id().c_str(), error.what());
    }
    if (!outcome.Report("backup", backup_engine::helper::BackupName(plan.id(), id), "plan", plan.name(), owner))
      Banner::AddBackupSuccess(owner, plan.id());
    if (plan.is_internal()) plan.Delete();
  }
};

struct RestoreFinish : tvo_api::Action {
  RestoreFinish() : Action("restore.finish", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    const std::string folder = ses.Param("workdir"), owner = ses.Param("owner"), version = ses.Param("version");
    if (!axo_file::IsChild(axo_file::RealPath(backup_engine::GetBackupTmpDir()), folder))
      throw axo_err::Value("workdir", folder);
    if (!backup_engine::backup_system::IsBackupId(version)) throw axo_err::Value("version", version);
    Outcome outcome;
    for (axo_file::Dir dir(folder); dir.Read();) {
      if (!backup_engine::listing::IsListingFilename(dir.name())) continue;
      const Data item = DataListing<Data>(dir.FullName()).data;
      if (item.get("state") == "fail") outcome.Add(outcome.errors, MakeErrorDescription(ses, item));
      if (item.get("state") == "done") outcome.Add(outcome.warnings, MakeWarningDescription(ses, "restore", item));
    }
    const std::string id = "restore_" + axo_date::DateTime().AsDateTime();
    if (!outcome.Report("restore", id, "version", version, owner)) Banner::AddRestoreSuccess(owner, version);
  }
};

/// The words for an error of the program that saves and restores, which people read in its problems.
struct ErrorText : tvo_api::ConstAction {
  ErrorText() : ConstAction("backup.errortext", Admins) {}

  void Execute(Session& ses) const override {
    axo_err::Error error(ses.Param("type"), ses.Param("object"), ses.Param("value"));
    error.add_param("url", ses.Param("url"));
    ses.NewNode("msg", tvo_api::GetErrorMessage(ses.auth.level(), error, ses.conn.lang()));
  }
};

/// Whether somebody is being restored from it, waits for that, or needs it again, for his restore has failed.
bool IsRestored(const std::string& backup) {
  return axo_task::GetInfo(GetBuild().runner, backup, GetBuild().tasks + "backup.restore")["status"] != "OK";
}

/// Of a plan's backups, given oldest first, those that a storage still needs: its own newest copy of each thing, and
/// all that this builds on. It may have been down while others got newer ones. What is no longer saved doesn't count.
StringSet Needed(const std::string& storage, const StringVector& backups) {
  StringSet things, needed;
  if (backups.empty()) return needed;
  const auto keep = [&](std::string id) {
    for (; !id.empty() && Backup::Exists(id) && needed.insert(id).second;) id = Backup(id, false).Parent();
  };
  std::ranges::for_each(backups | std::views::filter(IsRestored), keep);
  const Backup newest(backups.back(), false);
  for (const Data& item : newest.GetFaileddata(SuperAuth())) things.insert(item.Id());
  for (const auto& item : newest.GetCachedData(SuperAuth())) things.insert(item.Id());
  for (auto id = backups.rbegin(); id != backups.rend() && !things.empty(); ++id) {
    const Backup backup(*id, false);
    bool has_newest = false;
    for (const auto& item : backup.GetCachedData(SuperAuth())) {
      const StringList storages = item.GetStoragesList();
      if (std::find(storages.begin(), storages.end(), storage) != storages.end()) has_newest |= things.erase(item.Id());
    }
    if (has_newest) keep(*id);
  }
  return needed;
}

/// What lies at a storage's top. A disk that isn't mounted has nothing: what was forgotten today would lie there for
/// ever tomorrow.
StringSet Stored(const backup_engine::Storage& storage) {
  StringList names;
  try {
    storage.Listing("/", names);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Old backups stay on storage %s: %s", storage.id().c_str(), error.what());
  }
  return {names.begin(), names.end()};
}

/// Deletes what a plan no longer keeps.
struct DeleteOld : tvo_api::GroupAction {
  DeleteOld() : GroupAction("backup.deleteold", axo_access::AccessSuper) {}

  void ProcessOne(Session& ses, const std::string& elid) const override {
    namespace limit = backup_engine::backup_limit;
    const Plan plan(elid);
    std::list<limit::Backup> backups;
    const axo_date::DateTime now;
    const std::string latest = backup_engine::backup_system::Datetime2Backupid(now);
    for (const Backup& backup : FileBases<Backup>()) {
      // Times ahead are from before the clock was set back. They would make what came after them look old.
      if (!backup.IsOf(plan.id()) || backup.Id() > latest || backup.Parent() > backup.Id()) continue;
      backups.push_back({.id = backup.Id(),
                         .type = backup.type(),
                         .timestamp = backup.UnixTimeStamp(),
                         .has_failed = !backup.GetFaileddata(SuperAuth()).empty()});
    }
    backups.sort([](const auto& a, const auto& b) { return a.id < b.id; });
    for (const auto& storage : Storages(plan.get("storage"))) {
      backups.remove_if([](const auto& backup) { return !Backup::Exists(backup.id); });  // the one before was its last
      StringVector ids;
      for (const auto& backup : backups) ids.push_back(backup.id);
      const StringSet needed = Needed(storage.id(), ids), there = Stored(storage);
      // What was found on another one doesn't count: who writes there would have this one emptied. Nor does what is
      // gone, as since the storage leads elsewhere: it would stay as its month's backup, and the others go.
      auto held = backups;
      held.remove_if([&](const auto& backup) {
        const Backup record(backup.id, false);
        return !record.IsInStorage(storage.id()) || !record.IsAmong(there);
      });
      // A full one of which no storage took anything ends those before it all the same: nothing else makes room.
      if (const std::string refused = ses.Param("refused"); !refused.empty() && !held.empty())
        held.push_back({.id = refused, .type = "full", .timestamp = int(long(now)), .has_failed = true});
      limit::LimitProcessor().Process(int(long(now)), plan.get("dlimit"), plan.get("wlimit"), plan.get("mlimit"),
                                      plan.get("rewrite_today") == "on", held);
      for (const auto& backup : held)
        if (backup.action == limit::Delete && !needed.contains(backup.id) &&
            Backup::Exists(backup.id))  // or it has gone with the one that it builds on
          DeleteBackup(ses, backup.id, storage.id(), true);
    }
  }
};

}  // namespace

void StartBackup(Session& ses, const std::string& plan, const StringVector& more) {
  StringVector params{"--plan", plan};
  params.insert(params.end(), more.begin(), more.end());
  params.push_back("backup");
  StartRunner(ses, GetBuild().runner, GetBuild().tasks + plan, "backup.run", params);
}

void MakeRunPages() {
  new BackupRun;
  new BackupStatus;
  new BackupFinish;
  new DeleteOld;
  new ErrorText;
  new RestoreStatus;
  new RestoreFinish;
}

}  // namespace backup_pages
