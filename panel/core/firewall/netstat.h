#pragma once
#include <libaxo/axotypes.h>

#include <map>
#include <string>

namespace tvo_netstat {

/// Who listens on which TCP and UDP ports.
class NetSrv {
 public:
  /// Reads the table. That looks into every process, so it is nothing for a list or a loop.
  void GetSrv();
  /// By the name of the process. "ip" holds its endpoints with blanks between them: "0.0.0.0:80 :::80". Addresses that
  /// hold on one interface only are left out.
  const std::map<std::string, StringMap>& GetParam() const { return processes_; }

 private:
  std::map<std::string, StringMap> processes_;
};

}  // namespace tvo_netstat
