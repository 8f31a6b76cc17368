#include "pebble.h"

namespace {

struct Orders : PebbleTest {
  static void SetUpTestSuite() { ServeWithAuthority(web::tests::NginxBeforeApache); }
};

TEST_F(Orders, SitesGetTrustedCertificates) {
  TrySites();
}

}  // namespace
