#include <backup/engine/archiver.h>
#include <backup/engine/error.h>
#include <backup/engine/fsinfo.h>
#include <backup/engine/helper.h>
#include <backup/engine/tmpdir.h>
#include <fcntl.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <vector>

namespace backup_engine::archiver {

namespace {

const axo_log::Module logger("backup", "backup");

std::string InTmp(const char* name) {
  return axo_file::ConcatPath(GetBackupTmpDir(), name);
}

// For a program that runs as somebody else and couldn't open it.
ResHandle Open(const std::string& path, int flags) {
  const ResHandle file = open(path.c_str(), flags | O_CLOEXEC);
  if (!file) throw axo_file::Fail("open", path);
  return file;
}

// For what a customer's program says. He can keep it open, and fill nothing but this.
ResHandle Words() {
  constexpr off_t most = 256 << 20;  // a line for each file that can't be read
  ResHandle file = memfd_create("words", MFD_CLOEXEC | MFD_ALLOW_SEALING);
  if (!file || ftruncate(file, most) || fcntl(file, F_ADD_SEALS, F_SEAL_GROW)) throw axo_err::System("memfd", errno);
  return file;
}

axo_proc::Execute Program(const StringVector& argv, const ResHandle& in, const ResHandle& out,
                          const ResHandle& errors) {
  axo_proc::Execute program(argv, 0);
  program.SetEnv({{"LC_ALL", "C"}});  // its messages are read here
  program.RedirectInTo(in).RedirectErrTo(errors);
  if (out) program.RedirectOutTo(out);
  return program;
}

// What tar says of a file that isn't in the archive, or not as it was: its path, or nothing.
std::string Ignored(const std::string& line) {
  const std::size_t begin = line.find(": ./");
  for (const char* reason : {": Warning: Cannot ", ": Warning: Read error", ": File removed before we read it"}) {
    const std::size_t end = line.rfind(reason);
    if (begin != std::string::npos && end != std::string::npos && end >= begin + 4)
      return line.substr(begin + 4, end - begin - 4);
  }
  return {};
}

// A name behind a link of root's, and where tar finds it, which follows none. No other name begins like a place.
struct Way {
  std::string name, place;
};

std::vector<Way> Ways(const StringMap& moved) {
  std::vector<Way> ways;
  std::string mark;
  for (auto at = moved.rbegin(); at != moved.rend(); ++at) ways.push_back({at->first, (mark += "./") + at->second});
  return ways;
}

// The path with another beginning, if it has that of a way; the longest comes first.
std::string Change(const std::string& path, const std::vector<Way>& ways, std::string Way::*from,
                   std::string Way::*to) {
  for (const Way& way : ways)
    if (path.starts_with(way.*from)) return way.*to + path.substr((way.*from).size());
  return path;
}

// Writes the paths of a list as tar reads them, and returns how many they are.
std::uint64_t WriteNames(const std::string& list, const std::vector<Way>& ways, const std::string& target) {
  std::ifstream lines(list);
  if (!lines) throw axo_file::Fail("open_r", list);
  // They end with zeros, since tar takes a backslash in a line for the beginning of something else.
  std::ofstream zeros(target);
  std::uint64_t count = 0;
  for (std::string line; std::getline(lines, line); ++count)
    zeros << "./" << Change(line, ways, &Way::name, &Way::place) << '\0';
  zeros.close();
  if (!zeros) throw axo_file::Fail("write", target);
  return count;
}

// Parts what was said while an archive was made: of files that it lacks, behind their paths, and of anything else.
void SortWords(const std::string& said, const std::vector<Way>& ways, const std::string& ignored,
               const std::string& unparsed) {
  std::ifstream messages(said);
  std::ofstream skipped(ignored), others(unparsed);
  for (std::string line; std::getline(messages, line);) {
    if (const std::string path = Ignored(line); path.empty()) {
      others << line << '\n';
    } else {
      skipped << Change(path, ways, &Way::place, &Way::name) << '\t' << line << '\n';
    }
  }
}

std::string Escape(const std::string& text, const std::string& signs) {
  std::string escaped;
  for (const char c : text) escaped += (signs.find(c) == std::string::npos ? "" : "\\") + std::string(1, c);
  return escaped;
}

// Whether a file has taken more of a full disk than it has left: small ones still fit there.
bool TakesTooMuch(const std::string& path) {
  return axo_file::IsFull(path) && std::uint64_t(axo_file::Info(path).Size()) > fs::FreeSpaceSize(path);
}

// Waits for a program that writes. False when it had to be ended: however much comes together, the rest of the server
// needs room too.
bool LeavesRoom(axo_proc::Execute& program, bool (*is_full)(const std::string& path), const std::string& path) {
  program.Run();
  for (unsigned pause = 1; program.IsAlive(); pause = std::min(pause * 2, 100U)) {
    if (is_full(path)) {
      program.Terminate();
      return false;
    }
    axo_proc::Sleep(pause);
  }
  return true;
}

// Compresses an archive whose room it gives back on the way: both together can be more than the disk has. The status is
// gzip's, and not 0 unless all of it was read.
int Compress(axo_proc::Execute gzip, const std::string& archive, const std::string& target) {
  const ResHandle file = Open(archive, O_RDWR);
  axo_stream::Stream in(axo_stream::Stream::Desc{file}, std::ios_base::in);
  std::string piece(16 << 20, '\0');
  off_t done = 0;
  while (gzip.In() && !TakesTooMuch(target)) {
    in.read(piece.data(), std::streamsize(piece.size()));
    if (in.gcount() <= 0) break;
    gzip.In().write(piece.data(), in.gcount());
    fallocate(file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, done, in.gcount());  // not every disk can do so
    done += in.gcount();
  }
  gzip.CloseIn();
  const int status = gzip.Result();
  return done == axo_file::Info(archive).Size() ? status : -1;
}

// Whether tar only complains of files without a folder. One that became a link while it was packed stands before what
// was in it. Or of folders with another number than they had when they were made, as in containers, where the disk is
// an overlay: all is in them, and they get their rights later.
bool LacksFoldersAlone(const std::string& errors) {
  const auto lines = str::Split<StringVector>(errors, "\n");
  return !errors.empty() && std::ranges::all_of(lines, [](const std::string& line) {
    return line.empty() || line.ends_with(": Not a directory") || line.ends_with(": No such file or directory") ||
           line.ends_with(": Directory renamed before its status could be extracted") ||
           line.ends_with(": Exiting with failure status due to previous errors");
  });
}

axo_xml::Xml Ok() {
  axo_xml::Xml xml;
  xml.SetRoot("doc").AppendChild("ok");
  return xml;
}

}  // namespace

TgzArchiver::TgzArchiver() : tar_(GetConfigureOption("gnutar")), gzip_(GetConfigureOption("gzip")) {
  if (tar_.empty()) tar_ = "tar";
  if (gzip_.empty()) gzip_ = "gzip";
}

axo_xml::Xml TgzArchiver::Archive(const std::string& list, const std::string& basedir, const std::string& archive,
                                  const std::string& user, bool compress, std::uint64_t size,
                                  const StringMap& moved) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string ignored = (new axo_job::BTmp("ignored"))->path, unparsed = (new axo_job::BTmp("unparsed"))->path;

  const axo_file::Tmp names(InTmp("names"));
  const std::vector<Way> ways = Ways(moved);
  const std::uint64_t count = WriteNames(list, ways, names.path);

  const bool append = axo_file::Exists(archive);
  axo_file::Tmp fresh(archive);
  const ResHandle out = Open(fresh.path, O_WRONLY), errors = Words();
  StringVector argv = {tar_, append ? "-r" : "-c", "-f", append ? archive : "-", "--ignore-failed-read", "--sparse"};
  // These hold for the names behind them.
  argv.insert(argv.end(), {"--quoting-style=literal", "-p", "--no-recursion", "-C", basedir, "--null", "-T", "-"});
  for (const Way& way : ways)
    argv.push_back("--transform=s,^\\./" + Escape(way.place, "\\.*[^$,") + ",./" + Escape(way.name, "\\&,") + ",S");
  AXO_DEBUG(logger, "User '%s'", user.c_str());
  const ResHandle input = Open(names.path, O_RDONLY);
  // A slow disk needs far less. Other plans wait meanwhile, and a network disk may never answer.
  const int patience = int(std::min<std::uint64_t>(3600 + size / 2'000'000 + count / 20, 30 * 86400));
  int tar_status = 0, gzip_status = 0;
  bool has_room = true;
  if (append) {
    auto tar = Program(argv, input, {}, errors);
    if (!user.empty()) tar.SetUser(user);
    tar.SetTimeout(patience);
    has_room = LeavesRoom(tar, TakesTooMuch, archive);
    tar_status = tar.Result();
    if (has_room && compress && tar_status >= 0 && tar_status <= 1) {
      gzip_status =
          Compress(axo_proc::Execute({gzip_}, axo_proc::Execute::InPipe).RedirectOutTo(out).RedirectErrTo(errors),
                   archive, fresh.path);
      has_room = gzip_status == 0 || !TakesTooMuch(fresh.path);
    }
  } else {
    axo_proc::Pipe pipe;
    auto tar = Program(argv, input, pipe.move_write_side(), errors);
    if (!user.empty()) tar.SetUser(user);
    tar.SetTimeout(patience).Run();
    auto writer = Program({compress ? gzip_ : "cat"}, pipe.move_read_side(), out, errors);
    writer.SetTimeout(patience).Run();
    // tar first: only who waits for it ends one that was halted. Its user can keep the pipe, and write on.
    for (auto* program : {&tar, &writer}) has_room = LeavesRoom(*program, TakesTooMuch, fresh.path) && has_room;
    gzip_status = writer.Result();
    tar_status = tar.Result();
  }
  // 1 stands for a file that changed meanwhile, which happens on every living site. But a tar that couldn't start looks
  // like that too, and has read no name.
  const bool packed = tar_status == 0 || (tar_status == 1 && lseek(input, 0, SEEK_CUR) > 0);
  if (append && !(has_room && packed && gzip_status == 0)) axo_file::Remove(archive);  // the next ones need its room
  if (!has_room) throw EBackup("no_enough_space", axo_file::SplitPath(archive).first);

  const std::string said = "/proc/self/fd/" + std::to_string(errors.fd());
  if (ftruncate(errors, lseek(errors, 0, SEEK_CUR))) throw axo_err::System("ftruncate", errno);
  SortWords(said, ways, ignored, unparsed);
  if (!packed || gzip_status != 0) {
    const std::string text = axo_file::ReadE(said);
    AXO_DEBUG(logger, "STDERR while archiving '%s'", text.c_str());
    throw EBackup(packed && append ? "compress_error" : "archive_error", text);
  }
  if (!append || compress) {
    axo_file::Move(fresh.path, archive);
    fresh.keep = true;
  }

  const axo_xml::Xml result = Ok();
  result.GetRoot().AppendChild("filename", archive);
  result.GetRoot().AppendChild("ignored", ignored);
  result.GetRoot().AppendChild("unparsed", unparsed);
  return result;
}

axo_xml::Xml TgzArchiver::Extract(const std::string& archive, const std::string& directory) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  axo_file::MkDir(directory);
  const axo_file::Tmp said(InTmp("err_stream"));
  const ResHandle errors = Open(said.path, O_WRONLY | O_APPEND);
  axo_proc::Pipe pipe;
  auto gzip = Program({gzip_, "-d"}, Open(archive, O_RDONLY), pipe.move_write_side(), errors);
  gzip.Run();
  auto tar = Program(
      {tar_, "-x", "-f", "-", "--warning=no-timestamp", "--no-same-owner", "--no-same-permissions", "-C", directory},
      pipe.move_read_side(), {}, errors);
  const bool has_room = LeavesRoom(tar, axo_file::IsFull, directory);
  const int tar_status = tar.Result(), gzip_status = gzip.Result();
  if (!has_room) throw EBackup("no_enough_space", directory);
  const std::string text = axo_file::ReadE(said.path);
  const bool unpacked = tar_status == 0 || (tar_status == 2 && LacksFoldersAlone(text));
  if (unpacked && tar_status != 0) AXO_LOG(logger, WARNING, "Some files have no folder any more: %s", text.c_str());
  // gzip ends with 2 when something follows the archive, which is whole then.
  if (!unpacked || (gzip_status != 0 && gzip_status != 2)) {
    AXO_DEBUG(logger, "Error while unarchiving '%s'", text.c_str());
    throw EBackup("extract_error", text);
  }
  return Ok();
}

}  // namespace backup_engine::archiver
