/*
 * Translates the names of reverse zones into subnets, and checks that the name of a PTR record
 * stands for an address in its zone. Such names have the address backwards, so the subnets are put
 * together from the last label to the first. The checks build on each other: the name is first
 * made absolute and compared with the zone's ending, and only then are its labels examined, as
 * IPv4 octets or as IPv6 nibbles. The functions share no state, but those that check may rewrite
 * the caller's name.
 */
#include "reverse.h"

#include <libaxo/axotest.h>

#include <algorithm>

#include "dns_common.h"

namespace tvopriv_action_dns {
namespace {

constexpr char Unknown[] = "unknown arpa type";
constexpr int Nibbles = 32;

// The dot in front makes the comparison end at a whole label: "5.12.168.192.in-addr.arpa." isn't
// below "2.168.192.in-addr.arpa", and neither is a zone below itself.
std::string Suffix(const std::string& zone) {
  return '.' + tvo_dns::AppendLastDot(zone);
}

std::string Subnet4(std::string labels) {
  std::string subnet;
  int count = 0;
  for (; !labels.empty(); ++count) str::inpl::Append(subnet, str::RGetWord(labels, '.'), ".");
  return count == 4 || subnet.find('/') != std::string::npos ? subnet : subnet + '/' + str::Str(count * 8);
}

std::string Subnet6(std::string labels) {
  std::string address;
  int known = 0;
  // Runs through all 32 places even if the labels end sooner; the rest become zeros.
  // "8.b.d.0.1.0.0.2" has 8 known nibbles, hence "/32".
  for (int place = 0; place < Nibbles; ++place) {
    const std::string label = str::RGetWord(labels, '.');
    if (label.size() > 1) return Unknown;
    known += !label.empty();
    if (place > 0 && place % 4 == 0) address += ':';
    address += label.empty() ? "0" : label;
  }
  if (!test::Ip6(address)) return Unknown;
  return known == Nibbles ? address : address + '/' + str::Str(known * 4);
}

/// Whether these labels are an address in the part of a network that begins at `start`.
bool IsInSubnet(std::string labels, long start, long prefix) {
  long octet = 0;
  // A prefix of 26 leaves one label to check, one of 20 leaves two. The last one read, next to the
  // zone's labels, is the octet that the prefix divides.
  for (long left = 4 - prefix / 8; left > 0; --left) {
    std::string label = str::GetWord(labels, '.');
    octet = str::Int(label);
    if (label.empty() || !test::Numeric(label) || octet > 255) return false;
  }
  // For "64/26" the mask keeps the upper two bits: 70 gives 64 and belongs there, 130 gives 128
  // and doesn't. Labels left over mean that the name is too long.
  return labels.empty() && (255 << (8 - prefix % 8) & octet) == start;
}

}  // namespace

bool IsArpa(const std::string& zone) {
  const size_t arpa = zone.find(".arpa");
  if (arpa == std::string::npos || arpa + 5 != zone.size()) return false;
  return std::ranges::any_of(StringVector{"in-addr", "ip6"}, [&](const std::string& kind) {
    // Case matters here, so ArpaToSubnet() passes the name in lower case.
    const size_t at = zone.find(kind);
    return at != std::string::npos && at + kind.size() == arpa;
  });
}

std::string ArpaToSubnet(const std::string& zone) {
  const std::string name = str::Lower(zone);
  if (!IsArpa(name)) return Unknown;
  if (const size_t at = name.find(".in-addr"); at != std::string::npos) return Subnet4(name.substr(0, at));
  if (const size_t at = name.find(".ip6"); at != std::string::npos) return Subnet6(name.substr(0, at));
  return Unknown;
}

void ValidatePTR(std::string& name, const std::string& zone) {
  if (!tvo_dns::HasLastDot(name)) name += Suffix(zone);
  if (!name.ends_with(Suffix(zone))) throw Fail("ptr_wrongname", zone);
}

// The name must have been through ValidatePTR(), for the zone's ending is cut off by its length
// alone.
void ValidateArpa(std::string& name, const std::string& zone) {
  std::string prefix = str::CGetWord(zone, '.');
  // "0/26" is split into the start 0 and the prefix 26. An ordinary label such as "2" leaves the
  // prefix empty.
  const std::string start = str::GetWord(prefix, '/');
  if (!prefix.empty()) {
    const std::string labels = name.substr(0, name.size() - Suffix(zone).size());
    if (!IsInSubnet(labels, str::Int(start), str::Int(prefix))) throw Fail("name", name);
    return;
  }
  // The test gets a copy, so that the error shows the name as it came.
  std::string normal = name;
  if (!test::Domain(normal)) throw Fail("name", name);
  name = normal + '.';
}

void ValidateReversePTR(std::string& name, const std::string& zone) {
  ValidatePTR(name, zone);
  if (name.find(".in-addr.arpa.") != std::string::npos) return ValidateArpa(name, zone);
  // In a zone of neither kind it is enough that the name lies below it.
  if (name.find(".ip6.arpa.") == std::string::npos) return;
  const std::string labels = str::CGetWord(str::Lower(name), ".ip6.arpa");
  const auto nibbles = str::Split<StringVector>(labels, ".");
  // Without the cast a negative char would be undefined behaviour in isxdigit().
  const auto is_nibble = [](const std::string& label) { return label.size() == 1 && isxdigit(uint8_t(label[0])); };
  if (nibbles.size() != Nibbles || !std::ranges::all_of(nibbles, is_nibble)) throw Fail("ptr_noip6", labels);
}

}  // namespace tvopriv_action_dns
