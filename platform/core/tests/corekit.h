#pragma once
#include <kit/system.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>
#include <unistd.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "client.h"

// The small panel of tests/trial, served by a core process in a throwaway system, and requests to its sockets.
namespace corekit {

/// Sends a request as a browser's one and returns the answer with its header lines.
inline std::string Raw(const std::string& query, const Environment& more = {}) {
  const Socket core("tmp/trial.sock");
  core.Send(Bytes(query, more));
  return core.Receive();
}

inline std::string Post(const std::string& type, const std::string& body, const Environment& more = {}) {
  Environment all = {
      {"REQUEST_METHOD", "POST"}, {"CONTENT_TYPE", type}, {"CONTENT_LENGTH", std::to_string(body.size())}};
  all.insert(all.end(), more.begin(), more.end());
  const Socket core("tmp/trial.sock");
  core.Send(Bytes("", all) + body);
  return core.Receive();
}

inline axo_xml::Xml Ask(const std::string& query, const Environment& more = {}) {
  std::string answer = Raw(query.find("out=") == std::string::npos ? query + "&out=xml" : query, more);
  str::GetWord(answer, std::string("\n\n"));
  return axo_xml::XmlString(answer);
}

/// The text of a node; empty when there is none.
inline std::string Text(const axo_xml::Xml& reply, const std::string& xpath) {
  const auto node = reply.GetNode(xpath);
  return node ? node.Str() : std::string();
}
inline std::string Texts(const axo_xml::Xml& reply, const std::string& xpath) {
  std::string texts;
  for (const auto& node : reply.GetNodes(xpath)) str::inpl::Append(texts, node.Str(), "|");
  return texts;
}
/// An error in short: "auth badpassword". Empty when there is none.
inline std::string Error(const axo_xml::Xml& reply) {
  const auto error = reply.GetNode("/doc/error");
  return error ? str::Append(error.GetProp("type"), error.GetProp("object"), " ") : std::string();
}

/// Parameters of a request, of any bytes.
inline std::string Query(const std::vector<std::pair<std::string, std::string>>& params) {
  std::string query;
  for (const auto& [name, value] : params) str::inpl::Append(query, name + "=" + str::url::Encode(value), "&");
  return query;
}

/// A browser in which somebody is logged in.
class Browser {
 public:
  Browser(const std::string& user, const std::string& password)
      : id_(Text(corekit::Ask(Query({{"func", "auth"}, {"username", user}, {"password", password}})), "/doc/auth")) {}

  const std::string& Id() const { return id_; }
  axo_xml::Xml Ask(const std::string& query) const { return corekit::Ask(query, Cookie()); }
  // Open a page, and send one, as people do.
  std::string Open(const std::string& query) const { return Raw(query, Cookie()); }
  std::string Send(const std::string& body) const { return Post("application/x-www-form-urlencoded", body, Cookie()); }

 private:
  Environment Cookie() const { return {{"HTTP_COOKIE", "trialses5=" + id_}, {"HTTP_SEC_FETCH_SITE", "same-origin"}}; }

  const std::string id_;
};

class CoreTest : public testkit::SystemTest {
 protected:
  static void SetUpTestSuite() {
    Install(testkit::PanelDir(), testkit::SourceDir());
    testkit::WriteFile("etc/debug.conf", "*.* 9\n");
    testkit::WriteFile("etc/trial.conf", "ForwardedSecret from-the-proxy\nLongRequest 8\n");
    testkit::SystemTest::SetUpTestSuite();
    if (testkit::System::Obstacle().empty()) Start();
  }

  static void Start() {
    system().Run("{ setsid bin/core trial >>core.out 2>&1 & }");
    for (int i = 0; i < 300; ++i) {
      if (Socket("tmp/trial.sock").Connected()) return;
      usleep(100000);
    }
    throw std::runtime_error("the core process did not start: " + testkit::ReadFile("core.out"));
  }
  /// Lets it end by itself, as for an update, and starts the next one.
  static void Restart() {
    const Socket core("tmp/trial.adm.sock");
    core.Send(Bytes("func=exit&out=xml"));
    const std::string pid = Text(axo_xml::XmlString(core.Receive()), "/doc/pid");
    system().Run("while [ -d /proc/" + pid + " ]; do sleep 0.05; done");
    Start();
  }
};

}  // namespace corekit
