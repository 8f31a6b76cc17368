#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/rights.h>
#include <tvoapi/tvoapi2.h>
#include <tvoapi/userrights.h>

#include <map>

namespace tvo_api2 {
namespace {

axo_log::Module logger("api2", "core");

std::map<std::string, const Action*>& Registry() {
  static auto actions = new std::map<std::string, const Action*>;
  return *actions;
}

}  // namespace

Action::Action(const std::string& name, axo_access::AccessMask access) : name_(name), access_(access) {
  AXO_LOG(logger, EXTINFO, "Register action '%s'", name.c_str());
  if (!Registry().try_emplace(name, this).second) AXO_LOG(logger, WARNING, "Duplicate action '%s'", name.c_str());
}

Action::~Action() {
  AXO_LOG(logger, EXTINFO, "Drop action '%s'", name_.c_str());
  const auto entry = Registry().find(name_);
  if (entry != Registry().end() && entry->second == this) Registry().erase(entry);
}

bool Action::AuthorizeBySession(Session& ses) const {
  const int level = ses.auth.level();
  if (!(access_ & 1u << (level & 31))) return false;
  if (level > 29 || access_ & 2 || !tvo_api::HasAction(name_)) return true;
  if (!tvo_api::HasFuncAccess(ses.auth, access_, name_)) return false;
  const auto rule = tvo_api::rights::GetFuncAccess(ses.auth.name(), name_);
  return rule.hasCreate() || rule.hasRead();
}

const Action& GetAction(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto action = Registry().find(name);
  if (action == Registry().end()) throw axo_err::Missed("function", name);
  return *action->second;
}

std::string Session::Param(const std::string& name) const {
  return conn.param(name);
}

bool Session::Checked(const std::string& name) const {
  return Param(name) == "on";
}

std::string Session::IParam(const std::string& name) const {
  return Param("internal_" + name);
}

void Session::GetParams(StringVector& names) const {
  conn.GetParams(names);
}

Json::Value& Session::NewArray(const std::string& name) {
  Json::Value& list = reply[name];
  if (!list.isArray()) list = Json::Value(Json::arrayValue);
  return list.append(Json::Value(Json::objectValue));
}

Json::Value& Session::NewNode(const std::string& name) {
  Json::Value& node = reply[name];
  if (node.isNull()) return node = Json::Value(Json::objectValue);
  if (node.isObject()) {
    Json::Value list(Json::arrayValue);
    list.append(node);
    node = list;
  }
  return node.isArray() ? node.append(Json::Value(Json::objectValue)) : node;
}

namespace {

class Dummy : public Action {
 public:
  Dummy() : Action("dummy") {}
  void Run(Session& ses) const override { ses.reply["test"] = "ok"; }
};

TVO_MODULE(dummy, "") {
  static const Dummy function;
}

}  // namespace
}  // namespace tvo_api2
