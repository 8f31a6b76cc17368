/*
 * Checks addresses, networks, ranges and masks by letting the system read them. An address goes
 * through inet_pton and back through inet_ntop, so different spellings of it end as one text. Net
 * and IpRange cut their value into parts, give these to the simpler checks and assign only when
 * all have passed.
 */
#include <arpa/inet.h>
#include <libaxo/axonet.h>
#include <libaxo/axotest.h>

namespace test {
namespace {

template <int Family>
bool Address(std::string& value) {
  const std::string text = str::Trim(value);
  // The system functions would stop at a zero byte, and accept what stands before it.
  if (text.find('\0') != std::string::npos) return false;
  // Big enough for both families: for AF_INET only the first four bytes are used.
  in6_addr address;
  char canonical[INET6_ADDRSTRLEN];
  if (inet_pton(Family, text.c_str(), &address) != 1) return false;
  if (!inet_ntop(Family, &address, canonical, sizeof(canonical))) return false;
  value = canonical;
  return true;
}

/// A number from 0 to `most`, written in digits. It comes back without leading zeros.
bool Number(std::string& value, long most) {
  // Numeric passes an empty text, so that case is refused first; Net relies on it when no prefix
  // follows the address.
  if (value.empty() || !Numeric(value)) return false;
  const long number = str::Int(value);
  if (number > most) return false;
  value = str::Str(number);
  return true;
}

}  // namespace

bool Ip4(std::string& value) {
  return Address<AF_INET>(value);
}
bool Ip6(std::string& value) {
  return Address<AF_INET6>(value);
}
bool Ip(std::string& value) {
  return Ip6(value) || Ip4(value);
}

bool Net(std::string& value) {
  std::string prefix = str::Trim(value);
  std::string address = str::GetWord(prefix, '/');
  // "192.0.2.0/x" must not pass for the prefix 0: it would open an access list to everybody.
  if (!(Ip4(address) && Number(prefix, 32)) && !(Ip6(address) && Number(prefix, 128))) return false;
  value = address + "/" + prefix;
  return true;
}

bool NetMask6(std::string& value) {
  return Number(value, 128);
}

bool NetMask4(std::string& value) {
  if (Number(value, 32)) return true;
  if (!Ip4(value)) return false;
  const uint32_t host_bits = ~ntohl(inet_addr(value.c_str()));
  return (host_bits & (host_bits + 1)) == 0;
}

bool NetMask(std::string& value) {
  return NetMask6(value) || NetMask4(value);
}

bool IpRange(std::string& value) {
  std::string text = str::Trim(value);
  // Address trims what it gets, so blanks around the hyphen would otherwise go unnoticed.
  if (text.find_first_of(" \t\r\n") != std::string::npos) return false;
  if (text.find('/') != std::string::npos) {
    if (!Net(text)) return false;
  } else if (text.find('-') != std::string::npos) {
    std::string last = text, first = str::GetWord(last, '-');
    if (!Ip(first) || !Ip(last)) return false;
    const axo_net::Ip from(first), to(last);
    if (from.Family() != to.Family() || from > to) return false;
  } else if (!Ip(text)) {
    return false;
  }
  value = text;
  return true;
}

bool Mac(std::string& value) {
  std::string digits = value;
  if (value.size() == 17) {
    const char separator = value[2];
    if (separator != ':' && separator != ';' && separator != '-') return false;
    // From the back, so that the positions still to come are the same in digits as in value.
    for (int i = 14; i >= 2; i -= 3) {
      if (value[i] != separator) return false;
      digits.erase(i, 1);
    }
  }
  if (digits.size() != 12 || digits.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos) return false;
  for (size_t i = 10; i > 0; i -= 2) digits.insert(i, ":");
  value = str::Upper(digits);
  return true;
}

}  // namespace test
