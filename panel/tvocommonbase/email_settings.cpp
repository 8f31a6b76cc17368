#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>
#include <tvocommonbase/email_settings.h>

namespace email_settings {
namespace {

std::string Quoted(const std::string& text) {
  return '"' + str::Replace(str::Replace(text, "\\", "\\\\"), "\"", "\\\"") + '"';
}

/// `protocol` is "POP3" or "IMAP", and `port` is its port.
std::string Registry(const EmailParams& params, const std::string& client, const std::string& protocol,
                     const std::string& port, bool ssl) {
  if ((params.email + params.domain).find_first_of("\r\n") != std::string::npos)
    throw axo_err::Value("email", params.email);
  const auto number = GetDwordValue;
  const std::string server = Quoted("mail." + params.domain), address = Quoted(params.email);
  const std::string secure = number(ssl ? "1" : "0");

  std::string file = "REGEDIT4\n\n[HKEY_CURRENT_USER\\Software\\Microsoft\\";
  file += client == "express" ? "Internet Account Manager" : "Office\\Outlook\\OMI Account Manager";
  file += "\\Accounts\\" + params.email + "]\n";
  const auto add = [&file](const std::string& name, const std::string& data) {
    file += Quoted(name) + "=" + data + "\n";
  };
  add("DCEmail", number("2"));
  add(protocol + " Server", server);
  add(protocol + " Port", number(port));
  add("SMTP Server", server);
  add("SMTP Port", number(ssl ? params.smtp_secure_port : params.smtp_port));
  add("Connection Type", number("3"));
  add(protocol + " User Name", address);
  add("SMTP Display Name", address);
  add("SMTP Email Address", address);
  add("SMTP Reply To Email Address", address);
  add("SMTP Organization Name", Quoted(""));
  add("Account Name", address);
  add(protocol + " Timeout", number("60"));
  add("SMTP Timeout", number("60"));
  add(protocol + " Secure Connection", secure);
  if (protocol == "POP3") add("Leave Mail On Server", number("1"));
  add(protocol + " Skip Account", number("0"));
  add(protocol + " Prompt for Password", number("1"));
  add("SMTP User Name", address);
  add("SMTP Use Sicily", number("2"));
  add("SMTP Secure Connection", secure);
  add("SMTP Split Messages", number("0"));
  add("SMTP Prompt for Password", number("0"));
  if (protocol == "POP3") return file;
  add("IMAP Root Folder", Quoted(""));
  add("IMAP Polling", number("1"));
  add("IMAP Poll All Folders", number("1"));
  add("IMAP Dirty", number("0"));
  return file;
}

}  // namespace

std::string GetThunderbird(const EmailParams& params) {
  const struct {
    const char *element, *type;
    const std::string& port;
    const char *socket, *authentication;
  } servers[] = {
      {"incomingServer", "imap", params.imap_ssl_port, "SSL", "password-encrypted"},
      {"incomingServer", "imap", params.imap_port, "STARTTLS", "password-encrypted"},
      {"incomingServer", "pop3", params.pop3_ssl_port, "SSL", "password-cleartext"},
      {"incomingServer", "pop3", params.pop3_port, "STARTTLS", "password-cleartext"},
      {"outgoingServer", "smtp", params.smtp_port, "SSL", "password-encrypted"},
      {"outgoingServer", "smtp", params.smtp_secure_port, "STARTTLS", "password-encrypted"},
  };
  axo_xml::Xml document;
  const auto provider = document.SetRoot("clientConfig").AppendChild("emailProvider").SetProp("id", params.domain);
  provider.AppendChild("domain", params.domain);
  provider.AppendChild("displayName", params.domain);
  for (const auto& server : servers) {
    const auto node = provider.AppendChild(server.element).SetProp("type", server.type);
    node.AppendChild("hostname", "mail." + params.domain);
    node.AppendChild("port", server.port);
    node.AppendChild("socketType", server.socket);
    node.AppendChild("authentication", server.authentication);
    node.AppendChild("username", params.email);
  }
  return document.Str();
}

std::string GetOutlookPOP(const EmailParams& params, const std::string& client) {
  return Registry(params, client, "POP3", params.pop3_port, false);
}

std::string GetOutlookPOPSSL(const EmailParams& params, const std::string& client) {
  return Registry(params, client, "POP3", params.pop3_ssl_port, true);
}

std::string GetOutlookIMAP(const EmailParams& params, const std::string& client) {
  return Registry(params, client, "IMAP", params.imap_port, false);
}

std::string GetOutlookIMAPSSL(const EmailParams& params, const std::string& client) {
  return Registry(params, client, "IMAP", params.imap_ssl_port, true);
}

std::string GetDwordValue(const std::string& number) {
  return str::Format("dword:%08x", static_cast<unsigned>(str::Int(number)));
}

}  // namespace email_settings
