#pragma once
#include <tvoapi/action.h>

#include <string>

/// How a module takes part in backups with data that it dumps and restores itself. Other modules may include this.
namespace backup2 {

/// The parameters of a request, each under its own name.
struct BackupContext {
  explicit BackupContext(const tvo_api::Session& ses);

  std::string elid;
  std::string user;
  std::string filename;  // to write or to read
  std::string type;
  std::string name;
  std::string reseller_owner;
  std::string report_owner;
  std::string deleted;  // when he was deleted, if he comes back: see DeletedToCreatedInfo
  bool fresh = false;   // he wasn't here when his restore began, whatever has become of it since
  bool ours = false;    // the panel has saved it itself: no customer has written it
  bool sealed = false;  // nor anybody else where it was kept
  bool typed = false;   // but for who knows the password that the reader has typed
  bool keep = false;    // who is here gets only what is missing
  StringSet late;       // databases that are asked for one by one afterwards, and perhaps "scheduler", his jobs
  bool rest = false;    // his new sites rest until "webdomain.wake"
  StringMap cparams;    // all "cparam_NAME", by NAME
};

/// "backup2.NAME" with the "command" dump or restore, for root and the panel itself.
class BackupAction : public tvo_api::Action {
 public:
  explicit BackupAction(const std::string& name);

  void Execute(tvo_api::Session& ses) const override;

  /// Adds to the reply of "backup2.item.info" what a backup of that user holds.
  virtual void List(tvo_api::Session& ses, const std::string& user) const = 0;
  virtual void Dump(BackupContext& context) const = 0;
  virtual void Restore(BackupContext& context) const = 0;
};

}  // namespace backup2
