#include "sourcepanel.h"

#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

namespace userimport_bin {
namespace {

/// Also what a panel says to a session that has ended.
bool IsRefusal(const axo_err::Error& e) {
  return e.type() == "access" || (e.type() == "userimport" && e.object() == "func_access");
}

bool HasNone(const axo_err::Error& e) {
  return IsRefusal(e) || (e.type() == "missed" && e.object() == "function");
}

}  // namespace

std::string Param(const StringMap& params, const std::string& name) {
  const auto param = params.find(name);
  return param == params.end() ? "" : param->second;
}

userimport::Login LoginOf(const StringMap& params) {
  userimport::Login login{.type = Param(params, "remote_type") == "panvera4" ? "panvera4_remote" : "panvera5_remote",
                          .url = Param(params, "url"),
                          .host = Param(params, "servername"),
                          .ssh_port = static_cast<int>(str::Int(Param(params, "ssh_port"))),
                          .user = Param(params, "login")};
  if (Param(params, "auth_type") == "bykey")
    login.key = Param(params, "masterkey");
  else
    login.password = str::base64::Decode(Param(params, "password"));
  return login;
}

axo_xml::Xml Here(const std::string& query, const StringMap& params) {
  return axo_client::Local("panvera", "userimport").Query(query, params).xml;
}

SourcePanel::SourcePanel(const StringMap& params)
    : login_(LoginOf(params)), user_(Param(params, "username")), session_{Param(params, "root_auth"), ""} {}

void SourcePanel::LogIn(Caller caller) {
  session_[caller] = caller == Admin ? userimport::OpenSession(login_) : As(Admin, [this](const std::string& id) {
    return userimport::GetAuthID(login_.url, id, user_);
  });
}

template <class Call>
std::invoke_result_t<Call, const std::string&> SourcePanel::As(Caller caller, Call call) {
  if (session_[caller].empty()) LogIn(caller);
  try {
    return call(session_[caller]);
  } catch (const axo_err::Error& e) {
    if (!IsRefusal(e)) throw;
  }
  LogIn(caller);
  return call(session_[caller]);
}

axo_xml::Xml SourcePanel::Query(Caller caller, const std::string& query) {
  return As(caller, [&](const std::string& id) { return userimport::RemoteQuery(login_.url, id, query); });
}

axo_xml::Xml SourcePanel::List(const std::string& func) {
  const std::string query = "func=" + func + "&filter=off";
  try {
    return Query(User, query);
  } catch (const axo_err::Error& e) {
    if (!HasNone(e)) throw;
    if (e.type() == "missed") return {};
    axo_xml::Xml all;
    try {
      all = Query(Admin, query);
    } catch (const axo_err::Error& refusal) {  // it has no software for them
      if (!HasNone(refusal)) throw;
    }
    for (const auto& row : all.GetNodes("/doc/elem"))
      if (row.Text("owner") == user_) throw;
    return {};
  }
}

void SourcePanel::Detalize(Caller caller, const std::string& form, const std::string& key_field,
                           const axo_xml::XPath& elems) {
  As(caller, [&](const std::string& id) { userimport::Detalize(login_.url, id, form, key_field, elems); });
}

void SourcePanel::Download(const std::string& url, const std::string& query, std::ostream& file, size_t limit) {
  As(User, [&](const std::string& id) { userimport::RemoteDownload(url, id, query, file, limit); });
}

}  // namespace userimport_bin
