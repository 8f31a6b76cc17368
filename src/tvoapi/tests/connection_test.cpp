/*
 * Builds requests byte by byte and checks what Connection makes of them. Incoming writes the
 * environment as records with their lengths, then a zero length and the body, into a string
 * stream, and its Init leads to RealInit, which reads the environment and then the parameters. A
 * request that can't be accepted throws from the constructor, and Caught turns the error into
 * text. The suite writes its language files and configuration before it starts the framework.
 */
#include <kit/caught.h>
#include <libaxo/axostr.h>
#include <tvoapi/connection.h>

#include <chrono>
#include <cstdint>
#include <sstream>
#include <vector>

#include "panelkit.h"

using testkit::Caught;

namespace {

using Environment = std::vector<std::string>;

/// A request as it comes over a socket.
class Incoming : public tvo_api::Connection {
 public:
  // Init comes last because it reads from the stream that is filled just before. With zeros, NUL
  // bytes go in front of each record and count in its length.
  explicit Incoming(const Environment& env, const std::string& body = {}, size_t width = 4, size_t zeros = 0) {
    std::string data;
    // Takes the first bytes of a 64-bit number, which are the low ones on a little-endian machine,
    // so widths of 4 and 8 send the same value.
    const auto length = [&](std::uint64_t size) { data.append(reinterpret_cast<const char*>(&size), width); };
    for (const auto& record : env) {
      length(record.size() + zeros);
      data += std::string(zeros, '\0') + record;
    }
    // A length of zero ends the environment; what follows is the body.
    length(0);
    stream_.str(data + body);
    Init();
  }

 protected:
  void RealInit() override {
    // The environment has to come first, since it holds the method, the query string and the
    // length of the body.
    ReadEnv();
    ReadParams();
  }
  std::istream& in() override { return stream_; }
  std::ostream& out() override { return stream_; }

 private:
  std::stringstream stream_;
};

class Requests : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    for (const std::string lang : {"en", "ru"})
      testkit::WriteFile("etc/xml/panvera_msg_" + lang + ".xml", "<axodata><lang name='" + lang + "'/></axodata>");
    testkit::WriteFile("etc/panvera.conf", "DefaultLang en\n");
    panelkit::StartFramework();
  }
};

TEST_F(Requests, ComeInEveryForm) {
  const Environment get = {"REQUEST_METHOD=GET", "QUERY_STRING=a=1&a=%D0%B9+x&internal_b=2&=x&elid=&c&out=xml", "X=y=z",
                           "Z"};
  for (const size_t width : {4, 8}) {
    const Incoming request(get, "", width);
    // Values of a repeated name are joined with a comma and a space. Names that begin with
    // internal_ are dropped, and so is an empty elid, while c without an equals sign is kept.
    EXPECT_EQ(request.param("a"), "1, й x");
    EXPECT_EQ(request.env("X"), "y=z");
    EXPECT_FALSE(request.has_param("internal_b") || request.has_param("elid") || !request.has_param("c"));
  }
  // A length of eight bytes has four zero bytes behind its low half and is understood, but two
  // NULs ahead of the records make the reading fail.
  EXPECT_EQ(Caught([&] { Incoming(get, "", 4, 2); }), "connection read");
  EXPECT_EQ(Caught([] { Incoming({}); }), "connection bad_method");
  EXPECT_EQ(Caught([] { Incoming({"REQUEST_METHOD=GET", "QUERY_STRING=out=clay"}); }), "missed format");

  // The explicit size is needed because the text begins with a NUL. The line break and two dashes
  // inside look like the start of a boundary and must stay part of the file.
  const std::string file("\0\r\n--\n\xff", 7);
  const std::string body = "--X\r\nContent-Disposition: form-data; name=\"f\";\r\n filename=\"a b\"\r\n\r\n" + file +
                           "\r\n--X\r\nContent-Disposition: form-data; name=\"t\"\r\n\r\nplain\r\n--X--\r\n";
  const Incoming upload({"REQUEST_METHOD=POST", "CONTENT_TYPE=multipart/form-data; boundary=X", "QUERY_STRING=q=1",
                         "REQUEST_PARAMS=t=last&password=p", "CONTENT_LENGTH=" + std::to_string(body.size())},
                        body);
  EXPECT_EQ(upload.file("f"), file);
  // For an upload the parameter holds the file's name, "a b". REQUEST_PARAMS wins over the part
  // named t, and q from the query string isn't taken, which leaves "a b" and "last".
  EXPECT_EQ(upload.param("f") + upload.param("t") + upload.param("q"), "a blast");
  // The names come sorted and the password is masked.
  EXPECT_EQ(upload.GetQueryString("x"), "f=a%20b&password=*&t=last");
}

// Anybody may send one, before he is known.
TEST_F(Requests, AreReadQuicklyHoweverLong) {
  const auto repeat = [](const std::string& piece) {
    std::string text;
    while (text.size() < 4 << 20) text += piece;
    return text;
  };
  const std::string part = "--X\r\nContent-Disposition: form-data; name=\"a\"";
  std::string names;
  for (int i = 0; i < 200000; ++i) names += str::Str(i) + "&";
  // The first body has 1048576 pieces of "a=1&", whose values join to three bytes each less the
  // last separator: (3 << 20) - 2. Twenty megabytes pass as a file, where the parameter is only
  // its name, but not as a plain value. Very many parts or names are refused as well, and so is a
  // huge boundary.
  const struct {
    std::string type, body, error;
    size_t size;
  } cases[] = {
      {"text/plain", repeat("a=1&"), "nothing", (3 << 20) - 2},
      {"multipart/form-data; boundary=X", "--X\r\n" + repeat("\n") + "\r\n--X--", "nothing", 0},
      {"multipart/form-data; boundary=X", part + "; filename=\"a\"\r\n\r\n" + std::string(20 << 20, 'x') + "\r\n--X--",
       "nothing", 1},
      {"multipart/form-data; boundary=X", part + "\r\n\r\n" + std::string(20 << 20, 'x') + "\r\n--X--",
       "connection too_large", 0},
      {"multipart/form-data; boundary=X", repeat("\r\n--X"), "connection too_large", 0},
      {"multipart/form-data; boundary=" + std::string(100000, '-') + "X", std::string(20 << 20, '-'),
       "connection boundary", 0},
      {"text/plain", std::string(20 << 20, 'x'), "connection too_large", 0},
      {"text/plain", names, "connection too_large", 0},
  };
  const auto began = std::chrono::steady_clock::now();
  for (const auto& c : cases) {
    size_t size = 0;
    const Environment env = {"REQUEST_METHOD=POST", "CONTENT_TYPE=" + c.type,
                             "CONTENT_LENGTH=" + str::Str(c.body.size())};
    EXPECT_EQ(Caught([&] { size = Incoming(env, c.body).param("a").size(); }), c.error);
    EXPECT_EQ(size, c.size);
  }
  // The limit is generous for one pass over the data, but not for work that grows with the square
  // of its length.
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(20));
}

TEST_F(Requests, StartAnewFourTimesAtMost) {
  Incoming request({"REQUEST_METHOD=GET"});
  for (int i = 0; i < 4; ++i) {
    request.inc_restart_count();
    request.Init();
  }
  // The fifth restart is the first one too many. It is Init that refuses it, not the counting.
  request.inc_restart_count();
  EXPECT_EQ(Caught([&] { request.Init(); }), "connection restart_limit");
}

TEST_F(Requests, SpeakTheLanguageOfTheUser) {
  const struct {
    const char *header, *cookie, *query, *lang;
  } cases[] = {
      {"ru-RU,ru;q=0.9,en;q=0.8", "", "", "ru"},
      {"de,ru;q=0.3,en;q=0.5", "", "", "en"},
      {"", "", "", "en"},
      {"ru", "panveralang5=orion:en", "", "en"},
      {"en", "panveralang5=:xx", "", "en"},
      {"en", "", "lang=ru", "ru"},
      {"en", "", "lang=../ru", "en"},
  };
  // The query goes before the cookie, and the cookie before the header. In the header the higher q
  // wins among languages that have a message file: de has none, so en with 0.5 beats ru with 0.3.
  // Unknown values such as xx or ../ru are passed over.
  for (const auto& c : cases) {
    const Incoming request({"REQUEST_METHOD=GET", std::string("HTTP_ACCEPT_LANGUAGE=") + c.header,
                            std::string("HTTP_COOKIE=") + c.cookie, std::string("QUERY_STRING=") + c.query});
    EXPECT_EQ(request.lang(), c.lang) << c.header << c.cookie << c.query;
    EXPECT_EQ(request.theme(), "orion");
  }
}

TEST_F(Requests, LeaveOutTheUsualPort) {
  const struct {
    const char *https, *host, *seen;
  } cases[] = {{"", "a:80", "a"}, {"on", "a:80", "a:80"}, {"on", "a:443", "a"}, {"", "[::1]", "[::1]"}, {"", "a", "a"}};
  for (const auto& c : cases) {
    const Incoming request({"REQUEST_METHOD=GET", std::string("HTTPS=") + c.https, std::string("HTTP_HOST=") + c.host});
    // Port 80 is cut without HTTPS and 443 with it; a:80 under HTTPS stays. The colons in [::1]
    // belong to the address.
    EXPECT_EQ(request.env("HTTP_HOST"), c.seen);
  }
}

}  // namespace
