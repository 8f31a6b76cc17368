#include "packages.h"

#include <libaxo/axolog.h>

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

std::string DnsServer(const std::string& version) {
  if (Holds(version, "bind")) {
    AXO_DEBUG(logger, "DNS BIND will be used");
  } else if (Holds(version, "pdns") || Holds(version, "powerdns")) {
    AXO_DEBUG(logger, "DNS PowerDNS will be used");
    return "panvera-pkg-pdns";
  } else {
    AXO_LOG(logger, WARNING, "unknown DNS was used '%s'. DNS BIND will be used", version.c_str());
  }
  return "panvera-pkg-bind";
}

std::string FtpServer(const std::string& version) {
  if (Holds(version, "proftp")) {
    AXO_DEBUG(logger, "FTP proftpd will be used");
  } else if (Holds(version, "pureftp")) {
    AXO_DEBUG(logger, "FTP pureftpd will be used");
    return "panvera-pkg-pureftpd";
  }
  return "panvera-pkg-proftpd";
}

std::string MailServer() {
  const auto param = CallFunc("paramlist").GetNode("/doc/elem/*[name()='MTA']");
  const std::string mta = param ? param.Str() : "";
  if (mta == "exim" || mta == "postfix" || mta == "sendmail") return mta;
  AXO_LOG(logger, WARNING, "Unknown MTA '%s' configured in axo4. MTA Exim will be used", mta.c_str());
  return "exim";
}

}  // namespace

StringList ChoosePackages(const OldPanel& old) {
  StringList packages;
  const auto has = [&old](const char* feature) { return old.features.contains(feature); };
  const auto add = [&packages](bool wanted, const std::string& name) {
    if (wanted) packages.push_back("panvera-pkg-" + name);
  };
  add(has("myadmin"), "myadmin");
  add(has("webstat") && PackageInstalled("awstats"), "awstats");
  add(has("webstat") && PackageInstalled("webalizer"), "webalizer");
  add(has("webmail"), "roundcube");
  add(has("php") && has("nginx"), "phpfpm");
  add(has("php"), "php");
  if (has("apache")) {
    const bool itk = Holds(old.features.at("apache"), "itk") || old.options.contains("ApacheMPM");
    add(true, itk ? "httpd-itk" : "httpd");
  }
  add(has("nginx"), "nginx");
  if (has("dns")) packages.push_back(DnsServer(old.features.at("dns")));
  add(has("mysql"), "mysql");
  add(has("pgsql"), "postgresql");
  if (has("ftp")) packages.push_back(FtpServer(old.features.at("ftp")));
  if (has("pop3") && has("smtp")) {
    const std::string mta = MailServer();
    add(has("clamav"), "clamav-" + mta);
    add(has("dkim"), "opendkim-" + mta);
    add(has("sa"), "spamassassin-" + mta);
    add(has("greylist"), "greylisting-" + mta);
    add(true, mta);
  }
  add(has("pop3") && has("lda"), "sieve");
  add(has("pop3"), "dovecot");
  add(has("quota"), "quota");
  add(true, "logrotate");
  return packages;
}

}  // namespace migrate
