#pragma once
#include <libaxo/axosession.h>
#include <tvoapi/auth.h>
#include <tvoapi/connection.h>

#include <cstdint>
#include <memory>
#include <string>

namespace tvo_api {

class Action;

/// One function being run: its parameters, its reply, who asks and how. It lives as long as the run; connection,
/// identity and function must outlive it.
class Session : public axo_session::BaseSession {
 public:
  const BaseConnection& conn;
  const Authen& auth;
  const Action& action;

  Session(const BaseConnection& connection, const Authen& who, const Action& function);
  ~Session() override;

  // Parameters set here lie over those of the connection.
  std::string Param(const std::string& name) const override;
  void DelParam(const std::string& name) override;
  void GetParams(StringVector& names) const override;
  bool Has(const std::string& name) const override;
  uint32_t GetRecordLimit() override;

  /// What a form's field held when the form was shown.
  std::string OldValue(const std::string& name) const;

  // Advice that a user sees until he closes it.
  bool ShowTips() const;
  bool WantTip(const std::string& name) const;
  void DropTip(const std::string& name) const;
  void NewTip(const std::string& name);

  /// The panel's address for links in mails and pages; empty when nobody asked over the network.
  std::string GetManagerUrl();

  // What a client that waits for a long request sees. A comment is a message "progress_...", a step the unit of a
  // total. Without such a client nothing happens.
  class ProgressStatus;
  int64_t ProgressAddSteps(int steps);
  int64_t ProgressAddDone(int steps);
  int64_t ProgressNextStep(const std::string& msg, const std::string& param = {});
  void ProgressSetComment(const std::string& msg, const std::string& param = {});
  /// Steps that end by themselves: when this process has been replaced, and when a file has reached its size.
  int64_t ProgressAddRestart(int weight, const std::string& msg);
  int64_t ProgressAddFile(const std::string& path, int64_t size, int weight, const std::string& msg);

 private:
  void InitProgress();
  void DropProgress(bool force);

  StringSet deleted_;
  std::shared_ptr<ProgressStatus> progress_;
  axo_xml::XmlNode tips_;
  int exceptions_;
};

/// Whether the session's request changes data.
bool IsModify(const Session& ses);

// Ways to leave a running function.

/// Ends the function quietly; the caller gets what the reply holds so far.
[[noreturn]] void SkipAll();
/// Ends the work on the current element of a group operation; the others go on.
[[noreturn]] void SkipOne();
enum SkipDepth {
  SkipCaller = 0,  // all calls up to the request from outside
  SkipCall = 1,    // as SkipAll
  SkipElement = 2  // as SkipOne
};
[[noreturn]] void Skip(SkipDepth depth);

/// Runs the whole request again, as when the caller's rights have changed. Four times at most.
[[noreturn]] void RestartRequest(bool flag);
struct _RestartRequest {
  bool flag;
};

}  // namespace tvo_api
