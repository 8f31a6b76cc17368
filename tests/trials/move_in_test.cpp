// A customer moves in from another server with this panel, by the wizard.
#include <kit/server.h>
#include <kit/system.h>

#include "customer.h"

namespace {

/// Amy's server is the old one. This is the new one, with a line between them.
class MoveIn : public trials::CustomerTest {
 protected:
  static void SetUpTestSuite() {
    CustomerTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    MakeCustomer();
    new_ = std::make_unique<testkit::System>(testkit::Packages{.installed = Debs});
    const std::string enter = "nsenter -n -t " + std::to_string(new_->Pid()) + " ip link ";
    testkit::Must(enter + "add eth0 type veth peer name line0 && " + enter + "set line0 netns " +
                  std::to_string(system().Pid()));
    Sh("ip addr add 198.51.100.1/24 dev line0 && ip link set line0 up && ln -sfn $PWD /usr/local/axo5 && "
       "sbin/webgated 198.51.100.1 1500 && mkdir -p /run/sshd && /usr/sbin/sshd");
    std::string software = AllSoftware;
    New("ip addr add 198.51.100.2/24 dev eth0 && ip link set eth0 up && echo nameserver 127.0.0.1 >/etc/resolv.conf && "
        "mkdir -p /etc/network && "
        "printf 'auto eth0\\niface eth0 inet static\\n\\taddress 198.51.100.2/24\\n' >/etc/network/interfaces && "
        "rm -rf var tmp etc/panvera* etc/*.cache && timeout 400 sbin/feature " +
        str::Replace(software, "+", "+panvera-pkg-"));
  }
  static void TearDownTestSuite() {
    new_.reset();
    CustomerTest::TearDownTestSuite();
  }

  /// Runs a line of shell in the new server's panel.
  static std::string New(const std::string& line) {
    const auto done = new_->Run("cd " + testkit::Quote(testkit::PanelDir()) + " && { " + line + "; }");
    if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
    return done.text;
  }

  /// Sends the wizard's last form, and returns its result.
  static std::string Import(const std::string& mode) {
    const axo_xml::XmlString page(New(
        "sbin/axoctl -m panvera -o xml userimport.users sok=ok snext=ok itype=panvera5_remote userlist=amy "
        "url=https://198.51.100.1:1500/panvera servername=198.51.100.1 remote_user=root ssh_port=22 auth_type=bykey "
        "ipaddrs=198.51.100.2 shell_auto=on import_files=on import_databases=on mysql_server=MySQL overwrite_mode=" +
        mode));
    New("for i in $(seq 300); do sbin/axoctl -m panvera -o xml user.edit elid=amy | grep -q '<active>on' && exit; "
        "sleep 0.2; done; exit 1");
    return page.GetRoot().Text("last_errors") + page.GetRoot().Text("last_stat");
  }

  inline static std::unique_ptr<testkit::System> new_;
};

TEST_F(MoveIn, BringsWhatACustomerHas) {
  const std::string key = New(
      "sbin/axoctl -m panvera userimport.panvera5_remote itype=panvera5_remote >/dev/null; cat etc/.ssh/master_id.pub");
  Sh("mkdir -p /root/.ssh && echo " + testkit::Quote(key) + " >>/root/.ssh/authorized_keys");
  // What she has made herself. She has no shell, so the old panel has to give her one for the while.
  Call("user.edit", "elid=amy&name=amy&preset=Small&limit_shell=off&" + std::string(Limits));
  Sh("mariadb -u amy_my -pamy-secret amy_my -e 'CREATE TABLE t (a TEXT); INSERT INTO t VALUES (\"my row\")' && "
     "printf 'Subject: letter\\n\\nfrom home\\n' >/tmp/letter && "
     "curl -sSk -T /tmp/letter -u box@amy.example:amy-secret imaps://192.0.2.1/INBOX && "
     "su -s /bin/sh amy -c 'cd && echo my page >www/elsewhere/own.txt'");
  const std::string before = Must("-o xml user.edit elid=amy");

  const std::string made = Import("append");
  for (const char* line : {"Users: made: 1,", "Domains: made: 3,", "Certificates: made: 2,", "Sites: made: 2,",
                           "Mailboxes: made: 2,", "FTP accounts: made: 2,", "Jobs: made: 3,"})
    EXPECT_THAT(made, testing::HasSubstr(line));
  // There is no PostgreSQL here. All else came.
  EXPECT_THAT(New("sbin/axoctl -m panvera problems | grep -i import"),
              testing::AllOf(testing::HasSubstr("amy_pg"), testing::Not(testing::ContainsRegex("\n.*\n"))));
  EXPECT_EQ(New("ls /var/www/amy/data/userimport_dump* 2>/dev/null || true"), "");
  EXPECT_EQ(Must("-o xml user.edit elid=amy"), before) << "the old server is as it was";

  // She gets in with her old passwords, what rested rests, and her records came along.
  const std::pair<const char*, const char*> seen[] = {
      {"sbin/axoctl -m panvera auth username=amy password=amy-secret", "level=16"},
      {"curl -sS -m 30 ftp://amy_ftp:amy-secret@198.51.100.2/", "elsewhere"},
      {"curl -sSk -m 30 -u box@amy.example:amy-secret imaps://198.51.100.2/", "INBOX"},
      {"curl -sSk --connect-to ::198.51.100.2: -u ann:amy-secret -w '%{http_code}' https://amy.example/closed/", "404"},
      {"curl -sSk --connect-to ::198.51.100.2: -w '%{redirect_url}' https://amy.example/old", "//far.example/new"},
      {"curl -sSk -m 30 -u box@amy.example:amy-secret 'imaps://198.51.100.2/INBOX;MAILINDEX=1'", "from home"},
      {"curl -sSk --connect-to ::198.51.100.2: https://amy.example/own.txt", "my page"},
      {"mariadb --no-defaults -u amy_reader -pamy-secret amy_my -e 'SELECT * FROM t'", "my row"},
      {"sbin/axoctl -m panvera -o xml email.edit elid=locked@amy.example", "<active>off"},
      {"sbin/axoctl -m panvera -o xml ftp.user.edit elid=amy_locked", "<active>off"},
      {"dig @127.0.0.1 +short txt note.alone.example", "one, two"},
      {"dig @127.0.0.1 +short txt alone.example", "ip4:198.51.100.2"},
  };
  for (const auto& [line, text] : seen)
    EXPECT_THAT(New("for i in $(seq 50); do " + std::string(line) + " 2>&1 | grep -F -- " + testkit::Quote(text) +
                    " && exit; sleep 0.2; done; " + line + " 2>&1 || true"),
                testing::HasSubstr(text));

  // Again, and nothing is doubled.
  EXPECT_THAT(Import("append"), testing::Not(testing::ContainsRegex("made: [1-9]|failed: [1-9]")));
}

}  // namespace
