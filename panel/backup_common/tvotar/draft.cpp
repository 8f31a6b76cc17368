#include "draft.h"

#include <backup_common/kit/encode.h>
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axostream.h>
#include <storage/patience.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <vector>

namespace tvotar {
namespace {

ResHandle Nameless(const std::string& folder) {
  const axo_file::Tmp name(axo_file::ConcatPath(folder, ".tvotar"));
  const ResHandle file = open(name.path.c_str(), O_RDWR | O_CLOEXEC);
  if (!file) throw axo_file::raw::Failed("open", name.path);
  return file;
}

WideInput Reading(const ResHandle& file) {
  lseek(file, 0, SEEK_SET);
  return WideInput(file);
}

std::string_view Field(std::string_view line, int number) {
  for (; number; --number) line.remove_prefix(std::min(line.find('\t'), line.size() - 1) + 1);
  return line.substr(0, line.find('\t'));
}

/// No quota counts names. Beyond this, and as much again as there is, only one name of a file has its content in the
/// archive: else a customer could fill the storage, where everybody's older backups would make room for his. Servers
/// with an earlier version bring back a single name only where it has its content, so it isn't always so.
constexpr std::int64_t MostFurther = 10 << 20;

}  // namespace

/// Writes the list for tar. There a folder stands right before what lies in it, else its time and rights could not
/// stay while the archive is unpacked; in a listing "a-b" stands between "a" and "a/b".
class Draft::Names {
 public:
  Names(const ResHandle& names, const ResHandle& places) : names_(names), places_(places) {}

  void Add(std::string_view path, bool is_folder, off_t place) {
    Reach(path);
    if (is_folder) {
      waiting_.push_back({std::string(path), place});
    } else {
      Write(path, place);
    }
  }
  /// Writes the folders that don't wait for anything before this path.
  void Reach(std::string_view path) {
    while (!waiting_.empty()) {
      const auto& [folder, place] = waiting_.back();
      if (path.size() > folder.size() && path.starts_with(folder) && path[folder.size()] != '/') break;
      Write(folder, place);
      waiting_.pop_back();
    }
  }
  void Close() {
    Reach("");
    names_.Flush();
    places_.Flush();
  }

 private:
  void Write(std::string_view path, off_t place) {
    const std::string name = backup2::DecodeFileName(std::string(path));
    names_.Write({name.c_str(), name.size() + 1});
    places_.Write({reinterpret_cast<const char*>(&place), sizeof place});
  }

  WideOutput names_, places_;
  std::vector<std::pair<std::string, off_t>> waiting_;  // each begins with the one before it
};

Draft::Draft(std::istream& told, std::istream* base, const std::string& date, const std::string& folder)
    : lines_(Nameless(folder)), names_(Nameless(folder)), places_(Nameless(folder)), links_(Nameless(folder)) {
  WideOutput lines(lines_);
  Names names(names_, places_);
  std::string line, old;
  off_t place = 0;
  while (axo_stream::GetLine(told, line)) {
    if (sizes_.Read(line)) continue;
    while (base && old < line)
      if (!NextLine(*base, old)) base = nullptr;
    const bool is_folder = Field(line, 4) == "dir";
    const bool is_kept = base && !is_folder && old.starts_with(line) && old[line.size()] == '\t';
    if (!is_kept) {
      names.Add(Key(line).substr(0, Key(line).size() - 1), is_folder, place);
      has_files_ |= !is_folder;
    }
    std::string text(1, is_kept ? Kept : Packed);
    text += is_kept ? old : line + '\t' + date;
    text += '\n';
    lines.Write(text);
    // A name in a deep folder takes its owner twelve bytes, and thousands here.
    constexpr off_t much = 16 << 20;
    const off_t before = std::exchange(place, place + static_cast<off_t>(text.size()));
    if (place / much != before / much && axo_file::IsFull(folder))
      throw std::runtime_error("There is no room left on this server for the names of all these files");
  }
  names.Close();
  lines.Flush();
}

bool Draft::Pack(const Tree& tree, const Sink& archive) {
  axo_proc::Pipe pipe = WidePipe();
  const bool links_further = sizes_.further > sizes_.real + MostFurther;
  StringVector call{"tar",
                    "-c",
                    "-b128",
                    "--format=posix",
                    "--pax-option=delete=atime,delete=ctime",
                    "-S",
                    "--ignore-failed-read",
                    "--no-recursion",
                    "--null",
                    "-T",
                    "-",
                    "-f",
                    "-"};
  if (!links_further) call.push_back("--hard-dereference");
  axo_proc::Execute tar(call, 0);
  // Opened anew, for reading: the user could write to this one.
  const ResHandle list = open(("/proc/self/fd/" + std::to_string(names_.fd())).c_str(), O_RDONLY | O_CLOEXEC);
  if (!list) throw axo_file::raw::Failed("open", "names");
  tar.RedirectInTo(list).RedirectErrTo(Errors()).SetDir(tree.root).SetEnv({{"LANG", "C.UTF-8"}});
  tar.RedirectOutTo(pipe.move_write_side());
  if (!tree.user.empty()) tar.SetUser(tree.user);
  tar.Run();

  WideInput names = Reading(names_), places = Reading(places_);
  std::string name;
  off_t place = 0;
  bool has_all = true;
  const auto next = [&] {
    return axo_stream::GetLine(names, name, '\0') && places.read(reinterpret_cast<char*>(&place), sizeof place);
  };
  const auto mark = [&](Mark now) {
    if (pwrite(lines_, &now, 1, place) != 1) throw axo_file::raw::Failed("write", "listing");
    has_all &= now != Lost;
  };
  WideOutput links(links_);

  WideInput packed(pipe.move_read_side(), backup2::Patience());
  TarReader reader(packed);
  while (reader.Next()) {
    const Entry& entry = reader.entry();
    bool found = next();
    for (; found && name != entry.path; found = next()) mark(Lost);
    const bool is_further = entry.type == Entry::Hard;
    if (!found || (is_further && !links_further) || (entry.type != Entry::File && reader.content()))
      throw std::runtime_error("tar gives what nobody asked for: " + entry.path);
    if (is_further) {
      mark(Linked);
      links.Write(backup2::EncodeFileName(entry.target) + '\n');
    }
    reader.Copy(archive);
  }
  while (next()) mark(Lost);
  links.Flush();
  reader.Drain();
  const int status = tar.Result();
  // A tar that couldn't start looks like one with a file that changed, but it has read no name.
  if (status != 0 && (status != 1 || lseek(list, 0, SEEK_CUR) <= 0))
    throw std::runtime_error("tar failed, with status " + std::to_string(status));
  return has_all;
}

DraftLines::DraftLines(const Draft& draft) : in_(Reading(draft.lines())), links_(Reading(draft.links())) {}

bool DraftLines::Next() {
  if (!axo_stream::GetLine(in_, text_)) return false;
  if (mark() == Draft::Linked && axo_stream::GetLine(links_, first_)) text_.insert(text_.rfind('\t'), '\t' + first_);
  return true;
}

std::string_view DraftLines::type() const {
  return Field(line(), 4);
}

}  // namespace tvotar
