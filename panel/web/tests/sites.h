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
inline constexpr char PhpFpmPackages[] =
    "php8.2-cgi php8.2-cli php8.2-fpm php8.2-curl php8.2-gd php8.2-intl php8.2-mbstring php8.2-xml php8.2-zip";

/// Tests of sites on real web servers, with the hosting users bob and eve. A test program has one set-up:
///
///   using Sites = web::tests::SitesOn<web::tests::Nginx>;
///   TEST_F(Sites, ...) {
///     AddSite("a.example", "secure=on");
///     Put("a.example", "page.html", "Hello");
///     EXPECT_TRUE(Answers("https://a.example/page.html", "Hello"));
///   }
///
/// A server reads its files two seconds after a change, and Get and Answers wait for that. So change all that a test
/// needs before the first question.
class SiteTest : public testkit::PanelTest {
 protected:
  static constexpr char Ip4[] = "192.0.2.1";
  static constexpr char Ip6[] = "[2001:db8::1]";

  /// For a SetUpTestSuite; the further packages and software are such as PHP. False where no system can be started.
  static bool Serve(const Servers& servers, const std::string& packages = "", const std::string& software = "",
                    const std::string& offered = "") {
    const std::string all = servers.packages + (packages.empty() ? "" : " " + packages);
    if (!Host({.installed = all + " logrotate", .offered = offered})) return false;  // every web server needs it
    Software(servers.software + (" " + software));
    Must("cloudflare.periodic");  // its file for the web server comes with the first round, whenever that is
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
  /// headers and the body, and takes any certificate. By HTTP/2 the headers' names would be small.
  static std::string Curl(const std::string& url, const std::string& options = "", const std::string& address = Ip4) {
    return "ip netns exec outside curl -sSik --http1.1 -m 20 --connect-to " + testkit::Quote("::" + address + ":") +
           " " + options + " " + testkit::Quote(url);
  }

  /// Waits until the servers answer by all changes made so far: the panel owes them no reload (it keeps a note of each
  /// until it is done), and nginx's old workers, which take requests beside the new ones for a moment, have stopped.
  /// One awaited answer doesn't show that: a reload can fall between two changes, and each server has its own.
  static void Settle() {
    EXPECT_TRUE(
        Soon("! grep -rsqE '^((nginx|apache)[^ ]*restart|php[^ ]*reload) ' var/unfinished && "
             "[ $(ps -o args= --ppid \"$(cat /run/nginx.pid)\" 2>/dev/null | grep -vc 'shutting down') -le "
             "$(getconf _NPROCESSORS_ONLN) ]"));
  }

  /// The answer after all changes made so far, or curl's complaint.
  static std::string Get(const std::string& url, const std::string& options = "", const std::string& address = Ip4) {
    Settle();
    return InPanel(Curl(url, options, address)).text;
  }

  /// Waits until the answer has that text, in its headers or its body.
  static testing::AssertionResult Answers(const std::string& url, const std::string& text,
                                          const std::string& options = "", const std::string& address = Ip4) {
    Settle();
    return Soon(Curl(url, options, address), text);
  }

  /// Whose processes of PHP or Apache have that text in memory, unless told otherwise in what they share with others: a
  /// script can load a library, and then reads and writes all of it.
  static std::string ShareInMemory(const std::string& text, const std::string& memory = "rw-s") {
    return Sh(
        "for process in $(pgrep 'php-fpm|apache2'); do "
        "perl -ne 'next unless /^(\\w+)-(\\w+) " +
        memory +
        "/; ($from, $to) = (hex $1, hex $2); "
        "open M, $ARGV =~ s/maps/mem/r; sysseek M, $from, 0; sysread M, $_, $to - $from; print $ARGV if /" +
        text + "/' /proc/$process/maps 2>/dev/null | grep -q . && ps -o user= $process; done | sort -u");
  }

  /// He may have halted it while it had the lock of what all sites' PHP shares, such as APCu's store.
  static void ExpectHaltedScriptsEnd(const std::string& site, const std::string& owner) {
    Put(site, "halt.php", "<?php shell_exec('kill -STOP ' . getmypid()); echo 'Went on';", owner);
    const std::string answer = Get("http://" + site + "/halt.php", "-m 9");
    EXPECT_THAT(answer, testing::Not(testing::AnyOf(testing::HasSubstr("timed out"), testing::HasSubstr("Went on"))));
  }

  /// While it lives, a server's test refuses everything, with the word "Nonsense". No reload that is still owed meets
  /// the file: it would be lost, or end Apache.
  class Broken {
   public:
    explicit Broken(const Servers& server)
        : file_(&server == &Nginx ? "/etc/nginx/conf.d/broken.conf" : "/etc/apache2/conf-enabled/broken.conf") {
      Settle();
      Sh("echo 'Nonsense here;' >" + file_);
    }
    ~Broken() { Sh("rm " + file_); }

   private:
    const std::string file_;
  };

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
