#pragma once
#include <libaxo/axonet.h>

#include <string>
#include <vector>

/// Rules for what comes in, also at a port that a container publishes. They form the table "inet panvera" of nftables;
/// no other table is touched.
namespace firewall {

/// Under which a request notes that it changes them; the key is "rules".
inline constexpr char NoteKind[] = "firewall";

struct Rule {
  std::string action;  // "allow" or "deny"
  std::string proto;   // "tcp", "udp", "icmp" or "any"
  std::string port;    // "22" or "1000-2000"; empty for all
  std::string src_ip;  // an address or a network; empty for everybody
};
/// The first one that matches holds, and what none matches is let in.
using Rules = std::vector<Rule>;

/// The rule in its normal form. Throws axo_err::Value with the name of a bad field.
Rule Checked(Rule rule);

/// Whether a client can open a TCP connection to that port.
bool LetsIn(const Rules& rules, const axo_net::Ip& client, long port);

/// Puts checked rules in force, now and from every boot on. A rollback brings the former ones back. Throws an error of
/// type "firewall"; nothing has changed then.
void Apply(const Rules& rules);

}  // namespace firewall
