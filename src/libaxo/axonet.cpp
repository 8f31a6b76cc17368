/*
 * Handles IPv4 and IPv6 addresses, ranges of them, and the address and port of a bind text. An Ip
 * holds its bytes in network order, and size_ (0, 4 or 16) tells an empty address and the two
 * families apart. Masks, stepping and comparison work on these bytes, and IpRange builds its two
 * ends from them.
 */
#include <arpa/inet.h>
#include <libaxo/axoerr.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <bit>
#include <functional>
#include <tuple>

namespace axo_net {
namespace {

/// The bits of a byte that lie behind the prefix.
uint8_t HostBits(size_t prefix, size_t byte) {
  // For a prefix of 20, byte 2 keeps 4 bits and gives 0x0F, while byte 3 keeps none and gives
  // 0xFF. The comparison prevents an unsigned underflow.
  const size_t kept = prefix > byte * 8 ? std::min<size_t>(8, prefix - byte * 8) : 0;
  return uint8_t(0xFF >> kept);
}

}  // namespace

Ip::Ip(const std::string& text) {
  // Empty text is no error but gives the empty address.
  if (text.empty()) return;
  std::string address = text;
  if (test::Ip4(address)) {
    size_ = 4;
  } else if (test::Ip6(address)) {
    size_ = 16;
  } else {
    throw axo_err::Value("ip", text);
  }
  // Reads the copy as the checks above have left it, not the caller's text.
  inet_pton(Family(), address.c_str(), bytes_.data());
}

Ip& Ip::operator=(const std::string& text) {
  return *this = Ip(text);
}

Ip& Ip::SetMask(size_t prefix) {
  for (size_t i = 0; i < size_; ++i) bytes_[i] &= ~HostBits(prefix, i);
  return *this;
}

Ip& Ip::SetLastByMask(size_t prefix) {
  for (size_t i = 0; i < size_; ++i) bytes_[i] |= HostBits(prefix, i);
  return *this;
}

bool Ip::Compare(const Ip& other, size_t prefix) const {
  return FirstByMask(prefix) == other.FirstByMask(prefix);
}

bool Ip::HavePossibleProblem() const {
  return !size_ || (size_ == 4 && (bytes_[3] == 0 || bytes_[3] == 255));
}

bool Ip::IsLocal() const {
  if (size_ == 4) return bytes_[0] == 127;
  // The mask compares ten bits, so everything from fe80 to febf counts as link-local.
  const bool link = bytes_[0] == 0xFE && (bytes_[1] & 0xC0) == 0x80;
  // True of "::" and "::1"; size_ below keeps the empty address out.
  const bool none_or_loopback = bytes_[15] <= 1 && std::all_of(bytes_.begin(), bytes_.end() - 1, std::logical_not<>());
  return size_ && (link || none_or_loopback);
}

bool Ip::IsSpecial() const {
  if (size_ == 4 && (bytes_[0] == 0 || LastByMask(0) == *this)) return true;
  return !size_ || (size_ == 16 && bytes_[0] == 0xFF) || IsLocal();
}

std::string Ip::Str() const {
  char text[INET6_ADDRSTRLEN] = "";
  if (size_) inet_ntop(Family(), bytes_.data(), text, sizeof(text));
  return text;
}

int Ip::Family() const {
  return size_ == 4 ? AF_INET : size_ == 16 ? AF_INET6 : 0;
}

int Ip::ToPrefix() const {
  for (int i = size_ - 1; i >= 0; --i) {
    if (bytes_[i]) return 8 * i + 8 - std::countr_zero(bytes_[i]);
  }
  return 0;
}

axo_bignum::Int Ip::Bin() const {
  return axo_bignum::Int().SetBe(reinterpret_cast<const char*>(bytes_.data()), size_);
}

std::string Ip::PtrName() const {
  std::string name;
  for (int i = size_ - 1; i >= 0; --i) {
    // The name runs backwards, so the low half of a byte comes first: 0x2a gives "a.2.".
    name += size_ == 4 ? str::Format("%d.", bytes_[i]) : str::Format("%x.%x.", bytes_[i] & 15, bytes_[i] >> 4);
  }
  if (size_) name += size_ == 4 ? "in-addr.arpa." : "ip6.arpa.";
  return name;
}

bool Ip::operator<(const Ip& other) const {
  // The size goes first, which puts IPv4 before IPv6; within a family the byte order is the
  // numeric one.
  return std::tie(size_, bytes_) < std::tie(other.size_, other.bytes_);
}

bool Ip::operator==(const Ip& other) const {
  // An empty address equals nothing, not even another empty one.
  return size_ && size_ == other.size_ && bytes_ == other.bytes_;
}

Ip& Ip::operator++() {
  for (int i = size_ - 1; i >= 0 && ++bytes_[i] == 0; --i) {
  }
  return *this;
}

Ip& Ip::operator--() {
  for (int i = size_ - 1; i >= 0 && bytes_[i]-- == 0; --i) {
  }
  return *this;
}

Ip Ip::operator++(int) {
  const Ip before = *this;
  ++*this;
  return before;
}

Ip Ip::operator--(int) {
  const Ip before = *this;
  --*this;
  return before;
}

IpRange::IpRange(const std::string& text) {
  std::string rest = text;
  if (text.find('-') != std::string::npos) {
    first = str::GetWord(rest, '-');
    last = rest;
  } else if (text.find('/') != std::string::npos) {
    const Ip address(str::GetWord(rest, '/'));
    prefix = int(str::Int(rest));
    first = address.FirstByMask(prefix);
    last = address.LastByMask(prefix);
  } else {
    first = last = Ip(text);
  }
}

axo_bignum::Int IpRange::Size() const {
  // Both ends belong to the range, so a /24 of IPv4 has 256 addresses.
  return last.Bin() - first.Bin() + axo_bignum::Int("1");
}

std::pair<std::string, std::string> SplitBind(const std::string& bind) {
  // The colons of an IPv6 address would be taken for the one before the port, hence the brackets:
  // "[::1]:80" gives "[::1]" and "80".
  const size_t bracket = bind.find(']');
  if (bracket == std::string::npos) {
    std::string port = bind;
    const std::string address = str::GetWord(port, ':');
    return {address, port};
  }
  const bool has_port = bind.compare(bracket + 1, 1, ":") == 0;
  return {bind.substr(0, bracket + 1), has_port ? bind.substr(bracket + 2) : ""};
}

std::pair<std::string, std::string> SplitBindClear(const std::string& bind) {
  const auto [address, port] = SplitBind(bind);
  return {ClearIp(address), port};
}

std::string ClearIp(const std::string& ip) {
  // The size is tested first because front() needs a character.
  const bool quoted = ip.size() >= 2 && ip.front() == '[' && ip.back() == ']';
  return quoted ? ip.substr(1, ip.size() - 2) : ip;
}

std::string QuoteIp(const std::string& ip) {
  return test::Const<&test::Ip6>(ip) ? "[" + ip + "]" : ip;
}

}  // namespace axo_net
