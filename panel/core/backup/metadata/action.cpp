#include <core/backup/metadata/metadata.h>

namespace tvopriv_action_metadata {
namespace {

/// Without a name the calls would run as the panel itself, with whatever a document asks for.
const std::string& Named(const std::string& user) {
  if (user.empty()) throw axo_err::Value("user", user);
  return user;
}

/// "backup2.metadata": what a user has in the panel, as a part of his backup.
class ActionMetadata : public backup2::BackupAction {
 public:
  ActionMetadata() : BackupAction("metadata") {}

  void List(tvo_api::Session& ses, const std::string& user) const override {
    if (user != "root") ses.NewNode("system").AppendChild("spec").SetProp("type", "xml").SetProp("name", "metadata");
  }
  void Dump(backup2::BackupContext& context) const override {
    tvopriv_action_metadata::Dump(Named(context.user), context.filename);
  }
  void Restore(backup2::BackupContext& context) const override {
    Named(context.user);
    tvopriv_action_metadata::Restore(context);
  }
};

/// "backup2.zones": the administrators' own DNS zones, as a part of the server's backup.
class ActionZones : public backup2::BackupAction {
 public:
  ActionZones() : BackupAction("zones") {}

  void List(tvo_api::Session& ses, const std::string& user) const override {
    if (user == "root") ses.NewNode("system").AppendChild("spec").SetProp("type", "xml").SetProp("name", "zones");
  }
  void Dump(backup2::BackupContext& context) const override { DumpZones(context.filename); }
  void Restore(backup2::BackupContext& context) const override { RestoreZones(context); }
};

TVO_MODULE(backupmetadata, "") {
  new ActionMetadata;
  new ActionZones;
}

}  // namespace
}  // namespace tvopriv_action_metadata
