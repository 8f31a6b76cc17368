#pragma once
#include <list>
#include <map>
#include <string>

namespace Json {
class Value;  // json/json.h
}

/// The vendor's interfaces on the web: one takes samples of files, the other knows of sites on blacklists.
namespace virusdie_api {

struct VDApiRequestData {
  std::string method;
  std::map<std::string, std::string> params;
  std::list<std::string> path;
  std::string post_data;  // makes it a POST
};

/// Returns 0 with what the service gives, its own number of an error with the whole answer, and 1 for an HTTP status
/// that tells of one, with `result` as it was. Throws axo_rpc::Fail when there is no answer, and an error of type
/// "virusdie_query" for one that is no JSON object.
int SendVDApiQuery(const std::string& address, const VDApiRequestData& request, Json::Value& result);
int SendSignatureQuery(const VDApiRequestData& request, Json::Value& result);
/// Gives the whole answer.
int SendBlacklistQuery(const VDApiRequestData& request, Json::Value& result);

/// The service's words for its error.
std::string GetErrorMsg(const Json::Value& answer);

std::string GetApiKey();

}  // namespace virusdie_api
