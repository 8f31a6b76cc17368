/*
 * Runs the queries to the vendor against a small HTTP service inside the test, which either notes
 * what arrives or gives a prepared answer. The tests follow a query from its parts to the line
 * that is sent, and the answer back to a code, a result and the words of an error. SendVDApiQuery
 * takes the service's address as an argument, SendBlacklistQuery finds it in the panel's
 * configuration. The last test needs no service and compares version strings.
 */
#include <json/json.h>
#include <kit/caught.h>
#include <kit/service.h>
#include <kit/testkit.h>
#include <libaxo/axorpc_json.h>
#include <plugins/virusdie/api.h>
#include <plugins/virusdie/scanner.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

using testkit::Service;
using virusdie_api::VDApiRequestData;

namespace {

struct VirusdieApi : testing::Test {
  static void SetUpTestSuite() {
    tvo_api::SetAxoName("panvera");
    testkit::WriteFile("etc/panvera.conf", "");
  }
};

TEST_F(VirusdieApi, AsksWithTheRequestsPartsInOrder) {
  std::string asked;
  const Service service([&](const Service::Request& request) {
    EXPECT_EQ(request.headers.at("cookie"), "apikey=");
    asked += request.method + " " + request.target + " " + request.body + "\n";
    return Service::Answer{"{}"};
  });
  Json::Value result;
  // The second request gives b before a, but the line below expects a first: parameters go out
  // sorted by name, with the blank as %20 and the ampersand as %26. The parts of the path keep
  // their order. A request with a body goes as POST, the others as GET.
  const VDApiRequestData requests[] = {{.method = "lookup"},
                                       {"sample", {{"b", "2"}, {"a", "x y&z"}}, {"123", "shop.example"}, {}},
                                       {.method = "upload", .post_data = "<?php"}};
  for (const auto& request : requests)
    EXPECT_EQ(virusdie_api::SendVDApiQuery(service.Address() + "/api/", request, result), 0);
  EXPECT_EQ(asked, "GET /api/lookup \nGET /api/sample/123/shop.example?a=x%20y%26z&b=2 \nPOST /api/upload <?php\n");
}

TEST_F(VirusdieApi, TellsAnswersFromErrors) {
  // On success the result is the answer's "result" alone, or null without one. On an error it is
  // the whole answer, since GetErrorMsg needs "message" and "errorinfo" from it: "m" and "i" give
  // "m:i". An error that isn't a number gives code 1.
  const struct {
    const char* answer;
    int status, code;
    const char *result, *words;
  } cases[] = {
      {R"({"error":0,"result":{"id":7}})", 200, 0, R"({"id":7})", ""},
      {R"({"result":[1,2],"more":3})", 200, 0, "[1,2]", ""},
      {R"({"error":0})", 200, 0, "null", ""},
      {"[]", 200, 0, "null", ""},
      {R"({"error":5,"errorinfo":"i","message":"m"})", 200, 5, R"({"error":5,"errorinfo":"i","message":"m"})", "m:i"},
      {R"({"error":"expired","errorinfo":"i"})", 200, 1, R"({"error":"expired","errorinfo":"i"})", "i"},
      {"no JSON", 404, 1, R"("before")", ""}};
  for (const auto& c : cases) {
    const Service service([&](const Service::Request&) { return Service::Answer{c.answer, c.status}; });
    // Set beforehand to show whether the call writes to it. The last case alone, status 404
    // without JSON, leaves "before" in place.
    Json::Value result = "before";
    EXPECT_EQ(virusdie_api::SendVDApiQuery(service.Address() + "/", {.method = "m"}, result), c.code) << c.answer;
    EXPECT_EQ(axo_rpc::JsonText(result), c.result) << c.answer;
    EXPECT_EQ(virusdie_api::GetErrorMsg(result), c.words) << c.answer;
  }
}

TEST_F(VirusdieApi, GivesTheWholeAnswerOfALookUp) {
  const Service service([](const Service::Request& request) {
    return Service::Answer{request.target == "/bad" ? "<html>" : R"({"error":0,"result":[],"domain":"a.example"})"};
  });
  axo_cf::AddParam("VirusdieSiteScanApi", service.Address() + "/");
  Json::Value result;
  EXPECT_EQ(virusdie_api::SendBlacklistQuery({.method = "lookup"}, result), 0);
  // "domain" stands beside "result", so it is there only if the whole answer was handed over.
  EXPECT_EQ(result["domain"], "a.example");
  // What can't be parsed is thrown here, not returned as a code.
  EXPECT_THAT(testkit::Caught([&] { virusdie_api::SendBlacklistQuery({.method = "bad"}, result); }),
              testing::HasSubstr("parseerr"));
}

TEST(VirusdieVersions, CountAsNumbers) {
  // As text 3.1.9 would come after 3.1.10, as numbers 9 is below 10. "3.2" lacks a part and
  // doesn't count as newer than 3.1.0. Nor is there an update where either version is empty.
  const struct {
    const char *available, *installed;
    bool newer;
  } cases[] = {{"3.2.0", "3.1.10", true},   {"3.1.9", "3.1.10", false}, {"4.0.0", "3.9.9", true},
               {"3.1.10", "3.1.10", false}, {"3.2", "3.1.0", false},    {"", "3.1.0", false},
               {"3.1.0", "", false}};
  for (const auto& c : cases)
    EXPECT_EQ(plugin_virusdie::ShouldUpdate(c.available, c.installed), c.newer) << c.available << " " << c.installed;
}

}  // namespace
