// Run by cron every few minutes: tells the receiver in the panel's setting MetricReceiverAddr (a host and port that
// speak HTTPS) how the server is. Without that setting nothing leaves the server.
#include <json/json.h>
#include <launcher/tvomain.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axorpc_json.h>
#include <sys/statvfs.h>
#include <sys/sysinfo.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

#include <cstdlib>
#include <sstream>

namespace {

Json::Value Measure() {
  Json::Value state;
  state["host"] = axo_net::GetHostName();
  state["time"] = static_cast<Json::Int64>(time(nullptr));
  double load = 0;
  if (getloadavg(&load, 1) == 1) state["load"] = load;
  struct sysinfo memory {};
  if (sysinfo(&memory) == 0) {
    state["memory_total"] = static_cast<Json::UInt64>(memory.totalram) * memory.mem_unit;
    state["memory_free"] = static_cast<Json::UInt64>(memory.freeram + memory.bufferram) * memory.mem_unit;
    state["uptime"] = static_cast<Json::Int64>(memory.uptime);
  }
  struct statvfs disk {};
  if (statvfs("/", &disk) == 0) {
    state["disk_total"] = static_cast<Json::UInt64>(disk.f_blocks) * disk.f_frsize;
    state["disk_free"] = static_cast<Json::UInt64>(disk.f_bavail) * disk.f_frsize;
  }
  return state;
}

}  // namespace

extern "C" int tvomain(int, char**) {
  axo_log::Init("metric", axo_log::INFO);
  tvo_api::SetAxoName("panvera");
  const std::string receiver = axo_cf::GetParam("MetricReceiverAddr");
  if (receiver.empty()) return EXIT_SUCCESS;
  std::ostringstream answer;
  axo_rpc::HttpQuery()
      .SetTimeout(20)
      .SetHeader("Content-Type", "application/json")
      .Post("https://" + receiver + "/", axo_rpc::JsonText(Measure()), answer);
  return EXIT_SUCCESS;
}
