/*
 * Runs tar as a child process under the user nobody, and reads what it has unpacked. FirstMember
 * and Unpack both start it through Tar, which passes the open archive as standard input. While tar
 * works, Unpack's loop watches the disk and a second thread collects the messages, which decide
 * with the exit status whether it throws. ReadText, ReadLines and Names then look into a folder
 * through its handle.
 */
#include <backup_common/convert/unpack.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axouser.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <future>
#include <sstream>
#include <stdexcept>

namespace convert {
namespace {

axo_log::Module logger("unpack", "panvera");

constexpr size_t LongestWords = 1 << 16;

/// How tar is told of the compression: it can't look by itself at a file that it may not open.
std::string Compression(const axo_file::safe::File& archive) {
  std::array<char, 6> head{};
  // A failed read gives -1. Taken as no bytes it matches no mark, and the archive counts as
  // uncompressed.
  const ssize_t size = pread(archive.fd(), head.data(), head.size(), 0);
  const std::string start(head.data(), std::max<ssize_t>(size, 0));
  // The last mark stands in two literals because "\xfd7" would be read as one hexadecimal escape.
  const std::pair<const char*, const char*> known[] = {{"\x1f\x8b", "--gzip"},
                                                       {"\x28\xb5\x2f\xfd", "--zstd"},
                                                       {"BZh", "--bzip2"},
                                                       {"\xfd"
                                                        "7zXZ",
                                                        "--xz"}};
  for (const auto& [mark, option] : known)
    if (start.starts_with(mark)) return option;
  return {};
}

/// What tar has to say, but for what is left out on purpose.
std::string Complaints(std::istream& output) {
  std::string text;
  // Reads on to the end even when the text has reached its limit, or tar would block on a full
  // pipe.
  for (std::string line; axo_stream::GetLine(output, line);) {
    if (line.find(": Cannot mknod: ") != std::string::npos) {
      AXO_LOG(logger, WARNING, "Left out: %s", line.c_str());
    } else if (!line.starts_with("tar: Exiting with failure status") && !line.starts_with("tar: Removing leading ") &&
               text.size() < LongestWords) {
      text += line + "\n";
    }
  }
  return text;
}

/// A tar that reads the archive, and has nobody's rights. Its folder is entered before the others go, for no one else
/// can reach it.
axo_proc::Execute Tar(const axo_file::safe::File& archive, const StringVector& arguments, int flags) {
  const std::string owner = str::Str(axo_user::Uid("nobody")), group = str::Str(axo_user::Gid("nobody"));
  StringVector line{"setpriv", "--reuid", owner, "--regid", group, "--clear-groups", "--no-new-privs", "tar"};
  if (const std::string compression = Compression(archive); !compression.empty())
    line.push_back(compression);
  else
    line.push_back("--seek");  // what isn't wanted is skipped, not read
  line.insert(line.end(), {"-f", "-"});
  line.insert(line.end(), arguments.begin(), arguments.end());
  // The child shares this offset: once FirstMember has read from an archive, Unpack would
  // otherwise start somewhere behind its beginning.
  if (lseek(archive.fd(), 0, SEEK_SET) != 0) throw axo_file::Fail("read", archive.name());
  axo_proc::Execute tar(line, flags);
  tar.SetEnv({{"LANG", "C"}}).RedirectInTo(archive.fd());
  return tar;
}

}  // namespace

std::string FirstMember(const axo_file::safe::File& archive) {
  auto tar = Tar(archive, {"-t"}, axo_proc::Execute::OutPipe);
  std::string name;
  axo_stream::GetLine(tar.Out(), name);
  tar.Terminate();
  return name;
}

void Unpack(const axo_file::safe::File& archive, const std::string& folder, const StringVector& members) {
  axo_file::MkDir(folder);
  axo_file::Attrs(0700, axo_user::Uid("nobody"), axo_user::Gid("nobody")).Set(folder);
  StringVector arguments{"-x", "--warning=no-timestamp"};
  arguments.insert(arguments.end(), members.begin(), members.end());
  auto tar = Tar(archive, arguments, axo_proc::Execute::OutAndErr);
  tar.SetDir(folder).Run();
  // Needs its own thread: with nobody reading, tar could hang on a full pipe, and the loop below
  // would wait for its end for ever.
  auto complaints = std::async(std::launch::async, Complaints, std::ref(tar.Out()));
  bool full = false;
  // Pauses go 1, 2, 4 up to 64, then 100: a small archive is hardly delayed, and a large one isn't
  // checked too often.
  for (unsigned pause = 1; !full && tar.IsAlive(); pause = std::min(pause * 2, 100U)) {
    full = axo_file::IsFull(folder);
    if (full) kill(tar.Pid(), SIGKILL);  // Terminate would take the output from its reader
    axo_proc::Sleep(pause);
  }
  const std::string text = str::Trim(complaints.get());
  if (full) throw NoRoom();
  // With status 2 and no text left, as when tar could only not make a device node, the unpacking
  // counts as done. Any other failure throws.
  if (const int status = tar.Result(); status != 0 && !(status == 2 && text.empty()))
    throw std::runtime_error(text.empty() ? "tar failed" : text);
}

std::string ReadText(const axo_file::safe::Folder& folder, const std::string& path, std::int64_t largest) {
  const auto [above, name] = axo_file::SplitPath(path);
  axo_file::safe::File file;
  try {
    if (const auto place = above.empty() ? folder : folder.GetFolder(above)) file = place.GetFile(name);
  } catch (const axo_file::Fail& error) {
    AXO_LOG(logger, WARNING, "Left out: %s", error.what());
  }
  // Read stands outside the try: a failure to open gives an empty text, but one while reading
  // reaches the caller.
  if (!file) return {};
  return file.Read(largest);
}

StringVector ReadLines(const axo_file::safe::Folder& folder, const std::string& path) {
  StringVector lines;
  std::istringstream text(ReadText(folder, path));
  // Empty lines stay, and a last line needs no newline: "a\n\nb" gives three lines.
  for (std::string line; std::getline(text, line);) lines.push_back(line);
  return lines;
}

StringSet Names(const axo_file::safe::Folder& folder, const std::string& path) {
  StringSet names;
  if (const auto below = folder.GetFolder(path))
    for (auto dir = below.GetDir(); dir.Read();) names.insert(dir.name());
  return names;
}

}  // namespace convert
