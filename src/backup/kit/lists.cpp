// The list "backups": a row for each backup and each storage that has it. A row's id is the backup's, a blank, and the
// storage's.
#include <backup/engine/backup.h>
#include <backup/engine/backup_import.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/error.h>
#include <backup/engine/fsinfo.h>
#include <backup/engine/helper.h>
#include <backup/engine/pending.h>
#include <backup/engine/plan.h>
#include <backup/engine/relative_date.h>
#include <backup/engine/tmpdir.h>
#include <backup/engine/unpacked.h>
#include <backup/kit/build.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/upload.h>

#include <algorithm>
#include <map>

namespace backup_pages {
namespace {

using backup_engine::EBackup;
using backup_engine::FileBases;
using backup_engine::GetMsg;
using backup_engine::Plan;
using backup_engine::Singleton;
using backup_engine::Storage;
using backup_engine::backup_system::Backup;
using backup_engine::backup_system::CachedData;
using tvo_api::Session;

// Takes a row's id apart. An id without a blank leaves `storage` empty, which does no harm where
// only the backup is asked for.
struct RowId {
  std::string backup, storage;

  // The order of the members counts. GetWord takes the backup's id off the front, and `storage`
  // gets what is left; declared the other way round, it would get the whole row.
  explicit RowId(std::string elid) : backup(str::GetWord(elid)), storage(str::Trim(elid)) {}
};

// Backups can name a storage that has no record any more. The name is empty then, and the form for
// deletion shows the id in its place.
std::string StorageName(const std::string& id) {
  return Storage::Exists(id) ? Storage(id).get("name") : "";
}

/// What the caller may take home or put back: what is the server's own is for the highest administrators alone.
std::list<CachedData> ItemsOf(const Session& ses, const Backup& backup) {
  auto items = backup.GetCachedData(MakeAuth(ses.auth));
  // Such items are left out without a word, while CheckDeletion throws: a download or a restore
  // can go on with the rest, but a backup is deleted as a whole.
  if (ses.auth.level() < axo_access::Super)
    items.remove_if([](const auto& item) { return IsServersOwn(item.typeonly()); });
  return items;
}

/// Nor may anybody else delete it.
void CheckDeletion(const Session& ses, const Backup& backup) {
  if (HoldsServersOwn(backup)) RequireSuper(ses, "backup", backup.Id());
}

std::string InTmp(const char* name) {
  return axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), name);
}

// Runs tar with the given arguments and returns if it has succeeded.
void Tar(const StringVector& params) {
  StringVector argv{axo_cf::GetPath("gnutar")};
  argv.insert(argv.end(), params.begin(), params.end());
  axo_proc::Execute tar(argv, axo_proc::Execute::OutAndErr);
  // The output is read to its end before the result is asked for. A program whose pipe has run
  // full would wait for a reader, and not come to an end.
  const std::string words = tar.Str();
  if (tar.Result() == 0) return;
  // What tar has said goes to the log; the caller just learns that it failed.
  AXO_DEBUG(logger, "tar fail %s", words.c_str());
  throw EBackup("tar_fail");
}

/// Returns the path of a new archive with all that is in the folder.
std::string ArchiveDirectory(const std::string& folder) {
  // Should Tar throw, the unfinished archive goes with this object. Once `keep` is set the file
  // stays, and getting rid of it is up to the caller.
  axo_file::Tmp archive(InTmp("join"));
  // With -C and the dot, the names in the archive are relative to the folder, so it can be
  // unpacked anywhere.
  StringVector params{"-c", "-p", "-f", archive.path, "-C", folder, "."};
  if (GetBuild().machines) params.insert(params.begin(), "-z");
  Tar(params);
  archive.keep = true;
  return archive.path;
}

void UnarchiveDirectory(const std::string& archive, const std::string& folder) {
  // Owners and permissions noted in the archive aren't taken over as they are. There is no -z,
  // since GNU tar finds out by itself whether an archive that it reads is compressed.
  Tar({"-x", "--no-same-owner", "--no-same-permissions", "-f", archive, "-C", folder});
  backup_engine::KeepPlain(folder, false);
}

/// Removes a backup's files from a storage once the request has succeeded: what it leaves behind on a failure may not
/// miss its archives.
class CleanStorage : public axo_job::SafeJob {
 public:
  /// Throws when the storage doesn't answer.
  CleanStorage(const Backup& backup, const std::string& storage) : id_(backup.Id()), storage_(storage) {
    const std::string folder = Backup::Prefix() + id_;
    StringList names;
    const Storage there(storage);
    there.Listing("/", names);
    // The backup has a folder of its own there, so no single files are noted, and onCommit is left
    // with the call of pending::Delete.
    if (std::find(names.begin(), names.end(), folder) != names.end()) return;
    if (!there.IsAvailable()) throw EBackup("no_storage_available");  // or it would pass for one without the backup
    // One of an earlier version.
    for (const auto& item : backup.GetCachedData(backup_engine::backup_system::SuperAuth())) {
      // Noted now, as the backup's record may be deleted before the commit. The items are asked
      // for with the highest rights, so that those which the caller can't see are removed too.
      if (const std::string archive = item.get("archive"); !archive.empty()) files_.push_back(archive);
      files_.push_back(backup_engine::listing::AddExtension(item.get("destination")));
    }
  }

 protected:
  // Works with the copies of the ids and names alone, because the backup that the job was made
  // from may be gone by now.
  void onCommit() override {
    backup_engine::pending::Delete(id_, backup_engine::Storages(storage_));
    for (const auto& file : files_) Storage(storage_).Remove(file);
  }

 private:
  const std::string id_, storage_;
  StringList files_;
};

class ActionBackups : public tvo_api::ListAction {
 public:
  explicit ActionBackups(axo_access::AccessMask level)
      : ListAction("backups", level), del_(this), download_(this), upload_(this), restore_(this) {}

  void List(Session& ses) const override {
    const auto who = MakeAuth(ses.auth);
    std::map<std::string, sPlan> plans;
    StringMap storages;
    for (const Backup& backup : FileBases<Backup>()) {
      // A backup that isn't finished, or in which the caller has nothing, gives no row.
      if (backup.IsUnfinished() || !backup.IsAvailable(who)) continue;
      const sPlan& plan = GetPlan(backup, plans);
      const std::string when =
          backup.Date() + " (" + backup_engine::RelativeDateTime(ses, axo_date::AccurateDateTime(backup.Date())) + ")";
      std::map<std::string, double> sizes;
      backup.GetStoragesAndSizes(who, sizes);
      for (const auto& [storage, size] : sizes) {
        // Each storage is looked up once in a request, even when its name turns out to be empty.
        if (!storages.contains(storage)) storages[storage] = StorageName(storage);
        ses.NewElem();
        ses.AddChildNode("id", backup.Id() + " " + storage);
        ses.AddChildNode("plan", str::Append(plan.name, backup.Server(), ", "));
        ses.AddChildNode("plan_type", plan.type);
        ses.AddChildNode("date", when);
        ses.AddChildNode("backup_type", backup.type());
        ses.AddChildNode("storage", storages[storage]);
        ses.AddChildNode("size", str::Format("%.2f", size));
      }
    }
    // The kinds are called alike in both columns.
    for (const auto& text : ses.xml.GetNodes("/doc/messages/msg[contains(@name, 'type_')]"))
      for (const char* column : {"backup_", "plan_"})
        text.Parent().AppendChild("msg", text.Str()).SetProp("name", column + text.GetProp("name"));
  }

 private:
  struct sPlan {
    std::string name, type;
  };

  static const sPlan& GetPlan(const Backup& backup, std::map<std::string, sPlan>& known) {
    const std::string id = backup.Plan();
    // An entry is made with the plan's id as its name and the type that the backup itself has
    // noted. That is what remains if the plan has been deleted. One that still exists is read
    // once, however many backups it has made.
    const auto [plan, is_new] = known.try_emplace(id, sPlan{id, backup.PlanType()});
    if (is_new && Plan::Exists(id)) {
      const Plan record(id);
      plan->second = {record.name(), record.get("backup_type")};
    }
    // Entries of a std::map stay where they are when others are added, so the caller can hold on
    // to the reference.
    return plan->second;
  }

  class Del : public tvo_api::FormAction {
   public:
    explicit Del(const ActionBackups* list) : FormAction("delete", axo_access::AccessAdmin, list) {}

    void Get(Session& ses, const std::string& elid) const override {
      std::string lines;
      // Shows the result of the same search that Set uses, so backups that depend on the chosen
      // ones are named before anybody confirms.
      for (const auto& [storage, backups] : FillBackups(ses, elid)) {
        const std::string place = Storage::Exists(storage) ? StorageName(storage) : storage;
        for (const auto& id : backups)
          str::inpl::Append(
              lines,
              GetMsg(ses, "version") + " " + Backup(id, false).Date() + " " + GetMsg(ses, "storage") + " " + place,
              "<br/>");
      }
      ses.NewNode("d_todelete", lines);
      ses.NewNode("clean_storages", "on");
    }

    void Set(Session& ses, const std::string& elid) const override {
      // A request without this field counts as a yes. Only one that brings it unticked leaves the
      // files in the storage.
      const bool clean = !ses.Has("clean_storages") || ses.Checked("clean_storages");
      // For virtual machines a job cleans the storage when the request is committed. Otherwise a
      // task of the program does it later.
      const bool at_once = GetBuild().machines;
      // FillBackups has made all its checks before the loop begins, so a refusal comes while
      // nothing has been deleted yet.
      for (const auto& [storage, backups] : FillBackups(ses, elid))
        // The newest first: should a storage fail on the way, what is left can still be restored.
        for (const auto& id : StringVector(backups.rbegin(), backups.rend())) {
          // It may have gone since FillBackups found it.
          if (!Backup::Exists(id)) continue;
          Backup backup(id, false);
          // Has to come before the record is changed: the constructor still reads the backup's
          // items, and throws when the storage doesn't answer.
          if (clean && at_once) new CleanStorage(backup, storage);
          backup.RemoveStorage(storage);
          // Without a storage the backup is of no use. Where a task has yet to clean up, the
          // record is just marked, as that task is given the backup's id.
          if (!backup.IsExistOnAnyStorage()) clean && !at_once ? backup.MarkForDelete() : backup.Delete();
          if (clean && !at_once) RemoveFromStorage(ses, id, storage);
        }
      if (clean && !at_once)
        ses.NewBanner("rundelete", Session::Banner::Info).SetLink("longtask", Session::Banner::Func);
    }

   private:
    /// By storage: the chosen backups, and those there that are worth nothing without them.
    static std::map<std::string, StringSet> FillBackups(const Session& ses, const std::string& elid) {
      // In a set, a backup that depends on two of the chosen ones counts once, and the ids have
      // the order that Set turns round.
      std::map<std::string, StringSet> all;
      for (const auto& row : str::Split<StringList>(elid, ", ")) {
        const RowId id(row);
        // A row whose backup has gone in the meantime is passed over, and the others are still
        // deleted.
        if (!Backup::Exists(id.backup)) continue;
        // The chosen backup has to be among these too, since nothing else puts it into `all`.
        for (const auto& child : getChildBackups(id.backup)) {
          const Backup backup(child, false);
          // The checks are made for dependent backups as well, and one that is refused stops the
          // whole deletion.
          CheckDeletion(ses, backup);
          // What hasn't come back yet would be lost, and what is just being unpacked would be root's.
          RefuseSecond(GetBuild().runner, child, GetBuild().tasks + "backup.restore");
          // One that is being made would miss what it builds on.
          if (elid.find(child) == elid.npos && backup.IsBeingMade()) throw EBackup("is_running", child);
          // A dependent backup that isn't in this storage isn't touched by this row.
          if (backup.IsInStorage(id.storage)) all[id.storage].insert(child);
        }
      }
      return all;
    }

    static StringList getChildBackups(const std::string& id) {
      // Of whichever kind they are: a plan can change its own.
      StringList children;
      Singleton<backup_engine::backup_type::Types>::Instance().Create("inc")->ChildDependencies(id, &children);
      return children;
    }

    static void RemoveFromStorage(Session& ses, const std::string& backup, const std::string& storage) {
      // Noted before the task is started, so that the task can't run ahead of the entry.
      backup_engine::pending::AddDeletion(backup, storage);
      // One that waits already would swallow a second task of the same id, and another storage would never be cleaned.
      StartRunner(ses, GetBuild().runner, GetBuild().tasks + backup + "." + storage, "backup.delete",
                  {"--backup", backup, "--storage", storage, "delete"});
    }
  };

  /// All of a full backup as one file, which the form "upload" takes again.
  class BackupDownload : public tvo_api::ConstAction {
   public:
    explicit BackupDownload(const ActionBackups* list) : ConstAction("download", list) {}

    void Execute(Session& ses) const override {
      const backup_engine::UseBackupTmp in_use;
      const RowId row(ses.Param("elid"));
      const Backup backup(row.backup, false);
      // Another kind builds on earlier backups, and wouldn't be complete in a file of its own.
      if (backup.type() != "full") throw EBackup("only_full_supported");

      auto items = ItemsOf(ses, backup);
      // The items of one backup can lie in different storages, and they are all fetched from that
      // of the chosen row.
      items.remove_if([&row](const CachedData& item) {
        const auto storages = item.GetStoragesList();
        return std::find(storages.begin(), storages.end(), row.storage) == storages.end();
      });
      if (items.empty()) throw EBackup("no_data_found", row.backup);
      // Asked before the first archive is fetched, so that a lack of space shows at once.
      CheckSpace(items);

      // Goes with all that was fetched when the function ends. The joined archive is made beside
      // it and not in it, or tar would find its own output among the files.
      const axo_file::TmpDir folder(InTmp("download"));
      const Storage storage(row.storage);
      for (const CachedData& item : items) {
        // An item can do without an archive, but its listing is fetched in any case.
        if (const std::string archive = item.get("archive"); !archive.empty())
          storage.Fetch(archive, folder.path + "/");
        storage.Fetch(backup_engine::listing::AddExtension(item.get("destination")), folder.path + "/");
      }
      ses.SendFromFile(backup.Plan() + "_" + backup.Id() + ".tar.gz", ArchiveDirectory(folder.path), true);
    }

   private:
    static void CheckSpace(const std::list<CachedData>& items) {
      std::uint64_t size = 0;
      for (const CachedData& item : items) size += std::uint64_t(str::Int64(item.get("size")));
      const std::string tmp = backup_engine::GetBackupTmpDir();
      const std::uint64_t space = backup_engine::fs::FreeSpaceSize(tmp);
      AXO_DEBUG(logger, "size %lu space %lu", static_cast<unsigned long>(size), static_cast<unsigned long>(space));
      // For a moment the archives lie there, and the file with all of them.
      if (space / 2 < size) throw EBackup("no_enough_space", tmp);
    }
  };

  class BackupUpload : public tvo_api::FormAction {
   public:
    explicit BackupUpload(const ActionBackups* list) : FormAction("upload", list) {}

    void Get(Session& ses, const std::string&) const override {
      ses.NewSelect("type");
      for (const char* type : {"data", "link"}) ses.AddChildNode("msg", type);
      ses.NewNode("axoname", tvo_api::GetAxoName());
      ses.NewNode("plid", axo_file::ConcatPath(axo_file::GetCurrentDir(), backup_engine::GetBackupTmpDir()));
      ses.NewNode("plname", "");  // or the page would be headed by that folder
      OfferStorages(ses);
    }

    void New(Session& ses) const override {
      // What is restored from it becomes root's doing.
      RequireSuper(ses, "function", ses.action.name());
      const backup_engine::UseBackupTmp in_use;
      tvo_api::CheckUpload(ses);
      // Settled before anything is unpacked, so that a storage that can't be used costs no work.
      const Storage storage = UsableStorage(ses, ses.Param("storage"));
      const std::string folder = (new axo_job::BTmpDir("import"))->path;
      // Only the build for virtual machines takes a file that lies there already. The others pay
      // no heed to "fullname" and read the upload themselves.
      if (const std::string path = ses.Param("fullname"); GetBuild().machines && !path.empty()) {
        CheckDelivered(path);
        UnarchiveDirectory(path, folder);
        new axo_job::RemoveFile(path);
      } else {
        const axo_file::Tmp archive(InTmp("upload"));
        // The pieces are added to a file as they come, so a large backup needn't fit into memory.
        tvo_api::ReadUpload(ses, [&](const std::string& piece) { axo_file::Append(archive.path, piece); });
        UnarchiveDirectory(archive.path, folder);
      }
      backup_engine::backup_import::ImportBackup(folder, storage, MakeAuth(ses.auth));
      // Comes after the import, which still reads from the folder.
      new axo_job::RemoveFile(folder);
    }

   private:
    /// The product's own front server lays uploads into the temporary folder, and names them.
    static void CheckDelivered(const std::string& path) {
      // A link isn't followed, so it doesn't pass for a plain file, and a path that leads nowhere
      // is reported by IsMissed.
      const axo_file::Info info(path, axo_file::NoFollow | axo_file::IgnoreMissed);
      // Both sides are compared as real paths, so links and `..` in them don't count. The file has
      // to lie right in this folder and not in one below it.
      const std::string tmp = axo_file::RealPath(backup_engine::GetBackupTmpDir());
      if (info.IsMissed() || !info.IsFile() || axo_file::SplitPath(axo_file::RealPath(path)).first != tmp)
        throw axo_err::Value("fullname", path);
    }
  };

  class BackupRestore : public tvo_api::FormAction {
   public:
    explicit BackupRestore(const ActionBackups* list) : FormAction("restore", list) {}

    void Get(Session& ses, const std::string& elid) const override {
      ses.NewSelect("behavior");
      for (const char* choice : {"skip_existant", "edit_existant"}) ses.AddChildNode("msg", choice);
      // The storage in the row's id plays no part here: the form is about the backup.
      const Backup backup(RowId(elid).backup, false);
      ses.NewNode("name", backup.AsDateTime().AsDateTime());
      ses.SetParam("datatypes", Types(ses, backup));
    }

    void Set(Session& ses, const std::string& elid) const override { DoRestore(ses, RowId(elid).backup); }

   private:
    static std::string Types(const Session& ses, const Backup& backup) {
      // The set names each type once, in a fixed order.
      StringSet types;
      for (const auto& item : ItemsOf(ses, backup)) types.insert(item.type());
      return str::Join(types, ", ");
    }

    static void DoRestore(Session& ses, const std::string& id) {
      AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
      const Backup backup(id, false);
      std::string items;
      for (const auto& item : ItemsOf(ses, backup)) str::inpl::Append(items, item.Id(), ", ");
      // The caller may restore nothing of it, so no task is started and no banner shown.
      if (items.empty()) return;
      StringMap params;
      // The fields of this form, those of modules included, are copied first. The values set below
      // then win over a field of the same name.
      for (const auto& field : ShownFields(ses)) params[field] = ses.Param(field);
      params["elid"] = items;
      params["version"] = id;
      params["datatypes"] = Types(ses, backup);
      // Makes the other form pass "--whole on", except in the build for virtual machines.
      params["whole"] = "on";
      // Goes through the form for single items, so that its checks and its way of calling the
      // program serve here too.
      const auto reply = tvo_api::Submit(ses, "backupdata.restore", params);
      // The tasks were noted in the reply to the inner request. They are carried over into this
      // one, and the banner, which isn't, is made anew.
      for (const auto& task : reply.GetNodes("/doc/longtask")) ses.xml.GetRoot().AppendChild(task);
      TaskBanner(ses, "runrestore").SetParam("date", backup.AsDateTime().AsDateTime());
    }
  };

  Del del_;
  BackupDownload download_;
  BackupUpload upload_;
  BackupRestore restore_;
};

}  // namespace

void MakeListPages(axo_access::AccessMask level) {
  new ActionBackups(level);
}

}  // namespace backup_pages
