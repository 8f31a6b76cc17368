#include <json/json.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <memory>
#include <sstream>

namespace axo_rpc {

namespace {

constexpr size_t MaxAnswer = 64 << 20;  // bytes

using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

// In seconds or as a date; negative when the service doesn't say when to come back.
long RetryAfter(const HttpQuery& query) {
  if (query.Status() != 429 && query.Status() != 503) return -1;
  const auto told = query.Header("Retry-After");
  if (told.empty()) return -1;
  if (told.find_first_not_of("0123456789") == std::string::npos) return static_cast<long>(str::Int64(told));
  const time_t date = curl_getdate(told.c_str(), nullptr);
  return date < 0 ? -1 : std::max(0L, static_cast<long>(date - time(nullptr)));
}

}  // namespace

bool WaitedAsTold(const HttpQuery& query, std::chrono::steady_clock::time_point end) {
  const long told = RetryAfter(query);
  const long wait = std::max(1L, told);  // "at once" would be asked again and again
  if (told < 0 || wait >= std::chrono::duration_cast<seconds>(end - Clock::now()).count()) return false;
  AXO_LOG(logger, INFO, "The server is busy and asks to wait for %ld seconds", wait);
  axo_proc::Sleep(static_cast<unsigned long>(wait) * 1000);
  return true;
}

Refusal::Refusal(int status, const std::string& words, const std::string& url) : Fail("query", words), status_(status) {
  add_param("url", WithoutSecrets(url));
}

std::string JsonText(const Json::Value& value) {
  Json::StreamWriterBuilder format;
  format["indentation"] = "";
  return Json::writeString(format, value);
}

size_t CountValues(const std::string& text) {
  return 1 + std::ranges::count_if(text, [](char c) { return c == ',' || c == '[' || c == '{'; });
}

Json::Value ParseJson(const std::string& text) {
  if (CountValues(text) > MostValues) return {};
  Json::CharReaderBuilder format;
  format["failIfExtra"] = true;  // what follows the value may be the word that it failed after all
  const std::unique_ptr<Json::CharReader> reader(format.newCharReader());
  Json::Value value;
  try {
    if (reader->parse(text.data(), text.data() + text.size(), &value, nullptr)) return value;
  } catch (const Json::Exception&) {
    // It is nested too deeply.
  }
  return {};
}

std::string JsonMember(const Json::Value& object, const char* name) {
  if (!object.isObject()) return "";
  const auto& member = object[name];
  return member.isObject() || member.isArray() ? "" : member.asString();
}

std::string JsonWords(const Json::Value& answer) {
  if (answer.isString()) return answer.asString();
  if (answer.isArray()) return answer.empty() ? "" : JsonWords(answer[0]);
  if (!answer.isObject()) return "";
  for (const char* name : {"message", "error_description", "error_summary", "description", "detail", "errors", "error"})
    if (const auto words = JsonWords(answer[name]); !words.empty()) return words;
  return "";
}

JsonService::JsonService(const std::string& address, size_t seconds)
    : address_(address.ends_with("/") ? address : address + "/"), seconds_(seconds) {
  query_.AcceptAnyResponse().SetFollowRedirect(false).SetMaxSize(MaxAnswer);
  query_.SetHeader("Accept", "application/json").SetHeader("Content-Type", "application/json");
}

Json::Value JsonService::Call(const std::string& method, const std::string& path) {
  return Perform(method, path, "");
}

Json::Value JsonService::Call(const std::string& method, const std::string& path, const Json::Value& body) {
  return Perform(method, path, JsonText(body));
}

Json::Value JsonService::Perform(const std::string& method, const std::string& path, const std::string& body) {
  const auto end = Clock::now() + seconds(seconds_);
  for (;;) {
    const auto left = std::chrono::ceil<seconds>(end - Clock::now()).count();
    std::ostringstream out;
    query_.SetTimeout(static_cast<size_t>(std::max(1L, left))).Send(method, address_ + path, body, out);
    const auto answer = ParseJson(out.str());
    const int status = query_.Status();
    if (status / 100 == 2) {
      const bool is_empty = str::Trim(out.str()).empty() || str::Trim(out.str()) == "null";
      if (answer.isNull() && !is_empty) throw Refusal(status, "the answer is no JSON", address_ + path);
      return answer;
    }
    if (WaitedAsTold(query_, end)) continue;
    const auto words = JsonWords(answer);
    throw Refusal(status, words.empty() ? "status " + str::Str(status) : words, address_ + path);
  }
}

}  // namespace axo_rpc
