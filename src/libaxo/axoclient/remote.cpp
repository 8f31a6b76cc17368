#include <libaxo/axoclient.h>
#include <libaxo/axoclient/peer.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc.h>

#include <sstream>

namespace axo_client {

namespace {

axo_log::Module logger("rpc", "core");

using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

// The address without its path: "https://host:1500/". Empty when it has none.
std::string Site(const std::string& url) {
  size_t slash = std::string::npos;
  for (int i = 0; i < 3; ++i)
    if ((slash = url.find('/', slash + 1)) == std::string::npos) return "";
  return url.substr(0, slash + 1);
}

axo_xml::Xml Parse(const std::string& answer, const std::string& url) {
  if (answer.empty()) throw Fail("unavailable", url);
  try {
    std::istringstream stream(answer);
    return axo_xml::Xml(stream);
  } catch (const axo_err::Error& e) {
    if (e.type() != "xml") throw;
    throw Fail("bad_response", url).add_param("response", answer);
  }
}

}  // namespace

Remote::Remote(const std::string& url) : url_(url) {}

Remote& Remote::SetTimeout(unsigned long seconds) {
  timeout_ = seconds;
  return *this;
}

Result Remote::DoQuery(const std::string& query) {
  const auto began = Clock::now();
  Peer peer(url_);
  for (int attempts = 3; attempts > 0; --attempts) {
    const Result result(Parse(Fetch(query, began, peer), url_), relocalize_, wait_locked_);
    if (!result.is_aborted()) return result;
  }
  throw axo_err::Error("too_many_retry");
}

// The panel's answer, or as much of it as came.
std::string Remote::Fetch(const std::string& query, Clock::time_point began, Peer& peer) const {
  std::ostringstream answer;
  const auto clean = [&answer]() -> std::ostream& {
    answer.clear();
    answer.str("");
    return answer;
  };
  const auto passed = [began] { return Clock::now() - began; };

  axo_rpc::HttpQuery http;
  http.AddHeader("TVO-Client: 5.275.0").SetHeader("User-Agent", " ").AcceptAnyResponse();
  if (timeout_) {
    const auto left = std::chrono::ceil<seconds>(seconds(timeout_) - passed()).count();
    if (left <= 0) throw Fail("unavailable", url_);
    http.SetTimeout(left);
  }
  try {
    http.SetPeerKey(peer.Key());
    try {
      http.Post(url_, query, clean());
    } catch (const axo_err::Error& e) {
      if (!peer.Learn(e)) throw;
      http.SetPeerKey(peer.Key()).Post(url_, query, clean());
    }
    peer.Met();

    while (http.Status() == 423 && wait_locked_) {
      if (timeout_ && passed() + seconds(2) >= seconds(timeout_)) {
        AXO_LOG(logger, WARNING, "Fetch failed: %s", Fail("unavailable", url_).what());
        break;
      }
      axo_proc::Sleep(2000);
      http.Post(url_, query, clean());
    }

    // A panel that needs longer tells where its answer will be.
    const auto site = Site(url_);
    while (http.Status() == 503) {
      if (site.empty() || (unavailable_timeout_ && passed() > seconds(unavailable_timeout_)))
        throw axo_err::UnavailableTimeout();
      const auto address = site + answer.str();
      http.Get(address, clean());
      if (http.Status() == 503) axo_proc::Sleep(500);
    }
  } catch (const axo_err::Error& e) {
    if (e.type() != "rpc") throw;
    AXO_LOG(logger, WARNING, "Fetch failed: %s", e.what());
  }
  return answer.str();
}

}  // namespace axo_client
