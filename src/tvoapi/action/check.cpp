/*
 * Runs a value check as a function: a good value comes back in the reply, a bad one is thrown as
 * axo_err::Value, described by the check's name and result. An empty value passes without Check
 * being asked.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/connection.h>
#include <tvoapi/error.h>

namespace tvo_api {

void CheckValue::Execute(Session& ses) const {
  ses.xml.GetRoot().SetProp("stylesheet", "validator");
  std::string value = ses.Param("value");
  if (trim_) str::inpl::Trim(value);
  StringMap params;
  const Result result = value.empty() ? Result(true) : Check(value, ses.Param("args"), params);
  if (result) {
    ses.NewNode("value", value);
    return;
  }

  if (const auto shown = params.find("orig_value"); shown != params.end()) {
    value = shown->second;
  } else if (ses.Has("orig_value")) {
    value = ses.Param("orig_value");
  }
  // For "check.ip" the message "v4" gives "ip_v4", while "_range" drops the check's name and gives
  // "range".
  std::string desc = name().substr(std::string("check.").size());
  if (str::StartsWith(result.message, "_")) {
    desc = result.message.substr(1);
  } else {
    str::inpl::Append(desc, result.message, "_");
  }
  const std::string field = ses.Param("name");
  axo_err::Value error(field.empty() ? "value" : field, value, desc, ses.Param("args"));
  for (const auto& [name, text] : params) {
    if (str::StartsWith(name, "#")) {
      error.add_message(name.substr(1), text);
    } else {
      error.add_param(name, text);
    }
  }
  // The form that asked gets the first chance to word the error, before the calls that it passes
  // add theirs.
  if (const std::string form = ses.Param("funcname"); HasAction(form))
    FillupErrorXml(static_cast<int>(str::Int(ses.auth.real("level"))), error, ses.conn.lang(), form);
  throw error;
}

}  // namespace tvo_api
