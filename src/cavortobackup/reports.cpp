#include <backup/kit/request.h>
#include <cavortobackup/private.h>
#include <libaxo/axoproc.h>
#include <tvoapi/action.h>
#include <tvoapi/tvoapi.h>

namespace cavorto_backup {
namespace {

using tvo_api::Session;

/// A short run of the program sets the mark for which the one that works waits.
struct Report : tvo_api::Action {
  Report(const char* name, const char* key, const char* mode)
      : Action(name, axo_access::AccessAdmin), key(key), mode(mode) {}

  void Execute(Session& ses) const override {
    axo_proc::Execute run(
        {backup_pages::GetBuild().runner, "-m", tvo_api::GetAxoName(), std::string("--") + key, ses.Param(key), mode},
        axo_proc::Execute::OutAndErr);
    const std::string words = run.Str();
    if (run.Result() == 0) return;
    // Or the item would wait for ever, and with it all other plans.
    AXO_LOG(backup_pages::logger, WARNING, "%s '%s' isn't taken: %s", name().c_str(), ses.Param(key).c_str(),
            words.c_str());
    throw axo_err::Value(key, ses.Param(key));
  }

  const char* const key;
  const char* const mode;
};

}  // namespace

void MakeReports() {
  new Report("backup.continue", "backupkey", "continue");
  new Report("backup.break", "backupkey", "break");
  new Report("restore.success", "restorekey", "restoresuccess");
  new Report("restore.fail", "restorekey", "restorefail");
}

}  // namespace cavorto_backup
