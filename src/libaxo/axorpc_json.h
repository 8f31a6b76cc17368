#pragma once
#include <libaxo/axorpc.h>

namespace Json {
class Value;  // json/json.h
}

namespace axo_rpc {

/// A service's "no", with its own words as the reason.
class Refusal : public Fail {
 public:
  Refusal(int status, const std::string& words, const std::string& url);
  int status() const { return status_; }

 private:
  int status_;
};

/// A service that takes and gives JSON:
///
///   axo_rpc::JsonService api("https://api.example/v1");
///   api.Query().AddHeader("Authorization", "Bearer " + token);
///   const auto zone = api.Call("POST", "zones", body);
///
/// Redirects are refused: the headers' secrets are for this service alone.
class JsonService {
 public:
  /// The address is the beginning of all paths. The time limit, in seconds, is for a whole call.
  explicit JsonService(const std::string& address, size_t seconds = 60);

  /// For headers, certificates and the like.
  HttpQuery& Query() { return query_; }

  /// What the service answers; null when that is nothing. A service that asks to come back later is asked again, within
  /// the time limit. Throws Refusal for any status but 2xx and for what is no JSON, and Fail when there is no answer.
  Json::Value Call(const std::string& method, const std::string& path);
  Json::Value Call(const std::string& method, const std::string& path, const Json::Value& body);

 private:
  Json::Value Perform(const std::string& method, const std::string& path, const std::string& body);

  std::string address_;
  size_t seconds_;
  HttpQuery query_;
};

/// One line of ASCII without blanks, members in the order of their names: it fits into a header too.
std::string JsonText(const Json::Value& value);
/// How many values an answer may have. Each takes a hundred bytes here, and can have two of them there.
constexpr size_t MostValues = 1'000'000;
/// No fewer than the text has.
size_t CountValues(const std::string& text);
/// Null for what is no JSON, whatever it is, and for more than MostValues.
Json::Value ParseJson(const std::string& text);
/// A member as text; empty when there is none, or when it is no text, number or truth value.
std::string JsonMember(const Json::Value& object, const char* name);
/// What went wrong, in the words of an answer: services have agreed on no place for them. Empty when it has none.
std::string JsonWords(const Json::Value& answer);

}  // namespace axo_rpc
