#include <backup/engine/backup.h>
#include <backup/engine/helper.h>
#include <backup/engine/tmpdir.h>
#include <backup/runner/panel.h>
#include <backup/runner/restore.h>
#include <backup/runner/runner.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <storage/coming_back.h>
#include <storage/set_up.h>

#include <algorithm>
#include <map>
#include <set>
#include <tuple>
#include <vector>

namespace backup_runner {

namespace {

using namespace backup_engine;
using backup_system::Auth;
using backup_system::Data;
using backup_system::RestoreData;
using Record = backup_system::Backup;
using Listing = DataListing<RestoreData>;

const axo_log::Module logger("backuprun", "core");
const char Skip[] = "skip_existant", Job[] = "scheduler";

struct Item {
  RestoreData data;
  bool wanted = false, chosen = false, failed = false;
  std::string standing;  // its folder, where that is here already
};

// What a restore brings back: the items that were asked for, all that lies in them, and what they can't do without.
class Items {
 public:
  Items(const Record& record, const Run& run)
      : caller_(run["initiator"].empty() ? backup_system::SuperAuth()
                                         : Auth{run["initiator"], Auth::LevelFromName("user")}),
        is_super_(run["initiator"].empty() && run["limited"].empty()) {
    auto all = record.GetAlldata(backup_system::SuperAuth());
    // The server's own files come last: among them are customers' certificates, jobs and the folders around their
    // homes, which would stand in the way of who isn't here yet, and files that belong to him. His jobs wait for all
    // else: one that mirrors his site elsewhere would delete there what hasn't come.
    const auto place = [](const Data& item) {
      return std::tuple(item.typeonly() == "files", item.typeonly() == Job, str::Int(item.get("index")));
    };
    all.sort([&](const Data& a, const Data& b) { return place(a) < place(b); });
    for (const Data& data : all) {
      by_name_.emplace(data.type() + "\n" + data.name(), items_.size());
      items_.push_back({RestoreData(data)});
    }
    for (Item& item : items_)
      for (const Item* other : Needed(item))
        if (other->data.IsParentOf(item.data, true)) inner_[other].push_back(&item);
  }

  /// In an order in which each can be restored.
  std::vector<Item*> Choose(const StringSet& ids) {
    for (Item& item : items_) {
      if (!ids.contains(item.data.Id())) continue;
      if (!MayHave(item)) throw axo_err::Access("data", item.data.Id());
      Want(item);
    }
    std::vector<Item*> order;
    std::set<const Item*> seen;
    for (Item& item : items_)
      if (item.wanted) Add(item, order, seen);
    return order;
  }

  std::vector<Item*> Needed(const Item& item) {
    std::vector<Item*> needed;
    for (const auto& depend : item.data.Dependencies()) {
      const auto [begin, end] = by_name_.equal_range(depend.type() + "\n" + depend.name());
      for (auto at = begin; at != end; ++at)
        if (Item& other = items_[at->second];
            &other != &item && other.data.IsParentOf(item.data, false) && HaveOneCustomer(other.data, item.data))
          needed.push_back(&other);
    }
    return needed;
  }

  StringSet Ids() const {
    StringSet ids;
    for (const Item& item : items_) ids.insert(item.data.Id());
    return ids;
  }

 private:
  bool MayHave(const Item& item) const {
    return item.data.IsAvailable(caller_) && (is_super_ || !backup_system::IsServersOwn(item.data.typeonly()));
  }

  // Else who can write to the storage would have others' accounts changed with his own.
  static bool HaveOneCustomer(const Data& needed, const Data& item) {
    const std::string customer = CustomerOf(needed);
    return customer.empty() ? !backup_system::IsServersOwn(needed.typeonly()) : customer == CustomerOf(item);
  }

  void Want(Item& item) {
    if (item.wanted || !MayHave(item)) return;
    item.wanted = true;
    for (Item* inner : inner_[&item]) Want(*inner);
  }

  void Add(Item& item, std::vector<Item*>& order, std::set<const Item*>& seen) {
    if (!seen.insert(&item).second) return;
    for (Item* other : Needed(item))
      if (MayHave(*other)) Add(*other, order, seen);
    item.chosen = true;
    order.push_back(&item);
  }

  const Auth caller_;
  const bool is_super_;
  std::vector<Item> items_;
  std::multimap<std::string, std::size_t> by_name_;
  std::map<const Item*, std::vector<Item*>> inner_;
};

std::string ItemId(const axo_xml::XmlNode& backup) {
  backup_system::BackupNode node(backup);
  node.drop("partname");
  return node.Id();
}

// An id may come from a storage, and says nothing of files here.
std::string ChosenItems(const Run& run) {
  if (run["data"] != backup_system::ItemsInFile) return run["data"];
  const std::string path = backup_system::ItemsFile(run["backup"]), ids = axo_file::Read(path);
  axo_file::Remove(path);
  return ids;
}

class RestoreRun {
 public:
  explicit RestoreRun(const Run& run) : run_(run), dir_(RestoreDir(run["backup"])), archives_(run["backup"]) {
    // Some modules list all that they have only to who wants its data too.
    list_ = GetBackupListXml(!run.build.machines);
    for (const auto& backup : list_.GetNodes("/doc/elem/backup")) {
      present_[ItemId(backup)].push_back(backup);
      // Earlier versions for virtual machines made an item of each part.
      if (run.build.machines && !backup.Text("partname").empty())
        present_[backup_system::BackupNode(backup).Id()].push_back(backup);
    }
    FindGone();
    FindMoved();
  }

  // Without the data, which holds passwords.
  void WriteTask(const Data& data, const std::string& path, bool with_files = true) const {
    axo_xml::Xml task;
    const auto root = task.SetRoot("doc");
    if (with_files)
      for (const Archive& archive : archives_.Of(data)) archive.AddTo(root);
    if (const auto now = present_.find(data.Id()); now != present_.end())
      for (const auto& backup : now->second) root.AppendChild("elem").AppendChild(backup);
    if (const auto gone = gone_.find(data.owner()); gone != gone_.end())
      root.AppendChild("gone", str::Join(gone->second, " "));
    if (whole_.contains(data.owner())) root.AppendChild("has_zones", "on");
    axo_file::Write(path, task.Str(true));
  }

  void Do(const std::vector<Item*>& order, Items& items) {
    StringSet lacking;  // customers of whom files haven't come; settings may fail for good on another server
    for (Item* item : order) {
      item->standing = Standing(item->data);  // before others bring it
      if (has_zones_ && item->wanted && item->data.typeonly() == "user") whole_.insert(item->data.name());
    }
    for (Item* item : order) {
      bool blocked = false;
      for (const Item* other : items.Needed(*item))  // a site also comes without its certificate
        blocked |= other->failed && other->data.IsParentOf(item->data, true);
      item->failed = blocked || !DoOne(*item, item->data.typeonly() == Job && lacking.contains(item->data.owner()));
      if (item->failed && !item->data.get("archive").empty()) lacking.insert(item->data.owner());
      if (item->failed && item->data.typeonly() == "domain") whole_.erase(item->data.owner());
      if (blocked) AXO_LOG(logger, WARNING, "'%s' isn't restored without what it needs", item->data.Id().c_str());
    }
  }

 private:
  // The panel gives an administrator any name. These would be taken from who has got them since.
  void FindGone() {
    static const StringSet kinds{"domain", "webdomain", "emaildomain"};
    std::map<std::string, StringSet> owners;  // by the domain's name, as the backup has it
    for (const auto& item : Record(run_["backup"], false).GetCachedData(backup_system::SuperAuth()))
      if (kinds.contains(item.type())) {
        owners[item.name()].insert(item.owner());
        has_zones_ |= item.type() == "domain";
      }
    for (const auto& backup : list_.GetNodes("/doc/elem/backup")) {
      const backup_system::BackupNode now(backup);
      const auto then = owners.find(now.name());
      if (!kinds.contains(now.type()) || then == owners.end() || then->second.contains(now.owner())) continue;
      for (const auto& owner : then->second) gone_[owner].insert(now.name());
    }
  }

  // A job that has got another time since is the same one. It would run at both.
  void FindMoved() {
    const auto command = [](std::string name) {
      str::GetWord(name, '\t');
      return name;
    };
    auto jobs = Record(run_["backup"], false).GetCachedData(backup_system::SuperAuth());
    jobs.remove_if([](const auto& item) { return item.type() != Job; });
    for (const auto& backup : list_.GetNodes("/doc/elem/backup")) {
      const backup_system::BackupNode now(backup);
      const auto is_saved = [id = ItemId(backup)](const auto& job) { return job.Id() == id; };
      if (now.type() != Job || std::ranges::any_of(jobs, is_saved)) continue;
      for (const auto& job : jobs)
        if (job.owner() == now.owner() && command(job.name()) == command(now.name()) && !present_.contains(job.Id()))
          present_[job.Id()].push_back(backup);
    }
  }

  bool MayEdit(const std::string& id) const {
    for (const auto& backup : present_.at(id))
      if (backup.FindNode("cannotedit")) return false;
    return true;
  }

  // Who restores a whole backup may not know that a deleted customer's name is somebody else's by now, or that one of
  // another server is called like one here.
  bool IsAnother(const RestoreData& item) const {
    const auto found = present_.find(item.Id());
    if (!run_.build.machines && item.type() == "user" && !run_["whole"].empty() && found != present_.end())
      for (const auto& now : found->second)
        for (const RestoreData& part : item.parts())
          if (const auto then = part.Xml().GetNode("/elem/backup/created"), made = now.FindNode("created");
              then && made && made.Str() != then.Str())
            return true;
    return false;
  }

  // A deleted site can have left its folder, and one for FTP can be a site's: what came there since would be lost. Of
  // who isn't here himself all comes back.
  std::string Standing(const RestoreData& item) const try {
    if (!run_.build.machines && present_.contains(backup_system::BackupNode("user", "", item.owner(), "", "").Id()))
      for (const RestoreData& part : item.parts())
        if (const std::string path = part.get("basepath");
            !path.empty() && axo_file::Info(path, axo_file::IgnoreMissed).IsDir() && axo_file::Dir(path).Read())
          return path;
    return {};
  } catch (const axo_file::Fail&) {  // its disk may be why somebody restores
    return {};
  }

  bool DoOne(const Item& item, bool waits) const {
    const std::string key = item.data.ConstructDestinationName();
    const std::string path = axo_file::ConcatPath(dir_, listing::FilenameFromId(key));
    Listing listing(path);
    listing.data = item.data;
    listing.data.set("version", run_["backup"]);
    // What somebody didn't ask for is only brought back where it is missing.
    const std::string behavior = item.wanted ? run_["behavior"] : Skip;
    listing.data.set("behavior", behavior);
    listing.data.set("custom_params", run_["custom"]);
    const std::string id = item.data.Id();
    const bool is_another = IsAnother(item.data);
    const bool stays =
        !is_another && present_.contains(id) && (behavior == Skip || (behavior == "edit_existant" && !MayEdit(id)));
    listing.data.set("state", stays ? "done" : "started");
    listing.data.set("error", "");
    listing.data.DropWarnings();
    const std::string standing = stays || behavior != Skip ? "" : item.standing;
    // An earlier restore may have broken off in it.
    if ((stays && item.wanted && behavior == Skip) || !standing.empty()) listing.data.AddWarning("stays", standing);
    listing.Save();
    if (stays) return true;

    StringVector arguments{"--backup", run_["backup"], "--listkey", key};
    for (const std::string option : {"initiator", "limited", "whole"})
      if (!run_[option].empty()) arguments.insert(arguments.end(), {"--" + option, run_[option]});
    arguments.push_back("restoreone");
    std::string error;
    try {
      if (is_another) throw EBackup("other_customer", item.data.name());
      if (waits) throw EBackup("job_waits", item.data.name());
      WriteTask(item.data, TaskOf(path), standing.empty());
      error = ErrorOf(Child(run_, arguments));
    } catch (const EBackup& e) {  // the others may have all that they need
      error = Words(e);
    }
    if (!error.empty()) AXO_LOG(logger, WARNING, "'%s' isn't restored: %s", id.c_str(), error.c_str());
    Listing after(path);
    after.data.set("state", error.empty() ? "done" : "fail");
    after.data.set("error", helper::Message(error));
    after.Save();
    return error.empty();
  }

  const Run& run_;
  const std::string dir_;
  const Archives archives_;
  axo_xml::Xml list_;
  std::map<std::string, std::vector<axo_xml::XmlNode>> present_;  // what this server has now
  std::map<std::string, StringSet> gone_;                         // domains of the backup, by who had them
  bool has_zones_ = false;                                        // the backup
  StringSet whole_;                                               // customers who get back all zones that they had
};

}  // namespace

std::string RestoreDir(const std::string& backup) {
  if (!backup_system::IsBackupId(backup)) throw EBackup("bad_id", backup);
  return axo_file::ConcatPath(GetBackupTmpDir(), "restore_" + backup);
}

void WriteTasks(const Run& run, const StringVector& listings) {
  const RestoreRun restore(run);
  for (const auto& path : listings) {
    try {
      restore.WriteTask(Listing(path).data, TaskOf(path));
    } catch (const EBackup& e) {  // without a task this one alone fails
      AXO_LOG(logger, WARNING, "'%s' can't be restored: %s", path.c_str(), e.what());
    }
  }
}

void Finish(const Run& run, const std::string& dir) {
  InternalCall("restore.finish", StringMap{{"version", run["backup"]},
                                           {"workdir", Settings::GetAbsolutePath(dir)},
                                           {"owner", run["initiator"]},
                                           {"sok", "ok"}});
}

void SetUpServices() {
  InternalCall("feature.again");
  backup2::AwaitSetUp();
}

void Restore(const Run& run) {
  const std::string dir = RestoreDir(run["backup"]);
  axo_file::Remove(dir);
  const axo_file::Attrs closed(0700);
  new axo_job::CreateDir(dir, &closed);
  try {
    Items items(Record(run["backup"], false), run);
    const auto ids = backup_system::SplitIds(ChosenItems(run), items.Ids());
    const auto order = items.Choose(StringSet(ids.begin(), ids.end()));
    std::map<std::string, backup2::ComingBack> coming;
    for (const Item* item : order)
      if (const std::string customer = CustomerOf(item->data); !run.build.machines && !customer.empty())
        coming.try_emplace(customer, customer);
    RestoreRun(run).Do(order, items);
    Finish(run, dir);
    const auto is_files = [](const Item* item) { return item->data.typeonly() == "files"; };
    if (!run.build.machines && std::ranges::any_of(order, is_files)) SetUpServices();
  } catch (const std::exception&) {
    LeaveBanner("restore_error_" + run["backup"], run["initiator"]);
    throw;
  }
  new axo_job::RemoveFile(dir);
}

void SetRestored(const Run& run, bool good) {
  std::string key = run["restorekey"];
  const std::string dir = CheckName(str::GetWord(key, ':'));
  const std::string path = axo_file::ConcatPath(GetBackupTmpDir(), dir, listing::FilenameFromId(CheckName(key)));
  if (!dir.starts_with("restore_") || !axo_file::Exists(path)) throw axo_err::Missed("listing", run["restorekey"]);
  Listing listing(path);
  listing.data.set("state", good ? "restored" : "fail");
  listing.Save();  // the waiting run goes on, and clears up
}

}  // namespace backup_runner
