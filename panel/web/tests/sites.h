#pragma once
#include <string>

#include "kit/panel.h"

namespace web::tests {

/// A set-up of web servers: Debian's packages, and what is switched on under "Software".
struct Servers {
  const char* packages;
  const char* software;
};
inline constexpr Servers Nginx{"nginx", "+nginx"};
inline constexpr Servers Apache{"apache2 libapache2-mpm-itk", "+httpd-itk"};
inline constexpr Servers NginxBeforeApache{"nginx apache2 libapache2-mpm-itk", "+httpd-itk +nginx"};
/// What "+php +phpfpm" needs beside nginx.
inline constexpr char PhpFpmPackages[] = "php8.2-cgi php8.2-cli php8.2-fpm";

/// Tests of sites on real web servers, with the hosting users bob and eve. A test program has one set-up:
///
///   using Sites = web::tests::SitesOn<web::tests::Nginx>;
///   TEST_F(Sites, ...) {
///     AddSite("a.example", "secure=on");
///     Put("a.example", "page.html", "Hello");
///     EXPECT_TRUE(Answers("https://a.example/page.html", "Hello"));
///   }
///
/// A server reads its files two seconds after a change. So change all that a test needs, wait once with Answers, and
/// ask the rest with Get.
class SiteTest : public testkit::PanelTest {
 protected:
  static constexpr char Ip4[] = "192.0.2.1";
  static constexpr char Ip6[] = "[2001:db8::1]";

  /// For a SetUpTestSuite; the further packages and software are such as PHP. False where no system can be started.
  static bool Serve(const Servers& servers, const std::string& packages = "", const std::string& software = "") {
    const std::string all = servers.packages + (packages.empty() ? "" : " " + packages);
    if (!Host({.installed = all + " logrotate"})) return false;  // every web server needs it
    Software(servers.software + (" " + software));
    for (const char* user : {"bob", "eve"}) AddUser(user, "limit_webdomains= limit_ssl=on");
    return true;
  }

  /// A site on the server's IPv4 address unless the fields say otherwise.
  static void AddSite(const std::string& name, const std::string& fields = "", const std::string& owner = "bob") {
    const std::string address = fields.find("ipaddrs=") == std::string::npos ? std::string(" ipaddrs=") + Ip4 : "";
    Must("webdomain.edit sok=ok name=" + name + " owner=" + owner + address + " " + fields);
  }

  static void Edit(const std::string& site, const std::string& fields) {
    Must("webdomain.edit sok=ok elid=" + site + " " + fields);
  }

  static std::string Root(const std::string& site, const std::string& owner = "bob") {
    return "/var/www/" + owner + "/data/www/" + site;
  }

  /// A file below the site's root, written by its owner.
  static void Put(const std::string& site, const std::string& file, const std::string& text,
                  const std::string& owner = "bob") {
    const std::string path = testkit::Quote(Root(site, owner) + "/" + file);
    As(owner, "mkdir -p \"$(dirname " + path + ")\" && printf %s " + testkit::Quote(text) + " >" + path);
  }

  /// A line of shell that has to succeed, as a user or as root; returns what it prints.
  static std::string As(const std::string& user, const std::string& line) {
    return Sh("runuser -u " + user + " -- sh -c " + testkit::Quote("umask 022; " + line));
  }
  static std::string Sh(const std::string& line) {
    const auto done = InPanel(line);
    EXPECT_EQ(done.code, 0) << line << ": " << done.text;
    return done.text;
  }

  /// The line with which another host asks that address of the server for a URL, whatever its name. It prints the
  /// headers and the body, and takes any certificate.
  static std::string Curl(const std::string& url, const std::string& options = "", const std::string& address = Ip4) {
    return "ip netns exec outside curl -sSik -m 20 --connect-to " + testkit::Quote("::" + address + ":") + " " +
           options + " " + testkit::Quote(url);
  }

  /// The answer as it is now, or curl's complaint.
  static std::string Get(const std::string& url, const std::string& options = "", const std::string& address = Ip4) {
    return InPanel(Curl(url, options, address)).text;
  }

  /// Waits until the answer has that text, in its headers or its body.
  static testing::AssertionResult Answers(const std::string& url, const std::string& text,
                                          const std::string& options = "", const std::string& address = Ip4) {
    const auto answered = Soon(Curl(url, options, address), text);
    // For a moment after a reload nginx's old workers take requests beside the new ones.
    return !answered ? answered : Soon("[ $(pgrep -cxf 'nginx: worker process') -le $(getconf _NPROCESSORS_ONLN) ]");
  }

  /// Names and digests of all that the web servers read, for a comparison of before and after.
  static std::string Configuration() {
    return InPanel("find /etc/nginx /etc/apache2 -type f -exec md5sum {} + 2>/dev/null | sort -k2").text;
  }
};

template <const Servers& servers>
class SitesOn : public SiteTest {
 protected:
  static void SetUpTestSuite() { Serve(servers); }
};

}  // namespace web::tests
