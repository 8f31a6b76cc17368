#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axotypes.h>

#include <memory>
#include <string>
#include <vector>

/// The notes of unfinished.h as they lie in var/unfinished: a file for each unit of work, and in it a line for each
/// note, "KIND KEY NAME=VALUE ...", every word URL-encoded.
namespace tvo_api::unfinished {

struct Note {
  std::string kind, key;
  StringMap facts;

  std::string Line() const;
};

/// The file of work that is going on. It stays locked for so long, and goes with the object.
class NoteFile {
 public:
  NoteFile();
  ~NoteFile();
  NoteFile(const NoteFile&) = delete;
  NoteFile& operator=(const NoteFile&) = delete;

  /// Throws axo_file::Fail; the file is then as it was.
  void Add(const Note& note);
  /// Takes all notes back, which needs no room on the disk.
  void Clear();
  /// From now on the file has only these of its notes, and outlasts the object. That needs no room either.
  void Leave(const std::vector<Note>& notes);

 private:
  const std::string path_;
  axo_file::Lock lock_;
  std::int64_t size_ = 0;
  bool left_ = false;
};

/// A note for work that outlasts its request, such as a reload that waits for more changes: it stays until the last
/// copy of the result is gone. Where it can't be written that is logged, and the work goes on without.
std::shared_ptr<NoteFile> NoteOwed(const std::string& kind, const std::string& key);

/// A file whose process is gone.
struct LeftFile {
  std::string path;
  std::vector<Note> notes;  // oldest first, each object once
};
/// Oldest first.
std::vector<LeftFile> ReadLeftFiles();
/// Leaves only its `notes` in the file, and no file without any.
void Store(const LeftFile& file);

}  // namespace tvo_api::unfinished
