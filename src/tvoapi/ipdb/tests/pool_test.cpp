/*
 * Drives the address pool of a running panel by calling its functions, and compares the replies
 * with the rows in the panel's own database. Pool covers the local pool: ranges, reservations,
 * users, an import and the form in the browser. Remote adds a small HTTP service that plays
 * Numarel, notes the questions it gets and can be told to refuse or to give odd answers. Its notes
 * and settings are static and shared by the tests of that suite, so a test that sets a refusal or
 * an answer clears it again, and the numbers given out go on from one test to the next.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>

#include "kit/browser.h"
#include "kit/panel.h"
#include "kit/service.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class Pool : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({})) return;
    AddModule("pooluser");
    // The panel has to start anew to come up with the module just added.
    Restart();
  }

  // Reads the database past the panel. As the panel may be writing at that moment, sqlite3 waits
  // up to 20 seconds for the lock. Columns come separated by "|", one row to a line.
  static std::string Sql(const std::string& query) {
    return InPanel("sqlite3 -cmd '.timeout 20000' etc/panvera_ipdb.db " + testkit::Quote(query)).text;
  }
  // The addresses of a range that have a domain, as lines of "address|domain". Rows with an empty
  // domain are left out, and the order is that of text, not of numbers.
  static std::string Taken(const std::string& range) {
    return Sql("SELECT ips.name, domain FROM ips JOIN ranges ON ranges.id=ranges WHERE domain!='' AND ranges.name='" +
               range + "' ORDER BY ips.name");
  }
  // Asks for XML because the tests look for parts of the error such as type="exists".
  static std::string Refusal(const std::string& request) { return Call("-o xml " + request).text; }
};

TEST_F(Pool, ARangeReservesWhatIsNoHost) {
  const std::string in = ".internal.invalid.\n";
  const struct {
    std::string range, more, mask, reserved;
  } cases[] = {
      {"10.0.0.0/24", "", "255.255.255.0", "10.0.0.0|subnet" + in + "10.0.0.255|broadcast" + in},
      {"10.0.0.10-10.0.0.20", "", "255.255.255.0", ""},
      {"10.0.0.0-10.0.1.255", "", "255.255.254.0",
       "10.0.0.0|subnet" + in + "10.0.0.255|broadcast" + in + "10.0.1.0|subnet" + in + "10.0.1.255|broadcast" + in},
      {"10.0.0.0/31", "", "255.255.255.254", ""},
      {"10.0.0.1-10.0.0.9", "netmask=255.255.0.0 gateway=10.0.0.1", "255.255.0.0", "10.0.0.1|gw" + in},
      {"2001:db8:5::/48", "", "48", ""},
  };
  for (const auto& c : cases) {
    Must("ipdb.edit sok=ok range=" + c.range + " " + c.more);
    // There is no condition in the query, as each case deletes its range again and only one is
    // there at a time.
    EXPECT_EQ(Sql("SELECT netmask FROM ranges"), c.mask + "\n") << c.range;
    EXPECT_EQ(Taken(c.range), c.reserved) << c.range;
    Must("ipdb.delete elid=" + c.range);
  }
  // A range of 16,777,216 addresses must not get a row for each: 613 are stored in all. They go
  // when the range is deleted.
  Must("ipdb.edit sok=ok range=10.0.0.0/8");
  EXPECT_EQ(Sql("SELECT type, count(*) FROM ips GROUP BY type"), "off|100\non|513\n");
  Must("ipdb.delete elid=10.0.0.0/8");
  EXPECT_EQ(Sql("SELECT count(*) FROM ips"), "0\n");
}

TEST_F(Pool, AddressesInUseStayWhateverHappensToTheirRange) {
  const std::string range = "10.1.0.0-10.1.0.9", edit = "ipdb.edit sok=ok elid=" + range;
  Must("ipdb.edit sok=ok range=10.1.0.1-10.1.0.9 type=dns family=10");
  EXPECT_THAT(Must("pool take=2"), HasSubstr("got: 10.1.0.1 10.1.0.2"));
  // A range with addresses in use may grow, and they stay in it. Shrinking it so that one falls
  // out is among the refusals below.
  Must("ipdb.edit sok=ok elid=10.1.0.1-10.1.0.9 range=" + range);
  const std::string before = Taken(range), addr = "ipdb.addr.edit sok=ok plid=" + range;
  const std::pair<std::string, std::string> refused[] = {
      {"ipdb.edit sok=ok range=10.1.0.9-10.1.0.12", "intersection"},
      {"ipdb.edit sok=ok range=10.0.0.0/8", "intersection"},
      {"ipdb.edit sok=ok range=10.2.0.0/x", "type=\"value\""},
      {"ipdb.edit sok=ok range=10.2.0.0/23 netmask=255.255.255.0 gateway=10.2.0.1", "badnetmask"},
      {"ipdb.edit sok=ok range=10.2.0.0/24 netmask=255.255.255.0 gateway=10.2.0.255", "badgateway"},
      {edit + " range=10.1.0.2-10.1.0.9", "notemptyrange"},
      {edit + " range=2001:db8:7::/64", "otherfamily"},
      {edit + " range=" + range + " netmask=255.255.255.0 gateway=10.1.0.1", "type=\"exists\""},
      {"ipdb.delete elid=" + range, "notemptyrange"},
      {addr + " ip=10.1.0.1 domain=mine", "type=\"exists\""},
      {addr + " ip=10.1.0.10 domain=mine", "ipnotfromrange"},
      {addr + " elid=10.1.0.1 domain=", "<error"},
  };
  for (const auto& [request, error] : refused) EXPECT_THAT(Refusal(request), HasSubstr(error)) << request;
  // The call succeeds but frees nothing, because the address was taken by a service and not
  // reserved by hand.
  Must("ipdb.addr.delete elid=10.1.0.1");
  EXPECT_EQ(Taken(range), before);

  // The gateway takes its reservation along.
  Must("ipdb_set_gateway sok=ok elid=10.1.0.1 netmask=255.255.255.0 gateway=10.1.0.3");
  Must("ipdb_set_gateway sok=ok elid=10.1.0.1 netmask=255.255.255.0 gateway=10.1.0.4");
  Must(addr + " ip=10.1.0.5 domain=router.example");
  EXPECT_THAT(Must("pool take=2"), HasSubstr("got: 10.1.0.3 10.1.0.6"));
  // A reservation made by hand can be deleted, unlike the address above, and is the next to be
  // given out.
  Must("ipdb.addr.delete elid=10.1.0.5");
  EXPECT_THAT(Must("pool take=1"), HasSubstr("got: 10.1.0.5"));
}

TEST_F(Pool, ReservationsFollowTheInternalDomain) {
  const std::string range = "2001:db8:9::/64", reserve = "ipdb.addr.edit sok=ok plid=" + range;
  // In an SQL pattern "_" matches any character, so "a_b.example" would match "axb.example" as
  // well. Only the gateway may follow the new domain at the end; the reservation under
  // my.axb.example. has to stay.
  Must("ipdb.settings sok=ok specdomain=a_b.example");
  Must("ipdb.edit sok=ok range=2001:DB8:9:0::/64 netmask=64 gateway=2001:DB8:9::1");
  Must(reserve + " ip=2001:DB8:9:0::2 domain=my.axb.example.");
  // The same address in another spelling. It counts as taken, since addresses are stored in their
  // short, lower-case form.
  EXPECT_EQ(Call(reserve + " ip=2001:db8:9::2 domain=twice").code, 1);
  Must("ipdb.settings sok=ok specdomain=lan.example");
  EXPECT_EQ(Taken(range), "2001:db8:9::1|gw.lan.example.\n2001:db8:9::2|my.axb.example.\n");
}

TEST_F(Pool, AUserReachesOnlyHisOwnAddresses) {
  AddUser("ann");
  AddUser("bob");
  // The id without the newline that sqlite3 prints, so that it can be put into a request.
  const auto id = [](const std::string& name) {
    return InPanel("sqlite3 etc/panvera.db \"SELECT id FROM users WHERE name='" + name + "'\" | tr -d '\\n'").text;
  };
  Must("ipdb.edit sok=ok range=10.3.0.1-10.3.0.3");
  EXPECT_THAT(Must("-o xml userip.edit"), HasSubstr(">10.3.0.1-10.3.0.3</val>"));
  const std::string add =
      "userip.edit sok=ok iptype=alias family=10.3.0.1-10.3.0.3 domain=ann.example plid=" + id("ann");
  // A user can't add an address, not even to himself; the same request without "su" goes through.
  EXPECT_EQ(Call(add + " su=ann").code, 1);
  EXPECT_THAT(Must(add), HasSubstr("ip: 10.3.0.1"));
  const std::string row = " elid=" + InPanel("sqlite3 etc/panvera.db 'SELECT id FROM ip' | tr -d '\\n'").text;
  EXPECT_THAT(Must("userip su=ann elid=" + id("ann")), HasSubstr("10.3.0.1"));
  EXPECT_THAT(Call("userip su=bob elid=" + id("ann")).text, Not(HasSubstr("10.3.0.1")));
  EXPECT_EQ(Call("userip.edit sok=ok domain=bob.example su=bob" + row).code, 1);
  Must("userip.edit sok=ok domain=new.example ip=10.3.0.2 su=ann" + row);
  EXPECT_EQ(Taken("10.3.0.1-10.3.0.3"), "10.3.0.1|new.example\n");
  // The row is Ann's and the user named is Bob, so they don't belong together and nothing may be
  // deleted.
  EXPECT_EQ(Call("userip.delete plid=" + id("bob") + row).code, 1);
  Must("userip.delete plid=" + id("ann") + row);
  EXPECT_EQ(Taken("10.3.0.1-10.3.0.3"), "");
}

TEST_F(Pool, AnImportPassesOverWhatDoesNotFit) {
  Must("ipdb.edit sok=ok range=10.4.0.0/30");
  // Of the three lines one lies in a range that exists, one is no address and one is new. The last
  // has no newline at its end and must be read all the same.
  InPanel(
      "mkdir -p /usr/local/panvera/etc; printf '10.4.0.1\\nwords\\n10.4.1.1' >/usr/local/panvera/etc/zonabel.iplist");
  Must("pool import=10.4.2.1");
  EXPECT_EQ(Sql("SELECT name FROM ranges WHERE type='dns' ORDER BY name"), "10.4.1.1\n10.4.2.1\n");
  EXPECT_EQ(Taken("10.4.2.1"), "10.4.2.1|old.example.\n");
}

TEST_F(Pool, AnAddressIsReservedInTheBrowser) {
  Must("ipdb.edit sok=ok range=10.8.0.0/24");
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=ipdb.addr&elid=10.8.0.0/24");
  browser.Press(".toolbar button.new");
  browser.Type("[name=ip]", "10.8.0.7");
  browser.Type("[name=domain]", "router.example");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), HasSubstr("router.example"));
}

// ---- With Numarel

/// It gives out 10.9.0.N, except where a test has another answer for a function, and refuses requests that hold one of
/// the refused words.
class Remote : public Pool {
 protected:
  static void SetUpTestSuite() {
    Pool::SetUpTestSuite();
    // Without a system there is no process to place the service with, and the tests are left out.
    if (!testkit::System::Obstacle().empty()) return;
    numarel_ = std::make_unique<testkit::Service>(
        [](const auto& request) { return testkit::Service::Answer{"<doc>" + Answer(request.body) + "</doc>"}; },
        testkit::Service::Place{.port = 8017, .system = system().Pid()});
  }
  static void TearDownTestSuite() {
    // The service lives within the system, so it has to go first.
    numarel_.reset();
    Pool::TearDownTestSuite();
  }

  // Notes the question, then answers it. Fields that say nothing about the request are left out of
  // the note, and the login above all, so that tests can compare whole lines. Refused questions
  // are noted as well.
  static std::string Answer(const std::string& body) {
    const auto text = str::url::Decode(body);
    StringVector fields;
    str::Split(text, "&", fields);
    std::string line;
    for (const auto& field : fields)
      if (!field.starts_with("out=") && !field.starts_with("lang=") && !field.starts_with("authinfo="))
        str::inpl::Append(line, field, " ");
    asked_ += line + "\n";

    StringMap ask;
    str::Split(text, "&", ask);
    const auto& func = ask["func"];
    if (ask["authinfo"] != "srv:secret" ||
        std::ranges::any_of(refused_, [&](const auto& word) { return text.find(word) != std::string::npos; }))
      return "<error type=\"denied\" object=\"ip\"><msg>Not today</msg></error>";
    // What a test has set goes before the usual answers, but not before a refusal.
    if (answers_.contains(func)) return answers_[func];
    if (func == "whoami") return "<axo>numarel</axo><user level=\"16\"/>";
    if (func == "ip.netinfo") return "<netinfo>10.9.0.1 255.255.255.0</netinfo>";
    // Without "sok" the function only reads, so it tells what is stored about the address.
    if (func == "ip.edit" && !ask.contains("sok"))
      return "<name>" + ask["elid"] + "</name><domain>theirs.example.</domain>";
    std::string ips;
    if (!ask.contains("ip"))
      for (long left = str::Int(ask["count"]); left > 0; --left) ips += "<ip>10.9.0." + str::Str(++last_) + "</ip>";
    return ips;
  }

  /// Since the last question.
  static std::string Asked() { return std::exchange(asked_, ""); }
  static void Refuse(const std::string& words) {
    refused_.clear();
    str::Split(words, " ", refused_);
  }
  static inline const std::string On = "numarel sok=ok usenumarel=on url=http://127.0.0.1:8017/numarel login=srv";
  static inline std::unique_ptr<testkit::Service> numarel_;
  static inline std::string asked_;
  static inline StringVector refused_;
  static inline StringMap answers_;
  static inline long last_ = 1;
};

TEST_F(Remote, AFailedExportIsUndone) {
  Must("ipdb.edit sok=ok range=10.9.0.100-10.9.0.102");
  Must("pool take=3");
  EXPECT_THAT(Refusal(On + " password=wrong"), HasSubstr("connecterror"));
  Refuse("ip=10.9.0.101&sok 10.9.0.102");
  EXPECT_THAT(Call(On + " password=secret").text, HasSubstr("10.9.0.102 of shop.example."));
  EXPECT_THAT(Asked(), testing::EndsWith("func=ip.delete elid=10.9.0.100\n"
                                         "func=ip.edit ip=10.9.0.101 elid=10.9.0.101 sok=ok domain=theirs.example.\n"));
  EXPECT_EQ(Call("ipdb").code, 0) << "the pool is still local";
  Refuse("");
}

TEST_F(Remote, NumarelLearnsOnlyWhatHasHappened) {
  Must(On + " password=secret");
  EXPECT_EQ(Call("ipdb").code, 1);
  Asked();
  EXPECT_THAT(Must("pool take=1"), HasSubstr("got: 10.9.0.2"));
  EXPECT_EQ(Asked(),
            "func=ip.edit sok=ok family=ip4 count=1 domain=shop.example. iptype=alias prefnet=any\n"
            "func=ip.netinfo elid=10.9.0.2\n");

  Call("pool take=2 free=10.9.0.2 rename=10.9.0.2 fail=yes");
  EXPECT_THAT(Asked(), testing::EndsWith("func=ip.edit sok=ok elid=10.9.0.2 domain=new.example.\n"
                                         "func=ip.edit sok=ok elid=10.9.0.2 domain=shop.example.\n"
                                         "func=ip.delete elid=10.9.0.4\nfunc=ip.delete elid=10.9.0.3\n"));
  EXPECT_EQ(Taken("10.9.0.0/24"), "10.9.0.2|shop.example.\n");

  // Numarel refuses the release, yet the request succeeds and the address is free here. What is
  // left to do shows up as a problem, and calling its function sends the release again.
  Refuse("ip.delete");
  Must("pool free=10.9.0.2");
  EXPECT_EQ(Taken("10.9.0.0/24"), "");
  EXPECT_THAT(Must("problems"), HasSubstr("ipdb_freeip"));
  Refuse("");
  Asked();
  Must("ipdb_freeip 'elid=ipdb_freeip 10.9.0.2'");
  EXPECT_EQ(Asked(), "func=ip.delete elid=10.9.0.2\n");
}

TEST_F(Remote, WhatComesWithABadAnswerIsGivenBack) {
  Must(On + " password=secret");
  const struct {
    std::string func, answer, error;
  } cases[] = {{"ip.edit", "<ip>10.9.0.50</ip><ip>10.9.0.51</ip>", "remoteipempty"},
               {"ip.edit", "<ip>-help</ip>", "badip"},
               {"ip.netinfo", "<netinfo>;reboot 255.255.255.0</netinfo>", "remotenetinfo"},
               {"ip.netinfo", "<netinfo>10.9.0.1</netinfo>", "emptynetinfo"}};
  // Whether the count, the address or its network is wrong, the allocation fails and the address
  // must go back.
  for (const auto& c : cases) {
    answers_ = {{c.func, c.answer}};
    EXPECT_THAT(Refusal("pool take=1"), HasSubstr(c.error));
    EXPECT_THAT(Asked(), HasSubstr("func=ip.delete")) << c.error;
    answers_.clear();
  }
  // Only an allocation has a count, so just that is refused. Numarel's own words have to reach the
  // caller.
  Refuse("count=");
  EXPECT_THAT(Call("pool take=1").text, HasSubstr("Not today"));
  EXPECT_THAT(Must("problems"), HasSubstr("ipdb_ipallocation"));
  Refuse("");
}

TEST_F(Remote, ThePasswordStaysWithItsUrlAndOffLastsOverARestart) {
  Must(On + " password=secret");
  // The same URL without a password: the stored one is used.
  Must(On);
  // The service answers at any path, so if the stored password were sent to this other URL, the
  // login would succeed. The error shows that it wasn't.
  EXPECT_THAT(Refusal("numarel sok=ok usenumarel=on url=http://127.0.0.1:8017/thief login=srv"),
              HasSubstr("connecterror"));
  EXPECT_THAT(Must("numarel") + InPanel("cat var/panvera.log").text, Not(HasSubstr("secret")));
  Must("numarel sok=ok usenumarel=off url=http://127.0.0.1:8017/numarel login=srv");
  Restart();  // with a remembered network that overlaps a range
  Asked();
  Must("ipdb");
  Must("pool take=1");
  // The address was taken after Numarel had been turned off, so not one question may have reached
  // it since the restart.
  EXPECT_EQ(Asked(), "");
}

}  // namespace
