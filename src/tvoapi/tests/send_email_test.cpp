/*
 * Checks the sending of mail over real connections to the loopback address, by comparing what a
 * small server was told. The server answers in a thread of its own; a test points the settings at
 * its port, sends, and then calls Told, which waits for that thread before it gives out the text.
 * One test covers the sender's name and address, a second attempt and the login, the other the
 * mail about problems and what remains when it can't be delivered.
 */
#include <arpa/inet.h>
#include <libaxo/axoemail.h>
#include <libaxo/axonet_host.h>
#include <sys/socket.h>
#include <tvoapi/problems.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>
#include <unistd.h>

#include <thread>

#include "panelkit.h"

namespace {

/// A mail server without encryption, for one connection. It takes every message and remembers what it was told. The
/// first connection is dropped as by a server that restarts, if it `restarts`.
class MailServer {
 public:
  explicit MailServer(bool restarts = false) : restarts_(restarts) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    // The zeroed address asks for port 0, so the system picks a free one and getsockname reads it
    // back. The socket listens before the thread starts, so a client may connect as soon as the
    // constructor is done.
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) || listen(listener_, 1) ||
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size))
      throw std::runtime_error("no port");
    port = std::to_string(ntohs(address.sin_port));
    thread_ = std::thread([this] { Serve(); });
  }
  /// What it was told, when the connection has ended or there was none.
  std::string Told() {
    // Wakes an accept that still waits, or the join would hang when nobody has connected. The join
    // also makes it right to read told_ without a lock, and a second call just returns the same
    // text.
    shutdown(listener_, SHUT_RDWR);
    if (thread_.joinable()) thread_.join();
    return told_;
  }
  ~MailServer() {
    // Destroying a thread that is still joinable would end the program, and the socket may be
    // closed only when the thread no longer uses it.
    Told();
    close(listener_);
  }

  std::string port;

 private:
  void Serve() {
    if (restarts_) close(accept(listener_, nullptr, nullptr));
    FILE* peer = fdopen(accept(listener_, nullptr, nullptr), "r+");
    // After the shutdown accept gives -1 and fdopen null, so told_ stays empty.
    if (!peer) return;
    // Writes to the descriptor itself, since a stream may not switch from reading to writing
    // without a flush or a seek between them.
    const auto answer = [peer](const char* text) { write(fileno(peer), text, strlen(text)) > 0 || feof(peer); };
    answer("220 ready\r\n");
    bool data = false;
    for (char line[1024]; fgets(line, sizeof(line), peer);) {
      told_ += line;
      // Lines of the message get no answer. The lone dot ends it: strcmp gives 0, the line falls
      // through, data becomes false and the answer is 250.
      if (data && strcmp(line, ".\r\n")) continue;
      data = !strcmp(line, "DATA\r\n");
      answer(data ? "354 go on\r\n" : "250 good\r\n");
      if (!strcmp(line, "QUIT\r\n")) break;
    }
    fclose(peer);
  }

  const bool restarts_;
  const int listener_ = socket(AF_INET, SOCK_STREAM, 0);
  std::string told_;
  std::thread thread_;
};

axo_email::Message Letter() {
  return axo_email::Message().SetTo("ann@example.com").SetSubject("Hello").AddTextMsg("text", "text/plain");
}

}  // namespace

TEST(SendEmail, NamesThePanelAsTheSenderAndNeverSendsAPasswordInTheClear) {
  panelkit::StartFramework();
  EXPECT_FALSE(tvo_api::CanSendEmail());
  auto letter = Letter();
  tvo_api::SendEmail(letter);  // to nowhere, which is no error

  // Each letter gets a new server, as one serves a single conversation. With patience the server
  // drops its first connection, so the letter arrives only if sending is tried again.
  const auto send = [](axo_email::Message message, int patience = 0) {
    MailServer server(patience > 0);
    axo_cf::SetParam("SMTPServer", "127.0.0.1");
    axo_cf::SetParam("SMTPPort", server.port);
    try {
      tvo_api::SendEmail(message, patience);
    } catch (const axo_err::Error& error) {
      return error.type() + " " + server.Told();
    }
    return server.Told();
  };
  const std::string address = "root@" + axo_net::GetHostName();
  const auto has = [](const std::string& text) { return testing::HasSubstr(text); };
  EXPECT_THAT(send(Letter()), testing::AllOf(has("MAIL FROM:<" + address + ">"), has("RCPT TO:<ann@example.com>")));
  axo_cf::SetParam("SenderName", "My panel");
  EXPECT_THAT(send(Letter()), has("My panel <" + address + ">"));
  EXPECT_THAT(send(Letter().SetFrom("own@example.com")), has("MAIL FROM:<own@example.com>"));
  EXPECT_THAT(send(Letter(), 1), has("RCPT TO:<ann@example.com>"));

  axo_cf::SetParam("SMTPUser", "user@example.com");
  axo_cf::SetParam("SMTPPass", "secret");
  // This server offers no encryption, so with a password set the sending has to fail, and no AUTH
  // line may reach the server before that.
  EXPECT_THAT(send(Letter()), testing::AllOf(has("send_email "), testing::Not(has("AUTH"))));
  axo_cf::SetParam("SMTPServer", "");
}

TEST(ProblemMail, GoesOutForNewProblemsAndFailsWithoutHarm) {
  panelkit::StartFramework();
  const auto report = [](const std::string& id) {
    tvo_api::RegisterProblem("test", id, tvo_api::ProblemError, 60).Post();
    panelkit::Commit();
  };
  axo_cf::SetParam("ProblemsEmailEnabled", "on");
  report("no addresses");
  axo_cf::SetParam("ProblemsAddressFrom", "panel@example.com");
  axo_cf::SetParam("ProblemsAddressTo", "admin@example.com");
  axo_cf::SetParam("ProblemsSmtpServer", "127.0.0.1");
  MailServer server;
  axo_cf::SetParam("ProblemsSmtpPort", server.port);
  report("new");
  EXPECT_THAT(server.Told(),
              testing::AllOf(testing::HasSubstr("RCPT TO:<admin@example.com>"), testing::HasSubstr("\nDate: ")));
  // Told has shut the first server's socket, so this mail fails. The same problem reported again
  // has to reach the second server: a failed mail doesn't count as sent.
  report("unreachable");
  MailServer later;
  axo_cf::SetParam("ProblemsSmtpPort", later.port);
  report("unreachable");
  EXPECT_THAT(later.Told(), testing::HasSubstr("RCPT TO:<admin@example.com>"));
  axo_cf::SetParam("ProblemsAddressTo", "no address, but words");
  report("bad address");
  EXPECT_TRUE(tvo_api::HasProblem("test", "unreachable") && tvo_api::HasProblem("test", "bad address"));
}
