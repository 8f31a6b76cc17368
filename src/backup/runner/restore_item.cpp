#include <backup/engine/backup_list.h>
#include <backup/engine/extractor.h>
#include <backup/engine/helper.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/engine/unpacked.h>
#include <backup/runner/panel.h>
#include <backup/runner/restore.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <storage/arrived.h>
#include <storage/doubt.h>
#include <storage/own_files.h>

#include <stdexcept>

namespace backup_runner {

namespace {

using namespace backup_engine;
using backup_system::RestoreData;
using Record = backup_system::Backup;
using Listing = DataListing<RestoreData>;

const axo_log::Module logger("backuprun", "core");
const axo_file::Attrs Closed(0700);

StringMap CustomParams(std::string text) {
  StringMap params;
  while (!text.empty()) {
    std::string value = str::GetWord(text, ';');
    const std::string name = str::GetWord(value, '=');
    params[name] = value;
  }
  return params;
}

// What the server has now of a part; empty when that is gone.
axo_xml::XmlNode Now(const axo_xml::Xml& task, const RestoreData& part) {
  for (const auto& backup : task.GetNodes("/doc/elem/backup"))
    if (backup.Text("partname") == part.partname()) return backup;
  return {};
}

// The panel writes to its own files through links, and whoever can write to the storage may have put one in the place
// of such a file.
void RequireFile(const std::string& files, const backup_system::Data& part) {
  const std::string type = part.typeonly();
  if (!OwnerOf(part).empty() || type == "files" || (type == "admin" && part.partname() == "metadata")) return;
  const auto [above, name] = axo_file::SplitPath(axo_file::GoodPath("/" + part.get("basepath")));
  const auto folder = FolderBelow(axo_file::safe::Folder(files), above);
  if (!folder) return;  // nothing of it can be put back
  if (const auto info = folder.Info(name); !info.IsMissed() && !info.IsFile())
    throw EBackup("wrong_archive", part.Id());
}

axo_xml::Xml CallModule(const backup_system::Data& part, const StringMap& params) try {
  return InternalCall("restore." + part.typeonly(), params);
} catch (const axo_err::Error& error) {
  if (error.type() == "missed" && error.object() == "function") throw EBackup("no_program", part.typeonly());
  throw;
}

// What a module has prepared for itself it also opens as root, by its path.
void RemoveLinks(const std::string& files, const backup_system::Data& part) {
  const std::string base = part.get("basepath");
  if ((base + "/").find("/../") != std::string::npos) throw EBackup("wrong_archive", part.Id());
  if (part.get("prepfunc").empty() || base.empty()) return;
  if (const auto folder = FolderBelow(axo_file::safe::Folder(files), base))
    KeepPlain(folder.RealName(), false);
  else if (axo_file::Exists(axo_file::ConcatPath(files, base)))
    throw EBackup("wrong_archive", part.Id());
}

// The folders in which database servers keep their data, wherever their settings or a link have moved that.
StringSet Databases(const std::string& files) {
  axo_proc::Execute find(
      {"find", files, "-name", "ibdata1", "-o", "-name", "aria_log_control", "-o", "-name", "PG_VERSION"},
      axo_proc::Execute::OutPipe);
  StringSet folders;
  for (const auto& path : str::Split<StringList>(find.Str(), "\n"))
    folders.insert(axo_file::SplitPath(path.substr(files.size())).first);
  if (find.Result() != 0) throw EBackup("extract_error", files);
  return folders;
}

// The panel's own databases in a folder.
StringVector SmallDatabases(const axo_file::safe::Folder& folder) {
  StringVector names;
  for (auto dir = folder.GetDir(); dir.Read();)
    if (const std::string name = dir.name(); name.find(".db") != std::string::npos && !folder.Info(name).IsDir())
      names.push_back(name);
  return names;
}

// What stays as it is, unless the very file or folder is chosen; `path` is what comes back. Files of databases were
// copied while somebody wrote to them: at the next start they would take the place of all that was stored since, and of
// what this restore brings. Of the panel nothing comes with what is around it: its programs and settings have to fit
// its databases. Nor may its own folders bring what tells this machine from others, or tasks that were waiting then.
// The folder around the home of a customer who isn't here yet would stand in his way.
void LeaveOutLive(const std::string& files, const backup_extract::Gaps& gaps, const std::string& path,
                  RestoreData& item) {
  const axo_file::safe::Folder top(files);
  const std::string own = Settings::GetAbsolutePath("etc"), var = Settings::GetAbsolutePath("var");
  const auto leave = [&](const std::string& file, std::string& left) {
    const auto [above, name] = axo_file::SplitPath(file);
    const auto at = FolderBelow(top, above);
    if (!at || at.Info(name).IsMissed() || !file.starts_with(helper::BackSlashed(path))) return;
    at.Remove(name, true);
    str::inpl::Append(left, file, "\n");
  };
  const auto leave_wherever = [&](const std::string& file, std::string& left) {
    leave(file, left);
    leave(axo_file::RealPath(file), left);  // an administrator's link can have led to another disk
  };
  std::string accounts, tables, databases, panel, rest;
  leave(axo_file::SplitPath(own).first, panel);
  for (const std::string& file : backup2::AccountFiles) leave_wherever("/" + file, accounts);
  for (const std::string& folder : Databases(files)) leave(folder, databases);
  for (const std::string& table : backup2::ServiceTables)
    for (const std::string& file : filter::Here("/" + table)) leave_wherever(file, tables);
  for (const std::string& folder : {own, var})
    if (const auto at = FolderBelow(top, folder))
      for (const std::string& name : SmallDatabases(at)) leave(axo_file::ConcatPath(folder, name), databases);
  for (const std::string& file : {std::string("/etc/machine-id"), own + "/panvera_backup2.server", var + "/run"})
    leave(file, rest);
  for (const std::string& file : backup2::PanelFiles) leave(axo_file::ConcatPath(own, file), tables);
  for (const std::string& file : gaps.strangers)
    if (const auto at = FolderBelow(top, file); at && !at.GetDir().Read()) leave(file, rest);
  if (!accounts.empty()) item.AddWarning("accounts_stay", "");
  if (!tables.empty()) item.AddWarning("tables_stay", tables);
  if (!databases.empty()) item.AddWarning("databases_stay", databases);
  if (!panel.empty()) item.AddWarning("panel_stays", panel);
}

// What whoever restores has to know of an item that came back.
struct Notes {
  StringList standing;  // what stays as it is
  bool has_rights = false;
  std::string given;  // names in others' domains
};

// Whether nobody but root can have written what comes from its storages. An administrator may have uploaded what a
// customer has brought.
bool IsSealed(const std::vector<Archive>& archives, const RestoreData& item) {
  if (!item.get("uploaded").empty()) return false;
  std::string storages = item.get("storages");
  for (const Archive& archive : archives) str::inpl::Append(storages, archive.storages, ",");
  for (const Storage& storage : Storages(storages))
    if (const std::string path = storage.settings()["path"];
        storage.get("type") != "local" || !axo_file::Exists(path) || !backup2::IsForRootAlone(path))
      return false;
  return true;
}

void Tell(const Notes& notes, const std::vector<Archive>& archives, RestoreData& item) {
  if (!notes.standing.empty()) item.AddWarning("folders_stay", str::Join(notes.standing, "\n"));
  const bool is_own = backup_system::IsServersOwn(item.typeonly());
  if (!is_own && !notes.has_rights && notes.given.empty()) return;
  if (IsSealed(archives, item)) return;
  const std::string doubt = is_own ? item.typeonly() : notes.has_rights ? "rights" : "names";
  item.AddWarning(doubt + "_unsealed", notes.given);
}

// False when it wasn't saved. What a user may see stands in his settings as parts of queries, which whoever can write
// to the storage may have changed: the panel itself takes them in.
bool PutBackPart(const backup_system::Data& part, const std::string& files, const backup_extract::Gaps& gaps,
                 const std::string& path, const std::string& target, Notes& notes) {
  const bool of_panel = backup_system::IsServersOwn(part.typeonly()) || part.typeonly() == "userconf";
  if (OwnerOf(part).empty() && !of_panel) throw EBackup("wrong_archive", part.Id());
  RequireFile(files, part);
  if (part.partname() != "userconf") {
    const std::string owner = OwnerOf(part);
    const bool has_come = PutBack(files, gaps, path, target, owner, notes.standing);
    if (has_come && !owner.empty()) backup2::RenewScripts(owner);
    return has_come;
  }
  const std::string copy = Settings::GetAbsolutePath(files + ".userconf");
  if (!PutBack(files, gaps, path, copy, "", notes.standing)) return false;
  const auto reply =
      InternalCall("restore." + part.typeonly(), {{"partname", "settings"}, {"name", part.name()}, {"file", copy}});
  notes.has_rights |= bool(reply.GetNode("/doc/rights"));
  return true;
}

// False when the path has nothing to do with the part, or wasn't saved.
bool PutBackFile(const backup_system::Data& part, const axo_xml::Xml& now, const std::string& files,
                 const backup_extract::Gaps& gaps, std::string file, Notes& notes) {
  const std::string base = helper::NoBackSlashed(part.get("basepath"));
  // The pages show the folder around a part before what is in it, and it stands for the part.
  if (!base.empty() && helper::BackSlashed(file) == helper::BackSlashed(axo_file::SplitPath(base).first)) file = base;
  if (base.empty() || (file != base && !file.starts_with(helper::BackSlashed(base)))) return false;
  const std::string path = GetNode(now, part.Id(), true).Text("path");
  if (path.empty()) return false;
  const std::string target = Settings::GetAbsolutePath(path);
  return PutBackPart(
      part, files, gaps, file,
      file == base ? target : axo_file::ConcatPath(target, file.substr(base == "/" ? 1 : base.size() + 1)), notes);
}

std::string WorkDirOf(const std::string& listing) {
  return listing + ".work";
}

class ItemRestore {
 public:
  ItemRestore(const Run& run, const std::string& path)
      : run_(run), listing_(path), task_(axo_xml::XmlFile(TaskOf(path))), dir_(WorkDirOf(path)) {}

  void Do() {
    for (const auto& node : task_.GetNodes("/doc/archive")) archives_.emplace_back(node);
    axo_file::Remove(dir_);
    new axo_job::CreateDir(dir_, &Closed);
    SetState("downloading");
    files_ = axo_file::ConcatPath(dir_, "files");
    if (ShouldExtract())
      gaps_ = Unpack(archives_, files_);
    else
      FetchAll(archives_, files_);
    for (const RestoreData& part : listing_.data.parts()) {
      if (!run_.build.machines) RemoveLinks(files_, part);
      // One after another: their modules answer with the same key.
      SetState("restoring");
      if (!RestorePart(part) && WaitForModule(listing_.path, "restoring") == "fail")
        throw std::runtime_error("Error while restoring");
    }
    if (!gaps_.strangers.empty()) listing_.data.AddWarning("unknown_owner", str::Join(gaps_.strangers, "\n"));
    Tell(notes_, archives_, listing_.data);
    SetState("restored");
    new axo_job::RemoveFile(dir_);
  }

 private:
  void SetState(const char* state) {
    listing_.data.set("state", state);
    listing_.Save();
  }

  // Only modules of virtual machines open archives themselves.
  bool ShouldExtract() const { return !run_.build.machines || listing_.data.ShouldExtract(); }

  // Who couldn't own his files yet does now.
  void GiveFiles() {
    if (gaps_.strangers.empty()) return;
    const Archive& last = archives_.back();
    const auto files = Record(last.backup, false).FindListing(last.name).listing;
    gaps_ = backup_extract::Extractor().SetAttrs(files, files_, OwnerOf(listing_.data));
  }

  StringMap Params(const RestoreData& part) const;
  void SetCaller(const RestoreData& part, StringMap& params) const;
  bool RestorePart(const RestoreData& part);

  const Run& run_;
  Listing listing_;
  const axo_xml::Xml task_;
  const std::string dir_;
  std::string files_;
  std::vector<Archive> archives_;
  backup_extract::Gaps gaps_;
  Notes notes_;
};

StringMap ItemRestore::Params(const RestoreData& part) const {
  StringMap params;
  helper::FillCallbackParams(part.Xml(), params);
  for (const auto& [name, value] : CustomParams(listing_.data.get("custom_params"))) params[name] = value;
  if (!run_.build.machines) SetCaller(part, params);
  params["sok"] = "ok";
  params["workdir"] = Settings::GetAbsolutePath(dir_);
  const std::string base = ShouldExtract() ? part.get("basepath") : "";
  params["backup_files"] = Settings::GetAbsolutePath(files_) + base;
  // A module opens these as root. There can be links in what none has prepared.
  if (!run_.build.machines && !base.empty() && part.get("prepfunc").empty()) params.erase("backup_files");
  StringVector keys;
  for (const Archive& archive : archives_) keys.push_back(KeyOf(archive));
  if (!keys.empty()) params["dbarchivename"] = str::Join(keys, ", ");
  if (const auto now = Now(task_, part); now && listing_.data.get("behavior") == "edit_existant") {
    const std::string key = now.Text("edit_elid"), parent = now.Text("edit_plid");
    params["elid"] = key.empty() ? now.Text("name") : key;
    if (!parent.empty()) params["plid"] = parent;
    if (part.typeonly() == "webdomain") params["tconvert"] = "punycode";
  }
  if (const std::string gone = task_.GetRoot().Text("gone"); !gone.empty()) params["gone_names"] = gone;
  // The zone of another name is somebody else's, who may come later.
  if (task_.GetNode("/doc/has_zones")) params["has_zones"] = "on";
  params["restorekey"] = axo_file::Name(axo_file::SplitPath(listing_.path).first) + ":" +
                         listing::IdFromFilename(axo_file::Name(listing_.path));
  return params;
}

// A listing may come from the storage too: it says neither as whom the panel works, nor on whose account. What belongs
// to a customer comes back as if he set it, and his record as if whoever restores did.
void ItemRestore::SetCaller(const RestoreData& part, StringMap& params) const {
  static const StringSet accounts{"user", "userconf", "admin", "preset"};
  for (const std::string& name : backup2::NotFromBackups) params.erase(name);
  for (const char* name : {"elid", "file"}) params.erase(name);
  const bool sealed = IsSealed(archives_, listing_.data), is_account = accounts.contains(part.typeonly());
  const bool by_super = run_["limited"].empty();
  params["partname"] = part.partname();
  if (is_account) params["name"] = part.name();
  params["owner"] = !is_account ? part.owner() : sealed ? "" : run_["limited"];
  if (!by_super) params["for_admin"] = "on";
  if (!run_["initiator"].empty()) params["for_admin"] = "off";
  // Whoever has a site at the server's own name is sent a super administrator's log-in, before that one has read a
  // warning. He can give it by hand; only after the loss of a server he gets all back at once. For others it doesn't
  // count that nobody has changed the backup: the server may have got a name since that was the customer's then.
  if (!by_super || (run_["whole"].empty() && !sealed)) params["given_names"] = "others";
}

bool ItemRestore::RestorePart(const RestoreData& part) {
  if (part.typeonly().empty()) throw EBackup("no_type_name");
  std::string target;
  bool finished = true;
  if (const auto now = Now(task_, part); now && !run_["initiator"].empty() && part.typeonly() == "user") {
    // A customer gets his files back, not the limits that his account had.
    target = now.Text("path");
  } else {
    const auto reply = CallModule(part, Params(part));
    target = reply.GetRoot().Text("path");
    str::inpl::Append(notes_.given, reply.GetRoot().Text("given"), "\n");
    if (const std::string refused = reply.GetRoot().Text("refused"); !refused.empty())
      listing_.data.AddWarning("names_refused", refused);
    if (reply.GetNode("/doc/unsigned")) listing_.data.AddWarning("unsigned", "");
    notes_.has_rights |= bool(reply.GetNode("/doc/rights"));
    finished = !reply.GetNode("/doc/wait");
  }
  const std::string base = part.get("basepath");
  if (base.empty() || target.empty() || run_.build.machines) return finished;
  GiveFiles();
  if (part.typeonly() == "files") LeaveOutLive(files_, gaps_, "/", listing_.data);
  AXO_LOG(logger, INFO, "'%s' goes to '%s'", part.Id().c_str(), target.c_str());
  PutBackPart(part, files_, gaps_, base, target, notes_);
  return finished;
}

}  // namespace

std::string TaskOf(const std::string& listing) {
  return listing + ".task";
}

void RestoreOne(const Run& run) {
  const std::string folder = run["listings"].empty() ? RestoreDir(run["backup"]) : run["listings"];
  const std::string path = axo_file::ConcatPath(folder, listing::FilenameFromId(CheckName(run["listkey"])));
  if (!axo_file::Exists(path)) throw axo_err::Missed("listing", run["listkey"]);
  ItemRestore(run, path).Do();
}

void RestoreFiles(const Run& run) {
  const std::string dir = RestoreDir(run["backup"]), file = helper::NoBackSlashed(run["file"]);
  axo_file::Remove(dir);
  new axo_job::CreateDir(dir, &Closed);
  try {
    if (!file.starts_with('/') || (file + "/").find("/../") != std::string::npos) throw axo_err::Value("file", file);
    const std::string user = run["initiator"];
    const auto caller = user.empty() ? backup_system::SuperAuth() : backup_system::Auth{user, 16};
    const Archives archives(run["backup"]);
    bool found = false;
    for (const auto& item : Record(run["backup"], false).GetAlldata(caller)) {
      if (item.Id() != run["data"]) continue;
      Listing listing(axo_file::ConcatPath(dir, listing::FilenameFromId(item.ConstructDestinationName())));
      listing.data = RestoreData(item);
      listing.data.SetRestoreFilesMode();
      listing.data.DropWarnings();
      listing.data.set("state", "downloading");
      listing.Save();

      const auto now = GetBackupListXml(!run.build.machines, OwnerOf(item));
      const std::string files = dir + "/files";
      const auto chain = archives.Of(item);
      const auto gaps = Unpack(chain, files);
      if (item.type() == "files") LeaveOutLive(files, gaps, axo_file::GoodPath(file), listing.data);
      Notes notes;
      for (const auto& part : item.parts()) found |= PutBackFile(part, now, files, gaps, file, notes);
      Tell(notes, chain, listing.data);
      if (!found) throw EBackup("no_data_found", file);
      listing.data.set("state", "done");
      listing.Save();
    }
    if (!found) throw EBackup("no_data_found", run["data"]);
    Finish(run, dir);
    if (!run.build.machines && run["data"].starts_with("files") && (file == "/" || file == "/etc")) SetUpServices();
  } catch (const std::exception&) {
    LeaveBanner("restore_error_" + run["backup"], run["initiator"]);
    throw;
  }
  new axo_job::RemoveFile(dir);
}

}  // namespace backup_runner
