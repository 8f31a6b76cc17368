#pragma once
#include <memory>
#include <string>
#include <vector>

namespace axo_email {

/// A mailbox on a server, from which new messages are fetched. Copies share the session.
class IIncomeServer {
 public:
  enum SecureType {
    Plain = 0,
    Tls = 1,       // from the first byte
    StartTls = 2,  // and not without it
  };

  virtual ~IIncomeServer() = default;
  /// Appends the texts of the new messages: see Message.
  virtual void Get(std::vector<std::string>& out) = 0;
  /// Connects and logs in, or throws an axo_err::Error that names the step that failed.
  virtual void Check() = 0;
};

class Pop3Server : public IIncomeServer {
 public:
  static constexpr int Delete = 1;  // messages that were read, once the last copy is gone

  /// Every message is new while it is there.
  Pop3Server(const std::string& server, const std::string& user, const std::string& password, int port, int read_action,
             SecureType secure);
  void Get(std::vector<std::string>& out) override;
  void Check() override;

 private:
  struct Implementation;
  std::shared_ptr<Implementation> impl_;
};

class ImapServer : public IIncomeServer {
 public:
  /// Messages in the inbox are new until they are marked as seen, as they are by reading them.
  ImapServer(const std::string& server, const std::string& user, const std::string& password, int port,
             SecureType secure);
  void Get(std::vector<std::string>& out) override;
  void Check() override;

 private:
  struct Implementation;
  std::shared_ptr<Implementation> impl_;
};

/// Whether a step of the mail library succeeded; the log tells how, in the words of the function.
bool CheckResult(int code, const char* (*describe)(int));

}  // namespace axo_email
