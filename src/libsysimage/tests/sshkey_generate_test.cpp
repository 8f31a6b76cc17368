#include <kit/caught.h>
#include <kit/sshd.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libsysimage/sshkey_generate.h>
#include <sys/stat.h>
#include <tvoapi/tvoapi.h>

#include <csignal>
#include <filesystem>

using testkit::Caught;
using testkit::Must;
using testkit::ReadFile;
using testkit::Server;
using testkit::Shell;
using testkit::WorkDir;
using testkit::WriteFile;
using ApplyJob = ssh_gen::SshKeyGenerator::ApplySshKeysToRemoteNodesJob;
namespace fs = std::filesystem;

namespace {

const testkit::Needs packages("openssh-server");

// Three hosts: this one, and two whose root has a home and a /tmp of his own.
struct SshKeys : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    tvo_api::SetAxoName("panvera");
    testkit::PrepareSshd();
    // Each sshd is told to load /root/host_ed25519, so the key must lie in the folder that server
    // sees as /root before it starts.
    Must("cp host_ed25519 home/");
    server_ = Start(1, "");
    for (const int number : {2, 3}) {
      const std::string dir = "node" + std::to_string(number);
      Must("mkdir -p " + dir + "/root " + dir + "/tmp && cp host_ed25519 " + dir + "/root/");
      StartFar(number);
    }
  }
  static void TearDownTestSuite() {
    // The array is static and would otherwise keep these servers running past the suite.
    for (auto& server : far_) server.reset();
    Secluded::TearDownTestSuite();
  }
  // The text in before is pasted in front of exec inside single quotes, so it must end in "&& "
  // and hold no single quote itself.
  static std::unique_ptr<Server> Start(int number, const std::string& before) {
    const std::string address = "127.0.0." + std::to_string(number);
    // unshare -m keeps a node's mounts from the others. The exec chain leaves sshd as the process
    // that gets SIGTERM. The second command doubles as a readiness check, since grep fails until a
    // host key arrives.
    return std::make_unique<Server>("exec unshare -m sh -c '" + before +
                                        "exec /usr/sbin/sshd -D -e -f sshd.conf -o ListenAddress=" + address +
                                        " -o AuthorizedKeysFile=/root/.ssh/authorized_keys -h /root/host_ed25519'",
                                    "ssh-keyscan " + address + " 2>/dev/null | grep . >>known", SIGTERM);
  }

  static void StartFar(int number) {
    const std::string dir = "node" + std::to_string(number);
    // Node 2 is slot 0 and node 3 slot 1. The new server starts before the old pointer is
    // released, so a running one must be reset first or its address is still taken.
    far_[number - 2] = Start(number, "mount --bind " + dir + "/root /root && mount --bind " + dir + "/tmp /tmp && ");
  }

  void SetUp() override {
    Secluded::SetUp();
    if (IsSkipped()) return;
    // The wildcard also clears temporary pairs left by an earlier test.
    Must("rm -rf key* && cp user_rsa key && cp user_rsa.pub key.pub");
    before_ = ReadFile("key.pub") + ReadFile("user_ed25519.pub");  // the panel's and an administrator's own
    before_.pop_back();                                            // without a line end
    for (const auto& home : Homes) {
      Must("rm -rf " + home + "/.ssh");
      WriteFile(Authorized(home), before_);
      // A mode other than the usual 600 lets a test see that adding a key keeps the file's
      // permissions.
      Must("chmod 640 " + Authorized(home));
    }
  }
  void TearDown() override { axo_job::Rollback(); }

  static std::string Authorized(const std::string& home) { return home + "/.ssh/authorized_keys"; }
  // BatchMode turns a prompt into a failure, and IdentitiesOnly keeps an agent's other keys from
  // opening the door instead of this one.
  static bool LogsIn(const std::string& key, const std::string& node) {
    return Shell("ssh -o BatchMode=yes -o IdentitiesOnly=yes -o UserKnownHostsFile=known -i " + key + " root@" + node +
                 " true")
               .code == 0;
  }
  // The job belongs to the axo_job machinery, so tests finish it through Commit or Rollback.
  void Distribute(const ssh_gen::CreateSshKeysJob& fresh, bool copy_keys, const std::string& key_dir) const {
    new ApplyJob(Nodes, "key", "key.pub", fresh.TemporaryPrivateKeyPath(), "", fresh.TemporaryPrivateKeyValue(),
                 fresh.TemporaryPublicKeyValue(), WorkDir() + "/known", copy_keys, key_dir);
  }
  void ExpectLogins(const StringVector& keys) const {
    for (const auto& node : Nodes)
      for (const auto& key : keys) EXPECT_TRUE(LogsIn(key, node)) << key << " on " << node;
  }
  // Besides the old content, no half-written .new file may remain beside authorized_keys.
  void ExpectAllAsBefore() const {
    for (const auto& home : Homes) {
      EXPECT_EQ(ReadFile(Authorized(home)), before_) << home;
      EXPECT_FALSE(fs::exists(Authorized(home) + ".new")) << home;
    }
    EXPECT_EQ(ReadFile("key"), ReadFile("user_rsa"));
    EXPECT_EQ(ReadFile("key.pub"), ReadFile("user_rsa.pub"));
  }

  const StringVector Nodes = {"127.0.0.1", "127.0.0.2", "127.0.0.3"};
  const StringVector Homes = {"home", "node2/root", "node3/root"};
  std::string before_;
  inline static std::unique_ptr<Server> far_[2];
};

TEST_F(SshKeys, OpenEveryNodeBesideTheOldOnes) {
  const ssh_gen::SshKeyGenerator keys("key.pub", "key", "");
  // Copied now, because the commit removes the temporary files.
  const std::string fresh = keys.create_job->TemporaryPrivateKeyPath(),
                    value = keys.create_job->TemporaryPrivateKeyValue(),
                    public_value = keys.create_job->TemporaryPublicKeyValue();
  EXPECT_THAT(fresh, testing::MatchesRegex("key\\.[0-9a-f]*"));
  // "key." takes 4 of the 20 characters, which leaves 16 hex digits.
  EXPECT_EQ(fresh.size(), 20U);
  Distribute(*keys.create_job, false, "");
  EXPECT_EQ(ReadFile("key"), ReadFile("user_rsa")) << "until the commit";
  axo_job::Commit();

  EXPECT_EQ(ReadFile("key"), value);
  EXPECT_EQ(ReadFile("key.pub"), public_value);
  EXPECT_EQ(fs::status("key").permissions(), fs::perms(0600));
  EXPECT_FALSE(fs::exists(fresh) || fs::exists(fresh + ".pub"));
  // The old key still logs in, as the new one is added and doesn't replace it on the nodes.
  ExpectLogins({"key", "user_rsa"});
  for (const auto& home : Homes) {
    // The old file had no line end. Without the added one, the new key would run into the
    // administrator's line and spoil both.
    EXPECT_EQ(ReadFile(Authorized(home)), before_ + "\n" + public_value + "\n");
    EXPECT_EQ(fs::status(Authorized(home)).permissions(), fs::perms(0640));
  }
}

TEST_F(SshKeys, GoWithAFailedRequest) {
  // Node 2 has a key to be restored; node 3 has only a stale key.old, which a rollback must not
  // mistake for its own backup.
  Must(
      "mkdir -p node2/root/keys node3/root/keys && echo old >node2/root/keys/key && echo stale "
      ">node3/root/keys/key.old");
  const ssh_gen::SshKeyGenerator keys("key.pub", "key", "");
  const std::string value = keys.create_job->TemporaryPrivateKeyValue();
  Distribute(*keys.create_job, true, "/root/keys");
  for (const std::string home : {"node2/root", "node3/root"}) {
    EXPECT_EQ(ReadFile(home + "/keys/key"), value);
    EXPECT_EQ(fs::status(home + "/keys/key").permissions(), fs::perms(0600));
  }
  EXPECT_FALSE(fs::exists("home/keys")) << "this host has its pair already";
  axo_job::Rollback();
  ExpectAllAsBefore();
  EXPECT_EQ(ReadFile("node2/root/keys/key"), "old\n");
  EXPECT_FALSE(fs::exists("node3/root/keys/key"));
  EXPECT_EQ(Shell("ls | grep 'key\\.[0-9a-f]'").text, "");
}

TEST_F(SshKeys, ComeToAllNodesOrToNone) {
  // Only node 3 is broken: once by a missing authorized_keys beside a leftover .old, once by a
  // known host key that doesn't match. Nodes 1 and 2 could take the key, so they show whether it
  // is withdrawn.
  const struct {
    const char *why, *prepare, *restore;
  } cases[] = {
      {"no file", "mv node3/root/.ssh/authorized_keys kept; printf lost >node3/root/.ssh/authorized_keys.old",
       "mv kept node3/root/.ssh/authorized_keys"},
      {"another host's key", "cp known known.all; sed -i '/^127.0.0.3/s/ed25519 .*/ed25519 AAAA/' known",
       "mv known.all known"},
  };
  for (const auto& c : cases) {
    Must(c.prepare);
    const ssh_gen::SshKeyGenerator keys("key.pub", "key", "");
    EXPECT_EQ(Caught([&] { Distribute(*keys.create_job, false, ""); }), "copy_ssh_keys ") << c.why;
    // The undoing runs while node 3 is still broken; the repair comes after it.
    axo_job::Rollback();
    if (std::string(c.why) == "no file") {
      EXPECT_FALSE(fs::exists(Authorized("node3/root"))) << "an older run's copy";
    }
    Must(c.restore);
    ExpectAllAsBefore();
  }
}

TEST_F(SshKeys, LockNobodyOutOfAServerThatWasOff) {
  // Slot 1 is 127.0.0.3. Only this node may be named in the log.
  far_[1].reset();
  axo_log::Init("sshkeys", axo_log::ERROR);
  axo_log::StartThreadLog();
  const ssh_gen::SshKeyGenerator refused("key.pub", "key", "");
  EXPECT_EQ(Caught([&] { Distribute(*refused.create_job, false, ""); }), "copy_ssh_keys ");
  axo_job::Rollback();
  const std::string log = axo_log::GetThreadLog();
  axo_log::Close();
  EXPECT_THAT(log, testing::HasSubstr("'127.0.0.3' has not taken the new key"));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("127.0.0.2")));
  ExpectAllAsBefore();
  StartFar(3);
  ExpectLogins({"key", "user_ed25519"});

  // It takes the new key and is off when the request fails.
  const ssh_gen::SshKeyGenerator undone("key.pub", "key", "");
  // All nodes have the new key, then node 3 stops and can't be reached by the rollback. Hence only
  // node 2's file is compared, while on node 3 it matters that the old keys still log in.
  Distribute(*undone.create_job, false, "");
  far_[1].reset();
  axo_job::Rollback();
  EXPECT_EQ(ReadFile(Authorized("node2/root")), before_);
  StartFar(3);
  ExpectLogins({"key", "user_ed25519"});

  // The same change again, with all of them there, is all it needs.
  const ssh_gen::SshKeyGenerator keys("key.pub", "key", "");
  Distribute(*keys.create_job, false, "");
  axo_job::Commit();
  EXPECT_NE(ReadFile("key"), ReadFile("user_rsa"));
  ExpectLogins({"key", "user_rsa", "user_ed25519"});
}

TEST_F(SshKeys, NeedAnOldPair) {
  Must("rm key.pub");
  EXPECT_EQ(Caught([] { new ssh_gen::CreateSshKeysJob("key.pub", "key"); }), "backup_ssh_keys ");
  EXPECT_EQ(Caught([] { new ssh_gen::CreateSshKeysJob("key.pub", "none"); }), "backup_ssh_keys ");
  // A job that threw in its constructor must leave nothing behind for a commit to carry out.
  axo_job::Commit();
  EXPECT_EQ(ReadFile("key"), ReadFile("user_rsa"));
}

}  // namespace
