/*
 * Carries out "backup2.NAME" for a module: Execute reads the request into a BackupContext and
 * hands it to the module's own Dump or Restore. Each such action also hangs an event on
 * "backup2.item.info", through which List adds to that reply.
 */
#include "backup_action.h"

#include <libaxo/axostr.h>

namespace backup2 {
namespace {

class Info : public tvo_api::Event {
 public:
  Info(const std::string& name, const BackupAction* action)
      : Event("backup2.item.info", name, After, ""), action_(action) {}

  void AfterExecute(tvo_api::Session& ses) const override { action_->List(ses, ses.Param("elid")); }

 private:
  // Not owned: the action has to live as long as the event.
  const BackupAction* action_;
};

}  // namespace

BackupContext::BackupContext(const tvo_api::Session& ses)
    : elid(ses.Param("elid")),
      user(ses.Param("user")),
      filename(ses.Param("filename")),
      type(ses.Param("type")),
      name(ses.Param("name")),
      reseller_owner(ses.Param("reseller_owner")),
      report_owner(ses.Param("report_owner")),
      deleted(ses.Param("deleted")),
      fresh(ses.Checked("fresh")),
      ours(ses.Checked("ours")),
      sealed(ses.Checked("sealed")),
      typed(ses.Checked("typed")),
      keep(ses.Checked("keep")),
      late(str::Split<StringSet>(ses.Param("late"), "\n")),
      rest(ses.Checked("rest")) {
  constexpr std::string_view prefix = "cparam_";
  // The names aren't known beforehand, so all parameters are looked through: "cparam_port" is kept
  // as cparams["port"].
  StringVector params;
  ses.GetParams(params);
  for (const auto& param : params)
    if (param.starts_with(prefix)) cparams[param.substr(prefix.size())] = ses.Param(param);
}

BackupAction::BackupAction(const std::string& name) : Action("backup2." + name, axo_access::AccessSuper) {
  new Info(name, this);
}

void BackupAction::Execute(tvo_api::Session& ses) const {
  const std::string command = ses.Param("command");
  BackupContext context(ses);
  if (command == "dump") return Dump(context);
  if (command == "restore") return Restore(context);
  // An empty or unknown command ends here, with neither Dump nor Restore called.
  throw axo_err::Value("command", command);
}

}  // namespace backup2
