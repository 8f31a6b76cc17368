#include <kit/caught.h>
#include <kit/server.h>
#include <kit/service.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axothread_state.h>

#include <chrono>
#include <filesystem>
#include <list>
#include <sstream>

using axo_rpc::HttpQuery;
using testing::HasSubstr;
using testing::Not;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
using Clock = std::chrono::steady_clock;

namespace {

const testkit::Needs packages("apache2 nginx-light");

const char Config[] = R"(
daemon off;
user root;
error_log stderr;
pid nginx.pid;
load_module /usr/lib/nginx/modules/ngx_http_echo_module.so;
events {}
http {
  access_log off;
  default_type text/plain;
  client_body_temp_path body;
  client_max_body_size 0;
  add_header Set-Cookie "seen=yes";
  server {
    listen 80;
    listen 443 ssl;
    ssl_certificate localhost.pem;
    ssl_certificate_key localhost.pem;
    root files;
    location /echo {
      echo_read_request_body;
      echo "$request_method [$request_body] length=$content_length type=$content_type from=$remote_addr $connection";
    }
    location /head { echo $echo_client_request_headers; }
    location /moved { return 301 /25; }
    location /loop { return 302 /loop; }
    location /elsewhere { return 302 ftp://localhost/25; }
    location /sleep1 { echo_sleep 0.5; echo 1; }
    location /sleep2 { echo_sleep 1.5; echo 2; }
    location /sleep3 { echo_sleep 2.5; echo 3; }
    location /endless { echo_sleep 30; echo 4; }
    location /dav/ { dav_methods PUT DELETE MKCOL; }
  }
  server {
    listen 444 ssl;
    ssl_certificate other.pem;
    ssl_certificate_key other.pem;
    root files;
  }
})";

const std::string Site = "http://localhost";
const std::string Text25 = "1234567890123456789012345";

class Http : public testkit::Secluded {
 protected:
  static void SetUpTestSuite() {
    if (!Enter()) return;
    testkit::Certificate("localhost");
    testkit::Certificate("other");
    WriteFile("hosts", "127.0.0.1 localhost\n127.0.0.2 two\n127.0.0.1 two\n127.0.0.2 dead\n127.0.0.3 dead\n");
    testkit::Cover("/etc/hosts", "hosts");
    WriteFile("files/25", Text25);
    WriteFile("files/dav/old", "old");
    WriteFile("nginx.conf", Config);
    server_ = std::make_unique<testkit::Server>("nginx -p " + testkit::WorkDir() + " -c nginx.conf", 444);
  }
};

std::string Get(HttpQuery& query, const std::string& url) {
  std::ostringstream out;
  query.Get(url, out);
  return out.str();
}

std::string Get(const std::string& url) {
  HttpQuery query;
  return Get(query, url);
}

TEST_F(Http, SendsEveryVerb) {
  HttpQuery query;
  std::istringstream stream("stream");
  const std::string url = Site + "/echo", body = "a=1&b=2";
  const std::pair<std::function<void(std::ostream&)>, const char*> cases[] = {
      {[&](auto& out) { query.Get(url, out); }, "GET [] length= type= "},
      {[&](auto& out) { query.Post(url, body, out); },
       "POST [a=1&b=2] length=7 type=application/x-www-form-urlencoded "},
      {[&](auto& out) { query.Post(url, "", out); }, "POST [] length=0 "},
      {[&](auto& out) { query.Put(url, stream, out); }, "PUT [stream] "},
      {[&](auto& out) { query.Put(url, body, out); }, "PUT [a=1&b=2] length=7 "},
      {[&](auto& out) { query.Patch(url, body, out); }, "PATCH [a=1&b=2] "},
      {[&](auto& out) { query.Delete(url, body, out); }, "DELETE [a=1&b=2] "},
      {[&](auto& out) { query.Delete(url, out); }, "DELETE [] length= "},
      {[&](auto& out) { query.Propfind(url, "", out); }, "PROPFIND [] "},
      {[&](auto& out) { query.Mkcol(url, "", out); }, "MKCOL [] "},
      {[&](auto& out) { query.Head(url, out); }, ""}};
  std::string connection;
  for (const auto& [verb, answer] : cases) {
    std::ostringstream out;
    verb(out);
    EXPECT_TRUE(out.good());
    EXPECT_THAT(out.str(), testing::StartsWith(answer));
    if (connection.empty()) connection = str::CRGetWord(out.str(), ' ');
    EXPECT_THAT(out.str(), testing::EndsWith(out.str().empty() ? "" : connection)) << "a connection of its own";
  }
}

TEST_F(Http, KeepsHeadersAndCookies) {
  HttpQuery query;
  query.AddHeader("A: 1").AddHeader("A", "2").AddHeader("a", "3").SetHeader("A", "4").DropHeader("B").SetCookie("x=y");
  query.EnableCookie();
  const auto head = [&query] { return Get(query, Site + "/head"); };
  EXPECT_THAT(head(), HasSubstr("User-Agent: curl/7.29.0\r\nAccept: */*\r\nA: 4\r\nA: 2\r\na: 3\r\nCookie: x=y\r\n"));
  EXPECT_THAT(head(), HasSubstr("Cookie: seen=yes"));
  query.DropHeader("A").SetHeader("User-Agent", " ");
  EXPECT_THAT(head(), testing::AllOf(HasSubstr("\r\nA: 2\r\na: 3"), Not(HasSubstr("User-Agent"))));
  EXPECT_THAT(Get(query.SetSource("127.0.0.9"), Site + "/echo"), HasSubstr("from=127.0.0.9"));
  query.AddHeader("Token", "x\r\nHost: evil");
  EXPECT_EQ(Caught(head), "value header");
}

TEST_F(Http, JudgesTheStatus) {
  HttpQuery query;
  std::ostringstream out;
  EXPECT_EQ(Caught([&] { query.Get(Site + "/missing?token=secret", out); }), "rpc query");
  EXPECT_TRUE(out.fail());
  EXPECT_EQ(out.str(), "");
  EXPECT_EQ(query.Status(), 404);
  query.Get(Site + "/25", out);
  EXPECT_EQ(query.Status(), 404) << "a failed stream takes no answer";
  EXPECT_THAT(Get(query.AcceptAnyResponse(), Site + "/missing"), HasSubstr("404 Not Found"));

  EXPECT_EQ(Get(query, Site + "/moved"), Text25);
  EXPECT_EQ(query.Status(), 200);
  EXPECT_EQ(Caught([&] { Get(query, Site + "/loop"); }), "rpc query");
  EXPECT_EQ(Caught([&] { Get(query, Site + "/elsewhere"); }), "rpc query");
  EXPECT_EQ(Caught([&] { Get(query, "file:///etc/passwd"); }), "rpc query");
  EXPECT_THAT(Get(query.SetFollowRedirect(false), Site + "/moved"), HasSubstr("301 Moved"));
  EXPECT_EQ(query.Status(), 301);
}

TEST_F(Http, PassesInterimAnswers) {
  const testkit::Impostor server(8000,
                                 "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early Hints\r\nLink: x\r\n\r\n"
                                 "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
  HttpQuery query;
  EXPECT_EQ(Get(query.AcceptHeader(), Site + ":8000"), "\r\nLink: x\r\n\r\nContent-Length: 2\r\n\r\nok");
  EXPECT_EQ(query.Status(), 200);
  EXPECT_EQ(query.Header("content-length"), "2");
  EXPECT_EQ(query.Header("Link"), "") << "of another answer";
}

TEST_F(Http, StopsAtTheLimit) {
  for (const size_t limit : {10, 25}) {
    std::ostringstream out;
    HttpQuery().SetMaxSize(limit).Get(Site + "/25", out);
    EXPECT_EQ(out.str(), Text25.substr(0, limit));
    EXPECT_EQ(out.good(), limit == 25);
  }
  const testkit::Impostor endless(8000, "HTTP/1.1 200 OK\r\n\r\n" + std::string(17 << 20, 'x'));
  EXPECT_EQ(Caught([] { Get(Site + ":8000"); }), "rpc query") << "it would fill the memory";
}

TEST_F(Http, TellsWhenATransferBreaksOff) {
  const testkit::Impostor server(8000, "HTTP/1.1 200 OK\r\nContent-Length: 2000000\r\n\r\nsome");
  EXPECT_EQ(Caught([] { Get(Site + ":8000"); }), "rpc query");
  EXPECT_FALSE(axo_rpc::FetchFile(Site + ":8000", "half", 0));
  EXPECT_FALSE(std::filesystem::exists("half"));

  struct : std::streambuf {
    int_type underflow() override {
      if (eback()) throw std::runtime_error("bad sector");
      setg(text, text, text + sizeof text);
      return *text;
    }
    char text[4] = {'s', 'o', 'm', 'e'};
  } damaged;
  std::istream unreadable(&damaged);
  axo_stream::InStream missing("missing");
  for (std::istream* in : {&unreadable, static_cast<std::istream*>(&missing)}) {
    std::ostringstream answer;
    EXPECT_EQ(Caught([&] { HttpQuery().Put(Site + "/dav/new", *in, answer); }), "rpc query");
  }
  EXPECT_FALSE(std::filesystem::exists("files/dav/new"));

  axo_stream::OutStream full("/dev/full", std::ios::out);
  WriteFile("files/large", std::string(100000, 'x'));
  EXPECT_EQ(Caught([&] { HttpQuery().Get(Site + "/large", full); }), "rpc query");
}

TEST_F(Http, GivesUpASilentServer) {
  const testkit::Service service([](const auto&) {
    std::this_thread::sleep_for(std::chrono::milliseconds(2500));
    return testkit::Service::Answer{"late"};
  });
  HttpQuery query;
  EXPECT_EQ(Caught([&] { Get(query.SetPatience(1), service.Address()); }), "rpc query");
  EXPECT_EQ(Get(query.SetTimeout(20), service.Address()), "late") << "its caller has said how long to wait";
}

TEST_F(Http, UploadsAStream) {
  WriteFile("large", std::string(3'000'000, 'x') + "end");
  axo_stream::InStream in("large");
  std::ostringstream answer;
  HttpQuery query;
  query.Put(Site + "/dav/large", in, answer);
  EXPECT_EQ(query.Status(), 201);
  EXPECT_EQ(ReadFile("files/dav/large"), ReadFile("large"));
}

TEST_F(Http, TrustsOnlyWhoIsWhoHeSaysHeIs) {
  HttpQuery query;
  EXPECT_EQ(Caught([&] { Get(query, "https://localhost/25"); }), "rpc query") << "an unknown authority";
  query.SetCaInfo("ca.pem");
  EXPECT_EQ(Get(query, "https://localhost/25"), Text25);
  EXPECT_EQ(Get(query, "HTTPS://localhost/25"), Text25);
  EXPECT_EQ(Caught([&] { Get(query, "https://localhost:444/25"); }), "rpc query") << "another host's certificate";
  EXPECT_EQ(Get(query.SetAddress("other", "127.0.0.1"), "https://other:444/25"), Text25);
}

TEST_F(Http, IsNobodysForTheFirewall) {
  std::ostringstream out;
  HttpQuery query;
  query.Get("http://127.0.0.1/25", out);
  EXPECT_THAT(ReadFile("/proc/net/tcp"), testing::ContainsRegex(":0050 01 [0-9A-F: ]* 65534 "));
}

TEST_F(Http, StopsWithItsThread) {
  std::string caught;
  const auto began = Clock::now();
  std::thread worker([&caught] {
    axo_thread::InitState("worker", "start");
    caught = Caught([] { Get(Site + "/endless"); });
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  axo_thread::FailIt("worker");
  worker.join();
  EXPECT_EQ(caught, "request_failed ");
  EXPECT_LT(Clock::now() - began, std::chrono::seconds(5));
}

TEST_F(Http, LogsNoSecrets) {
  WriteFile("etc/debug.conf", "*.* 9\n");
  axo_log::Init("test", axo_log::DEBUG);
  axo_log::StartThreadLog();
  HttpQuery query;
  query.AddHeader("Authorization: Bearer hush1").SetCookie("id=hush2").AddHeader("X-Auth-Key", "hush3");
  Get(query, "http://user:hush4@localhost/echo?func=f&auth=hush5&a=b");
  const auto log = axo_log::GetThreadLog();
  axo_log::Close();
  EXPECT_THAT(log, HasSubstr("GET /echo?func=f&auth=*&a=b"));
  EXPECT_THAT(log, HasSubstr("Authorization:*"));
  EXPECT_THAT(log, Not(HasSubstr("hush")));
  EXPECT_THAT(log, Not(HasSubstr("seen=yes")));
}

TEST(WithoutSecrets, LeavesTheRest) {
  const std::pair<const char*, const char*> cases[] = {
      {"https://host:1500/panvera?func=auth&username=u&password=p p",
       "https://host:1500/panvera?func=auth&username=u&password=* p"},
      {"http://user:p:w@host/?a=b@c", "http://user:*@host/?a=b@c"},
      {"Set-Cookie: a=b; c=d\r\nServer: x", "Set-Cookie:*\r\nServer: x"},
      {"h2 [authorization: Bearer x]", "h2 [authorization:*"},
      {"/bin/sh -c 'axoctl session.newkey username=root key=abc'",
       "/bin/sh -c 'axoctl session.newkey username=root key=*'"},
      {"PASS p w", "PASS *"},
      {"ls /key=/a", "ls /key=/a"},
      {"", ""}};
  for (const auto& [text, shown] : cases) EXPECT_EQ(axo_rpc::WithoutSecrets(text), shown);
}

TEST_F(Http, RunsSideBySide) {
  std::list<std::ostringstream> answers;
  axo_rpc::Multi multi;
  const auto began = Clock::now();
  for (const char* path : {"/sleep3", "/sleep1", "/missing", "/sleep2", "/25"})
    HttpQuery().SetMulti(&multi).SetMaxSize(10).Get(Site + path, answers.emplace_back());
  std::map<std::string, std::string> results;
  std::string order;
  while (!multi.empty()) {
    const auto result = multi.Wait();
    const auto text = static_cast<std::ostringstream*>(result.out)->str();
    results[result.url.substr(Site.size())] = text + (result.out->good() ? "" : "!") + str::Str(result.query.Status());
    if (result.url.find("sleep") != std::string::npos) order += result.url.back();
  }
  EXPECT_EQ(order, "123");
  EXPECT_LT(Clock::now() - began, std::chrono::milliseconds(4400)) << "one after the other";
  EXPECT_THAT(results, testing::IsSupersetOf({std::pair<const std::string, std::string>{"/missing", "!404"},
                                              {"/25", "1234567890!200"},
                                              {"/sleep1", "1\n200"}}));

  HttpQuery query;
  query.SetMulti(&multi).Get(Site + "/endless", answers.emplace_back());
  EXPECT_EQ(Caught([&] { query.SetMulti(&multi); }), "multi is already set");
  EXPECT_EQ(Caught([&] { query.Get(Site + "/25", answers.emplace_back()); }), "the last request is still running");
}

TEST_F(Http, FetchesWholeFiles) {
  using namespace axo_rpc;
  EXPECT_EQ(FetchString(Site + "/25", 0), Text25);
  EXPECT_EQ(FetchString(Site + "/25", 10), Text25.substr(0, 10));
  EXPECT_EQ(FetchString(Site + "/missing", 0), "");
  EXPECT_EQ(FetchFileSize(Site + "/25"), 25);
  EXPECT_EQ(FetchFileSize(Site + "/echo"), 0);

  WriteFile("copy", std::string(100, 'x'));
  EXPECT_TRUE(FetchFile(Site + "/25", "copy", 25));
  EXPECT_EQ(ReadFile("copy"), Text25);
  EXPECT_FALSE(FetchFile(Site + "/25", "copy", 24)) << "announced as larger";
  EXPECT_EQ(ReadFile("copy"), "");
  EXPECT_FALSE(FetchFile(Site + "/echo", "copy", 10)) << "not announced";
  EXPECT_EQ(ReadFile("copy"), "GET [] len");
  for (const size_t limit : {0, 10}) EXPECT_FALSE(FetchFile(Site + "/missing", "copy", limit));
  EXPECT_FALSE(std::filesystem::exists("copy"));
  EXPECT_FALSE(FetchFile(Site + "/25", "missing/copy", 0));
  EXPECT_FALSE(FetchFile(Site + "/25", "/dev/full", 0));
}

TEST_F(Http, TakesTheFirstAddressThatAnswers) {
  const auto fetch = [](const std::string& url) { return axo_rpc::FastFetchString(url, 0); };
  const testkit::Impostor server(8000, "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
  EXPECT_THAT(fetch("http://two/head"), HasSubstr("Host: two\r\n"));
  EXPECT_EQ(fetch("http://two:8000/"), "ok");
  EXPECT_EQ(fetch("http://127.0.0.1/25"), Text25);
  EXPECT_EQ(fetch("http://localhost/missing"), "");
  EXPECT_EQ(Caught([&] { fetch("http://dead:81/25"); }), "rpc fetch");
}

}  // namespace
