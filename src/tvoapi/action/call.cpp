/*
 * Runs panel functions for other code in the process and returns their reply. The public overloads
 * with a query or a map put it on an internal connection and meet in CallInside, which notes each
 * call that an error passes. Call then settles the user, asks for authorization and runs hooks and
 * function in one Session. Submit and Fetch insist that the function runs; InternalCall gives an
 * empty document where an internal call isn't authorized.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axoprofiler.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axothread_state.h>
#include <tvoapi/action/registry.h>
#include <tvoapi/action_userrights/sight.h>
#include <tvoapi/connection/data.h>
#include <tvoapi/error.h>
#include <tvoapi/glance.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights.h>

#include <optional>

namespace tvo_api {

using action::logger;

namespace {

[[noreturn]] void Refuse(const Action& action) {
  axo_err::Access error("function", action.name());  // thrown as what it is: some callers go on without such a step
  error.add_message("msgval", action.name());
  throw error;
}

// The caller, or the user whom he names and owns.
Authen Runner(const BaseConnection& connection, const Authen& who, const Action& action) {
  const std::string name = connection.param("su");
  if (name.empty() || name == who.name()) return who;
  // Above level 29 nobody asks for ownership, and only the comparison of levels below holds the
  // caller back: 30 may take on a user of level 30, not one of 31. Up to 29, a method without an
  // "isowner" function owns nobody.
  if (who.level() <= 29) {
    if (!HasAction("authenticate." + who.method() + ".isowner")) throw axo_err::Access("user", name);
    if (!(connection.isInternal() ? IsOwner(who, name) : MayWorkAs(who, name))) throw axo_err::Access("user", name);
    // Also what is open to everybody is open to him only in his own name.
    if (!connection.isInternal() && !HasFuncAccess(who, axo_access::AccessAll, action.name())) Refuse(action);
  }
  Authen target = AuthenByName(connection, name);
  if (target.level() > who.level()) throw axo_err::Access("level", "");
  axo_thread::SetInfo("level", str::Str(target.level()));
  axo_thread::SetInfo("displayname", name + "(" + target.real("id") + ")");
  target.set_ip(who.ip());
  // Only the panel itself inside the process, or level Super and above on an admin connection, may
  // ask for this; from others the parameter is ignored without an error.
  const bool for_panel = connection.isInternal() ? who.level() == axo_access::System
                                                 : connection.isAdmin() && who.level() >= axo_access::Super;
  if (for_panel && connection.param("all_rights") == "on") target.set_ext("all_rights", "on");
  target.data()->parent = who.data();  // for this one request, which needs no session of its own
  return target;
}

void DescribeCall(Session& ses) {
  const auto& conn = ses.conn;
  // With the manager's name "mgr", "/" becomes "/mgr" and "/cgi" becomes "/cgi/mgr"; a path that
  // holds the name already stays.
  std::string binary = conn.env("SCRIPT_NAME");
  if (const std::string manager = GetAxoName(); binary.find(manager) == std::string::npos)
    binary += (str::EndsWith(binary, "/") ? "" : "/") + manager;
  ses.xml.GetRoot()
      .SetProp("lang", conn.lang())
      .SetProp("func", ses.action.name())
      .SetProp("binary", binary)
      .SetProp("host", (conn.env("HTTPS") == "on" ? "https://" : "http://") + conn.env("HTTP_HOST"))
      .SetProp("themename", conn.theme());
}

// A hook that throws ends the loop, so the later ones don't run.
template <class Hook>
void Hooks(Session& ses, Hook hook) {
  axo_profiler::Task all("event");
  all.Resume();
  for (const Event* event : action::GlobalEvents()) {
    axo_profiler::Task one(("event_" + event->name()).c_str());
    one.Resume();
    (event->*hook)(ses);
  }
}

// The global hooks run ahead of Validate and so see parameters that it may still refuse; the
// function's own hooks run within Run. After an exception the closing round is left out.
void RunWithHooks(Session& ses) {
  Hooks(ses, &Event::BeforeExecute);
  ses.action.Validate(ses);
  ses.action.Run(ses);
  Hooks(ses, &Event::AfterExecute);
}

axo_xml::Xml Call(const BaseConnection& connection, const Authen& who, const Action& action, bool must_run) {
  const Authen runner = Runner(connection, who, action);
  Session ses(connection, runner, action);
  if (!action.AuthorizeBySession(ses)) {
    AXO_DEBUG(logger, "%s", "Authorization failed");
    if (must_run || !connection.isInternal()) Refuse(action);
    return {};
  }
  DescribeCall(ses);
  std::optional<userrights::Sight> sight;
  if (!connection.isInternal()) sight.emplace(ses);
  try {
    RunWithHooks(ses);
  } catch (const action::SkipMarker& skip) {
    // A marker for the caller must pass through an internal call to reach the one that made it; at
    // a request from outside it ends here and marks the reply as final. With another depth just
    // this call is cut short, and the reply is returned as far as it got.
    if (skip.depth == SkipCaller && connection.isInternal()) throw;
    if (skip.depth == SkipCaller) ses.xml.GetRoot().SetProp("final", "yes");
  }
  AXO_DEBUG(logger, "InternalCall result '%s'", axo_client::MaskedText(ses.xml).c_str());
  return ses.xml;
}

axo_xml::Xml CallInside(const BaseConnection& connection, const Authen& who, const Action& action, bool must_run) {
  axo_thread::SetStateC("InternalCall");
  AXO_LOG(logger, TRACE, "%s action = '%s'", "InternalCall", action.name().c_str());
  const Glance glance;
  try {
    return Call(connection, who, action, must_run);
  } catch (const axo_err::Error& error) {
    // Each call that the error passes adds itself, and a message if it knows a more exact one.
    const axo_thread::NoFail whole;
    const auto node = error.xml().GetRoot().FindNode("error");
    // Inner calls add themselves first: if "user.add" calls "user.edit" and that fails, the stack
    // reads "user.edit", "user.add". The user noted is the caller, not the one taken on by "su".
    auto stack = node.FindNode("stack");
    if (!stack) stack = node.AppendChild("stack");
    stack.AppendChild("action", action.name()).SetProp("level", str::Str(who.level())).SetProp("user", who.name());
    FillupErrorXml(static_cast<int>(str::Int(who.real("level"))), error, connection.lang(), action.name());
    throw;
  }
}

std::string Query(const StringMap& params) {
  std::string query;
  // Values are encoded so that a "&" or "=" in one can't split the query; names go in as they are.
  for (const auto& [name, value] : params) str::inpl::Append(query, name + "=" + str::url::Encode(value), "&");
  return query;
}

std::string SentForm(StringMap params) {
  params.try_emplace("sok", "ok");
  return Query(params);
}

}  // namespace

axo_xml::Xml InternalCall(const BaseConnection& connection, const Authen& who, const Action& action) {
  return CallInside(connection, who, action, false);
}

axo_xml::Xml InternalCall(const BaseConnection& connection, const Authen& who, const std::string& func,
                          const std::string& query) {
  // Asked first, because GetAction throws for an unknown name.
  if (!HasAction(func)) return {};
  return InternalCall(*InternalConnection(connection, func, query), who, GetAction(func));
}

axo_xml::Xml InternalCall(const Session& ses, const std::string& func, const std::string& query) {
  return InternalCall(ses.conn, ses.auth, func, query);
}

axo_xml::Xml InternalCall(const std::string& func, const std::string& query) {
  if (!HasAction(func)) return {};
  return InternalCall(*InternalConnection(func, query), Authenticate(), GetAction(func));
}

axo_xml::Xml InternalCall(const Session& ses, const std::string& func, const StringMap& params) {
  return InternalCall(ses, func, Query(params));
}

axo_xml::Xml InternalCall(const std::string& func, const StringMap& params) {
  return InternalCall(func, Query(params));
}

axo_xml::Xml Submit(const BaseConnection& connection, const Authen& who, const std::string& func) {
  const auto reply = CallInside(connection, who, GetAction(func), true);
  // A group operation may return normally with a failure noted in its reply; throwing it keeps the
  // caller from taking that for success.
  if (const auto error = reply.GetNode("/doc/warning/error")) throw axo_err::Error(error);
  return reply;
}

axo_xml::Xml Submit(const Session& ses, const std::string& func, const StringMap& params) {
  return Submit(*InternalConnection(ses.conn, func, SentForm(params)), ses.auth, func);
}

axo_xml::Xml Submit(const std::string& func, const StringMap& params) {
  return Submit(*InternalConnection(func, SentForm(params)), Authenticate(), func);
}

axo_xml::Xml Fetch(const Session& ses, const std::string& func, const StringMap& params) {
  // Query adds no "sok", so the form is only opened, unless the map itself carries one.
  return Submit(*InternalConnection(ses.conn, func, Query(params)), ses.auth, func);
}

}  // namespace tvo_api
