#include <kit/caught.h>
#include <kit/sshd.h>
#include <libaxo/axoenv.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libsysimage/ssh_utils.h>
#include <libsysimage/ssh_utils_file.h>
#include <sys/stat.h>
#include <tvoapi/tvoapi.h>

#include <ctime>
#include <filesystem>

using namespace ssh_utils::file;
using testkit::Caught;
using testkit::Must;
using testkit::ReadFile;
using testkit::Shell;
using testkit::WorkDir;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

const testkit::Needs packages("openssh-server rsync procps");

// Holds a leading dash that reads as an option, two kinds of command substitution, quotes,
// wildcards, and a line break followed by a tilde, where ssh clients look for their escape
// character.
const std::string Hostile = "-a $(touch hacked) 'b' \"c\";`d`&|*?~#\\\n~e";

struct SshUtils : testkit::Secluded {
  static void SetUpTestSuite() {
    if (!Enter()) return;
    tvo_api::SetAxoName("panvera");
    testkit::PrepareSshd();
    server_ = testkit::StartSshd(22);
    // The scan needs the server already running. The var folder is made here because the rsync log
    // is later read from it.
    Must("mkdir -p var /root/.ssh && ssh-keyscan 127.0.0.1 >/root/.ssh/known_hosts");
  }
  void TearDown() override {
    // Undo first, so that a name run by the undoing itself is caught by the checks below.
    axo_job::Rollback();
    // Remote commands start in root's home and local ones in the working folder, so a stray touch
    // could land in either.
    EXPECT_FALSE(fs::exists("/root/hacked")) << "a name was run";
    EXPECT_FALSE(fs::exists("hacked")) << "a name was run";
  }

  // Absolute, because a relative name given to the remote side would be looked up in /root.
  const std::string here = WorkDir() + "/";
  const std::string key = here + "user_ed25519";
  axo_rpc::SSHkey ssh{"127.0.0.1", "root", key, "", 22};
};

TEST_F(SshUtils, TakesNamesAsTheyAre) {
  const std::string dir = here + "dir " + Hostile, file = dir + "/" + Hostile;
  MkDir(ssh, dir);
  Write(ssh, file, Hostile);
  EXPECT_EQ(ReadFile(file), Hostile);
  EXPECT_EQ(Read(ssh, file), Hostile);
  EXPECT_EQ(Size(ssh, file), static_cast<long>(Hostile.size()));
  Chmod(ssh, file, "640");
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0640));
  Copy(ssh, file, file + "2");
  Rename(ssh, file + "2", file + "3");
  // The target is a bare name, resolved beside the link itself, so the link leads back to file.
  MkLink(ssh, Hostile, file + "4");
  Touch(ssh, file + "5");
  EXPECT_EQ(Read(ssh, file + "3"), Hostile);
  EXPECT_EQ(Read(ssh, file + "4"), Hostile);
  EXPECT_EQ(Size(ssh, file + "4"), static_cast<long>(Hostile.size())) << "of the file, not of the link";
  EXPECT_EQ(Read(ssh, file + "5"), "");
  // With no folder in front, the name's dash comes first and a remote command could take it for an
  // option.
  Write(ssh, Hostile, "at home");
  Remove(ssh, Hostile);
  EXPECT_FALSE(fs::exists("/root/" + Hostile));
  Remove(ssh, dir);
  EXPECT_FALSE(fs::exists(dir));
}

TEST_F(SshUtils, TellsWhatFailed) {
  // The parent folder is missing too, so even calls that would create the file must fail.
  const std::string none = here + "none/file";
  EXPECT_EQ(Caught([&] { Read(ssh, none); }), "remote_read ");
  EXPECT_EQ(Caught([&] { Write(ssh, none, "text"); }), "remote_write ");
  EXPECT_EQ(Caught([&] { Replace(ssh, none, "text"); }), "remote_write ");
  EXPECT_EQ(Caught([&] { Touch(ssh, none); }), "remote_touch ");
  // These two paths fail even for root: /dev/null is no folder, and entries of /proc can't be
  // removed.
  EXPECT_EQ(Caught([&] { MkDir(ssh, "/dev/null/dir"); }), "remote_mkdir ");
  EXPECT_EQ(Caught([&] { Remove(ssh, "/proc/self"); }), "remote_rm ");
  EXPECT_EQ(Caught([&] { MkLink(ssh, "a", none); }), "remote_ln ");
  EXPECT_EQ(Caught([&] { Chmod(ssh, none, "600"); }), "remote_chmod ");
  EXPECT_EQ(Caught([&] { TmpFile(ssh, none, "x"); }), "mktemp ");
  // Two calls stay quiet on a missing file: Rename raises nothing and Size gives 0, so a size of 0
  // doesn't tell an empty file from a missing one.
  EXPECT_EQ(Caught([&] { Rename(ssh, none, "/x"); }), "nothing");
  EXPECT_EQ(Size(ssh, none), 0);
}

TEST_F(SshUtils, KnowsWhatStandsThere) {
  // The link points to a name that doesn't exist, and the file's modify time is set to second 1000
  // of the epoch.
  Must(
      "mkdir -p know/dir && printf text >know/file && touch -d @1000 know/file && mkfifo know/pipe && ln -s no "
      "know/link");
  const std::string dir = here + "know/";
  // Exists follows links, so the dangling one doesn't exist. "fd" joins a letter that holds for
  // the file with one that doesn't, and gives false. "x" gives true although the file has no
  // execute bit.
  const struct {
    const char *name, *test;
    bool exists;
  } cases[] = {{"file", "", true},   {"file", "x", true}, {"file", "f", true}, {"file", "d", false},
               {"dir", "d", true},   {"pipe", "p", true}, {"file", "s", true}, {"file", "fd", false},
               {"link", "e", false}, {"none", "e", false}};
  for (const auto& c : cases) EXPECT_EQ(Exists(ssh, dir + c.name, c.test), c.exists) << c.name << " " << c.test;
  // IsMissing is not the opposite of Exists: for a dangling link both are false, since the name
  // itself is taken.
  EXPECT_FALSE(IsMissing(ssh, dir + "link"));
  EXPECT_TRUE(IsMissing(ssh, dir + "none"));

  const FileInfo file = GetInfo(ssh, dir + "file"), none = GetInfo(ssh, dir + "none");
  EXPECT_TRUE(file.exists);
  EXPECT_EQ(file.size, 4);
  EXPECT_EQ(file.type, FileInfo::File);
  EXPECT_EQ(static_cast<long>(file.modify_time), 1000);
  // Unlike the modify time, touch can't set the change time, so it is the moment of the setup.
  EXPECT_NEAR(static_cast<long>(file.change_time), std::time(nullptr), 60);
  EXPECT_FALSE(none.exists);
  EXPECT_EQ(none.path, dir + "none");
  EXPECT_EQ(GetInfo(ssh, dir + "dir").type, FileInfo::Dir);
  EXPECT_EQ(GetInfo(ssh, dir + "pipe").type, FileInfo::Other);
}

TEST_F(SshUtils, StreamsFiles) {
  // The odd length is no multiple of an even buffer size, so a short last block is covered; random
  // data brings zero bytes and line ends.
  Must("head -c 5000001 /dev/urandom >large && : >empty");
  for (const std::string name : {"large", "empty"}) {
    CopyTo(name, ssh, here + name + ".there");
    EXPECT_EQ(ssh.Execute("cmp " + here + name + " " + here + name + ".there").Result(), 0);
    CopyFrom(ssh, here + name + ".there", name + ".back");
    Must("cmp " + name + " " + name + ".back");
  }
  // A missing local source is noticed before the remote file is touched, which keeps its 5000001
  // bytes.
  EXPECT_EQ(Caught([&] { CopyTo("none", ssh, here + "large.there"); }), "file stat");
  EXPECT_EQ(Size(ssh, here + "large.there"), 5000001);
  // A missing remote source raises no error here, and the local file is empty afterwards.
  CopyFrom(ssh, here + "none", "empty.back");
  EXPECT_EQ(ReadFile("empty.back"), "");

  std::string path;
  {
    // The object owns the remote file: it converts to the path and removes the file when the block
    // ends. The pattern is a literal dot and six more characters.
    const TmpFile tmp(ssh, "/tmp", "x");
    path = tmp;
    EXPECT_THAT(path, testing::MatchesRegex("/tmp/x\\.......")) << path;
    EXPECT_TRUE(fs::exists(path));
  }
  EXPECT_FALSE(fs::exists(path));
}

TEST_F(SshUtils, PutsAChangedFileBackWhole) {
  Must(
      "mkdir -p conf full && mount -t tmpfs -o size=64k none full && printf old >conf/real && chmod 640 conf/real && "
      "chown 12:34 conf/real && ln -s real conf/link && cp -a conf/real full/");
  // RemoteFile fetches a local copy and puts it back in its destructor. As a temporary it lives
  // until the end of the full statement, so WriteFile has changed the copy before it goes back. An
  // unchanged copy must leave the inode alone.
  struct stat before, after;
  stat("conf/real", &before);
  { RemoteFile unchanged(ssh, here + "conf/link"); }
  stat("conf/real", &after);
  EXPECT_EQ(after.st_ino, before.st_ino) << "nothing to write";

  { WriteFile(RemoteFile(ssh, here + "conf/link"), "new"); }
  // Writing through the link changes its target; the link stays a link, and the target keeps mode
  // 640 and owner 12:34.
  EXPECT_EQ(ReadFile("conf/real"), "new");
  EXPECT_TRUE(fs::is_symlink("conf/link"));
  EXPECT_EQ(Shell("stat -c %a:%u:%g conf/real").text, "640:12:34\n");

  { WriteFile(RemoteFile(ssh, here + "conf/fresh"), "first"); }
  EXPECT_EQ(ReadFile("conf/fresh"), "first");

  { WriteFile(RemoteFile(ssh, here + "full/real"), std::string(100000, 'x')); }
  // 100000 bytes don't fit into the 64k mount. The old text survives, the failure doesn't leave
  // the destructor, and the listing shows no partial file.
  EXPECT_EQ(ReadFile("full/real"), "old") << "the disk was full";
  EXPECT_EQ(Shell("ls full conf").text, "conf:\nfresh\nlink\nreal\n\nfull:\nreal\n");
  EXPECT_EQ(Caught([&] { RemoteFile(ssh, here + "conf"); }), "remote_read ");
  Must("umount full");
}

TEST_F(SshUtils, BringsARemovedFileBack) {
  const std::string path = here + "job/" + Hostile;
  MkDir(ssh, here + "job");
  WriteFile(path, "old");
  // Occupies the name made of the path and the current second, which must not be lost if the job
  // wants it for its backup.
  WriteFile(path + "." + str::Str(std::time(nullptr)), "taken");
  // No variable keeps the job, as Rollback and Commit reach it by themselves. Rollback brings back
  // "old" even over a file written since.
  new RemoveFileJob(ssh, path);
  EXPECT_FALSE(fs::exists(path));
  WriteFile(path, "new");
  axo_job::Rollback();
  EXPECT_EQ(ReadFile(path), "old");

  new RemoveFileJob(ssh, path);
  axo_job::Commit();
  EXPECT_FALSE(fs::exists(path));

  // Undoing restores the earlier state, here an absent file, so the one written meanwhile goes.
  new RemoveFileJob(ssh, path);  // there is none
  WriteFile(path, "new");
  axo_job::Rollback();
  EXPECT_FALSE(fs::exists(path));
  EXPECT_EQ(Shell("ls job | wc -l").text, "2\n") << "only what was in the way, whose name has two lines";

  // A read-only mount stops even root, which permission bits would not. Rollback after the failed
  // job must leave the file as it was.
  Must("mkdir -p fixed && printf old >fixed/file && mount --bind fixed fixed && mount -o remount,ro,bind fixed");
  EXPECT_EQ(Caught([&] { new RemoveFileJob(ssh, here + "fixed/file"); }), "remote_rm ");
  axo_job::Rollback();
  EXPECT_EQ(ReadFile("fixed/file"), "old");
  Must("umount fixed");
}

TEST_F(SshUtils, CopiesTrees) {
  // Taken as options, this name and --checkpoint=1 would make tar run the command. Names starting
  // with # or ; are comments in an rsync file list, and the empty name has no file and must be
  // passed over.
  const std::string evil = "--checkpoint-action=exec=touch hacked";
  const StringVector names = {"a b", "", "#c", ";d", "--checkpoint=1", evil};
  MkDir(ssh, here + "to");
  for (const auto& name : names)
    if (!name.empty()) WriteFile("from/" + name, name);
  // Empty text means equal trees. Only then is the target deleted, so that the next copy can't
  // pass on files left by this one.
  const auto arrived = [&](const std::string& to) {
    const auto diff = Shell("diff -r from '" + to + "' && rm -r '" + to + "'");
    return diff.text;
  };
  // GNU tar pads an archive to 20 blocks of 512 bytes, so a plain one has at least 10240; the
  // compressed one below is smaller.
  EXPECT_GE(CopyViaTar(names, here + "from", ssh, here + "to", ""), 10240u);
  EXPECT_EQ(arrived("to"), "");
  EXPECT_LT(CopyViaTar("from", ssh, here + "to/two", "z"), 10240u) << "with its parents, and compressed";
  EXPECT_EQ(arrived("to/two/from"), "");
  // One call breaks the reading end and the other the writing end; both must raise the same error.
  EXPECT_EQ(Caught([&] { CopyViaTar("a b", here + "none", ssh, here + "to", ""); }), "scp_failed ");
  EXPECT_EQ(Caught([&] { CopyViaTar("a b", here + "from", ssh, here + "none", ""); }), "scp_failed ");

  const std::string known = "/root/.ssh/known_hosts", to = here + "to $x";
  EXPECT_EQ(CopyViaRsync(here + "from", names, "127.0.0.1", key, to, known, "--checksum"), 0);
  EXPECT_EQ(arrived("to $x"), "");
  EXPECT_THAT(ReadFile("var/rsync-node-127.0.0.1.log"), testing::HasSubstr("a b"));
  // The second server lives until the test ends. Its key is scanned with the port, because
  // known_hosts lists hosts on other ports separately.
  const auto other = testkit::StartSshd(2222);
  Must("ssh-keyscan -p 2222 127.0.0.1 >known");
  EXPECT_EQ(CopyViaRsyncOrvik("from", names, "127.0.0.1", key, to, here + "known", 2222), 0);
  EXPECT_EQ(arrived("to $x"), "");
  // The rsync copies report a failed transfer by their return code, while a name with a line break
  // is refused by an exception.
  EXPECT_NE(CopyViaRsyncOrvik("from", names, "127.0.0.1", key, to, "/dev/null", 0), 0) << "an unknown host";
  EXPECT_EQ(Caught([&] { CopyViaRsync("", StringVector{"a\nb"}, "127.0.0.1", key, to, known, ""); }), "value path");
}

// The host has a folder /etc of its own, in which its release files are changed.
TEST_F(SshUtils, KnowsTheSystem) {
  using namespace ssh_utils::os_info;
  EXPECT_EQ(Arch(ssh) + "\n", Shell("uname -m").text);
  EXPECT_NEAR(static_cast<long>(BootDate(ssh)), static_cast<long>(axo_proc::GetBootTime()), 2);

  // A copy is mounted over /etc, so the real folder stays untouched. The release files are removed
  // first, leaving each case to supply its own.
  Must(
      "cp -a /etc own && rm -f own/*release own/debian_version own/issue && mkdir -p bin && "
      "printf '#!/bin/sh\\necho \"$*\"' >bin/rpm && chmod +x bin/rpm && mount --bind own /etc");
  // "10.3" is used as it is and "11" becomes "11.0". "trixie/sid" has no number, so 13 comes from
  // issue. An lsb-release naming Ubuntu outweighs debian_version. Where both names are issue, the
  // second write simply replaces the first.
  const struct {
    const char *file, *text, *more, *more_text;
    int type;
    const char* os;
  } cases[] = {
      {"debian_version", "10.3\n", "issue", "", axo_env::Debian, "Debian 10.3"},
      {"debian_version", "11\n", "issue", "", axo_env::Debian, "Debian 11.0"},
      {"debian_version", "trixie/sid\n", "issue", "Debian GNU/Linux 13 \\n", axo_env::Debian, "Debian 13"},
      {"debian_version", "trixie/sid\n", "issue", "Debian", axo_env::Debian, "Debian "},
      {"debian_version", "buster/sid\n", "lsb-release", "DISTRIB_ID=Ubuntu\nDISTRIB_RELEASE = 18.04\n", axo_env::Ubuntu,
       "Ubuntu 18.04"},
      {"redhat-release", "Fedora release 39", "issue", "", axo_env::Fedora, ""},
      {"redhat-release", "Scientific Linux release 7", "issue", "", axo_env::CentOS, "CentOS "},
      {"redhat-release", "Rocky, not CloudLinux", "issue", "", axo_env::RedHat, ""},
      {"gentoo-release", "", "issue", "", axo_env::Gentoo, ""},
      {"issue", "", "issue", "", axo_env::Unknown, ""},
  };
  for (const auto& c : cases) {
    WriteFile(std::string("own/") + c.file, c.text);
    WriteFile(std::string("own/") + c.more, c.more_text);
    EXPECT_EQ(Type(ssh), c.type) << c.text;
    EXPECT_EQ(GetOs(ssh), c.os) << c.text;
    // Files left here would be seen by the next case.
    Must("cd own && rm -f *release debian_version issue");
  }
  Must("umount /etc");
}

TEST_F(SshUtils, EndsProcesses) {
  // Output goes to /dev/null so that the background process doesn't hold the ssh session open. The
  // pause gives the script time to set its trap before a signal comes.
  const auto start = [&](const std::string& script) {
    const auto pid = str::Int(ssh.Execute("sh -c " + axo_proc::Escape(script) + " >/dev/null 2>&1 & echo $!").Str());
    axo_proc::Sleep(200);
    return static_cast<int>(pid);
  };
  // With exec the printed number belongs to sleep itself. The other script ignores TERM, so ending
  // it takes a different signal.
  const int mild = start("exec sleep 60"), stubborn = start("trap '' TERM; while :; do sleep 0.1; done");
  EXPECT_TRUE(ssh_utils::ProcessExists(ssh, mild));
  EXPECT_TRUE(ssh_utils::Terminate(ssh, mild, 5, 0));
  EXPECT_FALSE(ssh_utils::ProcessExists(ssh, mild));
  EXPECT_TRUE(ssh_utils::Terminate(ssh, stubborn, 1, 5));
  // To kill, 0 means the caller's process group and -1 every process it may signal, so neither may
  // be passed on.
  for (const int nobody : {0, -1}) EXPECT_TRUE(ssh_utils::Terminate(ssh, nobody, 1, 1)) << "not all that runs there";
}

TEST_F(SshUtils, CallsThePanelThere) {
  WriteFile("panel/sbin/axoctl", R"(#!/bin/sh
if [ "$5" = fail ]; then
  echo '<doc><error type="exists" object="user"><param name="name">bob</param></error></doc>'
else
  printf '<doc>'; printf '<w>%s</w>' "$@"; printf '</doc>'
fi)");
  Must("chmod +x panel/sbin/axoctl");
  // Parameters arrive sorted by name, an empty value stays as "b=", and blanks and quotes remain
  // inside one word.
  const auto reply = ssh_utils::AxoCtl(ssh, here + "panel", "panvera", "user.edit", {{"b", ""}, {"a", "1 $2;'3"}});
  EXPECT_EQ(reply.Str().substr(reply.Str().find("<doc>")),
            "<doc><w>-m</w><w>panvera</w><w>-o</w><w>xml</w><w>user.edit</w><w>a=1 $2;'3</w><w>b=</w></doc>\n");
  try {
    ssh_utils::AxoCtl(ssh, here + "panel", "panvera", "fail", {});
    FAIL();
  } catch (const axo_err::Error& error) {
    EXPECT_EQ(error.type() + " " + error.object(), "exists user");
    EXPECT_EQ(error.xml().GetNode("/doc/error/param[@name='name']").Str(), "bob");
  }

  // The string passes the local shell and then the remote one. The single quotes must survive the
  // first, or '$HOME' would be expanded.
  const std::string command = ssh_utils::BuildSshCmd("echo '$HOME' \"$HOME\"", "127.0.0.1", key);
  EXPECT_EQ(Shell(command).text, "$HOME /root\n");
  // A host starting with a dash would be read by ssh as an option, so no command is built.
  EXPECT_EQ(Caught([&] { ssh_utils::BuildSshCmd("true", "-oProxyCommand=touch hacked", key); }), "value host");
}

// A missing line end is added once, an existing one is not doubled, and an empty file stays empty.
TEST(SshKeyFile, EndsWithALine) {
  for (const std::string text : {"key", "key\n", ""}) {
    WriteFile("key.pub", text);
    ssh_utils::FixPublicKey("key.pub");
    EXPECT_EQ(ReadFile("key.pub"), text.empty() ? "" : "key\n");
  }
}

}  // namespace
