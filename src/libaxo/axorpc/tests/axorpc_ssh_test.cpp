#include <kit/caught.h>
#include <kit/sshd.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>

#include <chrono>
#include <filesystem>

using axo_rpc::SSH;
using axo_rpc::SSHkey;
using axo_rpc::SSHpass;
using testing::HasSubstr;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

namespace {

const testkit::Needs packages("openssh-server");

class Ssh : public testkit::Secluded {
 protected:
  static void SetUpTestSuite() {
    if (!Enter()) return;
    testkit::PrepareSshd();
    server_ = testkit::StartSshd(22);
  }
};

TEST_F(Ssh, RunsCommands) {
  SSHpass ssh("127.0.0.1", "root", "secret", 22);
  EXPECT_EQ(ssh.Result(), -1);
  EXPECT_EQ(ssh.Execute("echo one; echo two >&2; exit 3").Str(), "one\n");
  EXPECT_EQ(ssh.Result(), 3);
  EXPECT_EQ(ssh.Result(), 3);
  EXPECT_EQ(Caught([&] { ssh.In(); }), "ssh ssh_obj_internal");
  EXPECT_EQ(Caught([&] { ssh.Out(); }), "ssh ssh_obj_internal");
  EXPECT_EQ(ssh.Execute("kill -9 $$").Result(), 255);

  const std::string megabytes(5'000'000, 'x');
  ssh.Execute("cat").In() << megabytes;
  ssh.CloseIn();
  EXPECT_TRUE(ssh.Str() == megabytes);
  EXPECT_EQ(ssh.Result(), 0);
  EXPECT_EQ(ssh.Execute("head -c 9000000 /dev/zero >&2; head -c 9000000 /dev/zero").Str().size(), 9'000'000u);
  EXPECT_EQ(ssh.Execute("head -c 9000000 /dev/zero >&2; head -c 9000000 /dev/zero; exit 4").Result(), 4);
  ssh.Execute("exit 5").In() << megabytes;
  EXPECT_EQ(ssh.Result(), 5);

  ssh.Execute("kill -9 $PPID");
  EXPECT_EQ(ssh.Result(), 255) << "the connection broke";
  EXPECT_EQ(ssh.Execute("echo again").Str(), "again\n");
}

TEST_F(Ssh, GivesUpOnSilence) {
  SSHpass ssh("127.0.0.1", "root", "secret", 22);
  ssh.SetTimeout(1);
  const auto began = Clock::now();
  EXPECT_EQ(ssh.Execute("echo one; sleep 1.3; echo two").Str(), "one\n");
  EXPECT_EQ(ssh.Result(), SSH::TimedOut);
  // What the first one says now belongs to nobody.
  EXPECT_EQ(ssh.Execute("sleep 0.7; echo three").Str(), "three\n");
  EXPECT_EQ(ssh.Result(), 0);

  std::string caught;
  std::thread worker([&] {
    axo_thread::InitState("worker", "start");
    caught = Caught([] { SSHpass("127.0.0.1", "root", "secret", 22).Execute("sleep 20").Str(); });
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  axo_thread::FailIt("worker");
  worker.join();
  EXPECT_EQ(caught, "request_failed ");
  EXPECT_LT(Clock::now() - began, seconds(10));
}

TEST_F(Ssh, AStrangersServerTakesLittleMemoryAndTime) {
  SSHpass ssh("127.0.0.1", "root", "secret", 22);
  EXPECT_EQ(Caught([&] { ssh.Execute("cat /dev/zero").Str(1000); }), "ssh ssh_obj_internal");
  EXPECT_EQ(ssh.Execute("echo again").Str(6), "again\n");
  const auto began = Clock::now();
  ssh.SetDeadline(2);
  ssh.Execute("while echo x; do sleep 0.1; done").Str();
  EXPECT_EQ(ssh.Result(), SSH::TimedOut);
  EXPECT_LT(Clock::now() - began, seconds(10));
}

// The value and detail of the error that a connection ends in.
std::string Refusal(SSH&& ssh) {
  ssh.SetTimeout(1);
  try {
    ssh.Connect();
  } catch (const axo_rpc::Fail& e) {
    return e.object() + ": " + e.value() + " " + e.xml().GetNode("/doc/error//*[@name='detail']").Str();
  }
  return "none";
}

TEST_F(Ssh, LogsIn) {
  const auto password = [](const char* text, int port) { return Refusal(SSHpass("127.0.0.1", "root", text, port)); };
  const auto key = [](const char* path, const char* passphrase = "", const char* user = "root") {
    return Refusal(SSHkey("127.0.0.1", user, path, passphrase, 22));
  };
  const auto asking =
      testkit::StartSshd(23, "-h $PWD/host_rsa -o PasswordAuthentication=no -o PubkeyAuthentication=no");
  EXPECT_EQ(password("secret", 22), "none");
  EXPECT_EQ(password("secret", 23), "none");
  for (const int port : {22, 23}) EXPECT_THAT(password("wrong", port), HasSubstr("ssh_detail_pass_auth"));

  const auto old = testkit::StartSshd(24,
                                      "-h $PWD/host_rsa -o HostKeyAlgorithms=ssh-rsa -o MACs=hmac-sha1 "
                                      "-o KexAlgorithms=diffie-hellman-group14-sha1");
  EXPECT_EQ(password("secret", 24), "none");

  for (const char* path : {"user_rsa", "user_ecdsa", "user_ed25519"}) {
    const auto before = ReadFile(path + std::string(".pub"));
    std::filesystem::remove(path + std::string(".pub"));
    EXPECT_EQ(key(path), "none") << path;
    EXPECT_TRUE(before.starts_with(str::Trim(ReadFile(path + std::string(".pub"))))) << path;
  }
  EXPECT_EQ(key("user_locked", "secret"), "none");
  EXPECT_THAT(key("user_locked", "wrong"), HasSubstr("ssh_detail_pubkey_auth"));
  EXPECT_THAT(key("host_rsa"), HasSubstr("ssh_detail_pubkey_auth")) << "a stranger's";
  EXPECT_EQ(Caught([&] { key("missing"); }), "ssh ssh_obj_privkey");
  WriteFile("no key", "text");
  EXPECT_EQ(Caught([&] { key("no key"); }), "ssh ssh_obj_pubkey");
  EXPECT_FALSE(std::filesystem::exists("no key.pub"));
  EXPECT_EQ(Refusal(SSH("127.0.0.1", "root", 22)), "ssh_obj_connect: Connection implementation not set ");
}

TEST_F(Ssh, TellsWhyItCannotConnect) {
  const auto connect = [](const char* host, int port) { return Refusal(SSHpass(host, "root", "secret", port)); };
  EXPECT_EQ(connect("127.0.0.1", 1), "ssh_obj_connect: function  'connect' return error. Code '111' ");
  EXPECT_THAT(connect("[::1]", 22), HasSubstr("function  'getaddrinfo'"));
  EXPECT_EQ(connect("::1", 22), "none");
  testkit::Impostor impostor(24, "");
  EXPECT_THAT(connect("127.0.0.1", 24), HasSubstr("Socket error"));
  EXPECT_EQ(impostor.Connections(), 10);
}

TEST_F(Ssh, KnowsItsHosts) {
  using namespace axo_rpc;
  const auto other = testkit::StartSshd(2222, "-h $PWD/host_ecdsa");
  const auto connect = [](int port, int action, const char* host = "127.0.0.1") {
    SSHpass ssh(host, "root", "secret", port);
    ssh.EnableVerifyHostKey("known", static_cast<HostKeyAction>(action));
    const auto error = Refusal(std::move(ssh));
    return error == "none" ? "" : error;
  };
  const auto known = [] { return str::Replace(ReadFile("known"), ReadFile("host_ed25519.pub").substr(12, 68), "KEY"); };
  const std::string unknown = "ssh_obj_hostkey: hostkey not found ", changed = "ssh_obj_hostkey: hostkey changed ";
  EXPECT_EQ(connect(22, HostKeyStrict), unknown);
  EXPECT_EQ(connect(22, HostKeyNoCheck), "");
  EXPECT_FALSE(std::filesystem::exists("known"));

  WriteFile("known", "# mine\n10.0.0.1 ssh-rsa AAAA");
  EXPECT_EQ(connect(22, HostKeyAddNew), "");
  EXPECT_EQ(known(), "# mine\n10.0.0.1 ssh-rsa AAAA\n127.0.0.1 ssh-ed25519 KEY Added by libssh2\n");
  EXPECT_EQ(connect(22, HostKeyStrict), "");
  EXPECT_EQ(connect(2222, HostKeyStrict), changed);
  EXPECT_EQ(connect(2222, HostKeyAddNew), changed);
  EXPECT_EQ(connect(2222, HostKeyAddOrReplace), "");
  EXPECT_THAT(known(), testing::MatchesRegex("# mine\n10.0.0.1 ssh-rsa AAAA\n\\[127.0.0.1\\]:2222 ecdsa-sha2-nistp256 "
                                             "[^ ]+ Replaced by libssh2\n"));
  EXPECT_EQ(connect(2222, HostKeyStrict), "");

  EXPECT_EQ(connect(22, HostKeyAddNew, "LocalHost"), "");
  EXPECT_EQ(connect(22, HostKeyStrict, "LOCALHOST"), "") << "names are the same in capitals";
  EXPECT_THAT(connect(22, HostKeyAddNew, "*"), HasSubstr("getaddrinfo"));
  EXPECT_THAT(known(), Not(HasSubstr("*"))) << "no server's key is that of all";

  // Only one of its keys is known, the host among others in a list, and hashed.
  const auto rsa = " " + ReadFile("host_rsa.pub");
  WriteFile("known", "10.0.0.1,127.0.0.1" + rsa);
  EXPECT_EQ(connect(22, HostKeyStrict), "");
  EXPECT_EQ(connect(2222, HostKeyAddOrReplace | HostKeyNoPort), "");
  EXPECT_THAT(known(), testing::StartsWith("10.0.0.1" + rsa + "127.0.0.1 ecdsa"));
  ASSERT_EQ(testkit::Shell("ssh-keygen -H -f known").code, 0);
  EXPECT_EQ(connect(2222, HostKeyStrict), "");
  EXPECT_EQ(connect(22, HostKeyStrict), changed);
}

}  // namespace
