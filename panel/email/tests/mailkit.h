#pragma once
#include <gmock/gmock.h>
#include <kit/panel.h>

#include <string>

/// A panel with a mail server and Dovecot, and another host that sends and fetches. A test program names its server:
///
///   const mailkit::Server mailkit::server = {"exim", "exim4-daemon-heavy"};
namespace mailkit {

struct Server {
  std::string software;  // its package of "Software"; filters follow it: "exim +opendkim"
  std::string debs;      // their Debian packages
  std::string offered;   // those that a test installs later
};
extern const Server server;

/// The users ann and bob may have any mail. Each test takes domains of its own.
class MailTest : public testkit::PanelTest {
 protected:
  using Output = testkit::Output;

  static constexpr char Password[] = "box-secret";
  /// Debian's Sendmail refuses the network of the other host, so that has a second address.
  static constexpr char Client[] = "198.51.100.2";
  static constexpr char Stranger[] = "sender@outside.example";

  static void SetUpTestSuite() {
    const std::string dovecot = "dovecot-core dovecot-imapd dovecot-pop3d dovecot-lmtpd dovecot-sieve ssl-cert";
    if (!Host({.installed = server.debs + " " + dovecot + " swaks libnet-ssleay-perl", .offered = server.offered}))
      return;
    Sh("ip addr add 198.51.100.1/24 dev eth0 && ip -n outside addr add 198.51.100.2/24 dev "
       "$(ip -n outside -o route get 192.0.2.1 | sed 's/.* dev \\([^ ]*\\).*/\\1/')");
    // No name server is there to be waited for, and a refused log-in is not to slow the next ones down.
    Sh("echo '198.51.100.2 client.outside.example outside.example' >>/etc/hosts; "
       "rm -f /etc/resolv.conf; printf 'nameserver 127.0.0.1\\noptions timeout:1 attempts:1\\n' >/etc/resolv.conf");
    Sh("printf 'auth_failure_delay = 0\\nservice anvil {\\n unix_listener anvil-auth-penalty {\\n mode = 0\\n "
       "}\\n}\\n' "
       ">/etc/dovecot/local.conf");
    Software("+dovecot +" + server.software);
    for (const char* user : {"ann", "bob"}) AddUser(user, "limit_emaildomains= limit_emails=");
  }

  /// A line of shell that has to succeed.
  static std::string Sh(const std::string& line) {
    const Output output = InPanel(line);
    if (output.code) throw std::runtime_error(line + ": " + output.text);
    return output.text;
  }

  static void AddDomain(const std::string& name, const std::string& fields = "", const std::string& owner = "ann") {
    Must("emaildomain.edit sok=ok name=" + name + " owner=" + owner + " " + fields);
  }

  static void AddBox(const std::string& address, const std::string& fields = "") {
    const size_t at = address.find('@');
    Must("email.edit sok=ok name=" + address.substr(0, at) + " domainname=" + address.substr(at + 1) +
         " passwd=" + Password + " " + fields);
  }

  // -- Lines of shell for the other host. Servers read their tables a moment after a change: give them to Soon.

  /// Sends a message from the stranger; later options of swaks replace earlier ones.
  static std::string Swaks(const std::string& to, const std::string& subject, const std::string& options = "") {
    return "ip netns exec outside swaks --server 198.51.100.1 --helo client.outside.example --timeout 20 -n --from " +
           std::string(Stranger) + " --to " + to + " --h-Subject " + subject + " " + options;
  }

  /// The options with which a box logs in to send.
  static std::string LoggedIn(const std::string& address, const std::string& password = Password) {
    return "--port 587 --tls --auth PLAIN --auth-user " + address + " --auth-password " + password + " --from " +
           address;
  }

  /// Succeeds when the server refuses the recipient for good.
  static std::string Refusal(const std::string& to, const std::string& options = "") {
    return Swaks(to, "refused", "--quit-after RCPT " + options) + " 2>&1 | grep -E '^<(\\*\\*|~\\*) +5[0-9][0-9] '";
  }

  static std::string Curl(const std::string& address, const std::string& url, const std::string& password = Password) {
    return "ip netns exec outside curl -sSk -m 20 --ssl-reqd -u " + address + ":" + password + " " + url;
  }

  /// Prints all messages of a box, fetched over IMAP.
  static std::string Inbox(const std::string& address) {
    const std::string inbox = "imap://198.51.100.1/INBOX";
    return "found=$(" + Curl(address, inbox + " -X 'UID SEARCH ALL'") +
           ") && for uid in $(echo \"$found\" | tr -dc '0-9 '); do " + Curl(address, "\"" + inbox + ";UID=$uid\"") +
           "; done";
  }

  /// Succeeds when Dovecot refuses the log-in.
  static std::string LockedOut(const std::string& address, const std::string& password = Password) {
    return Curl(address, "imap://198.51.100.1/", password) + "; test $? = 67";
  }

  /// Prints whom the certificate is for that a port shows under that name.
  static std::string Shown(const std::string& name, int port) {
    return "ip netns exec outside timeout 20 openssl s_client -connect 198.51.100.1:" + std::to_string(port) +
           " -servername " + name + " </dev/null 2>/dev/null | grep ^subject=";
  }

  // -- The same as expectations.

  static testing::AssertionResult Sent(const std::string& to, const std::string& subject,
                                       const std::string& options = "") {
    return Soon(Swaks(to, subject, options));
  }

  static testing::AssertionResult Holds(const std::string& address, const std::string& text) {
    return Soon(Inbox(address), text);
  }

  /// A message to the first address reaches that box.
  static testing::AssertionResult Arrives(const std::string& to, const std::string& box, const std::string& subject) {
    if (auto known = Soon(Curl(box, "imap://198.51.100.1/")); !known) return known;
    if (auto sent = Sent(to, subject); !sent) return sent;
    return Holds(box, "Subject: " + subject);
  }

  /// The request fails, and says so in these words.
  static testing::AssertionResult Fails(const std::string& request, const std::string& words) {
    const Output output = Call(request);
    if (output.code && output.text.find(words) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << request << " ends with " << output.code << " and prints: " << output.text;
  }

  /// Prints the lines of all servers' tables in which the text stands.
  static std::string LinesWith(const std::string& text) {
    return InPanel("grep -rIsF --exclude='*.old' " + text + " /etc/exim4 /etc/postfix /etc/mail /etc/dovecot").text;
  }
};

}  // namespace mailkit
