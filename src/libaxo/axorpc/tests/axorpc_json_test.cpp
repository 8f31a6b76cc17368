/*
 * Runs JsonService against small HTTP services inside the test, whose handlers note what was asked
 * and answer as each case needs. It covers the form of requests, the words and status of a
 * Refusal, waiting and giving up, and TLS.
 */
#include <json/json.h>
#include <kit/caught.h>
#include <kit/server.h>
#include <kit/service.h>
#include <libaxo/axorpc_json.h>

using axo_rpc::JsonService;
using testkit::Caught;
using testkit::Service;

namespace {

Json::Value Object(const char* name, const char* value) {
  Json::Value object;
  object[name] = value;
  return object;
}

TEST(JsonService, SendsAndTakesJson) {
  std::string asked;
  const Service service([&](const Service::Request& request) {
    asked += request.method + " " + request.target + " " + request.body + "\n";
    EXPECT_EQ(request.headers.at("content-type"), "application/json");
    EXPECT_EQ(request.headers.at("key"), "secret");
    // The empty answer to DELETE must become a null value and not the error about an answer that
    // is no JSON.
    return Service::Answer{request.method == "DELETE" ? "" : R"({"id": 7})"};
  });
  JsonService api(service.Address() + "/v1/");
  api.Query().AddHeader("Key", "secret");
  EXPECT_EQ(api.Call("GET", "zones?page=1")["id"].asInt(), 7);
  EXPECT_EQ(api.Call("POST", "zones", Object("name", "ä.example"))["id"].asInt(), 7);
  EXPECT_TRUE(api.Call("DELETE", "zones/7").isNull());
  // The slash that ends the address isn't doubled, "ä" travels as an escape in plain ASCII, and a
  // request without a body leaves only the space before the line end.
  EXPECT_EQ(asked, "GET /v1/zones?page=1 \nPOST /v1/zones {\"name\":\"\\u00e4.example\"}\nDELETE /v1/zones/7 \n");
}

TEST(JsonService, ARefusalHasTheServicesOwnWords) {
  const struct {
    int status;
    const char *answer, *words;
  } cases[] = {
      {400, R"({"success":false,"errors":[{"code":1,"message":"no such zone"}]})", "no such zone"},
      {403, R"({"error":{"errors":[{"reason":"x","message":"rate"}],"message":"not yours"}})", "not yours"},
      {400, R"({"error":"invalid_grant","error_description":"Bad code"})", "Bad code"},
      {409, R"({"error_summary":"path/conflict/.","error":{".tag":"path"}})", "path/conflict/."},
      {502, "<html>Bad gateway</html>", "status 502"},
      {200, "<html>Please log in</html>", "the answer is no JSON"},
      {200, "{\"id\": 7}<b>Fatal error</b>", "the answer is no JSON"},
      {302, "", "status 302"},
  };
  // The handler answers with the case at index at, which moves on only after a refusal was
  // checked. As asked must then equal it, each case may send just one request; following the
  // Location would send a second.
  int at = 0, asked = 0;
  const Service service([&](const Service::Request&) {
    ++asked;
    return Service::Answer{cases[at].answer, cases[at].status, {{"Location", "/"}}};
  });
  for (const auto& c : cases) try {
      JsonService(service.Address()).Call("GET", "x");
      ADD_FAILURE() << c.words;
    } catch (const axo_rpc::Refusal& refusal) {
      EXPECT_EQ(refusal.value(), std::string("query: ") + c.words);
      EXPECT_EQ(refusal.status(), c.status);
      EXPECT_EQ(asked, ++at) << "secrets don't follow a redirect";
    }
}

TEST(JsonService, WaitsWhenToldToButNotForever) {
  int busy = 1;
  const Service service([&](const Service::Request&) {
    // With busy at 1, the first request is told to wait a second and the next one gets the answer.
    if (busy-- > 0) return Service::Answer{"", 429, {{"Retry-After", "1"}}};
    return Service::Answer{R"({"id": 7})"};
  });
  JsonService api(service.Address(), 3);
  EXPECT_EQ(api.Call("GET", "x")["id"].asInt(), 7);
  busy = 100;
  EXPECT_EQ(Caught([&] { api.Call("GET", "x"); }), "rpc query");
  // Each request takes one from the 100, so at least 96 left means that no more than four were
  // sent before the client gave up.
  EXPECT_GE(busy, 96);

  // Answers after two seconds, later than the limit of 1 given below.
  const Service silent([](const Service::Request&) {
    std::this_thread::sleep_for(std::chrono::seconds(2));
    return Service::Answer{};
  });
  EXPECT_EQ(Caught([&] { JsonService(silent.Address(), 1).Call("GET", "x"); }), "rpc query");
}

TEST(JsonService, SpeaksTls) {
  const Service service([](const Service::Request&) { return Service::Answer{R"(["ok"])"}; },
                        {.certificate = testkit::Certificate("localhost")});
  JsonService api(service.Address());
  EXPECT_EQ(Caught([&] { api.Call("GET", "x"); }), "rpc query") << "an unknown authority";
  // The same object must work after its failed call, once it knows the authority.
  api.Query().SetCaInfo("ca.pem");
  EXPECT_EQ(api.Call("GET", "x")[0], "ok");
}

}  // namespace
