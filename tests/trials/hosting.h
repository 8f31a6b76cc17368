#pragma once
#include <gmock/gmock.h>
#include <kit/panel.h>

#include <stdexcept>
#include <string>

namespace trials {

/// A server with all hosting on it: sites with PHP, zones, databases, mail and FTP.
///
///   struct Trial : trials::HostingTest {};
///   TEST_F(Trial, ...) { AddUser("bob", Unlimited); ... }
class HostingTest : public testkit::PanelTest {
 protected:
  /// The daemons' packages, and the clients with which the trials reach them. All trials name this one set.
  static constexpr char Debs[] =
      "nginx logrotate php8.2-cgi php8.2-cli php8.2-fpm php8.2-mysql bind9 bind9-utils bind9-dnsutils "
      "mariadb-server mariadb-client exim4-daemon-heavy opendkim-tools ssl-cert "
      "dovecot-core dovecot-imapd dovecot-pop3d dovecot-lmtpd dovecot-sieve vsftpd libpam-pwdfile uacme "
      "openssh-server sshpass lftp swaks libnet-ssleay-perl python3-dkim pebble php wordpress "
      "wordpress-theme-twentytwentythree";
  static constexpr char AllSoftware[] = "+nginx +php +phpfpm +bind +mysql +dovecot +exim +opendkim +vsftpd";

  /// Fields for AddUser.
  static constexpr char Unlimited[] =
      "limit_webdomains= limit_domains= limit_emaildomains= limit_emails= limit_db= limit_db_users= "
      "limit_ftp_users= limit_ssl=on";

  static void SetUpTestSuite() {
    if (Host({.installed = Debs})) Software(AllSoftware);
  }

  /// A line of shell that has to succeed; returns what it prints.
  static std::string Sh(const std::string& line) {
    const auto done = InPanel(line);
    if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
    return done.text;
  }
};

}  // namespace trials
