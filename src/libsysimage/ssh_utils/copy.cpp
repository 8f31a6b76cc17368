#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libsysimage/ssh_utils.h>
#include <libsysimage/ssh_utils/command.h>
#include <libsysimage/ssh_utils_file.h>

namespace ssh_utils::file {

using axo_proc::Escape;
using axo_rpc::SSH;

namespace {

// Two tars, one here and one there, at the ends of the connection. The first one gets these arguments.
std::uint64_t Stream(const StringVector& arguments, SSH& ssh, const std::string& remote, const std::string& options) {
  StringVector line = {"tar", "-c" + options + "pf", "-"};
  line.insert(line.end(), arguments.begin(), arguments.end());
  axo_proc::Execute local(line, axo_proc::Execute::OutPipe);
  std::istream& archive = local.Out();
  ssh.Execute("tar " + Escape("-x" + options + "pf") + " - -C " + Escape(remote));
  const std::uint64_t total = Pump(archive, ssh.In());
  local.CloseOut();  // it may have more to say than the other side takes
  if (local.Result() != 0 || ssh.Result() != 0) throw axo_err::Error("scp_failed");
  return total;
}

// rsync splits the line of its remote shell at blanks itself.
int Rsync(std::string local, const std::string& list, const std::string& host, const std::string& shell,
          const std::string& remote, const std::string& options) {
  if (host.starts_with('-')) throw axo_err::Value("host", host);  // ssh would take it for an option
  if (local.empty()) local = axo_file::GetCurrentDir();
  const std::string name = host.find(':') == std::string::npos ? host : "[" + host + "]";
  return axo_proc::Execute("rsync -avrs " + options + " -e " + Escape(shell) + " --files-from=" + Escape(list) +
                               " -- " + Escape(local) + " " + Escape(name + ":" + remote + "/") + " >" +
                               Escape("var/rsync-node-" + host + ".log"),
                           0)
      .Result();
}

// A list file of these paths, for as long as the call takes.
template <class Call>
int WithList(const StringVector& paths, Call call) {
  StringVector lines;
  for (const auto& path : paths) {
    if (path.find_first_of("\r\n") != std::string::npos) throw axo_err::Value("path", path);  // would be two
    lines.push_back(path.starts_with('#') || path.starts_with(';') ? "./" + path : path);     // would be a comment
  }
  const axo_file::Tmp list("/tmp/filelist");
  axo_file::Write(list.path, str::Join(lines, "\n"));
  return call(list.path);
}

}  // namespace

std::uint64_t CopyViaTar(const std::string& name, const std::string& local, SSH& ssh, const std::string& remote,
                         const std::string& options) {
  return CopyViaTar(StringVector{name}, local, ssh, remote, options);
}

std::uint64_t CopyViaTar(const StringVector& names, const std::string& local, SSH& ssh, const std::string& remote,
                         const std::string& options) {
  StringVector arguments = {"-C", local, "--"};
  for (const auto& name : names)
    if (!name.empty()) arguments.push_back(name);
  ssh.SetTimeout(300);
  return Stream(arguments, ssh, remote, options);
}

std::uint64_t CopyViaTar(const std::string& path, SSH& ssh, const std::string& remote, const std::string& options) {
  MkDir(ssh, remote);
  return Stream({"--", path}, ssh, remote, options);
}

int CopyViaRsync(std::string local, const std::string& list, const std::string& host, const std::string& key,
                 const std::string& remote, const std::string& known_hosts, const std::string& options) {
  const std::string shell = "ssh -l root " + SshOptions(known_hosts) + " -i " + key;
  return Rsync(std::move(local), list, host, shell, remote, options);
}

int CopyViaRsync(std::string local, const StringVector& paths, const std::string& host, const std::string& key,
                 const std::string& remote, const std::string& known_hosts, const std::string& options) {
  return WithList(paths, [&](const std::string& list) {
    return CopyViaRsync(local, list, host, key, remote, known_hosts, options);
  });
}

int CopyViaRsyncOrvik(std::string local, const std::string& list, const std::string& host, const std::string& key,
                      const std::string& remote, const std::string& known_hosts, int port) {
  const std::string shell =
      "ssh " + (port ? "-p " + str::Str(port) + " " : "") + "-l root " + SshOptions(known_hosts) + " -i " + key;
  return Rsync(std::move(local), list, host, shell, remote, "");
}

int CopyViaRsyncOrvik(std::string local, const StringVector& paths, const std::string& host, const std::string& key,
                      const std::string& remote, const std::string& known_hosts, int port) {
  return WithList(paths, [&](const std::string& list) {
    return CopyViaRsyncOrvik(local, list, host, key, remote, known_hosts, port);
  });
}

}  // namespace ssh_utils::file
