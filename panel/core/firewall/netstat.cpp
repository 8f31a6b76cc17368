/*
 * Asks ss who listens and files each endpoint under the name of its process; the set for a name
 * merges workers that share a socket.
 */
#include <core/firewall/netstat.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

void tvo_netstat::NetSrv::GetSrv() {
  auto lines = str::Split<StringVector>(
      axo_proc::Execute({axo_file::GetFullPath("ss"), "-Hlntup"}, axo_proc::Execute::OutPipe).Str(), "\n");
  std::map<std::string, StringSet> endpoints;
  // tcp LISTEN 0 511 [::]:80 [::]:* users:(("nginx",pid=7,fd=6),("nginx",pid=8,fd=6))
  for (auto& line : lines) {
    std::string address;
    // Five words are taken and the last one stays: for the sample, address is "[::]:80" and line
    // begins at the peer.
    for (int column = 0; column < 5; ++column) address = str::GetWord(line);
    if (address.find('%') != std::string::npos) continue;
    const std::string port = ":" + str::RGetWord(address, ':');
    // One pass for each process in users, up to an empty rest.
    for (str::GetWord(line, "(\""); !line.empty(); str::GetWord(line, "(\"")) {
      auto& own = endpoints[str::GetWord(line, "\",pid=")];
      if (address == "*") {
        own.insert({"0.0.0.0" + port, "::" + port});
      } else {
        own.insert(axo_net::ClearIp(address) + port);
      }
    }
  }
  processes_.clear();
  for (const auto& [name, own] : endpoints) processes_[name]["ip"] = str::Join(own, " ");
}
