/*
 * Checks that a balancer hands the panel's calls on to its nodes under the names of the nodes' own
 * functions, and makes its replies from what they answer. Cluster replaces the one method that
 * reaches a node, so the test runs without any.
 */
#include <backup/balancer.h>
#include <gmock/gmock.h>
#include <tvoapi/tests/panelkit.h>

namespace {

using panelkit::Call;

/// Its nodes answer what the test wants.
struct Cluster : tvo_api::BackupBalancer {
  Cluster() : BackupBalancer("cluster") {}
  // Each call overwrites asked, so it has to be read before the next one. The map sorts the names:
  // plan, backup, settings, pack arrive as backup, pack, plan, settings.
  axo_xml::Xml CallNode(const std::string& node, const std::string& func, StringMap params) const override {
    std::string all;
    for (const auto& [name, value] : params) all += " " + name + "=" + value;
    asked = node + " " + func + all;
    return axo_xml::XmlString(answer);
  }
  static inline std::string asked, answer = "<doc/>";
};

TEST(Balancer, HandsEachCallToTheNodesOwnFunction) {
  panelkit::MakeInstallation();
  panelkit::StartFramework();
  new Cluster;
  const auto root = panelkit::User("root", 30);
  Call(root, "cluster.backupnode", "node=one&plan=night&backup=b&settings=s&pack=p&other=x");
  EXPECT_EQ(Cluster::asked, "one backup.backupnode backup=b pack=p plan=night settings=s");
  // Without a node the text begins with a blank, and the absent backup goes out empty.
  Call(root, "cluster.terminate", "plan=night");
  EXPECT_EQ(Cluster::asked, " backup.terminate backup= plan=night");

  const auto poll = [&] {
    const auto reply = Call(root, "cluster.getrestored", "node=two&backup=b");
    EXPECT_TRUE(reply.GetNode("/doc/pack"));
    return reply.GetRoot().Text("pack") + (reply.GetNode("/doc/finished") ? " finished" : "");
  };
  // An empty answer must still give a pack element.
  EXPECT_EQ(poll(), "");
  EXPECT_EQ(Cluster::asked, "two backup.getrestored backup=b");
  Cluster::answer = "<doc><pack>abc</pack><finished>on</finished></doc>";
  EXPECT_EQ(poll(), "abc finished");
}

}  // namespace
