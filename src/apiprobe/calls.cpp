#include "calls.h"

#include <libaxo/axoclient.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>

namespace apiprobe {
namespace {

constexpr char WholePage[] = "REQUEST_PARAMS=out=devel&filter=off";

std::string WithSession(std::string cookies, const std::string& manager) {
  const std::string prefix = manager + "ses5=";
  const auto at = cookies.find(prefix);
  if (at == std::string::npos || authid.empty()) return cookies;
  const auto begin = at + prefix.size(), end = std::min(cookies.find(';', begin), cookies.size());
  return cookies.replace(begin, end - begin, authid.back());
}

/// Connects, and sends the variables of a request but those that are named.
std::unique_ptr<axo_client::Protocol> Begin(const XmlNode& request, const std::string& manager,
                                            const StringSet& left_out) {
  auto core = axo_client::Connect(manager, false);
  for (const auto& variable : Elements(request.FindNode("params"))) {
    const std::string name = variable.GetProp("name"), value = str::url::Decode(variable.Str());
    if (!left_out.contains(name))
      core->SendEnv(name + "=" + (name == "HTTP_COOKIE" ? WithSession(value, manager) : value));
  }
  return core;
}

Xml Reply(axo_client::Protocol& core) {
  std::string answer = core.GetAnswer();
  str::GetWord(answer, std::string("\n\n"));
  // A core that has died says nothing, and no check may pass on that.
  if (answer.empty()) throw axo_client::Fail("read");
  return axo_xml::XmlString(answer);
}

}  // namespace

void OpenSession(const XmlNode& request, const std::string& user, const std::string& manager) {
  const std::string key = str::hex::Encode(str::Random(16));
  axo_client::Local(manager, "apiprobe").Query("func=session.newkey&username=?&key=?", user, key);
  const bool multipart = Variable(request, "CONTENT_TYPE").find("multipart/form-data") != std::string::npos;
  const XmlNode& source = multipart ? CreateAuthRequest(request) : request;
  const auto core = Begin(source, manager, {"HTTP_COOKIE", "QUERY_STRING", "REQUEST_METHOD"});
  if (FindChildByProp(source.FindNode("params"), "HTTP_COOKIE")) core->SendEnv("HTTP_COOKIE=dummy=;");
  core->SendEnv("REQUEST_METHOD=GET");
  core->SendEnv("QUERY_STRING=out=xml&func=auth&key=" + key);
  core->RequestComplete();
  authid.push_back(Text(Reply(*core), "/doc/auth"));
}

bool IsSuFunc(const std::string& function) {
  return function == "su" || function.ends_with(".su");
}

bool IsChlevelFunc(const std::string& function) {
  return function == "chlevel";
}

void CalculateAuthId(unsigned long count) {
  for (; count > 0 && authid.size() > 1; --count) authid.pop_back();
}

Xml Play(const XmlNode& request, const std::string& manager, const std::function<void()>& sent) {
  const auto core = Begin(request, manager, {});
  core->SendEnv(WholePage);
  const std::string body = str::url::Decode(Text(request.FindNode("postdata")));
  core->SendRequest(body.data(), body.size());
  core->RequestComplete();
  if (sent) sent();
  return Reply(*core);
}

Xml SimpleRequest::Query(const XmlNode& request, const std::string& query) const {
  const auto params = request.FindNode("params");
  if (!params) return {};
  if (!query.empty()) FindChildByProp(params, "QUERY_STRING").SetContent(str::url::Encode(query));
  // With the type of a multipart body the core wouldn't look at the query.
  const auto core = Begin(request, manager, {"CONTENT_TYPE", "CONTENT_LENGTH"});
  core->SendEnv(WholePage);
  core->SendEnv("REQUEST_METHOD=GET");
  core->RequestComplete();
  return Reply(*core);
}

Xml Ask(const std::string& manager, const std::string& query, const std::string& caller) {
  return axo_client::Local(manager, caller).Query(query).xml;
}

std::string CoreSays(const std::string& manager, const std::string& option) {
  StringVector command = {"bin/core", manager, option};
  std::erase(command, "");
  return axo_proc::Execute(command, axo_proc::Execute::OutPipe).Str();
}

std::string DistValue(const std::string& manager) {
  return str::Trim(CoreSays(manager, "-b"));
}

}  // namespace apiprobe
