#pragma once
#include <tvoapi/action.h>

#include <string>

namespace tvo_api {

/// Hands the backups of a cluster's nodes to their own panels, which have the functions "backup.backupnode" and so on.
/// A module of a cluster derives from it, and says how a node is reached.
class BackupBalancer : public Action {
 public:
  explicit BackupBalancer(const std::string& name);

  void Execute(Session&) const override {}

  /// Runs a function on a node's panel and returns its answer. Throws the error that it answers.
  virtual axo_xml::Xml CallNode(const std::string& node, const std::string& func, StringMap params) const = 0;

  virtual void BackupNode(const std::string& node, StringMap params) const;
  /// Both get what the node has made since they were last asked, and say whether it is done.
  virtual bool GetBackuped(const std::string& node, StringMap params, std::string* pack) const;
  virtual void RestoreNode(const std::string& node, StringMap params) const;
  virtual bool GetRestored(const std::string& node, StringMap params, std::string* pack) const;
  virtual void Terminate(const std::string& node, StringMap params) const;

 private:
  /// One of its own functions: hands its parameters on.
  class Part : public Action {
   public:
    using Call = void (*)(const BackupBalancer& balancer, Session& ses, const std::string& node,
                          const StringMap& params);
    Part(const std::string& name, const BackupBalancer* balancer, const StringList& params, Call call)
        : Action(name, balancer), balancer_(balancer), params_(params), call_(call) {}
    void Execute(Session& ses) const override;

   private:
    const BackupBalancer* balancer_;
    StringList params_;
    Call call_;
  };
  bool Poll(const std::string& node, const char* func, const StringMap& params, std::string* pack) const;

  Part backupnode_, getbackuped_, restorenode_, getrestored_, terminate_;
};

}  // namespace tvo_api
