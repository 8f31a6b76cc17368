#pragma once
#include <gmock/gmock.h>
#include <kit/panel.h>
#include <tvocommonbase/datapass/tests/transfers.h>

#include <ctime>
#include <string>

/// A panel with a mail server and Dovecot, and another host that sends and fetches. A test program names its server:
///
///   const mailkit::Server mailkit::server = mailkit::Exim;
namespace mailkit {

struct Server {
  std::string software;  // its package of "Software"; filters follow it: "exim +opendkim"
  std::string debs;      // their Debian packages
  std::string offered;   // those that a test installs later
};
extern const Server server;

// Each other set of packages would take minutes to make.
inline const Server Exim = {"exim", "exim4-daemon-heavy", "exim4-daemon-heavy"};
inline const Server Postfix = {"postfix", "postfix", "postfix sendmail-bin sensible-mda sasl2-bin"};
inline const std::string SendmailDebs = "sendmail-bin sensible-mda sasl2-bin libsasl2-modules";
inline const Server Sendmail = {"sendmail", SendmailDebs, SendmailDebs};

/// The users ann and bob may have any mail. Each test takes domains of its own.
///
/// Dovecot may hear of a changed box some seconds later. It is reloaded for each new certificate, and then drops the
/// log-ins and deliveries that are just beginning. So nothing that asks it is tried only once.
class MailTest : public datapass::tests::Transfers<testkit::PanelTest> {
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
    // The periodic jobs would read files that a test is just changing. No name server is there to be waited for, and a
    // refused log-in is not to slow the next ones down.
    Sh(R"(set -e
      systemctl stop cron
      ip addr add 198.51.100.1/24 dev eth0
      ip -n outside addr add 198.51.100.2/24 dev eth0
      echo '198.51.100.2 client.outside.example outside.example' >>/etc/hosts
      rm -f /etc/resolv.conf
      printf 'nameserver 127.0.0.1\noptions timeout:1 attempts:1\n' >/etc/resolv.conf
      echo 'auth_failure_delay = 0' >/etc/dovecot/local.conf)");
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

  /// Makes a domain to whose boxes no mail can be delivered, and sends ten letters to each. Whoever opens a file has to
  /// wait for those who hold a lease on it, for up to 45 seconds.
  static void HoldUpMail(const std::string& owner, const std::string& domain, int boxes) {
    AddDomain(domain, "", owner);
    for (int box = 0; box < boxes; ++box) AddBox("m" + std::to_string(box) + "@" + domain);
    ASSERT_TRUE(Settled());
    const std::string folder = "$(echo ~" + owner + ")/email/" + domain;
    Sh("cd " + folder + " && runuser -u " + owner +
       " -- sh -c 'touch log; for box in m*; do ln -f log $box/.maildir/dovecot.index.log; done'");
    Sh("systemd-run -q --uid=" + owner + " --working-directory=" + folder +
       " python3 -c \"import fcntl, signal, time; signal.signal(signal.SIGIO, signal.SIG_IGN); "
       "log = open('log', 'r+'); fcntl.fcntl(log, fcntl.F_SETLEASE, fcntl.F_WRLCK); time.sleep(60)\"");
    ASSERT_TRUE(Soon("grep LEASE /proc/locks"));
    // The system takes that file from its holder after 45 seconds: a program for each letter could take longer.
    Sh("python3 -c \"import smtplib\nfor box in range(" + std::to_string(boxes) +
       "):\n  with smtplib.SMTP('127.0.0.1') as server:\n    for letter in range(10): server.sendmail('', 'm%d@" +
       domain + "' % box, '')\"");
  }

  /// Writes a sorting rule at which each delivery crashes: to read so many brackets takes more than the whole stack.
  static void WriteCrashingRule(const std::string& owner, const std::string& path) {
    Sh("(echo 'require \"regex\"; if header :regex \"subject\" \"'; head -c 100000 /dev/zero | tr '\\0' '('; "
       "echo '\" { stop; }') >" +
       path + "; chown " + owner + ": " + path);
  }

  // -- Lines of shell for the other host. Servers read their tables a moment after a change: give them to Soon.

  /// Sends a message from the stranger; later options of swaks replace earlier ones.
  static std::string Swaks(const std::string& to, const std::string& subject, const std::string& options = "") {
    return "ip netns exec outside swaks --server 198.51.100.1 --helo client.outside.example --timeout 20 -n --from " +
           std::string(Stranger) + " --to " + to + " --h-Subject " + subject + " " + options;
  }

  /// The options with which a box logs in to send, from a computer with no proper name.
  static std::string LoggedIn(const std::string& address, const std::string& password = Password) {
    return "--helo Müller_PC --port 587 --tls --auth PLAIN --auth-user " + address + " --auth-password " + password +
           " --from " + address;
  }

  /// Succeeds when the server refuses the recipient for good.
  static std::string Refusal(const std::string& to, const std::string& options = "") {
    return Swaks(to, "refused", "--quit-after RCPT " + options) + " 2>&1 | grep -E '^<(\\*\\*|~\\*) +5[0-9][0-9] '";
  }

  /// The same because nobody has that address.
  static std::string Unknown(const std::string& to) {
    return Refusal(to) + " | grep -e 'No such user' -e 'User unknown'";
  }

  static std::string Curl(const std::string& address, const std::string& url, const std::string& password = Password) {
    return "ip netns exec outside curl -sSk -m 20 --ssl-reqd -u " + address + ":" + password + " " + url;
  }

  /// Succeeds when the box can log in.
  static std::string LogsIn(const std::string& address, const std::string& password = Password) {
    return Curl(address, "imap://198.51.100.1/", password);
  }

  /// Prints one message, fetched over IMAP.
  static std::string Fetch(const std::string& address, const std::string& folder = "INBOX", int number = 1) {
    return Curl(address, "'imap://198.51.100.1/" + folder + ";UID=" + std::to_string(number) + "'");
  }

  /// Prints all messages of an inbox from the disk, oldest first. That costs much less than a log-in.
  static std::string Inbox(const std::string& address) {
    return "(cd \"$(grep -m1 '^" + address +
           ":' /etc/dovecot/dovecot.passwd | cut -d: -f6)/.maildir\" && "
           "find cur new -type f | sort -t/ -k2V | xargs -d '\\n' -r cat)";
  }

  /// Prints their subjects in alphabetical order: "[one two]".
  static std::string Subjects(const std::string& address) {
    return "set -f; echo [$(" + Inbox(address) + " | sed -n 's/^Subject: //p' | LC_ALL=C sort -fu)]";
  }

  /// Succeeds when Dovecot refuses the log-in.
  static std::string LockedOut(const std::string& address, const std::string& password = Password) {
    return LogsIn(address, password) + "; test $? = 67";
  }

  /// Prints whom the certificate is for that a port shows under that name.
  static std::string Shown(const std::string& name, int port) {
    return "ip netns exec outside timeout 20 openssl s_client -connect 198.51.100.1:" + std::to_string(port) +
           " -servername " + name + " </dev/null 2>/dev/null | grep ^subject=";
  }

  /// Begins to hand a domain over; End() waits for it.
  static void HandOver(const std::string& domain, const std::string& from, const std::string& to) {
    const std::string form = "passdomain owner=" + from + " name=" + domain;
    std::string request = form + " sok=ok maxtrys=1 new_owner=" +
                          Value(form, "string(//slist[@name='new_owner']/*[.='" + to + "']/@key)");
    for (const std::string field : {"emaildomains", "sslcerts"})
      request += " " + field + "=" + testkit::Quote(Value(form, "string(/doc/" + field + ")"));
    Must(request);
  }

  // -- The same as expectations.

  static testing::AssertionResult Sent(const std::string& to, const std::string& subject,
                                       const std::string& options = "") {
    return Soon(Swaks(to, subject, options));
  }

  /// The panel has carried out all reloads and restarts that it owed.
  static testing::AssertionResult Settled() { return Soon("! grep -rs . var/unfinished | grep ."); }

  /// Soon, for what a delivery brings about. One that is late has its next try now, and not in minutes.
  static testing::AssertionResult Delivered(const std::string& line, const std::string& text = "") {
    return Soon("if [ $EPOCHSECONDS -gt " + std::to_string(std::time(nullptr) + 8) +
                    " ]; then [ ! -d /var/spool/mqueue-client ] || timeout 20 sendmail -Ac -q; timeout 20 sendmail -q; "
                    "fi >/dev/null 2>&1; " +
                    line,
                text);
  }

  static testing::AssertionResult Holds(const std::string& address, const std::string& text) {
    return Delivered(Inbox(address), text);
  }

  /// A message to the first address reaches that box.
  static testing::AssertionResult Arrives(const std::string& to, const std::string& box, const std::string& subject) {
    // Mail for a box that Dovecot doesn't know yet would be sent back.
    if (auto known = Soon(LogsIn(box)); !known) return known;
    if (auto sent = Sent(to, subject); !sent) return sent;
    return Holds(box, "Subject: " + subject);
  }

  /// The request fails, and says so in these words.
  static testing::AssertionResult Fails(const std::string& request, const std::string& words) {
    const Output output = Call(request);
    if (output.code && output.text.find(words) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << request << " ends with " << output.code << " and prints: " << output.text;
  }

  /// A panel that ends first carries out the reloads that it owes, and that may take longer than it is given.
  static void Restart() {
    EXPECT_TRUE(Settled());
    PanelTest::Restart();
  }

  /// Prints the lines of all servers' tables in which the text stands.
  static std::string LinesWith(const std::string& text) {
    return InPanel("grep -rIsF --exclude='*.old' " + text + " /etc/exim4 /etc/postfix /etc/mail /etc/dovecot").text;
  }
};

}  // namespace mailkit
