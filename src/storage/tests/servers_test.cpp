/*
 * Runs the storage kinds and Ssh against real servers on this machine: FTP, SSH, WebDAV and an
 * object storage. The fixture starts them once for all tests, and Token and Open turn a kind and a
 * folder into a storage. Since most servers keep their files in folders here, the tests can also
 * look past the storage at what really lies on the disk. Tests that need a server to fail, stall
 * or come late start one on a port of their own.
 */
#include <kit/caught.h>
#include <kit/ftpd.h>
#include <kit/s3.h>
#include <kit/sshd.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/ssh.h>
#include <storage/storage_mark.h>

#include <filesystem>
#include <thread>

using namespace backup2;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

const testkit::Needs packages(testkit::S3Storage::Packages);

/// A server of each kind. All but the object storage keep what they get in a folder.
class Servers : public testkit::S3Storage {
 protected:
  static void SetUpTestSuite() {
    S3Storage::SetUpTestSuite();
    // Without what the base fixture needs, no other server is started either.
    if (!obstacle_.empty()) return;
    // Leads the "yandex" kind to the WebDAV server started below on the same port.
    WriteFile("etc/panvera.conf", "BackupYandexDisk http://127.0.0.1:8081\n");
    testkit::PrepareFtpd();
    testkit::PrepareSshd();
    testkit::Must("mkdir ssh disk tmp");
    others_.push_back(testkit::StartFtpd());
    others_.push_back(testkit::StartSshd(22));
    others_.push_back(
        std::make_unique<testkit::Server>("rclone --config none serve webdav disk --addr 127.0.0.1:8081", 8081));
    axo_rpc::S3(S3Token()).CreateBucket();
  }
  static void TearDownTestSuite() {
    // These servers go before those of the base fixture, in the reverse order of their start.
    others_.clear();
    S3Storage::TearDownTestSuite();
  }

  static std::string S3Token() { return axo_rpc::S3::GetToken("tester", "testing", "one", "urlpath", Address); }

  static std::string Token(const std::string& type, const std::string& root) {
    const std::string here = testkit::WorkDir();
    if (type == "ftp") return "type=ftp;url=localhost;port=21;username=bob;password=c2VjcmV0;path=" + root;
    if (type == "sftp") return SftpToken("root@[::1]", "22", here + "/ssh/" + root);
    // "node" and "sftp" share the folder under ssh, so one can read what the other has stored.
    // "node" names a key file, while an "sftp" token carries the text of the key.
    if (type == "node")
      return "type=node;ip=::1;port=22;key_path=" + here + "/user_ed25519;path=" + here + "/ssh/" + root;
    if (type == "s3") return "type=s3;token=" + S3Token() + ";path=" + root;
    return "type=yandex;token=x;path=" + root;
  }
  static std::string SftpToken(const std::string& host, const std::string& port, const std::string& path) {
    return "type=sftp;url=" + host + ";port=" + port + ";key=" + EscapeKey(ReadFile("user_ed25519")) + ";path=" + path;
  }

  static StoragePtr Open(const std::string& token, bool encrypted = false) {
    // The password has a line break in it, so the tests also show that such a one gets through the
    // token and the cipher unharmed.
    return GetStorage(BackupToken(token + (encrypted ? ";arch_password=" + str::base64::Encode("a\nb") : "")));
  }

  static inline std::vector<std::unique_ptr<testkit::Server>> others_;
};

StringList List(const StoragePtr& storage, const std::string& folder) {
  StringList names;
  storage->List(names, folder);
  return names;
}

const std::string day = "ann/2026-01-04", piece = day + "/F2026-01-04.ann.tgz", encrypted_piece = piece + ".aes.part2";

TEST_F(Servers, KeepBackups) {
  std::string content(3'000'000, 'x');
  // Every seventh byte is changed, so the piece has many byte values, zero among them, and a
  // conversion of text on the way would show. It is also larger than the mebibyte after which a
  // fetch looks at the disk.
  for (size_t i = 0; i < content.size(); i += 7) content[i] = static_cast<char>(i * i >> 5);
  WriteFile("piece", content);
  WriteFile("home/.bashrc", "printf Welcome");  // is no part of a file or a list
  // "node" isn't in the list because it can't store; it is tried further down as a reader of what
  // "sftp" has stored.
  for (const std::string type : {"ftp", "sftp", "s3", "yandex"}) {
    for (const bool encrypted : {false, true}) {
      SCOPED_TRACE(type + (encrypted ? ", encrypted" : ""));
      const StoragePtr storage = Open(Token(type, "my backups"), encrypted);
      const std::string& name = encrypted ? encrypted_piece : piece;
      storage->MkDir(day);
      storage->MkDir("ann/2026-01-05");
      // The second Put replaces the first. The lists below must then show each name once and no
      // leftover of an upload.
      for (int time = 0; time < 2; ++time) EXPECT_TRUE(storage->Put(name, "piece"));
      for (int time = 0; time < 2; ++time) EXPECT_TRUE(storage->Put("ann/2026-01-05/2026-01-05.ann.info", "piece"));
      EXPECT_THAT(List(storage, "ann/2026-01-05"), ElementsAre("2026-01-05.ann.info"));
      EXPECT_THAT(List(storage, ""), ElementsAre("ann"));
      EXPECT_THAT(List(storage, "ann"), UnorderedElementsAre("2026-01-04", "2026-01-05"));
      EXPECT_THAT(List(storage, day), ElementsAre(axo_file::Name(name)));

      WriteFile("back", "before");
      // The name asked for doesn't exist. The fetch must fail, and the local file must keep its
      // old content.
      EXPECT_NE(Caught([&] { storage->Get(day + "/F2026-01-04.bob.tgz" + (encrypted ? ".aes" : ""), "back"); }),
                "nothing");
      EXPECT_EQ(ReadFile("back"), "before");
      storage->Get(name, "back");
      EXPECT_TRUE(ReadFile("back") == content);
      if (type == "sftp") {
        Open(Token("node", "my backups"), encrypted)->Get(name, "back");
        EXPECT_TRUE(ReadFile("back") == content);
        // Past the storage, the file on the disk must equal the piece just when it wasn't
        // encrypted.
        EXPECT_EQ(ReadFile("ssh/my backups/" + name) == content, !encrypted);
      }

      // Missing files and folders are no error. "ann/.." would mean the whole storage, so it must
      // remove nothing: the list after it still has the other day.
      storage->Delete("bob/2026-01-04/none");
      storage->Delete(day + "/none");
      storage->RmDir("ann/2026-01-03");
      storage->RmDir("ann/..");
      storage->Delete(name);
      // With its only file deleted, the folder may be there and empty or be gone, depending on the
      // kind, so an empty list and a failed query are both right.
      EXPECT_THAT(Caught([&] { EXPECT_THAT(List(storage, day), ElementsAre()); }),
                  testing::AnyOf("nothing", "rpc query"));
      storage->RmDir(day);
      EXPECT_THAT(List(storage, "ann"), ElementsAre("2026-01-05"));
      // This was the last day of "ann", so the user's folder must go with it and leave the top
      // empty.
      storage->RmDir("ann/2026-01-05");
      EXPECT_THAT(List(storage, ""), ElementsAre());
      storage->RmDir(day);
    }
  }
  fs::remove("home/.bashrc");
  // The storages are gone by now, so only files of ssh may be left at once. Those get up to 60
  // seconds to go as well.
  EXPECT_EQ(testkit::Shell("ls tmp | grep -v ssh").text, "") << "keys go with their storage";
  EXPECT_EQ(testkit::Shell("timeout 60 sh -c 'while ls tmp | grep .; do sleep 1; done' >/dev/null; ls tmp").text, "")
      << "a connection that nobody uses ends";
}

TEST_F(Servers, TellWhoseBackupsTheyKeep) {
  for (const std::string type : {"ftp", "sftp", "s3", "yandex"}) {
    SCOPED_TRACE(type);
    const StoragePtr storage = Open(Token(type, "marked"));
    storage->MkDir("");
    // The empty id stands for a folder without a mark, which reads as two empty texts. After that
    // "one" is written and then replaced by "two".
    for (const std::string id : {"", "one", "two"}) {
      if (!id.empty()) WriteMark(*storage, {id, id + ".example"});
      const ServerMark mark = ReadMark(*storage);
      EXPECT_EQ(mark.id + " " + mark.name, id + " " + (id.empty() ? "" : id + ".example"));
    }
    // The mark now says "two", so a token of server "one" must be refused. Each Open makes a new
    // object, which has no earlier answer to trust.
    EXPECT_NE(Caught([&] { Open(Token(type, "marked") + ";server=one")->CheckServer(); }), "nothing");
    EXPECT_EQ(Caught([&] { Open(Token(type, "marked") + ";server=two")->CheckServer(); }), "nothing");
  }
}

// The server may be a customer's own.
TEST_F(Servers, GiveNoNamesThatLeadElsewhere) {
  for (const auto& [type, place] : {std::pair("ftp", "ftp/odd"), {"sftp", "ssh/odd"}}) {
    const StoragePtr storage = Open(Token(type, "odd"));
    WriteFile(std::string(place) + "/ann/2026-01-04/x", "");
    // The tab is a control character, which IsSafeName refuses.
    WriteFile(std::string(place) + "/ann/a\tb", "");
    testkit::Must("chown -R daemon " + std::string(place));
    EXPECT_THAT(List(storage, "ann"), ElementsAre("2026-01-04")) << type;
    // The day's folder can go, but "ann" must stay: the file that the list leaves out still lies
    // in it.
    storage->RmDir(day);
    EXPECT_TRUE(fs::exists(std::string(place) + "/ann/a\tb")) << type;
  }
}

// What isn't stored or deleted must not look as if it were.
TEST_F(Servers, TellWhatFails) {
  WriteFile("large", std::string(3'000'000, 'x'));
  // A disk of 2 MiB can't take the 3000000 bytes. It is mounted under both servers' folders, so
  // one look at ssh/small shows what either has left behind.
  testkit::Must(
      "mkdir -p ssh/small ftp/small && mount -t tmpfs -o size=2m none ssh/small && mount --bind ssh/small "
      "ftp/small && chmod 777 ssh/small");
  for (const std::string type : {"ftp", "sftp"}) {
    for (const bool encrypted : {false, true}) {
      const StoragePtr storage = Open(Token(type, "small"), encrypted);
      storage->MkDir(day);
      const std::string& name = encrypted ? encrypted_piece : piece;
      const std::string why = Caught([&] { storage->Put(name, "large"); });
      EXPECT_NE(why, "nothing") << type << encrypted;
      // Only over SSH does the reason have to name the full disk; for FTP it is enough that the
      // upload fails.
      EXPECT_EQ(why.find("no room left") != why.npos, type == "sftp") << why;
      EXPECT_NE(Caught([&] { storage->Put(name, "missing"); }), "nothing") << type << encrypted;
      // Neither the upload that broke off nor the one without a local file may leave anything, not
      // even a part.
      EXPECT_EQ(testkit::Shell("find ssh/small -type f").text, "") << type << encrypted;
      storage->RmDir(day);
    }
  }

  // A server that goes in the middle, with all its connections.
  auto server = testkit::StartSshd(23);
  const StoragePtr storage = Open(SftpToken("root@127.0.0.1", "23", testkit::WorkDir() + "/ssh/gone"), true);
  storage->MkDir(day);
  const std::string children = "pgrep -P " + std::to_string(server->Pid());
  // This upload works, so the storage has been in touch with the server before it goes.
  EXPECT_TRUE(storage->Put(encrypted_piece, "large"));
  // pgrep finds the sessions by their parent, so they are killed while the server is still there.
  testkit::Must("kill -9 $(" + children + ")");
  server.reset();
  EXPECT_EQ(Caught([&] { storage->Put(encrypted_piece, "large"); }), "Fail to encode");
  EXPECT_EQ(Caught([&] { storage->Get(encrypted_piece, "back"); }), "Fail to decode");
  // The storage has a password, but this name isn't that of an encrypted file, so no cipher runs
  // and the error is that of the copy itself.
  EXPECT_EQ(Caught([&] { storage->Get(piece, "back"); }), "scp failed ");
  EXPECT_THAT(Caught([&] { storage->Delete(encrypted_piece); }), HasSubstr("255"));
  EXPECT_THAT(Caught([&] { storage->RmDir(day); }), HasSubstr("255"));
  EXPECT_THAT(Caught([&] { List(storage, day); }), HasSubstr("can't be reached"));
  // This server lets the user in but answers each command with a message and status 1. That must
  // be an error and not pass for an empty folder.
  server = testkit::StartSshd(28, "-h $PWD/host_ed25519 -o ForceCommand='echo This account has expired; exit 1'");
  EXPECT_THAT(Caught([&] { List(Open(SftpToken("root@127.0.0.1", "28", "/")), ""); }), HasSubstr("Can't list"));
  EXPECT_EQ(Caught([&] { Open("type=ftp;url=localhost:24;path=x")->Delete("x"); }), "rpc query");
  EXPECT_EQ(Caught([&] { Open(Token("node", "x"))->Put(piece, "large"); }),
            "Put: Bad code. Failed to use node storage type for upload");
}

TEST_F(Servers, NoCustomersStorageIsOpenedWithRootsOwnKeys) {
  const std::string here = testkit::WorkDir();
  // root's own settings now name a key that the server accepts. If the storage used it, the list
  // would work in spite of the wrong key in the token.
  testkit::Must("mkdir -p /root/.ssh && echo 'IdentityFile " + here + "/user_ed25519' >/root/.ssh/config");
  const std::string key = EscapeKey(ReadFile("host_ed25519"));  // lets nobody in
  const StoragePtr storage = Open("type=sftp;url=root@127.0.0.1;port=22;key=" + key + ";path=" + here + "/ssh/his");
  EXPECT_THAT(Caught([&] { List(storage, ""); }), HasSubstr("key"));
  // The tests that follow use ssh too and must not find these settings.
  testkit::Must("rm /root/.ssh/config");
}

// Nobody can clear up on a server that is gone. What it has then must not look like a piece.
TEST_F(Servers, KeepNoHalfPieceWhenTheyCannotBeReachedAnyMore) {
  WriteFile("large", "");
  // The file is 16 GiB long but takes almost no room, as nothing is written to it. No upload of it
  // can end before the server is stopped.
  fs::resize_file("large", 16LL << 30);
  // However long a server's end takes, it is in the middle of the upload.
  WriteFile("held", R"(cat() { head -c 200000; until [ -e ended ]; do sleep 0.1; done; command cat; }
cd )" + testkit::WorkDir() + R"(
eval "$SSH_ORIGINAL_COMMAND")");
  WriteFile("piece", "whole");
  int port = 30;  // each its own: a connection outlives its server
  for (const std::string type : {"ftp", "sftp"}) {
    for (const bool encrypted : {false, true}) {
      SCOPED_TRACE(type + (encrypted ? ", encrypted" : ""));
      // The ports are 31 and 32 for FTP, 33 and 34 for SSH, and each has a folder named after it.
      const std::string place = (type == "ftp" ? "ftp/" : "ssh/") + std::to_string(++port);
      const auto start = [&] {
        // At 1000000 bytes a second the large file would need more than four hours, so the FTP
        // upload is surely under way when the server is killed.
        if (type == "ftp") return testkit::StartFtpd(port, "-olocal_max_rate=1000000");
        // The script puts its own cat in place of the real one: it lets 200000 bytes through and
        // then waits until the file "ended" is there.
        return testkit::StartSshd(port, "-h $PWD/host_ed25519 -o ForceCommand='sh " + testkit::WorkDir() + "/held'");
      };
      const auto open = [&] {
        const std::string usual = Token(type, std::to_string(port));
        return Open(str::Replace(usual, type == "ftp" ? "port=21" : "port=22", "port=" + std::to_string(port)),
                    encrypted);
      };
      const std::string& name = encrypted ? encrypted_piece : piece;

      fs::remove("ended");
      auto server = start();
      std::thread end([&] {
        // The 200000 bytes that get through are well above the 99 KiB waited for here, so the end
        // comes in the middle of a piece.
        testkit::Shell("timeout 60 sh -c 'until find " + place + " -size +99k | grep .; do sleep 0.01; done'");
        // The one who writes an FTP server's files is the session's child; a shell over SSH lives on.
        std::string sessions = "pgrep -d, -P " + std::to_string(server->Pid());
        // The first pgrep gives the server's children, with commas between them as -P takes them;
        // the second gives the children of those. They must be found before the server goes, as
        // they are looked up through it.
        if (type == "ftp") sessions = "pgrep -P $(" + sessions + ")";
        sessions = testkit::Shell(sessions).text;
        server.reset();
        testkit::Shell("kill -9 " + str::Replace(str::Replace(sessions, ",", " "), "\n", " "));
        // Lets the held shell go on after its connection is dead. What it does then must not turn
        // the half into a piece.
        WriteFile("ended", "");
        // Waits for the last held shell, so that the look at the folder comes after all writing.
        // The "^" keeps pgrep from matching the shell that runs this loop.
        testkit::Shell("while pgrep -f '^sh " + testkit::WorkDir() + "/held'; do sleep 0.01; done");
      });
      const auto put = [&](const std::string& file) {
        const StoragePtr storage = open();
        storage->MkDir(day);
        storage->Put(name, file);
      };
      EXPECT_NE(Caught([&] { put("large"); }), "nothing");
      end.join();
      // The half may stay, but only under a name that ends in ".new".
      EXPECT_EQ(testkit::Shell("ls " + place + "/" + day).text, axo_file::Name(name) + ".new\n");

      server = start();
      // With the server back, the same name can be stored in spite of the leftover, and the list
      // shows the whole piece alone.
      put("piece");
      EXPECT_THAT(List(open(), day), ElementsAre(axo_file::Name(name)));
    }
  }
}

// A piece may need hours, as long as it goes on.
TEST_F(Servers, MayBeSlow) {
  WriteFile("piece", std::string(10'000'000, 'x'));
  // Takes ten parts of 1000000 bytes, the whole piece, with half a second after each.
  WriteFile("slow", R"(cat() { for i in 0 1 2 3 4 5 6 7 8 9; do head -c 1000000; sleep 0.5; done; }
eval "$SSH_ORIGINAL_COMMAND")");
  const auto server =
      testkit::StartSshd(27, "-h $PWD/host_ed25519 -o ForceCommand='sh " + testkit::WorkDir() + "/slow'");
  const StoragePtr storage = Open(SftpToken("root@127.0.0.1", "27", testkit::WorkDir() + "/ssh/slow"));
  storage->MkDir(day);
  // The pauses add up to five seconds, more than the three allowed here, but none is that long by
  // itself. So the upload passes only if the limit counts the time without progress, not the whole
  // time.
  axo_env::SetEnv("BACKUP2_TEST_PATIENCE", "3");
  EXPECT_EQ(Caught([&] { storage->Put(piece, "piece"); }), "nothing");
  axo_env::DropEnv("BACKUP2_TEST_PATIENCE");
  EXPECT_EQ(fs::file_size("ssh/slow/" + piece), 10'000'000u);
}

TEST_F(Servers, RunCommandsAsSoonAsTheyAnswer) {
  Ssh ssh("127.0.0.1", "25", "user_ed25519");
  std::string answer;
  // Nothing listens on the port yet, so the first attempt fails. The server starts a second later,
  // within the pause of two seconds, and a later attempt gets through. The answer also shows that
  // the input was sent again, since a shell without it would print nothing.
  std::thread early([&] {
    ssh.Execute(axo_proc::Execute::InPipe | axo_proc::Execute::OutPipe).In("echo $((6 * 7))\n");
    answer = ssh.Str();
  });
  std::this_thread::sleep_for(std::chrono::seconds(1));
  const auto server = testkit::StartSshd(25);
  early.join();
  EXPECT_EQ(answer, "42\n");
  // Status 3 comes from the command, so it is handed on without another attempt.
  EXPECT_EQ(ssh.Execute("exit 3", 0).Result(), 3);
  // No server is started on this port, so all attempts fail, with three pauses of two seconds, and
  // the 255 of ssh comes out.
  EXPECT_EQ(Ssh("127.0.0.1", "26", "user_ed25519").Execute("true", 0).Result(), 255);
}

}  // namespace
