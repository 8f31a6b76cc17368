#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/db/cache.h>
#include <tvoapi/module.h>
#include <tvoapi/unfinished.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <vector>

// One file for each unit of work, one line for each note: "KIND KEY NAME=VALUE ...", every word URL-encoded.
namespace tvo_api {
namespace {

axo_log::Module logger("unfinished", "core");

const std::string Folder = "var/unfinished";

struct Note {
  std::string kind, key;
  StringMap facts;

  std::string Line() const {
    std::string line = str::url::Encode(kind) + " " + str::url::Encode(key);
    for (const auto& [name, value] : facts) line += " " + str::url::Encode(name) + "=" + str::url::Encode(value);
    return line + "\n";
  }
};

// Oldest first, each object once. A line without its end was never finished, so nothing was changed after it.
std::vector<Note> Parse(std::string text) {
  std::vector<Note> notes;
  while (text.find('\n') != std::string::npos) {
    std::string line = str::GetWord(text, '\n');
    const std::string kind = str::url::Decode(str::GetWord(line, ' ')), key = str::url::Decode(str::GetWord(line, ' '));
    auto note = std::ranges::find_if(notes, [&](const Note& old) { return old.kind == kind && old.key == key; });
    if (note == notes.end()) note = notes.insert(note, {kind, key, {}});
    while (!line.empty()) {
      std::string fact = str::GetWord(line, ' ');
      const std::string name = str::url::Decode(str::GetWord(fact, '='));
      note->facts[name] = str::url::Decode(fact);
    }
  }
  return notes;
}

// The names sort by age.
std::string NewFile() {
  static std::atomic<unsigned> count{0};
  const long long now = std::chrono::system_clock::now().time_since_epoch().count();
  const std::string path = str::Format("%s/%020lld.%u", Folder.c_str(), now, count++);
  const axo_file::Attrs secret(0700);
  axo_file::MkDir(Folder, &secret);
  axo_file::Create(path, "");
  return path;
}

/// What the calling thread has noted since its jobs were last ended.
thread_local struct {
  std::string file;
  StringSet lines;
} noted;

std::map<std::string, Repair>& Repairs() {
  static auto* const repairs = new std::map<std::string, Repair>;
  return *repairs;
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
  try {
    repair->second(note.key, note.facts);
    Commit();
    return true;
  } catch (const std::exception& e) {
    axo_job::Rollback();
    AXO_LOG(logger, ERROR, "Failed to repair %s '%s': %s", note.kind.c_str(), note.key.c_str(), e.what());
    return false;
  }
}

void RepairFile(const std::string& path) {
  std::string left;
  for (const Note& note : Parse(axo_file::Read(path)))
    if (!PutRight(note)) left += note.Line();
  left.empty() ? axo_file::RemoveFile(path) : axo_file::Replace(path, left);
}

}  // namespace

void NoteUnfinished(const std::string& kind, const std::string& key, const StringMap& facts) {
  const std::string line = Note{kind, key, facts}.Line();
  if (noted.lines.contains(line)) return;
  if (noted.file.empty()) {
    noted.file = NewFile();
    axo_job::AfterAllJobs([] { axo_file::RemoveFile(std::exchange(noted, {}).file); });
  }
  axo_file::Append(noted.file, line);
  noted.lines.insert(line);
}

void OnUnfinished(const std::string& kind, Repair repair) {
  Repairs()[kind] = std::move(repair);
  _RegisterComponent(std::shared_ptr<void>(nullptr, [kind](void*) { Repairs().erase(kind); }));
}

void RepairUnfinished() {
  StringSet files;
  for (axo_file::Dir dir(Folder, axo_file::IgnoreMissed); dir.Read();)
    if (!dir.HasPrefix(".") && dir.FullName() != noted.file) files.insert(dir.FullName());
  if (files.empty()) return;
  Commit();  // a repair that fails must not take the modules' own work with it
  for (const auto& path : files) {
    try {
      RepairFile(path);
    } catch (const axo_file::Fail& error) {
      AXO_LOG(logger, ERROR, "The notes in '%s' stay: %s", path.c_str(), error.what());
    }
  }
}

}  // namespace tvo_api
