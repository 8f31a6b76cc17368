/*
 * Runs the front server as a service, changes its addresses through the webgated functions and
 * asks with curl where it answers. An added address is listed as closed until the service
 * restarts, so the test restarts it before asking there.
 */
#include <kit/panel.h>

namespace {

using testing::HasSubstr;
using testing::Not;

struct FrontServer : testkit::PanelTest {
  static bool Answers(const std::string& address) { return Soon("curl -ksS https://" + address + "/panvera"); }
};

TEST_F(FrontServer, ListensWhereAModuleTellsItTo) {
  InPanel(R"(printf '# Ours\nlisten {\n\tip 127.0.0.1\n\tport 1500\n}\n' >etc/webgated.conf && sbin/webgated
    sed "s|@HOME@|$PWD|" etc/dist/system/usr/local/lib/systemd/system/webgated.service >/etc/systemd/system/webgated.service && systemctl daemon-reload)");
  ASSERT_TRUE(Answers("127.0.0.1:1500"));
  Must("webgated.edit sok=ok ip=127.0.0.1 port=1501 sslonly=on");
  EXPECT_THAT(Must("webgated"), HasSubstr("closed"));
  // Port 1500 of the first one is in the configuration already.
  for (const char* refused : {"ip=127.0.0.1 port=1500", "ip=127.0.0.1 port=65535", "ip=198.51.100.9 port=1502",
                              "ip=127.0.0.1 port=1502 sslauth=on", "ip=x port=1502"})
    EXPECT_NE(Call(std::string("webgated.edit sok=ok ") + refused).code, 0) << refused;
  EXPECT_EQ(InPanel("service webgated restart").code, 0);
  EXPECT_TRUE(Answers("127.0.0.1:1501"));
  EXPECT_THAT(Must("webgated"), Not(HasSubstr("closed")));

  Must("webgated.delete elid=127.0.0.1:1500");
  EXPECT_NE(Call("webgated.delete elid=127.0.0.1:1501").code, 0) << "Nobody would reach the panel";
  // The file has been rewritten, yet its comment stays. What was given as sslonly=on is kept as
  // the word redirect.
  EXPECT_EQ(InPanel("service webgated restart; sleep 1; cat etc/webgated.conf").text,
            "# Ours\n\nlisten {\n\tip 127.0.0.1\n\tport 1501\n\tredirect\n}\n");
  EXPECT_TRUE(Answers("127.0.0.1:1501"));
}

}  // namespace
