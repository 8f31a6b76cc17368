#pragma once
#include <kit/panel.h>

#include <string>

namespace dnskit {

/// The system packages of both name servers: one set serves all tests. The one that isn't switched on stays down.
inline const std::string Debs = "bind9 pdns-server pdns-backend-bind bind9-utils bind9-dnsutils";
/// For tests that need sites and mail too.
inline const std::string AllDebs =
    Debs +
    " nginx exim4-daemon-heavy dovecot-core dovecot-imapd dovecot-pop3d dovecot-lmtpd dovecot-sieve ssl-cert"
    " opendkim opendkim-tools logrotate";

/// A panel with a name server, and the users ann and bob. A suite runs on both servers, one system each:
///
///   template <class Server>
///   class Signing : public dnskit::On<Server> {};
///   TYPED_TEST_SUITE(Signing, dnskit::Both);
///   TYPED_TEST(Signing, ...) {
///     this->AddZone("example.com", "ann");
///     EXPECT_TRUE(this->Answers("www.example.com A", "192.0.2.1"));
///   }
///
/// or on one: `class Dump : public dnskit::On<dnskit::Bind> {};`.
class DnsTest : public testkit::PanelTest {
 protected:
  /// For a SetUpTestSuite: "bind" or "pdns". False where no system can be started.
  static bool NameServer(const std::string& package, const testkit::Packages& packages = {.installed = Debs}) {
    if (!Host(packages)) return false;
    Software("+" + package);
    for (const char* user : {"ann", "bob"}) AddUser(user, "limit_domains=100");
    return true;
  }

  /// A zone that points to this server.
  static void AddZone(const std::string& name, const std::string& owner, const std::string& fields = "") {
    Must("domain.edit sok=ok name=" + name + " ip_existing=192.0.2.1 su=" + owner + " " + fields);
  }

  /// The request that adds a record, or changes that of "elid".
  static std::string Record(const std::string& zone, const std::string& fields) {
    return "domain.record.edit sok=ok plid=" + zone + " " + fields;
  }

  /// The line with which another host asks the name server: "www.example.com A".
  static std::string Dig(const std::string& question) {
    return "ip netns exec outside dig @192.0.2.1 +norecurse +noidnin +noidnout +time=1 +tries=1 " + question;
  }

  /// Whether it soon gets just these answers, in the order of the alphabet with "|" between them; "" for none.
  static testing::AssertionResult Answers(const std::string& question, const std::string& answers) {
    return Soon("printf '<%s>' \"$(" + Dig("+short " + question) + " | LC_ALL=C sort | paste -sd'|')\"",
                "<" + answers + ">");
  }

  /// Whether the name server soon stops answering with authority for the zone.
  static testing::AssertionResult Unknown(const std::string& zone) {
    return Soon(Dig(zone + " SOA") + " | grep '^;; flags' | grep -vw aa");
  }

  /// Whether the request fails, with these words in its error.
  static testing::AssertionResult Refused(const std::string& request, const std::string& words) {
    const auto reply = Call(request);
    if (reply.code != 0 && reply.text.find(words) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << request << " answered: " << reply.text;
  }

  /// What a statement prints in the panel's database, without the last line end.
  static std::string Ask(const std::string& statement) {
    auto result = InPanel("sqlite3 -cmd '.timeout 60000' etc/panvera.db \"" + statement + "\"");
    EXPECT_EQ(result.code, 0) << statement << ": " << result.text;
    if (result.text.ends_with('\n')) result.text.pop_back();
    return result.text;
  }

  /// Changes the database; the core is restarted, for it keeps rows in memory.
  static void Sql(const std::string& statement) {
    Ask(statement);
    Restart();
  }
};

struct Bind {
  static inline const std::string package = "bind", folder = "/etc/bind";
};
struct PowerDns {
  static inline const std::string package = "pdns", folder = "/etc/powerdns";
};
using Both = testing::Types<Bind, PowerDns>;

template <class Server>
class On : public DnsTest {
 protected:
  static void SetUpTestSuite() { NameServer(Server::package); }
};

}  // namespace dnskit
