#include <backup/balancer.h>

namespace tvo_api {

namespace {

void Answer(Session& ses, bool finished, const std::string& pack) {
  ses.NewNode("pack", pack);
  if (finished) ses.NewNode("finished");
}

}  // namespace

BackupBalancer::BackupBalancer(const std::string& name)
    : Action(name, axo_access::AccessSuper),
      backupnode_(
          "backupnode", this, {"plan", "backup", "settings", "pack"},
          [](const auto& all, Session&, const auto& node, const auto& params) { all.BackupNode(node, params); }),
      getbackuped_("getbackuped", this, {"plan", "backup"},
                   [](const auto& all, Session& ses, const auto& node, const auto& params) {
                     std::string pack;
                     const bool finished = all.GetBackuped(node, params, &pack);
                     Answer(ses, finished, pack);
                   }),
      restorenode_(
          "restorenode", this, {"backup", "settings", "pack"},
          [](const auto& all, Session&, const auto& node, const auto& params) { all.RestoreNode(node, params); }),
      getrestored_("getrestored", this, {"backup"},
                   [](const auto& all, Session& ses, const auto& node, const auto& params) {
                     std::string pack;
                     const bool finished = all.GetRestored(node, params, &pack);
                     Answer(ses, finished, pack);
                   }),
      terminate_("terminate", this, {"plan", "backup"},
                 [](const auto& all, Session&, const auto& node, const auto& params) { all.Terminate(node, params); }) {
}

void BackupBalancer::Part::Execute(Session& ses) const {
  StringMap params;
  for (const auto& name : params_) params[name] = ses.Param(name);
  call_(*balancer_, ses, ses.Param("node"), params);
}

bool BackupBalancer::Poll(const std::string& node, const char* func, const StringMap& params, std::string* pack) const {
  const auto answer = CallNode(node, func, params);
  *pack = answer.GetRoot().Text("pack");
  return bool(answer.GetRoot().FindNode("finished"));
}

void BackupBalancer::BackupNode(const std::string& node, StringMap params) const {
  CallNode(node, "backup.backupnode", params);
}

bool BackupBalancer::GetBackuped(const std::string& node, StringMap params, std::string* pack) const {
  return Poll(node, "backup.getbackuped", params, pack);
}

void BackupBalancer::RestoreNode(const std::string& node, StringMap params) const {
  CallNode(node, "backup.restorenode", params);
}

bool BackupBalancer::GetRestored(const std::string& node, StringMap params, std::string* pack) const {
  return Poll(node, "backup.getrestored", params, pack);
}

void BackupBalancer::Terminate(const std::string& node, StringMap params) const {
  CallNode(node, "backup.terminate", params);
}

}  // namespace tvo_api
