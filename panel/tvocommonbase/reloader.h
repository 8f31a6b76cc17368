#pragma once
#include <tvoapi/action.h>

#include <memory>
#include <string>

namespace reloader {

/// A panel function that asks for a reload of a service and returns at once. Requests that come close together share
/// one reload, which starts two seconds after the first of them at the earliest. With the parameter "hard" on, or when
/// the soft command fails, the hard one runs. Failures are only logged.
///
/// A mistake in its files would end many a service at its restart. So the hard command runs only if `test` succeeds, a
/// line that says whether the service takes its files. Else it runs on as it is, administrators read a problem, and the
/// reload is made up for once the test succeeds. A soft command that could end the service begins with that test too.
///
/// A call of the group function asks all its reloaders. Whoever changes a service's files leaves that to the commit:
///
///   new axo_job::CallOnCommit("web.restart", "");
class Reloader : public tvo_api::Action {
 public:
  /// `delay_param` names the setting with the least number of seconds between two reloads. The commands are shell
  /// lines, and must fail for a service that doesn't run: `systemctl reload` does, `service NAME reload` may not.
  Reloader(const std::string& group, const std::string& name, const std::string& delay_param,
           const std::string& soft_command, const std::string& hard_command, const std::string& test = "");
  /// Carries out at once a reload that is still owed.
  ~Reloader() override;

  void Execute(tvo_api::Session& ses) const override;
  /// Whether the service takes its files.
  bool Test() const;
  /// The body of its thread.
  void operator()();

 private:
  class EventGroupReload;
  struct Data;

  std::unique_ptr<Data> data_;
};

/// A hard command for a service that may have been switched off: by an administrator, or by a change of software, which
/// would find it running again. Then the line isn't run.
std::string UnlessOff(const std::string& service, const std::string& line);

/// Reports that problem for the reloader of that name: its service was found to refuse its files.
void ReportRefusal(const std::string& name, bool hard, const std::string& reason);

}  // namespace reloader
