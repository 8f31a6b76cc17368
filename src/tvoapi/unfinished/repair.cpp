#include <libaxo/axojob.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axojob/moves.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/db/cache.h>
#include <signal.h>
#include <tvoapi/module.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished/notes.h>
#include <tvoapi/unfinished_later.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <ranges>

namespace tvo_api {
namespace {

using unfinished::LeftFile;
using unfinished::Note;

axo_log::Module logger("unfinished", "core");

// The notes that no module writes.
const char Programs[] = ".programs";    // the process group of the panel, and so of the programs that it runs
const char Moved[] = ".moved";          // a step of a file job
const char Committed[] = ".committed";  // the jobs are being made final

bool IsOwn(const Note& note) {
  return note.kind.starts_with('.');
}

// The numbers of processes mean nothing after the server has started anew.
const std::string& Boot() {
  static const std::string id = str::Trim(axo_file::ReadE("/proc/sys/kernel/random/boot_id"));
  return id;
}

// ---- While the panel works

/// What a thread has noted since its jobs were last ended.
class Work {
 public:
  static Work& Current() {
    thread_local std::unique_ptr<Work> work;
    if (!work) {
      work = std::make_unique<Work>();
      axo_job::BeforeCommit([] { work->Seal(); });
      axo_job::WatchMoves([](const axo_job::Move& move) { work->AddMove(move); });
      axo_job::AfterAllJobs([] {
        // Behind all that is deleted at leisure: a kill is not to leave half of it.
        axo_job::AtLeisure([ended = std::shared_ptr(std::move(work))] { ended->LeaveKept(); });
      });
    }
    return *work;
  }

  Work() { file_.Add({Programs, str::Str(getpgrp()), {{"boot", Boot()}}}); }

  void Add(const Note& note) {
    std::string line = note.Line();
    if (lines_.contains(line)) return;
    file_.Add(note);
    lines_.insert(std::move(line));
    notes_.push_back(note);
  }

  void Keep(const StringSet& kinds) { kept_.insert(kinds.begin(), kinds.end()); }

 private:
  void LeaveKept() {
    std::erase_if(notes_, [this](const Note& note) { return !kept_.contains(note.kind); });
    if (!notes_.empty()) file_.Leave(notes_);
  }

  void Seal() {
    try {
      file_.Add({Committed, "", {}});
    } catch (const axo_file::Fail&) {
      file_.Clear();  // better no repair than a folder put back that is half deleted
    }
  }

  // A full disk must not keep a job from making room.
  void AddMove(const axo_job::Move& move) {
    const StringMap facts = {
        {"from", move.from}, {"to", move.to}, {"inode", std::to_string(move.inode)}, {"aside", move.aside ? "on" : ""}};
    try {
      file_.Add({Moved, std::to_string(++moves_), facts});
    } catch (const axo_file::Fail& error) {
      AXO_LOG(logger, WARNING, "No note of the move of '%s': %s", move.from.c_str(), error.what());
    }
  }

  unfinished::NoteFile file_;
  StringSet lines_;
  std::vector<Note> notes_;
  StringSet kept_;  // the kinds that outlast the work
  unsigned moves_ = 0;
};

// ---- At the next start

thread_local bool repairing = false;

std::map<std::string, Repair>& Repairs() {
  static auto* const repairs = new std::map<std::string, Repair>;
  return *repairs;
}

const Note* Find(const LeftFile& file, const char* kind) {
  const auto found = std::ranges::find(file.notes, kind, &Note::kind);
  return found == file.notes.end() ? nullptr : &*found;
}

// A program that the killed panel had started runs on, and would make its change behind the repair.
void AwaitPrograms(const std::vector<LeftFile>& files) {
  constexpr time_t patience = 20;
  const time_t began = time(nullptr);
  for (const LeftFile& file : files) {
    const Note* programs = Find(file, Programs);
    const auto group = programs ? static_cast<pid_t>(str::Int(programs->key)) : 0;
    if (group <= 1 || group == getpgrp() || programs->facts != StringMap{{"boot", Boot()}}) continue;
    for (; kill(-group, 0) == 0 && time(nullptr) - began < patience; axo_proc::Sleep(20)) StartupProgress();
  }
}

// Ends the file jobs as the killed process would have.
void EndMoves(const LeftFile& file) {
  const auto end = Find(file, Committed) ? &axo_job::MakeFinal : &axo_job::TakeBack;
  for (Note note : std::views::reverse(file.notes)) {
    if (note.kind != Moved) continue;
    auto& facts = note.facts;
    try {
      end({facts["from"], facts["to"], strtoull(facts["inode"].c_str(), nullptr, 10), facts["aside"] == "on"});
    } catch (const axo_file::Fail& error) {
      AXO_LOG(logger, ERROR, "'%s' stays at '%s': %s", facts["from"].c_str(), facts["to"].c_str(), error.what());
    }
  }
}

// The panel has to start also on a full disk.
void StoreIfPossible(const LeftFile& file) {
  try {
    Store(file);
  } catch (const axo_file::Fail& error) {
    AXO_LOG(logger, ERROR, "All notes in '%s' stay: %s", file.path.c_str(), error.what());
  }
}

void Commit() {
  axo_db::CommitDatabases();
  axo_job::Commit();
}

bool PutRight(const Note& note) {
  const auto repair = Repairs().find(note.kind);
  if (repair == Repairs().end()) {
    AXO_LOG(logger, WARNING, "No module is there to repair %s '%s'", note.kind.c_str(), note.key.c_str());
    return false;
  }
  AXO_LOG(logger, INFO, "Repairing %s '%s' after an unfinished change", note.kind.c_str(), note.key.c_str());
  StartupProgress();
  std::string reason;
  try {
    repair->second(note.key, note.facts);
    Commit();
    return true;
  } catch (const std::exception& e) {
    reason = e.what();
  } catch (const axo_err::AssertError& fault) {  // the note stays, so it would end every start
    reason = fault.desc();
  }
  axo_job::Rollback();
  AXO_LOG(logger, ERROR, "Failed to repair %s '%s': %s", note.kind.c_str(), note.key.c_str(), reason.c_str());
  return false;
}

}  // namespace

void NoteUnfinished(const std::string& kind, const std::string& key, const StringMap& facts) {
  Work::Current().Add({kind, key, facts});
}

void OnUnfinished(const std::string& kind, Repair repair) {
  Repairs()[kind] = std::move(repair);
  _RegisterComponent(std::shared_ptr<void>(nullptr, [kind](void*) { Repairs().erase(kind); }));
}

void KeepUnfinished(const StringSet& kinds) {
  Work::Current().Keep(kinds);
}

void RetryUnfinished(const StringSet& kinds) {
  StringSet tried;  // a repair that commits in its middle and then fails leaves its note twice
  for (LeftFile& file : unfinished::ReadLeftFiles()) {
    std::vector<Note> left;
    for (const Note& note : file.notes) {
      repairing = kinds.contains(note.kind);
      if (repairing && !tried.insert(note.Line()).second) continue;
      // A job of the repair can fail in its commit once more, and then keeps this note.
      if (repairing) Work::Current().Add(note);
      if (!repairing || !PutRight(note)) left.push_back(note);
    }
    repairing = false;
    if (left.size() == file.notes.size()) continue;
    file.notes = std::move(left);
    StoreIfPossible(file);
  }
}

StringSet AwaitingRepair(const std::string& kind) {
  StringSet keys;
  for (const LeftFile& file : unfinished::ReadLeftFiles())
    for (const Note& note : file.notes)
      if (note.kind == kind) keys.insert(note.key);
  return keys;
}

bool IsRepairing() {
  return repairing;
}

void EndUnfinishedJobs() {
  auto files = unfinished::ReadLeftFiles();
  AwaitPrograms(files);
  for (LeftFile& file : std::views::reverse(files)) {
    EndMoves(file);
    if (std::erase_if(file.notes, IsOwn)) StoreIfPossible(file);
  }
}

void RepairUnfinished() {
  auto files = unfinished::ReadLeftFiles();
  if (files.empty()) return;
  Commit();  // a repair that fails must not take the modules' own work with it
  repairing = true;
  // An object may need another one that comes after it: a site its zone. So what has failed is tried once more.
  for (int round = 0; round < 2; ++round) {
    for (LeftFile& file : files) {
      if (round && file.notes.empty()) continue;
      std::vector<Note> left;
      for (const Note& note : file.notes)
        if (!IsOwn(note) && !PutRight(note)) left.push_back(note);
      file.notes = std::move(left);
      StoreIfPossible(file);
    }
  }
  repairing = false;
}

}  // namespace tvo_api
