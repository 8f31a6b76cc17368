/*
 * Tests axo_client::Remote over real sockets against a small HTTP server on a thread of the test
 * process. A test gives FakePanel a list of answers, sends queries, and then looks at the requests
 * that were kept or at the error's type and object. The first panel gets a free port from the
 * system and later ones bind the same port, so a client can meet another panel at a known address.
 * Hence one panel must be destroyed before the next is made.
 */
#include <arpa/inet.h>
#include <kit/testkit.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoclient/peer.h>
#include <libaxo/reshandle.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <csignal>
#include <thread>

namespace {

const char Ok[] = "200 OK\n<doc><ok/></doc>";

// A panel elsewhere: gives one answer to each request ("STATUS TEXT\nBODY"), and keeps the requests.
class FakePanel {
 public:
  explicit FakePanel(StringVector answers, const std::string& certificate = "") : answers_(std::move(answers)) {
    signal(SIGPIPE, SIG_IGN);  // a client that distrusts us hangs up in the middle of a word
    if (!certificate.empty()) {
      tls_.reset(SSL_CTX_new(TLS_server_method()));
      // The same file is read twice: MakeCertificate() puts the key and the certificate into it.
      EXPECT_EQ(SSL_CTX_use_certificate_file(tls_.get(), certificate.c_str(), SSL_FILETYPE_PEM), 1);
      EXPECT_EQ(SSL_CTX_use_PrivateKey_file(tls_.get(), certificate.c_str(), SSL_FILETYPE_PEM), 1);
    }
    socket_ = socket(AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    // Connections of the panel before may linger on the port; without this option the next bind
    // could fail.
    setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    // Zero for the first panel, which lets the system choose. getsockname then tells the choice,
    // and it is kept for the panels to come.
    address.sin_port = htons(port_);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(listen(socket_, 5), 0);
    socklen_t size = sizeof address;
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] {
      // Stops after as many requests as there are answers, so the index in Serve() stays within
      // the list.
      while (requests_.size() < answers_.size() && Serve()) {
      }
    });
  }
  ~FakePanel() {
    // Wakes a thread that still waits in accept(), which then fails and ends the loop. Without it,
    // join() would hang in tests that use fewer answers than they gave.
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
  }

  std::string Url() const { return (tls_ ? "https" : "http") + Host() + "/panvera"; }
  std::string Host() const { return "://localhost:" + std::to_string(port_); }
  const StringVector& Requests() const { return requests_; }

 private:
  bool Serve() {
    const ResHandle client(accept(socket_, nullptr, nullptr));
    if (!client) return false;
    // Declared after the socket and so freed before it is closed. Without a certificate it stays
    // null and plain HTTP is spoken.
    const std::unique_ptr<SSL, void (*)(SSL*)> ssl(tls_ ? SSL_new(tls_.get()) : nullptr, SSL_free);
    if (ssl) {
      SSL_set_fd(ssl.get(), client);
      // True keeps the thread going. No answer is used up, so the next client gets the one meant
      // for this one.
      if (SSL_accept(ssl.get()) != 1) return true;  // a client that doesn't trust us
    }
    std::string request;
    for (char piece[4096];;) {
      const long size = ssl ? SSL_read(ssl.get(), piece, sizeof piece) : recv(client, piece, sizeof piece, 0);
      if (size <= 0) return true;  // one that only looked at the certificate
      request.append(piece, size);
      // A request may come in pieces. Without a length it ends at the blank line; with one, the
      // body must be there too. If the blank line is at 100 and the length is 14, as for
      // "func=f&out=xml", 118 bytes are needed. The 16 skips "Content-Length: ".
      const size_t head = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
      if (head == std::string::npos) continue;
      if (length == std::string::npos || request.size() >= head + 4 + std::stoul(request.substr(length + 16))) break;
    }
    const auto& answer = answers_[requests_.size()];
    // Kept before the answer goes out, so a test finds the request as soon as its Query() has
    // returned.
    requests_.push_back(request);
    const size_t line = answer.find('\n');
    const std::string text = "HTTP/1.1 " + answer.substr(0, line) +
                             "\r\nContent-Length: " + std::to_string(answer.size() - line - 1) +
                             "\r\nConnection: close\r\n\r\n" + answer.substr(line + 1);
    if (ssl)
      SSL_write(ssl.get(), text.data(), static_cast<int>(text.size()));
    else
      send(client, text.data(), text.size(), 0);
    return true;
  }

  StringVector answers_, requests_;
  std::unique_ptr<SSL_CTX, decltype([](SSL_CTX* tls) { SSL_CTX_free(tls); })> tls_;
  ResHandle socket_;
  std::thread thread_;
  inline static uint16_t port_ = 0;  // the same for all
};

// Gives "type/object", or "none" when the query went through. The query has a password in it, so a
// panel that got no request did not get that either.
std::string Failure(axo_client::Client& client) {
  try {
    client.Query("func=f&password=secret");
  } catch (const axo_err::Error& e) {
    return e.type() + "/" + e.object();
  }
  return "none";
}

// The key goes to `path` and the certificate to `path`.crt, which is then appended to the first,
// because FakePanel wants both in one file.
void MakeCertificate(const std::string& path) {
  EXPECT_EQ(testkit::Shell("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=panel -keyout " + path +
                           " -out " + path + ".crt 2>/dev/null && cat " + path + ".crt >> " + path)
                .code,
            0);
}

}  // namespace

TEST(RemoteClient, PostsTheQuery) {
  FakePanel panel({Ok});
  EXPECT_TRUE(axo_client::Remote(panel.Url()).Query("func=f").is_ok());
  // Compared as raw text: the query travels in the body, and the client has added out=xml to it.
  const auto request = panel.Requests().front();
  EXPECT_TRUE(request.starts_with("POST /panvera HTTP/1.1\r\n")) << request;
  EXPECT_TRUE(request.ends_with("\r\n\r\nfunc=f&out=xml")) << request;
  EXPECT_THAT(request, testing::HasSubstr("\r\nTVO-Client: 5.275.0\r\n"));
  EXPECT_THAT(request, testing::Not(testing::HasSubstr("User-Agent")));
}

TEST(RemoteClient, FetchesAnAnswerThatTakesLonger) {
  // A 503 whose body is a path means that the answer will be found there. The client posts once
  // and then follows each path with a GET.
  FakePanel panel({"503 Wait\nlong/abc", "503 Wait\nlong/def", Ok});
  EXPECT_TRUE(axo_client::Remote(panel.Url()).UnavailableTimeout(60).Query("func=f").is_ok());
  EXPECT_TRUE(panel.Requests()[1].starts_with("GET /long/abc HTTP")) << panel.Requests()[1];
  EXPECT_TRUE(panel.Requests()[2].starts_with("GET /long/def HTTP")) << panel.Requests()[2];
}

TEST(RemoteClient, AStrangersPanelTakesLittleMemoryAndTime) {
  // The body is 16 characters of XML and 1000 spaces, 1016 in all: too much for the limit of 500,
  // and within that of 2000.
  const std::string padded = "200 OK\n<doc><ok/></doc>" + std::string(1000, ' ');
  {
    FakePanel panel({padded, padded});
    axo_client::Remote client(panel.Url());
    EXPECT_EQ(Failure(client.SetMaxSize(500)), "client/bad_response");
    EXPECT_EQ(Failure(client.SetMaxSize(2000)), "none");
  }
  // Every answer sends the client on to ask again, so only its own limit can end this.
  FakePanel panel(StringVector(20, "503 Wait\nlater"));
  EXPECT_THROW(axo_client::Remote(panel.Url()).UnavailableTimeout(1).Query("func=f"), axo_err::UnavailableTimeout);
}

TEST(RemoteClient, WaitsWhileThePanelIsLocked) {
  {
    FakePanel panel({"423 Locked\n", Ok});
    EXPECT_TRUE(axo_client::Remote(panel.Url()).WaitLocked(true).Query("func=f").is_ok());
  }
  // Without WaitLocked the first 423 is already the result. With it, a panel that stays locked
  // still leads to the same error once the time-out is over.
  FakePanel panel({"423 Locked\n", "423 Locked\n"});
  axo_client::Remote client(panel.Url());
  EXPECT_EQ(Failure(client), "client/unavailable");
  client.SetTimeout(1).WaitLocked(true);
  EXPECT_EQ(Failure(client), "client/unavailable");
}

TEST(RemoteClient, TellsWhatIsWrongWithAnAnswer) {
  // The status is 500 in all three; the body makes the difference: text that isn't XML, nothing at
  // all, or a document with an error of its own.
  const struct {
    const char *answer, *error;
  } cases[] = {
      {"500 Error\nNo XML", "client/bad_response"},
      {"500 Error\n", "client/unavailable"},
      {"500 Error\n<doc><error type='access' object='user'/></doc>", "access/user"},
  };
  for (const auto& c : cases) {
    FakePanel panel({c.answer});
    axo_client::Remote client(panel.Url());
    EXPECT_EQ(Failure(client), c.error);
  }
  // A failed request is tried again, and three such answers end in an error of another type, with
  // an empty object. Nobody is expected to listen on port 1.
  FakePanel refusing(StringVector(3, "200 OK\n<doc><error type='request_failed'/></doc>"));
  axo_client::Remote client(refusing.Url()), bare("http" + refusing.Host()), nowhere("http://localhost:1/panvera");
  client.WaitLocked(true);
  EXPECT_EQ(Failure(client), "too_many_retry/");
  EXPECT_EQ(Failure(nowhere), "client/unavailable");
}

TEST(RemoteClient, KnowsAPanelByItsKey) {
  MakeCertificate("one.pem");
  MakeCertificate("two.pem");
  // A line about another panel, which has to survive the changes made to the file.
  testkit::WriteFile("etc/known_panels", "other:1500 signed\n");
  std::string url;
  {
    FakePanel panel({Ok, Ok}, "one.pem");
    url = panel.Url();
    EXPECT_TRUE(axo_client::Remote(url).Query("func=f").is_ok()) << "first contact";
    EXPECT_TRUE(axo_client::Remote(url).Query("func=f").is_ok());
  }
  const auto known = testkit::ReadFile("etc/known_panels");
  // The 44 characters are a SHA-256 hash of 32 bytes in base64.
  EXPECT_THAT(known, testing::MatchesRegex("other:1500 signed\nlocalhost:[0-9]+ sha256//.{44}\n"));

  // Used for the rest of the test, while the panel behind the same host and port changes.
  axo_client::Remote client(url);
  {
    FakePanel other({Ok}, "two.pem");
    EXPECT_EQ(Failure(client), "client/peer_key");
    EXPECT_TRUE(other.Requests().empty()) << "it got the password";
  }
  EXPECT_EQ(testkit::ReadFile("etc/known_panels"), known);

  testkit::WriteFile("etc/known_panels", url.substr(8, url.rfind('/') - 8) + " signed\n");
  FakePanel worse({Ok}, "one.pem");
  EXPECT_EQ(Failure(client), "client/peer_key");
  // With the entry gone, the next query is a first contact again and is let through.
  axo_client::Peer(url).Forget();
  EXPECT_EQ(Failure(client), "none");
  EXPECT_EQ(worse.Requests().size(), 1) << "only the second";
}
