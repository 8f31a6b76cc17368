#include "sync_user_files.h"

#include <libaxo/axofile_safe.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axostr.h>

#include <future>
#include <istream>

#include "source.h"

namespace userimport {
namespace {

constexpr size_t Piece = 1 << 18;
constexpr int Silence = 600;  // seconds without a sign of life: a line may be cut for a while

/// Root writes there, and goes on writing while we copy: what is there stays, and nobody minds a line that came late.
const std::string Logs = "logs";
constexpr int ChangedMeanwhile = 1;  // tar's word for files that were written to while it read them

std::string Line(const std::string& folder, const std::string& command) {
  return "cd " + (folder.empty() ? "" : "-- " + axo_proc::Escape(folder)) + " && " + command;
}

/// What tar says while it unpacks: each name, and below it what went wrong with that file.
struct Unpacked {
  explicit Unpacked(std::istream& said) {
    std::string last;
    for (std::string line; std::getline(said, line);) {
      if (line.starts_with("./")) {
        last = line;
      } else if (line.ends_with(": skipping existing file")) {
        last.clear();
      } else {
        complaints += line + "\n";
        for (const char* words : {": Unexpected EOF", ": Cannot write: ", ": Wrote only "})
          if (line.find(words) != std::string::npos) partial.insert(last);
      }
    }
  }

  std::string complaints;
  StringSet partial;
};

/// The next copying would take them for the user's own, and leave them as they are.
void RemovePartial(const std::string& directory, const StringSet& files) {
  for (const std::string& path : files) {
    const size_t slash = path.rfind('/');
    if (slash == std::string::npos || slash + 1 == path.size()) continue;  // none, or a folder
    const auto folder = axo_file::safe::GetFolder(axo_file::safe::Folder(directory), path.substr(0, slash));
    if (folder && folder.Info(path.substr(slash + 1)).IsFile()) folder.Remove(path.substr(slash + 1), false);
  }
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

int SyncUserFiles::Result() {
  output_.clear();
  auto ssh = Shell({.host = source_.host,
                    .ssh_port = source_.port,
                    .user = source_.login,
                    .password = source_.password,
                    .key = source_.key});
  ssh.SetTimeout(Silence);
  std::string excluded;
  for (const std::string& path : excluded_) excluded += " --exclude=" + axo_proc::Escape("./" + path);
  // Without the home itself: its owner and mode are this server's.
  const auto members = [&](const std::string& which) {
    return "find . -mindepth 1 -maxdepth 1 " + which + " -name " + Logs + " -print0 | tar -cf - --anchored" + excluded +
           " --null -T -";
  };
  const int files = Copy(ssh, members("!"), overwrite_);
  const int logs = Copy(ssh, members(""), false);
  return files ? files : logs == ChangedMeanwhile ? 0 : logs;
}

int SyncUserFiles::Copy(axo_rpc::SSH& ssh, const std::string& members, bool overwrite) {
  // The shell's connection has one stream; what tar complains of waits in a file.
  const std::string words = str::Trim(ssh.Execute("mktemp /tmp/userimport.XXXXXXXXXX").Str());
  if (ssh.Result() != 0 || words.empty()) throw axo_err::Error("userimport", "files_read", source_.host);

  std::vector<std::string> line = {"stdbuf",
                                   "-oL",
                                   "tar",
                                   "-xvpf",
                                   "-",
                                   "--no-same-owner",
                                   "--quoting-style=literal",
                                   "--warning=no-timestamp",
                                   overwrite ? "--overwrite" : "--skip-old-files"};
  if (!target_.directory.empty()) line.insert(line.end(), {"-C", target_.directory});
  axo_proc::Execute tar(line, axo_proc::Execute::InPipe | axo_proc::Execute::OutAndErr);
  tar.SetUser(user_).SetEnv({{"LANG", "C.UTF-8"}}).Run();
  auto said = std::async(std::launch::async, [&out = tar.Out()] { return Unpacked(out); });

  ssh.Execute("su -s /bin/sh " + axo_proc::Escape(user_) + " -c " + axo_proc::Escape(Line(source_.directory, members)) +
              " 2>" + axo_proc::Escape(words));
  std::string piece(Piece, '\0');
  auto& from = ssh.Out();
  while (from.read(piece.data(), static_cast<std::streamsize>(piece.size())), from.gcount() > 0)
    if (!tar.In().write(piece.data(), from.gcount())) break;
  tar.CloseIn();
  const Unpacked unpacked = said.get();
  output_ += unpacked.complaints;
  const int written = tar.Result();
  RemovePartial(target_.directory, unpacked.partial);
  if (written != 0) ssh.Disconnect();
  const int read = written != 0 ? 0 : ssh.Result();
  output_ += ssh.Execute("cat " + axo_proc::Escape(words) + "; rm -f " + axo_proc::Escape(words)).Str();
  return read ? read : written;
}

}  // namespace userimport
