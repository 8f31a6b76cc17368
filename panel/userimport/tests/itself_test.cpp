// A server from which a customer moves into itself: what the panel tells is what the panel takes.
#include <kit/panel.h>
#include <kit/server.h>
#include <kit/service.h>

namespace {

using testing::HasSubstr;

struct Itself : testkit::PanelTest {
  static void SetUpTestSuite() {
    if (!Host({.installed = "mariadb-server mariadb-client openssh-server"})) return;
    Software("+mysql");
    AddUser("amy", "limit_db= limit_db_users=9 limit_quota=500");
  }
};

TEST_F(Itself, KeepsWhatItHas) {
  Must("db.edit sok=ok su=amy server=MySQL name=shop username=amy_my password=amy-secret");
  Must("db.users.edit sok=ok su=amy plid='shop->MySQL' username=reader password=amy-secret select=on");
  const auto in = [](const std::string& line) {
    const auto done = InPanel(line);
    EXPECT_EQ(done.code, 0) << line << "\n" << done.text;
    return done.text;
  };
  in("mariadb -u amy_my -pamy-secret shop -e \"CREATE TABLE t (a TEXT); INSERT INTO t VALUES ('my row')\"");
  // As the panel writes them for sites whose PHP runs by itself.
  in("cd ~amy && mkdir php-bin && echo here >php-bin/php && echo here >php-bin/.php.ini && chown -R amy: php-bin && "
     "chmod 0555 php-bin/php && chmod 0400 php-bin/.php.ini");
  // Root's own start-up files would take seconds for each command.
  in("rm -f /root/.bashrc; ln -sfn $PWD /usr/local/axo5; mkdir -p /run/sshd /root/.ssh && /usr/sbin/sshd -o "
     "ListenAddress=127.0.0.2 && "
     "ssh-keygen -q -N '' -f etc/k && "
     "cat etc/k.pub >>/root/.ssh/authorized_keys && sbin/webgated 127.0.0.1 1500");
  const std::string before = Must("-o xml user.edit elid=amy"), rights = Must(
                                                                    "-o xml db.users.edit elid=reader "
                                                                    "plid='shop->MySQL'");
  in("printf '%s\\n' 'username = amy' 'remote_type = panvera5mintu' 'url = https://127.0.0.1:1500/panvera' "
     "'root_auth = ended' 'login = root' 'auth_type = bykey' \"masterkey = $PWD/etc/k\" 'servername = 127.0.0.2' "
     "'ssh_port = 22' 'import_files = on' 'import_databases = on' 'overwrite = on' 'mysql_server = MySQL' "
     "\"userhomedir = $(getent passwd amy | cut -d: -f6)\" >etc/params; cp etc/params var/params");
  const auto done = InPanel("sbin/userimport var/params");
  EXPECT_TRUE(done.code == 0) << done.text;
  EXPECT_EQ(Must("-o xml user.edit elid=amy"), before);
  EXPECT_EQ(Must("-o xml db.users.edit elid=reader plid='shop->MySQL'"), rights);
  EXPECT_THAT(in("mariadb -u reader -pamy-secret shop -e 'SELECT * FROM t'"), HasSubstr("my row"));
  EXPECT_EQ(Must("-o xml problems").find("<elem>"), std::string::npos)
      << in("grep -vE 'TRACE|curl.cpp' var/userimport.log");

  // By a mistake of an administrator, the old files would go for the new ones, which are the same.
  Must("admin.edit sok=ok name=boss passwd=boss-secret super=on");
  EXPECT_THAT(Call("userimport.users sok=ok snext=ok itype=panvera5_remote url=https://127.0.0.1:1500/panvera "
                   "servername=127.0.0.1 remote_user=boss auth_type=bypassword passwd=boss-secret userlist=amy "
                   "same_users=amy overwrite_mode=replace import_files=on ipaddrs=192.0.2.1")
                  .text,
              HasSubstr("leads to this server itself"));

  // From a server at another address than here, as in a container: her site goes on asking there.
  Must("db.server.edit sok=ok elid=MySQL host=localhost:3306");
  in("cp etc/params var/params; sbin/userimport var/params");
  EXPECT_THAT(Must("problems"), HasSubstr("was at localhost:3306 there"));

  // The server is switched off while the task runs.
  in("cp etc/params var/userimport_params.abcdef");
  Must("user.suspend elid=amy");
  Restart();
  EXPECT_TRUE(Soon("ls var | grep userimport_params || echo gone", "gone"));
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml user.edit elid=amy", "<active>on"));

  // The copying has filled the disk, and she can't be woken in the end.
  Must("user.suspend elid=amy");
  in("cp etc/params var/userimport_params.abcdef; printf '#!/bin/sh\nexit 1\n' >/usr/local/sbin/usermod; "
     "chmod +x /usr/local/sbin/usermod; sbin/userimport var/userimport_params.abcdef; rm /usr/local/sbin/usermod");
  EXPECT_THAT(Must("-o xml user.edit elid=amy"), HasSubstr("<active>off"));
  Must("userimport.continue");
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml user.edit elid=amy", "<active>on"));
  EXPECT_TRUE(Soon("ls var | grep userimport_params || echo gone", "gone"));

  // What comes for a customer who was deleted is nothing for the next one of her name.
  in("cp etc/params var/userimport_params.abcdef");
  Must("user.delete elid=amy");
  AddUser("amy");
  Must("user.suspend elid=amy");
  Must("userimport.continue");
  EXPECT_TRUE(Soon("ls var | grep userimport_params || echo gone", "gone"));
  EXPECT_THAT(Must("-o xml user.edit elid=amy"), HasSubstr("<active>off"));
}

// The panel itself makes the user: the other server may belong to anybody.
TEST_F(Itself, AServerSaysOfAUserOnlyWhatAnAdministratorCouldEnter) {
  const testkit::Service other(
      [](const testkit::Service::Request& request) {
        const std::string asked = request.target + "&" + request.body;
        const auto is = [&asked](const char* func) { return asked.find(std::string("func=") + func) != asked.npos; };
        // Without any database server there its administrator is refused the list, too.
        if (is("db&")) return testkit::Service::Answer{"<doc><error type='access' object='function'/></doc>"};
        return testkit::Service::Answer{
            is("user.edit")
                ? "<doc><name>zed</name><fullname>Zed</fullname><limit_db>3</limit_db><limit_shell>on</limit_shell>"
                  "<backup_token>type=local;path=/srv</backup_token><tag>7</tag><sok>no</sok></doc>"
                : "<doc><auth id='s' level='30'>s</auth><product>Panvera Mintu 5</product><ok/></doc>"};
      },
      {.port = 1501, .certificate = testkit::Certificate("localhost"), .system = system().Pid()});
  Must(
      "userimport.users sok=ok snext=ok itype=panvera5_remote url=https://localhost:1501/panvera servername=localhost "
      "remote_user=root auth_type=bypassword passwd=x userlist=zed shell_auto=on import_databases=on "
      "overwrite_mode=append");
  EXPECT_THAT(Must("user.edit elid=zed"), testing::AllOf(HasSubstr("fullname: Zed"), HasSubstr("limit_db: 3")));
  EXPECT_THAT(InPanel("grep 'func=user.edit.*name=zed' var/panvera.log").text,
              testing::AllOf(HasSubstr("limit_db=3"), testing::Not(HasSubstr("backup_token")),
                             testing::Not(HasSubstr("tag=7"))));
}

}  // namespace
