#include "kit/panel.h"

namespace testkit {

void PanelTest::SetUpTestSuite() {
  SystemTest::SetUpTestSuite();
  if (!System::Obstacle().empty()) return;
  // An installation that was in use on this machine is no new one.
  const auto made = InPanel(
      "rm -rf var tmp etc/panvera* etc/*.cache && openssl genrsa -out etc/panvera.pem 2048 2>/dev/null && echo root:" +
      std::string(RootPassword) + " | chpasswd");
  ASSERT_EQ(made.code, 0) << made.text;
  Restart();
}

void PanelTest::Restart() {
  const auto stopped =
      InPanel("pid=$(cat var/panvera.pid 2>/dev/null) || exit 0; kill $pid; timeout 20 tail --pid=$pid -f /dev/null");
  ASSERT_EQ(stopped.code, 0) << stopped.text;
  const auto started = Call("whoami");
  ASSERT_EQ(started.code, 0) << started.text << InPanel("tail -n 30 var/panvera.log").text;
}

void PanelTest::AddModule(const std::string& name) {
  const auto added = InPanel("cp ../tests/lib/" + name + ".so lib/ && echo '<axodata><library name=\"" + name +
                             "\"/></axodata>' >etc/xml/" + name + ".xml");
  ASSERT_EQ(added.code, 0) << added.text;
}

Output PanelTest::Call(const std::string& request) {
  return InPanel("timeout 120 sbin/axoctl -m panvera " + request);
}

Output PanelTest::InPanel(const std::string& line) {
  return system().Run("cd " + Quote(PanelDir()) + " && { " + line + "; }");
}

}  // namespace testkit
