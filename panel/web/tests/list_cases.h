/*
 * Changes the lists through the panel's own commands and then asks the servers as a visitor would,
 * so both the stored entries and the files made from them are tested. Sites come mostly from Add,
 * entries from AddAll, Protect or single commands, and ExpectAll judges one of each. Several cases
 * keep the text of Configuration() and compare it at the end, to show that what was removed has
 * left nothing. Others delete the servers' files, so that the next save has to write them anew
 * from what the panel has stored.
 */
#pragma once
#include <web/tests/lists.h>

// Error pages, redirects and protected folders on every set-up. A test program includes this after it has named its
// fixture `Lists`.

namespace web::tests {

TEST_F(Lists, AllThreeShowInTheAnswerAndLeaveNothingBehind) {
  const std::string site = "xn--e1afmkfd.example", url = "https://" + site;
  Add(site, "secure=on");
  // Taken with the site there but before its lists, so that deleting the entries has to lead back
  // to exactly this text.
  const std::string before = Configuration();
  // The Unicode form of the same name, which the panel has to match with the stored xn-- form.
  AddAll("пример.example");
  ExpectAll("http://" + site);
  ExpectAll(url);

  // `elid` names the entry to change. The host has to come out in its xn-- form and the path
  // percent-encoded, while `#a` stays a fragment.
  Must("webdomain.error.edit sok=ok elid=404 'uri=http://hölp.example/ö#a' plid=" + site);
  // Moves the entry from /old/ to a path with a blank and parentheses, and makes it a 302.
  Must("webdomain.redirect.edit sok=ok elid=/old/ status=302 'path=/a (b).html' url=http://neü.example/ü?ü plid=" +
       site);
  // A page for 401 on another host must not turn the answer into a redirect, for then browsers
  // would never ask for the password. Hence the plain 401 expected below.
  Must("webdomain.error.edit sok=ok code=401 uri=http://login.example/ plid=" + site);
  Protect(site, "/");
  ASSERT_TRUE(Answers(url + "/missing.html", " 401 "));
  // Answered without a password though the whole site is protected: the redirect comes first.
  EXPECT_THAT(Get(url + "/a%20(b).html"),
              AllOf(HasSubstr(" 302 "), HasSubstr("Location: http://xn--ne-yka.example/%C3%BC?%C3%BC\r")));
  // /old/ is no longer redirected, so this is a missing page, and the address set for 404 answers.
  // The password is needed to get that far.
  EXPECT_THAT(Get(url + "/old/a", Ann), HasSubstr("Location: http://xn--hlp-sna.example/%C3%B6#a\r"));

  // No page was made for 500 here; the deletion must succeed all the same.
  Must("webdomain.error.delete 'elid=401, 404, 500' plid=" + site);
  Must("webdomain.redirect.delete 'elid=/a (b).html' plid=" + site);
  Must("webdomain.diraccess.delete 'elid=/, /closed' plid=" + site);
  EXPECT_EQ(Configuration(), before);
  // The files with the passwords have to go together with the protection.
  EXPECT_EQ(Sh("find /var/www/bob/data/etc -type f -path '*" + site + "*'"), "");
  EXPECT_TRUE(Answers(url + "/closed/", "For members"));
}

// The entries are made while the site is suspended, so they first show when it is resumed. What
// follows the redirected folder is kept: /shop/old/x leads to /to/shop/old/x.
TEST_F(Lists, ARedirectOfAllLeavesThoseWithin) {
  Add("moved.example");
  Must("webdomain.suspend elid=moved.example");
  for (const std::string path : {"/first/", "/shop/", "/page", "/shop/old/"})
    Must("webdomain.redirect.edit sok=ok su=bob path=" + path + " url=http://new.example/to" + path +
         " plid=moved.example");
  Must("webdomain.resume elid=moved.example");
  // Turns the entry made first into the one for the whole site, so the widest rule is also the
  // oldest and must not depend on coming last.
  Must("webdomain.redirect.edit sok=ok su=bob elid=/first/ path=/ url=http://new.example/to/ plid=moved.example");
  const auto expect = [](const char* state) {
    for (const std::string path : {"/x", "/shop/x", "/shop/old/x", "/page"})
      EXPECT_TRUE(Answers("http://moved.example" + path, "Location: http://new.example/to" + path)) << state << path;
  };
  expect("new");
  // With the files gone, the save has to write all entries from the panel's own records.
  Sh("rm -f /etc/nginx/vhosts/bob/moved.example.conf /etc/apache2/vhosts/bob/moved.example");
  Edit("moved.example", "aliases=anew.moved.example");
  expect("written anew");
}

// For "/" the target is /home, which lies within the redirected folder: were it redirected too,
// visitors would go round in a loop. The \r in the expected text makes sure that nothing is added
// behind the target.
TEST_F(Lists, APageCanLeadToOneBelowIt) {
  Add("languages.example");
  const std::string before = Configuration(), site = "http://languages.example";
  for (const std::string path : {"/en", "/"}) {
    const std::string key = " plid=languages.example elid=" + path, target = site + (path == "/" ? "" : path) + "/home";
    Must("webdomain.redirect.edit sok=ok plid=languages.example url=http://new.example/ path=" + path);
    Must("webdomain.redirect.edit sok=ok url=" + target + key);
    EXPECT_TRUE(Answers(site + path, "Location: " + target + "\r"));
    EXPECT_THAT(Get(target), Not(HasSubstr("Location:")));
    // Changes the same entry back to another host, so both directions of the change are covered
    // before it is deleted.
    Must("webdomain.redirect.edit sok=ok url=http://new.example/" + key);
    EXPECT_TRUE(Answers(site + path, "Location: http://new.example/\r"));
    Must("webdomain.redirect.delete" + key);
  }
  EXPECT_EQ(Configuration(), before);
}

TEST_F(Lists, TheyFollowTheirSite) {
  const std::string before = Configuration(), site = "follow.example";
  Add(site);
  Must("webdomain.suspend elid=" + site);
  // Entries can be made on a suspended site, but visitors go on seeing the notice until it is
  // resumed.
  AddAll(site);
  ASSERT_TRUE(Answers("http://follow.example/old/", "has been suspended"));
  Must("webdomain.resume elid=" + site);
  ExpectAll("http://" + site);

  Must("webdomain.diraccess.user.edit sok=ok name=out passwd=out-secret plid=follow.example/closed");
  // A suspended user must stay locked out when the site is saved and written again, though the
  // password is right.
  Must("webdomain.diraccess.user.suspend elid=out plid=follow.example/closed");
  // `path` and `uri` are also fields of the lists' own forms. Coming with a save of the site, they
  // must not get into the entries.
  Edit(site, "su=bob secure=on cgi=off 'ipaddrs=192.0.2.1 2001:db8::1' path=/x uri=/x");
  ExpectAll("https://" + site);
  EXPECT_THAT(Get("https://follow.example/closed/", "-u out:out-secret"), HasSubstr(" 401 "));

  Sh("rm -f /etc/nginx/vhosts/bob/follow.example.conf /etc/apache2/vhosts/bob/follow.example");
  Edit(site, std::string("aliases=anew.example") + (HasApache ? " cgi=on" : ""));
  ASSERT_TRUE(Answers("https://anew.example/missing.html", "Our own notice"));
  ExpectAll("https://anew.example");

  // The site is deleted while its owner's data/etc is a link to /etc. The folder is put back
  // before the comparison.
  As("bob", "cd " + Root("../..") + " && mv data/etc data/etc2 && ln -s /etc data/etc");
  Must("webdomain.delete elid=" + site);
  As("bob", "cd " + Root("../..") + " && rm data/etc && mv data/etc2 data/etc");
  EXPECT_EQ(Configuration(), before);
}

// With `subdir` the name shop.auto.example shows the site's own folder shop, with `dir` a folder
// of that full name beside it. Hence the two texts, and /closed/ has to ask for the password in
// both.
TEST_F(Lists, AFolderIsProtectedInAutomaticSubdomainsToo) {
  const std::string site = "auto.example";
  Add(site, "'aliases=*.auto.example'");
  Protect(site, "closed");
  Put(site, "shop/closed/index.html", "Inside");
  Put("shop.auto.example", "closed/index.html", "Beside");
  for (const auto& [mode, text] : {std::pair{"subdir", "Inside"}, {"dir", "Beside"}}) {
    Edit(site, std::string("autosubdomain=autosubdomain_") + mode);
    ASSERT_TRUE(Answers("http://shop.auto.example/closed/", text, Ann));
    for (const char* url : {"http://shop.auto.example/closed/", "http://auto.example/closed/"})
      EXPECT_THAT(Get(url), HasSubstr(" 401 ")) << mode << ' ' << url;
  }
  Edit(site, "autosubdomain=off");
  Must("webdomain.diraccess.delete elid=/closed plid=" + site);
  // Once subdomains and protection are off, no rule for the folder may remain in the files of
  // either server.
  EXPECT_EQ(InPanel("grep -rs closed /etc/nginx/vhosts/bob/auto.* /etc/apache2/vhosts/bob/auto.*").text, "");
}

TEST_F(Lists, NoDetourLeadsPastAPassword) {
  const std::string site = "way.example";
  // A server may ask for the password or refuse altogether; either keeps the file closed.
  const auto closed = testing::AnyOf(HasSubstr(" 401 "), HasSubstr(" 403 "));
  Add(site, "autosubdomain=autosubdomain_subdir 'aliases=www.way.example *.way.example' analyzer=awstats");
  As("bob", "cd " + Root(site) + " && ln -sfn . way && ln -sfn . www");  // as they stay when Apache has gone
  for (const char* file : {"shop/a.png", "blog/it+s (x)/a.png", "webstat/a.png"}) Put(site, file, "For members");
  for (const char* file : {"blog/a.png", "blog/old/closed/a.png"}) Put(site, file, "For all");
  for (const char* path : {"closed", "shop"}) Protect(site, path);
  Must("webdomain.diraccess.add sok=ok name=ann passwd=ann-secret plid=way.example \"path=blog/it+s (x)\"");
  const auto expectNoLinksLead = [&] {
    // `way` and `www` are links to the folder itself, so each path reaches a protected file by
    // another spelling; %77 is the letter w. --path-as-is keeps curl from tidying the paths first.
    for (const char* path : {"/way/closed/a.png", "/www/way/closed/", "//%77ay/./closed/a.png", "/www/shop/a.png",
                             "/way/blog/it+s%20(x)/a.png"})
      EXPECT_THAT(Get("http://" + site + path, "--path-as-is"), closed) << path;
    EXPECT_THAT(Get("http://way.example/closed/a.png", Ann), HasSubstr("For members"));
    // Only /closed at the top is protected, not a folder of that name further down.
    EXPECT_THAT(Get("http://way.example/blog/old/closed/a.png"), HasSubstr("For all"));
  };
  ASSERT_TRUE(Answers("http://way.example/blog/it+s%20(x)/a.png", " 401 "));
  expectNoLinksLead();
  for (const char* url : {"http://shop.way.example/a.png", "http://blog.way.example/it+s%20(x)/a.png"})
    EXPECT_THAT(Get(url), closed) << url;
  EXPECT_THAT(Get("http://blog.way.example/a.png"), HasSubstr("For all"));

  // Now the subdomains show the site's root instead of its folders, so /blog is part of the path
  // again.
  Edit(site, "autosubdomain=off");
  ASSERT_TRUE(Answers("http://blog.way.example/blog/a.png", "For all"));
  expectNoLinksLead();

  for (const char* path : {"/", "webstat"}) Protect(site, path);
  // With its own entry gone, /webstat falls back under the password of "/", and opens only when
  // that goes too.
  Must("webdomain.diraccess.delete elid=/webstat plid=" + site);
  ASSERT_TRUE(Answers("http://way.example/blog/a.png", " 401 "));
  EXPECT_TRUE(Answers("http://way.example/webstat/a.png", "For members", Ann));
  EXPECT_THAT(Get("http://way.example/webstat/a.png"), closed);
  Must("webdomain.diraccess.delete elid=/ plid=" + site);
  EXPECT_TRUE(Answers("http://way.example/webstat/a.png", "For members"));
}

TEST_F(Lists, NoDetourLeadsThroughTheSubdomainsOfAnotherSite) {
  // The first site of its address; the others are on another one, and behind nginx unknown to Apache.
  AddSite("0.example", std::string(HasApache ? "cgi=on " : "") +
                           "autosubdomain=autosubdomain_dir 'aliases=*.0.example old.example'");
  for (const std::string site : {"other.example", "own.0.example"}) {
    AddSite(site, "ipaddrs=2001:db8::1");
    for (const char* file : {"closed/index.html", "closed/a.png"}) Put(site, file, "For members");
    Protect(site, "closed");
  }
  // The panel makes such links too: for an alias, and for the Unicode form of a name.
  As("bob", "cd " + Root("") +
                " && ln -s other.example link.example && ln -s own.0.example www.own.0.example && "
                "ln -s own.0.example свой.0.example && ln -s ../release app.0.example");
  for (const char* folder : {"sub.0.example", "new.example", "../release"}) Put(folder, "index.html", "Beside");
  Edit("0.example", "'aliases=*.0.example new.example www.0.example'");
  ASSERT_TRUE(Answers("http://new.example/", "Beside"));
  // A folder that belongs to no other site is still shown, even through a link that leads out.
  for (const char* url : {"http://sub.0.example/", "http://app.0.example/"}) EXPECT_THAT(Get(url), HasSubstr("Beside"));
  EXPECT_THAT(Get("http://www.0.example/"), HasSubstr("<h1>0.example"));
  // Sent to the address of 0.example under the names of sites that aren't served there. Its search
  // for a folder by host name must not end in theirs.
  for (const std::string host :
       {"other.example", "own.0.example", "link.example", "www.own.0.example", "свой.0.example"})
    for (const std::string path : {"/closed/", "/closed/a.png"})
      EXPECT_THAT(Get("http://0.example" + path, "-H 'Host: " + host + "'"), Not(HasSubstr("For members")))
          << host << path;
  Must("webdomain.delete 'elid=0.example, own.0.example, other.example'");
}

TEST_F(Lists, TheyReachANewTlsBlockThoughTheOwnerMayNotChangeThem) {
  Add("rights.example");
  AddAll("rights.example");
  const std::string rules = " plid=bob 'elid=webdomain.diraccess, webdomain.error, webdomain.redirect'";
  Must("userrights.suspend" + rules);
  // Makes sure that the right is really gone; otherwise the save below would prove nothing.
  EXPECT_NE(Call("webdomain.diraccess su=bob elid=rights.example").code, 0);
  // The new TLS block needs copies of all entries, made in a save by an owner who may not touch
  // the lists.
  Edit("rights.example", "su=bob secure=on");
  Must("userrights.resume" + rules);
  ExpectAll("https://rights.example");
}

TEST_F(Lists, WhatTheServerRefusesLeavesNoTraceAlsoOnASuspendedSite) {
  Add("refuse.example");
  for (const char* state : {"resume", "suspend"}) {
    Must(std::string("webdomain.") + state + " elid=refuse.example");
    // Covers the panel's temporary files too. `true` keeps the command successful when there are
    // none.
    const std::string before = Configuration() + Sh("cat var/usrtmp/panvera/bob/*/refuse.example* 2>/dev/null; true");
    EXPECT_THAT(Call("-o xml webdomain.error.edit sok=ok plid=refuse.example code=499 uri=/a").text,
                HasSubstr("configtest"));
    EXPECT_EQ(Configuration() + Sh("cat var/usrtmp/panvera/bob/*/refuse.example* 2>/dev/null; true"), before);
  }
  EXPECT_THAT(Must("webdomain.error elid=refuse.example"), Not(HasSubstr("499")));
}

// One certificate serves three sites, one of them suspended. Replacing it has to reach them all,
// and the issuer's certificate must come with `signed` and go with `alone`, which has none.
TEST_F(Lists, AChainComesAndGoesWithTheCertificateOfSeveralSites) {
  Sh("cd /root && new='openssl req -x509 -newkey rsa:2048 -nodes -days 9' && "
     "$new -subj /CN=Issuer -keyout ca.key -out ca.crt && $new -subj /CN=Alone -keyout alone.key -out alone.crt && "
     "$new -subj /CN=Signed -CA ca.crt -CAkey ca.key -keyout signed.key -out signed.crt");
  const auto replace = [](const std::string& name, const std::string& more) {
    Must("sslcert.hardreplace elid=bob%#%one.example \"crt=$(cat /root/" + name + ".crt)\" \"key=$(cat /root/" + name +
         ".key)\" " + more);
  };
  // s_client numbers the certificates it is sent: 0 is the site's own, 1 the one of its issuer.
  // The empty input ends the connection.
  const std::string shown = "openssl s_client -connect 192.0.2.1:443 -servername two.example </dev/null 2>&1";
  AddSite("one.example", "secure=on aliases=*.one.example");
  for (const char* site : {"two.example", "three.example"}) AddSite(site, "secure=on ssl_cert=one.example");
  Must("webdomain.suspend elid=three.example");
  replace("signed", "\"cacrt=$(cat /root/ca.crt)\"");
  EXPECT_TRUE(Soon(shown, "1 s:CN = Issuer"));
  replace("alone", "");
  EXPECT_TRUE(Soon(shown, "0 s:CN = Alone"));
  Must("webdomain.resume elid=three.example");
}

}  // namespace web::tests
