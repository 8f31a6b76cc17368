#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotest.h>
#include <libsysimage/ssh_utils.h>
#include <libsysimage/ssh_utils/command.h>
#include <libsysimage/ssh_utils_file.h>
#include <libsysimage/str_utils.h>
#include <tvoapi/stdconfig.h>

#include <ctime>

static axo_log::Module logger("sshutils", "core");

namespace ssh_utils {

using axo_proc::Escape;
using axo_rpc::SSH;

namespace os_info {

namespace {

int Detect(SSH& ssh) {
  if (file::Exists(ssh, "/etc/redhat-release", "e")) {
    const std::string release = file::Read(ssh, "/etc/redhat-release");
    static const struct {
      const char* begin;
      int type;
    } names[] = {{"Fedora release", axo_env::Fedora},           {"CentOS release", axo_env::CentOS},
                 {"CentOS Linux release", axo_env::CentOS},     {"CloudLinux", axo_env::CloudLinux},
                 {"Scientific Linux release", axo_env::CentOS}, {"Virtuozzo Linux release", axo_env::VirtuozzoLinux}};
    for (const auto& name : names)
      if (release.starts_with(name.begin)) return name.type;
    return axo_env::RedHat;
  }
  if (file::Exists(ssh, "/etc/debian_version", "e")) {
    const bool ubuntu = file::Exists(ssh, "/etc/lsb-release", "e") &&
                        file::Read(ssh, "/etc/lsb-release").find("Ubuntu") != std::string::npos;
    return ubuntu ? axo_env::Ubuntu : axo_env::Debian;
  }
  return file::Exists(ssh, "/etc/gentoo-release", "e") ? axo_env::Gentoo : axo_env::Unknown;
}

std::string DebianVersion(SSH& ssh) {
  std::string text = file::Read(ssh, "/etc/debian_version");
  if (text.ends_with('\n')) text.pop_back();
  std::string major = str::GetWord(text, '.');
  std::string minor = str::GetWord(text, '.');
  if (minor.empty()) minor = "0";
  if (test::Numeric(major) && test::Numeric(minor)) return major + "." + minor;
  // A version in the making has only a name there.
  std::string issue = file::Read(ssh, "/etc/issue");
  for (std::string word = str::GetWord(issue); !word.empty(); word = str::GetWord(issue))
    if (word[0] >= '0' && word[0] <= '9') return word;
  return {};
}

std::string VersionOf(SSH& ssh, int type) {
  if (type == axo_env::Ubuntu) {
    StringMap release;
    str::SplitConfig(file::Read(ssh, "/etc/lsb-release"), release, "=", "");
    return release["DISTRIB_RELEASE"];
  }
  if (axo_env::IsDebianFamily(type)) return DebianVersion(ssh);
  if (!axo_env::IsRedHatFamily(type)) return {};
  const std::string version = ssh.Execute("rpm -q --qf '%{version}.%{release}' -f /etc/redhat-release").Str();
  const int status = ssh.Result();
  if (status == 0) return version;
  AXO_LOG(logger, ERROR, "failed to detect remote OS version, code %d, output: '%s'", status, version.c_str());
  return {};
}

}  // namespace

std::string Arch(SSH& ssh) {
  return str::Trim(ssh.Execute("uname -m").Str());
}

axo_date::DateTime BootDate(SSH& ssh) {
  std::string uptime;
  file::AssertExec(ssh, "cat /proc/uptime | grep -o '^[0-9]*'", "remote_uptime", &uptime);
  const axo_date::DateTime date(std::time(nullptr) - str::Int(uptime));
  AXO_DEBUG(logger, "Boot date: %s", date.AsDateTime().c_str());
  return date;
}

int Type(SSH& ssh) {
  const int type = Detect(ssh);
  AXO_LOG(logger, INFO, "os version: %06x", type);
  return type;
}

std::string Version(SSH& ssh) {
  return VersionOf(ssh, Type(ssh));
}

std::string GetOs(SSH& ssh) {
  static const std::map<int, std::string> names = {{axo_env::CentOS, "CentOS "},
                                                   {axo_env::CloudLinux, "CloudLinux "},
                                                   {axo_env::VirtuozzoLinux, "VirtuozzoLinux "},
                                                   {axo_env::Debian, "Debian "},
                                                   {axo_env::Ubuntu, "Ubuntu "}};
  const int type = Type(ssh);
  const auto name = names.find(type);
  return name == names.end() ? "" : name->second + VersionOf(ssh, type);
}

}  // namespace os_info

int Kill(SSH ssh, int pid, int signal) {
  // 0 and negative numbers would reach whole groups, -1 everything that runs there.
  if (pid <= 0) return 1;
  return ssh.Execute(str::Fmt("kill -? ?", signal, pid)).Result();
}

bool ProcessExists(SSH ssh, int pid) {
  return Kill(ssh, pid, 0) == 0;
}

bool Terminate(SSH ssh, int pid, int term_wait, int kill_wait) {
  const struct { int signal, wait; } steps[] = {{15, term_wait}, {9, kill_wait}};
  // A line that breaks says nothing about the process.
  const auto gone = [&] { return Kill(ssh, pid, 0) == 1; };
  if (gone()) return true;
  for (const auto& step : steps) {
    const std::time_t deadline = std::time(nullptr) + step.wait;
    Kill(ssh, pid, step.signal);
    bool done = gone();
    for (; !done && std::time(nullptr) < deadline; done = gone()) {
      AXO_DEBUG(logger, "Waiting for process %d", pid);
      axo_proc::Sleep(1000);
    }
    if (done) return true;
  }
  return false;
}

axo_xml::Xml AxoCtl(SSH& ssh, const std::string& dir, const std::string& manager, const std::string& function,
                    const StringMap& params) {
  StringMap words;
  for (const auto& [key, value] : params) words[Escape(key)] = Escape(value);
  const std::string reply = ssh.Execute(Escape(axo_file::ConcatPath(dir, "sbin/axoctl")) + " -m " + Escape(manager) +
                                        " -o xml " + Escape(function) + " " + str::JoinParams(words, " ", "="))
                                .Str();
  const axo_xml::XmlString document(reply);
  if (const auto error = document.GetNode("/doc/error")) throw axo_err::Error(error);
  return document;
}

std::string KnownHosts() {
  const std::string path = axo_cf::GetPath("KnownHosts");
  return path.empty() ? "/root/.ssh/known_hosts" : path;
}

std::string SshOptions(const std::string& known_hosts) {
  // A host that falls silent ends the command after a minute and a half.
  return "-o BatchMode=yes -o ConnectTimeout=10 -o ServerAliveInterval=30 -o StrictHostKeyChecking=yes -o "
         "UserKnownHostsFile=" +
         known_hosts;
}

std::string BuildSshCmd(const std::string& command, const std::string& host, const std::string& key) {
  using str::formater::MkNamed;
  if (host.starts_with('-')) throw axo_err::Value("host", host);  // an option can name a program to run
  return str::Fmt2("ssh -i {PRIVATEKEY} {IP} " + SshOptions(Escape(KnownHosts())) + " {CMD}",
                   MkNamed("privateKey", Escape(key)), MkNamed("ip", Escape(host)), MkNamed("cmd", Escape(command)));
}

void FixPublicKey(const std::string& path) {
  const std::string key = axo_file::Read(path);
  if (!key.empty() && !key.ends_with('\n')) axo_file::Write(path, key + "\n");
}

}  // namespace ssh_utils
