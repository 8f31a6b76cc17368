#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action/registry.h>
#include <tvoapi/action_group.h>
#include <tvoapi/connection.h>
#include <tvoapi/convert.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {

GroupAction::GroupAction(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : ModuleAction(name, access, parent), one_action_(this) {}

void GroupAction::OneAction::Execute(Session& ses) const {
  group_->ProcessOne(ses, ses.Param("elid"));
}

bool GroupAction::RunsApart(const Session& ses, size_t count) const {
  if (count < 2 || mode_ == GroupModeInProcess) return false;
  return mode_ != GroupModeOnePerProcExternal || !ses.conn.isInternal();
}

void GroupAction::ModuleExecute(Session& ses) const {
  const std::string list = ses.Param("elid");
  ses.SetParam("elids", list);
  StringVector elids;
  axo_session::SplitElid(list, elids);
  ses.ProgressAddSteps(static_cast<int>(elids.size()));
  const bool apart = RunsApart(ses, elids.size());

  // Requests of their own need a login session, which ends with the group.
  struct Helper {
    Authen who;
    ~Helper() {
      try {
        who.Drop();
      } catch (const std::exception& e) {
        AXO_LOG(action::logger, ERROR, "The session of a group operation is left: %s", e.what());
      }
    }
  } helper{ses.auth.Clone()};

  axo_xml::Xml report;
  size_t done = 0;  // what isn't there is passed over, and not counted
  for (const auto& elid : elids) {
    try {
      ses.ProgressSetComment("group_step", elid);
      ses.SetParam("elid", elid);
      try {
        apart ? RunApart(ses, elid, helper.who, report) : one_action_.Run(ses);
        ++done;
      } catch (const action::SkipElementMarker&) {
      }
      ses.ProgressAddDone(1);
    } catch (axo_err::Error& error) {
      error.add_param("group_id", elid);
      throw;
    }
  }
  if (ses.IHas("group_error")) report = axo_xml::XmlString(ses.IParam("group_error"));
  Report(ses, done, report);
}

namespace {

std::string Operation(const Session& ses) {
  return str::CRGetWord(ses.action.name(), '.');
}

}  // namespace

// Says how it went: how much is done, or what failed.
void GroupAction::Report(Session& ses, size_t count, const axo_xml::Xml& report) const {
  const std::string operation = Operation(ses);
  auto failure = report.GetRoot().FirstChild();
  if (!failure) {
    const std::string success = "groupsuccess_" + operation;
    const auto texts = GetMessages(ses.conn.lang(), "alert");
    if (count && texts.GetNode("/messages/msg[@name=" + axo_xml::EscapePropValue(success) + "]"))
      ses.NewBanner(success, Session::Banner::Info).SetParam("count", str::Str(static_cast<long>(count)));
  } else {
    long failed = 0;
    for (; failure; failure = failure.Next(), ++failed) ses.xml.GetRoot().AppendChild(failure.Clone());
    ses.NewBanner("groupfail_" + operation, Session::Banner::Error).SetParam("count", str::Str(failed));
  }
  ses.Ok();
}

void GroupAction::RunApart(Session& ses, const std::string& elid, const Authen& who, const axo_xml::Xml& report) const {
  const auto core = axo_client::Connect(GetAxoName(), ses.conn.isAdmin());
  StringVector names;
  ses.conn.GetEnv(names);
  for (const auto& name : names)
    if (name != "REQUEST_METHOD" && name != "CONTENT_LENGTH" && name != "QUERY_STRING" && name != "CONTENT_TYPE" &&
        name != "REQUEST_PARAMS")
      core->SendEnv(name + "=" + ses.conn.env(name));

  std::string query = "elid=" + str::url::Encode(elid) + "&out=devel";
  StringVector params;
  ses.GetParams(params);
  for (const auto& name : params)
    if (name != "elid" && name != "elids" && name != "out" && name != "auth")
      query += "&" + str::url::Encode(name) + "=" + str::url::Encode(ses.Param(name));
  const auto& acting = ses.auth.data()->parent;
  if (ses.auth.has_id() || (acting && !acting->id.empty())) query += "&auth=" + str::url::Encode(who.id());
  core->SendEnv("QUERY_STRING=" + query);
  core->SendEnv("REQUEST_METHOD=GET");
  core->RequestComplete();

  std::string answer = core->GetAnswer();
  if (!ses.conn.isAdmin()) str::GetWord(answer, std::string("\n\n"));

  const axo_xml::XmlString result(answer);
  auto failure = result.GetNode("/doc/warning");
  // A request that failed as a whole is a failure of its element.
  const auto error = failure ? axo_xml::XmlNode() : result.GetNode("/doc/error");
  if (error) {
    failure = report.GetRoot().AppendChild("warning");
    failure.SetProp("elid", elid);
    failure.AppendChild(error);
  } else if (failure) {
    failure = report.GetRoot().AppendChild(failure);
  }
  if (failure && ses.Has("tconvert"))
    failure.SetProp("elid", GetConverter(ses.Param("tconvert"), ses.conn.lang())->Decode(failure.GetProp("elid")));
  // That request has counted nothing.
  if (!failure && !result.GetNode("/doc/banner[@id='groupsuccess_" + Operation(ses) + "']")) SkipOne();
}

}  // namespace tvo_api
