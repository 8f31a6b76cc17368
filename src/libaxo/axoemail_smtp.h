#pragma once
#include <libaxo/axoemail.h>

namespace axo_email {

/// Hands messages to a mail server. Copies share the connection. Servers that encrypt are checked by certificate and
/// name. Nothing is sent before Check or Send.
class SmtpServer {
 public:
  enum SecureType {
    Plain = 0,
    Tls = 1,       // from the first byte
    StartTls = 2,  // and not without it
  };

  /// Without a user and a password it doesn't log in.
  SmtpServer(const std::string& server, const std::string& user, const std::string& password, int port,
             SecureType secure);

  /// For connecting and for the whole message; 30 at first.
  SmtpServer& SetTimeout(unsigned long seconds);

  /// Connects and logs in; 0 when that works.
  int Check();

  /// Empty when the server took the message for all its recipients, else the reason. A message without a sender throws
  /// Fail("no_sender"). While the server is away, or restarts, it is tried again for that many seconds.
  std::string Send(const Message& message, int patience = 0);

 private:
  struct Implementation;
  std::shared_ptr<Implementation> impl_;
};

}  // namespace axo_email
