/*
 * Checks what the server answers for a path and to whom: files, programs, managers, foreign
 * origins, error pages and requests that make no sense. A test starts Front, with lines for its
 * listen block where it needs rules, puts files or scripts into the running installation and asks
 * for them with Get, Raw or a Client. Three small helpers take the status line, a header or the
 * body out of an answer. Where a manager has to answer, a Core is built before Front and so
 * outlives it.
 */
#include <random>

#include "front.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testkit::WriteFile;

namespace {

std::string Status(const std::string& answer) {
  // Without a line end, find gives npos and the whole text comes back, so a malformed answer shows
  // up in the comparison.
  return answer.substr(0, answer.find('\r'));
}

std::string HeaderOf(const std::string& answer, const std::string& name) {
  // The line end in front keeps a name from matching the tail of a longer one. It and the colon
  // with its blank are the 4 characters added below. The case of letters counts.
  const size_t at = answer.find("\r\n" + name + ": ");
  if (at == std::string::npos) return "";
  const size_t start = at + name.size() + 4;
  return answer.substr(start, answer.find('\r', start) - start);
}

std::string Body(const std::string& answer) {
  // Without an empty line this gives an empty body and no exception: npos is cut down to size - 4,
  // and adding 4 yields the size. That holds for shorter texts too, as the unsigned numbers wrap
  // there and back.
  return answer.substr(std::min(answer.find("\r\n\r\n"), answer.size() - 4) + 4);
}

void Program(const std::string& name, const std::string& script) {
  WriteFile("cgi/" + name, "#!/bin/sh\n" + script + "\n");
  chmod(("cgi/" + name).c_str(), 0755);
}

const std::string kGone = "HTTP/1.1 404 Not Found";

}  // namespace

TEST(Files, AreServedFromTheirFolderOnly) {
  const Front front("static_path www/site");
  WriteFile("secret.txt", "SECRET");
  WriteFile("skins/a.css", "css");
  WriteFile("skins/deep/b.png", "png");
  WriteFile("skins/robots-default.txt", "robots");
  WriteFile("skins/plain", "no dot");
  WriteFile("www/site/index.html", "home");
  WriteFile("www/letsencrypt/.well-known/acme-challenge/token", "challenge");
  // One link leads out of the folder and must be refused, the next stays inside and must work, so
  // links can be neither followed nor refused as a whole.
  axo_file::MkLink("../secret.txt", "skins/out.txt");
  axo_file::MkLink("deep/b.png", "skins/in.png");
  axo_file::MkDir("www/site/linked");
  axo_file::MkLink(testkit::WorkDir() + "/secret.txt", "www/site/linked/index.html");
  // Opening a pipe for reading blocks until somebody writes, so a server that opened it like a
  // file would hang.
  testkit::Shell("mkfifo skins/pipe.css");
  const struct {
    const char *path, *type, *content;
  } found[] = {{"/manimg/a.css", "text/css", "css"},
               {"/manimg//deep/../deep/b.png", "image/png", "png"},
               {"/manimg/in.png", "image/png", "png"},
               {"/robots.txt", "image/txt", "robots"},
               {"/.well-known/acme-challenge/token", "image/", "challenge"},
               {"/", "text/html", "home"}};
  // The type is compared by its beginning only, so the table can leave out what follows it.
  for (const auto& file : found) {
    const std::string answer = Front::Get(file.path);
    EXPECT_EQ(Status(answer), "HTTP/1.1 200 OK") << file.path;
    EXPECT_EQ(Body(answer), file.content) << file.path;
    EXPECT_THAT(HeaderOf(answer, "Content-Type"), StartsWith(file.type));
  }
  // Covers plain and encoded dots and slashes, links that lead outside, folders, a name without a
  // dot, the pipe and a missing file.
  for (const char* path :
       {"/manimg/out.txt", "/manimg/../secret.txt", "/manimg/%2e%2e/secret.txt", "/manimg/..%2fsecret.txt", "/linked",
        "/linked/", "/manimg/", "/manimg/deep", "/manimg/plain", "/manimg/pipe.css", "/manimg/none.css",
        "/../secret.txt", "/.well-known/acme-challenge/../../../../secret.txt"}) {
    const std::string answer = Front::Get(path);
    // The same 404 for all of them, so the answer doesn't tell whether something exists outside
    // the folder.
    EXPECT_THAT(answer, AllOf(StartsWith(kGone), Not(HasSubstr("SECRET")))) << path;
  }

  // What the client has already is not sent again, until it changes.
  const std::string first = Front::Get("/manimg/a.css");
  for (const std::string& known :
       {"If-None-Match: " + HeaderOf(first, "Etag"), "If-Modified-Since: " + HeaderOf(first, "Last-Modified")}) {
    EXPECT_EQ(Status(Front::Get("/manimg/a.css", known + "\r\n")), "HTTP/1.1 304 Not Modified");
    // A single character more makes the mark or the date a different one, and the file must be
    // sent in full.
    EXPECT_EQ(Status(Front::Get("/manimg/a.css", known + "x\r\n")), "HTTP/1.1 200 OK");
  }
  // As long as the old content, so a comparison of sizes would not notice the change.
  WriteFile("skins/a.css", "new");
  EXPECT_EQ(Body(Front::Get("/manimg/a.css")), "new");
}

TEST(Programs, AnswerRequests) {
  const Front front;
  // Prints its variables and then exactly the body, which shows both in one answer. Status: fine
  // is no number on purpose.
  Program("env", "echo 'Status: fine'; echo; env | sort; head -c $CONTENT_LENGTH");
  Program("sub/inner", "printf 'HTTP/1.1 302 See: there\\r\\nLocation: /a:b\\r\\n\\r\\n'");
  // The next ones fail or strain in different ways: no output at all, headers without the empty
  // line, a body that is not read, a very long answer, and headers that never end.
  Program("silent", "exit 0");
  Program("half", "echo 'Content-Type: text/plain'");
  Program("deaf", "echo; echo heard nothing");
  Program("long", "echo; head -c 3000000 /dev/zero; echo end");
  Program("endless", "exec tr '\\0' x </dev/zero");
  WriteFile("cgi/data", "no program");
  WriteFile("outside", "#!/bin/sh\necho; echo SECRET");
  chmod("outside", 0755);

  const auto answer = Front::Raw("POST /mancgi/env?x=1 HTTP/1.0\r\nContent-Length: 4\r\nX-A: b\r\n\r\nbody");
  // The word that the program gave as its status must not get into the status line.
  EXPECT_EQ(Status(answer), "HTTP/1.1 200 OK");
  // HOME would be there if the program had inherited the server's own environment.
  EXPECT_THAT(Body(answer), AllOf(HasSubstr("QUERY_STRING=x=1\n"), HasSubstr("HTTP_X_A=b\n"),
                                  HasSubstr("SCRIPT_NAME=/env\n"), Not(HasSubstr("HOME")), EndsWith("body")));
  // How the answer is framed is not the program's business.
  Program("liar", "printf 'Content-Length: 99\\nTransfer-Encoding: chunked\\nConnection: keep-alive\\nX: y\\n\\nbody'");
  const auto framed = Front::Raw("GET /mancgi/liar HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n");
  EXPECT_THAT(framed, AllOf(HasSubstr("\r\nX: y\r\n"), HasSubstr("body"), Not(HasSubstr("99"))));
  // Exactly one of the two must hold: the answer is framed either by the true length of 4 or in
  // chunks, never by both or neither.
  EXPECT_NE(HeaderOf(framed, "Content-Length") == "4", HeaderOf(framed, "Transfer-Encoding") == "chunked");
  Program("broken", "echo; echo part; exit 1");
  // The program fails after part of its answer. Without the closing chunk of size 0 the client can
  // tell that something is missing.
  EXPECT_THAT(Front::Raw("GET /mancgi/broken HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n"),
              AllOf(HasSubstr("\r\npart\n"), Not(EndsWith("\r\n0\r\n\r\n"))));
  const auto redirect = Front::Get("/mancgi/sub/inner");
  EXPECT_THAT(redirect, StartsWith("HTTP/1.1 302 "));
  EXPECT_EQ(HeaderOf(redirect, "Location"), "/a:b");
  // Zero bytes must pass through unharmed, and the end mark shows that nothing behind them is
  // lost.
  EXPECT_EQ(Body(Front::Get("/mancgi/long")), std::string(3000000, '\0') + "end\n");
  // More than the pipe takes, for a program that doesn't read it.
  const std::string body(1000000, 'x');
  EXPECT_THAT(Front::Raw("POST /mancgi/deaf HTTP/1.0\r\nContent-Length: 1000000\r\n\r\n" + body),
              EndsWith("heard nothing\n"));
  // All get 500, whether the program is missing, lies outside, can't be executed or gives no
  // usable headers. The endless one must be cut off while its headers are still being gathered.
  for (const char* path :
       {"none", "../outside", "sub/../../outside", "sub/none", "silent", "half", "endless", "data", "", "sub"}) {
    const auto refused = Front::Get(std::string("/mancgi/") + path);
    EXPECT_THAT(refused, AllOf(StartsWith("HTTP/1.1 500 "), Not(HasSubstr("SECRET")))) << path;
  }
}

TEST(Programs, EndWithTheirRequest) {
  const Front front;
  // The ignored TERM is inherited by both sleeps, so only KILL ends them. Closing the output
  // finishes the answer while the program lives on, and the pid is written before the answer, so
  // the test can read it afterwards.
  Program("stubborn", "trap '' TERM; echo $$ >stubborn.pid; echo; echo hello; exec >&-; sleep 60 & wait; sleep 60");
  EXPECT_THAT(Front::Get("/mancgi/stubborn"), EndsWith("hello\n"));
  // Others are served while it is given its three seconds.
  const auto pid = static_cast<int>(str::Int(testkit::ReadFile("stubborn.pid")));
  EXPECT_TRUE(axo_proc::Exists(pid));
  const auto asked = std::chrono::steady_clock::now();
  EXPECT_THAT(Front::Get("/mancgi/none"), StartsWith("HTTP/1.1 500 "));
  // A server that waited for the stubborn program in place would need about its three seconds
  // here.
  EXPECT_LT(std::chrono::steady_clock::now() - asked, std::chrono::seconds(2));
  EXPECT_TRUE(Soon([pid] { return !axo_proc::Exists(pid); }, 10));
  // Signal 0 only asks whether the process exists, and one that has ended but was not waited for
  // still does.
  EXPECT_TRUE(Soon([pid] { return kill(pid, 0) < 0; }));  // collected, too

  // A client that goes takes its program along; one that only has nothing more to say is answered.
  Program("patient", "echo $$ >patient.pid; exec sleep 60");
  Program("quick", "sleep 0.3; echo; echo here");
  // The client is a temporary and closes at the end of this statement, without reading.
  Client(Front::Ip()).Send("GET /mancgi/patient HTTP/1.0\r\n\r\n");
  const Client half(Front::Ip());
  half.Send("GET /mancgi/quick HTTP/1.0\r\n\r\n");
  // Closes the sending side alone. The server sees the end of input, just as with a client that
  // has gone, but the answer can still be delivered.
  shutdown(half.fd(), SHUT_WR);
  EXPECT_THAT(half.Read(), EndsWith("here\n"));
  // Reads the file anew at each try, as the program may not have written it yet. With a number of
  // 0, kill would ask about the test's own group and succeed, so the waiting goes on.
  const auto patient_ended = [] { return kill(static_cast<int>(str::Int(axo_file::ReadE("patient.pid"))), 0) < 0; };
  EXPECT_TRUE(Soon(patient_ended, 10));

  // So does one that breaks off while he sends more than the program takes.
  axo_file::Remove("patient.pid");
  {
    const Client sender(Front::Ip());
    // A linger time of zero makes the close a reset instead of an orderly end.
    const linger reset{1, 0};
    setsockopt(sender.fd(), SOL_SOCKET, SO_LINGER, &reset, sizeof(reset));
    // Only 400000 of 9000000 bytes: the program starts although the body is not complete, and
    // since it reads nothing, the server gets stuck with the rest.
    sender.Send("POST /mancgi/patient HTTP/1.0\r\nContent-Length: 9000000\r\n\r\n" + std::string(400000, 'x'));
    // The client must not leave before the program runs, or there would be nothing to end.
    EXPECT_TRUE(Soon([] { return !axo_file::ReadE("patient.pid").empty(); }));
    axo_proc::Sleep(300);
  }
  EXPECT_TRUE(Soon(patient_ended, 10));
}

TEST(Programs, AreNotKeptWaitingByWhoSendsSlowly) {
  const Front front;
  Program("begun", "echo x >begun; echo; head -c $CONTENT_LENGTH");
  const Client slow(Front::Ip());
  // Two bytes are missing. A body of this size has to be complete before the program starts, so
  // that slow senders don't tie up processes.
  slow.Send("POST /mancgi/begun HTTP/1.0\r\nContent-Length: 60002\r\n\r\n" + std::string(60000, 'x'));
  axo_proc::Sleep(500);
  EXPECT_EQ(axo_file::ReadE("begun"), "");
  slow.Send("yz");
  // The last x of the first part and the two late bytes, in order and without a gap.
  EXPECT_THAT(slow.Read(), EndsWith("xyz"));
}

TEST(Programs, HaveTheirTimeToTakeWhatIsSent) {
  const Front front("timeout 2");
  Program("idle", "echo $$ >idle.pid; exec sleep 60");
  // The pipe fills because the program reads nothing. The timeout of 2 seconds must end it long
  // before its 60 seconds of sleep are over.
  Client(Front::Ip()).Send("POST /mancgi/idle HTTP/1.0\r\nContent-Length: 9000000\r\n\r\n" + std::string(400000, 'x'));
  EXPECT_TRUE(Soon([] { return !axo_file::ReadE("idle.pid").empty(); }));
  EXPECT_TRUE(Soon([] { return kill(static_cast<int>(str::Int(axo_file::ReadE("idle.pid"))), 0) < 0; }, 10));
}

TEST(Rules, HoldWhateverThePathLooksLike) {
  const Core core("panvera", [](const Core::Request&) { return "\nran"; });
  const Front front(
      "deny_ip mancgi/p 127.0.0.2\n allow_ip mancgi/p 127.0.0.0/30\n deny_ip manimg 127.0.0.9\n"
      "deny_ip panvera 127.0.0.9");
  // Makes the start page lead to panvera, so that its rule has to hold for / as well.
  WriteFile("bin/index", "panvera\n");
  Program("p", "echo; echo ran");
  // Its name begins with that of p, but the rule for p must not touch it.
  Program("pp", "echo; echo ran");
  WriteFile("skins/a.css", "css");
  // Doubled slashes, dots, encoded dots and detours all lead to p or panvera, so a rule compared
  // with the path as it was typed would miss them. Pairs with another address show that the
  // refusal comes from the rule and not from the path.
  const struct {
    const char *path, *from;
    bool allowed;
  } cases[] = {{"/mancgi/p", "127.0.0.1", true},
               {"/mancgi/p", "127.0.0.2", false},
               {"/mancgi/p", "127.0.0.9", false},
               {"/mancgi//p", "127.0.0.2", false},
               {"/mancgi/./p", "127.0.0.2", false},
               {"/mancgi/%2e/p", "127.0.0.2", false},
               {"/mancgi/x/../p", "127.0.0.2", false},
               {"/mancgi/../cgi/p", "127.0.0.2", false},
               {"/mancgi/pp", "127.0.0.9", true},
               {"/manimg/a.css", "127.0.0.9", false},
               {"/manimg/a.css", "127.0.0.2", true},
               {"/panvera", "127.0.0.9", false},
               {"/manager/panvera", "127.0.0.9", false},
               {"/api2/panvera/dummy", "127.0.0.9", false},
               {"/api2/panvera/dummy", "127.0.0.2", true},
               {"/manager/../tmp/panvera", "127.0.0.9", false},
               {"/", "127.0.0.9", false},
               {"/", "127.0.0.2", true},
               {"/manager/panvera", "127.0.0.2", true}};
  for (const auto& c : cases) {
    const std::string answer = Front::Get(c.path, "", c.from);
    EXPECT_THAT(answer, StartsWith(c.allowed ? "HTTP/1.1 200 " : "HTTP/1.1 403 ")) << c.path << " from " << c.from;
  }
  axo_file::Remove("bin/index");
}

TEST(Origins, AreToldWhatTheyMayRead) {
  // Returns the origin that the server vouches for, so an empty body means that it found none.
  const Core core("panvera", [](const Core::Request& request) { return "\n" + request["HTTP_X_CORS_REFERER"]; });
  const Front front("allow_origin https://*.shop.test\n allow_origin http://one.test");
  const auto allowed = [](const std::string& origin) {
    return HeaderOf(Front::Get("/panvera", "Origin: " + origin + "\r\n"), "Access-Control-Allow-Origin");
  };
  // The header must repeat the very origin that asked, not the pattern with the star.
  for (const char* origin : {"http://one.test", "https://a.shop.test"}) EXPECT_EQ(allowed(origin), origin);
  // The scheme counts, and the star stands for exactly one label: a.shop.test fits, but neither
  // shop.test nor b.a.shop.test does.
  for (const char* origin : {"https://one.test", "http://a.shop.test", "https://shop.test", "https://b.a.shop.test"})
    EXPECT_EQ(allowed(origin), "");
  // The path belongs to no manager, so the server has to answer this question by itself.
  const auto preflight =
      Front::Raw("OPTIONS /x HTTP/1.0\r\nOrigin: http://one.test\r\nAccess-Control-Request-Headers: X-Y\r\n\r\n");
  EXPECT_THAT(preflight, StartsWith("HTTP/1.1 200 OK"));
  EXPECT_EQ(HeaderOf(preflight, "Access-Control-Allow-Headers"), "X-Y");
  // The page's path is cut off, leaving the origin alone.
  EXPECT_EQ(Body(Front::Get("/panvera", "Referer: http://one.test/page\r\n")), "http://one.test");
  // This host merely begins like the allowed one, and the header that the client sets himself must
  // not stand in for the server's finding.
  EXPECT_EQ(Body(Front::Get("/panvera", "Referer: http://one.test.evil/\r\nX-Cors-Referer: http://one.test\r\n")), "");
}

TEST(Errors, SpeakTheUsersLanguage) {
  const Front front;
  // The page without a language lies in etc, the translated ones below defaults; a fitting
  // language there still goes before the general page here.
  WriteFile("etc/webgated_errpage/manager.html", "own");
  WriteFile("etc/defaults/webgated_errpage/manager_de.html", "deutsch");
  WriteFile("etc/defaults/webgated_errpage/manager_fr.html", "francais");
  // In the second case xx comes first but has no page, and de with 0.8 beats fr with 0.5. In the
  // third the referring page names panvera, so the language in that manager's cookie beats both
  // the header and the cookie of another. The last is a path instead of a language and must not be
  // used to find a file.
  const struct {
    const char *headers, *page;
  } cases[] = {{"", "own"},
               {"Accept-Language: fr;q=0.5, de;q=0.8, xx\r\n", "deutsch"},
               {"Accept-Language: de\r\nCookie: a=b; otherlang5=x:de; panveralang5=orion:fr\r\nReferer: "
                "https://h/panvera?func=x\r\n",
                "francais"},
               {"Accept-Language: ../../../etc/x\r\n", "own"}};
  for (const auto& c : cases) EXPECT_EQ(Body(Front::Get("/none/such", c.headers)), c.page) << c.headers;
  const std::string json = Front::Get("/none/such?out=json");
  EXPECT_THAT(json, StartsWith(kGone));
  EXPECT_EQ(Body(json), R"({ "error": { "type": "webgated", "code": "manager" } })");
}

TEST(Requests, ThatMakeNoSenseHarmNobody) {
  // Answers with the number of length variables and the body, so a doubled or invented length
  // would show.
  const Core core("panvera", [](const Core::Request& request) {
    return "\n" + std::to_string(request.env.count("CONTENT_LENGTH")) + request.body;
  });
  const Front front;
  const int pid = Front::Pid();
  const std::string post = "POST /panvera HTTP/1.1\r\nHost: x\r\nConnection: close\r\n";
  // Put behind a body whose end is in dispute; a server that took the length at its word could
  // answer this as a second request.
  const std::string next = "GET /secret HTTP/1.1\r\nHost: x\r\n\r\n";
  // A body without a length can't be passed on. It must not be taken for the next request either.
  EXPECT_THAT(Front::Raw(post + "Content-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n" + next),
              StartsWith("HTTP/1.1 411 "));
  EXPECT_THAT(Front::Raw(post + "Content-Length: 3\r\nContent-Length: 9\r\n\r\nabcdefghi"),
              StartsWith("HTTP/1.1 411 "));
  // A sign, letters, two numbers, one beyond 64 bits and a hexadecimal one: none may be read as a
  // usable length such as 3.
  for (const char* length : {"-1", "abc", "3 3", "99999999999999999999999", "0x3"})
    EXPECT_THAT(Front::Raw(post + "Content-Length: " + length + "\r\n\r\nabc"), Not(HasSubstr("200 OK"))) << length;
  for (const std::string& request :
       std::vector<std::string>{"GET", "GET \r\n\r\n", "GET /" + std::string(500000, 'a') + " HTTP/1.1\r\n\r\n",
                                "GET / HTTP/1.1\r\n" + std::string(300000, 'x') + "\r\n\r\n",
                                "POST " + std::string(2000, '\0'), "GET / HTTP/1.1\r\n: empty\r\n folded\r\n\r\n"}) {
    const Client client(Front::Ip());
    client.Send(request);
    // Tells the server that no more will come, so that it doesn't wait for the rest of an
    // unfinished request.
    shutdown(client.fd(), SHUT_WR);
    EXPECT_THAT(client.Read(), Not(HasSubstr("200 OK"))) << request.substr(0, 30);
  }
  // A fixed seed gives the same noise in every run, so a failure can be repeated.
  std::mt19937 random(4711);
  for (int i = 0; i < 200; ++i) {
    std::string noise(random() % 3000, '\0');
    for (char& c : noise) c = static_cast<char>(random());
    // The last beginning promises 5000 bytes, but at most 2999 follow, so its body stays
    // incomplete when the client closes.
    const char* starts[] = {"", "GET /", "\x16\x03\x01", "POST /panvera HTTP/1.1\r\nContent-Length: 5000\r\n\r\n"};
    const Client client(Front::Ip());
    client.Send(starts[i % 4] + noise);
  }
  // A GET without a body must bring no length at all, hence the 0, and shows that the server still
  // works after the noise.
  EXPECT_THAT(Front::Get("/panvera"), EndsWith("\r\n\r\n0"));
  // The same pid means that the master has survived and was not merely replaced.
  EXPECT_EQ(Front::Pid(), pid);
}
