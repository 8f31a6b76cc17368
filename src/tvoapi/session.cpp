/*
 * Holds what one run of a function needs: parameters laid over those of the connection, the limit
 * for rows, tips and the reply. Functions that end a run early do so by throwing markers, so
 * destructors run on the way out and code after the call isn't reached. The destructor counts
 * exceptions to tell a failed run from a finished one.
 */
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action/registry.h>
#include <tvoapi/output.h>
#include <tvoapi/session.h>
#include <tvoapi/sort.h>
#include <tvoapi/userconf.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <exception>

namespace tvo_api {

using action::logger;

// The count is kept because a session may start while an exception is already under way. With 1 at
// the start, 1 at the end is a normal finish and 2 a failure.
Session::Session(const BaseConnection& connection, const Authen& who, const Action& function)
    : conn(connection), auth(who), action(function), exceptions_(std::uncaught_exceptions()) {
  InitProgress();
}

Session::~Session() {
  // After a failure the client may still read how far it got.
  DropProgress(!conn.isInternal() && std::uncaught_exceptions() > exceptions_);
}

std::string Session::Param(const std::string& name) const {
  // Own values come before the deleted names, so a parameter that is set again after DelParam is
  // seen although its name stays in deleted_.
  if (BaseSession::Has(name)) return BaseSession::Param(name);
  return deleted_.contains(name) ? std::string() : conn.param(name);
}

bool Session::Has(const std::string& name) const {
  return BaseSession::Has(name) || (!deleted_.contains(name) && conn.has_param(name));
}

void Session::DelParam(const std::string& name) {
  BaseSession::DelParam(name);
  // Remembered so that the connection's value doesn't reappear once the own one is gone.
  deleted_.insert(name);
}

void Session::GetParams(StringVector& names) const {
  StringVector own;
  BaseSession::GetParams(own);
  StringVector all;
  conn.GetParams(all);
  names.clear();
  // Names of the connection that are set here as well are left out, since they follow with the own
  // ones.
  for (const auto& name : all)
    if (!deleted_.contains(name) && !BaseSession::Has(name)) names.push_back(name);
  names.insert(names.end(), own.begin(), own.end());
}

uint32_t Session::GetRecordLimit() {
  // The limit is for pages that people read; other formats get all rows.
  if (!conn.format().IsHtml()) return NoRecordLimit;
  const auto limit = static_cast<uint32_t>(str::Int(user_cf::GetRecordLimit(auth.name(), action.name())));
  // Which rows come first is known only when all are there. What is too much is left out afterwards: page::Place.
  if (limit == 0 || sort::GetOrder(conn, auth.name(), xml).empty()) return limit;
  // Sorting only raises the limit: a larger one chosen by the user stays.
  return std::max(limit, auth.level() > axo_access::User ? page::MostSorted : page::MostSortedForUsers);
}

std::string Session::OldValue(const std::string& name) const {
  // For the field "name" this reads "internal_oldvalue_name".
  return Param("internal_oldvalue_" + name);
}

bool Session::ShowTips() const {
  return conn.format().IsHtml() && !conn.isInternal();
}

bool Session::WantTip(const std::string& name) const {
  // Must use the same name as DropTip, or a closed tip would come back.
  return ShowTips() && !user_cf::HasTip(auth.real("name"), name);
}

void Session::DropTip(const std::string& name) const {
  if (ShowTips()) user_cf::AddTip(auth.real("name"), name);
}

void Session::NewTip(const std::string& name) {
  // Looks for a node that is already in the reply before making one, so that tips gather in one
  // place.
  if (!tips_) tips_ = xml.GetNode("/doc/tips");
  if (!tips_) tips_ = NewNode("tips");
  tips_.AppendChild("tip", name);
}

std::string Session::GetManagerUrl() {
  // The address only shows whether the request came over the network; the result is put together
  // from the root's properties.
  std::string address = conn.env("SERVER_ADDR");
  if (!test::Ip(address)) return {};
  const auto root = xml.GetRoot();
  return root.GetProp("host") + root.GetProp("binary");
}

// Setting values counts as a change only if "sv_field" names a button of the form. A button
// "apply" makes it one, an ordinary field "type" doesn't.
bool IsModify(const Session& ses) {
  if (ses.action.IsModify(ses)) return true;
  if (!ses.IsSetValues()) return false;
  // A form's button that saves and leaves it open comes the way of a field that changes others.
  const std::string name = axo_xml::EscapePropValue(ses.Param("sv_field"));
  return bool(GetMetadata(ses.action.name()).GetNode("/metadata/form/buttons/button[@name=" + name + "]"));
}

void SkipAll() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  throw action::SkipMarker{SkipCall};
}

void SkipOne() {
  throw action::SkipElementMarker{};
}

void Skip(SkipDepth depth) {
  // A single element has a marker type of its own; the other depths share one type and carry the
  // depth in it.
  if (depth == SkipElement) SkipOne();
  throw action::SkipMarker{depth};
}

void RestartRequest(bool flag) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  throw _RestartRequest{flag};
}

}  // namespace tvo_api
