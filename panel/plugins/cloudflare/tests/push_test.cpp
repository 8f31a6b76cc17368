/*
 * Checks that changes of DNS records made in the panel reach Cloudflare, and that they aren't lost
 * when it fails or refuses. A map plays the panel's zone, and three small actions change it, send
 * it whole, or delete from it inside a larger request. The tests call them as a user would, wait
 * for the thread that sends records, and compare what the service then holds with the plug-in's
 * tables. The steps of a test build on each other, as the map and the service keep their state
 * between calls.
 */
#include <libaxo/axosession_form.h>

#include "panel.h"

using testing::HasSubstr;
using testing::Not;
using testkit::Caught;

namespace {

using tvo_api::Session;

/// The panel's own zone: its records by their keys, as the form "domain.record.edit" has them.
std::map<std::string, StringMap> zone;

// Plays the panel's list of records: the tests' calls of "domain.record.edit" and
// "domain.record.delete" end in Set and Del, which change the map and know nothing of Cloudflare.
// What arrives there has come by the plug-in.
struct Records : tvo_api::StdListAction {
  Records() : StdListAction("domain.record", axo_access::AccessUser) {}
  void List(Session& ses) const override {
    for (const auto& [key, fields] : zone) {
      ses.NewElem();
      ses.AddChildNode("rkey", key);
      ses.AddChildNode("rtype", fields.at("rtype"));
    }
  }
  // Set and Del take whoever calls, so this check is what turns away a user other than bob. It
  // comes ahead of zone.at, which throws std::out_of_range for a key that isn't there.
  void Get(Session& ses, const std::string& key) const override {
    if (ses.auth.name() != "bob") throw axo_err::Access("domain", "shop.example");
    const auto form = ses.xml.GetRoot().AppendChild("metadata").SetProp("type", "form").AppendChild("form");
    for (const auto& [name, value] : zone.at(key)) {
      form.AppendChild("field").AppendChild("input").SetProp("name", name).SetProp("type", "text");
      ses.NewNode(name, value);
    }
  }
  /// As the panel's own changes do it: with nothing but the new address.
  void Set(Session& ses, const std::string& key) const override {
    // Copied before the erase, as the fields are needed for the new entry. The key is made of name
    // and address, so a new address means a new key: "a.shop.example." is filed under
    // "a.shop.example. A  " with the new address behind it. This fits A records alone.
    auto record = zone.at(key);
    zone.erase(key);
    record["ip"] = ses.Param("ip");
    const std::string changed = record["name"] + " A  " + record["ip"];
    zone[changed] = record;
    ses.NewNode("id", changed);
  }
  void Del(Session&, const std::string& key) const override { zone.erase(key); }
};

struct Push : tvo_api::Action {
  Push() : Action("push", axo_access::AccessUser) {}
  void Execute(Session& ses) const override {
    cloudflare_common::SendAllDomainRecords(ses, tvo_db::GetCache()->Get<cloudflare_db::CFDomain>(ses.Param("elid")));
  }
};

/// A request that deletes a record on its way, as the deletion of a site does, and may fail behind that.
struct Outer : tvo_api::Action {
  Outer() : Action("outer", axo_access::AccessUser) {}
  void Execute(Session& ses) const override {
    // Run before the deletion and only with "fails": should the failure not undo the request as a
    // whole, the site would be found under this other name.
    const std::string site = "UPDATE webdomain SET name='half.example' WHERE name='shop.example'";
    if (ses.Has("fails")) tvo_db::GetCache()->Query(site);
    tvo_api::Submit(ses, "domain.record.delete", {{"plid", "shop.example"}, {"elid", ses.Param("elid")}});
    if (ses.Has("fails")) throw axo_err::Value("fails", "");
  }
};

TVO_MODULE(zones, "tvodb") {
  new Records;
  new Outer;
  new Push;
}

class PushTest : public cloudflaretest::Test {
 protected:
  // The map is global and the tests change it, so it is filled anew for each of them. Cloudflare
  // starts with one of the six records. Of the others, "b" and "srv" are expected to get there by
  // a push, whereas "ns", "odd" with no service in its name, and "foreign" from outside the domain
  // stay behind.
  void SetUp() override {
    Test::SetUp();
    AddZone(tvodbkit::MakeUser("bob", axo_access::User));
    service.Add(Path, R"({"type":"A","name":"a.shop.example","content":"192.0.2.1","ttl":1,"proxied":true})");
    zone = {
        {"a.shop.example. A  192.0.2.1", {{"rtype", "a"}, {"name", "a.shop.example."}, {"ip", "192.0.2.1"}}},
        {"b.shop.example. A  192.0.2.2", {{"rtype", "a"}, {"name", "b"}, {"ip", "192.0.2.2"}}},
        {"ns", {{"rtype", "ns"}, {"name", "ns."}}},
        {"srv",
         {{"rtype", "srv"}, {"name", "_sip._tcp.shop.example."}, {"srvdomain", "sip.example."}, {"port", "5060"}}},
        {"odd", {{"rtype", "srv"}, {"name", "sip.shop.example."}}},
        {"foreign", {{"rtype", "txt"}, {"name", "t.example."}, {"value", "refused"}}},
    };
  }

  /// What Cloudflare has: "NAME CONTENT PROXIED|".
  std::string There() {
    std::string text;
    for (const auto& record : service.lists[Path])
      text += record["name"].asString() + " " + record["content"].asString() + " " +
              axo_rpc::JsonMember(record, "proxied") + "|";
    return text;
  }

  /// Gives the record "a" another address, and returns once Cloudflare has heard of it, or can't be reached.
  static void Move(const std::string& from, const std::string& to) {
    // The key holds the present address, so "from" must be the one the last Move set; Set finds no
    // record otherwise. The thread has to end before the caller looks at There().
    Call("bob", "domain.record.edit", "sok=ok&plid=shop.example&ip=" + to + "&elid=a.shop.example.%20A%20%20" + from);
    axo_thread::GetAutoThreadList().Wait(tvopriv_cloudflare::RecordsThread);
    panelkit::Commit();
  }
  /// As the periodic call does.
  static void Tell() {
    axo_thread::GetAutoThreadList().Wait(tvopriv_cloudflare::RecordsThread);  // one at work is let go on alone
    tvopriv_cloudflare::TellOfRecords();
    axo_thread::GetAutoThreadList().Wait(tvopriv_cloudflare::RecordsThread);
    panelkit::Commit();
  }

  const std::string Path = "zones/z1/dns_records";
};

TEST_F(PushTest, SendsWhatCloudflareTakesAndKeepsItsProtection) {
  Call("bob", "push", "elid=shop.example");
  EXPECT_EQ(There(),
            "a.shop.example 192.0.2.1 true|b.shop.example 192.0.2.2 false|_sip._tcp.shop.example sip.example false|");
}

TEST_F(PushTest, ChangesInThePanelFollow) {
  Call("bob", "cloudflare.records.refresh", "plid=shop.example");
  service.asked.clear();
  // Without "sok" the form is merely opened, and that must not cost a call to Cloudflare.
  Call("bob", "domain.record.edit", "plid=shop.example&elid=a.shop.example.%20A%20%20192.0.2.1");
  EXPECT_EQ(service.asked, "");
  Move("192.0.2.1", "192.0.2.9");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.9 true|");

  const std::string remove = "plid=shop.example&elid=a.shop.example.%20A%20%20192.0.2.9";
  tvodbkit::MakeUser("ann", axo_access::User);
  EXPECT_NE(Caught([&] { Call("ann", "domain.record.delete", remove); }), "");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.9 true|");
  // What stays there stays here too.
  axo_cf::SetParam(cloudflare_common::ApiParam, "http://127.0.0.1:1");
  // With nobody to reach at the address set above, the deletion fails as a whole: the panel keeps
  // the record as long as Cloudflare may have it.
  EXPECT_NE(Caught([&] { Call("bob", "domain.record.delete", remove); }), "");
  EXPECT_TRUE(zone.contains("a.shop.example. A  192.0.2.9"));
  axo_cf::SetParam(cloudflare_common::ApiParam, service.Address());
  // Nothing is lost while Cloudflare is silent, and a record that is deleted meanwhile goes there too.
  service.silent = "PUT";
  Move("192.0.2.9", "192.0.2.10");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.9 true|");
  service.silent = "";
  Move("192.0.2.10", "192.0.2.11");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.11 true|");
  service.silent = "PUT";
  // Back to 9, which is the address in the key that "remove" was written with; the panel has it
  // again while Cloudflare stays at 11.
  Move("192.0.2.11", "192.0.2.9");
  service.silent = "";
  // One that Cloudflare no longer has can go.
  service.lists[Path] = Json::arrayValue;
  Call("bob", "domain.record.delete", remove);
  EXPECT_FALSE(zone.contains("a.shop.example. A  192.0.2.9"));
  EXPECT_EQ(Rows("SELECT rkey FROM cloudflare_domain_record"), "");
}

TEST_F(PushTest, AChangeThatIsRefusedForTheMomentIsSentAgain) {
  Call("bob", "cloudflare.records.refresh", "plid=shop.example");
  service.busy = "PUT";
  Move("192.0.2.1", "192.0.2.10");
  Move("192.0.2.10", "192.0.2.11");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.1 true|");
  service.busy = "";

  // Another customer's key is revoked. His changes wait, and nobody's else.
  const int ann = tvodbkit::MakeUser("ann", axo_access::User);
  // The service lets in the one mail address of its Email constant, and ann is linked with
  // another.
  Link(ann, "ann@mail.example");
  AddSite("ann.example", ann);
  Call("ann", "cloudflare");
  tvo_db::GetCache()->Query("UPDATE cloudflare_domain SET status='active', zone_id='z2' WHERE name='ann.example'");
  tvo_db::GetCache()->ClearCache("cloudflare_domain");
  tvo_db::GetCache()->Query(
      "INSERT INTO cloudflare_record_change (id, webdomain, rkey, former, fields) SELECT 0, id, 'x', 'x', "
      "'plid=ann.example&su=ann&rtype=a&name=x&ip=192.0.2.1&sok=ok' FROM webdomain WHERE name='ann.example'");
  panelkit::Commit();
  // Ann's waiting change is older than this one and can't be delivered. It must neither hold up
  // bob's three nor be dropped: "x" is what remains.
  Move("192.0.2.11", "192.0.2.12");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.12 true|");
  EXPECT_EQ(Rows("SELECT rkey FROM cloudflare_record_change"), "x|");
}

TEST_F(PushTest, ARecordOverWhichCloudflareStumblesHoldsUpTheOthersForADay) {
  Call("bob", "cloudflare.records.refresh", "plid=shop.example");
  service.hard = "192.0.2.66";
  Move("192.0.2.1", "192.0.2.66");
  // This change could be taken by itself, but waits behind the one to 66, on which the service
  // answers 500.
  Move("192.0.2.66", "192.0.2.7");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.1 true|");
  // Makes the waiting changes 90000 seconds older, which is 25 hours and so past the day for which
  // they may hold up others.
  tvo_db::GetCache()->Query("UPDATE cloudflare_record_change SET noted=noted-90000");
  tvo_db::GetCache()->ClearCache("cloudflare_record_change");
  panelkit::Commit();
  service.busy = "GET";  // then it isn't about that record
  // A GET fails with 502 here whatever the record, so even an old change must not be given up: the
  // log stays empty.
  Tell();
  EXPECT_EQ(Rows("SELECT result FROM cloudflare_log"), "");
  service.busy = "";
  Tell();
  EXPECT_EQ(There(), "a.shop.example 192.0.2.7 true|");
  EXPECT_EQ(Rows("SELECT result, details FROM cloudflare_log"),
            "error a.shop.example. A  192.0.2.66: HTTP 500: Internal error|");
}

TEST_F(PushTest, AChangedRecordThatWasDeletedThereIsMadeAnew) {
  Call("bob", "cloudflare.records.refresh", "plid=shop.example");
  service.lists[Path] = Json::arrayValue;
  Move("192.0.2.1", "192.0.2.9");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.9 true|");
  service.lists[Path][0]["id"] = "another";
  // The record is there under an id the plug-in doesn't know. Creating one with the new address
  // would be accepted, since its content differs, and leave two; a single one shows that the old
  // one was found.
  Move("192.0.2.9", "192.0.2.10");
  EXPECT_EQ(There(), "a.shop.example 192.0.2.10 true|");
}

TEST_F(PushTest, ARequestThatDeletesRecordsOnItsWayStaysWhole) {
  Call("bob", "cloudflare.records.refresh", "plid=shop.example");
  const std::string key = "elid=a.shop.example.%20A%20%20192.0.2.1", there = There();
  EXPECT_NE(Caught([&] { Call("bob", "outer", "fails=on&" + key); }), "");
  axo_thread::GetAutoThreadList().Wait(tvopriv_cloudflare::RecordsThread);
  EXPECT_EQ(Rows("SELECT name FROM webdomain") + There(), "shop.example|" + there);

  service.silent = "DELETE";  // nobody waits for it, and it hears of it later
  // The first round runs while DELETE gets no answer, so the record stays there but the request
  // succeeds. The second is answered, and the list must then be empty.
  for (const std::string& expected : {there, std::string()}) {
    // The map isn't rolled back with the database and the deletion takes the entry out, so it is
    // put back for each round.
    zone["a.shop.example. A  192.0.2.1"] = {{"rtype", "a"}};
    Call("bob", "outer", key);
    axo_thread::GetAutoThreadList().Wait(tvopriv_cloudflare::RecordsThread);
    EXPECT_EQ(There(), expected);
    service.silent = "";
  }
  panelkit::Commit();
  EXPECT_EQ(Rows("SELECT id FROM cloudflare_record_change"), "");
}

TEST_F(PushTest, AZoneThatBeginsToBeServedGetsItsRecordsOnce) {
  tvo_db::GetCache()->Query("UPDATE cloudflare_domain SET status='pending', zone_id='', auto_records='off'");
  tvo_db::GetCache()->ClearCache("cloudflare_domain");
  cloudflare_db::SetSettingsValue("partner_name", "Host");
  panelkit::Commit();
  const char* state = "SELECT status, zone_id, auto_records FROM cloudflare_domain";
  auto& there = service.lists["zones"][0];
  there["status"] = "pending";
  Call("bob", "cloudflare.refresh");  // nobody says whose it is
  EXPECT_EQ(Rows(state), "pending  off|");
  // The zone counts as ours once its host is named like "partner_name"; until then its id isn't
  // taken over.
  there["host"]["name"] = "Host";
  Call("bob", "cloudflare.refresh");
  EXPECT_EQ(Rows(state), "pending z1 off|");
  there["status"] = "active";
  service.silent = "PATCH";
  Call("bob", "cloudflare.refresh");
  EXPECT_EQ(Rows(state), "pending z1 on|");
  service.silent = "";
  for (const char* busy : {"GET", "POST"}) {
    service.busy = busy;
    Caught([&] { Call("bob", "cloudflare.refresh"); });
    EXPECT_EQ(Rows(state), "pending z1 on|");
  }
  service.busy = "";
  service.hard = "sip.example";  // one record doesn't keep the zone from being served
  EXPECT_EQ(Rows("SELECT rkey FROM cloudflare_record_change"), "b.shop.example. A  192.0.2.2|");
  Call("bob", "cloudflare.refresh");
  EXPECT_EQ(Rows(state), "pending z1 on|");
  for (const char* expected : {"PATCH", ""}) {
    // Emptied for each round, to tell the refresh that makes the zone active, with its PATCH, from
    // the next one, which must not send it again.
    service.asked.clear();
    Call("bob", "cloudflare.refresh");
    EXPECT_EQ(Rows(state), "active z1 on|");
    EXPECT_THAT(service.asked, *expected ? testing::Matcher<std::string>(HasSubstr(expected))
                                         : testing::Matcher<std::string>(Not(HasSubstr("PATCH"))));
  }
  service.hard = "";
  Tell();
  EXPECT_THAT(There(), testing::AllOf(HasSubstr("b.shop.example 192.0.2.2"), HasSubstr("_sip._tcp.shop.example")));
}

TEST_F(PushTest, NoZoneIsDeletedOrForgottenByARefresh) {
  const char* state = "SELECT status, zone_id FROM cloudflare_domain";
  auto& there = service.lists["zones"];
  there[0]["host"]["name"] = "Another";
  Call("bob", "cloudflare.refresh");
  EXPECT_EQ(Rows(state), "active z1|");
  there[0].removeMember("host");
  Call("bob", "cloudflare.refresh");
  EXPECT_EQ(Rows(state), "active z1|");
  // While it is down nothing is known.
  service.silent = "GET";
  // The empty list can't be seen as long as GET gets no answer, so the zone mustn't be taken for
  // gone.
  there = Json::arrayValue;
  EXPECT_NE(Caught([&] { Call("bob", "cloudflare.refresh"); }), "");
  EXPECT_EQ(Rows(state), "active z1|");
  service.silent = "";
  // Nor is one there for ever that was waiting for its name servers.
  tvo_db::GetCache()->Query("UPDATE cloudflare_domain SET status='pending', zone_id=''");
  tvo_db::GetCache()->ClearCache("cloudflare_domain");
  panelkit::Commit();
  Call("bob", "cloudflare.refresh");
  EXPECT_EQ(Rows(state), "off |");
  EXPECT_THAT(service.asked, Not(HasSubstr("zone_delete")));
  EXPECT_EQ(Call("bob", "cloudflare").GetNodes("//banner").size(), 1u);
}

}  // namespace
