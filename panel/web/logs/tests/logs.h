#pragma once
#include <web/tests/sites.h>

namespace web::tests {

class LogTest : public SiteTest {
 protected:
  static std::string Live(const std::string& log) { return "/var/www/httpd-logs/" + log; }
  static std::string Home(const std::string& log, const std::string& owner = "bob") {
    return "/var/www/" + owner + "/data/logs/" + log;
  }
  static std::string Rules(const std::string& site) { return Sh("cat /etc/logrotate.d/web/" + site); }

  /// Asks for a page until it stands in the site's log.
  static testing::AssertionResult Visit(const std::string& site, const std::string& page) {
    const std::string person = "-A 'Mozilla/5.0 (X11; Linux x86_64; rv:115.0) Gecko/20100101 Firefox/115.0'";
    return Soon(Curl("http://" + site + page, person) + " >/dev/null; cat " + Live(site + ".access.log"), page);
  }

  /// As if the last night's run were long ago.
  static void MissNights() {
    Sh("umask 077; mkdir -p var/weblogs; for user in bob eve; do (echo 'logrotate state -- version 2'; "
       "for log in /var/www/httpd-logs/*.log; do echo \"\\\"$log\\\" 2020-1-1-0:0:0\"; done) "
       ">var/weblogs/$user.state; done");
  }

  /// The nightly run after others were missed. Returns what it says.
  static std::string Night() {
    MissNights();
    return InPanel("cd; eval \"$(sed -n '/^0 0 /{s/.* root //; s/ | logger .*//p}' /etc/cron.d/panvera-logs)\"").text;
  }
};

}  // namespace web::tests
