#include <kit/caught.h>
#include <kit/service.h>
#include <kit/sshd.h>
#include <libaxo/axojob.h>
#include <libsysimage/repo_installer.h>
#include <libsysimage/sysctl.h>
#include <libsysimage/webgatedctl.h>
#include <sys/stat.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

#include <filesystem>

using testkit::Caught;
using testkit::Must;
using testkit::ReadFile;
using testkit::WorkDir;
using testkit::WriteFile;

namespace {

const testkit::Needs packages("openssh-server");

// The other machine's programs are stand-ins that write down how they are called.
struct RemotePanel : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    tvo_api::SetAxoName("panvera");
    testkit::PrepareSshd();
    Must("mkdir -p tools tmp etc var sbin && cp -a /etc own-etc");
    WriteFile("tools/tool",
              "#!/bin/sh\necho \"${0##*/} $*\" >>" + WorkDir() + "/calls\n[ ! -e " + WorkDir() + "/fail ] || exit 7\n");
    Must(
        "chmod 755 tools/tool && for t in apt-get yum rpm sysctl service; do ln -s tool tools/$t; done && "
        "mount --bind own-etc /etc");
    server_ = testkit::StartSshd(22, "-h $PWD/host_ed25519 -o SetEnv=PATH=$PWD/tools:/usr/bin:/bin");
  }
  void SetUp() override {
    Secluded::SetUp();
    if (!IsSkipped()) Must("rm -f calls fail /etc/redhat-release");
  }
  void TearDown() override { axo_job::Rollback(); }
  static std::string Calls() { return std::filesystem::exists("calls") ? ReadFile("calls") : ""; }

  axo_rpc::SSHkey ssh{"127.0.0.1", "root", WorkDir() + "/user_ed25519", "", 22};
};

TEST_F(RemotePanel, TellsWhereItListens) {
  WriteFile("sbin/axoctl", "#!/bin/sh\necho \"$*\" >>" + WorkDir() +
                               "/calls\necho '<doc><elem><port>[2001:db8::1]:1500</port></elem>"
                               "<elem><port>10.0.0.1</port></elem><elem><port>[2001:db8::1]:443</port><error/></elem>"
                               "<elem><port>10.0.0.1:80</port></elem></doc>'\n");
  Must("chmod +x sbin/axoctl");
  WebgatedCtl control(ssh);
  EXPECT_TRUE(control.HasError());
  EXPECT_EQ(control.ErrorPort(), "[2001:db8::1]:443");
  std::vector<int> ports{1};
  EXPECT_TRUE(control.Listening("2001:0db8:0::0:1", ports));
  EXPECT_EQ(ports, (std::vector{1500, 443}));
  EXPECT_TRUE(control.Listening("10.0.0.1", ports));
  EXPECT_EQ(ports, (std::vector{1500, 80}));
  EXPECT_FALSE(control.Listening("10.0.0.2", ports));
  EXPECT_TRUE(ports.empty());
  EXPECT_TRUE(control.Listening("2001:0db8:0::0:1", 443));
  EXPECT_FALSE(control.Listening("10.0.0.1", 1500));

  Must("rm calls");
  control.Add("a&b=c", 443, true, false);
  control.Delete("x y");
  new WebgatedRestartJob(control);
  axo_job::Commit();
  EXPECT_EQ(Calls(),
            "-m panvera -o xml webgated.edit ip=a&b=c port=443 sok=ok sslauth=on sslonly=off\n"
            "-m panvera -o xml webgated.delete elid=x y\nservice webgated restart\n");
  EXPECT_EQ(WebgatedCtl::SplitPort("a:b:c"), std::make_pair(std::string("a"), std::string("b:c")));
  EXPECT_EQ(WebgatedCtl::SplitPort("a"), std::make_pair(std::string("a"), std::string()));
}

TEST_F(RemotePanel, HasItsKernelParameters) {
  WriteFile("/etc/sysctl.conf", "a=1\n");
  (new sysctl::Conf(sysctl::Remote(ssh)))->SetParamValue("a", 2).Run();
  EXPECT_EQ(ReadFile("/etc/sysctl.conf"), "a = 2\n");
  EXPECT_EQ(Calls(), "sysctl -p\n");
  axo_job::Rollback();
  EXPECT_EQ(ReadFile("/etc/sysctl.conf"), "a=1\n");
  Must("rm /etc/sysctl.conf && mkdir /etc/sysctl.conf");
  EXPECT_EQ(Caught([&] { (new sysctl::Conf(sysctl::Remote(ssh)))->SetParamValue("a", 2).Run(); }), "remote_read ");
  Must("rmdir /etc/sysctl.conf");
}

TEST_F(RemotePanel, InstallsPackages) {
  const struct {
    const char *release, *calls;
  } cases[] = {
      {"",
       "apt-get -yq install -o Dpkg::Options::=--force-confdef -o Dpkg::Options::=--force-confold --no-remove a;b\n"
       "apt-get -y update\napt-get -yq install -o Dpkg::Options::=--force-confdef -o Dpkg::Options::=--force-confold "
       "--only-upgrade a;b\n"},
      {"CentOS Linux release 7", "yum -y install a;b\nyum update -y a;b\nrpm -Uvh https://host/a b\n"}};
  for (const auto& c : cases) {
    if (*c.release) WriteFile("/etc/redhat-release", c.release);
    Must("rm -f calls fail");
    tvo_repo::Installer installer(ssh, "tmp");
    installer.InstallPackage("a;b", "LANG=C");
    installer.UpdatePacket("a;b", "");
    installer.InstallByURL("https://host/a b");
    EXPECT_EQ(Calls(), c.calls);
    Must("touch fail");
    EXPECT_EQ(Caught([&] { installer.InstallPackage("a", ""); }), "install remote");
    EXPECT_EQ(Caught([&] { installer.UpdatePacket("a", ""); }), *c.release ? "update_pkg " : "apt_get_update ");
  }
}

TEST_F(RemotePanel, GetsTheRepositoriesWithTheirKey) {
  const std::string list = "/etc/apt/sources.list.d/veltrano.list", key = "/etc/apt/trusted.gpg.d/veltrano.asc";
  WriteFile("web/repo/centos/veltrano-base.repo", "the repository");
  const testkit::Server web("python3 -m http.server -d web 8000", 8000);
  const testkit::Service keys(
      [](const auto& request) {
        const bool known = request.target == "/repo/debian/veltrano.gpg.key";
        return testkit::Service::Answer{"the key", known ? 200 : 404};
      },
      {.certificate = testkit::Certificate("localhost")});
  testkit::TrustOwnAuthority();
  axo_cf::SetPath("RepoMirrorURL", "http://127.0.0.1:8000");
  tvo_repo::Installer debian(ssh, "tmp");
  debian.InstallTvoRepo();
  EXPECT_EQ(Calls(), "") << "this machine has no base list";
  EXPECT_EQ(Caught([&] { debian.InstallCommonRepo(); }), "install_repository " + list);
  EXPECT_FALSE(std::filesystem::exists(key));
  WriteFile(list, "deb");
  axo_cf::SetPath("RepoKeyURL", "http://127.0.0.1:8000");
  EXPECT_EQ(Caught([&] { debian.InstallCommonRepo(); }), "install_repository " + list) << "anybody could change it";
  axo_cf::SetPath("RepoKeyURL", keys.Address());
  debian.InstallCommonRepo();
  EXPECT_EQ(ReadFile(key), "the key");
  EXPECT_EQ(Calls(), "apt-get -y update\n");

  Must("mkdir -p /etc/yum.repos.d && rm calls");
  WriteFile("/etc/redhat-release", "CentOS");
  tvo_repo::Installer redhat(ssh, "tmp");
  redhat.InstallTvoRepo();
  EXPECT_EQ(ReadFile("/etc/yum.repos.d/veltrano-base.repo"), "the repository");
  EXPECT_EQ(Calls(), "rpm --import " + keys.Address() + "/repo/veltrano.gpg.key\n");
  Must("rm web/repo/centos/*");
  EXPECT_EQ(Caught([&] { redhat.InstallTvoRepo(); }), "install_repository veltrano-base.repo");
  EXPECT_EQ(testkit::Shell("ls tmp").text, "");
}

}  // namespace
