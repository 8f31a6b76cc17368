#include "pebble.h"

namespace {

struct Orders : PebbleTest {
  static void SetUpTestSuite() { ServeWithAuthority(web::tests::NginxBeforeApache); }
};

TEST_F(Orders, SitesGetTrustedCertificates) {
  TrySites();
}

// Apache believes root who a visitor is. A customer's own server leads us there, and then gives the right answer.
TEST_F(Orders, AskAsNobody) {
  Sh(R"(cat >/tmp/far.py <<'END'
import http.server
class Far(http.server.BaseHTTPRequestHandler):
    places = ["http://127.0.0.1:8080/asked"]
    def do_GET(self):
        self.send_response(302 if self.places else 200)
        if self.places: self.send_header("Location", self.places.pop())
        self.end_headers()
        self.wfile.write(b"answer")
http.server.HTTPServer(("192.0.2.2", 80), Far).serve_forever()
END
    echo 192.0.2.2 far.example >>/etc/hosts
    systemd-run -q ip netns exec outside python3 /tmp/far.py)");
  ASSERT_TRUE(Soon("ip netns exec outside ss -Hltn", ":80 "));
  Sh("sbin/acmehook.sh begin http-01 far.example token answer; sbin/acmehook.sh done http-01 far.example token answer");
  EXPECT_EQ(Sh("grep -rh /asked /var/log/apache2 || true"), "");
}

}  // namespace
