#pragma once
#include <initializer_list>
#include <utility>

#include "../pages.h"
#include "../relay.h"

/// A browser's request for a page of a server's management board.
struct BoardRequest {
  const Binding& binding;
  MHD_Connection* connection;
  std::string method;
  std::string path;    // on the board, from its first slash
  std::string prefix;  // "IDENTIFIER/VENDOR"
  std::string access;  // "ADDRESS USER PASSWORD"
};

/// What all kinds of board share. Each logs in for the browser, and bends the links of the pages back to us.
class IpmiAdapter : public Relay {
 public:
  void GetEvents(Events& events) override { ExpectPump(events); }
  void Process(const Events& events) override;

 protected:
  using Rules = std::initializer_list<std::pair<std::string, std::string>>;

  explicit IpmiAdapter(const BoardRequest& asked);

  /// The browser's own request, without the empty line at its end.
  std::string ForwardedHead() const { return line_ + headers_ + "Connection: close\r\n"; }
  /// A log-in in place of the browser's request.
  std::string LoginRequest(const std::string& path, const std::string& body);
  /// Our port for one of the board's.
  std::string Forward(int port) const;
  /// One rule after the other.
  static void Apply(std::string& text, Rules rules);
  /// Adds to a text that waits for its end. Throws when it is longer than any page.
  void Hold(std::string& text, const std::string& more) const;

  const std::string path_;  // escaped
  const std::string base_;  // "/ipmi/IDENTIFIER/VENDOR/"
  std::string user_, password_;
  const axo_net::SockAddr address_, own_;      // the board's, and the one at which the browser has reached us
  const std::string headers_, plain_headers_;  // the second without cookies and without a body's

 private:
  const std::string line_;
};

Page IpmiAsusPage(const BoardRequest& asked);
Page IpmiSupermicroPage(const BoardRequest& asked);
Page IpmiHpPage(const BoardRequest& asked);
