// The addresses of the previous version.
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>

#include "pool.h"

namespace ippool {
namespace {

constexpr char ListFile[] = "/usr/local/panvera/etc/zonabel.iplist", Type[] = "dns";

void AddRange(const std::string& ip) {
  tvo_api::Submit("ipdb.edit", {{"range", ip}, {"iptype", Type}});
}

void ImportList() {
  for (std::string lines = axo_file::Read(ListFile); !lines.empty();) {
    std::string ip = str::GetWord(lines, '\n');
    if (!test::Ip(ip)) {
      AXO_LOG(logger, WARNING, "Import4: Invalid ip '%s'", ip.c_str());
      continue;
    }
    try {
      AddRange(ip);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Import4: Error creating ip-range: %s", e.what());
    }
  }
}

void ImportUsed(const StringMap& addresses) {
  for (const auto& [address, domain] : addresses) {
    const axo_net::Ip ip(address);
    try {
      AddRange(ip.Str());
      axo_ipdb::AllocIp(ip.Family(), domain, Type, ip.Str(), false);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Import4: Error allocating ip: %s", e.what());
    }
  }
}

}  // namespace
}  // namespace ippool

void axo_ipdb::Import4(const std::string& source, const StringMap& addresses) {
  using namespace ippool;
  IPDBAccessor::Get().With([&](IpDb&) {
    if (source != "zonabel") return;
    if (GetCurrentType() != 0) {
      AXO_LOG(logger, WARNING, "%s", "Import4: integration with Numarel is active, exiting");
      return;
    }
    ImportList();
    ImportUsed(addresses);
  });
}
