#pragma once
#include <optional>
#include <string>
#include <vector>

namespace tvo_api {

struct DnsQuestion {
  std::string name, type;
};

/// The names as the world sees them: what the resolvers in the setting PublicResolvers answer or, where a firewall keeps
/// those away, the system's own. Records come one a line, as in a zone file.
class PublicDns {
 public:
  PublicDns();

  /// The first question, which finds out who answers. Nothing when all are silent: that says nothing of the name, and
  /// whoever fills the server's line for some seconds can bring it about. A domain whose name servers are dead has no
  /// records, as has every name where there is no resolver at all.
  std::optional<std::string> Find(const DnsQuestion& question);

  /// It takes five seconds at most; then there is no answer to any.
  std::string Dig(const std::vector<DnsQuestion>& questions) const;

 private:
  std::string servers_;  // none: the system's
};

}  // namespace tvo_api
