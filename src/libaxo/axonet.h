#pragma once
#include <libaxo/axobignum.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>

/// Internet addresses as values.
namespace axo_net {

/// An IPv4 or IPv6 address, or none: the empty address, which has no text and equals nothing, not even itself. A prefix
/// length beyond 32 or 128, by family, stands for the whole address.
class Ip {
 public:
  Ip() = default;
  /// Empty text is the empty address; blanks around an address are ignored. Throws axo_err::Value "ip" for other text.
  explicit Ip(const std::string& text);
  Ip& operator=(const std::string& text);

  /// Clears or sets all bits behind the prefix: first and last address of the network.
  Ip& SetMask(size_t prefix);
  Ip& SetLastByMask(size_t prefix);
  Ip FirstByMask(size_t prefix) const { return Ip(*this).SetMask(prefix); }
  Ip LastByMask(size_t prefix) const { return Ip(*this).SetLastByMask(prefix); }
  /// Whether both lie in one network of that size.
  bool Compare(const Ip& other, size_t prefix) const;

  /// An IPv4 address that ends in 0 or 255: some routers take it for a network or a broadcast.
  bool HavePossibleProblem() const;
  /// Reaches only this machine or its link.
  bool IsLocal() const;
  /// Can't be the address of a server.
  bool IsSpecial() const;

  std::string Str() const;
  /// AF_INET, AF_INET6, or 0 for the empty address.
  int Family() const;
  /// Prefix length of an address that is a net mask.
  int ToPrefix() const;
  axo_bignum::Int Bin() const;
  /// Name for the reverse look-up, with its closing dot.
  std::string PtrName() const;

  /// By family, then by number.
  bool operator<(const Ip& other) const;
  bool operator>(const Ip& other) const { return other < *this; }
  bool operator<=(const Ip& other) const { return !(other < *this); }
  bool operator>=(const Ip& other) const { return !(*this < other); }
  bool operator==(const Ip& other) const;

  /// The next and the previous address; behind the last comes the first.
  Ip& operator++();
  Ip& operator--();
  Ip operator++(int);
  Ip operator--(int);

 private:
  uint8_t size_ = 0;                 // 0, 4 or 16
  std::array<uint8_t, 16> bytes_{};  // the first one is the most significant
};

/// Addresses from `first` to `last`, both in it.
struct IpRange {
  /// "FIRST-LAST", "ADDRESS/PREFIX" or "ADDRESS". Throws as Ip does. Validate outside text with test::IpRange before: a
  /// prefix that is no number reads as 0, which is every address.
  explicit IpRange(const std::string& text);

  bool Has(const Ip& ip) const { return !(ip < first) && !(ip > last); }
  axo_bignum::Int Size() const;

  Ip first;
  Ip last;
  int prefix = 0;
};

/// Cuts "ADDRESS:PORT" in two. An IPv6 address must stand in brackets, and keeps them.
std::pair<std::string, std::string> SplitBind(const std::string& bind);
/// The same without brackets.
std::pair<std::string, std::string> SplitBindClear(const std::string& bind);
/// Takes square brackets off.
std::string ClearIp(const std::string& ip);
/// Puts an IPv6 address into square brackets.
std::string QuoteIp(const std::string& ip);

}  // namespace axo_net
