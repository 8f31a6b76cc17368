#pragma once
#include <gmock/gmock.h>
#include <kit/browser.h>
#include <kit/panel.h>
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <filesystem>
#include <initializer_list>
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
      "php8.2-curl php8.2-gd php8.2-intl php8.2-mbstring php8.2-xml php8.2-zip "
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

  /// Waits for a line of shell longer than Soon does; the next steps build on it.
  static void Until(const std::string& line, const std::string& text = "") {
    auto result = Soon(line, text);
    for (int round = 0; !result && round < 4; ++round) result = Soon(line, text);
    if (!result) throw std::runtime_error(result.message());
  }

  /// Chooses programs on the page "Software", check boxes by name and one of a group by its title, and waits for them.
  static void Install(testkit::Browser& browser, const std::string& feature, std::initializer_list<const char*> boxes,
                      const std::string& group = "", const std::string& server = "") {
    browser.Open(PanelUrl + "?func=feature.edit&elid=" + feature);
    for (const std::string box : boxes) browser.Tick("[type=checkbox][name=package_" + box + "]");
    if (!group.empty())
      browser.Eval("[...document.querySelector('select[name=packagegroup_" + group +
                   "]').options].find(option => option.text == '" + server + "').selected = true; ''");
    browser.Press("form.sheet button.main");
    browser.Open("about:blank");  // the list would go on loading itself
    Until("list=$(sbin/axoctl -m panvera -o xml feature) && ! echo \"$list\" | grep '<busy>'");
    const std::string list = Must("-o xml feature");
    if (list.find("<failed>") != list.npos) throw std::runtime_error(list);
  }

  // -- Talking to the core without a process for each of some thousand requests, after ReachCore().

  static std::string Raw(bool as_root, const std::string& func, const StringMap& params) {
    std::string query = "func=" + func;
    for (const auto& [name, value] : params) query += "&" + name + "=" + str::url::Encode(value);
    const std::string answer = axo_client::Connect("panvera", as_root)->Ask(query, "192.0.2.2");
    if (answer.empty()) throw std::runtime_error("the core has ended at " + query.substr(0, 300));
    return answer;
  }

  /// Those of an address, such as "elid=bob&sok=ok".
  static StringMap AddressFields(std::string address) {
    StringMap fields;
    while (!address.empty()) {
      std::string value = str::GetWord(address, '&');
      const std::string name = str::GetWord(value, '=');
      fields[name] = str::url::Decode(value);
    }
    return fields;
  }

  static axo_xml::Xml Request(bool as_root, const std::string& func, StringMap params) {
    params["out"] = "devel";
    const std::string answer = Raw(as_root, func, params);
    const auto begin = answer.find("<doc");
    return axo_xml::XmlString(begin == std::string::npos ? "<doc/>" : answer.substr(begin));  // or it is a download
  }
};

}  // namespace trials
