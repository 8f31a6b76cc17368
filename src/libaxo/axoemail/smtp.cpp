/*
 * Sends messages over SMTP through one curl transfer, which the constructor sets up with server,
 * login and time limits and which later calls use again. Check and Send add options of their own
 * and take them back before Rethrow, so that an exception can't leave them behind for the next
 * call.
 */
#include <libaxo/axoemail/message.h>
#include <libaxo/axoemail_smtp.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axostr.h>

#include <chrono>
#include <sstream>
#include <thread>

namespace axo_email {

struct SmtpServer::Implementation {
  axo_rpc::Transfer transfer;
};

SmtpServer::SmtpServer(const std::string& server, const std::string& user, const std::string& password, int port,
                       SecureType secure)
    : impl_(std::make_shared<Implementation>()) {
  auto& transfer = impl_->transfer;
  transfer.Set(CURLOPT_PROTOCOLS_STR, "smtp,smtps");
  transfer.Set(CURLOPT_URL, (secure == Tls ? "smtps://" : "smtp://") + server + ":" + str::Str(port));
  // Fails if the server offers no encryption, rather than send the password in the clear.
  if (secure == StartTls) transfer.Set(CURLOPT_USE_SSL, long{CURLUSESSL_ALL});
  if (!user.empty()) transfer.Set(CURLOPT_USERNAME, user);
  if (!password.empty()) transfer.Set(CURLOPT_PASSWORD, password);
  SetTimeout(30);
}

SmtpServer& SmtpServer::SetTimeout(unsigned long seconds) {
  impl_->transfer.Set(CURLOPT_CONNECTTIMEOUT, static_cast<long>(seconds));
  impl_->transfer.Set(CURLOPT_TIMEOUT, static_cast<long>(seconds));
  return *this;
}

int SmtpServer::Check() {
  auto& transfer = impl_->transfer;
  transfer.Set(CURLOPT_CONNECT_ONLY, 1L);
  const CURLcode result = transfer.Perform();
  // Otherwise the next Send would connect and deliver nothing.
  transfer.Set(CURLOPT_CONNECT_ONLY, 0L);
  transfer.Rethrow();
  return result;
}

std::string SmtpServer::Send(const Message& message, int patience) {
  const auto from = message.From(true);
  const auto& sender = message.impl_->sender;
  if (!sender && message.From(false).empty()) throw Fail("no_sender", "");
  // The envelope takes the sender before the first From address.
  const auto address = sender ? sender->address : from.empty() ? "" : from.front();
  axo_err::Assert(!address.empty(), "Failed to get valid FROM, please set it manually");

  axo_rpc::Owner<curl_slist, curl_slist_free_all> recipients;
  // Hidden recipients get their copy through this list.
  for (const auto& list : {message.To(true), message.Cc(true), message.Bcc(true)})
    for (const auto& recipient : list) recipients.reset(curl_slist_append(recipients.release(), recipient.c_str()));

  std::istringstream text(message.Str());
  auto& transfer = impl_->transfer;
  transfer.Set(CURLOPT_MAIL_FROM, address);
  transfer.Set(CURLOPT_MAIL_RCPT, recipients.get());
  transfer.ReadFrom(text);
  CURLcode result = transfer.Perform();
  // A server that restarts also drops who has just come. Nobody gets a letter twice: of this one nothing was sent.
  const auto is_away = [&] {
    return result == CURLE_COULDNT_CONNECT || (result == CURLE_RECV_ERROR && text.tellg() == 0);
  };
  // One try a second: a patience of 3 allows four attempts in all. Since tellg is still 0, the
  // text needs no rewinding.
  for (; is_away() && patience > 0; --patience) {
    std::this_thread::sleep_for(std::chrono::seconds(1));
    result = transfer.Perform();
  }
  // Curl keeps the bare pointer, and the list is freed on return.
  transfer.Set(CURLOPT_MAIL_RCPT, nullptr);
  transfer.Rethrow();
  return result == CURLE_OK ? "" : curl_easy_strerror(result);
}

}  // namespace axo_email
