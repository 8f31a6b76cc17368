#pragma once
#include <string>

/// The keys with which zones are signed. An algorithm is its number in the DNS, as a text: "13". None of this needs a
/// running panel.
namespace tvo_dns {

/// What keys a zone gets. Sizes are bits, periods the months until a key is replaced.
struct DnssecParam {
  bool usable = false;  // this server has the tools
  std::string owner;    // the panel user whose zone it is
  std::string algorithm;
  std::string ksk_size;
  std::string ksk_period;
  std::string zsk_size;
  std::string zsk_period;
};

/// What the tools of a server, "named" or "pdns", call the algorithm. Throws Fail("algorithm") for one that zones can't
/// be signed with.
std::string GetAlgorithmName(const std::string& kind, const std::string& algorithm);

/// Whether its keys come in several sizes.
bool HaveAlgorithmSize(const std::string& algorithm);

}  // namespace tvo_dns
