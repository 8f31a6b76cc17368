/*
 * Compares codes and names with the installed GeoIP databases, so it needs both files, with data
 * that gives these countries; a private and a loopback address must yield empty text.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axonet_geoip.h>

#include "kit/testkit.h"

TEST(GeoipCountry, NamesTheCountryOfAnAddress) {
  const struct {
    const char *ip, *code, *name;
  } cases[] = {{"8.8.8.8", "US", "United States"},
               {" 193.0.6.139/24 ", "NL", "Netherlands"},
               {"2001:200::1", "JP", "Japan"},
               {"10.0.0.1", "", ""},
               {"::1", "", ""}};
  for (const auto& c : cases) {
    const axo_net::GeoipCountry country(c.ip);
    EXPECT_EQ(country.Code(), c.code) << c.ip;
    EXPECT_EQ(country.Name(), c.name) << c.ip;
  }
  EXPECT_THROW(axo_net::GeoipCountry("example.com"), axo_err::Value);
}
