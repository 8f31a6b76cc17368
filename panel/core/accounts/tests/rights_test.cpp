/*
 * Tests how far the panel lets an administrator go once some functions, fields or users are kept
 * from him. Typically a test makes administrators and customers, takes something away with a
 * userrights function, then sends requests with su= or authinfo= and compares a refusal with a
 * request that must still work. RightsTest covers suspended functions, filters on users, sessions
 * and keys. HiddenThings gives two customers matching belongings and filters one side away, so
 * that the same request can be tried on what is shown and on what is hidden. Where a refusal alone
 * proves too little, the tests also look at the database, the system accounts or the running
 * services.
 */
#include <core/dns/tests/dnskit.h>
#include <kit/panel.h>
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>
#include <tvocommonbase/datapass/tests/transfers.h>

#include <regex>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testkit::PanelTest;

namespace {

class RightsTest : public PanelTest {
 protected:
  /// The request that tells who somebody is for whom an administrator has gone on as that user.
  static std::string GoOnAs(const std::string& user, const std::string& administrator) {
    // The answer to su begins with "auth: ", so the 24 characters from position 6 on are the
    // session's id. The administrator must have been made with the password secret1. The session
    // is opened here, not when the returned request is sent, so a test can take a right away in
    // between.
    return "whoami auth=" + Must("su authinfo=" + administrator + ":secret1 elid=" + user).substr(strlen("auth: "), 24);
  }
};

TEST_F(RightsTest, AnAdministratorKeepsWhatHeIsLeft) {
  ASSERT_EQ(Call("admin.edit sok=ok name=ann passwd=secret1").code, 0);
  ASSERT_EQ(Call("user.edit sok=ok name=bob passwd=secret1 fullname=Bob").code, 0);
  EXPECT_EQ(Call("user su=ann").code, 0);

  EXPECT_THAT(Call("userrights elid=ann").text, HasSubstr("user"));
  // Suspending the list "user" leaves the form user.edit alone: the two checks below expect the
  // first to fail and the second to work.
  ASSERT_EQ(Call("userrights.suspend plid=ann elid=user").code, 0);
  EXPECT_NE(Call("user su=ann").code, 0);
  EXPECT_EQ(Call("user.edit su=ann elid=bob").code, 0);

  // A field is addressed by the administrator and the function together, here ann/user.edit.
  ASSERT_EQ(Call("userrights.fields.suspend plid=ann/user.edit elid=fullname").code, 0);
  EXPECT_THAT(Call("user.edit su=ann elid=bob").text, Not(HasSubstr("Bob")));
  // A field that is denied makes no error: the request succeeds and its value is dropped. Bob's
  // name therefore has to be checked afterwards, as does his history, which mustn't mention Eve
  // either.
  ASSERT_EQ(Call("user.edit su=ann elid=bob sok=ok fullname=Eve limit_shell=on").code, 0);
  // Here fullname is named in hfields and has no value. The stored name must outlive this too and
  // not be emptied.
  ASSERT_EQ(Call("user.edit su=ann elid=bob sok=ok hfields=fullname").code, 0);
  EXPECT_THAT(Call("user.edit elid=bob").text, HasSubstr("Bob"));
  EXPECT_THAT(Call("user.history elid=bob").text, Not(HasSubstr("Eve")));

  // Nor does a request made by hand give him more: a hash is a password, and another state a suspension.
  ASSERT_EQ(Call("userrights.fields.suspend plid=ann/user.edit elid=passwd").code, 0);
  ASSERT_EQ(Call("userrights.suspend plid=ann elid=user.suspend").code, 0);
  const std::string password = InPanel("getent shadow bob").text;
  // The result isn't looked at, since a refusal and a silently dropped field would both do. What
  // counts is that bob's line in shadow is the same afterwards.
  Call("user.edit su=ann elid=bob sok=ok safepasswd=x");
  EXPECT_NE(Call("user.edit su=ann elid=bob sok=ok active=off").code, 0);
  EXPECT_EQ(InPanel("getent shadow bob").text, password);
  EXPECT_THAT(Call("user.edit su=ann elid=bob needhash=on").text, Not(HasSubstr("safepasswd")));

  // Whoever may not log in as a user doesn't act as him by a request's parameter, nor where he has done it before.
  const std::string as_bob = GoOnAs("bob", "ann"), for_bob = "whoami authinfo=ann:secret1 su=bob";
  // Shows that the su= parameter works before the right is taken away, so the refusal below can
  // only come from the suspension.
  EXPECT_THAT(Must(for_bob), HasSubstr("bob"));
  Must("userrights.suspend plid=ann elid=su");
  EXPECT_THAT(Call(for_bob).text, HasSubstr("may not work as"));
  // This session was opened while ann still had su, and it has to end along with that right.
  EXPECT_THAT(Call(as_bob).text, HasSubstr("has ended"));

  // The next one of that name starts anew.
  ASSERT_EQ(Call("admin.delete elid=ann").code, 0);
  ASSERT_EQ(Call("admin.edit sok=ok name=ann passwd=secret1").code, 0);
  // The first ann had "user" suspended. That it works here shows that her restrictions went with
  // her account and aren't found again by name.
  EXPECT_EQ(Call("user su=ann").code, 0);
}

TEST_F(RightsTest, AnAdministratorIsToldOfAUserWhomHeWontSee) {
  Must("admin.edit sok=ok name=dan passwd=secret1");
  // The filter shows dan those users whose full name matches Dans; the empty name sets no
  // condition. So far, who has no full name, is made but out of his sight, and near is made and
  // seen.
  Must("userrights.filter plid=dan elid=user sok=ok fullname=Dans active=any name=");
  EXPECT_THAT(Must("user.edit su=dan sok=ok name=far passwd=secret1"), HasSubstr("out_of_sight"));
  EXPECT_THAT(Must("user.edit su=dan sok=ok name=near passwd=secret1 fullname=Dans"), Not(HasSubstr("out_of_sight")));
  // Unlike user.edit, user.add refuses a user whom dan wouldn't see. It must do so before anything
  // is made, hence the look for a system account below.
  EXPECT_THAT(Call("user.add su=dan sok=ok name=gone passwd=secret1").text, HasSubstr("shown only some users"));
  EXPECT_NE(InPanel("id gone").code, 0);
  Must("user.delete elid='far, near'");
  // A later test makes an administrator dan again, so neither he nor his filter is left behind.
  Must("admin.delete elid=dan");
}

TEST_F(RightsTest, AFilterHidesUsersOnEveryPage) {
  ASSERT_EQ(Call("admin.edit sok=ok name=cid passwd=secret1").code, 0);
  for (const char* user : {"rose", "tulip"})
    ASSERT_EQ(Call(std::string("user.edit sok=ok passwd=secret1 limit_db=1 name=") + user).code, 0);
  // Both sessions are opened before the filter exists. Once it is set, the one as rose must go on
  // and the one as tulip must end.
  const std::string as_rose = GoOnAs("rose", "cid"), as_tulip = GoOnAs("tulip", "cid");
  EXPECT_THAT(Must(as_tulip), HasSubstr("tulip"));
  ASSERT_EQ(Call("userrights.filter plid=cid elid=user sok=ok fullname= active=any name=rose").code, 0);
  EXPECT_THAT(Must(as_rose), HasSubstr("rose"));
  EXPECT_THAT(Call(as_tulip).text, HasSubstr("has ended"));
  for (const char* page : {"user", "adminstat.details elid=limit_shell", "session", "userrights.user level=16"})
    EXPECT_THAT(Call(std::string(page) + " su=cid").text, Not(HasSubstr("tulip"))) << page;
  // That rose's page opens shows that cid may use the function, so the refusals for tulip below
  // are due to the filter.
  EXPECT_EQ(Call("userstat su=cid elid=rose").code, 0);
  for (const char* page : {"userstat", "user.edit", "userrights", "su"})
    EXPECT_NE(Call(std::string(page) + " su=cid elid=tulip").code, 0) << page;

  // A path belongs to the customer in whose folder it lies, so the filter on users decides about
  // files as well.
  Must("file su=cid elid=/var/www/rose/data");
  EXPECT_NE(Call("file su=cid elid=/var/www/tulip/data").code, 0);

  EXPECT_THAT(Must("globalindex su=cid elid=rose"), HasSubstr("rose"));
  EXPECT_THAT(Must("globalindex su=cid elid=tulip"), Not(HasSubstr("tulip")));

  // Others may be in a group too.
  Must("userrights.group.edit sok=ok name=some level=level_16");
  // Reading the list of groups stays allowed. Changing one is refused, since it would also touch
  // users whom cid isn't shown.
  Must("userrights.group su=cid");
  for (const char* change : {"userrights.group.edit sok=ok name=all level=level_16 default=on",
                             "userrights.group.delete elid=#some", "userrights.suspend plid=#some elid=webdomain"})
    EXPECT_NE(Call(change + std::string(" su=cid")).code, 0) << change;

  // A failed task's name tells whose work it was.
  InPanel(
      "mkdir -p var/run/userimport; for user in rose tulip; do printf 'status=ERR\\ncreated=1\\nrealname=moving\\n' "
      ">var/run/userimport/moving.$user; done");
  // Both tasks have the same realname, "moving", so the names rose and tulip can only come from
  // the ends of the files' names.
  EXPECT_THAT(Must("longtask su=cid"), AllOf(HasSubstr("rose"), Not(HasSubstr("tulip"))));
  EXPECT_NE(Call("longtask.delete su=cid elid=userimport/moving.tulip").code, 0);
  // Without su=cid the task is listed, so it was there all the time and cid's attempt to delete it
  // did nothing.
  EXPECT_THAT(Must("longtask"), HasSubstr("tulip"));

  // What a super administrator has asked for goes on.
  InPanel("printf 'status=PRE\\nlevel=30\\ncreated=1\\nrealname=going\\n' >var/run/userimport/going.rose");
  // Rose's tasks are visible to cid, so this refusal comes from the level in the task's record and
  // not from the filter.
  EXPECT_THAT(Call("longtask.delete su=cid elid=userimport/going.rose").text, HasSubstr("only one can stop it"));
  Must("longtask.delete elid=userimport/going.rose");
  Must("longtask.delete su=cid elid=userimport/going.rose");  // it has ended

  Must("preset.edit sok=ok name=bed");
  for (const std::string user : {"rose", "tulip"}) Must("user.edit sok=ok preset=bed elid=" + user);
  // With apply=on a changed preset is passed on to the users who have it. Both have it, but cid's
  // change may reach rose alone.
  Must("preset.edit su=cid sok=ok name=bed apply=on limit_shell=on elid=bed");
  EXPECT_THAT(Must("user.edit elid=rose"), HasSubstr("limit_shell: on"));
  EXPECT_THAT(Must("user.edit elid=tulip"), Not(HasSubstr("limit_shell: on")));
}

TEST_F(RightsTest, ARequestNamesNoColumnThatNoPageHas) {
  Must("admin.edit sok=ok name=rad passwd=secret1");
  AddUser("amy", "limit_shell=on");
  const std::string ask =
      "sqlite3 etc/panvera.db \"SELECT backup_token, users, backup_size_limit FROM users "
      "WHERE name='amy'\"";
  // Written straight into the database, as the request under test must not be able to set this
  // column. The panel is restarted because the change was made behind its back.
  InPanel("sqlite3 etc/panvera.db \"UPDATE users SET backup_token='type=sftp;password=c2VjcmV0' WHERE name='amy'\"");
  Restart();
  EXPECT_THAT(Must("-o xml user.edit su=rad elid=amy"), Not(HasSubstr("c2VjcmV0")));
  // Must expects success: columns that the page doesn't have are passed over without an error, and
  // the database shows whether they were written.
  Must("user.edit sok=ok su=rad elid=amy 'backup_token=type=local;path=/srv' users=1 backup_size_limit=1");
  Must("user.edit sok=ok su=rad elid=amy fullname=Amy hfields=backup_token");
  // sqlite3 puts "|" between columns. The token is followed by "||", so it is unchanged and the
  // other two columns are still empty, although the request sent 1 for both.
  EXPECT_EQ(InPanel(ask).text, "type=sftp;password=c2VjcmV0||\n");
}

TEST_F(RightsTest, OnlySuperAdministratorsGoElsewhereWithTheServersKey) {
  Must("admin.edit sok=ok name=kim passwd=secret1");
  const std::string server =
      " sok=ok itype=panvera5_remote url=https://127.0.0.1:8443/panvera remote_user=root "
      "auth_type=bykey ssh_port=22";
  // The two answers tell how far the request got. Kim is stopped by his rights; without su= the
  // same request goes on until the connection to the other server fails.
  EXPECT_THAT(Call("userimport.panvera5_remote su=kim" + server).text, HasSubstr("Only a super administrator"));
  EXPECT_THAT(Call("userimport.panvera5_remote" + server).text, HasSubstr("can't be reached"));
}

TEST_F(RightsTest, AProblemThatIsMadeUpHasThePanelDoNothing) {
  Must("admin.edit sok=ok name=ivy passwd=secret1");
  // A problem carries the function that is to solve it and that function's parameters. Solving
  // this one would make a super administrator joe. The quotes keep the shell from taking "&" as
  // its own.
  const std::string report =
      "problems.register name=reload.refused id=admin.edit "
      "'param_hard=on&sok=ok&name=joe&passwd=secret2&super=on'";
  EXPECT_NE(Call(report + " su=ivy").code, 0);
  // That text has root run a program in a folder that the report names.
  EXPECT_NE(Call("problems.register su=ivy name=feature_bare id=nginx param_home=/var/www/eve/data").code, 0);
  // Registered this time without su=, so that the problem exists and ivy's attempt to solve it is
  // what gets refused.
  Must(report);
  EXPECT_NE(Call("problems.solve su=ivy elid='reload.refused admin.edit'").code, 0);
  EXPECT_THAT(Must("admin"), Not(HasSubstr("joe")));

  // Nor does another's solver take it.
  Must("problems.register name=made.up id=x param_service=cron");
  // The problem is called made.up, which isn't one that services.stop.problem solves, so it isn't
  // found there although it names a service. Had it been taken, cron would have been stopped.
  EXPECT_THAT(Call("services.stop.problem su=ivy elid='made.up x'").text, HasSubstr("not found"));
  EXPECT_EQ(InPanel("systemctl is-active cron").text, "active\n");
}

TEST_F(RightsTest, AStepThatIsDeniedIsNoSuccess) {
  Must("admin.edit sok=ok name=fay passwd=secret1");
  Must("userrights.suspend plid=fay elid=file.avcheck");
  // The form itself is allowed and only the step behind it, file.avcheck, is suspended. Its
  // refusal must come through as the form's answer.
  EXPECT_THAT(Call("file.avcheckparams su=fay sok=ok plid=/ elid=tmp optype=now").text,
              HasSubstr("may not use this page"));
}

TEST_F(RightsTest, WhoIsDeniedEverythingIsDeniedItAsAUserToo) {
  Must("admin.edit sok=ok name=dan passwd=secret1");
  AddUser("eve", "limit_shell=on");
  Must("userrights.policy sok=ok plid=dan policy=denyall");
  ASSERT_NE(Call("user authinfo=dan:secret1").code, 0);
  // Calls each function of the action list as dan working as eve, and prints those whose answer
  // has no access error. "<action>" has 8 characters, so cut keeps the name from the 9th on:
  // "<action>user" becomes "user". With set -f the shell leaves wildcards in names alone.
  const std::string walk =
      "set -f; for f in $(sbin/axoctl -m panvera -o xml actionlist | grep -o '<action>[^<]*' | cut -c9-); do"
      " sbin/axoctl -m panvera -o xml $f authinfo=dan:secret1 su=eve | grep -q '<error type=.access' || echo $f; done";
  EXPECT_EQ(InPanel(walk).text, "");
  // What he is given again is what he sees first.
  Must("userrights.resume plid=dan elid=user");
  ReachCore();
  // No function is named in the query, so the panel picks the first page itself. That has to be
  // "user", the one function given back to him.
  EXPECT_THAT(axo_client::Connect("panvera", false)->Ask("out=xml&authinfo=dan:secret1", "192.0.2.2"),
              HasSubstr("func=\"user\""));
}

/// Whatever an administrator loses he has lost from the next request on, by whatever way he has come in.
TEST_F(RightsTest, NobodyStaysWhereHeMayNoLongerBe) {
  Must("admin.edit sok=ok name=equal passwd=secret1");
  AddUser("cust");
  ReachCore();
  const auto ask = [](const std::string& query) {
    const std::string answer = axo_client::Connect("panvera", false)->Ask("out=xml&" + query, "192.0.2.2");
    return axo_xml::XmlString(answer.substr(answer.find("<?xml")));
  };
  // Logs in and returns "&auth=" with the session's id. If the login is refused, the query comes
  // back unchanged; who() finds no user for it and gives "-", so a refused key needs no case of
  // its own.
  const auto enter = [&](const std::string& query) {
    const auto session = ask(query).GetNode("/doc/auth/@id");
    return session ? "&auth=" + session.Str() : query;
  };
  int keys = 0;
  // Registers a login key for a user from within the given session and returns the request that
  // would redeem it. Nothing is redeemed yet. The running number keeps the keys apart.
  const auto make_key = [&](const std::string& user, const std::string& session) {
    const std::string key = "&key=0123456789abcdef" + std::to_string(++keys);
    ask("func=session.newkey&username=" + user + key + session);
    return "func=auth" + key;
  };
  const auto who = [&](const std::string& session) {
    const auto name = ask("func=whoami" + session).GetNode("/doc/user/@name");
    return (name ? name.Str() : "-") + " ";
  };

  Must("userrights.group.edit sok=ok name=few level=level_29");
  Must("userrights.suspend plid=#few elid=webdomain");
  // Nine places: the seven sessions in their order, then the two unused keys. With "others" he
  // keeps himself and the customer, but loses equal, who now has more rights than he, and whatever
  // came from there, as well as the key made in the customer's session. With "alone" the customer
  // is lost too.
  const std::string out = "- - - - - - - - - ", others = "me me cust - - - - me - ", alone = "me me - - - - - me - ";
  const std::pair<std::string, std::string> changes[] = {
      {"admin.suspend elid=", out},
      {"admin.delete elid=", out},
      {"admin.edit sok=ok active=off elid=", out},
      {"admin.edit sok=ok passwd=secret2 elid=", out},
      {"admin.edit sok=ok super=on elid=", out},
      {"userrights.suspend elid=webdomain plid=", others},
      {"userrights.policy sok=ok policy=denyall plid=", others},
      {"userrights.group.users.resume plid=few elid=", others},
      {"userrights.suspend elid=su plid=", alone},
      {"userrights.filter sok=ok fullname= active=any name=else elid=user plid=", alone},
  };
  for (const auto& [change, left] : changes) {
    // Six keys are made in a round, so the names run adm0, adm6, adm12 and so on, and no round
    // meets an administrator whom an earlier one changed.
    const std::string me = "adm" + std::to_string(keys);
    Must("admin.edit sok=ok passwd=secret1 name=" + me);
    const std::string own = enter("func=auth&password=secret1&username=" + me);
    // These two come first because further keys are made from within them below. The last sessions
    // are thus two steps away from his own login, and a change to him must still reach them.
    const std::string as_user = enter("func=su&elid=cust" + own), by_key = enter(make_key("equal", own));
    const std::string sessions[] = {own,
                                    enter(make_key(me, own)),
                                    as_user,
                                    enter("func=su&elid=equal" + own),
                                    by_key,
                                    enter(make_key("equal", by_key)),
                                    enter(make_key("cust", as_user))};
    // Made before the change and redeemed after it, to show that a key doesn't keep the rights its
    // maker had.
    const std::string unused[] = {make_key(me, own), make_key("equal", own)};
    std::string before, after;
    for (const auto& session : sessions) before += who(session);
    // Without this, a session that never worked would look like one that was ended.
    EXPECT_EQ(before, me + " " + me + " cust equal equal equal cust ");
    // The change ends in "elid=" or "plid=", so his name completes it.
    Must(change + me);
    for (const auto& session : sessions) after += who(session);
    for (const auto& key : unused) after += who(enter(key));
    // His name is replaced by "me", so one expectation fits every round.
    EXPECT_EQ(str::Replace(after, StringMap{{me, "me"}}), left) << change;
  }
}

/// The administrator cid sees what is called "seen".
class HiddenThings : public datapass::tests::Transfers<dnskit::DnsTest> {
 protected:
  // Gives ann and bob the same kinds of things, ann's called seen and bob's called hidden, so that
  // a request differs just in user and name. The filters for cid are on domains, mail domains,
  // certificates and signing requests, not on users: he may see bob, but not what is bob's.
  static void SetUpTestSuite() {
    if (!Host({.installed = dnskit::AllDebs})) return;
    Software("+nginx +dovecot +exim +bind");
    const std::string limits = "limit_domains= limit_webdomains= limit_emaildomains= limit_emails= limit_ssl=on";
    for (const char* user : {"ann", "bob", "eve"}) AddUser(user, limits);
    for (const auto& [user, name] : {std::pair<std::string, std::string>{"ann", "seen"}, {"bob", "hidden"}}) {
      // This tail starts with a space because it follows a name directly, and ends with one so
      // that more can be added.
      const std::string domain = name + ".example", of = " sok=ok su=" + user + " ";
      Must("webdomain.edit secure=on ipaddrs=192.0.2.1 name=" + domain + of);
      Must("emaildomain.edit name=" + domain + of);
      Must("webdomain.diraccess.add name=sam passwd=sam-secret path=/closed plid=" + domain + of);
      Must("sslcert.csr.edit code=de state=Hessen city=Kassel org=Example department=Web domain=" + domain +
           " name=" + name + of);
      Must("letsencrypt.backup.set verified=on cert_name=" + domain + " domain_name=" + domain + of);
    }
    Must("admin.edit sok=ok name=cid passwd=cid-secret");
    for (const std::string list : {"webdomain", "emaildomain", "sslcert", "sslcert.csr"})
      Must("userrights.filter plid=cid sok=ok name=seen elid=" + list);
  }

  // Fields such as new_owner and happy_owner take the customer's number from the database and not
  // his name.
  static std::string Id(const std::string& user) { return Ask("SELECT id FROM users WHERE name='" + user + "'"); }
};

TEST_F(HiddenThings, AreReachedByNoParameter) {
  // USER and NAME are filled in later, once for bob's hidden things and once for ann's. The first
  // entry must stay first, as it is used by its index below.
  const std::string requests[] = {
      "passdomain sok=ok owner=USER name=NAME.example webdomains=NAME.example new_owner=" + Id("eve"),
      "passdomain sok=ok owner=USER name=NAME.example sslcerts=NAME.example new_owner=" + Id("eve"),
      "webdomain.file.manage domain_name=NAME.example type=acme action=create file_name=a content=b",
      "webdomain.getsize elids=NAME.example",
      "emaildomain.getsize elids=NAME.example",
      "file.diraccess webdomain=NAME.example path=/closed",
      "file.diraccess webdomain=NAME.ｅxample path=/closed",  // a wide letter
      "file.diraccess sok=ok webdomain=NAME.example path=/closed name=cid passwd=cid-secret",
      "webdomain.diraccess.user elid=NAME.example/closed",
      "sslcert.dump owner=USER name=USER%#%NAME.example",
      "sslcert.csr.dump owner=USER name=NAME",
      "letsencrypt.backup.get user_name=USER cert_name=NAME.example",
      "letsencrypt.backup.set sok=ok verified=on user_name=USER cert_name=NAME.example domain_name=NAME.example",
      "sslcert.replace sok=ok elid=ann%#%seen.example ssl_cert=NAME.example wwwdomains=NAME.example",
      "sslcert.replace sok=ok elid=ann%#%seen.example ssl_cert=NAME.example email_domains=NAME.example",
      "domain.delete.request sok=ok elid=NAME.example webdomain=on",
      "domain.delete.request sok=ok elid=NAME.example maildomain=on",
  };
  // Nor is its name put together from two of them.
  Must("webdomain.edit sok=ok secure=off ipaddrs=192.0.2.1 name=hidden.exam owner=ann su=cid");
  // Joined without a separator, "hidden.exam" and "ple/closed" read "hidden.example/closed", the
  // directory of the hidden site. Parent and element must be looked up as a pair.
  EXPECT_THAT(Refusal("webdomain.diraccess.add sok=ok plid=hidden.exam path=/mine stored_path=ple/closed name=cid "
                      "passwd=cid-secret su=cid"),
              StartsWith("missed "));
  EXPECT_THAT(Refusal("webdomain.diraccess.user plid=hidden.exam elid=ple/closed su=cid"), StartsWith("missed "));
  Must("webdomain.delete elid=hidden.exam");
  const auto filled = [](std::string request, const std::string& user, const std::string& name) {
    // Each search starts at the beginning again and ends when the word is gone, so a value must
    // not contain USER or NAME itself; the lower-case ones used here don't. "owner=USER
    // name=USER%#%NAME.example" becomes "owner=bob name=bob%#%hidden.example".
    for (const auto& [word, value] : {std::pair<std::string, std::string>{"USER", user}, {"NAME", name}})
      for (size_t at; (at = request.find(word)) != std::string::npos;) request.replace(at, word.size(), value);
    return request + " su=cid";
  };
  for (const auto& request : requests)
    EXPECT_THAT(Refusal(filled(request, "bob", "hidden")), StartsWith("missed ")) << request;
  // Some of the requests would have passed the domain on or deleted it. That bob still has it
  // everywhere shows that the refusals came before any change.
  for (const std::string list : {"domain", "webdomain", "emaildomain"})
    EXPECT_THAT(Must(list + " su=bob"), HasSubstr("hidden.example"));

  // Nor by what holds for the whole server.
  for (const std::string request :
       {"dnsparam.fixall sok=ok domains=hidden.example ns=ns.far.example",
        "dnsparam sok=ok fixall=on ns=ns.far.example", "slaveserver.edit",
        "problems.settings sok=ok address_to=cid@far.example", "slaveserver.delete elid=192.0.2.2",
        "blacklist.edit sok=ok name=hidden.example", "services.suspend elid=nginx", "feature.suspend elid=nginx",
        "firewall.edit sok=ok action=drop", "ipaddrlist.delete elid=192.0.2.1"})
    EXPECT_EQ(Refusal(request + " su=cid"), "access function") << request;
  // Looking at these lists stays allowed: an empty refusal means that the request went through.
  for (const std::string list : {"blacklist", "services", "services.filter sok=ok name=nginx", "firewall"})
    EXPECT_EQ(Refusal(list + " su=cid"), "") << list;
  // The web server reads it as root.
  EXPECT_EQ(Refusal("webdomain.plain sok=ok elid=seen.example nginx_data=x su=cid"), "access function");

  // The others are his to manage, with all that the panel does for it.
  for (const auto& request : requests) {
    // These would take seen.example away from the requests after them, so they are left for the
    // end.
    if (request.starts_with("passdomain") || request.starts_with("domain.delete")) continue;
    EXPECT_EQ(Refusal(filled(request, "ann", "seen")), "") << request;
  }
  Must(filled(requests[0], "ann", "seen") + " sslcerts=seen.example emaildomains=seen.example");
  EXPECT_EQ(End(), "done") << Newest("error");
  // By now the domain belongs to eve. It is still cid's to manage, since his filters go by its
  // name and not by its owner.
  Must("domain.delete.request sok=ok elid=seen.example webdomain=on maildomain=on su=cid");
  // He can make what he won't see afterwards.
  Must("webdomain.edit sok=ok secure=on ipaddrs=192.0.2.1 name=other.example owner=ann su=cid");
  Must("emaildomain.edit sok=ok secure=on ipsrc=192.0.2.1 name=other.example owner=ann su=cid");
}

TEST_F(HiddenThings, NobodyGetsASiteWhoIsHiddenFromTheAdministrator) {
  Must("webdomain.edit sok=ok secure=on ipaddrs=192.0.2.1 name=seen.test su=ann");
  // Of the customers, nan has an n in the name, bob and eve have none. Ann owns the site already
  // and isn't offered as its new owner, so the list holds nan alone.
  Must("userrights.filter plid=cid elid=user sok=ok fullname= active=any name=n");
  AddUser("nan", "limit_webdomains= limit_ssl=on");
  const std::string form = "passdomain su=cid owner=ann name=seen.test ";
  EXPECT_THAT(Refusal(form + "sok=ok webdomains=seen.test new_owner=" + Id("bob")), StartsWith("missed "));
  // The number of a hidden customer is refused above; here the form must not offer him either.
  EXPECT_EQ(Value(form, "normalize-space(//slist[@name='new_owner'])"), "nan");
  // Nor does a hidden customer's number tell his name, however it is written.
  for (const std::string zero : {"", "0"})
    EXPECT_THAT(Refusal("user.happyfilter su=cid happy_owner=" + zero + Id("bob")), StartsWith("missed ")) << zero;
}

// Whoever hides a customer hides all that he has. No page names it, and who names one thing learns nothing of another.
TEST_F(HiddenThings, NoPageTellsOfACustomerWhoIsHidden) {
  Must("admin.edit sok=ok name=dee passwd=dee-secret");
  Must("userrights.filter plid=dee sok=ok fullname= active=any name=ann elid=user");
  Must("webdomain.edit sok=ok secure=on ipaddrs=192.0.2.1 name=anns.example su=ann");
  ReachCore();
  // However he has come in: by his password or with a key, and also where he goes on as a customer.
  const std::string session = "&auth=" + Must("auth username=dee password=dee-secret").substr(strlen("auth: "), 24);
  Must("session.newkey username=dee key=0123456789abcdef");
  const std::string by_key = "&auth=" + Must("auth key=0123456789abcdef").substr(strlen("auth: "), 24);
  // The substr(1) drops the leading "&", since the session is one of the command's arguments here
  // and not part of a query.
  const std::string as_ann = "&auth=" + Must("su elid=ann " + session.substr(1)).substr(strlen("auth: "), 24);
  // Returns what the page itself says, without parameters, errors, metadata and messages. An
  // answer without a document is returned whole, so it is searched as well.
  const auto ask = [](const std::string& who, const std::string& func, const std::string& fields) {
    const std::string query = "func=" + func + "&out=devel" + who + "&" + fields;
    const std::string answer = axo_client::Connect("panvera", false)->Ask(query, "192.0.2.2");
    if (answer.find("<doc") == answer.npos) return answer;
    const auto reply = axo_xml::XmlString(answer.substr(answer.find("<doc")));
    reply.RemoveNodes("/doc/tparams|/doc/error|/doc/metadata|/doc/messages");
    return std::regex_replace(reply.Str(), std::regex("[A-Za-z0-9+/]{40,}"), "");  // a key can hold "bob" by chance
  };
  const std::string bob = Id("bob");
  // Fields to send, and the words that the answer must not hold. A word that was sent isn't looked
  // for, as a form may well repeat it: with elid=bob just the domain counts, with the domain just
  // bob. Where both are named, signs of a certificate's content are looked for instead.
  const std::pair<std::string, StringVector> tries[] = {
      {"", {"bob", "hidden.ex"}},
      {"elid=anns.example&plid=anns.example", {"bob", "hidden.ex"}},
      {"elid=bob", {"hidden.ex"}},
      {"plid=bob", {"hidden.ex"}},
      {"elid=" + bob, {"bob", "hidden.ex"}},
      {"owner=bob&user=bob&username=bob&user_name=bob", {"hidden.ex"}},
      {"elid=hidden.example", {"bob"}},
      {"plid=hidden.example", {"bob"}},
      {"elid=bob" + str::url::Encode("%#%") + "hidden.example", {"BEGIN", "subject_"}},
      {"name=hidden.example&domain=hidden.example&domainname=hidden.example&webdomain=hidden.example", {"bob"}},
  };
  const auto functions = axo_xml::XmlString(Must("-o xml actionlist out=devel"));
  int asked = 0;
  for (const auto& function : functions.GetNodes("/doc/elem[type='list' or type='form' or type='report']/action"))
    for (const auto& [fields, secrets] : tries)
      for (const auto& who : {session, by_key, as_ann, session + "&su=ann"}) {
        const std::string answer = ask(who, function.Str(), fields);
        for (const auto& secret : secrets)
          EXPECT_EQ(answer.find(secret), answer.npos)
              << function.Str() << " " << fields << who << ": " << answer.substr(0, 3000);
        ++asked;
      }
  // Ten sets of fields in four ways of coming in make 40 requests for a function, so at least 26
  // functions must have been found. An empty list would otherwise pass unnoticed.
  EXPECT_GT(asked, 1000);
  // The pages do answer with what dee may see, so the silence above isn't that of a broken
  // session.
  for (const auto& who : {session, by_key}) EXPECT_THAT(ask(who, "user", ""), HasSubstr("<name>ann")) << who;
  for (const auto& who : {as_ann, session + "&su=ann"})
    EXPECT_THAT(ask(who, "webdomain", ""), HasSubstr("anns.example")) << who;

  Must("email.edit sok=ok name=post domainname=hidden.example passwd=box-secret su=bob");
  EXPECT_THAT(Must("globalindex elid=post"), HasSubstr("post@hidden.example"));
  EXPECT_THAT(Must("globalindex elid=post su=dee"), Not(HasSubstr("hidden")));
  EXPECT_THAT(Must("globalindex elid=hid"), HasSubstr("webdomain"));
  EXPECT_THAT(Must("globalindex elid=hid su=dee"), Not(HasSubstr("hid")));  // letter by letter he would learn the name

  // He goes on with the others, also under names that end like a hidden one, and writes to everybody.
  Must("emaildomain.edit sok=ok name=anns.example defaction=redir_email redirval=info@hidden.example owner=ann su=dee");
  // The mailbox is called bob and forwards to a hidden domain. Neither may be refused, as the
  // names alone concern nobody else.
  Must("email.edit sok=ok name=bob domainname=anns.example passwd=box-secret forward=info@hidden.example su=dee");
  Must("user.edit sok=ok name=joe passwd=joe-secret su=dee");
  Must("webdomain.edit sok=ok ipaddrs=192.0.2.1 name=not-hidden.example owner=ann su=dee");
  EXPECT_THAT(Must("webdomain su=dee"), HasSubstr("not-hidden.example"));
  // A name can't be given twice, so that it is taken has to be said. The answer says no more than
  // that.
  EXPECT_EQ(Refusal("webdomain.edit sok=ok ipaddrs=192.0.2.1 name=hidden.example owner=ann su=dee"), "exists name");
  EXPECT_THAT(Refusal("user.edit sok=ok name=bob passwd=secret-12 su=dee"), StartsWith("exists"));
  // A name below a domain that belongs to another customer is refused, even to an administrator
  // who asks in ann's name.
  EXPECT_EQ(Refusal("emaildomain.edit sok=ok name=post.hidden.example for_admin=on given_names=on su=ann "
                    "authinfo=dee:dee-secret"),
            "emaildomain foreign");
}

// Nor does he change it by any function. It is sent with all words by which functions call things and their owners.
TEST_F(HiddenThings, NoFunctionChangesWhatAHiddenCustomerHas) {
  Must("admin.edit sok=ok name=gus passwd=gus-secret");
  Must("userrights.filter plid=gus sok=ok fullname= active=any name=ann elid=user");
  InPanel("echo '0 0 * * * /bin/true' | crontab -u bob -");
  // Collects what the database, the accounts, the configuration and the folders say about bob.
  // Lines about the index, statistics and history are left out, and sorting makes the order
  // irrelevant. The crontab is added after the filter, because its line holds neither of the words
  // searched for.
  const auto belongings = [] {
    return InPanel(
               "(sqlite3 -cmd '.timeout 60000' etc/panvera.db .dump | grep -av 'global_index\\|stat\\|history';"
               " getent passwd; getent shadow; cat /etc/exim4/* /etc/nginx/vhosts/*/* var/userconf/*;"
               " find /etc/bind /var/www/bob/data/www) 2>/dev/null | grep -aE 'hidden.example|bob' | sort;"
               " crontab -u bob -l")
        .text;
  };
  const std::string before = belongings();
  // Makes sure that the snapshot holds a database row, a password and the crontab. Two empty ones
  // would be equal as well.
  EXPECT_THAT(before, AllOf(HasSubstr("INSERT INTO webdomain"), HasSubstr("bob:$"), HasSubstr("/bin/true")));

  ReachCore();
  const std::string session = Must("auth username=gus password=gus-secret").substr(strlen("auth: "), 24);
  // The owners named here are ann, whom gus may see, while the domains are bob's. A function that
  // checks just the owner would thus let the change through.
  const std::string common = "&sok=ok&auth=" + session +
                             "&owner=ann&user=ann&username=ann&user_name=ann&new_owner=ann&type=master&active=off"
                             "&path=/closed&value=x&passwd=new-secret&confirm=new-secret&domain=hidden.example"
                             "&domainname=hidden.example&domain_name=hidden.example&domains=hidden.example"
                             "&webdomain=hidden.example&webdomains=hidden.example&emaildomains=hidden.example";
  const std::string id = Id("bob");
  // The ways to address a thing: by name, as element, as parent with a directory below it, by
  // owner and name together, and the customer himself by name and by number.
  const std::string called[] = {"name=hidden.example",
                                "name=hidden.example&elid=hidden.example",
                                "name=hidden.example&plid=hidden.example&elid=/closed",
                                "name=hidden.example&elid=" + str::url::Encode("bob%#%hidden.example"),
                                "name=bob&elid=bob&plid=bob",
                                "name=bob&elid=" + id + "&plid=" + id};
  const auto functions = axo_xml::XmlString(Must("-o xml actionlist out=devel"));
  // These end the panel or the session, wait for a wrong password, or for a server elsewhere.
  const StringSet left_out = {"exit", "notloaded.show", "logout", "auth", "usrparam", "virusdie.update"};
  for (const auto& function : functions.GetNodes("/doc/elem[type!='one' and type!='check']/action"))
    for (const auto& words : called)
      if (!left_out.contains(function.Str()))
        axo_client::Connect("panvera", false)->Ask("func=" + function.Str() + common + "&" + words, "192.0.2.2");
  // The session has lasted to the end, so the requests were made as gus and weren't turned away
  // for want of a login.
  EXPECT_THAT(Must("whoami auth=" + session), HasSubstr("gus"));
  // Things that the run has made under this name would show up in the second snapshot, so they go
  // first.
  for (const char* list : {"user", "preset"}) Must(list + std::string(".delete elid=hidden.example"));  // made by him
  EXPECT_EQ(belongings(), before);
}

}  // namespace
