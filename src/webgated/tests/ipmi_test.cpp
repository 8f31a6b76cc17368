/*
 * Checks how the server passes requests below /ipmi/ on to a board's web pages and consoles. Board
 * plays the device on a loopback address of its own, and Pages sends each request back behind a
 * prepared page, so that one answer shows both how the page was rewritten and what the board
 * received. The fixture starts the server and then writes the file that gives the board's address,
 * user and password. The last test puts a real Apache with digest authentication in the board's
 * place.
 */
#include "front.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

const testkit::Needs packages("apache2 nginx-light");

/// Another loopback address of this test's own.
std::string BoardIp(int number) {
  const int pid = getpid();
  // The first byte starts at 251, while Front::Ip stays at 250 or below, so board and server never
  // share an address. Pid 70000 has its first board at 127.251.30.1.
  return str::Format("127.%d.%d.%d", 251 + number, pid / 250 % 250, 1 + pid % 250);
}

/// A port of a board. Each connection is handed to a function.
class Board {
 public:
  Board(int port, std::function<void(int)> serve) {
    const axo_net::SockAddr address(BoardIp(0), port);
    const int on = 1;
    // Lets a board take a port again while closed connections of an earlier one still linger on
    // it.
    setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    EXPECT_EQ(bind(listener_, address.addr(), address.addrsize()) | listen(listener_, 100), 0);
    thread_ = std::thread([this, serve] {
      // The list belongs to the accepting thread and joins its threads when that one ends. So the
      // destructor returns only after every serve function has, and a function must end once its
      // connection is closed.
      std::list<std::jthread> clients;
      while (const ResHandle client{accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)})
        clients.emplace_back([client, serve] { serve(client); });
    });
  }
  ~Board() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
  }

 private:
  const ResHandle listener_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  std::thread thread_;
};

// Takes what a single recv brings, at most 64 KiB, and an empty text at the end or on an error. It
// relies on a short request arriving in one piece.
std::string Take(int client) {
  char buffer[65536];
  return {buffer, static_cast<size_t>(std::max<ssize_t>(recv(client, buffer, sizeof(buffer), 0), 0))};
}

// False once the other side is gone, which is what ends a loop that sends without end.
bool Say(int client, const std::string& text) {
  return send(client, text.data(), text.size(), MSG_NOSIGNAL) > 0;
}

/// Answers with the page of the first word that the request holds, and then with the request itself.
std::function<void(int)> Pages(std::vector<std::pair<std::string, std::string>> pages) {
  // The order of the list decides, not the place in the request, so special words go before
  // general ones. Each page brings the rest of the headers and the empty line itself; one that
  // begins with a line end has no more headers. A request without a known word is closed
  // unanswered.
  return [pages](int client) {
    const std::string request = Take(client);
    for (const auto& [word, page] : pages)
      if (request.find(word) != std::string::npos)
        return void(Say(client, "HTTP/1.1 200 OK\r\n" + page + "\n" + request));
  };
}

class IpmiTest : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid()) GTEST_SKIP() << "Boards listen on port 80";
    // The server runs already, because the member front is built before SetUp; it has to find the
    // board without a restart.
    testkit::WriteFile("ipmi/secretname", BoardIp(0) + "  admin  pass word\n");
  }
  const Front front;
  // The length of 1 is smaller than the pages sent behind it, yet the tests look for text far
  // beyond the first byte.
  const std::string html = "Content-Type: text/html\r\nContent-Length: 1\r\n\r\n";
};

TEST_F(IpmiTest, KnowsABoardByItsStartPageAndLogsIn) {
  const Board web(80, Pages({{"create.asp", "\r\n'SESSION_COOKIE' : 'abc'"},
                             {"/index.html", html + "<a href=\"../res/a\"> '/rpc/b'"},
                             {"login.cgi", html + "CONTENT=\"0;URL=/\""},
                             {"GET / ", "\r\n/cgi/login.cgi /login.asp"}}));
  // The start page names the login addresses of two makes; the one with login.asp is expected to
  // win and to choose the asus path.
  EXPECT_THAT(Front::Get("/ipmi/secretname/"),
              AllOf(StartsWith("HTTP/1.1 301 "), HasSubstr("/ipmi/secretname/asus/\r")));
  // The session abc comes from the login's answer. The browser gets it as a cookie bound to this
  // board's path, and the board gets it in place of the visitor's own cookie. Links are made to
  // pass through the server again: ../res/a as seen from /index.html becomes /res/a behind the
  // prefix.
  EXPECT_THAT(Front::Get("/ipmi/secretname/asus/", "Cookie: old=1\r\n"),
              AllOf(HasSubstr("Set-Cookie: SessionCookie=abc; path=/ipmi/secretname/asus/\r"),
                    HasSubstr("\"/ipmi/secretname/asus/res/a\"> '/ipmi/secretname/asus/rpc/b'"),
                    HasSubstr("\nCookie: SessionCookie=abc\r"), Not(HasSubstr("old=1"))));
  // The board sends the login request back behind its page, so the end of the answer is the form
  // that the server posted, with the blank in the password as %20.
  EXPECT_THAT(Front::Get("/ipmi/secretname/supermicro/"),
              AllOf(HasSubstr("URL=/ipmi/secretname/supermicro/\""), EndsWith("name=admin&pwd=pass%20word")));
  // A missing final slash, an unknown make, an unknown board and two encoded dots are all refused
  // alike.
  for (const char* path :
       {"/ipmi/secretname", "/ipmi/secretname/asus", "/ipmi/secretname/acme/", "/ipmi/other/", "/ipmi/%2e%2e/"})
    EXPECT_THAT(Front::Get(path), StartsWith("HTTP/1.1 404 ")) << path;
  // Whoever knows a board's name can reach it, so the name must not turn up in the log, not even
  // after the refusals above.
  EXPECT_THAT(Front::Log(), Not(HasSubstr("secretname")));
}

TEST_F(IpmiTest, ABoardGetsNeitherThePanelsSessionNorASecondRequest) {
  const Board web(80, Pages({{"GET", "\r\n"}}));
  // Decoded, %0d%0a would end the request line and let the visitor add headers of his own, so it
  // must reach the board encoded, in the path and in the query. The panel's session cookie is held
  // back while own=1 passes. Accept-Encoding is dropped, since links in a compressed page could
  // not be found.
  EXPECT_THAT(
      Front::Get("/ipmi/secretname/asus/a%0d%0aX:?b%0d%0aY:=c",
                 "Cookie: panverases5=mine; own=1\r\nAccept-Encoding: gzip\r\n"),
      AllOf(HasSubstr("GET /a%0D%0AX:?b%0D%0AY:=c HTTP/1.1\r"), HasSubstr("Cookie: own=1\r"), Not(HasSubstr("gzip"))));
}

TEST_F(IpmiTest, AConsoleReachesItsPortAndAFloodOfItKeepsNobodyWaiting) {
  const Board web(80, Pages({{"GET",
                              "Content-Type: application/x-java-jnlp-file\r\n\r\n"
                              "codebase=\"x\"<argument>5900</argument>"}}));
  std::atomic<bool> heard{false};
  // Built after heard and so destroyed before it: its threads are joined while the flag still
  // exists.
  const Board console(5900, [&heard](int client) {
    if (Take(client) == "hello") Say(client, "console");
    if (Take(client) == "bye") heard = true;
  });
  std::string file = Front::Get("/ipmi/secretname/supermicro/launch");
  EXPECT_THAT(file, HasSubstr("codebase=\"https://" + Front::Ip() + ":1500/ipmi/secretname/supermicro/\""));
  // Leaves the text behind the tag, which begins with the port that the server has put in place of
  // 5900.
  str::GetWord(file, std::string("<argument>"));
  const int port = static_cast<int>(str::Int(file));
  {
    const Client viewer(Front::Ip(), "127.0.0.1", port);
    viewer.Send("hello");
    // Waiting for the reply keeps hello and bye apart; sent in one go, they could arrive in a
    // single recv and match neither word.
    EXPECT_EQ(viewer.Read("console"), "console");
    viewer.Send("bye");
  }
  EXPECT_TRUE(Soon([&heard] { return heard.load(); }));

  std::list<Client> flood;
  for (int i = 0; i < 600; ++i) {
    // The connections stay open in the list, so the console's port gathers up to 600 of them.
    // After every fifth, an ordinary request must still get through.
    flood.emplace_back(Front::Ip(), "127.0.0.1", port);
    if (i % 5) continue;
    ASSERT_THAT(Front::Get("/none"), StartsWith("HTTP/1.1 404 "));
  }
}

TEST_F(IpmiTest, ABoardThatHangsOrNeverEndsKeepsNobodyWaiting) {
  const Board web(80, [this](int client) {
    // The second Take blocks until the server drops the connection, so the request gets no answer
    // at all.
    if (Take(client).starts_with("GET /hang")) return void(Take(client));
    for (Say(client, "HTTP/1.1 200 OK\r\n" + html); Say(client, std::string(65536, 'x'));) {
    }
  });
  const Client waiting(Front::Ip());
  waiting.Send("GET /ipmi/secretname/asus/hang HTTP/1.0\r\n\r\n");
  // The page that never ends must be given up early instead of being gathered or passed on, and
  // the hanging request beside it must not delay this.
  EXPECT_LT(Front::Get("/ipmi/secretname/asus/endless").size(), 10000u);
  EXPECT_THAT(Front::Get("/none"), StartsWith("HTTP/1.1 404 "));
}

TEST_F(IpmiTest, RewritesALinkThatChunksHaveCut) {
  const Board web(80, [](int client) {
    Take(client);
    // The cuts fall into the empty line, the word href, the line with the second size and the end
    // of that chunk. The two chunks of 5 and 8 bytes make up one link of 13 bytes with its line
    // end.
    for (const char* piece : {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r", "\n5\r\n<a hr\r\n", "8",
                              "\r\nef=\"x\">\n\r", "\n0\r\n\r\n"}) {
      Say(client, piece);
      // The pause makes it likely that the server reads each piece by itself.
      axo_proc::Sleep(30);
    }
  });
  EXPECT_THAT(Front::Get("/ipmi/secretname/hp/"), EndsWith("\r\n\r\n<a href=\"/ipmi/secretname/hp/x\">\n"));
}

TEST_F(IpmiTest, AnswersTheDigestChallengeOfARealServer) {
  const std::string here = testkit::WorkDir();
  testkit::WriteFile("ipmi/real", BoardIp(1) + " admin pass word\n");
  testkit::WriteFile("ipmi/wrong", BoardIp(1) + " admin other\n");
  testkit::WriteFile("board/kvms.html", "<img src=\"a.gif\"><PARAM NAME=\"port\" VALUE=\"1500\" >");
  testkit::WriteFile("board/echo", "#!/bin/sh\necho; cat\n");
  std::string modules;
  for (const std::string name :
       {"mpm_prefork", "auth_digest", "authn_core", "authn_file", "authz_core", "authz_user", "cgi"})
    modules += "LoadModule " + name + "_module /usr/lib/apache2/modules/mod_" + name + ".so\n";
  testkit::WriteFile("board.conf",
                     modules + "Listen " + BoardIp(1) +
                         ":80\nServerName board\nUser nobody\nGroup nogroup\n"
                         "PidFile board.pid\nErrorLog board.log\nDocumentRoot board\n<Location />\nAuthType Digest\n"
                         "AuthName board\nAuthUserFile users\nRequire valid-user\n</Location>\n<Location /echo>\n"
                         "SetHandler cgi-script\nOptions ExecCGI\n</Location>\n");
  const std::string apache = "apache2 -d " + here + " -f board.conf -k ";
  // The users file holds the MD5 sum of user, realm and password, so the realm board must be the
  // same as AuthName. The image is random bytes, in which any rewriting would show.
  const auto started = testkit::Shell(
      "head -c 300000 /dev/urandom >board/a.gif; echo admin:board:$(printf 'admin:board:pass word' | md5sum | cut "
      "-c-32) >users;"
      "chmod -R a+rx . board/echo; " +
      apache + "start");
  ASSERT_EQ(started.code, 0) << started.text;
  EXPECT_TRUE(Soon([] { return bool(Client(BoardIp(1), "127.0.0.1", 80)); }));

  // The jar carries cookies from one call to the next, as a browser would.
  const auto get = [](const std::string& more, const std::string& path) {
    return Front::Curl("-b jar -c jar " + more, "/ipmi/" + path).text;
  };
  EXPECT_EQ(Front::Curl("-d a=1", "/ipmi/real/hp/echo").text, "a=1") << "it is sent again behind the challenge";
  // The port in the page is replaced by one that the server has opened, and a parameter with the
  // password is added for the viewer.
  EXPECT_THAT(get("", "real/hp/kvms.html"),
              AllOf(StartsWith("<img src=\"/ipmi/real/hp/a.gif\"><PARAM NAME=\"port\" VALUE=\"49"),
                    EndsWith("\"password\" VALUE=\"pass word\" >")));
  get("-o got.gif", "real/hp/a.gif");
  EXPECT_EQ(testkit::Shell("cmp got.gif board/a.gif").code, 0);
  // The cookie keeps the count that digest authentication demands for each use of a nonce, in
  // eight hex digits; this was the second call with the jar.
  EXPECT_THAT(testkit::ReadFile("jar"), HasSubstr(":00000002:"));
  // A wrong password must end in the refusal itself and not in endless new attempts.
  EXPECT_THAT(get("-i", "wrong/hp/"), StartsWith("HTTP/1.1 401 "));
  testkit::Shell(apache + "stop");
}

}  // namespace
