#pragma once
#include <memory>
#include <string>

namespace axo_net {

/// The country of one address, from the GeoIP databases in /usr/share/GeoIP. It opens them anew, so make one for the
/// look-up and let it go.
class GeoipCountry {
 public:
  /// Takes an IPv4 or IPv6 address; a prefix length behind it doesn't matter. Throws axo_err::Missed "file" when one of
  /// the databases isn't there, and axo_err::Value "ipaddr" for any other text.
  explicit GeoipCountry(const std::string& ip);
  ~GeoipCountry();

  /// Empty when the databases don't know the address.
  std::string Name() const;
  /// Two letters, or empty.
  std::string Code() const;

 private:
  struct Data;
  std::unique_ptr<Data> data_;
};

}  // namespace axo_net
