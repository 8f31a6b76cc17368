#pragma once
#include <string>

/// Ready-made account settings for mail programs. Every server in them is "mail." and the domain.
namespace email_settings {

struct EmailParams {
  std::string domain;
  std::string email;
  std::string name;              // the caller's own
  std::string smtp_port;         // Outlook's without SSL, and Thunderbird's with it
  std::string smtp_secure_port;  // Outlook's with SSL, and Thunderbird's with STARTTLS
  std::string note;              // the caller's own
  std::string pop3_port;
  std::string pop3_ssl_port;
  std::string imap_port;
  std::string imap_ssl_port;
};

/// "110" is "dword:0000006e".
std::string GetDwordValue(const std::string& number);

// For modules outside: nothing in this repository calls these.

/// An autoconfig document.
std::string GetThunderbird(const EmailParams& params);

/// Registry files: for Outlook Express when the client is "express", else for Outlook. They throw axo_err::Value for an
/// address or a domain with a line end.
std::string GetOutlookPOP(const EmailParams& params, const std::string& client);
std::string GetOutlookPOPSSL(const EmailParams& params, const std::string& client);
std::string GetOutlookIMAP(const EmailParams& params, const std::string& client);
std::string GetOutlookIMAPSSL(const EmailParams& params, const std::string& client);

}  // namespace email_settings
