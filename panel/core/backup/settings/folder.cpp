#include "folder.h"

#include <backup_common/kit/side_files.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotask.h>
#include <storage/doubt.h>
#include <storage/storage_mark.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>
#include <mutex>

namespace backup2 {
namespace {

axo_log::Module logger("main", "panvera");

const std::string Lists = "var/backup/panvera", Param = "server";
/// The id of a folder that isn't used until its note is back, or the settings are saved again.
const std::string Lost = "none";
constexpr char IdFile[] = "etc/panvera_backup2.server";
constexpr char Gone[] = "backup2_folder_lost", Taken[] = "backup2_folder_taken", Open[] = "backup2_folder_open";

/// Another server may begin its night in the same second.
constexpr unsigned long Together = 5000;

/// Tells a server from its copies: whoever copies one gives it another of these. Some containers have none that they may
/// read.
std::string Machine() {
  std::string machine;
  for (const std::string path : {"/sys/class/dmi/id/product_uuid", "/etc/machine-id"})
    if (const std::string id = str::Trim(axo_file::ReadE(path)); !id.empty()) machine += "\n" + id;
  return machine;
}

/// The storage knows the id as soon as it is written there, whatever becomes of this request: it isn't a part of it.
ServerMark ThisServer() {
  const std::string machine = Machine();
  static std::mutex alone;
  const std::lock_guard section(alone);
  const std::string known = axo_file::ReadAny(IdFile), id = str::CGetWord(known, '\n');
  if (!id.empty() && known == id + machine) return {id, axo_net::GetHostName()};
  const std::string fresh = str::hex::Encode(str::Random(16));
  axo_file::Replace(IdFile, fresh + machine);
  return {fresh, axo_net::GetHostName()};
}

/// Storages of older versions have no note yet. An empty folder may be that of a missing disk.
bool MayBegin(Storage& storage) {
  StringVector known;
  GetInfoFiles(known, Lists, true, "", "");
  StringList names;
  if (!known.empty()) storage.List(names, "");
  return known.empty() || !names.empty();
}

enum class Made { Nowhere, Here, Elsewhere };

/// Where the backups in a folder without a note were made. Each server saves its own files, so a folder of this one's
/// has days that are known here.
Made WhereMade(Storage& storage) {
  StringList names, days;
  storage.List(names, "");
  if (std::ranges::find(names, "root") == names.end()) return Made::Nowhere;
  storage.List(days, "root");
  StringVector known;
  GetInfoFiles(known, Lists, true, "root", "");
  const bool is_ours = std::ranges::any_of(known, [&](const std::string& file) {
    return std::ranges::find(days, axo_file::Name(axo_file::SplitPath(file).first)) != days.end();
  });
  return is_ours ? Made::Here : Made::Elsewhere;
}

/// Whether customers' programs can read all backups there.
bool IsOpen(const BackupToken& token) {
  return token.IsLocal() && !token.IsEncrypted() && IsOpenToAll(axo_file::ConcatPath(token.GetParam("path"), MarkFile));
}

/// Goes on in a folder of this server's own below another one's.
BackupToken MoveBelow(const BackupToken& token, const ServerMark& us) {
  BackupToken below = token;
  const std::string folder = axo_file::ConcatPath(token.GetParam("path"), std::string(ServersOwn) + "-" + us.name);
  below.SetParam("path", folder).SetParam(Param, us.id);
  StoragePtr storage = GetStorage(below);
  storage->MkDir("");
  if (const std::string id = ReadMark(*storage).id; !id.empty() && id != us.id) {  // a namesake's
    below.SetParam("path", folder + "-" + us.id.substr(0, 8));
    storage = GetStorage(below);
  }
  WriteMark(*storage, us);
  return below;
}

/// False when the folder doesn't tell whose it is.
bool CheckFolder(const BackupToken& token) {
  const ServerMark us = ThisServer();
  const StoragePtr storage = GetStorage(token);
  ServerMark mark = ReadMark(*storage);
  // Many buckets have a rule that deletes all files of a certain age, and the note is the oldest.
  const auto may_write = [&] {
    return token.GetParam(Param).empty() ? MayBegin(*storage) : WhereMade(*storage) == Made::Here;
  };
  if (mark.id.empty() && may_write()) {
    WriteMark(*storage, us);
    axo_proc::Sleep(Together);
    mark = ReadMark(*storage);
  }
  BackupToken next = token;
  if (mark.id.empty()) {
    next.SetParam(Param, Lost);
    tvo_api::RegisterProblem(Gone, "storage", tvo_api::ProblemError, 0).Post();
  } else if (mark.id == us.id) {
    next.SetParam(Param, us.id);
    tvo_api::DeleteProblem(Gone, "storage");
  } else {
    next = MoveBelow(token, us);
    ForgetLists(Lists);
    tvo_api::DeleteProblem(Gone, "storage");
    tvo_api::RegisterProblem(Taken, "storage", tvo_api::ProblemWarning, 0)
        .add_param("server", mark.name)
        .add_param("folder", next.GetParam("path"))
        .Post();
  }
  if (next.Str() != token.Str()) axo_cf::SetParam("BackupToken", next.Str());
  if (IsOpen(next))
    tvo_api::RegisterProblem(Open, "storage", tvo_api::ProblemError, 0)
        .add_param("folder", next.GetParam("path"))
        .Post();
  else
    tvo_api::DeleteProblem(Open, "storage");
  return !mark.id.empty();
}

class ActionCheckFolder : public tvo_api::Action {
 public:
  ActionCheckFolder() : Action("backup2.storage", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session& ses) const override {
    const BackupToken token(axo_cf::GetParam("BackupToken"));
    if (token && !CheckFolder(token)) ses.NewNode("lost", "on");
  }
};

}  // namespace

void ClaimFolder(const tvo_api::Session& ses, BackupToken& token) {
  const ServerMark us = ThisServer();
  const StoragePtr storage = GetStorage(token);
  const ServerMark mark = ReadMark(*storage);
  if (!ses.Checked("take_over") && mark.id != us.id) {
    if (!mark.id.empty()) throw axo_err::Value("take_over", mark.name);
    if (WhereMade(*storage) == Made::Elsewhere) throw axo_err::Error("backup2", "take_over");
  }
  WriteMark(*storage, us);
  if (IsOpen(token)) throw axo_err::Error("backup2", "open_folder", token.GetParam("path"));
  token.SetParam(Param, us.id);
  for (const char* problem : {Gone, Taken, Open}) tvo_api::DeleteProblem(problem, "storage");
}

void KeepClaim(const BackupToken& old, BackupToken& token) {
  const std::string id = old.GetParam(Param);
  token.SetParam(Param, id == Lost ? ThisServer().id : id);
}

void ForgetLists(const std::string& folder) {
  StringVector entries;
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (dir.name()[0] != '.' && dir.name() != "undo") entries.push_back(dir.FullName());
  for (const auto& entry : entries) new axo_job::RemoveFile(entry);
}

void AddStorageCheck() {
  new ActionCheckFolder;
  // A copy of a server, such as one for tests, would delete what the first one has stored until its first night.
  const std::string known = axo_file::ReadAny(IdFile);
  if (known.empty() || known == str::CGetWord(known, '\n') + Machine()) return;
  axo_task::LongTask task("sbin/axoctl", "backup2.storage", "backup2");
  task.SetParams({"-m", "panvera", "backup2.storage"}).Start(axo_task::AtCommit | axo_task::Reenter);
}

}  // namespace backup2
