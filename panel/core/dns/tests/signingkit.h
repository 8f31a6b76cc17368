#pragma once
#include <gmock/gmock.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

#include "dnskit.h"

namespace dnskit {

/// A panel that signs zones. Its own name server stands in for the world's resolvers.
template <class Server>
class Signed : public DnsTest {
 protected:
  static void SetUpTestSuite() { SignWith({.installed = Debs}); }

  static void SignWith(const testkit::Packages& packages) {
    if (!NameServer(Server::package, packages)) return;
    InPanel("echo 'DnssecResolver 192.0.2.1' >>etc/panvera.conf");
    Must("dnsparam sok=ok usednssec=on");
  }

  static std::string Of(const std::string& zone) {
    return "core_dnssec_domain=(SELECT id FROM core_dnssec_domain WHERE domain='" + zone + "')";
  }

  /// Whether the tools that were started soon are all done.
  static testing::AssertionResult Idle() { return Soon("! pgrep -f 'sbin/[t]vodns_[zs]|[j]obrunner.*dns_s'"); }

  static testing::AssertionResult Becomes(const std::string& zone, const std::string& status) {
    auto reached = Soon("sbin/axoctl -m panvera domain | grep '^" + zone + " '", " " + status);
    return reached ? Idle() : reached << InPanel("tail -n 20 var/zonesigner.log").text;
  }

  /// A signed zone of ann's below "ZONE" whose parent, also signed, has its DS records.
  static void AddChain(const std::string& parent, const std::string& child) {
    for (const auto& zone : {parent, child}) AddZone(zone, "ann", "dnssec=on 'ns=ns1 ns2'");
    for (const auto& zone : {parent, child}) ASSERT_TRUE(Becomes(zone, "signed"));
    Transfer(child);
  }
  static void Transfer(const std::string& zone) {
    Must("domain.dnssecinfo sok=ok clicked_button=transfer_ds_records su=ann elid=" + zone);
    EXPECT_TRUE(Idle());
    const std::string newest =
        Ask("SELECT key_tag FROM core_dnssec_key WHERE type='ksk' AND " + Of(zone) + " ORDER BY id DESC LIMIT 1");
    EXPECT_TRUE(Soon(Dig("+short " + zone + " DS") + " | grep '^" + newest + " '"));
  }

  /// The daily run; returns its status. A panel that starts may be at it by itself.
  static int Upkeep() {
    EXPECT_TRUE(Soon("! pgrep -x tvodns_dnssec && ! pgrep -f '[j]obrunner.*dns_upkeep'"));
    const std::string driver = Server::package == "bind" ? "named" : "pdns";
    return InPanel("sbin/tvodns_dnssec --manager panvera --driver " + driver).code;
  }

  /// The line with which a resolver that trusts only the first DS record of `top` asks a server for an address.
  static std::string Delv(const std::string& top, const std::string& host, const std::string& server = "192.0.2.1") {
    const std::string ds =
        Ask("SELECT key_tag || ' ' || algorithm || ' 2 \\\"' || data || '\\\"' FROM "
            "core_dnssec_record WHERE digest_type='2' AND " +
            Of(top) + " ORDER BY id LIMIT 1");
    return "echo 'trust-anchors { " + top + ". static-ds " + ds + "; };' >/run/anchor && delv @" + server +
           " -a /run/anchor +root=" + top + " " + host + " A 2>&1";
  }
  static testing::AssertionResult Validates(const std::string& top, const std::string& host) {
    return Soon(Delv(top, host), "; fully validated");
  }
};

}  // namespace dnskit
