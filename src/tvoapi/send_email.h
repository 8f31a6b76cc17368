#pragma once
#include <string>

namespace axo_email {
class Message;
class SmtpServer;
}  // namespace axo_email

/// Mails of the panel itself. They go through the mail server that the parameters SMTPServer, SMTPPort, SMTPUser and
/// SMTPPass name.
namespace tvo_api {

/// Whether there is such a server.
bool CanSendEmail();

/// Gives the message a sender if it has none, and sends it at once. Without a server it is only logged. Throws an error
/// of type "send_email" when the server doesn't take it. Whoever keeps nobody waiting can have the patience, in
/// seconds, that a mail server needs when it is starting anew, as after each change to its settings.
void SendEmail(axo_email::Message& message, int patience = 0);

/// Writes the time on it, for spam filters distrust a letter without one, and hands it to that server. Says why the
/// server doesn't take it.
std::string SendBy(axo_email::SmtpServer& server, axo_email::Message& message, int patience = 0);

}  // namespace tvo_api
