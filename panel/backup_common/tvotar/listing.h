#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <ctime>
#include <istream>
#include <memory>
#include <string>
#include <string_view>

#include "pipe.h"

namespace tvotar {

/// One path of a backup.
struct Entry {
  enum Type { File, Folder, Link, Hard, Pipe, Other };  // the others are in no listing

  std::string path;  // relative, without a slash at its end
  std::string owner, group;
  unsigned mode = 0;
  Type type = Other;
  std::string target;     // of a link
  std::int64_t time = 0;  // of the last change of its content
  std::int64_t size = 0;  // of a file
  timespec changed{};     // its inode
};

/// The entry's line of a listing, without the name of its archive and without an end.
std::string Line(const Entry& entry);

/// The path of a line and the tab behind it: lines stand in the order of these.
std::string_view Key(std::string_view line);

/// Reads the next line of a listing. False at its end, and at a line that is longer than any path makes it: a small
/// file can hold one that fills the memory.
bool NextLine(std::istream& in, std::string& line);

/// The date of a listing's backup, or "custom", by its name.
std::string DateOf(const std::string& listing);

/// The folder of a path, "." when it names none.
std::string FolderOf(const std::string& path);

/// The content of a gzip file. Throws when it can't be opened.
class Unpacked {
 public:
  explicit Unpacked(const std::string& path);
  std::istream& in() { return *in_; }
  /// Whether the file was whole, after it was read to its end.
  bool IsWhole();

 private:
  axo_proc::Execute pigz_;
  std::unique_ptr<WideInput> in_;  // goes first: who has read enough doesn't wait for the rest
};

/// Compresses its input, with half the machine's processors.
axo_proc::Execute Pack();

/// Packs into a file that appears under its name when it is complete.
class PackedFile {
 public:
  explicit PackedFile(const std::string& path);
  void Write(std::string_view text) { out_->Write(text); }
  /// Throws when not all of it reached the disk. Nothing is there under the name yet.
  void Close();
  void Publish();

 private:
  std::string path_;
  std::unique_ptr<axo_file::Tmp> draft_;
  axo_proc::Execute pigz_;
  ResHandle pipe_;
  std::unique_ptr<WideOutput> out_;
};

/// This program's own standard error, for a child that tells its reasons there.
ResHandle Errors();

}  // namespace tvotar
