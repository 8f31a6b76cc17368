/*
 * Runs the certificate functions on a live panel and judges them by replies, by the files below
 * /var/www/httpd-cert and by the lists. The suite is set up once: an authority, certificates for
 * the keys "a" and "b", users, and the module certuser, which calls functions from inside the
 * panel and can fail a request afterwards. The tests share this panel, so they mostly keep to
 * users of their own. Their order matters: the last one searches the log that the others have
 * filled.
 */
#include <gmock/gmock.h>

#include "authority.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class Certs : public CertTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({})) return;
    MakeAuthority();
    // "shop", "next" and "moved" share the key "a", so the later ones can renew the first; "other"
    // has the key "b" and cannot. "moved" comes from a second issuer below the same root, so the
    // chain stored with "shop" does not fit it.
    Issue("shop", "a", "shop.example", "DNS:shop.example,DNS:www.shop.example,DNS:*.cdn.example");
    Issue("next", "a", "shop.example", "DNS:shop.example");
    Issue("other", "b", "other.example", "DNS:other.example");
    Sh(R"(cd /root/ca
      openssl req -x509 -newkey rsa:2048 -nodes -keyout chain2.key -out chain2.crt -subj /CN=Next \
        -CA root.crt -CAkey root.key
      openssl req -x509 -key a.key -out moved.crt -subj /CN=shop.example -CA chain2.crt -CAkey chain2.key)");
    for (const char* name : {"ann", "bob", "cleo", "dan", "eve", "finn", "gil", "res"}) AddUser(name);
    // Makes "res" the owner of "gil", so that he should see gil's certificates but not cleo's or
    // dan's. "eve" gets no limit for sites, which is why the list of certificates is closed to
    // her.
    Sh("sqlite3 etc/panvera.db \"UPDATE users SET level=24 WHERE name='res';"
       "UPDATE users SET users=(SELECT id FROM users WHERE name='res') WHERE name='gil';"
       "REPLACE INTO userprops (users, name, value) SELECT id, 'limit_webdomains', '5' FROM users WHERE name<>'eve'\"");
    // NoKeyGetsIntoTheLog depends on this level: with a quieter log its search would prove little.
    Sh("echo '*.* 9' >etc/debug.conf");
    AddModule("certuser");
    Restart();
  }

  static constexpr char Store[] = "/var/www/httpd-cert/";
  // The first certificate in the user's list as "KEY: INFO, TYPE". concat() takes the first node
  // of each set, so further certificates go unnoticed.
  static std::string Row(const std::string& user) {
    return Value("sslcert su=" + user, "concat(//elem/key, ': ', //elem/info, ', ', //elem/type)");
  }
  // The common names of all certificates in a file, in their order. The detour over PKCS #7 is
  // needed because "openssl x509" reads just the first one of a bundle.
  static std::string Subjects(const std::string& file) {
    return Sh("openssl crl2pkcs7 -nocrl -certfile " + (Store + file) +
              " | openssl pkcs7 -print_certs -noout | sed -n 's/^subject=CN = //p' | xargs echo -n");
  }
};

TEST_F(Certs, ASelfSignedOneNeedsNeitherDatesNorALength) {
  const std::string reply =
      Must("-o xml " + SelfSigned("ann", "пример.рф", "пример.рф www.site.example") + " email=admin@пример.рф");
  EXPECT_THAT(reply, Not(HasSubstr(Store)));
  EXPECT_EQ(Files("ann"), "пример.рф.crt пример.рф.key");
  // The folder of all owners, ann's folder and her key, in this order. No group and no other user
  // may even list the names.
  EXPECT_EQ(Sh("cd /var/www/httpd-cert; stat -c %a . ann ann/*.key | xargs"), "200 600 600\n");
  // Exits with an error if the certificate ends within 360 days, 31,104,000 seconds; the request
  // gave no end date.
  Sh("openssl x509 -noout -checkend $((360 * 86400)) -in /var/www/httpd-cert/ann/*.crt");
  EXPECT_EQ(Row("ann"), "пример.рф: xn--e1afmkfd.xn--p1ai www.site.example, ssl_selfsigned");

  const std::string form = Must("sslcert.edit su=ann elid=пример.рф");
  // The country was sent as "de" and the domain is stored in ASCII; the form shows "DE" and the
  // readable domain.
  EXPECT_THAT(form, HasSubstr("subject_C: DE\nsubject_CN: пример.рф\n"));
  EXPECT_THAT(form, HasSubstr("subject_emailAddress: admin@пример.рф"));
  EXPECT_THAT(form, Not(HasSubstr("issuer_")));
  EXPECT_THAT(form, Not(HasSubstr(Store)));
  // A name and its ASCII form count as the same one, both for an import and for a new self-signed
  // certificate.
  EXPECT_EQ(Refusal(Import("ann", "xn--e1afmkfd.xn--p1ai", "shop", "a")), "exists cert");
  EXPECT_EQ(Refusal(SelfSigned("ann", "xn--e1afmkfd.xn--p1ai", "a.example")), "exists name");
}

TEST_F(Certs, WhatIsRefusedLeavesNoFile) {
  // In broken.crt a whole certificate is followed by the first lines of another, so reading must
  // not stop content after the first. The long key has 4104 bits, just above the 4096 that are
  // accepted. junk.crt has over 300,000 bytes, more than Linux takes as one argument, so its case
  // feeds it through standard input.
  Sh("cd /root/ca; echo garbage >garbage.crt; (cat chain.crt; head -n 5 root.crt) >broken.crt; openssl genrsa -out "
     "long.key 4104; (cat chain.crt; yes | head -c 300000) >junk.crt; "
     "openssl pkcs8 -topk8 -in a.key -passout pass: -out empty.key");
  Issue("long", "long", "shop.example", "DNS:shop.example");
  // Pairs of a request and the "TYPE OBJECT" that Refusal makes of the error. Without an object
  // the blank between them is trimmed, hence the bare "cert_slow". SelfSigned ends with a blank,
  // so a further parameter can follow at once.
  const std::pair<std::string, std::string> cases[] = {
      {Import("eve", "x", "shop", "b"), "value key"},
      {Import("eve", "x", "shop", "empty"), "value key"},
      {Import("eve", "x", "long", "long"), "cert_slow"},
      {Import("eve", "x", "garbage", "a"), "crypto decode"},
      {Import("eve", "x", "shop", "a") + Pem("cacrt", "broken.crt"), "value cacrt"},
      {Import("eve", "x", "shop", "a") + " cacrt=@ </root/ca/junk.crt", "value cacrt"},
      {"sslcert.csr.restore sok=ok owner=eve name=x csr_pk=x csr_req=x", "crypto decode"},
      {Import("eve", "../x", "shop", "a"), "value crtname"},
      {Import("eve", "a%#%b", "shop", "a"), "value crtname"},
      {Import("eve", ".x", "shop", "a"), "value name"},
      {Import("nobody", "x", "shop", "a"), "value username"},
      {"sslcert.setcrt sok=ok username=eve crtname=x" + Pem("crt", "shop.crt") + Pem("key", "a.key"), "value crttype"},
      {SelfSigned("eve", "x", "*site.example"), "value domain"},
      {SelfSigned("eve", "x", "site.example") + "keylen=65536", "value keylen"},
      {SelfSigned("eve", "x", "site.example") + "start_date=2001-01-01", "value end_date"},
      {"sslcert.edit elid=../httpd-cert/ann%#%x", "value owner"},
      {"sslcert su=eve", "access function"}};  // she may have neither sites nor mail
  for (const auto& [request, refusal] : cases) EXPECT_EQ(Refusal(request), refusal) << request;
  // All these requests were for eve or a stranger, so even an empty folder of hers would be a
  // leftover.
  EXPECT_NE(InPanel("test -e /var/www/httpd-cert/eve").code, 0);
}

TEST_F(Certs, AnImportedOneIsRenewedReplacedAndDeleted) {
  // Halves of an older one must not become parts of it.
  Sh("mkdir -p /var/www/httpd-cert/bob; cp /root/ca/other.crt /var/www/httpd-cert/bob/shop.crt");
  Must(Import("bob", "shop", "shop", "a") + Pem("cacrt", "chain.crt"));
  // ".ca" holds the chain and ".crtca" the certificate with the chain behind it. The order counts:
  // servers expect their own certificate first.
  EXPECT_EQ(Files("bob"), "shop.ca shop.crt shop.crtca shop.key");
  EXPECT_EQ(Subjects("bob/shop.crtca"), "shop.example Issuer");
  const std::string form = Must("sslcert.edit elid=bob%#%shop");
  EXPECT_THAT(form, HasSubstr("subject_subjectAltName: www.shop.example *.cdn.example\nissuer_CN: Issuer"));

  // The key that the list offers first. string() takes the first node, so the checks below tell
  // which certificate is preferred and not whether others are listed.
  const auto offered = [](const std::string& names) {
    return Value("sslcert.domain.getlist su=bob slist_name=c domain_name='" + names + "'", "string(/doc/slist/*/@key)");
  };
  // One fitting name among those asked for is enough: img.cdn.example is below "*.cdn.example",
  // and so is a.b.cdn.example, two levels down.
  EXPECT_EQ(offered("a.example img.cdn.example"), "shop");
  EXPECT_EQ(offered("www.shop.example zcdn.example"), "shop");
  EXPECT_EQ(offered("a.b.cdn.example x.example"), "shop");
  EXPECT_NE(offered("n.example zcdn.example my.www.shop.example"), "shop");
  EXPECT_NE(offered("cdn.example"), "shop");

  EXPECT_EQ(Refusal("sslcert.prolong sok=ok su=bob elid=shop" + Pem("crt", "other.crt")), "not_valid_private_key");
  // No chain is sent: "next" has the same issuer as "shop", so the stored one still fits.
  Must("sslcert.prolong sok=ok su=bob elid=shop" + Pem("crt", "next.crt"));
  // Authorities issue the next one with another certificate of theirs, which the kept chain lacks.
  const std::string moved = "sslcert.prolong sok=ok su=bob elid=shop" + Pem("crt", "moved.crt");
  EXPECT_EQ(Refusal(moved), "cert_chain");
  Must(moved + Pem("cacrt", "chain2.crt"));
  EXPECT_EQ(Subjects("bob/shop.crtca"), "shop.example Next");
  Must("sslcert.prolong sok=ok su=bob elid=shop" + Pem("crt", "next.crt") + Pem("cacrt", "chain.crt"));
  EXPECT_EQ(Row("bob"), "shop: shop.example, ssl_existing");
  EXPECT_EQ(Subjects("bob/shop.crtca"), "shop.example Issuer");

  // Unlike a renewal this brings its own key, so "b" may follow "a". It sends no chain, and the
  // old one must go with its certificate: ".ca" and ".crtca" are missing afterwards.
  EXPECT_THAT(Must("sslcert.hardreplace elid=bob%#%shop" + Pem("crt", "other.crt") + Pem("key", "b.key")),
              HasSubstr("cert_info: other.example"));
  EXPECT_EQ(Files("bob"), "shop.crt shop.key");

  for (const char* uses : {"2", "-1"})
    EXPECT_EQ(Refusal(std::string("sslcert.delete su=bob elid=shop use_count=") + uses), "cert_used");
  Must("sslcert.delete su=bob elid=shop");
  // Deleting what is gone already is no error. The folder went with its last certificate.
  Must("sslcert.delete su=bob elid=shop");
  EXPECT_NE(InPanel("test -e /var/www/httpd-cert/bob").code, 0);
}

TEST_F(Certs, AFailedRequestLeavesFilesAndListAsTheyWere) {
  // Checksums of the files, then the names of the folders, then the panel's list. The "ls" is
  // needed since "find -type f" would miss an empty folder left behind.
  const auto state = [] {
    return Sh("cd /var/www/httpd-cert; find . -type f | sort | xargs md5sum; ls") + Must("sslcert");
  };
  Must(Import("finn", "shop", "shop", "a") + Pem("cacrt", "chain.crt"));
  // The request for "half" writes over this file, so a rollback has to bring its old text back,
  // not merely remove the new key.
  Sh("echo stale >/var/www/httpd-cert/finn/half.key");
  const std::string before = state();
  for (const std::string& request :
       {SelfSigned("finn", "half", "a.example"), Import("eve", "first", "shop", "a"),
        "sslcert.prolong sok=ok elid=finn%#%shop" + Pem("crt", "next.crt"),
        "sslcert.hardreplace elid=finn%#%shop" + Pem("crt", "other.crt") + Pem("key", "b.key"),
        std::string("sslcert.delete elid=finn%#%shop")}) {
    // The error "afterwards" shows that the inner call went through and had its files written; had
    // it failed itself, its own error would stand here.
    EXPECT_EQ(Refusal("certuser.call fail=on call=" + request), "afterwards") << request;
    EXPECT_EQ(state(), before) << request;
  }
}

TEST_F(Certs, AKillLeavesNoHalf) {
  AddUser("ida");
  Must(Import("ida", "shop", "shop", "a"));
  // A chain for a certificate that never came, and a key without one.
  Sh("cd /var/www/httpd-cert/ida; cp /root/ca/chain.crt shop.ca; cp /root/ca/a.key new.key");
  const std::string folder = "%2Fvar%2Fwww%2Fhttpd-cert%2Fida%2F";
  // Writes by hand the record that a killed panel leaves: the certificate, then the files begun
  // for it. The parts are percent-encoded, so "ida%25%23%25shop" is "ida%#%shop" and "%2F" a
  // slash. At the start the panel removes the files named here; shop.crt and shop.key are not
  // named and stay.
  Sh("mkdir -p var/unfinished; printf '%s\\n' 'sslcert ida%25%23%25shop ca=" + folder +
     "shop.ca' 'sslcert ida%25%23%25new key=" + folder + "new.key' >var/unfinished/1");
  Restart();
  EXPECT_EQ(Files("ida"), "shop.crt shop.key");
  // Owner and mode as they must not be; the periodic run has to set both right.
  Sh("chown www-data:www-data /var/www/httpd-cert; chmod 750 /var/www/httpd-cert");
  Must("periodic");
  EXPECT_EQ(Sh("stat -c '%a %U' /var/www/httpd-cert"), "200 root\n");
  // While all could write there, a customer has led his folder to a neighbour's, or one of root's.
  Sh("cd /var/www/httpd-cert; mv ida /root/led; ln -s /root/led ida; chown -h 1000 ida");
  // The panel has not restarted and still lists the certificate, but it must not follow the link
  // to its files.
  EXPECT_EQ(Refusal("sslcert.prolong sok=ok su=ida elid=shop" + Pem("crt", "next.crt")), "crtfile_not_exists");
  Restart();
  EXPECT_THAT(Must("sslcert"), Not(HasSubstr("ida")));
  EXPECT_EQ(Refusal(Import("ida", "next", "next", "a")), "file open");
  Sh("rm /var/www/httpd-cert/ida");
  Must(Import("ida", "next", "next", "a"));
  // The new import went into a fresh folder; the one that the link led to still has its old files.
  EXPECT_EQ(Sh("ls /root/led"), "shop.crt\nshop.key\n");
  EXPECT_EQ(Files("ida"), "next.crt next.key");
  // Or one of its files, which he reads in the form.
  Sh("cd /var/www/httpd-cert/ida; ln -s /etc/shadow next.ca; chown -h 1000 next.ca");
  Restart();
  // The certificate itself is still shown, but the chain is a link and its target's text must stay
  // out of the form.
  EXPECT_THAT(Must("sslcert.edit elid=ida%#%next"), AllOf(HasSubstr("BEGIN CERT"), Not(HasSubstr("root:"))));
}

TEST_F(Certs, OtherModulesLearnThePaths) {
  AddUser("jo");
  // The inner reply names the paths, which replies to the outside leave out, as the first test
  // checks.
  EXPECT_THAT(Must("certuser.call call=" + SelfSigned("jo", "own", "*.a.example")),
              HasSubstr("ssl_key: /var/www/httpd-cert/jo/own.key"));
  Must(Import("jo", "shop", "shop", "a") + Pem("cacrt", "chain.crt"));
  EXPECT_THAT(
      Must("certuser.call call=sslcert.edit elid=jo%#%shop"),
      HasSubstr("ssl_crtbundle: /var/www/httpd-cert/jo/shop.crtca\nssl_bundle: /var/www/httpd-cert/jo/shop.ca\n"));
  EXPECT_EQ(Value("certuser.call call=backup.list filter=on username=jo",
                  "concat(count(//backup[type='sslcert']), ' ', //backup[display_name='shop']/name)"),
            "2 jo%#%shop");
}

TEST_F(Certs, NobodyReachesAStrangers) {
  Must(Import("cleo", "shop", "shop", "a"));
  Must(Import("gil", "shop", "shop", "a"));
  for (const std::string who : {"dan", "res"}) {
    for (const std::string& request : {std::string("sslcert.edit"), "sslcert.prolong sok=ok" + Pem("crt", "next.crt")})
      EXPECT_EQ(Refusal(request + " elid=cleo%#%shop su=" + who), "missed sslcert") << request << who;
    // The reply is ignored here; what counts is that cleo's files are still there after the loop.
    Call("sslcert.delete elid=cleo%#%shop su=" + who);
    EXPECT_THAT(Must("sslcert su=" + who), Not(HasSubstr("cleo")));
    EXPECT_THAT(Must("-o xml sslcert.filter su=" + who), Not(HasSubstr("cleo")));
  }
  EXPECT_EQ(Files("cleo"), "shop.crt shop.key");
  // For someone who manages others the key names the owner too, "gil%#%shop", where gil himself
  // would see "shop".
  EXPECT_EQ(Row("res"), "gil%#%shop: shop.example www.shop.example *.cdn.example, ssl_existing");
  EXPECT_EQ(Value("sslcert.csr.edit su=res", "normalize-space(//slist[@name='username'])"), "gil");
  EXPECT_THAT(Must("sslcert.edit elid=gil%#%shop su=res"), HasSubstr("PRIVATE KEY"));

  // A super administrator's own, with the keys.
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  Must(Import("root", "panel", "shop", "a"));
  Must("sslcert.csr.edit sok=ok username=root name=panel domain=panel.example" + std::string(Subject));
  for (const std::string request : {"sslcert.edit elid=root%#%panel", "sslcert.dump owner=root name=root%#%panel",
                                    "sslcert.csr.edit elid=panel", "sslcert.csr.dump owner=root name=panel"}) {
    EXPECT_THAT(Must("-o xml " + request), HasSubstr("PRIVATE")) << request;
    EXPECT_NE(Refusal(request + " su=low"), "") << request;
  }
  // It is root's certificates that are closed to this administrator, not those of users.
  EXPECT_THAT(Must("sslcert.edit elid=cleo%#%shop su=low"), HasSubstr("PRIVATE KEY"));
  // ARequestBecomesACertificateWithItsKey ends by expecting an empty list of requests, so root's
  // must not stay.
  for (const char* request : {"sslcert.delete elid=root%#%panel", "sslcert.csr.delete elid=panel"}) Must(request);
  EXPECT_EQ(Value("sslcert filter=on owner=cleo name=ho", "concat(count(/doc/elem), /doc/elem/key)"), "1cleo%#%shop");
}

TEST_F(Certs, ADumpBringsBackWhatWentWithItsOwner) {
  AddUser("hal");
  Must(Import("hal", "shop", "shop", "a") + Pem("cacrt", "chain.crt"));
  Must(Import("hal", "other", "other", "b"));
  // Built while the certificate still exists, as a dump needs it. The joined file is not among the
  // three texts; the restore has to make it anew, which the last check shows by its two subjects.
  std::string restore = "restore.sslcert name=hal%#%shop owner=hal";
  for (const std::string text : {"crt", "key", "cacrt"})
    restore += " " + text + "=" + Value("sslcert.dump name=hal%#%shop owner=hal", "string(//data/" + text + ")");
  Must("user.delete elid=hal");
  EXPECT_NE(InPanel("test -e /var/www/httpd-cert/hal").code, 0);

  AddUser("hal");
  // A new user of the same name must not inherit entries of the deleted one.
  EXPECT_EQ(Must("sslcert filter=on owner=hal"), "");
  Must(restore);
  EXPECT_EQ(Subjects("hal/shop.crtca"), "shop.example Issuer");
}

TEST_F(Certs, APassedOneEndsWithOneOwner) {
  for (const char* name : {"kim", "lea"}) AddUser(name);
  for (const char* name : {"shop", "taken"}) Must(Import("kim", name, "shop", "a"));
  Must(Import("lea", "taken", "other", "b"));
  // Does one step of passing a certificate from kim to lea and returns its error, "" if there was
  // none. "new" makes lea's copy, "rollback" removes it, and "commit" takes the original from kim.
  const auto step = [](const std::string& dest, const std::string& name) {
    return Refusal(
        "certuser.call call=datapass.proceed obj_type=sslcert queue=1 trynum=1 old_owner=kim new_owner=lea dest=" +
        dest + " obj_elid=kim%#%" + name);
  };
  EXPECT_EQ(step("new", "none"), "datapass_spec no_cert");
  EXPECT_EQ(step("new", "taken"), "");  // under another name
  EXPECT_EQ(step("new", "shop"), "");
  for (const char* name : {"shop", "taken"}) EXPECT_EQ(step("rollback", name), "");
  // lea's own "taken" was there before the copies, so the rollback must spare it.
  EXPECT_EQ(Files("lea"), "taken.crt taken.key");

  // After the rollback lea has no copy. A commit now would leave the certificate with nobody, so
  // it must fail and kim keeps hers until "new" has run again.
  EXPECT_EQ(step("commit", "shop"), "datapass_spec cert_changed");
  for (const char* dest : {"new", "commit"}) EXPECT_EQ(step(dest, "shop"), "");
  EXPECT_EQ(Files("kim") + ", " + Files("lea"), "taken.crt taken.key, shop.crt shop.key taken.crt taken.key");
}

TEST_F(Certs, ARequestBecomesACertificateWithItsKey) {
  Must("sslcert.csr.edit sok=ok su=dan name=магазин.рф domain='shop.example www.shop.example магазин.рф'" +
       std::string(Subject));
  // Names of requests are unique across users: bob cannot take the one that dan has.
  EXPECT_EQ(Refusal("sslcert.csr.edit sok=ok su=bob name=магазин.рф domain=a.example" + std::string(Subject)),
            "exists name");
  EXPECT_EQ(Refusal("sslcert.csr.edit sok=ok su=dan elid=магазин.рф name=x"), "access function");
  for (const std::string who : {"bob", "res"}) {
    EXPECT_EQ(Must("sslcert.csr su=" + who), "");
    for (const std::string func : {"edit", "approve", "delete"})
      EXPECT_EQ(Refusal("sslcert.csr." + func + " elid=магазин.рф su=" + who), "access") << func << who;
  }
  // The key is in the database, but not as readable text.
  EXPECT_THAT(Sh("sqlite3 etc/panvera.db 'SELECT csr_pk FROM sslcert_csr'"), Not(HasSubstr("PRIVATE")));

  // Through a backup and back.
  const std::string dump = "sbin/axoctl -m panvera -o xml sslcert.csr.dump name=магазин.рф owner=dan";
  for (const std::string text : {"csr_pk", "csr_req"})
    Sh(dump + " | xmllint --xpath 'string(//" + text + ")' - >/root/ca/" + text);
  const std::string restore =
      "restore.sslcsr name=магазин.рф owner=dan" + Pem("csr_pk", "csr_pk") + Pem("csr_req", "csr_req");
  EXPECT_EQ(Refusal(restore), "exists name");
  Must("sslcert.csr.delete su=dan elid=магазин.рф");
  Must(restore);
  // Asks the list for the name of the restored request instead of relying on the old one.
  const std::string elid = " elid=" + Value("sslcert.csr su=dan", "string(/doc/elem/name)");
  EXPECT_THAT(Must("sslcert.csr.edit su=dan" + elid), HasSubstr("BEGIN RSA PRIVATE KEY"));

  Sh("cd /root/ca; openssl x509 -req -in csr_req -copy_extensions copy -CA chain.crt -CAkey chain.key -out asked.crt");
  const std::string approve = "sslcert.csr.approve sok=ok crtname=asked" + elid;
  // shop.crt belongs to the key "a", not to that of the request. The approval sends no key, since
  // it uses the stored one.
  EXPECT_EQ(Refusal(approve + Pem("crt", "shop.crt")), "value key");
  Must(approve + Pem("crt", "asked.crt") + Pem("cacrt", "chain.crt"));
  EXPECT_EQ(Row("dan"), "asked: shop.example www.shop.example xn--80aairftm.xn--p1ai, ssl_existing");
  EXPECT_EQ(Must("sslcert.csr"), "");
}

TEST_F(Certs, ChallengesStayInTheirFolder) {
  const std::string file = " file_name=.well-known/acme-challenge/token";
  Must("letsencrypt_challenge action=create content=answer" + file);
  EXPECT_EQ(Sh("cat www/letsencrypt/.well-known/acme-challenge/token"), "answer");
  // The first two names lead upwards, at the start and from the middle; the last two are existing
  // folders, whose removal would take other answers along.
  for (const std::string name : {"../../etc/panvera.pem", "a/../../x", ".", ".well-known"})
    EXPECT_EQ(Refusal("letsencrypt_challenge action=delete file_name=" + name), "value file_name") << name;
  Must("letsencrypt_challenge action=delete" + file);
  EXPECT_EQ(Sh("ls -A www/letsencrypt/.well-known/acme-challenge"), "README\n");
}

// The log has been at its fullest for all that the tests above did.
TEST_F(Certs, NoKeyGetsIntoTheLog) {
  Must(Import("ann", "logged", "shop", "a"));
  Must("sslcert.edit elid=ann%#%logged backup2=on");
  Must("sslcert.edit elid=ann%#%logged sok=ok");
  // Makes sure that results of inner calls are logged at all; otherwise the next search could
  // succeed on an empty log.
  EXPECT_EQ(InPanel("grep -q 'InternalCall result' var/panvera.log*").code, 0);
  // Searches rotated and packed logs too. The blank may stand as it is, encoded as "%20", or
  // encoded twice as "%2520". The cut keeps a failure's output short.
  EXPECT_EQ(InPanel("zgrep -ahE 'PRIVATE(.|%20|%2520)KEY' var/*.log* | cut -c 1-200").text, "");
}

}  // namespace
