#pragma once
#include <libaxo/axonet_host.h>
#include <libaxo/axotypes.h>
#include <libaxo/reshandle.h>

#include <optional>
#include <string>

#include "service.h"

/// A connection to a back end. Nothing here waits.
class Link {
 public:
  enum Result { Open, Closed, Refused, Unreachable, SendFailed, ReceiveFailed };

  Link() = default;
  /// One that was accepted.
  explicit Link(const ResHandle& socket) : socket_(socket) {}

  /// Begins to connect, in place of the connection before. Throws when there is no socket to be had.
  void Connect(const axo_net::SockAddr& address);
  void Close() { socket_.Close(); }
  explicit operator bool() const { return bool(socket_); }
  int error() const { return error_; }

  void GetEvents(Events& events, bool sending, bool receiving) const;
  /// After the wait: sends from the front of `out`, and adds at most `room` bytes to `in`.
  Result Process(const Events& events, std::string& out, std::string& in, size_t room);

 private:
  ResHandle socket_;
  int error_ = 0;  // of the connection's making; EINPROGRESS until that is over
};

/// A request that an HTTP server answers, on a connection of its own. The front server frames the answer itself.
class Relay : public Service {
 public:
  void SendEnv(const std::string&) override {}

 protected:
  /// `word` names the page for errors.
  Relay(const Binding& binding, MHD_Connection* connection, const char* word);

  /// Sends `request`, then the client's body, and passes the answer on. Returns what became of the connection; the
  /// answer has ended unless that is Open, Refused or Unreachable.
  Link::Result Pump(const Events& events);
  void ExpectPump(Events& events);
  /// Forgets the answer so far, and sends this on a new connection.
  void Begin(const axo_net::SockAddr& address, const std::string& text);
  HttpError Failure() const { return {word_, MHD_HTTP_INTERNAL_SERVER_ERROR}; }

  /// The answer's status line and headers, each line with its end. False when the request was begun anew.
  virtual bool ProcessHead(std::string& /*head*/) { return true; }
  /// What the client has sent, as it goes to the back end.
  virtual void ProcessBody(const std::string& /*piece*/) {}

  Link link;
  std::string request;         // what is still to be sent
  bool trusts_length = false;  // else an answer ends with its connection, whatever its head says

 private:
  void TakeHead();
  void TakeBody();

  const char* const word_;
  std::string received_;
  bool in_body_ = false;
  size_t length_ = 0, taken_ = 0;  // of a body that isn't in chunks: as its head says, if it does, and so far
  bool chunked_ = false;
  size_t chunk_left_ = 0;
  bool last_chunk_ = false;
};

/// The value of the last header of that name in an answer's head, whatever its case.
std::optional<std::string> HeaderOf(const std::string& head, const std::string& name);

/// The client's headers as lines for a back end, but for those that are named, in small letters, and those that are
/// only about his own connection. The cookies of panels' sessions are no back end's business.
std::string ForwardedHeaders(MHD_Connection* connection, const StringSet& left_out);
/// The values of the client's cookies of that name.
StringVector Cookies(MHD_Connection* connection, const std::string& name);

/// The text of a file that grants something; nothing when the name is none of a plain file in that folder.
std::optional<std::string> ReadGrant(const std::string& folder, const std::string& name);
