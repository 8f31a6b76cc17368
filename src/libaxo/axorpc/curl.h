#pragma once
#include <curl/curl.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc.h>

#include <chrono>
#include <exception>
#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <utility>

/// What all clients over libcurl share.
namespace axo_rpc {

extern axo_log::Module logger;

/// The owner of one of the library's objects.
template <auto Free>
struct Freer {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};
template <class T, auto Free>
using Owner = std::unique_ptr<T, Freer<Free>>;

/// A part of an address; empty when there is none, and when it is no address.
std::string UrlPart(const std::string& url, CURLUPart part, unsigned flags = 0);

/// A text for the log, with "*" for the secrets of an address, a header or a command in it.
std::string WithoutSecrets(const std::string& text);

/// Each client's. For the firewall the socket is a customer's: he may have chosen whom we ask, as by his backup
/// storage. Clouds tell root the server's secrets (cloud.nft), and Apache believes it (backend.nft).
curl_socket_t OpenSocket(void*, curlsocktype, curl_sockaddr* address);

/// Whether a busy server has asked to come back later, and that time is here now. False at once when it would be past
/// the end.
bool WaitedAsTold(const HttpQuery& query, std::chrono::steady_clock::time_point end);

/// A handle of libcurl with the hooks that it calls while it works. An exception may not cross its frames: it ends the
/// transfer, waits here and goes on when the library has returned.
class Transfer {
 public:
  /// Gets a piece of the answer; false stops the transfer.
  using Taker = std::function<bool(const char* data, size_t size)>;
  /// Seconds that a server may be silent. It ends what would otherwise hold its caller for ever.
  static constexpr long Patience = 600;

  Transfer();
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  /// Back to where it began. Open connections and cookies stay.
  void Reset();

  template <class T>
  void Set(CURLoption option, T value) {
    Check(curl_easy_setopt(curl_.get(), option, value));
  }
  void Set(CURLoption option, const std::string& value) { Set(option, value.c_str()); }
  /// A file with authorities besides those of the system.
  void Trust(const std::string& authority);
  void OnHeader(Taker taker);
  void OnData(Taker taker);
  /// Sends what the stream holds. One that can't be read to its end breaks the transfer off.
  void ReadFrom(std::istream& in);
  /// For much data: a server that takes only a few bytes now and then counts as silent.
  void ExpectSpeed() { Set(CURLOPT_LOW_SPEED_LIMIT, 1000L); }
  /// Whether the server was ready to take it.
  bool HasRead() const { return has_read_; }

  CURLcode Perform();
  /// What a hook has caught.
  std::exception_ptr Caught() { return std::exchange(caught_, nullptr); }
  void Rethrow();
  CURL* get() const { return curl_.get(); }

 private:
  struct Hooks;
  static void Check(CURLcode code);

  Owner<CURL, curl_easy_cleanup> curl_;
  Taker header_, data_;
  std::istream* in_ = nullptr;
  bool has_read_ = false;
  std::exception_ptr caught_;
};

}  // namespace axo_rpc
