/*
 * Runs the shared site cases against Apache alone and adds three of its own. They cover 40 slow
 * uploads at once, a home folder that lies behind a symbolic link, and a raised limit of places
 * for one visitor. Each sets up its own site first and then looks at it from outside, as a visitor
 * would.
 */
#include <web/tests/sites.h>

using Sites = web::tests::SitesOn<web::tests::Apache>;

#include <web/tests/site_cases.h>

// Many of one address send at once, and their programs wait for Apache's word before they send the body.
TEST_F(Sites, UploadsWithALongWayArrive) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("far.example", "cgi=on");
  Put("far.example", "a.cgi", "#!/bin/sh\nprintf 'Content-Type: text/plain\\n\\nGot '; wc -c");
  As("bob", "chmod 755 " + Root("far.example") + "/a.cgi");
  // A GET brings no body, so wc counts 0. It shows that the script runs before the crowd comes.
  ASSERT_TRUE(Answers("http://far.example/a.cgi", "Got 0"));
  // Each of the 40 threads sends its headers, reads the interim answer, sleeps four seconds and
  // only then sends 5000 bytes, so the requests are open side by side. Python adds up the True
  // values: 40 means that none was refused or cut short.
  EXPECT_EQ(Sh(R"(ip netns exec outside python3 -c "
import concurrent.futures, socket, time
def send(_):
  with socket.create_connection(('192.0.2.1', 80)) as one:
    one.sendall(b'POST /a.cgi HTTP/1.1\r\nHost: far.example\r\nConnection: close\r\n'
                b'Expect: 100-continue\r\nContent-Length: 5000\r\n\r\n')
    one.recv(999)
    time.sleep(4)
    one.sendall(b'x' * 5000)
    return b'Got 5000' in one.makefile('rb').read()
print(sum(concurrent.futures.ThreadPoolExecutor(40).map(send, range(40))))
")"),
            "40\n");
}

// Web developers' tools keep each version of a site in a folder of its own, and a link to the newest.
TEST_F(Sites, ASiteBehindALinkCanBeSavedAsLongAsThatStaysInTheHome) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("deployed.example", "home=shop/current/public");
  As("bob", "cd /var/www/bob/data/shop && mkdir releases && mv current releases/1 && ln -s releases/1 current");
  Edit("deployed.example", "secure=on cgi=on");
  EXPECT_TRUE(Answers("https://deployed.example/", "<h1>deployed.example"));
  EXPECT_EQ(Sh("stat -c %U /var/www/bob/data/shop/releases/1/public/cgi-bin"), "bob\n");

  Sh("mkdir -p /srv/out/public");
  // Without -n, ln would follow the old link and put the new one inside the folder it leads to.
  As("bob", "ln -sfn /srv/out /var/www/bob/data/shop/current");
  EXPECT_NE(Call("webdomain.edit sok=ok elid=deployed.example analyzer=webalizer").code, 0);
  EXPECT_EQ(Sh("ls -A /srv/out/public"), "");
}

TEST_F(Sites, AVisitorMayHaveThousandsOfPlaces) {
  AddSite("balanced.example", "'ipaddrs=192.0.2.1 2001:db8::1'");
  // grep ends the chain before the restart if sed found nothing to replace.
  Sh("sed -i 's/PANVERA_VISITOR_PLACES=100/PANVERA_VISITOR_PLACES=2000/' /etc/apache2/envvars && "
     "grep PANVERA_VISITOR_PLACES=2000 /etc/apache2/envvars && systemctl restart apache2");
  ASSERT_TRUE(Answers("http://balanced.example/", "<h1>balanced.example"));
  EXPECT_THAT(Get("http://balanced.example/", "", Ip6), testing::HasSubstr("<h1>balanced.example"));
}
