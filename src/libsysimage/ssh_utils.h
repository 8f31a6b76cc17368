#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

/// Another machine, over a connection that is logged in there as root: what it runs, its processes, its panel. Its
/// files are in ssh_utils_file.h.
namespace ssh_utils {

namespace os_info {

/// The processor, as "uname -m" says it.
std::string Arch(axo_rpc::SSH& ssh);
/// Throws remote_uptime.
axo_date::DateTime BootDate(axo_rpc::SSH& ssh);
/// One of axo_env::OsTypeEnum, 0 when it is none of them.
int Type(axo_rpc::SSH& ssh);
/// Such as "12.5"; empty when it can't be told.
std::string Version(axo_rpc::SSH& ssh);
/// Name and version, such as "Debian 12.5"; empty for systems that the panel doesn't run on.
std::string GetOs(axo_rpc::SSH& ssh);

}  // namespace os_info

/// Sends a signal; the result is the exit status of "kill". An id below 1 stands for no process.
int Kill(axo_rpc::SSH ssh, int pid, int signal);
bool ProcessExists(axo_rpc::SSH ssh, int pid);
/// Asks a process to end, and kills it when it still runs after so many seconds. Whether it is gone, after at most so
/// many more.
bool Terminate(axo_rpc::SSH ssh, int pid, int term_wait, int kill_wait);

/// Calls a function of the panel that is installed over there in that folder. Throws the error that it answers with.
axo_xml::Xml AxoCtl(axo_rpc::SSH& ssh, const std::string& dir, const std::string& manager, const std::string& function,
                    const StringMap& params);

/// The file with the keys of the hosts that ssh may talk to: the path "KnownHosts" of the settings, else root's own.
std::string KnownHosts();
/// The options with which ssh talks to nobody whose key isn't in that file, asks nothing and doesn't wait for a dead
/// host. The path stands in them as it is given: for a line of shell it is escaped before.
std::string SshOptions(const std::string& known_hosts);
/// A line of shell that runs a command on a host.
std::string BuildSshCmd(const std::string& command, const std::string& host, const std::string& key);

/// Ends the file with a line end, unless it is empty or has one.
void FixPublicKey(const std::string& path);

}  // namespace ssh_utils
