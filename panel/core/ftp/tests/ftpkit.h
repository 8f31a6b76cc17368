#pragma once
#include <gmock/gmock.h>
#include <kit/panel.h>

#include <string>

namespace ftpkit {

struct Server {
  const char *package, *debs;
};

/// A panel with an FTP server, and the users ann and bob.
class FtpKit : public testkit::PanelTest {
 protected:
  static void Serve(const std::string& package, const testkit::Packages& packages) {
    if (!Host(packages)) return;
    AddModule("ftp_mishaps");
    Software("+" + package);
    for (const char* user : {"ann", "bob"}) AddUser(user, "limit_ftp_users=100");
  }

  /// An account of bob with the password "secret1".
  static void Add(const std::string& name, const std::string& fields = "") {
    Must("ftp.user.edit sok=ok su=bob passwd=secret1 name=" + name + " " + fields);
  }

  static testkit::Output Curl(const std::string& login, const std::string& options = "-l") {
    return InPanel("curl -sS -m 60 -u " + login + " ftp://192.0.2.1/ " + options);
  }

  /// Those of the pairs "LOGIN:PASSWORD" that get in. They try at once, for a refusal takes seconds.
  static std::string Admitted(const std::string& logins) {
    return InPanel("for l in " + logins + "; do (curl -sl -m 60 -u $l ftp://192.0.2.1/ >/dev/null; " +
                   "[ $? = 67 ] || echo $l) & done | sort | paste -sd' ' | tr -d '\\n'")
        .text;
  }
};

}  // namespace ftpkit
