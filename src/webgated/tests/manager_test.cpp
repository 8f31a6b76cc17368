#include "front.h"

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

/// Shows what reached the core.
std::string Echo(const Core::Request& request) {
  std::string text = "Content-Type: text/plain\n\n";
  for (const auto& [name, value] : request.env) text += name + "=" + value + "\n";
  return text + "body=" + request.body + "\n";
}

}  // namespace

TEST(Manager, GetsTheRequestAndAnswersIt) {
  const Core core("panvera", Echo);
  const Front front;
  const std::string address = Front::Ip();
  const auto answer = Front::Curl(
      "-i -d 'func=user&x=%20' -H 'TVO-Client: test' -H 'Content-X=1: a' -H 'X_Cors_Referer: b' "
      "-H 'X-Cors-Referer=c: d' -H 'Proxy: e'",
      "/panvera?a=1&b&c=x%20y-");
  EXPECT_THAT(answer.text, StartsWith("HTTP/1.1 200 OK\r\n"));
  for (const auto& line :
       StringList{"X-Frame-Options: SAMEORIGIN\r", "Content-Type: text/plain\r", "QUERY_STRING=a=1&b=&c=x%20y%2D",
                  "REMOTE_ADDR=127.0.0.1", "REQUEST_METHOD=POST", "SERVER_ADDR=" + address, "SERVER_PORT=1500",
                  "SERVER_NAME=" + address, "SCRIPT_NAME=/panvera", "REQUEST_URI=/panvera", "CONTENT_LENGTH=15",
                  "CONTENT_TYPE=application/x-www-form-urlencoded", "HTTP_TVO_CLIENT=test", "HTTPS=on",
                  "body=func=user&x=%20"})
    EXPECT_THAT(answer.text, HasSubstr("\n" + line + "\n"));
  for (const char* forged : {"CORS", "CONTENT_X", "PROXY", "ENCODING"})
    EXPECT_THAT(answer.text, Not(HasSubstr(forged)));
}
