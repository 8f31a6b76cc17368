/*
 * Checks how the server hands requests to a manager's core, and what visitors get when that core
 * answers early, late, in part or not at all. Core plays the manager panvera with a function for
 * each test, and the helpers of Front ask for it over HTTP or HTTPS. The last two tests start the
 * server without a Core and put a script at bin/core, which fails or leaves a trace of each start;
 * a Core that appears later shows that waiting or new visitors are then served.
 */
#include <atomic>

#include "front.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

/// Shows what reached the core.
std::string Echo(const Core::Request& request) {
  // Puts each variable on a line of its own, so that a test can look for a whole line and a longer
  // value doesn't match.
  std::string text = "Content-Type: text/plain\n\n";
  for (const auto& [name, value] : request.env) text += name + "=" + value + "\n";
  return text + "body=" + request.body + "\n";
}

}  // namespace

TEST(Manager, GetsTheRequestAndAnswersIt) {
  const Core core("panvera", Echo);
  const Front front;
  const std::string address = Front::Ip();
  // Names with an underscore or an equals sign are there to collide: X_Forwarded_For would become
  // the same variable as X-Forwarded-For, and Content-X=1 would shift the border between name and
  // value.
  const auto answer = Front::Curl(
      "-i -d 'func=user&x=%20' -H 'TVO-Client: test' -H 'Content-X=1: a' -H 'X_Cors_Referer: b' "
      "-H 'X-Cors-Referer=c: d' -H 'Proxy: e' -H 'X-Forwarded-For: f' -H 'X_Forwarded_For: g' -H 'cookie: "
      "__Host-s=own; s=a neighbour; t=1'",
      "/panvera?a=1&b&c=x%20y-");
  EXPECT_THAT(answer.text, StartsWith("HTTP/1.1 200 OK\r\n"));
  // Some values are not as they were sent: the query gets b= for a bare b and %2D for the final
  // dash, and the cookie __Host-s arrives as s behind a neighbour's cookie of that name. The
  // length of 15 is that of func=user&x=%20.
  for (const auto& line :
       StringList{"X-Frame-Options: SAMEORIGIN\r", "Content-Type: text/plain\r", "QUERY_STRING=a=1&b=&c=x%20y%2D",
                  "REMOTE_ADDR=127.0.0.1", "REQUEST_METHOD=POST", "SERVER_ADDR=" + address, "SERVER_PORT=1500",
                  "SERVER_NAME=" + address, "SCRIPT_NAME=/panvera", "REQUEST_URI=/panvera", "CONTENT_LENGTH=15",
                  "CONTENT_TYPE=application/x-www-form-urlencoded", "HTTP_TVO_CLIENT=test", "HTTPS=on",
                  "HTTP_X_FORWARDED_FOR=f", "HTTP_COOKIE=s=a neighbour; t=1; s=own", "body=func=user&x=%20"})
    EXPECT_THAT(answer.text, HasSubstr("\n" + line + "\n"));
  // Many programs take a variable HTTP_PROXY for their proxy setting, so a header Proxy must not
  // get through either.
  for (const char* forged : {"CORS", "CONTENT_X", "PROXY", "ENCODING", "FOR=g"})
    EXPECT_THAT(answer.text, Not(HasSubstr(forged)));
}

TEST(Manager, AnswersHeadAsItWouldGet) {
  // The core is asked with GET and returns a page; the visitor gets the headers and nothing behind
  // the empty line.
  const Core core("panvera",
                  [](const Core::Request& request) { return "X-Method: " + request["REQUEST_METHOD"] + "\n\npage"; });
  const Front front;
  EXPECT_THAT(Front::Curl("-I", "/panvera").text,
              AllOf(StartsWith("HTTP/1.1 200 OK\r\n"), HasSubstr("X-Method: GET\r\n"), EndsWith("\r\n\r\n")));
}

TEST(Manager, MayAnswerBeforeItHasReadEverything) {
  // It takes the head of the request only.
  const Core core(
      "panvera", [](const Core::Request&) { return "HTTP/1.1 413 Too large\n\nenough"; }, false);
  const Front front;
  // Three million bytes are more than the sockets between are likely to hold, so the server is
  // still sending when the core answers and closes. The visitor must get that answer and no error
  // about the broken upload.
  testkit::WriteFile("large", std::string(3000000, 'x'));
  // Ten rounds, because it is a matter of timing whether the answer or the failed sending is
  // noticed first.
  for (int i = 0; i < 10; ++i)
    EXPECT_EQ(Front::Curl("-w ' %{http_code}' --data-binary @large", "/panvera").text, "enough 413");
}

TEST(Manager, TellsWhenADownloadIsCutShort) {
  const std::string file(200000, 'x');
  const Core core("panvera", [&file](const Core::Request& request) {
    // Declares the full size, but leaves out as many bytes as the query says: ?0 sends all 200000,
    // ?1 only 199999.
    return "Content-Length: " + std::to_string(file.size()) + "\n\n" + file.substr(str::Int(request["QUERY_STRING"]));
  });
  const Front front;
  EXPECT_EQ(Front::Curl("", "/panvera?0").text, file);
  // 18 is curl's code for a transfer that ended too early. The server must pass the gap on and not
  // make it look complete.
  EXPECT_EQ(Front::Curl("-o part", "/panvera?1").code, 18);
}

TEST(Manager, LetsClientsComeBackForALateAnswer) {
  const Core core("panvera", [](const Core::Request&) {
    // 18 seconds outlast the server's patience with clients that can come back, but stay below the
    // 30 seconds after which Client gives up.
    axo_proc::Sleep(18000);
    return "\nat last";
  });
  const Front front;
  // How each kind of client is told to come back, and what is around the address.
  const struct {
    const char *query, *headers, *status, *before, *after;
  } kinds[] = {{"", "TVO-Client: x\r\n", "503", "\r\n\r\n", ""},
               {"?out=json&callback=f.$1", "", "503", "f.$1( { \"url\": \"", "\" } );"},
               {"", "Referer: x\r\n", "200", "<script>window.location.href='/", "';</script>"}};
  std::list<std::thread> clients;
  for (const auto& kind : kinds) {
    // Holds a reference into the array, so all threads must be joined before the test returns.
    clients.emplace_back([&kind] {
      const std::string early = Front::Get(std::string("/panvera") + kind.query, kind.headers);
      EXPECT_THAT(early, StartsWith(std::string("HTTP/1.1 ") + kind.status));
      const size_t at = early.find("long/", early.find(kind.before));
      ASSERT_NE(at, std::string::npos) << early;
      // The address is long/, 32 characters and the manager's name. The slash in front is added
      // here, which is why the text behind it begins at url.size() - 1 from the place found.
      const std::string url = "/" + early.substr(at, 5 + 32 + std::strlen("?manager=panvera"));
      EXPECT_THAT(early.substr(at + url.size() - 1), StartsWith(kind.after));
      EXPECT_THAT(Front::Get(url, kind.headers), EndsWith("\r\n\r\nat last"));
      // The answer was handed out by the line before, so the same address now leads back to the
      // page that was asked for first.
      EXPECT_THAT(Front::Get(url), HasSubstr("\r\nLocation: http://panel.test/panvera\r\n"));
    });
  }
  // Others wait, and so does one whose function would be a script of his own.
  for (const char* query : {"", "?out=json&callback=alert(1)//"})
    clients.emplace_back([query] { EXPECT_THAT(Front::Get(std::string("/panvera") + query), EndsWith("at last")); });
  for (auto& client : clients) client.join();
}

TEST(Manager, ThatCanNotStartKeepsNobodyWaiting) {
  testkit::WriteFile("bin/core", "#!/bin/sh\nexit 1\n");
  chmod("bin/core", 0755);
  testkit::WriteFile("etc/axolist.conf", "manager panvera\n");
  const Front front;
  const time_t began = time(nullptr);
  EXPECT_THAT(Front::Get("/panvera"), StartsWith("HTTP/1.1 503 "));
  // The failing script must be noticed; otherwise the visitor would sit out the full wait for a
  // socket.
  EXPECT_LT(time(nullptr) - began, 12);
  // Once it is mended, the next visitor gets his page.
  const Core core("panvera", [](const Core::Request&) { return "\nhere"; });
  EXPECT_THAT(Front::Get("/panvera"), EndsWith("here"));
}

TEST(Manager, IsStartedWhenItDoesNotRun) {
  // Leaves one line for each start and ends without making a socket, so the server finds no
  // manager and tries again.
  testkit::WriteFile("bin/core", "#!/bin/sh\necho $1 >>started\n");
  chmod("bin/core", 0755);
  testkit::WriteFile("etc/axolist.conf", "manager panvera\n");
  // The first name is not in the list of managers, so the start page has to go on to the second.
  testkit::WriteFile("bin/index", "none\npanvera\n");
  const Front front;
  std::list<std::thread> clients;
  std::atomic<int> served = 0;
  // Five ways to the same manager, all asked before it runs; the requests must be held until it
  // does.
  for (const char* path : {"/", "/manager", "/manager/panvera", "/panvera", "/api2/panvera/x"})
    clients.emplace_back([&, path] { served += Front::Get(path).ends_with("\r\n\r\nhere"); });
  EXPECT_TRUE(Soon([] { return axo_file::ReadE("started").size() >= 16; }));  // the second try comes a second later
  {
    const Core core("panvera", [](const Core::Request&) { return "\nhere"; });
    for (auto& client : clients) client.join();
    EXPECT_EQ(served, 5);
    // A line with panvera takes 8 bytes, so 32 allow four starts. Five visitors who each caused
    // their own would exceed that.
    EXPECT_LE(testkit::ReadFile("started").size(), 32u);
  }
  // The Core above is gone by now; with the lock file the server is to report 423 instead of
  // starting the manager.
  testkit::WriteFile("tmp/panvera.lock", "");
  EXPECT_THAT(Front::Get("/panvera"), StartsWith("HTTP/1.1 423 "));
  // A page of the manager's own takes precedence over the lock, which is still there.
  testkit::WriteFile("etc/webgated_errpage/manager_panvera.html", "Moving to a new server");
  EXPECT_THAT(Front::Get("/panvera"), AllOf(StartsWith("HTTP/1.1 500 "), EndsWith("Moving to a new server")));
  // None of these names a manager from the list: a program's name, one with a suffix, an interface
  // call without its last part, and paths that are too deep.
  for (const char* path :
       {"/core", "/panvera.adm", "/none", "/api2/panvera", "/api2/none/x", "/manager/../panvera", "/a/b"})
    EXPECT_THAT(Front::Get(path), StartsWith("HTTP/1.1 404 ")) << path;
}
