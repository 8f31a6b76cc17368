/*
 * Shows a session's request with changes on top, without touching the session. A parameter is
 * looked up first among the deleted names, then among those set here, and last in the session,
 * while environment, files, identity and the like come straight from the session's connection.
 */
#include <tvoapi/output.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/session.h>

#include <algorithm>

namespace tvo_api {

SessionConnection::SessionConnection(const Session& session) : session_(session) {
  Init();
  // The parameter and the format are set together, so that both name the same output whatever the
  // session's own request asked for.
  set_param("out", "devel");
  set_format(GetFormat("devel"));
}

void SessionConnection::set_param(const std::string& name, const std::string& value) {
  // Without this a name that was deleted and then set again would still read as empty.
  deleted_.erase(name);
  BaseConnection::set_param(name, value);
}

void SessionConnection::del_param(const std::string& name) {
  // Removing the value set here isn't enough, as the session's would show through. With elid=5 in
  // the session, has_param("elid") must be false after the deletion.
  deleted_.insert(name);
  BaseConnection::del_param(name);
}

std::string SessionConnection::param(const std::string& name) const {
  if (deleted_.contains(name)) return {};
  return BaseConnection::has_param(name) ? BaseConnection::param(name) : session_.Param(name);
}

bool SessionConnection::has_param(const std::string& name) const {
  return !deleted_.contains(name) && (BaseConnection::has_param(name) || session_.Has(name));
}

// Gives the session's names without the deleted ones, followed by those set here that aren't
// listed yet, so a parameter that is set in both places isn't added twice.
void SessionConnection::GetParams(StringVector& names) const {
  session_.GetParams(names);
  std::erase_if(names, [this](auto& name) { return deleted_.contains(name); });
  StringVector own;
  BaseConnection::GetParams(own);
  for (auto& name : own)
    if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(name);
}

std::string SessionConnection::env(const std::string& name) const {
  return session_.conn.env(name);
}
std::string SessionConnection::postdata() const {
  return session_.conn.postdata();
}
std::string SessionConnection::file(const std::string& name) const {
  return session_.conn.file(name);
}
std::string SessionConnection::authId() const {
  return session_.conn.authId();
}
std::string SessionConnection::theme() const {
  return session_.conn.theme();
}
std::string SessionConnection::lang() const {
  return session_.conn.lang();
}
bool SessionConnection::hasCookie() const {
  return session_.conn.hasCookie();
}
bool SessionConnection::isAdmin() const {
  return session_.conn.isAdmin();
}
void SessionConnection::GetEnv(StringVector& names) const {
  session_.conn.GetEnv(names);
}

}  // namespace tvo_api
