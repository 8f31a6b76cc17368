// The life of a MariaDB in a container, step by step.
#include <kit/browser.h>
#include <kit/panel.h>

using testing::HasSubstr;
using testing::Not;

namespace {

// The tests tell one story on one machine and depend on the order in which they are written. A
// server called "box" is made, filled with ann's database "shop", renamed to "crate", deleted and
// made again on its data. A test run alone, or moved, won't find what it builds on.
class Container : public testkit::PanelTest {
 protected:
  // The quote, the backslash and the spaces are there to break any step that passes the password
  // on without quoting it.
  static inline const std::string image = "127.0.0.1:5000/mariadb:10.11", password = "it's \\ a secret";

  static void SetUpTestSuite() {
    if (!Host({.installed = "mariadb-server mariadb-client docker-registry docker.io"})) return;
    AddUser("ann", "limit_db=5 limit_db_users=5");
  }

  // Submits the form for a new server. Callers can append further parameters to the result.
  static std::string Add(const std::string& name, const std::string& version = image) {
    return "db.server.edit sok=ok type=mysql password=other-secret name=" + name + " version=" + version;
  }
  // --no-defaults must be the first option. -N leaves out the column names, so that results can be
  // compared whole, as with "7\n". The port is fixed, as the tests keep one server at a time.
  static std::string Client(const std::string& host, const std::string& login, const std::string& sql) {
    return "mariadb --no-defaults -N --connect-timeout 5 -P 3310 -h " + host + " " + login + " -e " +
           testkit::Quote(sql);
  }
  static std::string Shop(const std::string& sql, const std::string& host = "127.0.0.1") {
    return Client(host, "-u shop -pshop-secret shop", sql);
  }
  // Reads the row that HoldsDatabasesLikeAnyServer inserts, so it means nothing before that test.
  static bool ShopWorks(const std::string& host = "127.0.0.1") {
    return InPanel(Shop("SELECT n FROM t", host)).text == "7\n";
  }
  // Runs the client in another network namespace, so that to the server it comes from a different
  // host.
  static bool ShopWorksFromOutside() {
    return InPanel("ip netns exec outside " + Shop("SELECT n FROM t", "192.0.2.1")).text == "7\n";
  }
  /// A new server takes minutes on a busy machine.
  static bool Slowly(const std::string& line) {
    // Tries again every two seconds and gives up after 400, when timeout's exit code makes the
    // result false.
    return InPanel("timeout 400 sh -c " + testkit::Quote("until " + line + "; do sleep 2; done")).code == 0;
  }
  // Lists stopped containers as well, so an empty result means that none is left.
  static std::string Containers() { return InPanel("docker ps -a --format '{{.Names}} {{.Ports}}'").text; }
  // Empty when the request succeeds, so comparing with "" is enough to demand a failure.
  static std::string Failure(const std::string& request) {
    const auto reply = Call(request);
    return reply.code == 0 ? "" : reply.text;
  }
};

TEST_F(Container, TheEngineIsInstalledWhenItIsFirstWanted) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=db.server.edit");
  browser.Type("[name=version]", "mariadb:10.11");
  // The host field hides as soon as an image is chosen, before Docker is there, since the form's
  // event doesn't need the engine.
  browser.Await("#field-host[hidden]");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("main"), HasSubstr("needs Docker"));
  browser.Press(".empty a");
  EXPECT_THAT(browser.Text("main"), HasSubstr("Install Docker"));
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Software");
  Software("+docker");  // waits for the task
  // OwnAddresses reads this setting. Without it database users would get no address for this
  // machine's programs.
  EXPECT_THAT(InPanel("cat etc/panvera.conf.d/*docker.conf").text, HasSubstr("DockerIntIp 172.17.0.1"));
  EXPECT_EQ(InPanel("id -nu 999").text, "container-mysql\n");
  const auto made =
      InPanel("bash " + testkit::Quote(testkit::SourceDir() + "/panel/database/container/tests/image.sh"));
  ASSERT_EQ(made.code, 0) << made.text;
}

TEST_F(Container, IsNeverOpenWithoutAPassword) {
  InPanel("systemd-run -q -u intruder sh -c " +
          testkit::Quote("for i in $(seq 600); do for to in 127.0.0.1:3310 172.17.0.2:3306; do"
                         " mariadb --no-defaults --connect-timeout 1 -h $${to%:*} -P $${to#*:} -u root -e 'SELECT 1'"
                         " >>/tmp/entered 2>>/tmp/refused; done; sleep 0.5; done"));
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=db.server.edit");
  browser.Type("[name=version]", image);
  browser.Await("#field-host[hidden]");
  browser.Type("[name=name]", "box");
  browser.Type("[name=password]", password);
  browser.Eval("document.querySelector('form.sheet button.main').click() || ''");  // Press has too little patience
  ASSERT_TRUE(Slowly("sbin/axoctl -m panvera db.server | grep -w box")) << Complaints();
  browser.Open(PanelUrl + "?func=db.server");
  EXPECT_THAT(browser.Text("tbody"), testing::AllOf(HasSubstr("127.0.0.1:3310"), HasSubstr("Docker")))
      << browser.Text("main");
  EXPECT_EQ(browser.Errors(), "");

  // Proves that the loop has met a running server. Without this the empty file checked next would
  // prove nothing.
  EXPECT_TRUE(Soon("cat /tmp/refused", "Access denied"));
  EXPECT_EQ(InPanel("systemctl stop intruder; cat /tmp/entered").text, "");
  // A client inside the container gets no password-free way in either.
  EXPECT_NE(InPanel("docker exec box mysql -e 'SELECT 1'").code, 0);
  EXPECT_EQ(InPanel(Client("127.0.0.1", "-u root -p" + testkit::Quote(password), "SELECT 1")).text, "1\n");
  // By itself one connection or user could take all that the server has, and with a binary log only root made triggers.
  EXPECT_EQ(
      InPanel(Client("127.0.0.1", "-u root -p" + testkit::Quote(password),
                     "SELECT @@max_prepared_stmt_count, @@log_bin_trust_function_creators, @@max_user_connections,"
                     " @@tmp_disk_table_size >> 30, @@innodb_temp_data_file_path"))
          .text,
      "1048576\t1\t100\t5\tibtmp1:12M:autoextend:max:5G\n");
  EXPECT_EQ(Containers(), "box 127.0.0.1:3310->3306/tcp\n");
  EXPECT_THAT(InPanel("docker inspect -f '{{.HostConfig.LogConfig.Config}}' box").text, HasSubstr("max-size:10m"));
  // A program in the container must not be able to add settings that the server would read at its
  // next start.
  EXPECT_NE(InPanel("docker exec box touch /etc/mysql/conf.d/planted").code, 0);
  // The folder holds only the panel's own file, and grep counts no line of the log with the
  // password in it.
  EXPECT_EQ(InPanel("ls -A /etc/tvomysql/box; grep -c 'a secret' var/panvera.log").text, "custom.cnf\n0\n");
}

/// Whoever gets into a server owns its data, and those of all containers have one owner.
TEST_F(Container, LeavesNobodyAProgramThatRunsAsTheOwnerOfAllData) {
  const std::string data = "/var/lib/mysql", program = data + "/way";
  // Plants a copy of cat with the setuid and setgid bits in the data, and opens the folder's mode
  // as the server itself could.
  InPanel("docker exec box sh -c 'cat /usr/bin/cat >" + program + "; chmod 6755 " + program + "; chmod 755 " + data +
          "'");
  // The bits do arrive on the host, so the refusal below comes from the way to the file and not
  // from bits that were lost.
  EXPECT_EQ(InPanel("stat -c %A /var/lib/mariadb-10.11/way").text, "-rwsr-sr-x\n");
  const auto got = InPanel("runuser -u ann -- /var/lib/mariadb-10.11/way /proc/self/status");
  EXPECT_THAT(got.text, HasSubstr("Permission denied"));
  InPanel("rm /var/lib/mariadb-10.11/way");
}

TEST_F(Container, HoldsDatabasesLikeAnyServer) {
  Must("db.edit sok=ok su=ann server=box name=shop username=shop password=shop-secret");
  // This 7 is what ShopWorks looks for in all later tests.
  ASSERT_EQ(InPanel(Shop("CREATE TABLE t (n INT); INSERT INTO t VALUES (7)")).text, "");
  // The user has been given the bridge address behind the scenes, and the form must not show it.
  EXPECT_THAT(Must("db.users.edit su=ann 'plid=shop->box' elid=shop"), Not(HasSubstr("172.17")));
  Must("db.dump server=box name=shop backuptmpdir=/var/www/ann/data");
  // With the table gone, ShopWorks can succeed below only on what the restore brings back.
  InPanel(Shop("DROP TABLE t"));
  Must("db.restore su=ann type=db server=box name=shop path=/var/www/ann/data/shop.sql");
  EXPECT_TRUE(ShopWorks());
  // What the server has done for others would stand in a gap that this column has.
  InPanel(Shop("SELECT REPEAT('secret', 100000)"));
  const std::string crafted = "CONCAT(x'040100B90BB80B0300', REPEAT(x'00', 3000), 'a', x'2176')";
  // REPLACE drops the zero bytes and LENGTH counts the rest. A gap filled with leftover text
  // instead of zeros would give more than 12.
  EXPECT_EQ(InPanel(Shop("SELECT LENGTH(REPLACE(COLUMN_ADD(" + crafted + ", 'b', 2), x'00', ''))")).text, "12\n");
  // Leaves a connection open across the suspension, which has to end it and not only refuse new
  // logins.
  InPanel("(setsid " + Shop("SELECT 1 + SLEEP(600)") + " >/tmp/stayed 2>&1 &)");
  // Waits until the query is really running, or the suspension might come before the connection.
  ASSERT_TRUE(Soon(Shop("SHOW PROCESSLIST"), "SLEEP(600)"));
  Must("user.suspend elid=ann");
  EXPECT_TRUE(Soon("cat /tmp/stayed", "Lost connection"));
  EXPECT_FALSE(ShopWorks());
  Must("user.resume elid=ann");
  EXPECT_TRUE(ShopWorks());
}

TEST_F(Container, RestartsForASettingAndOutlivesABadOne) {
  const std::string set = "db.server.settings.edit sok=ok plid=box use_custom=on ";
  Must(set + "elid=max-connections str_value=77");
  // The bad value must be refused with word that the earlier settings are back. The 77 read next
  // shows that the server runs, and with the value set before.
  EXPECT_THAT(Failure(set + "elid=sql-mode str_value=nonsense"), HasSubstr("earlier settings"));
  EXPECT_EQ(InPanel(Shop("SELECT @@max_connections")).text, "77\n");
  EXPECT_THAT(InPanel("cat /etc/tvomysql/box/custom.cnf").text, Not(HasSubstr("nonsense")));
}

/// While it is down, any customer can take its port, and ask for the password in clear as a server may.
TEST_F(Container, TellsItsPasswordToNobodyElse) {
  const std::string impostor =
      "sub answer { print $c substr(pack(q(V), length $_[1]), 0, 3), chr $_[0], $_[1]; sysread $c, $_, 9999 } $| = 1;"
      " my $l = IO::Socket::INET->new(LocalAddr => q(127.0.0.1), LocalPort => 3310, Listen => 9, ReuseAddr => 1);"
      " while ($c = $l->accept) { $c->autoflush(1);"
      " answer(0, qq(\\x0a5.7.1\\0) . pack(q(V), 1) . qq(12345678\\0) . pack(q(vCvvC), 0xf7ff, 33, 2, 8, 21) ."
      " qq(\\0) x 10 . qq(123456789012\\0mysql_native_password\\0));"
      " answer(2, qq(\\xfemysql_clear_password\\0)); print qq(called $_\\n) }";
  // Frees port 3310, which the impostor could not take otherwise.
  InPanel("docker stop box");
  InPanel("systemd-run -q --unit=impostor --uid=ann -p StandardOutput=file:/tmp/told perl -MIO::Socket::INET -e " +
          testkit::Quote(impostor));
  // Only once it listens do the calls below have somebody to talk to.
  ASSERT_TRUE(Soon("ss -Htln sport = 3310", "127.0.0.1"));
  EXPECT_NE(Failure("db.server.settings elid=box"), "");
  EXPECT_FALSE(ShopWorks());
  // The impostor prints a line after each exchange, so an empty file means that no client went
  // through with one.
  EXPECT_EQ(InPanel("systemctl stop impostor; cat /tmp/told").text, "");
  // The container has to start without the panel's copy of the library. The exit code is kept
  // aside, so the file goes back even when the start fails.
  const auto start =
      InPanel("mv lib/cleanmemory.so tmp/; docker start box; code=$?; mv tmp/cleanmemory.so lib/; exit $code");
  EXPECT_EQ(start.code, 0) << "the panel is gone, or an earlier version again: " << start.text;
  Must("docker.check.restart container=box");

  // On a busy server who asks may come from any port. He gets none of these, from which nobody else may speak.
  EXPECT_EQ(InPanel("range=/proc/sys/net/ipv4/ip_local_port_range; echo 3320 3331 >$range; "
                    "runuser -u ann -- timeout 9 bash -c '</dev/tcp/127.0.0.1/5000'; code=$?; "
                    "echo 32768 60999 >$range; exit $code")
                .code,
            0);
}

TEST_F(Container, RefusesWhatWouldHarmOthers) {
  // A container that the panel doesn't know, to hold a name that a server might want.
  InPanel("docker create --name stranger " + image);
  const std::pair<std::string, std::string> cases[] = {
      {Add("twin"), "only once"},
      {Add("any", "alpine"), "alpine"},
      {Add("../up"), "only letters"},
      {Add("absent", "127.0.0.1:5000/mysql:8.0"), "could not be downloaded"},
      {"db.server.edit sok=ok elid=box name=stranger", "There is a container"},
      {"db.server.edit sok=ok elid=box remote_access=on ip_select=2001:db8::1", "choose an IPv4"},
      {"docker.exec command=restart container=stranger", "no container"},
      {"feature.suspend elid=docker", "box"}};
  // Each request must fail, and with the words that belong to its own reason.
  for (const auto& [request, words] : cases) EXPECT_THAT(Failure(request), HasSubstr(words)) << request;
  // Also shows that the refused rename has left the stranger's container alone, as there is still
  // one to remove.
  EXPECT_EQ(InPanel("docker rm stranger").code, 0);
  // The command fails only if both folders are missing, so a refused server has left neither data
  // nor settings behind.
  EXPECT_NE(InPanel("ls -d /var/lib/mysql-8.0 || ls -d /etc/tvomysql/absent").code, 0);
  InPanel("mkdir -p /var/lib/mysql-8.0/shop");  // of a server that the panel's database doesn't know
  EXPECT_THAT(Failure(Add("absent", "127.0.0.1:5000/mysql:8.0")), HasSubstr("holds data"));
  // rmdir takes only an empty folder, so the refused request has put nothing beside the planted
  // one.
  EXPECT_EQ(InPanel("rm -r /var/lib/mysql-8.0/shop && rmdir /var/lib/mysql-8.0").code, 0);
  EXPECT_TRUE(ShopWorks());
}

TEST_F(Container, IsRebuiltForAnotherNameOrAddress) {
  Must("db.server.edit sok=ok elid=box name=crate remote_access=on ip_select=192.0.2.1");
  // Loopback stays published beside the chosen address, on the same port.
  const std::string both = "crate 127.0.0.1:3310->3306/tcp, 192.0.2.1:3310->3306/tcp\n";
  EXPECT_EQ(Containers(), both);
  EXPECT_TRUE(ShopWorks()) << "sites know it by this address";
  // The port is open to the outside now, but the user isn't yet: his own list of addresses decides
  // that.
  EXPECT_FALSE(ShopWorksFromOutside());
  const std::string user = "db.users.edit su=ann 'plid=shop->crate' elid=shop ";
  Must(user + "sok=ok remote_access=on addr_list=192.0.2.2");
  // Sends no remote_access, so the addresses set one line above must stay.
  Must(user + "sok=ok password=shop-secret");
  Must(user + "sok=ok hide_remote_access=on remote_access=off addr_list=");  // as a page does that doesn't show them
  EXPECT_THAT(Must(user), HasSubstr("addr_list: 192.0.2.2\n"));
  EXPECT_TRUE(ShopWorksFromOutside());
  // From this machine through the public address, which works because the server's address is
  // among the user's own ones.
  EXPECT_TRUE(ShopWorks("192.0.2.1"));

  // The page refuses the password after the rebuilding.
  EXPECT_NE(Failure("db.server.edit sok=ok elid=crate name=box remote_access=off password=wrong"), "");
  // The rebuilt container has to give way again to the old one, with its name and both addresses.
  EXPECT_EQ(Containers(), both);
  EXPECT_TRUE(ShopWorksFromOutside());
}

TEST_F(Container, OneHostLeavesPlacesForOthers) {
  // One host tries to hold 300 connections, far more than the 77 that an earlier test has allowed
  // the server. They stay open while the next check runs, and the whole thing ends within 20
  // seconds.
  InPanel(R"sh(ip netns exec outside timeout 20 python3 -c "
import socket, time
held = []
for _ in range(300):
    try: held.append(socket.create_connection(('192.0.2.1', 3310), 1))
    except OSError: pass
time.sleep(20)" >/dev/null 2>&1 & sleep 5)sh");
  EXPECT_TRUE(ShopWorks("192.0.2.1"));
}

TEST_F(Container, StartsBeforeItsAddressIsThere) {
  InPanel("ip addr add 192.0.2.9/24 dev eth0");
  Must("db.server.edit sok=ok elid=crate remote_access=on ip_select=192.0.2.9");
  // The engine starts again while the address it should publish on is gone from the machine.
  InPanel("ip addr del 192.0.2.9/24 dev eth0; systemctl restart docker");
  EXPECT_EQ(Containers(), "crate 127.0.0.1:3310->3306/tcp, 192.0.2.9:3310->3306/tcp\n");
  InPanel("ip addr add 192.0.2.9/24 dev eth0");
  // The port answers once the address is back, with no further restart.
  EXPECT_TRUE(Soon(Shop("SELECT n FROM t", "192.0.2.9"), "7"));
  // Later tests expect the server on this address again.
  Must("db.server.edit sok=ok elid=crate remote_access=on ip_select=192.0.2.1");
  InPanel("ip addr del 192.0.2.9/24 dev eth0");
}

TEST_F(Container, IsPutBackAfterAKill) {
  InPanel(
      "(setsid sbin/axoctl -m panvera db.server.edit sok=ok elid=crate name=half remote_access=off >/dev/null 2>&1 &)");
  // Polls without a pause, to kill the panel in the short time after the new container has
  // appeared.
  InPanel("timeout 60 sh -c 'until docker container inspect half; do :; done'; " + CrashPanel);
  Restart();
  // The kill may fall before or after the row is renamed, and both outcomes are right. What counts
  // is that the one container left fits the server in the list.
  const bool renamed = Must("db.server").find("half") != std::string::npos;
  EXPECT_EQ(Containers(), renamed ? "half 127.0.0.1:3310->3306/tcp\n"
                                  : "crate 127.0.0.1:3310->3306/tcp, 192.0.2.1:3310->3306/tcp\n");
  EXPECT_TRUE(ShopWorks(renamed ? "127.0.0.1" : "192.0.2.1"));
}

TEST_F(Container, GoesWithItsServerAndComesBackOnItsData) {
  InPanel("systemctl stop docker.socket docker");
  // With the engine down the deletion is to be refused, and the result isn't looked at: the
  // deletion after the start shows that the server was still there. Both names are given because
  // the test before may end with either.
  Call("db.server.delete 'elid=crate, half'");
  InPanel("systemctl start docker");
  Must("db.server.delete 'elid=crate, half'");
  EXPECT_EQ(Containers(), "");
  // Takes up the kept data under a new name. The password in the request gives way to the stored
  // one, and "*" becomes 0.0.0.0.
  Must(Add("again") + " 'ip_select=*'");
  EXPECT_EQ(Containers(), "again 0.0.0.0:3310->3306/tcp\n");
  // The same address and port under another name would be the same server twice.
  EXPECT_THAT(Failure("db.server.edit sok=ok type=mysql name=twin host=127.0.0.1:3310 username=root password=x"),
              HasSubstr("in the list already"));
  // The 7 has survived the deletion of its server, as only the container was removed.
  EXPECT_TRUE(ShopWorks());
  Must("db.edit sok=ok su=ann server=again name=blog username=blog password=blog-secret");
  EXPECT_THAT(Must("db su=ann"), HasSubstr("192.0.2.1:3310"));
  // With a mail server beside it the kernel leads no connection of this machine to the container.
  InPanel("sed 's/@NAME@/mail/; s/@PORTS@/25/; s/@COUNT@/60/; /@ACCOUNT@/d' etc/features/guests.nft | nft -f -");
  EXPECT_EQ(InPanel(Client("192.0.2.1", "-u blog -pblog-secret blog", "SELECT 1")).text, "1\n");

  // Without its data the image would make a root who needs no password.
  Must("db.server.delete elid=again");
  InPanel("rm -r /var/lib/mariadb-10.11");
  // Nor may what a kill has left of a new server pass for those data.
  InPanel("(setsid sbin/axoctl -m panvera " + Add("cut") + " >/dev/null 2>&1 &)");
  // The folder appears early in the making of a server, so the kill leaves it unfinished.
  ASSERT_TRUE(Slowly("test -d /var/lib/mariadb-10.11"));
  InPanel(CrashPanel);
  Restart();
  // The panel may still be taking back what the kill has left.
  EXPECT_TRUE(
      Slowly("{ sbin/axoctl -m panvera db.server.delete elid=cut; sbin/axoctl -m panvera " + Add("fresh") + "; }"));
  // The new server must not have started on the leftovers, where root might have no password.
  EXPECT_THAT(InPanel(Client("127.0.0.1", "-u root", "SELECT 1")).text, HasSubstr("Access denied"));
  Must("db.server.delete elid=fresh");
  Software("-docker");
  // Removing the feature has to stop the engine too, not only take it off the list.
  EXPECT_NE(InPanel("pidof dockerd").code, 0);
}

}  // namespace
