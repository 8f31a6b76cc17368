#pragma once
#include <utility>

#include "hosting.h"

namespace trials {

/// What amy makes, in this order, with few values that a new form would have too.
inline const std::pair<const char*, const char*> Customer[] = {
    {"domain.edit", "name=amy.example&ip=192.0.2.1&dnssec=on"},
    {"domain.edit", "name=alone.example&ip=192.0.2.7"},
    {"domain.record.edit", "plid=alone.example&name=note.alone.example.&rtype=txt&ttl=77&value=one, two; \"three\""},
    {"domain.record.edit",
     "plid=alone.example&name=_s.alone.example.&rtype=srv&priority=1&weight=2&port=3&srvdomain=far.example."},
    {"domain.record.edit", "plid=alone.example&rtype=caa&caa_flags=0&caa_tag=issue&caa_value_domain=far.example"},
    {"domain.record.edit", "plid=alone.example&name=child.alone.example.&rtype=ns&domain=ns.far.example."},
    {"domain.record.edit",
     "plid=alone.example&name=child.alone.example.&rtype=ds&ds_key_tag=7&ds_algorithm=13&ds_digest_type=2&"
     "ds_digest=F6AA3B6D376F1833C319CD358E924D92BFD55797198EB874616DC9AD7CFC71F0"},
    {"sslcert.csr.edit",
     "name=asked&domain=amy.example&code=XX&state=XX&city=XX&org=XX&department=XX&email=a@b.example"},
    {"webdomain.edit",
     "name=amy.example&aliases=*.amy.example www.amy.example&ipsrc=manual&ipaddrs=192.0.2.1&secure=on&"
     "redirect_http=on&hsts=on&php=on&php_mode=php_mode_fcgi_nginxfpm&home=/www/elsewhere&dirindex=start.html a.php&"
     "charset=UTF-8&email=master@amy.example&ssi=off&srv_gzip=on&gzip_level=7&srv_cache=on&"
     "expire_times=expire_times_h&expire_period=5&ddosshield=on&nginx_limitrequest=70&nginx_burstrequest=90&"
     "log_error=off&rotation_period=every_week&rotation_count=3&analyzer=awstats&analyzer_period=every_day&"
     "analyzer_lang=de&analyzer_secure=on&analyzer_passwd=amy-secret&analyzer_confirm=amy-secret"},
    {"webdomain.edit",
     "name=module.example&ipaddrs=192.0.2.1&php=on&php_mode=php_mode_mod&autosubdomain=autosubdomain_subdir&cgi=on&"
     "cgi_ext=.pl&log_access=off&rotation_period=by_size&rotation_size=50"},
    {"webdomain.suspend", "elid=module.example"},
    {"webdomain.error.edit", "plid=amy.example&code=404&uri=/missing.html"},
    {"webdomain.redirect.edit", "plid=amy.example&path=/old&url=https://far.example/new"},
    {"webdomain.diraccess.add", "plid=amy.example&path=/closed&name=ann&passwd=amy-secret"},
    {"webdomain.diraccess.user.edit", "plid=amy.example/closed&name=ben&passwd=amy-secret"},
    {"webdomain.diraccess.user.suspend", "plid=amy.example/closed&elid=ben"},
    {"emaildomain.edit",
     "name=amy.example&defaction=redir_email&redirval=friend@far.example&secure=on&secure_alias=post.amy.example&"
     "dkim=on&dkim_selector=mine&dkim_keylen=1024&dmarc=on"},
    {"email.edit",
     "name=box&domainname=amy.example&passwd=amy-secret&aliases=info sales&forward=friend@far.example&maxsize=70&"
     "dontsave=on&note=Mine"},
    {"email.edit", "name=locked&domainname=amy.example&passwd=amy-secret"},
    {"email.suspend", "elid=locked@amy.example"},
    {"email.responder", "elid=box@amy.example&arenable=on&arsubj=Away&arbody=Back soon"},
    {"addsorter",
     "plid=box@amy.example&name=Bills&allany=anyof&what_1=subject&match_1=contains&text_1=bill&what_2=size&"
     "compare_2=over&size_2=5&deed_1=fileinto&folder_1=Bills&deed_2=stop"},
    {"db.edit", "server=MySQL&name=amy_my&username=amy_my&password=amy-secret&charset=latin1"},
    {"db.users.edit", "plid=amy_my->MySQL&username=amy_reader&password=amy-secret&select=on"},
    {"db.edit", "server=MySQL&name=amy_more&user=amy_my"},
    {"db.edit",
     "server=PostgreSQL&name=amy_pg&username=amy_pg&password=amy-secret&remote_access=on&addr_list=192.0.2.2/32"},
    {"ftp.user.edit", "name=amy_ftp&passwd=amy-secret&home=/www"},
    {"ftp.user.edit", "name=amy_locked&passwd=amy-secret"},
    {"ftp.user.suspend", "elid=amy_locked"},
    {"scheduler.edit",
     "schedule_type=type_expert&input_min=7&input_hour=*/3&input_dmonth=*&input_month=*&input_dweek=1-5&"
     "command=date %2B%25F&description=Mine&hideout=on"},
    {"scheduler.edit",
     "schedule_type=type_basic&run_every=every_week&wday2=on&wday5=on&time_hour=5&time_min=6&command=true&active=off"},
    {"scheduler.edit",
     "schedule_type=type_basic&run_every=every_year&month=3&month_day=4&time_hour=5&time_min=6&command=false"},
    {"scheduler.prop", "mailto=friend@far.example&path=/usr/bin:/bin"},
    {"phpconf.settings", "plid=native&time_zone=Europe/Berlin&memory_limit=1G&display_errors=on"},
    {"phpconf.edit", "plid=native&elid=max_input_vars&fpm_value=3000"},
    {"phpextensions.resume", "plid=native&elid=calendar"},
    {"usrparam", "lang=de&email=amy@far.example&dnssec_notify=on&free_space=on"},
};

/// What lets her in with her passwords.
inline const std::pair<const char*, const char*> Doors[] = {
    {"curl -sS -m 30 ftp://amy_ftp:amy-secret@192.0.2.1/", "elsewhere"},
    {"curl -sSk -m 30 -u box@amy.example:amy-secret imaps://192.0.2.1/", "INBOX"},
    {"curl -sSk -m 30 --connect-to ::192.0.2.1: -u ann:amy-secret -o /dev/null -w '%{http_code}' "
     "https://amy.example/closed/",
     "404"},
    {"! curl -sSk -m 30 --connect-to ::192.0.2.1: -u amy:amy-secret -o /dev/null -w '%{http_code}' "
     "https://amy.example/webstat/ | grep 401",
     ""},
    {"mariadb --no-defaults -u amy_reader -pamy-secret -e 'SHOW DATABASES'", "amy_my"},
    {"PGPASSWORD=amy-secret psql -h 127.0.0.1 -U amy_pg -l", "amy_pg"},
};

/// A line about amy, for another customer.
inline std::string For(const std::string& name, const std::string& line) {
  if (name == "amy") return line;
  return str::Replace(
      line,
      StringMap{
          {"amy", name}, {"alone.", name + "-alone."}, {"module.", name + "-module."}, {"asked", name + "-asked"}});
}

/// The key by which a list's functions know a row.
inline std::string Key(const axo_xml::Xml& list, const axo_xml::XmlNode& row) {
  const auto cell = row.FindNode(list.GetNode("/doc/metadata").GetProp("key"));
  return !cell ? "" : cell.GetProp("orig").empty() ? cell.Str() : cell.GetProp("orig");
}

inline void ExpectSame(const std::string& when, const StringSet& before, const StringSet& after) {
  for (const auto& line : before)
    if (!after.contains(line)) ADD_FAILURE() << when << ", lost: " << line;
  for (const auto& line : after)
    if (!before.contains(line)) ADD_FAILURE() << when << ", new: " << line;
}

/// Trials of the customer amy, who has everything that the panel can give.
class CustomerTest : public HostingTest {
 protected:
  /// A server with all that she needs, and nothing of it switched on.
  static bool HostFresh() {
    return Host({.installed = std::string(Debs) + " apache2 libapache2-mpm-itk libapache2-mod-php8.2 awstats "
                                                  "postgresql php8.2-pgsql"});
  }

  static void SetUpTestSuite() {
    if (HostFresh()) Software(AllSoftware + std::string(" +httpd-itk +postgresql +awstats"));
  }

  static void Call(const std::string& func, const std::string& fields) {
    const axo_xml::Xml answer = Request(true, func, AddressFields("sok=ok&" + fields));
    if (answer.GetNode("/doc/error")) throw std::runtime_error(func + " " + fields + ": " + answer.Str());
  }

  static constexpr char Limits[] =
      "limit_db=9&limit_db_users=9&limit_domains=9&limit_emaildomains=9&limit_emails=9&limit_ftp_users=9&"
      "limit_webdomains=9&limit_email_quota=900&limit_cgi=on&limit_ssl=on&limit_php_mode_fcgi_nginxfpm=on&"
      "limit_php_mode_mod=on&limit_php_mode_cgi=on";

  static void MakeCustomer() {
    ReachCore();
    Call("dnsparam", "usednssec=on");
    Call("preset.edit", "name=Small&limit_ssl=on");
    AddCustomer("amy");
  }

  /// Others have the same under names of their own.
  static void AddCustomer(const std::string& name) {
    Call("user.edit",
         For(name, "name=amy&passwd=amy-secret&fullname=Amy Example&preset=Small&limit_shell=on&") + Limits);
    for (const auto& [func, fields] : Customer) Call(func, For(name, std::string("su=amy&") + fields));
  }

  static void ExpectHerPasswords() {
    EXPECT_TRUE(Request(false, "auth", {{"username", "amy"}, {"password", "amy-secret"}}).GetNode("/doc/auth"));
    for (const auto& [door, text] : Doors) EXPECT_TRUE(Soon(door, text));
  }
};

}  // namespace trials
