#pragma once
#include <microhttpd.h>

#include <list>
#include <map>
#include <memory>
#include <string>

#include "binding.h"
#include "events.h"

class Service;
struct ConnectionData;
class Sni;

/// The HTTP server of one binding, for plain connections or for encrypted ones. It has no socket of its own: the port
/// accepts connections and hands them over. It works in two steps of the process's loop, before and after the wait.
class Daemon {
 public:
  /// Reads the certificates. The binding must outlive the daemon. Throws when the server can't start.
  Daemon(const Binding& binding, bool tls);
  /// Ends all connections.
  ~Daemon();
  Daemon(const Daemon&) = delete;
  Daemon& operator=(const Daemon&) = delete;

  /// Takes the connection over, also when it throws.
  void AddConnection(int fd);

  void GetEvents(Events& events);
  void ProcessConnections(const Events& events);

  /// Keeps a request whose client is told to come back for the answer; returns the address, without its first slash. It
  /// holds for 15 seconds, and once.
  std::string BackRequest(const std::shared_ptr<Service>& service);

  /// Handles a request: called when its head is there, for every piece of its body, at its end, and whenever it goes on
  /// after it was suspended. `context` is the request's own.
  MHD_Result Run(MHD_Connection* connection, const char* url, const char* method, const char* version,
                 const char* upload, size_t* upload_size, void** context);

 private:
  struct LongQuery {
    long long deadline;
    std::shared_ptr<Service> service;
  };

  /// Finds out who answers the request.
  void Route(MHD_Connection* connection, const std::string& url, const std::string& method, const std::string& version,
             ConnectionData& request);
  void PickUp(MHD_Connection* connection, const std::string& key, ConnectionData& request);
  template <class Action>
  void ForServices(Action action);

  const Binding& binding_;
  const bool tls_;
  std::unique_ptr<Sni> sni_;
  MHD_Daemon* mhd_ = nullptr;
  std::map<std::string, LongQuery> long_queries_;
  std::list<std::weak_ptr<Service>> services_;
};
