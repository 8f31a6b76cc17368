/*
 * Turns archive entries into lines of text, and moves compressed listings through pigz processes.
 * A reader takes lines from Unpacked with NextLine to the end, and then asks IsWhole. A writer
 * fills PackedFile, then calls Close before Publish, since only Close learns whether pigz
 * succeeded.
 */
#include "listing.h"

#include <backup_common/kit/encode.h>
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <storage/names.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <thread>

namespace tvotar {
namespace {

constexpr std::size_t LongestLine = 16 << 20;

/// With nothing in its environment that would change what it does.
axo_proc::Execute Pigz(std::initializer_list<std::string> options) {
  StringVector line{"pigz"};
  line.insert(line.end(), options);
  axo_proc::Execute pigz(line, 0);
  pigz.SetEnv({{"LANG", "C.UTF-8"}}).RedirectErrTo(Errors());
  return pigz;
}

}  // namespace

// The order of fields matters: Key takes the path in front, and drafts find the type as field 4,
// counted from 0.
std::string Line(const Entry& entry) {
  static const char* const types[] = {"file", "dir", "link", "hard", "fifo", ""};
  char mode[8], part[16];
  std::snprintf(mode, sizeof mode, "%04o", entry.mode & 07777);
  // Nine digits and a zero: 5 nanoseconds give .0000000050.
  std::snprintf(part, sizeof part, ".%09ld0", entry.changed.tv_nsec);  // as `find` writes it
  std::string line = backup2::EncodeFileName(entry.path);
  const auto add = [&line](std::string_view field) { (line += '\t') += field; };
  add(backup2::EncodeFileName(entry.owner));
  add(backup2::EncodeFileName(entry.group));
  add(mode);
  add(types[entry.type]);
  const bool link = entry.type == Entry::Link || entry.type == Entry::Hard;
  add(link ? backup2::EncodeFileName(entry.target) : std::to_string(entry.time));
  add(std::to_string(entry.type == Entry::File ? entry.size : 0));
  add(std::to_string(entry.changed.tv_sec));
  return line += part;
}

// Keeps the tab, so "a" doesn't match the beginning of "ab". Without a tab, npos + 1 wraps to 0
// and the key is empty.
std::string_view Key(std::string_view line) {
  return line.substr(0, line.find('\t') + 1);
}

// A last line without its newline counts as cut off and gives false.
bool NextLine(std::istream& in, std::string& line) {
  char part[4096];
  for (line.clear(); line.size() < LongestLine; line.append(part, static_cast<std::size_t>(in.gcount()))) {
    in.getline(part, sizeof part);
    if (in.eof() || in.bad()) return false;
    if (in) {
      line.append(part, static_cast<std::size_t>(in.gcount()) - 1);
      return true;
    }
    // A full buffer of 4095 characters sets failbit; without clearing it no further read would
    // succeed.
    in.clear();  // the line goes on
  }
  return false;
}

std::string DateOf(const std::string& listing) {
  return listing.empty() ? "" : backup2::GetDate(axo_file::Name(listing));
}

std::string FolderOf(const std::string& path) {
  const std::size_t end = path.rfind('/');
  // "x" gives ".", "/x" gives "/" and "a/x" gives "a".
  return end == std::string::npos ? std::string(1, '.') : path.substr(0, std::max<std::size_t>(end, 1));
}

Unpacked::Unpacked(const std::string& path) : pigz_(Pigz({"-dc"}).SetUser("nobody")) {  // a stranger may have packed it
  const ResHandle file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (!file) throw axo_file::raw::Failed("open", path);
  axo_proc::Pipe pipe = WidePipe();
  pigz_.RedirectInTo(file).RedirectOutTo(pipe.move_write_side()).Run();
  in_ = std::make_unique<WideInput>(pipe.move_read_side());
}

bool Unpacked::IsWhole() {
  // Closed first, else a pigz with output left could wait forever on a full pipe.
  in_.reset();
  return pigz_.Result() == 0;
}

axo_proc::Execute Pack() {
  // An unknown count is 0, and half of 1 is 0 too: both become 1.
  const unsigned half = std::max(1u, std::thread::hardware_concurrency() / 2);  // the rest is for the sites
  return Pigz({"-p" + std::to_string(half), "-4"});  // half the time of the usual level, for 3 % more room
}

PackedFile::PackedFile(const std::string& path)
    : path_(path), draft_(std::make_unique<axo_file::Tmp>(path)), pigz_(Pigz({"-p1", "-1"})) {
  axo_proc::Pipe pipe = WidePipe();
  const ResHandle file = open(draft_->path.c_str(), O_WRONLY | O_CLOEXEC);
  pigz_.RedirectInTo(pipe.move_read_side()).RedirectOutTo(file).Run();
  pipe_ = pipe.move_write_side();
  out_ = std::make_unique<WideOutput>(pipe_);
}

void PackedFile::Close() {
  out_->Flush();
  // Ends pigz's input; without it Result would never return.
  pipe_.Close();
  if (pigz_.Result() != 0) throw std::runtime_error("The listing can't be written: " + path_);
}

void PackedFile::Publish() {
  if (std::rename(draft_->path.c_str(), path_.c_str())) throw axo_file::raw::Failed("rename", path_);
  draft_->keep = true;
}

ResHandle Errors() {
  // From 3 up, so the copy never takes a standard descriptor's number.
  return fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 3);
}

}  // namespace tvotar
