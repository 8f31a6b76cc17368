/*
 * Answers over HTTP what the tests' calls to Cloudflare ask for, out of JSON lists kept under the
 * paths they are asked by. Answer notes a call, lets the switches for failures have their say, and
 * sends the rest to the gateway, to a page of a list, to a single element or to Change, which
 * checks and adds. A test fills the lists and sets the switches through the public members, then
 * reads "asked" to see what was sent.
 */
#pragma once
#include <json/json.h>
#include <kit/service.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>
#include <map>
#include <stdexcept>
#include <string>

/// Cloudflare, as far as the plug-in knows it: its gateway for partners, and zones with their lists. As strict as the
/// real one where that matters: lists come in pages, names without a final dot, and a record can't be there twice.
class Cloudflare {
 public:
  static constexpr char PartnerKey[] = "partner-key", Email[] = "bob@mail.example", ApiKey[] = "api-key";

  explicit Cloudflare(const testkit::Service::Place& place = {})
      : service_([this](const auto& request) { return Answer(request); }, place) {}
  const std::string& Address() const { return service_.Address(); }

  std::map<std::string, Json::Value> lists;  // by their paths: "zones", "zones/ID/dns_records" ...
  std::string asked;                         // "METHOD PATH BODY", a line for each call
  std::string refused;                       // a text with which nothing is created
  std::string hard;                          // one over which it stumbles
  std::string silent;                        // a method that gets no answer
  std::string busy;                          // one that is refused for the moment
  std::string gateway;                       // its answer, when it isn't to be a good one

  // Gives an element without an id the next one: "id1", "id2" and so on. What a test adds this way
  // isn't checked for twins and keeps its final dots; for calls, Change sees to both.
  Json::Value& Add(const std::string& path, const std::string& json) {
    auto element = axo_rpc::ParseJson(json);
    if (!element.isMember("id")) element["id"] = "id" + str::Str(++last_id_);
    return lists[path].append(element);
  }

 private:
  using Request = testkit::Service::Request;
  using Reply = testkit::Service::Answer;

  static Reply Good(const Json::Value& result, int total_pages = 1) {
    Json::Value answer;
    answer["success"] = true;
    answer["errors"] = answer["messages"] = Json::arrayValue;
    answer["result"] = result;
    answer["result_info"]["total_pages"] = total_pages;
    return {axo_rpc::JsonText(answer)};
  }
  static Reply Bad(int status, int code, const std::string& message) {
    return {"{\"success\":false,\"errors\":[{\"code\":" + str::Str(code) + ",\"message\":\"" + message +
                "\"}],\"messages\":[],\"result\":null}",
            status};
  }

  Reply Answer(const Request& request) {
    std::string query = request.target;
    std::string path = str::GetWord(query, '?');
    // Noted before anything can fail, so calls that are refused or get no answer can be found
    // there too.
    asked += request.method + " " + request.target + " " + request.body + "\n";
    if (request.method == silent) throw std::runtime_error("silent");
    if (request.method == busy) return busy == "GET" ? Reply{"<html>", 502} : Bad(429, 971, "Rate limited");
    // An empty text would be found in any body, hence the first condition. A call with no body
    // doesn't stumble.
    if (!hard.empty() && request.body.find(hard) != std::string::npos) return Bad(500, 1000, "Internal error");
    // Ahead of the check of the headers, as the gateway goes by the host_key in the body.
    if (path == "/host-gw.html") return Gateway(request.body);
    const auto header = [&](const char* name) {
      const auto found = request.headers.find(name);
      return found == request.headers.end() ? "" : found->second;
    };
    if (header("x-auth-email") != Email || header("x-auth-key") != ApiKey)
      return Bad(403, 9103, "Unknown X-Auth-Key or X-Auth-Email");
    path = path.substr(std::string("/client/v4/").size());
    if (lists.contains(path)) return request.method == "GET" ? Page(path, query) : Change(path, request);
    // Not a list itself, so the last part is an id: "zones/z1/dns_records/id1" becomes the list
    // "zones/z1/dns_records" and "id1". Asking contains() first keeps lists[path] from making a
    // list that isn't there.
    const std::string id = str::RGetWord(path, '/');
    for (Json::ArrayIndex i = 0; lists.contains(path) && i < lists[path].size(); ++i) {
      auto& element = lists[path][i];
      if (element["id"].asString() != id) continue;
      if (request.method == "GET") return Good(element);
      if (request.method == "DELETE") {
        Json::Value removed;
        lists[path].removeIndex(i, &removed);
        return Good(removed);
      }
      const auto changes = Kept(path, axo_rpc::ParseJson(request.body));
      // PUT and PATCH alike replace the members they name and leave the others as they were.
      for (const auto& name : changes.getMemberNames()) element[name] = changes[name];
      return Good(element);
    }
    return Bad(404, 81044, "Record does not exist.");
  }

  Reply Page(const std::string& path, const std::string& query) {
    const auto params = str::Split<StringMap>(query, "&");
    const auto number = [&](const char* name, int otherwise) {
      return params.contains(name) ? static_cast<int>(str::Int(params.at(name))) : otherwise;
    };
    const auto& all = lists[path];
    const int size = number("per_page", 100), page = number("page", 1), total = static_cast<int>(all.size());
    Json::Value part = Json::arrayValue;
    for (int i = (page - 1) * size; i < std::min(total, page * size); ++i) part.append(all[i]);
    // Rounded up: 250 elements by 100 make 3 pages, the last of which has the indexes 200 to 249,
    // and an empty list makes 0. The size has to be above 0.
    return Good(part, (total + size - 1) / size);
  }

  // For calls to a list as a whole. PATCH gives the items back without storing them; other
  // methods, even the DELETE of purge_cache, end by adding their body to the list.
  Reply Change(const std::string& path, const Request& request) {
    const auto body = Kept(path, axo_rpc::ParseJson(request.body));
    if (request.method == "PATCH") {
      for (const auto& item : body["items"])
        if (std::ranges::none_of(lists[path], [&item](const auto& known) { return known["id"] == item["id"]; }))
          return Bad(400, 1006, "Unrecognized zone setting name");
      return Good(body["items"]);
    }
    if (!refused.empty() && request.body.find(refused) != std::string::npos) return Bad(400, 1004, "Refused");
    if (body["data"].isMember("service")) return Bad(400, 1004, "DNS Validation Error");
    if (const auto type = body["type"]; body["proxied"] == true && (type == "TXT" || type == "MX"))
      return Bad(400, 9004, "This record type cannot be proxied.");
    if (const auto& rule = body["configuration"];
        rule["target"] == "ip" && rule["value"].asString().find(':') != std::string::npos)
      return Bad(400, 10001, "firewallaccessrules.api.validation_error");
    // The final dots are gone by now, so "ns." and "ns" count as the same. Other lists than those
    // of records take twins.
    for (const auto& element : lists[path])
      if (path.ends_with("dns_records") && element["name"] == body["name"] && element["type"] == body["type"] &&
          element["content"] == body["content"])
        return Bad(400, 81058, "An identical record already exists.");
    return Good(Add(path, axo_rpc::JsonText(body)));
  }

  /// Names lose their final dot there.
  static Json::Value Kept(const std::string& path, Json::Value body) {
    if (path.ends_with("dns_records"))
      for (const char* name : {"name", "content"})
        if (std::string text = axo_rpc::JsonMember(body, name); text.ends_with('.')) {
          text.pop_back();
          body[name] = text;
        }
    return body;
  }

  Reply Gateway(const std::string& body) {
    // A test's text is given back as it is, before the key is looked at: with 200 if it begins
    // like a JSON object, otherwise with 404.
    if (!gateway.empty()) return {gateway, gateway.starts_with("{") ? 200 : 404};
    auto params = str::Split<StringMap>(body, "&");
    const std::string act = str::url::Decode(params["act"]);
    if (str::url::Decode(params["host_key"]) != PartnerKey)
      return {"{\"request\":{\"act\":\"" + act + "\"},\"result\":\"error\",\"msg\":\"Invalid host_key\"}"};
    return {"{\"request\":{\"act\":\"" + act + "\"},\"response\":{\"user_key\":\"user-key\",\"user_api_key\":\"" +
            ApiKey +
            "\",\"forward_tos\":{\"www.shop.com\":\"www.shop.com.cdn.cloudflare.net\"}},\"result\":\"success\",\"msg\":"
            "null}"};
  }

  int last_id_ = 0;
  // Declared last, so that what Answer reads exists before the service can call it and is still
  // there until the service has gone.
  testkit::Service service_;
};
