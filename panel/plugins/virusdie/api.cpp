/*
 * Builds the address of a request, sends it with the API key as a cookie and sorts the answer into
 * a result or an error number. The two wrappers differ only in the configured address they hand to
 * SendVDApiQuery, which compares it again to choose between the whole answer and its "result"
 * member. Callers look at the returned number first: after an error reported by the service, the
 * result holds the answer that GetErrorMsg reads.
 */
#include <json/json.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <plugins/virusdie/api.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/settings.h>
#include <tvoapi/stdconfig.h>

#include <sstream>

namespace virusdie_api {
namespace {

using plugin_virusdie::logger;

constexpr size_t Patience = 30, UploadPatience = 300;  // seconds
constexpr size_t MaxAnswer = 4 << 20;                  // bytes; much of it is stored for each site

// Hosts and numbers go out as they are.
std::string Escape(const std::string& text) {
  // Turns four escapes back into their characters, so that shop%2D1%2Eexample goes out as
  // shop-1.example.
  return str::Replace(str::url::Encode(text), {{"%2D", "-"}, {"%2E", "."}, {"%5F", "_"}, {"%7E", "~"}});
}

// Nothing is put between address and method, so the address has to bring its own closing slash.
// The method lookup with the path a.example and two parameters ends in
// lookup/a.example?bldetails=1&lang=en, sorted by name as the map is.
std::string Url(const std::string& address, const VDApiRequestData& request) {
  std::string url = address + request.method;
  for (const auto& segment : request.path) url += "/" + Escape(segment);
  char mark = '?';
  for (const auto& [name, value] : request.params) {
    url += mark + Escape(name) + "=" + Escape(value);
    mark = '&';
  }
  return url;
}

// Some services write their numbers as texts. An error that is no number is one all the same.
int ErrorCode(const Json::Value& answer) {
  const std::string code = axo_rpc::JsonMember(answer, "error");
  if (code.empty() || code == "0" || code == "false") return 0;
  const int number = static_cast<int>(str::Int(code));
  // A code that gives the number 0 still has to return 1, since 0 means success to the callers.
  return number ? number : 1;
}

}  // namespace

int SendVDApiQuery(const std::string& address, const VDApiRequestData& request, Json::Value& result) {
  const bool upload = !request.post_data.empty();
  axo_rpc::HttpQuery query;
  query.AcceptAnyResponse().SetFollowRedirect(false).SetMaxSize(MaxAnswer);
  query.SetTimeout(upload ? UploadPatience : Patience).SetCookie("apikey=" + GetApiKey());
  const std::string url = Url(address, request);
  AXO_DEBUG(logger, "ask %s", url.c_str());
  std::ostringstream out;
  upload ? query.Post(url, request.post_data, out) : query.Get(url, out);
  AXO_DEBUG(logger, "result '%s', code(%d)", out.str().c_str(), query.Status());
  if (query.Status() >= 400) {
    AXO_LOG(logger, WARNING, "The antivirus service answers with status %d", query.Status());
    return 1;
  }
  Json::Value answer = axo_rpc::ParseJson(out.str());
  if (answer.isNull()) throw axo_err::Error("virusdie_query", "parseerr");
  // Has to come before the lookups by name below, which jsoncpp refuses on an array.
  if (!answer.isObject()) answer = Json::objectValue;  // an empty map of PHP comes as a list
  if (const int error = ErrorCode(answer)) {
    result = answer;
    return error;
  }
  // A missing "result" gives a null value, not an error.
  result = address == axo_cf::GetParam("VirusdieSiteScanApi") ? answer : answer["result"];
  return 0;
}

int SendSignatureQuery(const VDApiRequestData& request, Json::Value& result) {
  return SendVDApiQuery(axo_cf::GetParam("VirusdieSamplesApi"), request, result);
}

int SendBlacklistQuery(const VDApiRequestData& request, Json::Value& result) {
  return SendVDApiQuery(axo_cf::GetParam("VirusdieSiteScanApi"), request, result);
}

std::string GetErrorMsg(const Json::Value& answer) {
  return str::Append(axo_rpc::JsonMember(answer, "message"), axo_rpc::JsonMember(answer, "errorinfo"), ":");
}

// An update may bring a new one.
std::string GetApiKey() {
  return plugin_virusdie::GetConfigValueStr("vdbApiKey");
}

}  // namespace virusdie_api
