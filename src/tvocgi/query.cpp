// Calls to the panel in the name of the one who calls us.
#include <libaxo/axoclient.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <stdexcept>

#include "data.h"

namespace tvo_cgi {

namespace {

// The first try counts too: while the panel can't be reached, Send connects four times and lets
// the fourth error through.
constexpr int kAttempts = 4;

/// What the panel may know of our own request.
StringMap Environment(const std::string& manager, const std::string& query) {
  StringMap all, result;
  axo_env::GetAllEnvs(all);
  for (const auto& [name, value] : all) {
    for (const char* prefix : {"HTTP_", "SERVER_", "REMOTE_", "REQUEST_"})
      if (name.starts_with(prefix)) result[name] = value;
    if (name == "HTTPS") result[name] = value;
  }
  // These three come after the copying, as "REQUEST_" matches our own REQUEST_METHOD as well. A
  // program that answers a POST still has to ask the panel with a GET, since its parameters travel
  // in QUERY_STRING and no body is sent.
  result["REQUEST_METHOD"] = "GET";
  result["SCRIPT_NAME"] = "/" + manager;  // where the pages are to which the answer leads
  result["QUERY_STRING"] = query;
  return result;
}

/// Sends the request. Only this may be tried again: a function whose answer broke off may have done its work.
std::unique_ptr<axo_client::Protocol> Send(const std::string& manager, const StringMap& environment) {
  for (int attempt = 1;; ++attempt) {
    try {
      // A new try starts with a new connection and sends the whole environment again, so nothing
      // of a half-sent request is carried over.
      auto panel = axo_client::Connect(manager, false);
      for (const auto& [name, value] : environment) panel->SendEnv(name + "=" + value);
      panel->RequestComplete();
      return panel;
    } catch (const axo_err::Error&) {
      if (attempt == kAttempts) throw;
    }
  }
}

/// As the log may show it.
std::string Masked(const std::string& query) {
  std::string text;
  ForPairs(query, [&](const std::string& name, const std::string& value) {
    // A secret's name stays readable while its value becomes "*". The pieces are still coded here,
    // and one without "=" gets it: "d" is shown as "d=".
    str::inpl::Append(text, name + "=" + (axo_client::ParamIsHidden(name, value) ? "*" : value), "&");
  });
  return text;
}

bool Has(const std::string& query, const char* name) {
  return query.find(name) != std::string::npos;
}

}  // namespace

// The text must already be encoded. It is logged before the session key is added below, so that
// key doesn't get into this log line.
std::string Cgi::Query(std::string query) const {
  const std::string& manager = data_->axoname;
  const AuthInfo& caller = data_->auth_info;
  if (manager.empty()) throw axo_err::Missed("axoname", "");
  if (!Has(query, "out=")) str::inpl::Append(query, "out=xml", "&");
  AXO_LOG(logger, EXT, "cgi.Query('%s') axo '%s'", Masked(query).c_str(), manager.c_str());
  // A session from a cookie needs nothing here, as HTTP_COOKIE goes along with the environment.
  // One from a parameter must be added, and encoded: the key "k&su=root" becomes "k%26su%3Droot"
  // and can't bring in a parameter of its own.
  if (caller.method == AuthInfo::Param && !Has(query, "auth=")) {
    if (caller.session.empty()) throw axo_err::Value("auth", "");
    query += "&auth=" + str::url::Encode(caller.session);
  }
  if (const auto from = data_->params.find("sfrom"); from != data_->params.end() && !Has(query, "sfrom="))
    query += "&sfrom=" + str::url::Encode(from->second);

  std::string answer = Send(manager, Environment(manager, query))->GetAnswer();
  // Headers may stand before the XML, and the parser is to start at the declaration. An answer
  // without a declaration stays whole.
  if (Has(query, "out=xml")) {
    if (const size_t start = answer.find("<?xml"); start != std::string::npos) answer.erase(0, start);
  }
  return answer;
}

std::string Cgi::Query(const StringMap& params) const {
  std::string query;
  for (const auto& [name, value] : params) str::inpl::Append(query, name + "=" + str::url::Encode(value), "&");
  return Query(query);
}

void Cgi::Authorize(AuthInfo::AuthMethod method) const {
  const std::string& manager = data_->axoname;
  if (manager.empty()) throw axo_err::Missed("axoname", "");
  AuthInfo& caller = data_->auth_info;
  if (caller.session.empty()) {
    caller.method = AuthInfo::Cookie;
    // With Any the cookie wins and the parameter is the second choice. With Cookie and no cookie
    // the key stays empty, and the panel is asked all the same.
    if (method != AuthInfo::Param) caller.session = Cookie(manager + "ses5");
    if (!caller.session.empty()) {
      AXO_DEBUG(logger, "session cookie found");
    } else if (method != AuthInfo::Cookie) {
      AXO_DEBUG(logger, "session cookie not found, trying params");
      caller.session = Param("auth");
      caller.method = AuthInfo::Param;
    }
  }

  axo_xml::Xml answer;
  answer.LoadFromString(Query("func=whoami&out=xml"));
  if (const auto error = answer.GetNode("/doc/error")) {
    throw std::runtime_error(error.GetProp("type") == "access" ? "You do not authorized for this operation"
                                                               : "unknown authorization error");
  }
  const auto user = answer.GetNode("/doc/user");
  if (!user) throw std::runtime_error("bad answer from '" + manager + "'");
  caller.name = user.GetProp("name");
  caller.level = static_cast<int>(str::Int(user.GetProp("level")));
  // The last colon divides: "a:b:c" gives the theme "a:b" and the language "c".
  if (std::string theme = Cookie(manager + "lang5"); theme.find(':') != std::string::npos) {
    caller.lang = str::RGetWord(theme, ':');
    caller.theme = theme;
  }
  // Set last, so that a first call that fails on the way leaves auth() closed.
  data_->authorized = true;
}

const Cgi::AuthInfo& Cgi::auth() const {
  if (!data_->authorized) throw std::runtime_error("not authorized");
  return data_->auth_info;
}

}  // namespace tvo_cgi
