#pragma once
#include <sys/types.h>

#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <thread>

struct ssl_ctx_st;  // of OpenSSL

namespace testkit {

/// A service that speaks HTTP and belongs to the test: another panel, a provider's interface. Each request is a call of
/// the handler, one at a time, so what a test keeps about them needs no lock. One that throws breaks the connection
/// off.
///
///   std::string asked;
///   const testkit::Service service([&](const auto& request) {
///     asked += request.method + " " + request.target + "\n";
///     return testkit::Service::Answer{"{\"name\":\"zone1\"}"};
///   });
///   Client client(service.Address());
class Service {
 public:
  struct Request {
    std::string method;
    std::string target;                          // path and query as they came
    std::map<std::string, std::string> headers;  // their names in small letters
    std::string body;
  };
  struct Answer {
    std::string body;
    int status = 200;
    std::map<std::string, std::string>
        headers;  // a Content-Length larger than the body makes an answer that breaks off
  };
  using Handler = std::function<Answer(const Request&)>;

  struct Place {
    int port = 0;             // any that is free
    std::string certificate;  // a PEM file with its key, as Certificate() makes it: then it speaks TLS
    pid_t system = 0;         // a System's Pid(): it listens in there
  };
  explicit Service(Handler handler) : Service(std::move(handler), Place{}) {}
  Service(Handler handler, const Place& place);
  ~Service();
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;

  /// "http://127.0.0.1:PORT", or with TLS "https://localhost:PORT".
  const std::string& Address() const { return address_; }

 private:
  void Listen(const Place& place);
  void Serve(int client);

  Handler handler_;
  std::string address_;
  int socket_ = -1;
  ssl_ctx_st* tls_ = nullptr;
  std::atomic<bool> ends_ = false;
  std::mutex one_at_a_time_;
  std::list<std::thread> clients_;
  std::thread thread_;
};

}  // namespace testkit
