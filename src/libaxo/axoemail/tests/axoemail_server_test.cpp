/*
 * Runs the SMTP, IMAP and POP3 clients against a real Postfix and a real Dovecot that are started
 * once for all tests here. Letters go in through Send, Postfix puts them into mail folders below
 * the work directory, Await watches these folders, and Get fetches the letters from Dovecot. The
 * boxes keep their contents from test to test, so a test that counts letters needs boxes nobody
 * has written to before. The tests also share the trusted certificate authority, and one that
 * takes it away must bring it back.
 */
#include <curl/curl.h>
#include <kit/caught.h>
#include <kit/server.h>
#include <libaxo/axoemail_income.h>
#include <libaxo/axoemail_smtp.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

using axo_email::IIncomeServer;
using axo_email::ImapServer;
using axo_email::Message;
using axo_email::Pop3Server;
using axo_email::SmtpServer;
using testing::HasSubstr;
using testing::Not;
using testkit::Caught;
using testkit::WriteFile;

namespace {

const testkit::Needs packages("dovecot-imapd dovecot-pop3d postfix");

// Both are told where they are by the word HERE.

const char Dovecot[] = R"(
base_dir = HERE/dovecot
state_dir = HERE/dovecot
log_path = /dev/stderr
protocols = imap pop3
ssl = yes
ssl_cert = <HERE/localhost.pem
ssl_key = <HERE/localhost.pem
disable_plaintext_auth = no
mail_location = maildir:HERE/mail/%u
first_valid_uid = 1
auth_failure_delay = 0
service anvil {
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
passdb {
  driver = static
  args = password=secret
}
userdb {
  driver = static
  args = uid=nobody gid=nogroup home=HERE/mail
}
service auth {
  unix_listener auth-postfix {
    mode = 0666
  }
}
)";

// Letters are accepted from users who have logged in, and Postfix asks Dovecot about logins
// through the socket auth-postfix. Without encryption no login is offered, except where a service
// below says otherwise. The slash after a box name asks for a folder with one file a letter, which
// is the form that Dovecot reads and Await counts.
const char Postfix[] = R"(
compatibility_level = 3.6
queue_directory = HERE/postfix
data_directory = HERE/postfix.data
maillog_file = /dev/stdout
myhostname = localhost
mydestination =
inet_interfaces = loopback-only
inet_protocols = ipv4
virtual_mailbox_domains = a.zz
virtual_mailbox_maps = inline:{ one@a.zz=one/, two@a.zz=two/, three@a.zz=three/, fetch@a.zz=fetch/ }
virtual_mailbox_base = HERE/mail
virtual_uid_maps = static:65534
virtual_gid_maps = static:65534
smtpd_recipient_restrictions = permit_sasl_authenticated, reject
smtpd_sasl_type = dovecot
smtpd_sasl_path = HERE/dovecot/auth-postfix
smtpd_sasl_auth_enable = yes
smtpd_tls_chain_files = HERE/localhost.pem
smtpd_tls_security_level = may
smtpd_tls_auth_only = yes
smtpd_error_sleep_time = 0
)";

// Three ways in for the three kinds of connection: the smtp port, 25, where encryption can be
// asked for, 465 with encryption from the first byte, and 2525, which has none and takes the login
// in the clear.
const char Services[] = R"(
smtp inet n - n - - smtpd
465 inet n - n - - smtpd
  -o smtpd_tls_wrappermode=yes
2525 inet n - n - - smtpd
  -o smtpd_tls_security_level=none -o smtpd_tls_auth_only=no
postlog unix-dgram n - n - 1 postlogd
cleanup unix n - n - 0 cleanup
qmgr unix n - n 300 1 qmgr
rewrite unix - - n - - trivial-rewrite
bounce unix - - n - 0 bounce
defer unix - - n - 0 bounce
trace unix - - n - 0 bounce
proxymap unix - - n - - proxymap
tlsmgr unix - - n 1000? 1 tlsmgr
anvil unix - - n - 1 anvil
virtual unix - n n - - virtual
error unix - - n - - error
)";

class Mail : public testkit::Secluded {
 protected:
  static void SetUpTestSuite() {
    if (!Enter()) return;
    const auto here = [](const char* text) { return str::Replace(text, "HERE", testkit::WorkDir()); };
    // Both configurations name localhost.pem, so the certificate comes before the servers.
    testkit::Certificate("localhost");
    WriteFile("dovecot.conf", here(Dovecot));
    WriteFile("postfix.conf/main.cf", here(Postfix));
    WriteFile("postfix.conf/master.cf", Services);
    // Postfix is started directly through its master program, so its queue folders are made by
    // hand. A step that fails ends the shell with its code, which the next line checks.
    const auto made = testkit::Shell(
        "mkdir -p mail postfix.data postfix/pid && chown nobody mail && chown postfix postfix.data && cd postfix &&"
        "for d in active bounce corrupt defer deferred flush hold incoming maildrop private public saved trace;"
        "do mkdir $d && chown postfix $d || exit; done");
    ASSERT_EQ(made.code, 0) << made.text;
    testkit::TrustOwnAuthority();
    // Dovecot goes first because Postfix needs its login socket.
    dovecot_ = std::make_unique<testkit::Server>("dovecot -F -c dovecot.conf", 995);
    // It changes its user, after which it would outlive a test that crashes. The shell doesn't, and takes it along.
    postfix_ = std::make_unique<testkit::Server>(
        "unshare --pid --fork --kill-child sh -c '/usr/lib/postfix/sbin/master -d -c $PWD/postfix.conf; exit'", 465);
  }
  static void TearDownTestSuite() {
    // In reverse order, as Postfix depends on Dovecot. If nothing was started, both pointers are
    // null and nothing happens.
    postfix_.reset();
    dovecot_.reset();
  }

  inline static std::unique_ptr<testkit::Server> dovecot_, postfix_;
};

Message Letter(const std::string& subject) {
  return Message()
      .SetFrom("Panel <panel@a.zz>")
      .SetTo("One <one@a.zz>")
      .SetSubject(subject)
      .AddTextMsg("text", "text/plain");
}

// Dovecot accepts the password "secret" for any name, so "user" can log in without having a box.
std::string Send(const Message& letter, int port, SmtpServer::SecureType secure, const std::string& password = "secret",
                 const std::string& host = "localhost") {
  return SmtpServer(host, "user", password, port, secure).Send(letter);
}

// Waits until a user has so many new messages.
void Await(const std::string& user, int count) {
  // A letter is delivered some time after Send has returned. This looks 200 times with pauses of
  // 0.05 seconds, about ten seconds in all. A failed assertion leaves this function but not the
  // test that called it.
  const auto done = testkit::Shell("for i in $(seq 200); do [ $(ls mail/" + user + "/new 2>/dev/null | wc -l) -ge " +
                                   std::to_string(count) + " ] && exit; sleep 0.05; done; exit 1");
  ASSERT_EQ(done.code, 0) << testkit::Shell("cat *.log").text;
}

// The rvalue reference lets a test pass a server that it makes on the spot.
std::vector<std::string> Get(IIncomeServer&& server) {
  std::vector<std::string> texts;
  server.Get(texts);
  return texts;
}

std::string Subjects(const std::vector<std::string>& texts) {
  std::string all;
  for (const auto& text : texts) str::inpl::Append(all, Message(text).Subject(), " ");
  return all;
}

TEST_F(Mail, ReachesEverybodyOverEveryKindOfConnection) {
  const std::string body(300'000, 'x');
  testkit::WriteFile("large", body);
  // The setters change this one letter, so the later sends carry the same recipients and file and
  // differ in the subject.
  auto letter = Letter("tls").SetCc("two@a.zz").SetBcc("three@a.zz").AddFileMsg("large", "a/b");
  EXPECT_EQ(Send(letter, 465, SmtpServer::Tls), "");
  EXPECT_EQ(Send(letter.SetSubject("starttls"), 25, SmtpServer::StartTls), "");
  EXPECT_EQ(Send(letter.SetSubject("plain"), 2525, SmtpServer::Plain), "");
  SmtpServer server("localhost", "user", "secret", 465, SmtpServer::Tls);
  // A Send after Check on the same object shows that Check leaves the connection fit for sending.
  EXPECT_EQ(server.Check(), 0);
  EXPECT_EQ(server.Send(letter.SetSubject("again")), "");

  for (const char* user : {"one", "two", "three"}) {
    // Four letters went out, and each was meant for all three boxes.
    Await(user, 4);
    // The action 0 leaves the letters in the box.
    const auto texts = Get(Pop3Server("localhost", user, "secret", 995, 0, IIncomeServer::Tls));
    EXPECT_THAT(texts, testing::SizeIs(4));
    std::vector<axo_email::EmailFile> files;
    Message(texts.at(0)).GetEmailFileList(files);
    // Compared by hand, as a failed EXPECT_EQ would print both texts of 300'000 characters.
    EXPECT_TRUE(files.at(0).data == body);
    EXPECT_THAT(texts[0], Not(HasSubstr("<three@a.zz>\r\n")));
  }
}

TEST_F(Mail, TellsWhyItIsNotSent) {
  const auto letter = Letter("refused");
  const auto error = [](CURLcode code) { return curl_easy_strerror(code); };
  EXPECT_EQ(Send(letter, 465, SmtpServer::Tls, "wrong"), error(CURLE_LOGIN_DENIED));
  // The certificate is for the name localhost, so the address of the same machine doesn't match
  // it.
  EXPECT_EQ(Send(letter, 465, SmtpServer::Tls, "secret", "127.0.0.1"), error(CURLE_PEER_FAILED_VERIFICATION));
  // Port 2525 offers no encryption, and the client must give up rather than go on without.
  EXPECT_EQ(Send(letter, 2525, SmtpServer::StartTls), error(CURLE_USE_SSL_FAILED));
  EXPECT_EQ(Send(letter, 1, SmtpServer::Plain), error(CURLE_COULDNT_CONNECT));
  EXPECT_NE(SmtpServer("localhost", "", "", 25, SmtpServer::Plain).Send(letter), "") << "it wants a login";
  // One unknown recipient fails the letter, although the other one has a box.
  EXPECT_NE(Send(Letter("").AddTo("nobody@a.zz"), 465, SmtpServer::Tls), "");
  EXPECT_NE(Send(Message().SetFrom("a@a.zz"), 465, SmtpServer::Tls), "") << "to nobody";
  // The missing sender has to be noticed before connecting; otherwise port 1 would yield an error
  // text and no exception.
  EXPECT_EQ(Caught([] { Send(Message().SetTo("one@a.zz"), 1, SmtpServer::Plain); }), "email no_sender");
}

TEST_F(Mail, IsFetchedOnce) {
  for (const char* subject : {"first", "second"}) {
    ASSERT_EQ(Send(Message(Letter(subject).SetTo("fetch@a.zz")), 465, SmtpServer::Tls), "");
  }
  Await("fetch", 2);
  const auto imap = [](int port, auto secure, const char* password = "secret") {
    return ImapServer("localhost", "fetch", password, port, secure);
  };
  const auto pop3 = [](int port, auto secure, int action, const char* password = "secret") {
    return Pop3Server("localhost", "fetch", password, port, action, secure);
  };
  // The order matters. Fetching by IMAP marks the letters as seen, so a second fetch brings none.
  // POP3 has no such mark and still gives both, once to keep and once while deleting them. After
  // that the box is empty for either protocol.
  EXPECT_EQ(Subjects(Get(imap(993, IIncomeServer::Tls))), "first second");
  EXPECT_EQ(Subjects(Get(imap(143, IIncomeServer::StartTls))), "") << "they were seen";
  EXPECT_EQ(Subjects(Get(pop3(995, IIncomeServer::Tls, 0))), "first second");
  EXPECT_EQ(Subjects(Get(pop3(110, IIncomeServer::StartTls, Pop3Server::Delete))), "first second");
  EXPECT_EQ(Subjects(Get(pop3(110, IIncomeServer::Plain, 0))), "");
  EXPECT_EQ(Subjects(Get(imap(143, IIncomeServer::Plain))), "") << "an empty box is no error";
  // A wrong password and a port where nobody answers must give different errors.
  EXPECT_EQ(Caught([&] { imap(993, IIncomeServer::Tls, "wrong").Check(); }), "can_not_login ");
  EXPECT_EQ(Caught([&] { pop3(995, IIncomeServer::Tls, 0, "wrong").Check(); }), "email_auth_error ");
  EXPECT_EQ(Caught([&] { imap(1, IIncomeServer::Tls).Check(); }), "can_not_connect ");
  EXPECT_EQ(Caught([&] { pop3(1, IIncomeServer::Tls, 0).Check(); }), "email_connect_error ");
}

TEST_F(Mail, GivesNoPasswordToStrangers) {
  const auto refused = [](const std::string& host) {
    EXPECT_NE(Send(Letter("x"), 465, SmtpServer::Tls, "secret", host), "");
    EXPECT_NE(Send(Letter("x"), 25, SmtpServer::StartTls, "secret", host), "");
    // Each kind of connection comes with its IMAP and POP3 ports and the end of the expected
    // error: with StartTls, "can_not_connect" becomes "can_not_connect_tls ".
    for (const auto& [secure, ports, end] : {std::tuple(IIncomeServer::Tls, std::pair(993, 995), " "),
                                             std::tuple(IIncomeServer::StartTls, std::pair(143, 110), "_tls ")}) {
      ImapServer imap(host, "one", "secret", ports.first, secure);
      Pop3Server pop3(host, "one", "secret", ports.second, 0, secure);
      EXPECT_EQ(Caught([&] { imap.Check(); }), std::string("can_not_connect") + end);
      EXPECT_EQ(Caught([&] { pop3.Check(); }), std::string("email_connect_error") + end);
    }
  };
  // These greet like mail servers but never turn to encryption, so the clients have to stop before
  // they log in.
  const testkit::Impostor imap(8143, "* OK hello\r\n"), pop3(8110, "+OK hello\r\n");
  EXPECT_EQ(Caught([] { ImapServer("localhost", "one", "secret", 8143, IIncomeServer::StartTls).Check(); }),
            "can_not_connect_tls ");
  EXPECT_EQ(Caught([] { Pop3Server("localhost", "one", "secret", 8110, 0, IIncomeServer::StartTls).Check(); }),
            "email_connect_error_tls ");
  refused("127.0.0.1");  // which is not what the certificate says
  testkit::Uncover("/etc/ssl/certs");
  refused("localhost");  // nobody knows the authority now
  // The next test connects with encryption and needs the authority again.
  testkit::TrustOwnAuthority();
}

TEST_F(Mail, KeepsPasswordsOutOfTheLog) {
  WriteFile("etc/debug.conf", "*.* 9\n");
  axo_log::Init("test", axo_log::DEBUG);
  axo_log::StartThreadLog();
  EXPECT_EQ(Send(Letter("logged"), 465, SmtpServer::Tls), "");
  const auto log = axo_log::GetThreadLog();
  axo_log::Close();
  // Shows that the conversation with the server was logged at all; without it, the missing
  // password below would prove nothing.
  EXPECT_THAT(log, HasSubstr("MAIL FROM:<panel@a.zz>"));
  // The login goes over the line as base64 of a zero byte, the user, a zero byte and the password.
  // The length is given, 1 + 4 + 1 + 6 = 12, because the text would otherwise end at its first
  // zero byte.
  EXPECT_THAT(log, Not(HasSubstr(str::base64::Encode(std::string("\0user\0secret", 12)))));
}

}  // namespace
