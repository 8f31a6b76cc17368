/*
 * Calls the Cloudflare client functions directly and checks what they leave in the panel's tables,
 * in the lists of the local service and in the text of its requests. The fixture prepares bob with
 * a linked account and the domain shop.example tied to the zone z1, so a test has only to fill
 * `service.lists` or `service.gateway` and call. The cursors `user` and `domain` stand on those
 * rows and go into the calls, which read the key and the zone from them. The last test parses
 * plain names and needs neither database nor service.
 */
#include "panel.h"

using namespace cloudflare_common;
using testing::HasSubstr;
using testkit::Caught;

namespace {

// The cursors are created together with the test object, before SetUp. That works because gtest
// runs SetUpTestSuite, which starts the database, before it builds the first object of the suite.
class Client : public cloudflaretest::Test {
 protected:
  void SetUp() override {
    Test::SetUp();
    const int bob = tvodbkit::MakeUser("bob", axo_access::User);
    AddSite("shop.example", bob);
    AddSite("other.example", bob);
    Link(bob);
    // Opening the list is what brings bob's sites into cloudflare_domain, so it has to follow
    // AddSite and Link and precede the work on `domain`.
    Call("bob", "cloudflare");
    user->FindByOwner(str::Str(bob));
    domain->Assert("shop.example");
    domain->ZoneId = "z1";
    domain->Post();
    panelkit::Commit();
    service.lists["zones/z1/dns_records"] = service.lists["zones/z1/pagerules"] = Json::arrayValue;
  }

  CFUserCur user = tvo_db::GetCache()->Get<cloudflare_db::CFUser>();
  CFDomainCur domain = tvo_db::GetCache()->Get<cloudflare_db::CFDomain>();
  CFRecordCur records = tvo_db::GetCache()->Get<cloudflare_db::CFDomainRecords>();
};

TEST_F(Client, ARecordHasTheKeyOfItsTwinInThePanel) {
  // A key is the name with a final dot, the type, the priority part and the value. A type without
  // a priority leaves that part empty, hence the two blanks after A. Host names as values gain a
  // final dot, addresses and texts do not. The two quoted pieces of the TXT record are joined
  // without their quotes: "v=DMARC1; " and "p=none" give v=DMARC1; p=none.
  const struct {
    const char *record, *key, *info;
  } cases[] = {
      {R"("type":"A","name":"shop.example","content":"192.0.2.1")", "shop.example. A  192.0.2.1", ""},
      {R"("type":"AAAA","name":"*.shop.example","content":"2001:db8::1")", "*.shop.example. AAAA  2001:db8::1", ""},
      {R"("type":"MX","name":"shop.example","content":"mx.shop.example","priority":10)",
       "shop.example. MX 10 mx.shop.example.", "priority=10"},
      {R"("type":"CNAME","name":"k._domainkey.shop.example","content":"k._domainkey.mail.example")",
       "k._domainkey.shop.example. CNAME  k._domainkey.mail.example.", ""},
      {R"("type":"TXT","name":"_dmarc.shop.example","content":"\"v=DMARC1; \" \"p=none\"")",
       "_dmarc.shop.example. TXT  v=DMARC1; p=none", ""},
      {R"("type":"SRV","name":"_sip._tcp.shop.example","content":"5 5060 sip.shop.example","priority":1,
          "data":{"priority":1,"weight":5,"port":5060,"target":"sip.shop.example"})",
       "_sip._tcp.shop.example. SRV 1 5 5060  sip.shop.example.", "priority=1 ; weight=5 ; port=5060"},
  };
  for (const auto& c : cases) {
    // The queries below have no WHERE. A single expected row therefore also shows that the record
    // of the previous case has left the table.
    service.lists["zones/z1/dns_records"] = Json::arrayValue;
    service.Add("zones/z1/dns_records", std::string("{\"ttl\":1,\"proxied\":true,") + c.record + "}");
    GetDnsRecords(user, domain);
    EXPECT_EQ(Rows("SELECT rkey FROM cloudflare_domain_record"), std::string(c.key) + "|");
    EXPECT_EQ(Rows("SELECT info FROM cloudflare_domain_record"), std::string(c.info) + "|");
  }
}

TEST_F(Client, TheTableFollowsAllPagesOfTheList) {
  for (int i = 0; i < 120; ++i)
    service.Add("zones/z1/dns_records", "{\"id\":\"r" + str::Str(i) + "\",\"type\":\"A\",\"name\":\"h" + str::Str(i) +
                                            ".shop.example\",\"content\":\"192.0.2.1\",\"ttl\":300}");
  // The list now has 121 records, but the table takes 120: a record of the type SPF is skipped.
  service.Add("zones/z1/dns_records", R"({"type":"SPF","name":"shop.example","content":"\"v=spf1\""})");
  GetDnsRecords(user, domain);
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM cloudflare_domain_record"), "120|");
  const std::string row = Rows("SELECT id FROM cloudflare_domain_record WHERE record_id='r119'");

  // This row belongs to bob's other domain and is stored without asking the service. The second
  // reading drops the rows that are missing from the list of shop.example, and it must not touch
  // this one.
  auto elsewhere = tvo_db::GetCache()->Get<cloudflare_db::CFDomain>("other.example");
  auto record = axo_rpc::ParseJson(R"({"id":"r0x","type":"A","name":"other.example","content":"192.0.2.2"})");
  ParseDnsRecord(elsewhere, tvo_db::GetCache()->Get<cloudflare_db::CFDomainRecords>(), record, "");
  // The records were added in order from r0, so index 119 is r119. It keeps its record_id and gets
  // a new address, which must update the existing row: the row's own id is compared with the one
  // noted before.
  Json::Value last = service.lists["zones/z1/dns_records"][119];
  last["content"] = "192.0.2.9";
  service.lists["zones/z1/dns_records"] = Json::arrayValue;
  service.lists["zones/z1/dns_records"].append(last);
  GetDnsRecords(user, domain);
  EXPECT_EQ(Rows("SELECT id FROM cloudflare_domain_record WHERE value='192.0.2.9'"), row);
  // The order is that of strings, so r0x comes before r119.
  EXPECT_EQ(Rows("SELECT record_id FROM cloudflare_domain_record ORDER BY record_id"), "r0x|r119|");
}

TEST_F(Client, ChangesOneRecord) {
  const std::string body = R"({"type":"A","name":"shop.example.","content":"192.0.2.1","proxied":true})";
  // The caller names the domain and the account of the new row; RecordId and Proxied are filled by
  // the command from the answer.
  records->New();
  records->WebDomain = domain->WebDomain;
  records->Account = domain->Account;
  DnsRecordsCommand(user, domain, records, "create", body);
  EXPECT_EQ(records->RecordId, "id1");
  EXPECT_TRUE(records->Proxied);
  try {
    DnsRecordsCommand(user, domain, records, "create", body);
    ADD_FAILURE() << "an identical record";
  } catch (const axo_err::Error& error) {
    EXPECT_EQ(error.type() + " " + error.object() + ": " + error.value(),
              "cloudflare dns_records: An identical record already exists.");
  }
  // The refused creation must have left RecordId as it was, since the path of this PUT ends in
  // id1.
  DnsRecordsCommand(user, domain, records, "update", R"({"proxied":false})");
  EXPECT_FALSE(records->Proxied);
  EXPECT_THAT(service.asked, HasSubstr("PUT /client/v4/zones/z1/dns_records/id1 {\"proxied\":false}"));
  DnsRecordsCommand(user, domain, records, "delete", "");
  DnsRecordsCommand(user, domain, records, "delete", "");  // somebody else was faster
  EXPECT_TRUE(service.lists["zones/z1/dns_records"].empty());
}

TEST_F(Client, SaysWhatCloudflareSays) {
  // Chained messages follow their error after a colon, and errors and messages are joined by
  // semicolons: A with the chain B and G, then D, then the message E give "A: B, G; D; E". An
  // error with no text of its own leaves only its chain. An answer without `success`, or one that
  // is no object, still throws, with an empty text. "none" stands for no throw: `success` decides,
  // even if errors are listed.
  const struct {
    const char *answer, *error;
  } cases[] = {
      {R"({"success":false,"errors":[{"message":"A","error_chain":[{"message":"B"},{"message":"G"}]},{"message":"D"}],
          "messages":[{"message":"E"}]})",
       "A: B, G; D; E"},
      {R"({"success":false,"errors":[{"message":"","error_chain":[{"message":"B"}]}]})", "B"},
      {R"({"errors":[],"messages":null})", ""},
      {R"([1])", ""},
      {R"({"success":true,"errors":[{"message":"A"}]})", "none"},
  };
  for (const auto& c : cases) {
    std::string error = "none";
    try {
      ThrowErrorOnResponse(axo_rpc::ParseJson(c.answer), "zone");
    } catch (const axo_err::Error& e) {
      error = e.value();
    }
    EXPECT_EQ(error, c.error) << c.answer;
  }
  // A page of HTML, an empty text and 5000 open brackets have to end in the same ordinary error.
  // The last would take a recursive parser 5000 levels deep.
  Json::Value value;
  for (const std::string& text : {std::string("<html>"), std::string(), std::string(5000, '[')})
    EXPECT_EQ(Caught([&] { ParseJsonWithThrow(value, text); }), "cloudflare json");
  // The key is changed only in the cursor, without Post, and the call uses it from there. A
  // refused key is reported with the type rpc, unlike the errors above.
  user->UserApiKey = "revoked";
  EXPECT_EQ(Caught([&] { GetDnsRecords(user, domain); }), "rpc cloudflare");
}

TEST_F(Client, ReadsZonesPageByPage) {
  for (int i = 0; i < 101; ++i) service.Add("zones", "{}");
  Json::Value zones;
  GetZoneList(user, zones);
  EXPECT_EQ(zones["result"].size(), 101u);
  // The service notes one line for each request, so the 101 zones are expected to take three.
  EXPECT_EQ(str::Split<StringVector>(str::Trim(service.asked), "\n").size(), 3u);
  // They fill the memory together, however small each page is.
  std::string zeros;
  // Each array has 600,001 numbers in about 1.2 MB of text. They sit in the first and in the last
  // zone, so the limit has to count what the pages hold together.
  for (int i = 0; i < 600'000; ++i) zeros += "0,";
  for (const int place : {0, 100}) service.lists["zones"][place]["x"] = axo_rpc::ParseJson("[" + zeros + "0]");
  EXPECT_EQ(Caught([&] { GetZoneList(user, zones); }), "cloudflare zone");

  // The text is two JSON documents in a row, and the zone comes from the second, as the first has
  // an empty result. The name servers are kept sorted, so the first of "b" and "a" is "a": z,
  // a.example, a and #x make "za.examplea#x".
  ZoneData zone;
  EXPECT_TRUE(ParseCFZoneResponse(
      R"({"result":[]}{"result":[{"id":"z","name":"a.example","name_servers":["b","a"],"permissions":["#x"]}]})",
      zone));
  EXPECT_EQ(zone.id + zone.name + *zone.name_servers.begin() + zone.permissions[0], "za.examplea#x");
  EXPECT_FALSE(ParseCFZoneResponse("<html>", zone));
}

TEST_F(Client, MirrorsPageRules) {
  using cloudflare_db::GetFirstPageRulePriority;
  // Without rules the first free priority is 1. Once the rules 5 and 1 are mirrored it is 6, one
  // above the highest.
  EXPECT_EQ(GetFirstPageRulePriority(domain), 1);
  service.Add("zones/z1/pagerules", R"({"id":"p5","status":"active","priority":5,"targets":[{"target":"host"},
      {"target":"url","constraint":{"operator":"matches","value":"*bücher.example/a_b/*"}}]})");
  // A rule without targets is mirrored too, although it has no address to show.
  service.Add("zones/z1/pagerules", R"({"id":"p1","status":"disabled","priority":1,"targets":[]})");
  GetPageRules(user, domain);
  EXPECT_EQ(Rows("SELECT page_id, priority, status FROM cloudflare_page_rule ORDER BY page_id"),
            "p1 1 disabled|p5 5 active|");
  EXPECT_EQ(GetFirstPageRulePriority(domain), 6);

  const auto rule = tvo_db::GetCache()->Get<cloudflare_db::CFPageRules>();
  ASSERT_TRUE(rule->FindByPageId("p5"));
  // The rule is found again by its stored address, with the stars, the underscore and the letter
  // outside ASCII, and its own priority comes back.
  EXPECT_EQ(cloudflare_db::GetAfterPageRulePriority(rule->Url), 5);
  Json::Value info;
  PageRulesCommand(user, domain, rule, "info", info);
  EXPECT_EQ(info["result"]["priority"], 5);
  // The deletion must reach the mirror as well: the row of p5 goes without another GetPageRules.
  PageRulesCommand(user, domain, rule, "delete", std::string());
  EXPECT_EQ(Rows("SELECT page_id FROM cloudflare_page_rule"), "p1|");
}

TEST_F(Client, ReadsAndWritesSettings) {
  // The values come as a string, a number, a flat object and a nested one. The unknown id "new"
  // must be passed over without an error.
  for (const char* item :
       {R"({"id":"ssl","value":"full"})", R"({"id":"challenge_ttl","value":1800})", R"({"id":"new","value":{}})",
        R"({"id":"minify","value":{"css":"on","html":"off"}})",
        R"({"id":"mobile_redirect","value":{"status":"on","mobile_subdomain":null,"strip_uri":true}})",
        R"({"id":"security_header","value":{"strict_transport_security":{"enabled":true,"max_age":60}}})"})
    service.Add("zones/z1/settings", item);
  ZoneSettings settings;
  GetZoneSettings(user, domain, settings);
  // ipv6 is not in the list and stays empty, which leaves "full" and "1800". In the maps below
  // null becomes an empty string and true becomes "true"; a missing nosniff stays false.
  EXPECT_EQ(settings.ssl + str::Str(settings.challenge_ttl) + settings.ipv6, "full1800");
  EXPECT_EQ(settings.minify, (StringMap{{"css", "on"}, {"html", "off"}}));
  EXPECT_EQ(settings.mobile_redirect, (StringMap{{"status", "on"}, {"mobile_subdomain", ""}, {"strip_uri", "true"}}));
  EXPECT_TRUE(settings.hsts_enabled && settings.hsts_max_age == 60 && !settings.hsts_nosniff);
  SetZoneSettings(user, domain, R"({"items":[]})");
  EXPECT_THAT(service.asked, HasSubstr("PATCH /client/v4/zones/z1/settings {\"items\":[]}"));
}

TEST_F(Client, AsksTheGatewayForZones) {
  domain->Aliases = "a.shop.example b.shop.example";
  domain->Cname = "origin.shop.example";
  std::stringstream reply;
  ZoneSet(user, domain, reply);
  // The names and values of the form are escaped down to the dot and the underscore. The aliases,
  // kept with blanks between them, are sent with commas, which appear as %2C.
  EXPECT_THAT(service.asked, HasSubstr("host_key=partner-key&act=zone%5Fset&resolve%5Fto=origin%2Eshop%2Eexample&"
                                       "subdomains=a%2Eshop%2Eexample%2Cb%2Eshop%2Eexample&user%5Fkey=&zone%5Fname="));
  StringMap answer;
  // The answer is flattened into one map, where the nested `act` stands beside `result`.
  ParseCFResponse(reply.str(), answer);
  EXPECT_EQ(answer["act"] + " " + answer["result"], "zone_set success");
  EXPECT_THAT(answer["forward_tos"], HasSubstr("www.shop.com.cdn"));

  // DeleteZone reports a refusal or an unreadable answer by returning false, not by throwing, and
  // logs each of the three attempts. The HTML answer yields neither event, result nor details, so
  // its row is three blanks and the domain.
  EXPECT_TRUE(DeleteZone(user, domain));
  service.gateway = R"({"request":{"act":"zone_delete"},"result":"error","msg":"No such zone"})";
  EXPECT_FALSE(DeleteZone(user, domain));
  service.gateway = "<html>";
  EXPECT_FALSE(DeleteZone(user, domain));
  EXPECT_EQ(Rows("SELECT cf_event, result, details, webdomain FROM cloudflare_log ORDER BY id"),
            "zone_delete success  shop.example|zone_delete error No such zone shop.example|   shop.example|");
}

// Both labels need their underscore and keep it in the output. As the second label _tcp is
// accepted and _sctp is not. After a refusal the two outputs must not hold the pair "_sip_tcp".
TEST(ServiceNames, AreTheFirstTwoLabels) {
  const struct {
    const char* name;
    bool good;
  } cases[] = {{"_sip._tcp.a.example", true}, {"sip._tcp.a", false}, {"_sip._sctp.a", false}, {"", false}};
  for (const auto& c : cases) {
    std::string service, proto;
    EXPECT_EQ(ParseSRVRecordName(c.name, service, proto), c.good) << c.name;
    EXPECT_EQ(service + proto == "_sip_tcp", c.good) << c.name;
  }
}

}  // namespace
