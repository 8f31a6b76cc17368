#include <libaxo/axoclient.h>
#include <libaxo/axoclient/peer.h>
#include <libaxo/axoclient_download.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc.h>

#include <sstream>

namespace axo_client {

namespace {

axo_log::Module logger("rpc", "core");

using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

constexpr size_t LongestPlace = 4096, LargestRefusal = 1 << 20;
constexpr int LongestPacking = 24 * 60 * 60;  // seconds until a file comes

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

/// Takes an answer in: a file goes where the caller wants it. All else is kept, and is refused when it gets too long.
class Answer : public std::streambuf {
 public:
  Answer(const axo_rpc::HttpQuery& http, size_t most, std::ostream* file = nullptr)
      : http_(http), most_(most), file_(file) {}

  std::ostream& Clean() {
    text.clear();
    stream_.clear();
    return stream_;
  }
  bool IsFile() const {
    return file_ && http_.Status() == 200 && http_.Header("Content-Disposition").starts_with("attachment");
  }

  bool IsCut() const { return !stream_; }
  bool IsRefused() const { return stream_.bad(); }

  std::string text;

 protected:
  std::streamsize xsputn(const char* data, std::streamsize size) override {
    if (IsFile()) return file_->write(data, size) ? size : 0;
    if (text.size() + size > most_) return 0;
    text.append(data, size);
    return size;
  }
  int_type overflow(int_type c) override {
    const char byte = traits_type::to_char_type(c);
    return xsputn(&byte, 1) == 1 ? c : traits_type::eof();
  }

 private:
  const axo_rpc::HttpQuery& http_;
  const size_t most_;
  std::ostream* file_;
  std::ostream stream_{this};
};

struct Patience {
  unsigned long timeout = 0;
  int unavailable = 0;
  bool locked = false;
};

axo_rpc::HttpQuery NewConnection() {
  axo_rpc::HttpQuery http;
  http.AddHeader("TVO-Client: 5.275.0").SetHeader("User-Agent", " ").AcceptAnyResponse();
  return http;
}

// Whoever asks a panel for one object after the other would wait for a new handshake each time.
axo_rpc::HttpQuery& KeptConnection() {
  thread_local auto http = NewConnection();
  return http;
}

// Gets the panel's answer, or as much of it as comes before an error of type "rpc".
void Exchange(axo_rpc::HttpQuery& http, const std::string& url, const std::string& query, const Patience& patience,
              Clock::time_point began, Peer& peer, Answer& answer) {
  const auto passed = [began] { return Clock::now() - began; };
  const auto left = std::chrono::ceil<seconds>(seconds(patience.timeout) - passed()).count();
  if (patience.timeout && left <= 0) throw Fail("unavailable", url);
  http.SetTimeout(patience.timeout ? left : 0);

  http.SetPeerKey(peer.Key());
  try {
    http.Post(url, query, answer.Clean());
  } catch (const axo_err::Error& e) {
    if (!peer.Learn(e)) throw;
    http.SetPeerKey(peer.Key()).Post(url, query, answer.Clean());
  }
  peer.Met();

  while (http.Status() == 423 && patience.locked) {
    if (patience.timeout && passed() + seconds(2) >= seconds(patience.timeout)) {
      AXO_LOG(logger, WARNING, "Fetch failed: %s", Fail("unavailable", url).what());
      break;
    }
    axo_proc::Sleep(2000);
    http.Post(url, query, answer.Clean());
  }

  // A panel that needs longer tells where its answer will be.
  const auto site = Site(url);
  while (http.Status() == 503) {
    if (site.empty() || answer.text.size() > LongestPlace ||
        (patience.unavailable && passed() > seconds(patience.unavailable)))
      throw axo_err::UnavailableTimeout();
    const auto address = site + answer.text;
    http.Get(address, answer.Clean());
    if (http.Status() == 503) axo_proc::Sleep(500);
  }
}

}  // namespace

Remote::Remote(const std::string& url) : url_(url) {}

Remote& Remote::SetTimeout(unsigned long seconds) {
  timeout_ = seconds;
  return *this;
}

Remote& Remote::SetMaxSize(size_t bytes) {
  max_size_ = bytes;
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

std::string Remote::Fetch(const std::string& query, Clock::time_point began, Peer& peer) const {
  auto& http = KeptConnection();
  Answer answer(http, max_size_);
  try {
    Exchange(http, url_, query, {timeout_, unavailable_timeout_, wait_locked_}, began, peer, answer);
  } catch (const axo_err::Error& e) {  // what came of it tells more, if anything did
    if (e.type() != "rpc") throw;
    if (answer.IsRefused()) throw Fail("bad_response", url_);
    AXO_LOG(logger, WARNING, "Fetch failed: %s", e.what());
  }
  return answer.text;
}

void Download(const std::string& url, const std::string& query, std::ostream& file, size_t limit) {
  Peer peer(url);
  auto http = NewConnection();
  http.SetMaxSize(limit);
  Answer answer(http, LargestRefusal, &file);
  Exchange(http, url, query, {.unavailable = LongestPacking}, Clock::now(), peer, answer);
  if (answer.IsCut()) file.setstate(std::ios::failbit);
  if (answer.IsFile()) return;
  const Result refusal(Parse(answer.text, url), false, false);
  throw Fail("bad_response", url);
}

}  // namespace axo_client
