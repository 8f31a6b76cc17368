/*
 * Gives the tests of Apache alone a common base: where the files of bob's sites lie, the rights of
 * both test users, and a script that tells who runs it.
 */
#pragma once
#include <web/tests/sites.h>

namespace web::tests {

class ApacheTest : public SiteTest {
 protected:
  // The folder is bob's whatever the site, so a site of eve's can't be read through this or Text.
  static std::string File(const std::string& site) { return "/etc/apache2/vhosts/bob/" + site; }
  static std::string Text(const std::string& site) { return Sh("cat " + File(site)); }

  static void Allow(const std::string& rights) {
    for (const std::string user : {"bob", "eve"})
      Must("user.edit sok=ok elid=" + user + " limit_webdomains= limit_ssl=on " + rights);
  }

  /// A CGI script that tells who runs it, for whom and how.
  static void PutScript(const std::string& site, const std::string& file) {
    Put(site, file,
        "#!/bin/sh\nprintf 'Content-Type: text/plain\\n\\n'\n"
        "echo \"Run by $(id -un) for $REMOTE_ADDR, HTTPS ${HTTPS:-off}\"\n");
    As("bob", "chmod 755 " + Root(site) + "/" + file);
  }
};

}  // namespace web::tests
