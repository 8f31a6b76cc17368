#include <dirent.h>
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotask.h>
#include <limits.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/staging.h>
#include <tvocommonbase/datapass/tables.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <cctype>

namespace datapass {
namespace {

using axo_file::safe::Folder;
using staging::Enter;
using Params = EventProcessDatapass::DatapassParams;
using UserPtr = std::shared_ptr<tvo_db::User>;

/// Empty when there is none that can be trusted.
Folder OpenSecure(const UserPtr& user) {
  return user->HomeExists() ? staging::OpenSecure(staging::Above(user->Home)) : Folder();
}

/// Names below the home and nothing else. The task's arguments travel as lines.
std::string Checked(const std::string& relpath) {
  const std::string good = axo_file::GoodPath(relpath), framed = "/" + good + "/";
  for (const char* bad : {"//", "/./", "/../", "\n"})
    if (framed.find(bad) != std::string::npos) throw axo_err::Error("pass_value", "relpath", relpath);
  return good;
}

/// A folder in the old home that its owner is kept out of.
struct ShutFolder {
  int mode;            // the former one
  std::int64_t since;  // nanoseconds: when it was shut. Its own time moves on with whatever happens to it
};
using ShutFolders = std::map<std::string, ShutFolder>;

/// What the thread's request has done: the paths that it has brought into the new home, and the folders that it has
/// shut in the old one.
struct Handled {
  StringSet moved;
  ShutFolders shut;

  static Handled& Current() {
    thread_local std::optional<Handled> handled;
    if (!handled) {
      handled.emplace();
      axo_job::AfterAllJobs([] { handled.reset(); });
    }
    return *handled;
  }
};

bool LiesInAny(const std::string& path, const StringSet& roots) {
  return std::ranges::any_of(roots, [&path](const std::string& root) { return IsWithin(path, root); });
}

/// Whether the place of `path`, in its parent folder, holds nothing of the new owner's own.
bool IsFree(const Folder& parent, const std::string& path) {
  const StringSet& moved = Handled::Current().moved;
  if (parent.Info(axo_file::Name(path)).IsMissed() || LiesInAny(path, moved)) return true;
  const Folder folder = Enter(parent, axo_file::Name(path));
  if (!folder) return false;
  for (auto entry = folder.GetDir(); entry.Read();) {
    const std::string below = path + "/" + entry.name();
    const bool on_the_way = std::ranges::any_of(moved, [&below](const auto& root) { return IsWithin(root, below); });
    if (!on_the_way || !IsFree(folder, below)) return false;
  }
  return true;
}

PassError PathTaken(const std::string& relpath) {
  return PassError("longtask_new_relpath_exists").SetErrorMsgParam("relpath", relpath);
}

void RefuseTaken(Folder folder, const std::string& relpath) {
  for (std::string rest = relpath; rest.find('/') != std::string::npos;) {
    const std::string name = str::GetWord(rest, '/');
    if (folder.Info(name).IsMissed()) return;
    folder = Enter(folder, name);
    if (!folder) throw PathTaken(relpath);
  }
  if (!IsFree(folder, relpath)) throw PathTaken(relpath);
}

/// The folder at that path; empty when a link, a file or nothing stands there.
Folder FolderAt(Folder folder, std::string relpath) {
  while (folder && !relpath.empty()) folder = Enter(folder, str::GetWord(relpath, '/'));
  return folder;
}
Folder FolderAt(const UserPtr& user, const std::string& relpath) {
  return FolderAt(user->GetHome(), relpath);
}

void Shut(const Folder& folder) {
  if (folder) axo_file::Attrs(0).Set(folder.fd());
}

/// Its owner may have put another folder in the place: one that nobody has shut stays as it is.
void Open(const Folder& folder, int mode) {
  if (folder && folder.Info().GetAttrs().mode() == 0) axo_file::Attrs(mode).Set(folder.fd());
}

/// Nanoseconds.
std::int64_t ChangeTime(const Folder& folder) {
  struct stat status {};
  if (folder) fstat(folder.fd(), &status);
  return status.st_ctim.tv_sec * std::int64_t{1'000'000'000} + status.st_ctim.tv_nsec;
}

/// Keeps all but root out of the original from now on, so that the copy can become the same. What programs want to
/// write there fails, and they say so or try again.
struct ShutOriginal : axo_job::SafeJob {
  ShutOriginal(Folder folder, int mode) : folder(std::move(folder)), mode(mode) { Shut(this->folder); }
  void onRollback() override { Open(folder, mode); }

  const Folder folder;
  const int mode;
};

/// Lets the new owner into his files. A mail server may know the new place before the commit, and what it brought there
/// would go with a rollback.
struct OpenCopy : axo_job::SafeJob {
  OpenCopy(Folder folder, int mode) : folder(std::move(folder)), mode(mode) {}
  void onCommit() override { Open(folder, mode); }

  const Folder folder;
  const int mode;
};

/// Of a folder that was handed over: its set-id bits would be rights of the new owner's.
int HandedMode(int mode) {
  return mode & 01777;
}

void MoveIn(const UserPtr& user, const std::string& pass, const std::string& relpath, int mode) {
  const Folder secure = OpenSecure(user);
  if (!secure) {
    AXO_LOG(logger, WARNING, "secure datapass '%s' does not exists", GetSecureDatapass(user).c_str());
    throw PassError("longtask_no_secure_datapass");
  }
  Folder source = Enter(secure, pass), target = user->GetHome();
  if (!source) {
    AXO_LOG(logger, WARNING, "secure datapass cant create Folder obj from '%s'", pass.c_str());
    throw PassError("longtask_no_secure_datapass");
  }
  RefuseTaken(target, relpath);
  std::string name = relpath;
  JobCreateOddDir(source, target, name);
  if (source.Info(name).IsMissed()) throw PassError("longtask_no_secure_datapass");
  Shut(Enter(source, name));
  // Into a free place the move is one rename; onto a folder it would go file by file.
  if (!target.Info(name).IsMissed()) new axo_job::safe::RemoveFile(target, name);
  new axo_job::safe::MoveFile(source, name, target, name);
  new axo_job::safe::RemoveFile(secure, pass);
  new OpenCopy(Enter(target, name), HandedMode(mode));
  Handled::Current().moved.insert(relpath);
}

/// Whether a process has a file open for writing in that folder or below.
bool IsWrittenTo(const std::string& folder) {
  const std::string below = folder + "/";
  for (axo_file::Dir processes("/proc"); processes.Read();) {
    const std::string process = processes.FullName();
    DIR* const files = std::isdigit(processes.name()[0]) ? opendir((process + "/fd").c_str()) : nullptr;
    if (!files) continue;
    for (axo_file::raw::Entries entries(files); const char* fd = entries.Next();) {
      char path[PATH_MAX];
      const ssize_t size = readlinkat(entries.fd(), fd, path, sizeof path);
      struct stat link;  // its own mode tells how the file was opened
      if (size > 0 && std::string_view(path, size).starts_with(below) &&
          !fstatat(entries.fd(), fd, &link, AT_SYMLINK_NOFOLLOW) && (link.st_mode & S_IWUSR))
        return true;
    }
  }
  return false;
}

/// Why sbin/datapass_mv has failed, by what it has printed.
PassResult ReadFailure(const std::string& type, const std::string& output) {
  PassResult failure(type, PassResultState::Fail);
  for (std::string& line : str::Split<StringVector>(output, "\n")) {
    if (line.starts_with(staging::ErrorMsg)) failure.SetErrorMsg(line.substr(std::size(staging::ErrorMsg) - 1));
    if (!line.starts_with(staging::ErrorParam)) continue;
    line.erase(0, std::size(staging::ErrorParam) - 1);
    const std::string param = str::GetWord(line, '=');
    failure.SetErrorMsgParam(param, line);
  }
  return failure;
}

/// The folders that a committed queue has shut, as NoteShutFolders has written them.
ShutFolders ReadShutFolders(const std::string& queue) {
  ShutFolders folders;
  for (std::string lines = tvo_db::GetTextProp(CommitMark(queue)); !lines.empty();) {
    std::string path = str::GetWord(lines, '\n');
    const std::string mode = str::GetWord(path, ' '), since = str::GetWord(path, ' ');
    folders[path] = {static_cast<int>(str::Int(mode)), str::Int64(since)};
  }
  return folders;
}

// Before the name of a pass's folder: the fact of a commit's note that tells the path, behind the mode of the folder
// there.
const std::string FilesFact = "files.";

}  // namespace

std::string GetSecureDatapass(const UserPtr& user) {
  axo_err::Assert(user && !user->Eof(), "Try to get secure datapass path by dummy user cursor");
  return axo_file::ConcatPath(axo_file::SplitPath(axo_file::GoodPath(user->Home)).first + "/", staging::SecureName);
}

std::string GetQueuePathPart(const Params& params) {
  return staging::PassName(params.queue, params.action);
}

void JobCreateOddDir(Folder& source, Folder& target, std::string& relpath) {
  AXO_DEBUG(logger, "JobCreateOddDir: to check: '%s'", relpath.c_str());
  const std::string whole = relpath;
  while (relpath.find('/') != std::string::npos) {
    const std::string name = str::GetWord(relpath, '/');
    source = Enter(source, name);
    if (!source) {
      AXO_LOG(logger, WARNING, "Rel folder '%s'. Cant create Folder obj from '%s'", relpath.c_str(), name.c_str());
      throw PassError("longtask_no_secure_datapass");
    }
    if (target.Info(name).IsMissed()) new axo_job::safe::CreateDir(target, name, source.Info().GetAttrs());
    target = Enter(target, name);
    if (!target) throw PathTaken(whole);
  }
}

std::string EventProcessDatapass::GetDefaultLongtaskId(const Params& params) const {
  return "datapass-" + params.queue + "-" + params.action + "-" + params.trynum;
}

StringVector EventProcessDatapass::CopierParams(const Params& params, const std::string& relpath,
                                                const StringVector& step) const {
  const UserPtr from = tvo_db::UserByName(params.old_owner), to = tvo_db::UserByName(params.new_owner);
  StringVector line{"panvera", GetDefaultLongtaskId(params), from->Name, to->Name, from->Home, to->Home, relpath};
  line.insert(line.end(), step.begin(), step.end());
  if (HasClosedFolders()) line.push_back("apart");
  return line;
}

void EventProcessDatapass::CreateDefaultLongtask(const Params& params, const std::string& relpath) const {
  const UserPtr to = tvo_db::UserByName(params.new_owner);
  const std::string path = Checked(relpath);
  RefuseTaken(to->GetHome(), path);
  // Should the task be lost with the panel, no older copy must pass for its work.
  if (const Folder secure = OpenSecure(to)) secure.Remove(GetQueuePathPart(params), true);
  axo_proc::Sleep(100);
  axo_task::LongTask(GetDefaultLongtaskName(), GetDefaultLongtaskId(params), GetDefaultLongtaskQueue())
      .SetParams(CopierParams(params, path, {}))
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

PassResult EventProcessDatapass::CheckDefaultLongtask(const Params& params) const {
  const std::string name = GetDefaultLongtaskName(), id = GetDefaultLongtaskId(params);
  if (axo_task::IsRuning(name, id, GetDefaultLongtaskQueue())) return {type_, PassResultState::Running};
  auto info = axo_task::GetInfo(name, id, GetDefaultLongtaskQueue());
  if (info["status"] == "OK") {  // as for a task that never ran
    const Folder secure = OpenSecure(tvo_db::UserByName(params.new_owner));
    if (secure && Enter(secure, GetQueuePathPart(params))) return {type_, PassResultState::Done};
    return PassResult(type_, PassResultState::Fail).SetErrorMsg("longtask_no_secure_datapass");
  }

  return ReadFailure(type_, info["status"] == "ERR" ? info["result"] : "");
}

PassResult EventProcessDatapass::RunCopier(const Params& params, const std::string& relpath,
                                           const StringVector& step) const {
  StringVector line = CopierParams(params, Checked(relpath), step);
  line.insert(line.begin(), GetDefaultLongtaskName());
  axo_proc::Execute copier(line, axo_proc::Execute::OutPipe);
  const std::string output = copier.Str();
  if (copier.Result() != 0) {
    const PassResult failure = ReadFailure(type_, output);
    throw PassError(failure.GetError()).SetErrorMsgParams(failure.GetErrorParams());
  }
  PassResult result(type_, PassResultState::Done);
  if (output.starts_with(staging::LeftLinks))
    result.SetDescrMsg("left_links")
        .SetDescrParam("links", str::Trim(output.substr(std::size(staging::LeftLinks) - 1)));
  return result;
}

PassResult EventProcessDatapass::ShutOld(const Params& params, const std::string& relpath) const {
  const std::string path = Checked(relpath);
  if (const Folder folder = FolderAt(tvo_db::UserByName(params.old_owner), path)) {
    const auto [known, is_new] = Handled::Current().shut.try_emplace(path, folder.Info().GetAttrs().mode(), 0);
    const int mode = known->second.mode;  // two sites can have one folder
    tvo_api::NoteUnfinished(CommitNote, params.queue,
                            {{FilesFact + GetQueuePathPart(params), str::Str(mode) + " " + path}});
    if (is_new) {
      const ResHandle quiet = HoldChanges(params);
      new ShutOriginal(folder, mode);
      known->second.since = ChangeTime(folder);
    }
  }
  const PassResult renewed = RunCopier(params, path, {"renew"});
  const Folder secure = OpenSecure(tvo_db::UserByName(params.new_owner));
  if (const Folder copy = FolderAt(secure, GetQueuePathPart(params) + "/" + path)) OnCopied(params, path, copy);
  return renewed;
}

PassResult EventProcessDatapass::DefaultLongtaskBringLate(const Params& params, const std::string& relpath) const {
  constexpr int patience = 300;  // seconds: an upload may be under way, but some programs never close their log
  const Folder old = FolderAt(tvo_db::UserByName(params.old_owner), Checked(relpath));
  if (old && SecondsSinceCommit(params.queue) < patience && IsWrittenTo(old.RealName()))
    return {type_, PassResultState::Running};
  const ShutFolders shut = ReadShutFolders(params.queue);
  const auto known = shut.find(Checked(relpath));  // none in a transfer that an older panel has committed
  return RunCopier(params, relpath, {"late", str::Str(known == shut.end() ? ChangeTime(old) : known->second.since)});
}

void EventProcessDatapass::KillDefaultLongtask(const Params& params) const {
  const std::string name = GetDefaultLongtaskName(), id = GetDefaultLongtaskId(params);
  if (axo_task::IsRuning(name, id, GetDefaultLongtaskQueue())) axo_task::Kill(name, id, GetDefaultLongtaskQueue(), 3);
}

void EventProcessDatapass::DefaultLongtaskCommitMove(const Params& params, const std::string& relpath) const {
  const std::string path = Checked(relpath);
  MoveIn(tvo_db::UserByName(params.new_owner), GetQueuePathPart(params), path, Handled::Current().shut[path].mode);
}

void EventProcessDatapass::DefaultLongtaskCommitRemoveOld(const Params& params, const std::string& relpath) const {
  const auto [above, name] = axo_file::SplitPath(Checked(relpath));
  const Folder folder = FolderAt(tvo_db::UserByName(params.old_owner), above);
  if (!folder) return;  // it went with another path of this transfer
  tvo_api::NoteUnfinished(CommitNote, params.queue);
  new axo_job::safe::RemoveFile(folder, name);
}

PassResult EventProcessDatapass::DefaultLongtaskRollback(const Params& params) const {
  if (const Folder secure = OpenSecure(tvo_db::UserByName(params.new_owner))) {
    const std::string pass = GetQueuePathPart(params);
    tvo_api::NoteUnfinished(CommitNote, params.queue);  // with a note, what is set aside survives no kill
    for (const auto& name : {pass, staging::DraftName(pass)}) new axo_job::safe::RemoveFile(secure, name);
  }
  return {type_, PassResultState::Done};
}

// The database commits a moment before the jobs are made final. A kill in between has the rows at the new owner and the
// files put back, which shows in a pass's folder that is still there.
void RepairFiles(const std::string& queue, const StringMap& facts) {
  const auto row = GetPassCache()->Get<DataPassQueueTable>();
  if (!row->Find(queue)) return;
  const bool committed = IsCommitted(queue);
  const UserPtr owner = tvo_db::UserByName(committed ? row->NewOwner : row->OldOwner);
  const Folder secure = committed ? OpenSecure(owner) : Folder();
  for (auto [fact, relpath] : facts) {
    if (!fact.starts_with(FilesFact)) continue;
    const std::string pass = fact.substr(FilesFact.size());
    const int mode = static_cast<int>(str::Int(str::GetWord(relpath, ' ')));
    if (secure && Enter(secure, pass)) {
      tvo_api::NoteUnfinished(CommitNote, queue);
      MoveIn(owner, pass, relpath, mode);
    } else {
      Open(FolderAt(owner, relpath), committed ? HandedMode(mode) : mode);
    }
  }
}

void NoteShutFolders(const std::string& queue) {
  std::string folders;
  for (const auto& [path, folder] : Handled::Current().shut)
    folders += str::Str(folder.mode) + " " + str::Str(folder.since) + " " + path + "\n";
  tvo_db::SetTextProp(CommitMark(queue), folders);
}

void OpenShutFolders(const std::string& queue, const std::string& old_owner) {
  try {
    const UserPtr owner = tvo_db::UserByName(old_owner);
    for (const auto& [path, folder] : ReadShutFolders(queue)) Open(FolderAt(owner, path), folder.mode);
  } catch (const axo_err::Error& error) {  // he may have put something else in the place of his home
    AXO_LOG(logger, WARNING, "Folders of '%s' stay shut: %s", old_owner.c_str(), error.what());
  }
}

std::string FolderOfProgram(const UserPtr& owner, const std::string& docroot) {
  const std::string home = axo_file::GoodPath(owner->Home);
  std::string folder = axo_file::GoodPath(docroot);
  // Tools such as Deployer make "current" a link to the newest release, which lies beside it.
  for (const StringSet& names : {StringSet{"pub", "public", "web", "webroot"}, StringSet{"current"}}) {
    const auto [above, name] = axo_file::SplitPath(folder);
    // Directly in the home, or where new sites are made, other things lie around it.
    if (names.contains(name) && above.starts_with(home + "/") && above != home + "/www") folder = above;
  }
  return folder;
}

std::string FindSiteWithin(const UserPtr& owner, const std::string& path, const StringSet& others) {
  const std::string folder = axo_file::GoodPath(path), real = axo_file::RealPath(path);
  for (auto row = tvo_db::GetCache()->Query("SELECT name, docroot FROM webdomain WHERE users=?", owner->Id);
       !row->Eof(); row->Next()) {
    const std::string name = row->AsString(0), root = row->AsString(1);
    // A link leads many a second name to the first one's pages.
    const bool inside = IsWithin(axo_file::GoodPath(root), folder) || IsWithin(axo_file::RealPath(root), real);
    if (inside && !others.contains(name)) return name;
  }
  return {};
}

SizeDescr GetSize(const std::string& owner, const std::string& path) {
  axo_proc::Execute program({"sbin/panvera_getsize", "-d", owner, path}, axo_proc::Execute::OutPipe);
  std::string output = program.Str();
  if (program.Result() != 0) throw axo_err::Error("datapass", "getsize", path).add_param("err", output);
  const auto whole = str::Int64(str::GetWord(output, '\n'));
  return {whole, str::Int64(output)};
}

}  // namespace datapass
