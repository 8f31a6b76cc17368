#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axotypes.h>

#include <map>
#include <string>
#include <vector>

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

/// A key is made this many days before it takes over, and kept as many after its end.
inline constexpr int OverlapDays = 14;
/// What remains of that when its day was missed: others have forgotten the zone's former answers by then.
inline constexpr int LeastOverlapDays = 2;

/// What the owner has yet to do; the name is that of a message.
struct DnssecBannerInfo {
  bool shown = false;
  std::string name;
  std::string value;
  axo_date::AccurateDateTime date;
};

/// A signed zone as its owner sees it.
struct DnssecInfo {
  struct Key {
    std::string tag;
    int algorithm = 0, size = 0, period = 0;
    axo_date::AccurateDateTime update_date;
  };
  struct Dnskey {
    int id, key_tag, flags, protocol, algorithm;
    std::string public_key, type;
  };
  struct Ds {
    int key_tag, algorithm, digest_type;
    std::string digest;
  };

  std::string status;
  DnssecBannerInfo notice;
  Key ksk, zsk;  // the active ones
  std::vector<Dnskey> dnskey_records;
  std::vector<Ds> ds_records;
};

/// A signed zone as a backup keeps it.
struct DnssecData {
  using Entries = std::map<std::string, StringMap>;
  StringMap params;
  Entries keys, records, banners;
  Entries settings;  // the server's, for "ksk" and "zsk"
};

/// What the tools of a server, "named" or "pdns", call the algorithm. Throws Fail("algorithm") for one that zones can't
/// be signed with.
std::string GetAlgorithmName(const std::string& kind, const std::string& algorithm);

/// Whether its keys come in several sizes.
bool HaveAlgorithmSize(const std::string& algorithm);

/// 24 hexadecimal digits, new each time; and PowerDNS's parameters with them.
std::string Nsec3Salt();
std::string Nsec3Params();

}  // namespace tvo_dns
