/*
 * Puts files into storages and gets them back, checking content, encryption, ownership, disk
 * limits and what stays behind after a failure. The fixture's tests work in the current folder
 * with a 1.5 MB file "piece", a storage root "store" and a tmpfs mounted on "small", and are
 * skipped where mounting fails. StreamStorage supplies the virtual methods with file streams, and
 * tests set its public fields between calls to make it fail. Local storages and StreamStorage
 * share "store", so one can read what the other wrote.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <sched.h>
#include <storage/crypt.h>
#include <storage/patience.h>
#include <storage/storage.h>
#include <sys/mount.h>

#include <filesystem>
#include <fstream>
#include <sstream>

using namespace backup2;
using testing::HasSubstr;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

// Longer than a line may be for openssl, and of more than one.
const std::string password = std::string(1500, 'p') + "\nsecond line";

// Base64 keeps the newline of the password, and any ';', out of the token text, which is split at
// ';'.
std::string Token(const std::string& type, bool encrypted) {
  return "type=" + type + ";path=store" + (encrypted ? ";arch_password=" + str::base64::Encode(password) : "");
}

// With a password in the token only the name with .aes is stored encrypted; the other two are kept
// as they are. The first folder is a user whose uid is compared later.
const std::string encrypted_piece = "daemon/2026-01-04/F2026-01-04.daemon.tgz.aes.part2";
const std::string plain_piece = "daemon/2026-01-04/F2026-01-04.daemon.tgz";
const std::string side_file = "daemon/2026-01-04/2026-01-04.daemon.info";

/// Streams into files, as the kinds that have a server do.
class StreamStorage final : public Storage {
 public:
  explicit StreamStorage(const std::string& token) : Storage(BackupToken(token)) {}

  void GetArch(const std::string& name, std::ostream& out) override {
    // Sends the first bytes of content_ again and again until the receiver makes the stream fail.
    // Small amounts also sleep after each write, to be slow. sends must not exceed the 100,008
    // bytes of content_.
    if (sends) {
      while (out.write(content_.data(), static_cast<std::streamsize>(sends)))
        if (sends < 1000) axo_proc::Sleep(50);
      room = fs::space("small").available;
      return;
    }
    std::ifstream in("store/" + name);
    Copy(in, out);
    // All bytes have been sent by now: only the exception tells Get that the transfer failed.
    if (broken) throw std::runtime_error("connection lost");
  }
  bool PutArch(const std::string& name, std::istream& in) override {
    if (full) return false;
    fs::create_directories(fs::path("store/" + name).parent_path());
    std::ofstream out("store/" + name);
    Copy(in, out);
    return true;
  }
  void Delete(const std::string& name) override { fs::remove("store/" + name); }
  void List(StringList&, const std::string&) override {}
  void RealMkDir(const std::string& path) override { made += path + " "; }
  void RmDir(const std::string&) override {}

  bool broken = false, full = false;
  std::string made;
  size_t sends = 0;  // bytes at once, without end
  std::uintmax_t room = 0;

 private:
  const std::string content_ = "Salted__" + std::string(100'000, 'x');  // else openssl takes nothing
  static void Copy(std::istream& in, std::ostream& out) {
    // The last read comes up short and fails, but gcount() still tells what it got: 12,000 bytes
    // go out as 5000, 5000 and 2000.
    for (char piece[5000]; in.read(piece, sizeof piece) || in.gcount();) out.write(piece, in.gcount());
  }
};

/// In a folder with a small disk.
class Storages : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // A mount namespace of its own keeps the test's mounts from the rest of the machine. The
    // private mark is needed too, as a shared root would pass them on. Without root this fails,
    // and so does the mount in SetUp, which then skips.
    if (unshare(CLONE_NEWNS) == 0) mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
  }
  void SetUp() override {
    fs::create_directory("small");
    if (mount("tmpfs", "small", "tmpfs", 0, "size=3m") != 0) GTEST_SKIP() << "needs root";
    content.assign(1500000, 'x');
    for (size_t i = 0; i < content.size(); i += 7) content[i] = static_cast<char>(i * i >> 5);
    WriteFile("piece", content);
  }
  void TearDown() override {
    // The tmpfs must go first, since a mount point can't be removed. gtest also comes here after a
    // skip in SetUp, when only the folder is there.
    umount("small");
    for (const char* path : {"small", "store", "piece", "back"}) fs::remove_all(path);
  }

  std::string content;
};

TEST_F(Storages, GiveBackWhatTheyGot) {
  for (const std::string type : {"local", "stream"}) {
    for (const bool encrypted : {false, true}) {
      SCOPED_TRACE(type + (encrypted ? ", encrypted" : ""));
      const StoragePtr storage = type == "local" ? GetStorage(BackupToken(Token(type, encrypted)))
                                                 : std::make_shared<StreamStorage>(Token(type, encrypted));
      storage->MkDir("daemon/2026-01-04");
      for (const auto& name : {encrypted_piece, plain_piece, side_file}) {
        // A backup is made again in the place of one that failed.
        for (int time = 0; time < 2; ++time) EXPECT_TRUE(storage->Put(name, "piece"));
        WriteFile("back", "before");
        storage->Get(name, "back");
        EXPECT_EQ(ReadFile("back") == content, true) << name;
        EXPECT_EQ(ReadFile("store/" + name) == content, !encrypted || name != encrypted_piece) << name;
        fs::remove("back");
      }
      if (encrypted) {
        // Without this panel, and from the other kind.
        WriteFile("password", password);
        // The password goes through the environment, as -pass file: would read only its first
        // line. $(cat) drops newlines at the end, and this password has none there.
        testkit::Shell("PASSWORD=$(cat password) openssl enc -d -aes-256-cbc -pass env:PASSWORD -in store/" +
                       encrypted_piece + " -out back 2>/dev/null");
        EXPECT_EQ(ReadFile("back") == content, true);
        StreamStorage(Token("stream", true)).Get(encrypted_piece, "back");
        EXPECT_EQ(ReadFile("back") == content, true);
      }
      fs::remove_all("store");
    }
  }
}

// A file that is not there to its end must never look like one that is.
TEST_F(Storages, TellWhenAFileIsNotWhole) {
  for (const bool encrypted : {false, true}) {
    SCOPED_TRACE(encrypted);
    StreamStorage stream(Token("stream", encrypted));
    const StoragePtr local = GetStorage(BackupToken(Token("local", encrypted)));
    local->MkDir("daemon/2026-01-04");
    const std::string& name = encrypted ? encrypted_piece : plain_piece;

    // What can't be read is not stored.
    for (Storage* storage : {static_cast<Storage*>(&stream), local.get()}) {
      EXPECT_NE(Caught([&] { storage->Put(name, "missing"); }), "nothing");
      EXPECT_NE(Caught([&] { storage->Put(name, "small"); }), "nothing");
      if (encrypted) {
        const std::string path = axo_env::GetEnv("PATH");
        axo_env::SetEnv("PATH", "/nowhere");  // so openssl fails
        EXPECT_EQ(Caught([&] { storage->Put(name, "piece"); }), "Fail to encode");
        // EXPECT doesn't leave the test, so PATH is put back even after a mismatch; find below and
        // openssl later need it.
        axo_env::SetEnv("PATH", path);
      }
      EXPECT_EQ(testkit::Shell("find store -type f").text, "");
    }
    ASSERT_TRUE(stream.Put(name, "piece"));

    // A full disk, and a connection that breaks off.
    WriteFile("small/back", "before");
    // The disk has 3,145,728 bytes, so about 1.1 MB is left: too little for the 1,500,000 of the
    // piece.
    WriteFile("small/other", std::string(2000000, 'o'));
    EXPECT_NE(Caught([&] { stream.Get(name, "small/back"); }), "nothing");
    if (encrypted) {
      EXPECT_EQ(Caught([&] { local->Get(name, "small/back"); }), "Fail to decode");
    }
    stream.broken = true;
    fs::remove("small/other");
    EXPECT_EQ(Caught([&] { stream.Get(name, "small/back"); }), "connection lost");
    // The old target must outlive both failures, and no part of a new file may lie beside it.
    EXPECT_EQ(ReadFile("small/back") == "before", true);
    EXPECT_EQ(testkit::Shell("ls small").text, "back\n");

    stream.full = true;
    EXPECT_FALSE(stream.Put(name, "piece"));
    fs::remove_all("store");
  }
}

// A customer's own server can send what it likes, and as slowly as it likes.
TEST_F(Storages, NobodyFillsThisServersDiskOrKeepsItWaiting) {
  ASSERT_EQ(mount("tmpfs", "small", "tmpfs", MS_REMOUNT, "size=100m"), 0);
  axo_env::SetEnv("BACKUP2_TEST_PATIENCE", "1");
  for (const bool encrypted : {false, true}) {
    StreamStorage storage(Token("stream", encrypted));
    const std::string& name = encrypted ? encrypted_piece : plain_piece;
    storage.sends = 100'000;
    EXPECT_THAT(Caught([&] { storage.Get(name, "small/back"); }), HasSubstr("no room"));
    EXPECT_GT(storage.room, 500'000U);
    // Ten bytes and a pause each time would take very long to fill 100 MB, so here it is the
    // waiting that must end.
    storage.sends = 10;
    EXPECT_THAT(Caught([&] { storage.Get(name, "small/back"); }), HasSubstr("too slow"));
  }
  axo_env::DropEnv("BACKUP2_TEST_PATIENCE");
  // Programs that write there themselves are killed.
  axo_proc::Execute flood({"sh", "-c", "head -c 99M /dev/zero >small/flood; exec sleep 60"}, 0);
  // The flood writes 99 of the 100 MiB and would then live for another minute. By exec the shell
  // itself turns into sleep, so killing it leaves no child behind.
  EXPECT_EQ(RunPatiently(flood, "small/flood"), -1);
  fs::remove("small/flood");
  EXPECT_TRUE(fs::is_empty("small"));
}

TEST_F(Storages, ALocalOneKeepsItsDiskFromFilling) {
  const auto storage = GetStorage(BackupToken("type=local;path=small/store;arch_password=YWJj"));
  storage->MkDir("daemon/2026-01-04");
  WriteFile("piece", std::string(2900000, 'x'));
  EXPECT_TRUE(storage->Put(encrypted_piece, "piece"));
  EXPECT_FALSE(storage->Put(plain_piece, "piece"));
  fs::remove("small/store/" + encrypted_piece);
  // One that lies on this disk already needs no more room.
  fs::rename("piece", "moved");
  fs::copy("moved", "small/piece");
  // A second copy of 2,900,000 bytes would not fit, so the storage has to take the file over
  // without copying its content.
  EXPECT_TRUE(storage->Put(plain_piece, "small/piece"));
  // "False" lets older backups be deleted. That is of no use where others fill the disk.
  const std::string next = "daemon/2026-01-04/I2026-01-04.daemon.tgz";
  WriteFile("small/others", std::string(200000, 'x'));
  // About 45,000 bytes are free now. From another disk the piece needs 2,900,000 more, which
  // deleting backups can yield; from this disk it needs none, so deleting would not help and Put
  // throws.
  EXPECT_FALSE(storage->Put(next, "moved"));
  EXPECT_THAT(Caught([&] { storage->Put(next, "small/piece"); }), HasSubstr("no room"));
  fs::remove("moved");
}

TEST_F(Storages, ALocalOneBelongsToItsUserButOnlyRootGetsThere) {
  const BackupToken token(Token("local", false));
  const StoragePtr storage = GetStorage(token);
  storage->MkDir("daemon/2026-01-04");
  storage->Put(plain_piece, "piece");
  storage->Put(side_file, "piece");
  const axo_file::Info stored("store/" + plain_piece);
  EXPECT_EQ(stored.Owner(), axo_user::Uid("daemon"));
  EXPECT_EQ(stored.GetAttrs().mode(), 0440);
  EXPECT_EQ(axo_file::Info("store/daemon").GetAttrs().mode(), 0750);
  // The panel's own side file is never the customer's.
  EXPECT_FALSE(axo_file::Info("store/" + side_file).IsSame(axo_file::Info("piece")));
  storage->Get(side_file, "back");
  EXPECT_EQ(axo_file::Info("back").Owner(), 0U);

  // The storage can be the folder in which the piece was made, under another path.
  fs::create_directory_symlink("store", "alias");
  // Source and target are the same file here, so a Put that emptied its target first would lose
  // the content, which is compared below.
  EXPECT_TRUE(storage->Put(plain_piece, "alias/" + plain_piece));
  EXPECT_TRUE(IsInPlace(token, plain_piece, "alias/" + plain_piece));
  EXPECT_FALSE(IsInPlace(token, plain_piece, "piece"));
  EXPECT_FALSE(IsInPlace(BackupToken("type=ftp;path=store"), plain_piece, "store/" + plain_piece));
  EXPECT_EQ(ReadFile("alias/" + plain_piece) == content, true);
  fs::remove("alias");
}

TEST_F(Storages, ALocalOneRemovesNoMoreThanItIsTold) {
  const StoragePtr storage = GetStorage(BackupToken(Token("local", false)));
  storage->MkDir("u/2026-01-04");
  storage->MkDir("u/2026-01-05");
  storage->MkDir("v/2026-01-04");
  for (const std::string path : {"", "/", ".", "u/..", "u/."}) storage->RmDir(path);
  StringList names{"before"};
  storage->List(names, "u");
  // List adds to what the list holds, hence "before", and a folder is read in no fixed order.
  names.sort();
  EXPECT_EQ(names, StringList({"2026-01-04", "2026-01-05", "before"}));
  storage->RmDir("u/2026-01-04/");
  EXPECT_TRUE(fs::exists("store/u/2026-01-05"));
  storage->RmDir("u/2026-01-05");
  EXPECT_FALSE(fs::exists("store/u"));
  EXPECT_NE(Caught([&] { storage->List(names, "u"); }), "nothing");
  storage->Delete("u/none");
  storage->Clear();
  EXPECT_FALSE(fs::exists("store"));
  // This object has made the folder before, and MkDir remembers what it made, as
  // CountWhatTheyWillHold shows. Clear must forget that, or nothing would be made here.
  storage->MkDir("v/2026-01-04");
  EXPECT_TRUE(fs::exists("store/v/2026-01-04"));

  for (const std::string root : {"", "/", "//"}) EXPECT_EQ(storage->GetValidPath(root), "") << root;
}

TEST_F(Storages, CountWhatTheyWillHold) {
  StreamStorage plain(Token("stream", false)), encrypted(Token("stream", true));
  WriteFile("store/2026-01-04.u.tgz.aes", std::string(48, 'x'));
  // The name is taken apart: 2026-01-04.u goes under u/2026-01-04. The ending follows the token,
  // not the file, so .aes is dropped without a password. With one, the password's hash comes as a
  // third field.
  EXPECT_EQ(plain.GetFileInfo("store/2026-01-04.u.tgz.aes"), "u/2026-01-04/2026-01-04.u.tgz 48");
  EXPECT_EQ(encrypted.GetFileInfo("store/2026-01-04.u.tgz.aes"),
            "u/2026-01-04/2026-01-04.u.tgz.aes 33 " + BackupToken(Token("", true)).Hash());
  plain.MkDir("a");
  plain.MkDir("a/");
  EXPECT_EQ(plain.made, "store/a ");
  EXPECT_EQ(Caught([] { GetStorage(BackupToken("type=Local")); }), "Unknown storage type 'Local'");
}

// A customer names the server, and root's ssh goes there.
TEST(SshStorage, TakesNoOptionOrFileForAServer) {
  // ssh reads an argument that begins with '-' as an option, and ProxyCommand would run a command
  // on this machine. Brackets, as around an IPv6 address, can hide the dash, so what lies inside
  // them counts too.
  for (const std::string host :
       {"-oProxyCommand=id", "[-oProxyCommand=id #@x", "][-oProxyCommand=id", "/harm", "", "[]"})
    EXPECT_EQ(Caught([&] { GetStorage(BackupToken("type=sftp;port=22;key=x;path=/x;url=" + host)); }), "value url")
        << host;
}

}  // namespace
