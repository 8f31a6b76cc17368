#include "sync_user_files.h"

#include <backup_common/kit/arrival.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <ctime>
#include <fstream>
#include <iomanip>
#include <iterator>
#include <sstream>
#include <utility>

#include "source.h"

namespace userimport {
namespace {

constexpr size_t Piece = 1 << 18;
constexpr size_t LongestText = 1 << 18;  // of complaints: he may have many files
constexpr int Silence = 600;             // seconds without a sign of life: a line may be cut for a while

/// Root writes there, and goes on writing while we copy: what is there stays, and nobody minds a line that came late.
const std::string Logs = "logs";
constexpr std::size_t LongestWords = 256 << 20;  // a line for each file that can't be read, and all lines count
constexpr int ChangedMeanwhile = 1;              // tar's word for files that were written to while it read them
constexpr int Failed = 2;                        // and for what it couldn't do

const std::string Words = "/tmp/userimport.";  // on the other server, with what its tar complains of
constexpr size_t WordsEnd = 10;                // characters

std::string Line(const std::string& folder, const std::string& command) {
  return "cd " + (folder.empty() ? "" : "-- " + axo_proc::Escape(folder)) + " && " + command;
}

/// Complaints of the tar on the other side, behind the name of a file that it has filled up with zeros.
const char* const Filled[] = {": Read error at byte ", ": File shrank by "};
/// And of the one here, about the file that it was writing.
const char* const Broken[] = {": Unexpected EOF", ": Cannot write: ", ": Wrote only "};

/// The files that the other side couldn't read to their end.
StringSet FilledUp(const std::string& words) {
  StringSet files;
  std::istringstream lines(words);  // the other server may have sent any number
  for (std::string line; std::getline(lines, line);)
    for (const char* complaint : Filled)
      if (const size_t end = line.find(complaint); end != std::string::npos && line.starts_with("tar: "))
        files.insert(line.substr(5, end - 5));
  return files;
}

/// Stands behind the names when tar has ended by itself: its last file is whole, or it has complained.
const std::string End = "./";

/// Where the names stand of what is being written.
std::string NamesFile(const std::string& user) {
  return "var/userimport_names." + user;
}

/// Whether it is one of Dovecot's files about a mailbox that is here: they tell of the letters here.
bool IsIndexHere(const axo_file::safe::Folder& home, const std::string& path) {
  if (!axo_file::SplitPath(path).second.starts_with("dovecot")) return false;
  try {
    return !axo_file::safe::Info(home, path).IsMissed();
  } catch (const axo_err::Error&) {  // a link leads out of his home
    return false;
  }
}

/// What tar says while it unpacks: each name, and below it what went wrong with that file.
struct Unpacked {
  Unpacked(std::istream& said, const StringSet& filled) {
    for (std::string line; backup2::NextLine(said, line);) {
      if (line.starts_with("./")) {
        if (filled.contains(last)) partial.insert(last);
        last = line;
      } else if (line.ends_with(": skipping existing file")) {
        last.clear();
      } else if (!line.starts_with("tar: Read checkpoint ")) {
        if (complaints.size() < LongestText) complaints += line + "\n";
        for (const char* words : Broken)
          if (line.find(words) != std::string::npos) backup2::NoteCut(partial, last);
      }
    }
    if (filled.contains(last)) partial.insert(last);
  }

  std::string complaints;
  std::string last;  // that it has begun to write
  StringSet partial;
};

/// Ends the connection without waiting for what would still come: it may be most of a home.
void Break(axo_rpc::SSH& ssh) {
  try {
    ssh.Str(0);
  } catch (const axo_rpc::InternalErr&) {  // that has ended it
  }
  ssh.Disconnect();
}

}  // namespace

using ServerParams = SyncUserFiles::ServerParams;

ServerParams ServerParams::Local(const std::string& directory) {
  return {.directory = directory};
}

ServerParams ServerParams::RemotePasswd(const std::string& directory, const std::string& url, const std::string& user,
                                        const std::string& password, int port) {
  return {.directory = directory, .host = HostOf(url), .login = user, .password = password, .port = port};
}

ServerParams ServerParams::RemoteKey(const std::string& directory, const std::string& url, const std::string& user,
                                     const std::string& key, int port) {
  return {.directory = directory, .host = HostOf(url), .login = user, .key = key, .port = port};
}

SyncUserFiles::SyncUserFiles(const std::string& user, const ServerParams& source, const ServerParams& target,
                             bool overwrite, const std::vector<std::string>& excluded)
    : user_(user), source_(source), target_(target), overwrite_(overwrite), excluded_(excluded) {}

void SyncUserFiles::Forget(const std::string& user) {
  axo_file::RemoveFile(NamesFile(user));
}

bool SyncUserFiles::HasBegun(const std::string& user) {
  return axo_file::Exists(NamesFile(user));
}

int SyncUserFiles::Result() {
  output_.clear();
  auto ssh = Shell({.host = source_.host,
                    .ssh_port = source_.port,
                    .user = source_.login,
                    .password = source_.password,
                    .key = source_.key});
  ssh.SetTimeout(Silence);
  if (axo_file::Exists(NamesFile(user_))) CleanUp(ssh);
  const backup2::MoreRoom room(user_);
  MakeWay(ssh);
  const auto letters = ListLetters(ssh);
  // A copy of a letter that is here would come as a link to the name that this one has there. And a tar as old as that
  // of CentOS 5 has neither option.
  std::string options = "$(for option in --quoting-style=literal" + std::string(letters ? " --hard-dereference" : "") +
                        "; do tar $option --version >/dev/null 2>&1 && echo $option; done) --anchored";
  for (const std::string& path : excluded_) options += " --exclude=" + axo_proc::Escape("./" + path);
  // Without the home itself: its owner and mode are this server's.
  const auto members = [&](const std::string& which) {
    return "find . -mindepth 1 -maxdepth 1 " + which + " -name " + Logs + " -print0 | LC_ALL=C tar -cf - " + options +
           " --null -T -";
  };
  const std::string known = letters ? axo_file::ConcatPath(target_.directory, letters.name()) : "";
  const std::string& home = target_.directory;
  const StringSet standing = home.empty() ? StringSet() : backup2::LetterLists(user_, home);
  if (overwrite_) backup2::OpenFolders(user_, home.empty() ? axo_user::GetHome(user_) : home);
  const int files = Copy(ssh, members("!"), overwrite_, known);
  const int logs = Copy(ssh, members(""), false, "");
  // Until the domains lead here more letters come to the old server, and mail programs know their numbers. Whoever has
  // made a folder there meanwhile sees it here: the list of those that are shown stays.
  if (!home.empty()) {
    StringSet lists = backup2::LetterLists(user_, home);
    backup2::SkipNumbers(user_, home, lists);
    std::erase_if(lists, [&standing](const std::string& list) { return standing.contains(list); });
    if (!standing.empty()) backup2::ShowFolders(user_, home, lists);
  }
  return files ? files : logs == ChangedMeanwhile ? 0 : logs;
}

axo_file::safe::File SyncUserFiles::ListLetters(axo_rpc::SSH& ssh) const {
  const std::string letters =
      " -type f '(' -path '*/cur/*' -o -path '*/new/*' -o -name 'dovecot*' -o -name .dovecot.sieve -o "
      "-name 'panvera-rule-*' ')' -print";
  if (target_.directory.empty()) return {};
  axo_proc::Execute any("find -H " + axo_proc::Escape(target_.directory) + letters + " -quit",
                        axo_proc::Execute::OutPipe);
  const bool has_any = any.SetUser(user_).Out().peek() != EOF;
  any.Terminate();  // he can have it talk for ever
  if (!has_any) return {};

  // He runs the tar that reads it.
  const auto home = axo_file::safe::OpenHome(user_, target_.directory);
  const auto list =
      home.MkTmpFile("userimport_letters", axo_file::Attrs(0600, axo_user::Uid(user_), axo_user::Gid(user_)));
  backup2::Letters here(target_.directory);
  Run(ssh, AsUser("find ." + letters));
  std::string known;
  const auto write = [&] { list.Append(std::exchange(known, "")); };
  // The other server may name the same letters for ever, or one without an end.
  auto& names = ssh.Out();
  char path[PATH_MAX];
  while (names.getline(path, sizeof path)) {
    if (here.Has(path) || here.Refuse(path) || IsIndexHere(home, path)) known.append(path) += "\n";
    if (known.size() <= Piece) continue;
    if (axo_file::IsFull(target_.directory)) break;
    write();
  }
  if (!names.eof()) {
    names.clear();
    Break(ssh);
    throw axo_err::Error("userimport", "files_read", source_.host);
  }
  write();
  return list;
}

void SyncUserFiles::MakeWay(axo_rpc::SSH& ssh) const {
  constexpr int most = 1'000'000;  // the other server may name the same links for ever
  const std::string home = target_.directory.empty() ? axo_user::GetHome(user_) : target_.directory;
  StringSet folders;
  std::string stays = " -path ./" + Logs;
  for (const std::string& each : excluded_) stays += " -o -path " + axo_proc::Escape("./" + each);
  // Who has closed a site by "chmod 700" finds it closed here: tar leaves a folder that stands as it is. Where Apache
  // runs as each owner that closes nothing.
  const std::string closed = "-path './www/*' ! -path './www/*/*' -type d -perm -500 ! -perm /77";
  Run(ssh, AsUser("find . '('" + stays + " ')' -prune -o -type l -print -o " + closed +
                  " ! -exec test -e /etc/apache2/mods-enabled/mpm_itk.load ';' -print"));
  auto& names = ssh.Out();
  char path[PATH_MAX];
  for (int i = 0; i < most && names.getline(path, sizeof path); ++i)
    if (axo_file::Info(axo_file::ConcatPath(home, path), axo_file::NoFollow | axo_file::IgnoreMissed).IsDir())
      folders.insert(path);
  if (!names.eof()) {
    names.clear();
    Break(ssh);
  }
  backup2::MakeWay(user_, home, folders);

  // A folder also takes the place of a link by which Apache finds a site here.
  axo_proc::Execute find({"find", "-H", home, "-type", "l", "!", "-lname", "*/*", "-printf", "%l/%P\\n"},
                         axo_proc::Execute::OutPipe);
  auto& links = find.SetUser(user_).Out();
  StringSet own;
  std::string question = "find";
  for (std::string link; question.size() < 1 << 16 && std::getline(links, link);) {  // for one command there
    const std::string target = str::GetWord(link, '/');
    if (!backup2::IsNameOfSite(link, target)) continue;
    question += " " + axo_proc::Escape(*own.insert("./" + link).first);
  }
  find.Terminate();
  if (own.empty()) return;
  const std::string answer = Run(ssh, AsUser(question + " -maxdepth 0 -type d 2>/dev/null")).Str(LongestText);
  StringSet given_way;
  std::ranges::set_intersection(own, str::Split<StringSet>(answer, "\n"), std::inserter(given_way, given_way.end()));
  backup2::RemoveCut(user_, home, given_way);
}

std::string SyncUserFiles::AsUser(const std::string& command) const {
  return userimport::AsUser(user_, Line(source_.directory, command));
}

int SyncUserFiles::Copy(axo_rpc::SSH& ssh, const std::string& members, bool overwrite, const std::string& letters) {
  // The shell's connection has one stream; what tar complains of waits in a file.
  const std::string words = str::Trim(Run(ssh, "mktemp " + Words + std::string(WordsEnd, 'X')).Str());
  if (ssh.Result() != 0 || words.empty()) throw axo_err::Error("userimport", "files_read", source_.host);

  // With "-p" a folder would be closed to the web server until all in it has come, and for good after a kill.
  std::vector<std::string> line = {"sh",
                                   "-c",
                                   "umask 0; exec stdbuf -oL \"$@\"",
                                   "sh",
                                   "tar",
                                   "-xvf",
                                   "-",
                                   "--no-same-owner",
                                   "--quoting-style=literal",
                                   "--warning=no-timestamp",
                                   "--checkpoint=100",
                                   overwrite ? "--overwrite-dir" : "--skip-old-files"};
  if (!letters.empty()) line.insert(line.end(), {"--anchored", "--no-wildcards", "--exclude-from=" + letters});
  if (!target_.directory.empty()) line.insert(line.end(), {"-C", target_.directory});
  const axo_file::Attrs secret(0600);
  axo_file::Replace(NamesFile(user_), str::Str(std::time(nullptr)) + " " + words + "\n", &secret);
  const ResHandle names = open(NamesFile(user_).c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
  if (!names) throw axo_file::Fail("open", NamesFile(user_));
  axo_proc::Execute tar(line, axo_proc::Execute::InPipe);
  tar.SetUser(user_).SetEnv({{"LANG", "C.UTF-8"}}).RedirectOutTo(names).RedirectErrTo(names).Run();

  Run(ssh, AsUser(members) + " 2>" + axo_proc::Escape(words));
  std::string piece(Piece, '\0');
  auto& from = ssh.Out();
  const StringVector disks = {target_.directory.empty() ? axo_user::GetHome(user_) : target_.directory, "var"};
  bool is_full = false;
  while (from.read(piece.data(), static_cast<std::streamsize>(piece.size())), from.gcount() > 0) {
    is_full = std::ranges::any_of(disks, axo_file::IsFull);
    if (is_full || !tar.In().write(piece.data(), from.gcount())) break;
  }
  tar.CloseIn();
  int written = tar.Result();
  if (is_full) {
    output_ += "This server's disk would be full.\n";
    if (written == 0) written = Failed;  // between two files tar takes the end for that of the archive
  }
  if (written >= 0) axo_file::raw::WriteAll(names, End + "\n");
  if (written != 0) Break(ssh);
  const int read = written != 0 ? 0 : ssh.Result();
  output_ += CleanUp(ssh);
  return written ? Cut : read;
}

std::string SyncUserFiles::CleanUp(axo_rpc::SSH& ssh) const {
  const std::time_t end = axo_file::Info(NamesFile(user_)).Time() + backup2::LongestPause;
  std::time_t since = 0;
  std::string words;
  const auto unpacked = [&](const StringSet& filled) {
    std::ifstream said(NamesFile(user_));
    said >> since >> std::setw(PATH_MAX) >> words;
    said.ignore();
    return Unpacked(said, filled);
  };
  // The other server may have been away since: what he has put there himself meanwhile is his.
  const Unpacked seen = unpacked({});
  const std::string last = seen.last == End ? "" : seen.last;  // else nobody has said how far it came
  backup2::RemoveLeft(user_, target_.directory, seen.partial, last, since, end);

  // The user could have written this file: he must not choose what is read and removed there.
  const bool ours = words.starts_with(Words) && words.size() == Words.size() + WordsEnd &&
                    std::ranges::all_of(words.substr(Words.size()), [](unsigned char c) { return std::isalnum(c); });
  const std::string complaints = ours ? Run(ssh, "cat " + words + "; rm -f " + words).Str(LongestWords) : "";
  if (const StringSet filled = FilledUp(complaints); !filled.empty())
    backup2::RemoveLeft(user_, target_.directory, unpacked(filled).partial, "", since, end);
  backup2::RemoveWords(user_, NamesFile(user_));
  return seen.complaints + complaints.substr(0, LongestText);
}

}  // namespace userimport
