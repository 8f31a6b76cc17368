/*
 * Checks what the pages for records, page rules, firewall, settings, cache and set-up send to
 * Cloudflare and what they keep here. A test calls functions of the panel as bob, then looks at
 * the service's notes of the calls, often at the last body alone, and at the plug-in's tables.
 * Several tests have the service refuse or give a bad answer, and then expect the state from
 * before.
 */
#include <dns/dns.h>

#include "panel.h"

using testing::HasSubstr;
using testing::Not;
using testkit::Caught;

namespace {

/// The core remembers what a form has shown.
struct Shown : tvo_api::Event {
  Shown() : Event("cloudflare.zone_settings", "shown", Before, "") {}
  // Sets the old values before the page runs, so it can tell what was changed: a request with
  // ssl=full changes nothing, one with ipv6=on does.
  void BeforeExecute(tvo_api::Session& ses) const override {
    for (const auto& [name, value] : StringMap{{"ssl", "full"}, {"ipv6", "off"}, {"auto_records", "on"}})
      ses.SetIParam("oldvalue_" + name, value);
  }
};

TVO_MODULE(shown, "cloudflare") {
  new Shown;
}

/// What a user changes of a zone on its pages.
class ZonePages : public cloudflaretest::Test {
 protected:
  void SetUp() override {
    Test::SetUp();
    bob = tvodbkit::MakeUser("bob", axo_access::User);
    AddZone(bob);
    service.asked.clear();
  }

  /// The body of the last call.
  std::string Sent() const {
    // Cuts the last newline off, then takes what follows the one before it. With no calls at all
    // size() - 1 wraps round to the largest number, substr gives the empty text, and so does the
    // function.
    const std::string line = str::CRGetWord(service.asked.substr(0, service.asked.size() - 1), '\n');
    const auto body = line.find('{');
    return body == std::string::npos ? "" : line.substr(body);
  }

  int bob;
};

TEST_F(ZonePages, RecordsAreSentAsCloudflareTakesThem) {
  const struct {
    const char *form, *key, *sent;
  } cases[] = {
      {"rtype=a&name=blog&ip=192.0.2.1&proxied=on", "blog.shop.example. A  192.0.2.1", R"("proxied":true)"},
      {"rtype=txt&name=&value=x&proxied=on", "shop.example. TXT  x", R"("proxied":false)"},
      {"rtype=mx&name=&domain=mail&priority=10", "shop.example. MX 10 mail.shop.example.", R"("priority":10)"},
      {"rtype=srv&service=sip&proto=_tcp&srvdomain=a.example.&priority=1&weight=2&port=3",
       "_sip._tcp.shop.example. SRV 1 2 3  a.example.",
       R"("data":{"port":3,"priority":1,"target":"a.example.","weight":2})"},
  };
  const std::string edit = "sok=ok&plid=shop.example&ttl=300&";
  // Each record is sent, must be kept under its key with the id Cloudflare gave it, and is opened
  // again to see its ttl. The keys show what is filled in: an empty name becomes the domain,
  // "mail" becomes "mail.shop.example.". The TXT record goes out unproxied although proxied=on is
  // asked for, as the service refuses it otherwise.
  for (const auto& c : cases) {
    Call("bob", "cloudflare.records.edit", edit + c.form);
    EXPECT_THAT(Sent(), HasSubstr(c.sent));
    EXPECT_EQ(Rows(tvo_db::Sql("SELECT COUNT(*) FROM cloudflare_domain_record WHERE rkey=? AND record_id<>''",
                               std::string(c.key))),
              "1|")
        << Rows("SELECT rkey FROM cloudflare_domain_record");
    const auto form = Call("bob", "cloudflare.records.edit", "plid=shop.example&elid=" + str::url::Encode(c.key));
    EXPECT_EQ(form.GetRoot().Text("ttl"), "300");
  }
  // Only the address is given; name, ttl and proxied have to come from the record as it was.
  Call("bob", "cloudflare.records.edit",
       "sok=ok&plid=shop.example&ip=192.0.2.5&elid=" + str::url::Encode(cases[0].key));
  EXPECT_THAT(Sent(), testing::AllOf(HasSubstr(R"("name":"blog.shop.example.")"), HasSubstr(R"("ttl":300)"),
                                     HasSubstr(R"("content":"192.0.2.5")"), HasSubstr(cases[0].sent)));
  EXPECT_EQ(Caught([&] { Call("bob", "cloudflare.records.edit", edit + "rtype=a&name=other.example.&ip=192.0.2.1"); }),
            "cloudflare subdomain");
  // Records that would lead names the panel depends on somewhere else. The last one doesn't name
  // such a host itself: with "far" handed to other name servers, box.far below it would go too.
  const std::pair<std::string, std::string> panels[] = {{"rtype=a&name=panel&ip=192.0.2.66", "dns own_name"},
                                                        {"rtype=txt&name=@&value=any", "dns own_domain"},
                                                        {"rtype=a&name=box.far&ip=192.0.2.66", "dns login_host"},
                                                        {"rtype=ns&name=far&domain=ns.evil.", "dns login_host"}};
  tvo_dns::KeepWaysTo([] { return StringSet{"box.far.shop.example"}; }, {});  // as of the backups' storage
  for (const auto& [record, refusal] : panels) {
    axo_cf::SetParam("ServerNameParam", "panel.shop.example");  // the refusal takes it back
    EXPECT_EQ(Caught([&] { Call("bob", "cloudflare.records.edit", edit + record); }), refusal);
  }
  tvodbkit::MakeUser("eve", axo_access::User);
  Link(tvo_db::UserByName("eve")->Id, "eve@mail.example");
  // Eve has a linked account of her own but not the domain, so she sees no records. Bob sees the
  // four from the cases, which shows that the refused ones left nothing behind.
  EXPECT_EQ(Call("eve", "cloudflare.records", "elid=shop.example").GetNodes("/doc/elem").size(), 0u);
  EXPECT_EQ(Call("bob", "cloudflare.records", "elid=shop.example").GetNodes("/doc/elem").size(), 4u);
}

TEST_F(ZonePages, APageRuleIsSwitchedOffWithoutLosingWhatItDoes) {
  const std::string edit = "sok=ok&plid=shop.example&url=shop.example/a&";
  EXPECT_EQ(Caught([&] {
              Call("bob", "cloudflare.pages.edit",
                   "sok=ok&plid=shop.example&always_use_https=on&url=https://shop.example");
            }),
            "cloudflare https");
  EXPECT_EQ(service.asked, "");
  // A value of "*" stands for no choice: ssl is missing from the actions. The entries of "disable"
  // turn into actions without a value.
  Call("bob", "cloudflare.pages.edit",
       edit + "out=xml&ssl=*&cache_level=bypass&browser_cache_ttl=7200&disable=disable_security,disable_apps");
  EXPECT_THAT(
      service.asked,
      HasSubstr(R"("actions":[{"id":"disable_security"},{"id":"disable_apps"},{"id":"browser_cache_ttl","value":7200},)"
                R"({"id":"cache_level","value":"bypass"}])"));
  service.asked.clear();
  Call("bob", "cloudflare.pages.suspend", "plid=shop.example&elid=shop.example/a");
  EXPECT_THAT(service.asked, HasSubstr(" {\"status\":\"disabled\"}\n"));
  const auto form = Call("bob", "cloudflare.pages.edit", "plid=shop.example&elid=shop.example/a");
  EXPECT_EQ(form.GetRoot().Text("status") + form.GetRoot().Text("browser_cache_ttl"), "disabled7200");
  // The form doesn't know all that Cloudflare can do.
  service.lists["zones/z1/pagerules"][0]["actions"].append(
      axo_rpc::ParseJson(R"({"id":"rocket_loader","value":"on"})"));
  // The request gives neither cache_level nor rocket_loader, and both must be in what is sent: the
  // first from the rule as it was, the second added at Cloudflare alone.
  Call("bob", "cloudflare.pages.edit", edit + "elid=shop.example/a&ssl=full&status=active");
  EXPECT_THAT(service.asked, HasSubstr(R"({"id":"cache_level","value":"bypass"},{"id":"ssl","value":"full"},)"
                                       R"({"id":"rocket_loader","value":"on"}])"));
  Call("bob", "cloudflare.pages.delete", "plid=shop.example&elid=shop.example/a");
  EXPECT_EQ(Rows("SELECT url FROM cloudflare_page_rule"), "");
}

TEST_F(ZonePages, ABlockedVisitorStaysBlockedWhenAChangeFails) {
  const std::string rules = "SELECT target, value, mode, note FROM cloudflare_firewall_rule";
  Call("bob", "cloudflare.firewall.edit",
       "sok=ok&plid=shop.example&target=ip/ip_range&value_ip=2001:db8::1&mode=block&note=spam");
  // The page has one choice for addresses of both kinds; this one with colons is kept as "ip6",
  // and the service turns down an "ip" that has them.
  EXPECT_EQ(Rows(rules), "ip6 2001:db8::1 block spam|");
  const auto edit = [&](const std::string& change) {
    Call("bob", "cloudflare.firewall.edit",
         "sok=ok&plid=shop.example&elid=" + str::CGetWord(Rows("SELECT rule_id FROM cloudflare_firewall_rule"), '|') +
             change);
  };
  service.refused = "whitelist";
  // Creating a whitelist rule is refused, yet the block must still be there afterwards. The second
  // round shows that the first has left a rule on which a change can be tried again.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Caught([&] { edit("&mode=whitelist"); }), "cloudflare firewall/access_rules/rules");
    const auto& there = service.lists["zones/z1/firewall/access_rules/rules"];
    ASSERT_EQ(there.size(), 1u);
    EXPECT_EQ(there[0]["mode"], "block");
  }
  edit("&mode=challenge&note=");
  EXPECT_EQ(Rows(rules), "ip6 2001:db8::1 challenge |");
}

TEST_F(ZonePages, OnlyChangedSettingsAreSent) {
  const std::string shown = "sok=ok&elid=shop.example&out=xml&auto_records=on&ssl=full";
  Call("bob", "cloudflare.zone_settings", shown);
  EXPECT_EQ(service.asked, "");
  Call("bob", "cloudflare.zone_settings",
       shown + "&ipv6=on&challenge_ttl=1800&sh_enabled=on&sh_max_age=60&security_level=*");
  // Three: ipv6, challenge_ttl, and the security header, into which sh_enabled and sh_max_age go
  // together. The unchanged ssl and auto_records and the "*" are left out.
  EXPECT_EQ(axo_rpc::ParseJson(Sent())["items"].size(), 3u) << Sent();
  EXPECT_THAT(
      Sent(),
      HasSubstr(R"({"id":"security_header","value":{"strict_transport_security":{"enabled":true,"max_age":60}}})"));
  const auto form = Call("bob", "cloudflare.zone_settings", "elid=shop.example");
  EXPECT_FALSE(form.GetNode("/doc/server_side_exclude"));
  EXPECT_EQ(form.GetRoot().Text("auto_records"), "on");
}

TEST_F(ZonePages, ADomainIsSetUpAndTakenOff) {
  const char* state = "SELECT status, type, zone_id FROM cloudflare_domain";
  service.gateway = R"({"request":{"act":"zone_delete"},"result":"error","msg":"no"})";
  Call("bob", "cloudflare.delete", "elid=shop.example");
  EXPECT_EQ(Rows(state), "active full z1|");
  service.gateway.clear();
  Call("bob", "cloudflare.delete", "elid=shop.example");
  EXPECT_EQ(Rows(state), "off  |");
  service.gateway = "<html>gone</html>";
  Call("bob", "cloudflare.add_domain", "sok=ok&name=shop.example&type=full");
  EXPECT_EQ(Rows(state), "off  |");
  service.gateway.clear();
  Call("bob", "cloudflare.add_domain", "sok=ok&name=shop.example&type=full");
  EXPECT_EQ(Rows(state), "pending full |");
  EXPECT_EQ(Call("bob", "cloudflare.log", "elid=shop.example").GetNodes("/doc/elem").size(), 5u);
}

TEST_F(ZonePages, TheCacheIsEmptiedAndVisitsAreCounted) {
  // Makes the path known to the service, which would answer 404 without it.
  service.lists["zones/z1/purge_cache"] = Json::arrayValue;
  Call("bob", "cloudflare.clear_cache", "elid=shop.example");
  EXPECT_THAT(service.asked, HasSubstr("DELETE /client/v4/zones/z1/purge_cache {\"purge_everything\":true}"));
  service.asked.clear();
  EXPECT_EQ(Call("bob", "cloudflare.stat", "elid=shop.example").GetNodes("/doc/slist[@name='period']/msg").size(), 3u);
  EXPECT_EQ(service.asked, "");
  // Cloudflare has withdrawn the figures.
  EXPECT_EQ(Caught([] { Call("bob", "cloudflare.stat", "elid=shop.example&get_stat=on&period=-1440"); }),
            "cloudflare analytics/dashboard");
  // No list for this path exists, so the service answers 404, but the call has to have gone out,
  // with the minus sign encoded as %2D.
  EXPECT_THAT(service.asked, HasSubstr("/z1/analytics/dashboard?since=%2D1440"));
}

}  // namespace
