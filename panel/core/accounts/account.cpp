#include <core/accounts/account.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished_later.h>
#include <tvocommonbase/periodic.h>

#include <algorithm>
#include <sstream>

namespace account {

axo_log::Module auth_log("auth", "panvera");
axo_log::Module logger("account", "panvera");

namespace {

bool IsForOthers(const std::string& name) {
  // Folders beside the homes, and "undo" among backups. Each version of PHP has a folder too. And those that guides
  // have root make by "mkdir -p": in that for certificates' proofs a customer would get some for root's own names.
  static const auto folders = str::Split<StringSet>(
      "http-cert httpd-cert httpd-logs passwd.dav php-fpm cgi-bin error html icons www webalizer global undo php-bin "
      "acme acme-challenge backups certbot dumps letsencrypt logs ssl tmp",
      " ");
  // Accounts and groups of software that may come later. Its packages take what has that name already: a user "docker"
  // or "polkitd" would get root's power, "mysql" or "prometheus" all databases, and "freerad" everybody's password
  // hashes. On a copy of the server cloud-init gives "debian" root's rights. And root's tar gives what it unpacks to who
  // is called like its packer, such as a build service's "runner".
  static const auto daemons = str::Split<StringSet>(
      "amavis backuppc bacula barman bind caddy circleci clamav cockpit-ws container-mysql dd-agent debian defang "
      "dnsmasq docker dovecot dovenull ec2-instance-connect ecs-assist-user freerad ftp gitlab-runner grafana "
      "greylist haproxy incus-admin iojs jenkins libvirt libvirt-qemu logcheck lpadmin lxd memcache microk8s "
      "mosquitto munin mysql nagios netdata netdev nginx opendkim opendmarc openldap panvera-phpmyadmin pdns plocate "
      "polkitd postdrop postfix postgres postgrey proftpd prometheus promtail pure-ftpd rabbitmq redis runner "
      "shellinabox smmsp smmta spamass-milter sshd ssl-cert ssm-user telegraf unbound vagrant vsts wazuh wheel "
      "wireshark zabbix",
      " ");
  // Debian's newer ones begin with "_".
  static const StringVector beginnings = {"_", "debian-", "php-bin-", "systemd-"};
  return folders.contains(name) || daemons.contains(name) ||
         std::ranges::any_of(beginnings, [&](const std::string& beginning) { return name.starts_with(beginning); });
}

/// Whether sudo has a rule for an account or group of that name already. Ubuntu's makes a group "admin" root, and has
/// none.
bool IsInSudoers(const std::string& name) {
  StringVector files = {"/etc/sudoers"};
  for (axo_file::Dir more("/etc/sudoers.d", axo_file::IgnoreMissed); more.Read();)
    if (more.Info(false).IsFile()) files.push_back(more.FullName());
  for (const auto& file : files) {
    std::istringstream lines(axo_file::ReadAny(file));
    for (std::string line; std::getline(lines, line);) {
      if (line.starts_with('#')) continue;
      std::ranges::replace_if(
          line, [](char c) { return c == '%' || c == ',' || c == '=' || c == '\t'; }, ' ');
      if (str::Split<StringSet>(line, " ").contains(name)) return true;
    }
  }
  return false;
}

}  // namespace

std::string GoodName(std::string name) {
  const std::string given = name;
  if (!test::UnixUserName(name)) throw axo_err::Value("name", given, "unixuser", "");
  return name;
}

bool IsReserved(const std::string& name, bool returns) {
  return (!returns && IsForOthers(name)) || IsInSudoers(name);
}

std::string ConfFile(const std::string& name) {
  const bool elsewhere = name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos;
  return elsewhere ? std::string() : "var/userconf/panvera." + name;
}

std::string DashboardFile(const std::string& name) {
  const std::string path = ConfFile(name);
  return path.empty() ? path : path + ".dashboard.xml";
}

bool IsCentos8() {
  return axo_env::IsRedHatFamily(axo_env::GetOsType()) && str::CGetWord(axo_env::GetOsVersion(), '.') == "8";
}

namespace {

const StringSet Retried = {NoteKind, JobsNoteKind, "ftp_user"};  // what a suspension changes on the server

}  // namespace

void RetryUndo() try {
  if (!tvo_api::IsRepairing()) tvo_api::KeepUnfinished(Retried);  // that of a repair stays anyway
} catch (const axo_err::Error& error) {                           // nothing was noted, and the disk is full
  AXO_LOG(logger, WARNING, "An undo isn't tried again: %s", error.what());
}

namespace {

class CheckUnixUser : public tvo_api::CheckValue {
 public:
  CheckUnixUser() : CheckValue("unixuser", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return test::UnixUserName(value); }
};

struct ActionUnfinished : tvo_api::ConstAction {
  ActionUnfinished() : ConstAction("user.unfinished", axo_access::AccessSuper) {}
  void Execute(tvo_api::Session&) const override { tvo_api::RetryUnfinished(Retried); }
};

TVO_MODULE(account_checks, "") {
  new CheckUnixUser;
}

// Not before the start has tried it.
TVO_MODULE(account_unfinished, "sysuser periodic axo:services") {
  new ActionUnfinished;
  axo_cf::AddParam("UserUnfinishedPeriod", "1");
  periodic::RegisterAction("user.unfinished", "", "UserUnfinishedPeriod");
}

}  // namespace
}  // namespace account
