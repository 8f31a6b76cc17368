#pragma once
#include <libaxo/axotypes.h>

#include <string>

#include "sourcepanel.h"

namespace userimport_bin {

/// Gives the user shell access on the source for as long as the object lives, unless he has it. Throws when the source
/// refuses; nothing has changed then.
class RemoteShellSwitch {
 public:
  virtual ~RemoteShellSwitch();
  RemoteShellSwitch(const RemoteShellSwitch&) = delete;

 protected:
  RemoteShellSwitch(const StringMap& params, const char* flag);

 private:
  bool BuildQuery(std::string& query);
  void Turn(bool on);

  const char* flag_;
  bool active_ = false;
  std::string username_, url_;
  SourcePanel source_;
};

/// For the panel's previous major version.
struct RemoteShellSwitch4 : RemoteShellSwitch {
  explicit RemoteShellSwitch4(const StringMap& params) : RemoteShellSwitch(params, "shell") {}
};

struct RemoteShellSwitch5 : RemoteShellSwitch {
  explicit RemoteShellSwitch5(const StringMap& params) : RemoteShellSwitch(params, "limit_shell") {}
};

}  // namespace userimport_bin
