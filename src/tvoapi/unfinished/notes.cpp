/*
 * Keeps the notes of running work on disk and reads back those of dead processes. A NoteFile makes
 * and locks its file when constructed, gains a line with each Add, and removes the file when
 * destroyed unless Leave was called. That lock is how ReadLeftFiles tells files still in use from
 * left ones, which it parses into notes. Store then writes back what a caller has kept of them.
 */
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/unfinished/notes.h>

#include <atomic>
#include <chrono>
#include <map>
#include <sstream>

namespace tvo_api::unfinished {
namespace {

axo_log::Module logger("unfinished", "core");

const char Folder[] = "var/unfinished";

// The names sort by age.
std::string NewPath() {
  static std::atomic<unsigned> count{0};
  const long long now = std::chrono::system_clock::now().time_since_epoch().count();
  // The padding to 20 digits makes the order of strings that of numbers; the counter keeps apart
  // two files made in the same tick.
  return str::Format("%s/%020lld.%u", Folder, now, count++);
}

std::string NextWord(std::string& line, char end) {
  return str::url::Decode(str::GetWord(line, end));
}

// A line without its end was never finished, so nothing was changed after it.
std::vector<Note> Parse(const std::string& text) {
  std::vector<Note> notes;
  std::map<std::pair<std::string, std::string>, size_t> places;
  std::istringstream lines(text);
  // getline meets the end of the text only on a line without its newline, so "a\nb" yields just
  // "a".
  for (std::string line; std::getline(lines, line) && !lines.eof();) {
    const std::string kind = NextWord(line, ' '), key = NextWord(line, ' ');
    // A repeated object keeps its first place in the order; later lines only add facts, and a
    // fact's first value stays.
    const auto [place, is_new] = places.try_emplace({kind, key}, notes.size());
    if (is_new) notes.push_back({kind, key, {}});
    while (!line.empty()) {
      // The name has to come off the line before its value, hence a statement of its own.
      const std::string name = NextWord(line, '=');
      notes[place->second].facts.try_emplace(name, NextWord(line, ' '));
    }
  }
  return notes;
}

}  // namespace

std::string Note::Line() const {
  std::string line = str::url::Encode(kind) + " " + str::url::Encode(key);
  for (const auto& [name, value] : facts) line += " " + str::url::Encode(name) + "=" + str::url::Encode(value);
  return line + "\n";
}

NoteFile::NoteFile() : path_(NewPath()) {
  const axo_file::Attrs secret(0700);
  axo_file::MkDir(Folder, &secret);
  lock_.DoLock(path_, true);
  fcntl(lock_.GetResHandle(), F_SETFD, FD_CLOEXEC);  // a program that outlives us must not hold the lock
}

NoteFile::~NoteFile() {
  // This runs before lock_ is destroyed, so the name goes while the file is still locked and no
  // reader takes it for a left one.
  if (!left_) unlink(path_.c_str());
}

void NoteFile::Add(const Note& note) {
  const std::string line = note.Line();
  const ResHandle file = lock_.GetResHandle();
  if (lseek(file, size_, SEEK_SET) != size_ || !axo_file::raw::WriteAll(file, line))
    throw axo_file::raw::Failed("write", path_);  // what came of the line has no end, and the next one covers it
  // Moves on only after a whole line is written, so size_ is always the end of the last good one.
  size_ += std::ssize(line);
}

void NoteFile::Clear() {
  axo_file::Truncate(path_, 0);
  size_ = 0;
}

void NoteFile::Leave(const std::vector<Note>& notes) {
  left_ = true;
  size_ = 0;  // over the old text
  for (const Note& note : notes) Add(note);
  axo_file::Truncate(path_, size_);
}

std::shared_ptr<NoteFile> NoteOwed(const std::string& kind, const std::string& key) {
  try {
    const auto file = std::make_shared<NoteFile>();
    file->Add({kind, key, {}});
    return file;
  } catch (const axo_file::Fail& error) {
    AXO_LOG(logger, WARNING, "No note of %s '%s': %s", kind.c_str(), key.c_str(), error.what());
    return nullptr;
  }
}

std::vector<LeftFile> ReadLeftFiles() {
  // A directory is read in no set order; the set sorts the paths, and so the files by age.
  StringSet paths;
  for (axo_file::Dir dir(Folder, axo_file::IgnoreMissed); dir.Read();)
    if (!dir.HasPrefix(".")) paths.insert(dir.FullName());
  std::vector<LeftFile> files;
  for (const auto& path : paths) {
    axo_file::Lock lock;
    if (!lock.TryLock(path, true)) continue;
    const std::string text = lock.Read();
    if (text.empty())
      unlink(path.c_str());  // it had just gone, and the lock has made it anew
    else
      files.push_back({path, Parse(text)});
  }
  return files;
}

void Store(const LeftFile& file) {
  std::string text;
  for (const Note& note : file.notes) text += note.Line();
  text.empty() ? axo_file::RemoveFile(file.path) : axo_file::Replace(file.path, text);
}

}  // namespace tvo_api::unfinished
