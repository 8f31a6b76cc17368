#pragma once

namespace axo_email {
class Message;
}

/// Mails of the panel itself. They go through the mail server that the parameters SMTPServer, SMTPPort, SMTPUser and
/// SMTPPass name.
namespace tvo_api {

/// Whether there is such a server.
bool CanSendEmail();

/// Gives the message a sender if it has none, and sends it at once. Without a server it is only logged. Throws an error
/// of type "send_email" when the server doesn't take it.
void SendEmail(axo_email::Message& message);

}  // namespace tvo_api
