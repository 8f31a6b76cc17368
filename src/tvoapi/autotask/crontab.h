#pragma once
#include <string>

namespace tvo_api::task {

/// A system user's crontab, as the crontab program gives it.
struct Crontab {
  static constexpr int NoProgram = 127;  // or none for this user

  int status = 0;  // 0 when the text is the whole crontab
  std::string text;
  std::string errors;
};

/// Without a user it is that of the process's own one. A table of more than two megabytes is cut there.
Crontab ReadCrontab(const std::string& user = {});
/// Replaces it. The result tells of a failure: it is as it was then.
Crontab WriteCrontab(const std::string& user, std::string text);
Crontab RemoveCrontab(const std::string& user);

}  // namespace tvo_api::task
