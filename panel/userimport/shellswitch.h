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
  /// `file` holds the parameters, and remembers what was changed: the next run changes it back when this is killed.
  RemoteShellSwitch(const StringMap& params, const char* flag, const std::string& file);

 private:
  bool BuildQuery(std::string& query);
  void Turn(bool on);

  const char* flag_;
  const StringMap params_;
  const std::string file_;
  bool active_ = false;
  std::string username_, url_;
  SourcePanel source_;
};

/// For the panel's previous major version.
struct RemoteShellSwitch4 : RemoteShellSwitch {
  RemoteShellSwitch4(const StringMap& params, const std::string& file) : RemoteShellSwitch(params, "shell", file) {}
};

struct RemoteShellSwitch5 : RemoteShellSwitch {
  RemoteShellSwitch5(const StringMap& params, const std::string& file)
      : RemoteShellSwitch(params, "limit_shell", file) {}
};

}  // namespace userimport_bin
