// The day after a fire. Nothing is left of a server but the backups that it has sent to another machine every night,
// and somebody knows that storage's log-in and the archive password. All customers come back on a fresh server, with
// another address, from one page of the panel. What a person does there is done in the browser.
//
// It prints how long each step took. FIRE_CUSTOMERS=20 tries it with as many, and then once more from the older
// backups.
#include <kit/server.h>
#include <kit/system.h>
#include <libaxo/axosession_form.h>

#include <chrono>
#include <cstdlib>
#include <iostream>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "customer.h"

namespace {

using axo_xml::Xml;
using testing::HasSubstr;
using testing::Not;

const std::string OldAddress = "192.0.2.1", NewAddress = "192.0.2.5", Storage = "198.51.100.2";

/// What amy has made herself, beside the panel's forms.
const char* const Work[] = {
    "mariadb --no-defaults -u amy_my -pamy-secret amy_my -e 'CREATE TABLE t SELECT \"amy wrote\" AS a'",
    "PGPASSWORD=amy-secret psql -h 127.0.0.1 -U amy_pg amy_pg -c \"CREATE TABLE t AS SELECT 'amy counted' AS a\"",
    "printf 'Subject: letter\\n\\namy is at home\\n' >/tmp/letter && "
    "curl -sSk -T /tmp/letter -u box@amy.example:amy-secret imaps://192.0.2.1/INBOX",
};

/// Lines that succeed while all that is hers works, and what they print. So do trials::Doors.
const std::pair<const char*, const char*> Services[] = {
    {"curl -sSk -m 30 --connect-to ::192.0.2.1: https://amy.example/own.txt", "by amy"},
    {"curl -sSk -m 30 -u box@amy.example:amy-secret 'imaps://192.0.2.1/INBOX;MAILINDEX=1'", "amy is at home"},
    {"mariadb --no-defaults -u amy_reader -pamy-secret amy_my -e 'SELECT * FROM t'", "amy wrote"},
    {"PGPASSWORD=amy-secret psql -h 127.0.0.1 -U amy_pg amy_pg -c 'TABLE t'", "amy counted"},
    {"dig +short @192.0.2.1 www.amy.example", "192.0.2.1"},
    {"dig +short +dnssec @192.0.2.1 amy.example | grep ^A", ""},  // its signature
    {"dig +short @192.0.2.1 txt note.alone.example", "one, two"},
    {"[ ~amy/ran -nt /srv/born ]", ""},  // her job, of every minute
};

/// Pages that tell what the server does or has done since, not what the customer has.
const StringSet Passing = {"problems", "userlogs", "userstat"};

/// Cells that do: a database's size and whether it is being measured, a zone's serial number, a row's number.
const StringSet Moving = {"size", "pending", "info", "id"};

class Fire : public trials::CustomerTest {
 protected:
  static void SetUpTestSuite() {
    CustomerTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    storage_ = std::make_unique<testkit::System>(testkit::Packages{.installed = "vsftpd openssh-server"});
    const auto ready = storage_->Run(
        "useradd -m -s /bin/bash keeper && echo keeper:keeper-secret | chpasswd && sed -i "
        "'s/^#*write_enable=.*/write_enable=YES/' /etc/vsftpd.conf && systemctl start ssh vsftpd");
    if (ready.code != 0) throw std::runtime_error("the storage: " + ready.text);
    Connect(OldAddress);
  }
  static void TearDownTestSuite() {
    storage_.reset();
    CustomerTest::TearDownTestSuite();
  }

  /// Lays a line from the server to the storage. It goes with the server.
  static void Connect(const std::string& address) {
    const std::string ip = "nsenter -n -t " + std::to_string(storage_->Pid()) + " ip ";
    testkit::Must(ip + "link add eth0 type veth peer name line0 && " + ip + "link set line0 netns " +
                  std::to_string(system().Pid()) + " && " + ip + "addr add " + Storage + "/32 dev eth0 && " + ip +
                  "link set eth0 up && " + ip + "route add 192.0.2.0/24 dev eth0 src " + Storage);
    Sh("ip link set line0 up && ip route add " + Storage + " dev line0 src " + address + " && touch /srv/born");
  }

  /// The server is gone. Its provider gives another one, with another address.
  static void Burn() {
    testkit::Must("nsenter -n -t " + std::to_string(storage_->Pid()) + " ip link delete eth0");
    CustomerTest::TearDownTestSuite();
    HostFresh();
    // Cron's job of each minute would start a panel on the old files, which goes on beside the new one.
    Sh("systemctl stop cron; pid=$(cat var/panvera.pid); kill $pid; timeout 120 tail --pid=$pid -f /dev/null; "
       "ip addr del " +
       OldAddress + "/24 dev eth0 && ip addr add " + NewAddress +
       "/24 dev eth0 && "
       "ip route replace default via 192.0.2.2 && sed -i 's/" +
       OldAddress + "/" + NewAddress + "/' /etc/network/interfaces && rm -rf var tmp etc/panvera* etc/*.cache");
    Restart();
    Sh("systemctl start cron");
    Connect(NewAddress);
    ReachCore();
  }

  static StringVector Names() {
    const char* const count = std::getenv("FIRE_CUSTOMERS");
    StringVector names = {"amy"};
    for (int number = 2; number <= (count ? std::atoi(count) : 2); ++number)
      names.push_back("amy" + std::to_string(number));
    return names;
  }

  template <class Deed>
  static void Step(const char* name, Deed deed) {
    using namespace std::chrono;
    const auto begin = steady_clock::now();
    deed();
    std::cout << str::Format("%6.1f s  %s", duration<double>(steady_clock::now() - begin).count(), name) << std::endl;
  }

  // -- The old server.

  static void MakeAll() {
    MakeCustomer();
    for (const std::string& name : Names()) {
      if (name != "amy") AddCustomer(name);
      Call("user.edit", "elid=" + name + "&backup=on");
      Call("scheduler.edit", "su=" + name +
                                 "&schedule_type=type_expert&input_min=*&input_hour=*&input_dmonth=*&input_month=*&"
                                 "input_dweek=*&command=touch ran");
      for (const char* line : Work) EXPECT_TRUE(Soon(trials::For(name, line)));
      WritePage(name, "");
    }
    for (const std::string& name : Names()) Until("sbin/axoctl -m panvera domain su=" + name, " signed ");
  }

  static void WritePage(const std::string& name, const std::string& how) {
    Sh("su -s /bin/sh " + name + " -c 'cd && echo " + how + "by " + name + " >www/elsewhere/own.txt'");
  }

  /// Yesterday's backups, and tonight's as cron makes them.
  static void Nights() {
    Must("backup2.settings sok=ok enabled=on full_count=3 daily_count=5 storage_type=stype_sftp url_sftp=" + Storage +
         " admname=keeper auth_type=bypassword passwd=keeper-secret path_sftp=panel arch_password=archive-secret");
    const std::string info = "var/backup/panvera/$name/$(date +%F)/*.info";
    std::string names = "root";
    for (const std::string& name : Names()) names += " " + name;
    Sh("for name in " + names + "; do sbin/backup2 --user $name --date $(date -d yesterday +%F) || exit; done");
    for (const std::string& name : Names()) WritePage(name, "changed ");
    Sh("sbin/backup2");
    Sh("for name in " + names + "; do grep -q finished " + info + " || { echo $name; exit 1; }; done");
  }

  // -- The older backups, which can go on beside the present ones.

  static void SwitchOlderOn() {
    Sh("echo 'Option EnableOldBackup' >>etc/panvera.conf");
    Restart();
    Must("backup.storages.edit sok=ok type=ftp url=ftp://" + Storage +
         "/older username=keeper password=keeper-secret name=kept search_backups=on");
  }

  static void OlderNight() {
    SwitchOlderOn();
    Must(
        "backup.plan.edit sok=ok id=night name=Nightly module_user=on backup_type=full archiver=tgz storage=1 dlimit=9 "
        "wlimit=8 mlimit=7 rewrite_today=on");
    EXPECT_THAT(Sh("sbin/backuprun -m panvera --plan night backup"), HasSubstr("<ok/>"));
  }

  static void RestoreOlder() {
    SwitchOlderOn();
    const std::string id = str::Trim(storage_->Run("ls ~keeper/older | sed -n s/backup_//p").text);
    for (const std::string& name : Names())
      EXPECT_THAT(Sh("sbin/backuprun -m panvera --backup " + id +
                     " --behavior skip_existant --custom rest_ipsrc=auto --data user-" + name + "-- restore"),
                  HasSubstr("<ok/>"));
    EXPECT_EQ(Sh("grep WARN var/backuprun.log || true"), "");
  }

  // -- The new one, in the browser.

  static void ChooseSoftware(testkit::Browser& browser) {
    Install(browser, "web", {"nginx", "php", "phpfpm", "awstats"}, "apache", "Apache (ITK)");
    Install(browser, "dns", {}, "dns", "BIND");
    Install(browser, "mysql", {"mysql"});
    Install(browser, "postgresql", {"postgresql"});
    Install(browser, "email", {"opendkim"}, "mta", "Exim");
    Install(browser, "ftp", {}, "ftp", "vsftpd");
    Call("dnsparam", "usednssec=on");
  }

  static void EnterStorage(testkit::Browser& browser) {
    browser.Open(PanelUrl + "?func=backup2.settings");
    browser.Tick("[type=checkbox][name=enabled]");
    browser.Type("select[name=storage_type]", "stype_sftp");
    // The limit that was offered is half of this server's disk. In another place it could cost the oldest backups.
    for (int tries = 100; tries && !Field(browser, "size_limit").empty(); --tries) testkit::Shell("sleep 0.1");
    EXPECT_EQ(Field(browser, "size_limit"), "");
    for (const auto& [name, value] : {std::pair<std::string, std::string>{"url_sftp", Storage},
                                      {"admname", "keeper"},
                                      {"passwd", "keeper-secret"},
                                      {"path_sftp", "panel"},
                                      {"arch_password", "archive-secret"},
                                      {"arch_confirm", "archive-secret"}})
      browser.Type("input[name=" + name + "]:not([type=hidden])", value);
    browser.Tick("[type=checkbox][name=take_over]");
    Send(browser);
    for (int tries = 600; tries; --tries) {
      browser.Open(PanelUrl + "?func=backup2.superlist");
      if (browser.Has("tbody input") && browser.Text("body").find("is being read") == std::string::npos) return;
      testkit::Shell("sleep 1");
    }
    throw std::runtime_error("no backup is listed: " + browser.Text("body"));
  }

  static void RestoreAll(testkit::Browser& browser) {
    browser.Press("tbody td a");  // the last day
    browser.Tick("thead .all");
    browser.Press(".toolbar .do-restore2");
    EXPECT_EQ(browser.Text(".notice.bad") + browser.Errors(), "");
    Sh("for i in $(seq 3600); do [ -z \"$(find var/run/restore2* -name 'restore2.*')\" ] && exit; sleep 1; done; exit "
       "1");
    browser.Open(PanelUrl + "?func=backup2.superlist");
    EXPECT_THAT(browser.Text("body"), HasSubstr("The backup is restored: "));
    EXPECT_THAT(Must("-o xml backup2.report"), Not(HasSubstr("<elem")));
  }

  /// Of the old server's own files, one and the name server's.
  static void RestoreFiles(testkit::Browser& browser) {
    browser.Press("tbody td a");
    for (const auto& [row, button] : {std::pair{"root", "roots_backup"}, {"etc", "open"}, {"kept", "restore"}}) {
      browser.Tick("tbody [value=" + std::string(row) + "]");
      if (row == std::string("kept")) browser.Tick("tbody [value=bind]");
      browser.Press(".toolbar .do-" + std::string(button));
    }
    EXPECT_EQ(browser.Text(".notice.bad") + browser.Errors(), "");
    EXPECT_TRUE(Soon("cat /etc/kept", "by the old server"));
  }

  static void Send(testkit::Browser& browser) {
    browser.Press("form.sheet button.main");
    const std::string trouble = browser.Text(".notice.bad, .wrong") + browser.Errors();
    if (!trouble.empty()) throw std::runtime_error(browser.Text("h1") + ": " + trouble);
  }

  static std::string Field(testkit::Browser& browser, const std::string& name) {
    return browser.Eval("document.querySelector('input[name=" + name + "]').value");
  }

  // -- What each customer has.

  /// Waits for all of it together: daemons that have just got so much are busy. `unsigned_zones` come from the older
  /// backups, which have no keys for them.
  static void ExpectAllWorks(const std::string& address, bool unsigned_zones = false) {
    std::vector<std::pair<std::string, std::string>> waiting;
    for (const std::string& name : Names()) {
      EXPECT_TRUE(Request(false, "auth", {{"username", name}, {"password", name + "-secret"}}).GetNode("/doc/auth"));
      const auto add = [&](const auto& lines) {
        for (const auto& [line, text] : lines)
          waiting.emplace_back(str::Replace(trials::For(name, line), OldAddress, address),
                               str::Replace(trials::For(name, text), OldAddress, address));
      };
      add(trials::Doors);
      add(Services);
    }
    if (unsigned_zones)
      std::erase_if(waiting, [](const auto& service) { return service.first.find("+dnssec") != std::string::npos; });
    const auto works = [](const auto& service) {
      const auto done = InPanel(service.first);
      return done.code == 0 && done.text.find(service.second) != std::string::npos;
    };
    for (int rounds = 60; rounds && !waiting.empty(); --rounds) {
      std::erase_if(waiting, works);
      if (!waiting.empty()) testkit::Shell("sleep 2");
    }
    for (const auto& [line, text] : waiting) ADD_FAILURE() << line << " prints: " << InPanel(line).text;
  }

  /// A line for each cell and field that he sees, on all pages that the menu leads to.
  static StringSet ReadPages(const std::string& name) {
    StringSet lines;
    for (const auto& entry : Request(true, "menu", {{"su", name}}).GetNodes("//node[@action]"))
      ReadPage(name, entry.GetProp("action"), "", "", "", 0, lines);
    return lines;
  }

  static void ReadPage(const std::string& name, const std::string& func, const std::string& elid,
                       const std::string& plid, const std::string& shown, int depth, StringSet& lines) {
    if (Passing.contains(func) || func.starts_with("file")) return;
    const Xml page =
        Request(true, func, {{"su", name}, {"elid", elid}, {"plid", plid}, {"filter", "off"}, {"p_disable", "on"}});
    const std::string place = str::Append(func + " " + plid, shown, "/") + ": ";
    const auto note = [&](const std::string& what, const std::string& value) {
      lines.insert(str::Replace(place + what + " = " + value, NewAddress, OldAddress));
    };
    if (const auto error = page.GetNode("/doc/error")) note("error", error.GetProp("type"));
    axo_session::XmlFormInputEnumerator fields(
        page, [&](axo_session::BaseSession& ses, const std::string& field, axo_xml::XmlNode&, bool hidden) {
          if (!hidden) note(field, ses.Param(field));
          return true;
        });
    fields.Run();
    if (!page.GetNode("/doc/metadata[@type='list']")) return;
    const auto parent = page.GetNode("/doc/plid");
    int number = 0;
    for (const auto& row : page.GetNodes("/doc/elem")) {
      const std::string key = trials::Key(page, row);
      // Some keys are numbers that all customers share, and who comes back first gets the first.
      const bool counted = key.find_first_not_of("0123456789") == key.npos;
      const std::string label = counted ? "row " + str::Str(++number) : key;
      for (auto cell = row.FirstChild(); cell; cell = cell.Next())
        if (cell.IsNode() && !Moving.contains(cell.Name())) note(label + " " + cell.Name(), cell.Str());
      if (depth == 2 || func.starts_with("backup2.")) continue;
      for (const auto& button : page.GetNodes("//toolbtn[@type='edit' or @type='editlist' or @type='list']"))
        ReadPage(name, button.GetProp("func"), key, parent ? parent.Str() : "", label, depth + 1, lines);
    }
  }

  inline static std::unique_ptr<testkit::System> storage_;
};

TEST_F(Fire, TheStorageAndItsPasswordBringAllCustomersBack) {
  Step("the customers are made", MakeAll);
  ExpectAllWorks(OldAddress);
  Sh("echo by the old server >/etc/kept");
  Call("domain.edit", "owner_admins=on&ip_existing=" + OldAddress + "&name=provider.example");
  Step("two nights' backups", Nights);
  std::map<std::string, StringSet> pages;
  for (const std::string& name : Names()) pages[name] = ReadPages(name);
  const bool older = std::getenv("FIRE_CUSTOMERS");
  if (older) Step("a night of the older backups", OlderNight);

  Burn();
  testkit::Browser browser(system());
  Step("from the new server to its last site", [&] {
    LogIn(browser, "root");
    Step("the software", [&] { ChooseSoftware(browser); });
    Step("the storage and the list of its backups", [&] { EnterStorage(browser); });
    Step("all customers restored", [&] { RestoreAll(browser); });
    Step("all services answer", [] { ExpectAllWorks(NewAddress); });
  });
  EXPECT_NE(InPanel("ls /etc/kept").code, 0) << "this server's own files are others";
  RestoreFiles(browser);
  EXPECT_TRUE(Soon("dig +short @192.0.2.5 provider.example", NewAddress));
  Sh("systemctl restart named");  // it reads all zones again
  ExpectAllWorks(NewAddress);
  for (const auto& [name, before] : pages) {
    EXPECT_GT(before.size(), 500u) << name;
    trials::ExpectSame(name, before, ReadPages(name));
  }

  if (!older) return;
  for (const std::string& name : Names()) Must("user.delete elid=" + name);
  Step("all customers restored from the older backups", RestoreOlder);
  ExpectAllWorks(NewAddress, true);
}

}  // namespace
