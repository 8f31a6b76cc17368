#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <string>

namespace tvo_api {
class Session;
}

/// The transfer of objects from one user to another. A transfer is a queue (passer.h) with one pass for each object;
/// the module of the object answers the steps of that pass (executor.h). Here is what they say to each other.
namespace datapass {

/// A pass that is planned.
struct PassDescr {
  int maxtrys = 1;
  int commit_prio = 0;  // the smaller one commits first; at most 1000
  std::string type;     // of the executor
  std::string elid;
  std::string repr;   // the object as people read it
  std::string descr;  // a message such as "move_domain"

  /// Throws Missed or Value "pass_descr_field" with the field's name.
  void Validate() const;
};

/// In bytes.
struct SizeDescr {
  std::int64_t whole_size = 0;
  std::int64_t owner_size = 0;
};

enum class PassResultState { Done = 0, Fail = 1, Running = 2 };
enum class PassQueryThreading { OwnRequest = 0, InProcess = 1 };

/// The answer of one step. Its messages are those of the error "datapass_spec": "msg_error_datapass_spec_NAME" in the
/// messages "axoerror_datapass_spec", with a place "__name__" for each parameter.
class PassResult {
 public:
  PassResult(const std::string& subject, PassResultState state);
  /// Runs a step and reads its answer. For "commit" and "rollback" `params` gets the entry "type". What the step throws
  /// is thrown here.
  PassResult(const tvo_api::Session& ses, const std::string& step, StringMap& params, PassQueryThreading threading);
  /// The same as a request of its own, for a thread without a session.
  PassResult(const std::string& step, StringMap& params);

  PassResult& SetDescrMsg(const std::string& name);
  PassResult& SetDescrParam(const std::string& name, const std::string& value);
  PassResult& SetErrorMsg(const std::string& name);
  /// Line ends in the value become blanks.
  PassResult& SetErrorMsgParam(const std::string& name, const std::string& value);

  PassResultState GetState() const { return state_; }
  /// "done", "fail" or "running".
  std::string ToState() const;
  /// "pass_" and the subject when no message was set.
  std::string GetDescr() const;
  std::string GetError() const;
  const StringMap& GetDescrParams() const { return descr_params_; }
  const StringMap& GetErrorParams() const { return error_params_; }
  axo_date::DateTime GetBeginTime() const { return begin_; }
  axo_date::DateTime GetEndTime() const { return end_; }

  /// Makes it the session's reply.
  void SaveToOutput(tvo_api::Session& ses) const;
  /// Takes over what a reply of SaveToOutput says; any other document is the failure "unknown".
  PassResult& Read(const axo_xml::Xml& reply);

 private:
  void Request(const std::string& step, StringMap& params);

  std::string subject_;
  PassResultState state_;
  std::string descr_;
  StringMap descr_params_;
  std::string error_;
  StringMap error_params_;
  axo_date::DateTime begin_;
  axo_date::DateTime end_;
};

/// What a step throws to fail with a message of its own. All that the step did is taken back.
///
///   throw datapass::PassError("no_cert").SetErrorMsgParam("name", name);
class PassError : public axo_err::Error {
 public:
  explicit PassError(const std::string& message) : Error("datapass_spec", message) {}

  PassError& SetErrorMsgParam(const std::string& name, const std::string& value);
  PassError& SetErrorMsgParams(const StringMap& params);
  const StringMap& GetErrorParams() const { return params_; }

 private:
  StringMap params_;
};

}  // namespace datapass
