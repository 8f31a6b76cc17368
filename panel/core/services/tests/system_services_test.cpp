/*
 * Drives real nginx, postfix and cron daemons on a test host, through the panel's commands and
 * behind its back with systemctl and kill, and then reads the rows of the services list, the
 * daemons' pid files and the list of problems. The tests share one machine, so those that spoil a
 * configuration or move a directory put it back before they end. The monitor's cron job is taken
 * out, so that it runs just when a test calls it and pids can be compared around a run.
 */
#include <gmock/gmock.h>
#include <kit/panel.h>

namespace {

using testing::HasSubstr;
using testing::Not;

class SystemServicesTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "nginx-light postfix"})) return;
    // The test calls the monitor itself.
    InPanel("echo 'Option DoNotRestoreTasks' >>etc/panvera.conf; crontab -l | grep -v srvmon | crontab -");
    Must("services.resume 'elid=nginx, postfix, cron'");
  }

  /// A line that prints the service's row as "state=started name=nginx ...".
  static std::string Row(const std::string& name) {
    // The first line of the output gives the column titles, and the row whose second column is the
    // name is printed as title=value pairs, each with a space after it. That is why tests can look
    // for " mon=on" with a space in front: a column whose title merely ends in "mon" doesn't
    // match.
    return "sbin/axoctl -m panvera services | awk -v name=" + name +
           R"( 'NR == 1 { split($0, head) } $2 == name { for (i = 1; i <= NF; ++i) printf "%s=%s ", head[i], $i }')";
  }
  static std::string Pid(const std::string& file) { return InPanel("cat " + file).text; }
  // ASSERT_EQ leaves only this function when it fails; the test that called it is marked as failed
  // but goes on.
  static void Monitor() { ASSERT_EQ(InPanel("addon/srvmon").code, 0); }

  static inline const std::string NginxPid = "/run/nginx.pid", PostfixPid = "/var/spool/postfix/pid/master.pid";
  static inline const std::string Probe = "monitoring.add sok=ok custom=on service_ip=127.0.0.1 ";
};

TEST_F(SystemServicesTest, ThePageTellsWhatRuns) {
  const std::pair<std::string, std::string> cases[] = {{"nginx", NginxPid}, {"postfix", PostfixPid}};
  for (const auto& [name, pid] : cases) {
    EXPECT_TRUE(Soon(Row(name), "state=started"));
    // The daemon dies without an order from the panel, so the page can show it as stopped only by
    // looking at the system, not by remembering its own last order.
    InPanel("kill -9 $(cat " + pid + ")");
    EXPECT_TRUE(Soon(Row(name), "state=stopped"));
    Must("services.resume elid=" + name);
    EXPECT_TRUE(Soon(Row(name), "state=started"));
  }
  Must("services.enable elid=nginx");
  EXPECT_TRUE(Soon(Row("nginx"), "autostart=yes"));
  Must("services.disable elid=nginx");
  EXPECT_TRUE(Soon(Row("nginx"), "autostart=no"));
  EXPECT_THAT(Call("services.enable elid=nothing").text, HasSubstr("could not be set"));
}

TEST_F(SystemServicesTest, AStartThatFailsSaysWhy) {
  // Both are stopped first, so that the resume below has to start them with the spoiled files;
  // daemons that still ran would have kept their old configuration.
  Must("services.suspend 'elid=nginx, postfix'");
  // The reason comes after many other lines.
  InPanel(
      "(yes 'ssl_protocols TLSv1.2;' | head -20; echo 'nonsense;') >/etc/nginx/conf.d/bad.conf;"
      "cp /etc/postfix/main.cf /root; echo bad >>/etc/postfix/main.cf");
  // The call itself succeeds though neither service starts: the failures are told per service
  // inside the XML, and no group of successes may appear in it.
  const std::string reply = Must("-o xml services.resume 'elid=nginx, postfix'");
  EXPECT_THAT(reply, HasSubstr("unknown directive"));
  EXPECT_THAT(reply, HasSubstr(">postfix<"));
  EXPECT_THAT(reply, Not(HasSubstr("id=\"groupsuccess")));
  EXPECT_THAT(Must("problems"), HasSubstr("nginx"));
  InPanel("rm /etc/nginx/conf.d/bad.conf; cp /root/main.cf /etc/postfix");
  // A start that works also takes the earlier problem off the list.
  Must("services.resume 'elid=nginx, postfix'");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("nginx")));
}

TEST_F(SystemServicesTest, WhatWasStartedAfterARefusedStopIsLeftAlone) {
  // Makes cron slow to stop and runs `meanwhile` in that gap. The added ExecStop sleeps for 3
  // seconds, during which systemctl reports "deactivating"; the background loop waits for that
  // word, for 60 seconds at most, while the panel's suspend is under way. `wait` lets it finish
  // before the drop-in is removed.
  const auto stop = [](const std::string& meanwhile) {
    InPanel(
        "mkdir -p /run/systemd/system/cron.service.d; printf '[Service]\nExecStop=/bin/sleep 3\n' "
        ">/run/systemd/system/cron.service.d/slow.conf; systemctl daemon-reload; systemctl start cron; "
        "(timeout 60 sh -c 'until systemctl is-active cron | grep deactivating; do sleep 0.1; done'; " +
        meanwhile +
        ") & sbin/axoctl -m panvera services.suspend elid=cron; wait; "
        "rm -r /run/systemd/system/cron.service.d; systemctl daemon-reload");
  };
  stop("systemctl restart cron");
  ASSERT_THAT(Must("problems"), HasSubstr("cron"));
  Must("problems.solve elid='services.stop.problem cron'");
  // Solving the problem must neither stop the cron that runs again nor leave its monitoring
  // switched off.
  EXPECT_THAT(InPanel(Row("cron")).text, testing::ContainsRegex("state=started.*mon_disable=off"));
}

TEST_F(SystemServicesTest, TheMonitorRestartsOnlyWhatFails) {
  EXPECT_THAT(Must("-o xml monitoring.add elid=nginx"), HasSubstr(">80</val>"));
  // A probe is tried before it is saved: nginx doesn't speak IMAP on port 80, so this one is
  // refused, as is the next, which names no port.
  EXPECT_THAT(Call(Probe + "elid=nginx service_type=imap service_port=80").text, HasSubstr("doesn't answer"));
  EXPECT_EQ(Call(Probe + "elid=nginx service_type=http").code, 1);
  Must(Probe + "elid=nginx service_type=http service_port=80");
  Must("services.addmon name=postfix");
  // The two paths stand in one string because `cat` takes several files; its output for both is
  // the two pids in the same order, which the comparison below relies on.
  const std::string both = NginxPid + " " + PostfixPid, nginx = Pid(NginxPid), postfix = Pid(PostfixPid);
  // Healthy daemons must keep their pids through repeated runs, not just through the first.
  for (int run = 0; run < 3; ++run) Monitor();
  EXPECT_EQ(Pid(both), nginx + postfix);

  InPanel("kill -9 $(cat " + both + ")");
  for (const char* name : {"nginx", "postfix"}) ASSERT_TRUE(Soon(Row(name), "state=stopped"));
  Monitor();
  // A started process isn't enough for nginx: it has to answer on its port as well.
  EXPECT_TRUE(Soon("curl -sI http://127.0.0.1", "200"));
  EXPECT_TRUE(Soon(Row("postfix"), "state=started"));

  // An administrator may be at work on its files.
  for (const std::string stop : {"disable --now", "stop"}) {
    InPanel("systemctl " + stop + " nginx");
    Monitor();
    EXPECT_THAT(InPanel(Row("nginx")).text, HasSubstr("state=stopped")) << stop;
    InPanel("systemctl enable --now nginx");
  }

  Must("services.suspend elid=nginx");
  Monitor();
  EXPECT_THAT(InPanel(Row("nginx")).text, testing::ContainsRegex("state=stopped.*mon_disable=on"));
  Must("services.resume elid=nginx");
  EXPECT_TRUE(Soon(Row("nginx"), " mon=on"));

  Must("services.suspend elid=nginx");
  // Monitoring was switched off by the suspend, but a service that is found running again comes
  // back under it with the next run.
  InPanel("systemctl start nginx");  // as the next boot does
  Monitor();
  EXPECT_THAT(InPanel(Row("nginx")).text, HasSubstr(" mon=on"));
}

TEST_F(SystemServicesTest, TheMonitorReportsWhatStaysSilent) {
  Must(Probe + "elid=nginx service_type=http service_port=80");
  // Without its default site nginx runs but has nothing listening on port 80, so the process looks
  // well while the probe fails.
  InPanel("mv /etc/nginx/sites-enabled/default /root; systemctl restart nginx");
  const std::string silent = Pid(NginxPid);
  Monitor();
  // A new pid shows that a restart was tried; as that doesn't help here, the problem has to be
  // reported too.
  EXPECT_NE(Pid(NginxPid), silent);
  EXPECT_THAT(Must("problems"), HasSubstr("nginx"));
  InPanel("mv /root/default /etc/nginx/sites-enabled; systemctl restart nginx");
  Monitor();
  EXPECT_THAT(Must("problems"), Not(HasSubstr("nginx")));
}

TEST_F(SystemServicesTest, TheMonitorFindsNewDaemonsAndLeavesThoseThatSoftwareSwitchedOff) {
  Must("monitoring.remove elid=nginx");
  Must("services.setbin sok=ok name=nginx bin= pid=");  // the panel forgets it
  Monitor();
  EXPECT_THAT(InPanel("cat var/srvmon_cache.xml").text, HasSubstr(">nginx</service_name>"));

  InPanel(". etc/features/common.sh; service_stop nginx");
  // The scripts of a feature stopped nginx on purpose, so this run must not start it, though the
  // monitor had just found it.
  Monitor();
  EXPECT_THAT(InPanel(Row("nginx")).text, HasSubstr("state=stopped"));
  InPanel(". etc/features/common.sh; service_restart nginx");
  EXPECT_TRUE(Soon(Row("nginx"), " mon=on"));

  // Somebody opens the page while its package is just being set up.
  InPanel("systemctl stop nginx");
  Must("monitoring.remove elid=nginx");
  Must("services.setbin sok=ok name=nginx bin= pid=");
  // Reading the row is itself the visit to the page: it meets nginx while stopped, and that must
  // not keep monitoring off once the package's script starts it.
  EXPECT_THAT(InPanel(Row("nginx")).text, HasSubstr("state=stopped"));
  InPanel(". etc/features/common.sh; service_restart nginx");
  EXPECT_TRUE(Soon(Row("nginx"), " mon=on"));
}

TEST_F(SystemServicesTest, NoNameSpoilsTheListOfMonitoredServices) {
  // The raw string leaves \xff to the shell, which turns it into a byte that can't occur in UTF-8
  // and so would make the XML of the list unreadable.
  EXPECT_THAT(Call(R"(monitoring.add sok=ok elid=cron service_process_name=$'a\xff')").text, HasSubstr("UTF-8"));
  Must("services");
}

TEST_F(SystemServicesTest, ANameOrWordReachesOneServiceOnly) {
  // systemctl takes patterns, so "ngin*" could reach several units; the others would pass as an
  // option, a path, a second command, an instance of a template or words within a message. The
  // last one has no-break spaces, which look like plain ones.
  for (const char* name : {"ngin*", "ngin?", "[n]ginx", "--all", "../x", "a;b", "getty@tty9", "x\" is down. Run y",
                           "x\"\u00a0is\u00a0down"})
    EXPECT_EQ(Call("services.suspend elid=" + testkit::Quote(name)).code, 1) << name;
  Must("admin.edit sok=ok name=ann passwd=ann-secret1");
  const std::string setbin = "services.setbin sok=ok su=ann name=cron bin=cron pid= ";
  // The restart word is open to ann as long as it is a plain one like try-restart below; these
  // words would have systemctl enable a unit file from /tmp.
  EXPECT_THAT(Call(setbin + "'restart=enable --now /tmp/x.service'").text, HasSubstr("Only root"));
  Must(setbin + "restart=try-restart");

  // Nor is root's shell opened to everybody at the console, the server led to its customers' records, or switched off.
  // Stand-ins: the real one would put the machine to sleep on which the tests run.
  InPanel(
      "cd /etc/systemd/system; printf '[Service]\\nExecStart=sleep 600\\n[Install]\\nWantedBy=multi-user.target\\n' "
      ">named-resolvconf.service; cp named-resolvconf.service systemd-suspend.service; systemctl daemon-reload");
  for (const std::string name : {"debug-shell", "named-resolvconf", "systemd-reboot", "systemd-suspend"}) {
    EXPECT_EQ(Call("services.enable su=ann elid=" + name).code, 1);
    for (const char* order : {"resume", "restart"}) Call(std::string("services.") + order + " su=ann elid=" + name);
    EXPECT_EQ(InPanel("systemctl is-active " + name).text, "inactive\n");
  }

  // Nor are the rules flushed that keep customers' programs from others' secrets, or the panel or the network stopped.
  for (const std::string name : {"nftables", "panvera", "networking", "systemd-networkd"})
    for (const char* order : {"services.suspend", "services.resume", "services.restart", "services.disable",
                              "services.enable", "monitoring.add sok=ok service_process_name=x"})
      EXPECT_THAT(Call(std::string(order) + " su=ann elid=" + name).text, HasSubstr("Only a super")) << order;
}

TEST_F(SystemServicesTest, InitScriptsServeWithoutSystemd) {
  // Programs tell by the directory /run/systemd/system whether systemd runs the machine. With it
  // moved away, and the panel restarted, services have to be handled through their init scripts.
  // cron is stopped beforehand, while systemd still counts as present.
  InPanel("systemctl stop cron; mv /run/systemd/system /run/systemd/away");
  Restart();
  EXPECT_TRUE(Soon(Row("cron"), "state=stopped"));
  Must("services.resume elid=cron");
  EXPECT_TRUE(Soon(Row("cron"), "state=started"));
  Must("services.disable elid=cron");
  EXPECT_TRUE(Soon(Row("cron"), "autostart=no"));
  // Without this the machine would go on passing for one that systemd doesn't run.
  InPanel("mv /run/systemd/away /run/systemd/system");
}

}  // namespace
