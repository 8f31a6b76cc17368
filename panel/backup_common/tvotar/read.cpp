/*
 * Reads archives and listings back: shows their lines, takes out files, cuts an archive into
 * pieces and hands on chosen members. The listing of an archive goes through an external sort,
 * because a path can occur more than once and its last member counts. What reads an archive to its
 * end then checks that the gzip was whole; what looks only for the panel's own data stops at the
 * first named member outside it.
 */
#include <backup_common/kit/encode.h>
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axostream.h>
#include <storage/patience.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <functional>
#include <limits>
#include <stdexcept>

#include "commands.h"
#include "pieces.h"
#include "pipe.h"
#include "tar.h"

namespace tvotar {
namespace {

using axo_file::safe::Folder;

constexpr char System[] = ".system";

// The slash keeps ".systemd" out of ".system". An empty folder holds every path.
bool IsBelow(std::string_view path, std::string_view folder) {
  return folder.empty() || (path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/'));
}

void CheckWhole(Unpacked& unpacked, const std::string& path) {
  if (!unpacked.IsWhole()) throw std::runtime_error("The file is damaged or cut: " + path);
}

// Unpacks the first 512 bytes, one tar header, and closes the file again; callers open it anew, so
// the path must be one that can be read twice. Anything shorter counts as a listing.
bool IsArchive(const std::string& path) {
  Unpacked unpacked(path);
  std::string block(512, '\0');
  const bool is_full = bool(unpacked.in().read(block.data(), 512));
  return is_full && TarReader::IsHeader(block);
}

using EachLine = std::function<void(const std::string&)>;

/// The listing of an archive, in its order. `sort` holds what doesn't fit into memory in files, compressed: a small
/// archive can name very many.
void ReadMembers(const std::string& archive, const std::string& date, const std::string& folder, const EachLine& each) {
  Unpacked unpacked(archive);
  axo_proc::Execute sort({"sort", "-S64M", "-T", folder, "--compress-program=gzip"},
                         axo_proc::Execute::InPipe | axo_proc::Execute::OutPipe);
  // Compares by bytes, as std::string does, so the order is that of the listings.
  sort.SetEnv({{"LC_ALL", "C"}}).RedirectErrTo(Errors()).Run();
  TarReader reader(unpacked.in());
  char number[24];
  for (unsigned long count = 0; reader.Next(); ++count) {
    if (reader.entry().type == Entry::Other || reader.entry().path.empty()) continue;
    std::string line = Line(reader.entry());
    if (reader.entry().type == Entry::Hard) line += '\t' + backup2::EncodeFileName(reader.entry().target);
    std::snprintf(number, sizeof number, "%012lu\t", count);  // of one path's members the last counts
    // The number goes right behind the path and its tab, so that equal paths sort by their place
    // in the archive: the member with count 7 gets "000000000007" and a tab. These are the 13
    // characters that are erased below.
    sort.In() << Key(line) << number << std::string_view(line).substr(Key(line).size()) << '\t' << date << '\n';
  }
  reader.Drain();
  // Stands before the first call of `each`, so a damaged archive yields no lines at all.
  CheckWhole(unpacked, archive);
  const bool good = bool(sort.In().flush());
  // sort gives nothing out before its input ends; without this the loop below would wait forever.
  sort.CloseIn();
  std::string line, last;
  while (axo_stream::GetLine(sort.Out(), line)) {
    line.erase(Key(line).size(), 13);
    // A line is handed on only when another path follows, so the last of equal paths wins. The
    // very last line has no follower and goes after the loop.
    if (!last.empty() && Key(last) != Key(line)) each(last);
    last = line;
  }
  if (!last.empty()) each(last);
  if (sort.Result() != 0 || !good) throw std::runtime_error("The list of files can't be sorted");
}

void ReadLines(const std::string& path, const EachLine& each) {
  if (IsArchive(path)) return ReadMembers(path, DateOf(path), "/var/tmp", each);
  Unpacked unpacked(path);
  for (std::string line; NextLine(unpacked.in(), line);) each(line);
  CheckWhole(unpacked, path);
}

/// The panel's own data stands first in an archive, so that nothing else of it must be read.
void ReadSystem(const std::string& archive, const std::function<bool(TarReader&)>& each) {
  // Members without a path are passed over. As the rest stays unread, there is no check for a
  // whole file here.
  Unpacked unpacked(archive);
  TarReader reader(unpacked.in());
  while (reader.Next())
    if (!reader.entry().path.empty() && (!IsBelow(reader.entry().path, System) || !each(reader))) break;
}

/// Root reads these files, and a stranger may have made the archive. So nothing of a member but its content gets to the
/// disk. Of several with one name the last counts.
void Save(TarReader& reader, const Folder& folder, const std::string& name) {
  folder.Remove(name, false);
  const axo_file::safe::File file = folder.MkFile(name, axo_file::Attrs(0600));
  reader.Read([&](std::int64_t place, std::string_view data) {
    if (lseek(file.fd(), place, SEEK_SET) < 0 || !axo_file::raw::WriteAll(file.fd(), data))
      throw axo_file::raw::Failed("write", name);
  });
  // Data comes with its place and may leave gaps. One at the end is never written, so the length
  // is set here: with data up to 4096 and a size of 10000, the rest reads as zeros.
  if (ftruncate(file.fd(), reader.entry().size)) throw axo_file::raw::Failed("write", name);
}

}  // namespace

void List(const std::string& path) {
  WideOutput out(STDOUT_FILENO);
  ReadLines(path, [&](const std::string& line) { out.Write(line + '\n'); });
  out.Flush();
}

void ListFolder(const std::string& path, const std::string& folder) {
  const std::string wanted = backup2::EncodeFileName(axo_file::GoodPath(folder));
  bool found = wanted.empty();
  WideOutput out(STDOUT_FILENO);
  const auto each = [&](const std::string& line) {
    const std::string_view entry = std::string_view(line).substr(0, line.find('\t'));
    if (!IsBelow(entry, wanted)) return;
    found = true;
    // For "a/b" names begin at 4: "a/b/c" is shown, "a/b/c/d" has a further slash and is not. The
    // folder itself is too short to be shown, but counts as found.
    const std::size_t name = wanted.empty() ? 0 : wanted.size() + 1;
    if (entry.size() > name && entry.find('/', name) == std::string_view::npos) out.Write(line + '\n');
  };
  // The short way gives lines in the order of the archive, unsorted and with repeated names.
  if (wanted == System && IsArchive(path)) {
    ReadSystem(path, [&](TarReader& reader) {
      each(Line(reader.entry()) + '\t' + DateOf(path));
      return true;
    });
  } else {
    ReadLines(path, each);
  }
  out.Flush();
  if (!found) throw std::runtime_error("Not in this archive: " + folder);
}

void Extract(const std::string& archive, const std::string& root, const std::string& member) {
  const std::string wanted = axo_file::GoodPath(member);
  const auto [above, name] = axo_file::SplitPath(wanted);
  const Folder folder = above.empty() ? Folder(root) : Folder(root).MkFolder(above);
  bool found = false;
  const auto each = [&](TarReader& reader) {
    // Goes on after a hit as well, since a later member of the same name replaces the earlier one.
    if (reader.entry().path != wanted) return true;
    if (reader.entry().type != Entry::File) throw std::runtime_error("No regular file: " + member);
    Save(reader, folder, name);
    found = true;
    return true;
  };
  if (IsBelow(wanted, System)) {
    ReadSystem(archive, each);
  } else {
    Unpacked unpacked(archive);
    TarReader reader(unpacked.in());
    while (reader.Next()) each(reader);
    reader.Drain();
    CheckWhole(unpacked, archive);
  }
  if (!found) throw std::runtime_error("Not in this archive: " + member);
}

void Split(const axo_args::Result& args) {
  const std::string archive = args.Param("split"), listing = args.Param("save-listing"), folder = args.Args(0);
  // To its end: what can't be unpacked must not be taken for a backup.
  PackedFile lines(listing);
  ReadMembers(archive, DateOf(listing), FolderOf(listing), [&](const std::string& line) { lines.Write(line + '\n'); });
  lines.Close();

  axo_file::MkDir(folder);
  // The second pass cuts the compressed bytes as they are, without unpacking them.
  const axo_file::raw::Descriptor file(open(archive.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw axo_file::raw::Failed("open", archive);
  Pieces pieces(axo_file::ConcatPath(folder, axo_file::Name(archive)), SizeOf(args.Param("slice")),
                args.Param("execute"));
  std::string piece(1 << 20, '\0');
  std::size_t left = args.Has("size") ? std::stoull(args.Param("size")) : std::numeric_limits<std::size_t>::max();
  ssize_t size;
  // Ends at the end of the file or when `left` is 0, as a read of no bytes returns 0. With --size
  // 1500000, full reads bring 1048576, then 451424, then nothing.
  while ((size = read(file.get(), piece.data(), std::min(left, piece.size()))) > 0) {
    pieces.Write({piece.data(), static_cast<std::size_t>(size)});
    left -= static_cast<std::size_t>(size);
  }
  if (size < 0) throw axo_file::raw::Failed("read", archive);
  pieces.Finish();
  // Comes last, after every hook has succeeded: a listing under its name stands for a complete set
  // of pieces.
  lines.Publish();
}

void Pass(const std::string& names, const std::string& folder) {
  // A million names take about as much memory as their file: one text, and where its lines begin.
  const std::string text = axo_file::Read(names);
  struct Name {
    // Points into the text read above, which must outlive the list.
    std::string_view text;
    mutable bool found = false;
    bool operator<(const Name& other) const { return text < other.text; }
  };
  std::vector<Name> wanted;
  // Without a newline at the end, find gives npos and the minimum takes the whole rest. Empty
  // lines are dropped.
  for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(std::min(rest.find('\n'), rest.size() - 1) + 1))
    if (const auto line = rest.substr(0, rest.find('\n')); !line.empty()) wanted.push_back({line});
  std::sort(wanted.begin(), wanted.end());
  // Looks up a whole line, or the first that starts with the text: in sorted order that one stands
  // exactly where lower_bound ends.
  const auto find = [&wanted](const std::string& text, bool whole) -> const Name* {
    const auto name = std::lower_bound(wanted.begin(), wanted.end(), Name{text});
    return name != wanted.end() && (whole ? name->text == text : name->text.starts_with(text)) ? &*name : nullptr;
  };
  const bool head =
      std::all_of(wanted.begin(), wanted.end(), [](const Name& name) { return IsBelow(name.text, System); });
  if (!head && !folder.empty()) throw std::runtime_error("Only the panel's own data is unpacked");
  const Folder target = folder.empty() ? Folder() : Folder(folder);

  // A customer can halt what unpacks his files, and must not hold up the restores of the others.
  std::signal(SIGALRM, [](int) {
    // A signal handler may only use calls such as write and _exit, hence no stream and no
    // exception.
    constexpr std::string_view reason = "tvotar: Nobody takes the files any more\n";
    (void)!write(STDERR_FILENO, reason.data(), reason.size());
    _exit(1);
  });
  WideOutput out(STDOUT_FILENO);
  const Sink give = [&out, patience = backup2::Patience()](std::string_view data) {
    // The time runs only during a write; waiting for input doesn't count.
    alarm(patience);
    out.Write(data);
    alarm(0);
  };
  Unpacked unpacked("/dev/stdin");
  TarReader reader(unpacked.in());
  bool more = true;
  while (more && reader.Next()) {
    const Entry& entry = reader.entry();
    const std::string path = backup2::EncodeFileName(entry.path);
    more = !head || path.empty() || IsBelow(path, System);
    const bool is_further = entry.type == Entry::Hard;
    const std::string first = is_further ? backup2::EncodeFileName(entry.target) : path;
    const Name* name = find(path, true);
    // A further name may be wanted by its path alone, or as first name, tab, path.
    if (!name && is_further) name = find(first + '\t' + path, true);
    // If the first name isn't wanted, the content comes under one of the others.
    const Name* stand_in = find(first, true) ? nullptr : find(first + '\t', false);
    // Say "a" has the further names "b" and "c", and the lines "a, tab, b" and "a, tab, c" are
    // wanted, but not "a". Then `other` is "b": the content of "a" goes out as "b", the member "b"
    // needs nothing more, and "c" becomes a link to "b".
    const std::string other =
        stand_in ? backup2::DecodeFileName(std::string(stand_in->text.substr(first.size() + 1))) : "";
    if (stand_in && !is_further && entry.type != Entry::Other) {
      stand_in->found = true;
      reader.CopyAs(other, "", give);
    }
    if (!name) continue;
    // The file was packed once more: it comes with its content.
    if (is_further && !stand_in && !find(first, true)) continue;
    // A link there would show the next panel's root anybody's files.
    if (head && entry.type != Entry::File) continue;
    name->found = true;
    if (target) {
      Save(reader, target, axo_file::Name(entry.path));
    } else if (is_further && stand_in && stand_in->found) {
      if (other != entry.path) reader.CopyAs(entry.path, other, give);
    } else if (entry.type != Entry::Other) {
      reader.Copy(give);
    }
  }
  // After an early stop the rest is unread, so nothing can be said about the whole.
  if (more) {
    reader.Drain();
    CheckWhole(unpacked, "standard input");
  }
  out.Flush();
  for (const Name& name : wanted)
    if (!name.found) throw std::runtime_error("Not in this archive: " + std::string(name.text));
}

}  // namespace tvotar
