#include <core/accounts/account.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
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

/// Accounts and groups that Debian's packages make: those that depend on "adduser" or "systemd-sysusers", and a few
/// more. Names that people and firms have are missing where nobody runs the program beside customers' sites:
/// OpenStack's "nova", or "cyrus".
constexpr char PackagesNames[] =
    "activemq amavis anytun apacheds approx apt-cacher-ng apt-mirror aptly armagetronad arpalert arpwatch asterisk "
    "avahi avahi-autoipd axfrdns backuppc bacula barman bbstored beanstalkd bind binkd bitlbee bluetooth boinc "
    "bucardo buildbot buildd c-icap caddy carbon-c-relay ceph cephadm certspotter ciderwebmail clamav clamsmtp "
    "clevis clickhouse clickpkg cloudflare-ddns cntlm cockpit-ws cockpit-wsinstance colord conservr coroqnetd "
    "courier crontab cups-pk-helper curvedns cvsd davfs2 davmail dbeacon dcmtk debarchiver debci debusine-server "
    "debusine-worker defang dhcpcd dhcpy6d dhtnode dicod dictd didiwiki dirsrv distccd dkimpy-milter "
    "dmarcts-report-parser dnscache dnslog dnsmasq dnsproxy docker docker-registry dovecot dovenull dqcache dump1090 "
    "e2guardian ejabberd email-reminder epmd epoptes ergochat errbot etcd etcd-discovery exabgp fapolicyd fastnetmon "
    "fetchmail filetea firebird freerad frr frrvty ftp fwupd-refresh gammu ganglia gavoadmin gdnsd gearman geoclue "
    "gitdaemon gitlog gitolite3 gkrellmd gluster gnarwl gnome-initial-setup gnome-remote-desktop gnunet gnunetdns "
    "goiardi gpsd greylist groonga haclient hacluster haproxy homer-api hplip i2pd icecast icecast2 icecc icingadb "
    "icingaweb2 identd incron incus incus-admin inetsim influxdb iocard iperf3 ippl irker jabber jetty kamailio "
    "kannel keyd knot-resolver knxd kvm ladvd lavaserver lbcd ledgersmb libvirt libvirt-dbus libvirt-dnsmasq "
    "libvirt-qemu lightdm liquidsoap logcheck loggerhead lpadmin lxd lyskom mailfromd mdns-reflector memcache "
    "memlockd messagebus mini-buildd minidlna miniflux miredo mirrorbits molly-brown mongrel2 monitorix mopidy "
    "mosquitto mpdscribble msmtp mtail mtpolicyd mumble-server munge munin munin-async myproxy mysql nagios nagzilla "
    "nats nbd netconfd netdata netdev netplan nm-iodine nm-openconnect nm-openvpn nncp novnc nsd nslcd ntfy ntp ntpd "
    "ntpd-rs ntpd-rs-observe ntpsec nut nvpd obsrun obsservicerun obssigner ocserv octorpki oident olad omnidb onak "
    "onionbalance onionprobe openarena openbgpd opendkim opendmarc opendnssec openldap opensmtpd opensmtpq "
    "opentracker openvpn otrs pagure partimag pdns pesign pglistener pipewire piuparts piupartsm piupartss pkcs11 "
    "plocate pokerth policyd-rate-limit policyd-spf polkitd polw poolcounter popa3d postdrop postfix postfwd "
    "postgres postgrey postsrsd powa pqconnect prads privoxy proftpd prometheus prosody pulse-access puppet puppetdb "
    "qpsmtpd quasselcore rabbitmq radicale radsecproxy radvd rancid rbldns rdma rdnssd readsb redis redsocks "
    "restic-rest-server rtkit rtpengine runit-log sambashare saned sanlock sbuild sbws scanlogd schleuder sddm "
    "sgeadmin sgx shairport-sync shellinabox simplemonitor sispmctl slurm smmsp smmta smokeping sms4you smsd snac "
    "snapclient snapserver snmptt softhsm sogo spamass-milter spampd speech-dispatcher sphinxsearch sqlgrey sshd "
    "ssl-cert sslh sssd stapdev stapsys stapusr statd stayrtr stompserver strongswan stunnel4 svxlink swupdate sympa "
    "syncthing systraq tac-plus tarantool tcpdump telnetd tftp timidity tinydns tinyproxy tlog tomcat torrus tracing "
    "trafficserver tryton tss turnserver uanytun ulog uml-net unbound usbauth usbmux uuidd valkey varnish varnishlog "
    "vcache vde2-net vdradmin-am veyon victoria-metrics vnstat voms vzlogger walldns webdis weston-launch wims "
    "winbindd_priv wireshark x2gobroker x2goprint x2gouser xpra xrdp xrootd xymon yadifa yaws yrmcds "
    "yubihsm-connector yubiserver zabbix zeroinst ziproxy znuny zookeeper zvmsdk";

bool IsForOthers(const std::string& name) {
  // Folders beside the homes, and "undo" among backups. Each version of PHP has a folder too. And those that guides
  // have root make by "mkdir -p": in that for certificates' proofs a customer would get some for root's own names.
  static const auto folders = str::Split<StringSet>(
      "http-cert httpd-cert httpd-logs passwd.dav php-fpm cgi-bin error html icons www webalizer global undo php-bin "
      "acme acme-challenge backups certbot dumps letsencrypt logs ssl tmp",
      " ");
  // What has its name already is taken by a package that comes later: a user "docker" or "polkitd" would get root's
  // power, "mysql" or "prometheus" all databases, and "freerad" everybody's password hashes.
  static const auto packages = str::Split<StringSet>(PackagesNames, " ");
  // So do other makers' packages, and guides. On a copy of the server cloud-init gives "debian" root's rights. And
  // root's tar gives what it unpacks to who is called like its packer, such as a build service's "runner".
  static const auto others = str::Split<StringSet>(
      "alloy circleci container-mysql couchdb dd-agent debian ec2-instance-connect ecs-assist-user elasticsearch git "
      "grafana graylog iojs jenkins jicofo jvb kibana logstash loki matrix-synapse microk8s minio-user mongodb neo4j "
      "newrelic nginx odoo opensearch ossec panvera-phpmyadmin promtail pure-ftpd rundeck runner solr splunk splunkfwd "
      "ssm-user telegraf vagrant vector vsts wazuh wheel",
      " ");
  if (name == "www-root") return false;  // the panel's own customer, for an administrator who has none
  // Debian's newer ones begin with "_", and those of uWSGI's services with "www-".
  static const StringVector beginnings = {"_", "debian-", "gitlab-", "gnt-", "php-bin-", "systemd-", "www-"};
  return folders.contains(name) || packages.contains(name) || others.contains(name) ||
         std::ranges::any_of(beginnings, [&](const std::string& beginning) { return name.starts_with(beginning); });
}

/// Whether a line of this file names it. What stands before `key_end` doesn't count.
bool IsIn(const std::string& file, const std::string& name, char key_end = '\0') {
  std::istringstream lines(axo_file::ReadAny(file));
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with('#')) continue;
    if (key_end) str::GetWord(line, key_end);
    std::ranges::replace_if(line, [](char c) { return c == '%' || c == ',' || c == '=' || c == ':'; }, ' ');
    if (std::ranges::count(str::Words(line), name)) return true;
  }
  return false;
}

/// Whether sudo or doas has a rule for an account or group of that name already. Ubuntu's makes a group "admin" root,
/// and has none.
bool IsInSudoers(const std::string& name) {
  for (axo_file::Dir more("/etc/sudoers.d", axo_file::IgnoreMissed); more.Read();)
    if (more.Info(false).IsFile() && IsIn(more.FullName(), name)) return true;
  return IsIn("/etc/sudoers", name) || IsIn("/etc/doas.conf", name);
}

/// Whether whoever has that account gets letters to other names, such as root's, as Debian's installer writes it for the
/// first one. Authorities send there what proves the right to a certificate for the server's own name.
bool HasOthersMail(const std::string& name) {
  return IsIn("/etc/aliases", name, ':');
}

/// Whether a database server asks whoever has that account for no password of its own. An administrator who is gone can
/// have left that there, with his rights.
bool IsInDatabases(const std::string& name) {
  const std::string in_mariadb = R"sql(SELECT User FROM mysql.global_priv WHERE Priv REGEXP '"(unix_socket|pam)"')sql";
  const std::string in_postgresql =
      "SELECT rolname FROM pg_roles WHERE rolsuper OR rolreplication OR rolname::text IN"
      " (SELECT unnest(user_name) FROM pg_hba_file_rules WHERE type = 'local' AND auth_method = 'peer')";
  const std::string ask = "cd /; mariadb -Ne " + axo_proc::Escape(in_mariadb) +
                          "; PGOPTIONS=-csearch_path=pg_catalog runuser -u postgres -- psql -XAtqc " +
                          axo_proc::Escape(in_postgresql) + " postgres";
  const std::string names = axo_proc::Execute(ask, axo_proc::Execute::OutPipe).SetTimeout(20).Str();
  return str::Split<StringSet>(names, "\n").contains(name);
}

/// Whether an administrator has a pool of PHP-FPM of that name: a customer's sites would get none, and that one's
/// settings would be his to change.
bool IsOthersPool(const std::string& name) {
  const std::string pool = axo_file::ReadE(axo_file::ConcatPath(axo_cf::GetPath("fpm-pool.d"), name + ".conf"));
  return !pool.empty() && pool.find(axo_file::ConcatPath(axo_cf::GetPath("fpm-sock.d"), name + ".sock")) == pool.npos;
}

}  // namespace

std::string GoodName(std::string name) {
  const std::string given = name;
  if (!test::UnixUserName(name)) throw axo_err::Value("name", given, "unixuser", "");
  return name;
}

bool IsReserved(const std::string& name, bool returns) {
  return (!returns && (IsForOthers(name) || HasOthersMail(name))) || IsInSudoers(name) || IsInDatabases(name) ||
         IsOthersPool(name);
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
