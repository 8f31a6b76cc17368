/*
 * Sends mail through the configured SMTP server. SendEmail completes the sender, chooses the
 * encryption and passes the message to SendBy, which dates and sends it. SendBy returns the reason
 * of a failure as text, empty on success, and SendEmail turns that text into an exception.
 */
#include <libaxo/axodate.h>
#include <libaxo/axoemail_smtp.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>

namespace tvo_api {
namespace {

using axo_email::SmtpServer;

axo_log::Module logger("core_module", "core");

constexpr int TlsPort = 465;

}  // namespace

bool CanSendEmail() {
  return !axo_cf::GetParam("SMTPServer").empty();
}

void SendEmail(axo_email::Message& message, int patience) {
  if (!CanSendEmail()) {
    AXO_LOG(logger, WARNING, "%s", "Remote email server is not configured. Message not sent");
    return;
  }
  const std::string user = axo_cf::GetParam("SMTPUser");
  if (message.From(false).empty()) {
    // Without a user on host "h1" the sender is root@h1; with the SenderName "Panel" it becomes
    // "Panel <root@h1>".
    const std::string address = user.empty() ? "root@" + axo_net::GetHostName() : user;
    const std::string name = axo_cf::GetParam("SenderName");
    message.SetFrom(name.empty() ? address : name + " <" + address + ">");
  }
  // With a user the port also selects the encryption: 465 speaks TLS from the start, any other,
  // such as 587, uses StartTls. Without a user there is no login to protect, and the connection is
  // plain.
  const int port = static_cast<int>(str::Int(axo_cf::GetParam("SMTPPort")));
  // A password never travels in the clear.
  const auto secure = user.empty() ? SmtpServer::Plain : port == TlsPort ? SmtpServer::Tls : SmtpServer::StartTls;
  SmtpServer server(axo_cf::GetParam("SMTPServer"), user, axo_cf::GetParam("SMTPPass"), port, secure);
  if (const std::string failure = SendBy(server, message, patience); !failure.empty())
    throw axo_err::Error("send_email", "email_not_send", failure);
}

std::string SendBy(SmtpServer& server, axo_email::Message& message, int patience) {
  message.AddOptional("Date", axo_date::Format(time(nullptr), "%a, %d %b %Y %H:%M:%S %z"));
  return server.Send(message, patience);
}

}  // namespace tvo_api
