/*
 * Runs one step of a pass and turns its reply into a PassResult, or writes a PassResult as such a
 * reply. The step is mapped to a function, called within the session or as a local request, and
 * its document ends in Read unless the request was aborted. SaveToOutput and Read are the two ends
 * of one format: they share the node names, the reply words in States and the parameters joined by
 * line ends, so a change to one needs the same change in the other.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvocommonbase/datapass/pass.h>
#include <tvocommonbase/datapass/private.h>

#include <algorithm>

namespace datapass {
namespace {

// The two words differ for Done alone: ToState gives "done" while the reply carries "ok". A state
// without a row here makes ToState and SaveToOutput throw.
const struct StateWords {
  PassResultState state;
  const char *stored, *reply;
} States[] = {{PassResultState::Done, "done", "ok"},
              {PassResultState::Fail, "fail", "fail"},
              {PassResultState::Running, "running", "running"}};

const StateWords* WordsOf(PassResultState state) {
  const auto found = std::ranges::find(States, state, &StateWords::state);
  return found == std::end(States) ? nullptr : found;
}

// The entry "type" lands in the caller's own map. It is what tells a commit from a rollback later,
// since both run datapass.finalize; EventSharedRoots in passdomain_queue.cpp reads it.
std::string FunctionOf(const std::string& step, StringMap& params) {
  if (step != "commit" && step != "rollback") return "datapass.proceed";
  params["type"] = step;
  return "datapass.finalize";
}

}  // namespace

void PassDescr::Validate() const {
  for (const auto& [name, value] : {std::pair{"type", &type}, {"elid", &elid}, {"repr", &repr}, {"descr", &descr}})
    if (value->empty()) throw axo_err::Missed("pass_descr_field", name);
  if (maxtrys < 1) throw axo_err::Value("pass_descr_field", "maxtrys");
  if (commit_prio > 1000) throw axo_err::Value("pass_descr_field", "commit_prio");
}

PassResult::PassResult(const std::string& subject, PassResultState state) : subject_(subject), state_(state) {}

// The result starts as Fail, so an aborted request, which sets only a message, still counts as a
// failure.
PassResult::PassResult(const tvo_api::Session& ses, const std::string& step, StringMap& params,
                       PassQueryThreading threading)
    : PassResult(step, PassResultState::Fail) {
  if (threading != PassQueryThreading::InProcess) {
    Request(step, params);
    return;
  }
  const std::string func = FunctionOf(step, params);
  Read(tvo_api::InternalCall(ses, func, params));
}

PassResult::PassResult(const std::string& step, StringMap& params) : PassResult(step, PassResultState::Fail) {
  Request(step, params);
}

void PassResult::Request(const std::string& step, StringMap& params) {
  const std::string func = FunctionOf(step, params);
  const auto answer = axo_client::Local("panvera", EngineAddress).Query("func=" + func, params);
  answer.is_aborted() ? SetErrorMsg("aborted") : Read(answer.xml);
}

PassResult& PassResult::Read(const axo_xml::Xml& reply) {
  const axo_xml::XmlNode root = reply.GetRoot();
  if (!root || !root.FindNode("ok")) {
    // Set again because Read is public and may be called on a result that holds another state.
    state_ = PassResultState::Fail;
    return SetErrorMsg("unknown");
  }
  const auto text = [&root](const char* name) { return root.Text(name); };
  const std::string word = text("pass_status");
  const auto found = std::ranges::find(States, word, &StateWords::reply);
  // An unknown word throws before anything is overwritten, so the result keeps its earlier state
  // and messages.
  if (found == std::end(States)) throw axo_err::Error("pass_value", "pass_status", word);
  state_ = found->state;
  descr_ = text("pass_descr_msg");
  str::Split(text("pass_descr_params"), "\n", descr_params_);
  error_ = text("pass_error_msg");
  str::Split(text("pass_error_params"), "\n", error_params_);
  end_ = axo_date::DateTime();
  return *this;
}

void PassResult::SaveToOutput(tvo_api::Session& ses) const {
  const auto words = WordsOf(state_);
  if (!words) throw axo_err::Error("unknown", "result_state", "add result state to SaveToOutput() method");
  ses.NewNode("pass_status", words->reply);
  ses.NewNode("pass_descr_msg", descr_);
  ses.NewNode("pass_descr_params").AppendCData(str::Join(descr_params_, "\n"));
  ses.NewNode("pass_error_msg", error_);
  ses.NewNode("pass_error_params").AppendCData(str::Join(error_params_, "\n"));
  ses.Ok();
}

PassResult& PassResult::SetDescrMsg(const std::string& name) {
  descr_ = name;
  return *this;
}

PassResult& PassResult::SetDescrParam(const std::string& name, const std::string& value) {
  descr_params_[name] = value;
  return *this;
}

PassResult& PassResult::SetErrorMsg(const std::string& name) {
  error_ = name;
  return *this;
}

PassResult& PassResult::SetErrorMsgParam(const std::string& name, const std::string& value) {
  // Parameters travel as one text with a line end between them; a line end inside a value would be
  // read back as the start of another parameter.
  error_params_[name] = str::Replace(value, "\n", " ");
  return *this;
}

std::string PassResult::ToState() const {
  const auto words = WordsOf(state_);
  if (!words) throw axo_err::Missed("trystatus_enum", "PassResultState");
  return words->stored;
}

std::string PassResult::GetDescr() const {
  return descr_.empty() ? "pass_" + subject_ : descr_;
}

std::string PassResult::GetError() const {
  return error_.empty() ? "pass_" + subject_ : error_;
}

PassError& PassError::SetErrorMsgParam(const std::string& name, const std::string& value) {
  params_[name] = value;
  return *this;
}

PassError& PassError::SetErrorMsgParams(const StringMap& params) {
  params_ = params;
  return *this;
}

}  // namespace datapass
