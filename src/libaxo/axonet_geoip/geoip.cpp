/*
 * Looks up the country of an address with the GeoIP library. The constructor checks the text,
 * picks the database of its family and opens it; Name and Code then ask that database for the kept
 * address. When it can't be opened, a warning is logged and both return empty text.
 */
#include "libaxo/axonet_geoip.h"

#include <GeoIP.h>

#include "libaxo/axoerr.h"
#include "libaxo/axofile.h"
#include "libaxo/axolog.h"
#include "libaxo/axostr.h"
#include "libaxo/axotest.h"

namespace axo_net {
namespace {

axo_log::Module logger("core_security", "core");

constexpr const char* Ip4File = "/usr/share/GeoIP/GeoIP.dat";
constexpr const char* Ip6File = "/usr/share/GeoIP/GeoIPv6.dat";

// The library answers null when it knows no country, and a std::string can't be made from null.
std::string Text(const char* answer) {
  return answer ? answer : "";
}

}  // namespace

struct GeoipCountry::Data {
  std::string address;
  bool ip6 = false;
  std::unique_ptr<GeoIP, void (*)(GeoIP*)> base{nullptr, GeoIP_delete};
};

GeoipCountry::GeoipCountry(const std::string& ip) : data_(std::make_unique<Data>()) {
  for (const auto* file : {Ip4File, Ip6File})
    if (!axo_file::Exists(file)) throw axo_err::Missed("file", file);
  auto& address = data_->address;
  address = ip;
  // The look-up takes a bare address, so the prefix length must go first.
  if (test::Net(address)) str::RGetWord(address, '/');
  if (!test::Ip4(address)) {
    if (!test::Ip6(address)) throw axo_err::Value("ipaddr", ip);
    data_->ip6 = true;
  }
  const char* file = data_->ip6 ? Ip6File : Ip4File;
  data_->base.reset(GeoIP_open(file, GEOIP_CHECK_CACHE));
  if (!data_->base) AXO_LOG(logger, WARNING, "Can't read the country database '%s'", file);
}

GeoipCountry::~GeoipCountry() = default;

std::string GeoipCountry::Name() const {
  if (!data_->base) return "";
  // The function must fit the family of the opened database.
  const auto ask = data_->ip6 ? GeoIP_country_name_by_addr_v6 : GeoIP_country_name_by_addr;
  return Text(ask(data_->base.get(), data_->address.c_str()));
}

std::string GeoipCountry::Code() const {
  if (!data_->base) return "";
  const auto ask = data_->ip6 ? GeoIP_country_code_by_addr_v6 : GeoIP_country_code_by_addr;
  return Text(ask(data_->base.get(), data_->address.c_str()));
}

}  // namespace axo_net
