/*
 * Drives orders from the form or the daily round to the certificate that nginx shows, with a local
 * authority in place of the public one. A test typically adds a site, points its name here,
 * orders, and waits for the mark on the certificate before it looks at rows, problems or the site
 * itself. Time is never waited for: a test sets next_try to 1 to make a row due, or makes a
 * certificate with dates in the past. All tests share one server, so they use site names of their
 * own and take back their changes to the authority's address.
 */
#include "pebble.h"

namespace {

using testing::HasSubstr;
using testing::Not;

struct Orders : PebbleTest {
  static void SetUpTestSuite() { ServeWithAuthority(web::tests::Nginx); }

  // Works on the panel's live database, so it waits up to 20 seconds for a lock that the panel or
  // a task holds. The result keeps its line break, hence the "1\n" in the comparisons.
  static std::string Sql(const std::string& statement) {
    return Sh("sqlite3 -cmd '.timeout 20000' etc/panvera.db " + testkit::Quote(statement));
  }
};

TEST_F(Orders, ThoseOfCertbotGoOn) {
  TryCertbot("nginx");
}

TEST_F(Orders, SitesGetTrustedCertificates) {
  TrySites();
  // The key of an order is kept in a crypted field, and no log may quote it. With -l grep prints
  // only the names of files that match, so an empty answer means that there are none.
  EXPECT_EQ(InPanel("grep -rl 'PRIVATE.*KEY' var/*.log etc/panvera.db*").text, "");
}

TEST_F(Orders, ALongNameAndALostAccountAreNoObstacle) {
  // 60 letters and ".example" make 68 characters. That is over the 64 up to which Begin puts a
  // name into the subject as CN, so this one stands only among the alternative names.
  const std::string site = std::string(60, 'a') + ".example";
  AddSite(site, "aliases= secure=on");
  Point(site);
  // An empty key file takes the place of the account's key, and the order has to succeed
  // nevertheless.
  Sh("mkdir -p var/letsencrypt/private && : >var/letsencrypt/private/key.pem");
  Must(Order(site));
  ASSERT_TRUE(Marked(site + "_le", "letsencrypt"));
  EXPECT_TRUE(Trusted(site));
}

TEST_F(Orders, NobodyOrdersAStrangersName) {
  AddSite("bobs.example", "'aliases=*.bobs.example'");
  AddSite("eves.example", "", "eve");
  Sh("echo ServerNameParam panel.example >>etc/panvera.conf");
  AddSite("given.example", "'aliases=server.example panel.example'");
  const struct {
    std::string request, words;
  } cases[] = {{Order("bobs.example", "eve"), "There is no domain"},
               {Order("eves.example", "eve") + "aliases=bobs.example", "another account"},
               {Order("bobs.example") + "'aliases=*.bobs.example'", "none with a *"},
               {Order("given.example") + "aliases=server.example", "the server itself"},
               {Order("given.example") + "aliases=panel.example", "the server itself"},
               {"letsencrypt.order.begin su=bob elid=1", "You may not"}};
  for (const auto& c : cases) EXPECT_THAT(Call(c.request).text, HasSubstr(c.words)) << c.request;

  // Nor by a record from a backup.
  Point("bobs.example");
  // The row names only bob's site as its alias. HeldNames doesn't give that for eve, so Begin is
  // left with no names and fails with "reason_gone" before the authority is asked.
  Edit("eves.example", "secure=on");
  Must("letsencrypt.backup.set sok=ok su=eve cert_name=eves.example domain_name=eves.example aliases=bobs.example");
  Must("letsencrypt.periodic");
  EXPECT_TRUE(Marked("eves.example", "letsencrypt_failed"));
  EXPECT_THAT(Must("problems su=eve"), HasSubstr("no longer has any of the names"));
  EXPECT_NE(Call("letsencrypt.backup.get su=bob user_name=eve cert_name=eves.example").code, 0);

  // No quota counts what the panel keeps of it.
  EXPECT_NE(Call("letsencrypt.backup.set sok=ok su=eve cert_name=eves.example csr_req=$(printf %099999d 0)").code, 0);

  // Nor does anybody want that of a site that he has deleted.
  Must("webdomain.delete su=eve elid=eves.example");
  // A next_try of 1 is long past, so the query selects the row. As it has failed before and its
  // domain is gone, Periodic skips it, and the 1 is still there afterwards; a started order would
  // have written a new time.
  Sql("UPDATE letsencrypt_ssl SET next_try=1 WHERE domain_name='eves.example'");
  Must("letsencrypt.periodic");
  EXPECT_TRUE(Marked("eves.example", "letsencrypt_failed"));
  EXPECT_EQ(Sql("SELECT next_try FROM letsencrypt_ssl WHERE domain_name='eves.example'"), "1\n");
}

TEST_F(Orders, ASiteThatLeadsToAnotherHostGetsOneToo) {
  AddSite("former.example");
  Must("webdomain.redirect.edit sok=ok su=bob plid=former.example path=/ status=301 url=https://new.example/");
  Point("former.example");
  // The redirect covers the whole site from "/" on. The order can succeed only if the proof is
  // answered here and not sent on to the other host.
  Must(Order("former.example"));
  ASSERT_TRUE(Marked("former.example_le", "letsencrypt"));
  EXPECT_TRUE(Trusted("former.example"));
  EXPECT_TRUE(Answers("https://former.example/page", "https://new.example/page"));
  // Where such a redirect leads back to HTTP, HSTS would make it a circle.
  EXPECT_THAT(Get("https://former.example/page"), Not(HasSubstr("Strict-Transport-Security")));
}

// Some need no token, and stand before ours in every second answer.
TEST_F(Orders, OtherKindsOfProofAreNoObstacle) {
  // A proxy before the authority puts a further challenge at the head of the list in about half of
  // the answers. The inserted text ends with an opening brace because it takes the place just
  // behind that of the first real challenge. Accept-Encoding is emptied since sub_filter can't
  // change compressed answers.
  Sh(R"(cat >/etc/nginx/conf.d/persist.conf <<'END'
split_clients $request_id $persist {
  50% '"type": "dns-persist-01", "status": "pending", "url": "https://localhost/"}, {';
  * '';
}
server {
  listen 127.0.0.1:14443 ssl;
  ssl_certificate /root/api.crt;
  ssl_certificate_key /root/api.key;
  location / {
    proxy_pass https://127.0.0.1:14000;
    proxy_set_header Host $http_host;
    proxy_set_header Accept-Encoding "";
    sub_filter_types *;
    sub_filter '"challenges": [
      {' '"challenges": [{$persist';
  }
}
END
    nginx -s reload; sed -i 's/localhost:14000/localhost:14443/' etc/panvera.conf)");
  // Four names need four proofs. If the answer for each is read once, the chance that none of them
  // has the further challenge is 1 in 16, where a single name would miss it half of the time.
  AddSite("kinds.example", "'aliases=a.kinds.example b.kinds.example c.kinds.example'");
  Point("kinds.example a.kinds.example b.kinds.example c.kinds.example");
  Must(Order("kinds.example"));
  EXPECT_TRUE(Marked("kinds.example_le", "letsencrypt"));
  Sh("sed -i 's/localhost:14443/localhost:14000/' etc/panvera.conf; rm /etc/nginx/conf.d/persist.conf");
}

// The authority believes an account for weeks what that has proved.
TEST_F(Orders, NobodyGetsACertificateByTheProofOfAnotherCustomer) {
  AddSite("leaves.example");
  Point("leaves.example");
  Must(Order("leaves.example"));
  ASSERT_TRUE(Marked("leaves.example_le", "letsencrypt"));
  Must("webdomain.delete su=bob elid=leaves.example");
  Sh("sed '/ leaves.example/d' /etc/hosts >/tmp/hosts && cat /tmp/hosts >/etc/hosts && sleep 5");
  AddSite("leaves.example", "", "eve");
  // The name leads nowhere now, so this order could succeed only by what was proved for bob. It
  // has to fail until the name points here again and eve's own order proves it.
  Must(Order("leaves.example", "eve"));
  ASSERT_TRUE(Marked("leaves.example_le", "letsencrypt_failed"));
  Point("leaves.example");
  Sh("rm var/letsencrypt/tried.$(id -u eve)");  // whose last order failed waits for a minute
  Must(Order("leaves.example", "eve"));
  EXPECT_TRUE(Trusted("leaves.example"));
}

TEST_F(Orders, AFailureIsExplainedKeepsTheOldCertificateAndIsTriedAgainLater) {
  // Neither name is pointed here yet, so both first orders fail and leave rows that still await
  // their certificate.
  for (const std::string site : {"away.example", "bought.example"}) {
    AddSite(site, "secure=on");
    Must(Order(site));
    ASSERT_TRUE(Marked(site + "_le", "letsencrypt_failed"));
    Sh("rm var/letsencrypt/tried.*");  // whose last order failed waits for a minute
  }
  const std::string told = Must("problems su=bob");
  EXPECT_THAT(told, HasSubstr("doesn't lead to this server"));
  EXPECT_THAT(told, HasSubstr("lookup away.example"));
  EXPECT_THAT(Must("webdomain.edit elid=away.example"), HasSubstr("ssl_cert: away.example\n"));
  const std::string row = " WHERE domain_name='away.example'";
  // The first failure sets a pause of one Day, which is 23 hours or 82800 seconds. The range
  // leaves room for the time that has passed since then.
  EXPECT_EQ(Sql("SELECT next_try-strftime('%s') BETWEEN 80000 AND 86400 FROM letsencrypt_ssl" + row), "1\n");

  // The site now shows another certificate than the one its order was to replace. Use compares the
  // two and leaves the site alone, though the ordered certificate still comes into the store.
  Edit("bought.example", "ssl_cert=away.example");
  Point("away.example bought.example");
  Sql("UPDATE letsencrypt_ssl SET next_try=1 WHERE domain_name IN ('away.example', 'bought.example')");
  Must("letsencrypt.periodic");
  ASSERT_TRUE(Marked("away.example_le", "letsencrypt"));
  ASSERT_TRUE(Marked("bought.example_le", "letsencrypt"));
  EXPECT_THAT(Must("webdomain.edit elid=bought.example"), HasSubstr("ssl_cert: away.example\n")) << "chosen meanwhile";
  EXPECT_TRUE(Trusted("away.example"));
  EXPECT_THAT(Must("problems su=bob"), Not(HasSubstr("away.example")));
}

TEST_F(Orders, ABusyAuthorityIsAskedAgainSoon) {
  // Whatever is asked, this server answers with the error "rateLimited", which Reason turns into
  // "reason_limit". That is one of the Passing reasons, with short pauses at first.
  Sh(R"(cat >/etc/nginx/conf.d/busy.conf <<'END'
server {
  listen 127.0.0.1:14443 ssl;
  ssl_certificate /root/api.crt;
  ssl_certificate_key /root/api.key;
  location / {
    default_type application/problem+json;
    return 503 '{"type": "urn:ietf:params:acme:error:rateLimited", "detail": "Service busy; retry later."}';
  }
}
END
    nginx -s reload; sed -i 's/localhost:14000/localhost:14443/' etc/panvera.conf)");
  AddSite("busy.example");
  Point("busy.example");
  Must(Order("busy.example"));
  EXPECT_TRUE(Marked("busy.example_le", "letsencrypt_failed"));
  Sh("sed -i 's/localhost:14443/localhost:14000/' etc/panvera.conf; rm /etc/nginx/conf.d/busy.conf "
     "var/letsencrypt/tried.*");
  const std::string row = " WHERE domain_name='busy.example'";
  // With no failure before, the pause is half an hour shifted by 0, so 1800 seconds and not the
  // 82800 of other reasons.
  EXPECT_EQ(Sql("SELECT next_try-strftime('%s') BETWEEN 1000 AND 1800 FROM letsencrypt_ssl" + row), "1\n");
  Sql("UPDATE letsencrypt_ssl SET next_try=1" + row);
  // The hourly action takes this row because it isn't verified yet; nothing here has to wait for
  // the daily one.
  Must("letsencrypt.retry");
  EXPECT_TRUE(Trusted("busy.example"));
}

// The authority issues only five a week for the same names.
TEST_F(Orders, OneThatCantBeKeptIsOrderedAgainTheNextDay) {
  AddSite("full.example");
  Must(Order("full.example"));
  ASSERT_TRUE(Marked("full.example_le", "letsencrypt_failed"));
  Point("full.example");
  const std::string row = " WHERE domain_name='full.example'", certs = "/var/www/httpd-cert";
  // The folder is bound onto itself first, so that it is a mount of its own and can be made
  // read-only without the rest of the file system.
  Sh("rm var/letsencrypt/tried.*; mount --bind " + certs + " " + certs + " && mount -o remount,bind,ro " + certs);
  Sql("UPDATE letsencrypt_ssl SET next_try=1" + row);
  Must("letsencrypt.retry");
  EXPECT_TRUE(Marked("full.example_le", "letsencrypt_failed"));
  // "reason_unused" is not among the Passing reasons, so the pause is a whole Day of 82800
  // seconds. A passing one would have given an hour at most at this second failure, and used up
  // the authority's limit within the day.
  EXPECT_EQ(Sql("SELECT reason, next_try-strftime('%s')>80000 FROM letsencrypt_ssl" + row), "reason_unused|1\n");
  Sh("rm var/letsencrypt/tried.*; umount " + certs);
}

TEST_F(Orders, ACustomersEndlessOrderHoldsUpNobodyElse) {
  AddSite("endless.example");
  AddSite("other.example", "", "eve");
  Point("endless.example other.example");
  Must(Order("endless.example"));
  // Freezes bob's order while it talks to the authority; the loop ends as soon as pkill has found
  // a process. The brackets in "issu[e]" keep the pattern from matching the command line of the
  // shell that runs it.
  Sh("timeout 60 sh -c 'until pkill -STOP -f \"uacme.* issu[e]\"; do sleep 0.05; done'");
  Must(Order("other.example", "eve"));
  // The task's queue is named by the customer's number, so eve's order runs to its end while bob's
  // stands still.
  EXPECT_TRUE(Trusted("other.example"));
  Sh("pkill -CONT -f 'uacme.* issu[e]'");
  EXPECT_TRUE(Trusted("endless.example"));
}

TEST_F(Orders, WhatEndsSoonIsRenewedAndItsRowGoesWithIt) {
  // The first has 20 of 40 days left, more than a third, and is not due. The other two have 20 of
  // 90 left, less than the 30 that make a third, but only "old.example" may be renewed.
  const struct {
    std::string site, from, renew;
  } certs[] = {{"young.example", "-20", "on"}, {"kept.example", "-70", "off"}, {"old.example", "-70", "on"}};
  for (const auto& [site, from, renew] : certs) {
    Must("sslcert.add sok=ok su=bob crttype=selfsigned code=XX state=X city=X org=X department=X name=" + site +
         " 'domain=" + site + " www." + site + "' start_date=$(date -I -d '" + from +
         " days') end_date=$(date -I -d '20 days')");
    AddSite(site, "secure=on ssl_cert=" + site);
    Point(site);
    Must("letsencrypt.backup.set sok=ok su=bob verified=on acme_key=secret cert_name=" + site + " domain_name=" + site +
         " can_renew=" + renew + " 'aliases=" + site + " www." + site + "'");
  }
  AddSite("www.old.example", "aliases= secure=on ssl_cert=old.example");  // to lead visitors to the other name
  Point("www.old.example");
  // With a period of one minute the general "periodic" call finds the daily action due, so its
  // registration is tested along with it.
  Sh("echo LetsencryptPeriod 1 >>etc/panvera.conf");
  Must("periodic");
  EXPECT_TRUE(Trusted("old.example"));
  EXPECT_TRUE(Trusted("www.old.example"));
  EXPECT_THAT(Must("letsencrypt.generate su=bob elid=old.example"),
              HasSubstr("aliases: old.example www.old.example\n"));
  EXPECT_TRUE(Marked("kept.example", "letsencrypt_norenew"));
  // Begin writes a new key into the row for each order, so the old "secret" shows that none was
  // begun for these two.
  for (const std::string site : {"young.example", "kept.example"})
    EXPECT_THAT(Must("-o xml letsencrypt.backup.get su=bob cert_name=" + site), HasSubstr("<acme_key>secret<"));

  Edit("kept.example", "secure=off");
  Must("sslcert.delete su=bob elid=kept.example");
  // Deleting the certificate has to take its row along, so there is nothing left to back up.
  EXPECT_NE(Call("letsencrypt.backup.get su=bob cert_name=kept.example").code, 0);
}

TEST_F(Orders, ANameThatIsGivenUpCostsTheOthersNothing) {
  // 5 of 85 days are left. That is less than a quarter, about 21 days, so Begin agrees to leave
  // out a name that doesn't lead here.
  Must(
      "sslcert.add sok=ok su=bob crttype=selfsigned code=XX state=X city=X org=X department=X name=shop.example "
      "'domain=shop.example shop2.example' start_date=$(date -I -d '-80 days') end_date=$(date -I -d '5 days')");
  AddSite("shop.example", "secure=on ssl_cert=shop.example aliases=shop2.example");
  Must("sslcert.endings");
  EXPECT_THAT(Must("problems"), testing::AllOf(HasSubstr("Certificates end soon"), HasSubstr("shop.example (")));

  // Behind a router a server often can't reach its own names, which the authority reaches.
  const std::string router = "/etc/nginx/vhosts-includes/router.conf";
  // From now on the site refuses curl with 403, and the order has to succeed all the same.
  Sh("echo 'if ($http_user_agent ~ curl) { return 403; }' >" + router + "; nginx -s reload");
  Point("shop.example");
  // The second name came with a later order, which has failed since.
  Must(
      "letsencrypt.backup.set sok=ok su=bob verified=off cert_name=shop.example domain_name=shop.example can_renew=on "
      "'aliases=shop.example shop2.example'");
  Must("letsencrypt.periodic");
  EXPECT_TRUE(Marked("shop.example", "letsencrypt"));
  EXPECT_TRUE(Trusted("shop.example"));
  Sh("rm " + router + "; nginx -s reload");
  EXPECT_THAT(Must("problems su=bob"), HasSubstr("don't lead to this server: shop2.example"));
  Must("sslcert.endings");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("Certificates end soon")));

  // It is back, and its owner does what he was told.
  Point("shop2.example");
  Must(Order("shop.example"));
  EXPECT_TRUE(Trusted("shop2.example"));
  EXPECT_THAT(Must("problems su=bob"), Not(HasSubstr("shop2.example")));
}

// The form of a new site gives it a "www.", and below a domain whose records are elsewhere that often has none.
TEST_F(Orders, AFirstCertificateComesWithoutANameThatDoesntLeadHereAndTakesItLater) {
  AddSite("blog.first.example", "aliases=www.blog.first.example");
  Point("blog.first.example");
  Must(Order("blog.first.example"));
  EXPECT_TRUE(Trusted("blog.first.example"));
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera problems su=bob", "without these names"));

  // While it still leads nowhere, that is all he hears.
  const std::string its = " WHERE domain_name='blog.first.example'",
                    due = "UPDATE letsencrypt_ssl SET next_try=1" + its;
  Sql(due);
  Must("letsencrypt.periodic");
  // Done counted the missing name as the first failure. This round is the second: the certificate
  // is new and verified by now, so Begin refuses to order again without that name.
  EXPECT_TRUE(Soon("sqlite3 etc/panvera.db \"SELECT failures FROM letsencrypt_ssl" + its + "\"", "2"));
  ASSERT_TRUE(Marked("blog.first.example_le", "letsencrypt"));
  Sh("rm var/letsencrypt/tried.*");
  // Fail returns before its own report, because the one about the missing name already stands and
  // the certificate isn't ending.
  EXPECT_THAT(Must("problems su=bob"), Not(HasSubstr("\"blog.first.example_le\" was not issued")));

  Point("www.blog.first.example");
  Sql(due);
  Must("letsencrypt.periodic");
  EXPECT_TRUE(Trusted("www.blog.first.example"));
  EXPECT_THAT(Must("problems su=bob"), Not(HasSubstr("blog.first.example")));
}

TEST_F(Orders, ABoughtOneThatEndsIsFollowedWithoutANameThatDoesntLeadHere) {
  Sh(R"(cd /tmp && openssl req -x509 -newkey rsa:2048 -nodes -keyout ca.key -out ca.crt -subj /CN=Seller -days 99 &&
    openssl req -newkey rsa:2048 -nodes -keyout ends.key -subj /CN=ends.example |
      openssl x509 -req -CA ca.crt -CAkey ca.key -CAcreateserial -days 5 -out ends.crt)");
  const std::string add = "sslcert.add sok=ok su=bob crttype=existing crtname=bought ";
  Must(add + "\"crt=$(cat /tmp/ends.crt)\" \"key=$(cat /tmp/ends.key)\"");
  AddSite("ends.example", "secure=on ssl_cert=bought aliases=www.ends.example");
  Point("ends.example");
  Must(Order("ends.example"));
  EXPECT_TRUE(Trusted("ends.example"));
}

TEST_F(Orders, ANameThatIsAwayForAnHourStaysInTheCertificate) {
  // 25 of 90 days are left: less than a third, 30, so the renewal is due, but more than a quarter,
  // 22.5, so Begin still refuses to leave out the silent name. The order fails, and the site keeps
  // what it has.
  Must(
      "sslcert.add sok=ok su=bob crttype=selfsigned code=XX state=X city=X org=X department=X name=whole.example "
      "'domain=whole.example briefly.example' start_date=$(date -I -d '-65 days') end_date=$(date -I -d '25 days')");
  AddSite("whole.example", "secure=on ssl_cert=whole.example aliases=briefly.example");
  Point("whole.example");
  Must(
      "letsencrypt.backup.set sok=ok su=bob verified=on cert_name=whole.example domain_name=whole.example "
      "can_renew=on 'aliases=briefly.example whole.example'");
  Must("letsencrypt.periodic");
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera problems su=bob", "\"whole.example\" was not issued"));
  EXPECT_THAT(Must("webdomain.edit elid=whole.example"), HasSubstr("ssl_cert: whole.example\n"));
}

TEST_F(Orders, ASiteThatCantTakeItsCertificateGetsItLater) {
  AddSite("later.example", "secure=on");
  Point("later.example");
  Must("letsencrypt_setaliases");  // the server knows them by the first order, whichever case that is
  {
    // The site can't be saved while this object lives, so the block has to end before the next
    // round.
    const Broken broken(web::tests::Nginx);
    Must(Order("later.example"));
    ASSERT_TRUE(Marked("later.example_le", "letsencrypt_failed"));
  }
  EXPECT_THAT(Must("problems su=bob"), HasSubstr("could not be saved with it"));
  // The certificate is in the store already, so Begin answers without names and nothing is ordered
  // again. What remains is the step Use, which also clears the failure because its reason was
  // "reason_unused".
  Sql("UPDATE letsencrypt_ssl SET next_try=1 WHERE domain_name='later.example'");
  Must("letsencrypt.periodic");
  EXPECT_TRUE(Trusted("later.example"));
  EXPECT_THAT(Must("problems su=bob"), Not(HasSubstr("later.example")));
}

}  // namespace
