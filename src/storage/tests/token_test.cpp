/*
 * Pins down the text form of a token: how it is read, sorted and written, which values it refuses,
 * when two tokens count as the same, and how a private key is packed into one line. Only the last
 * test runs other programs and writes files.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axostr_codec.h>
#include <storage/token.h>

using backup2::BackupToken;
using testkit::Caught;

namespace {

TEST(Token, IsReadAndWrittenInOneForm) {
  const struct {
    const char *text, *canonical;
  } cases[] = {
      {"path=/a;;type=local;", "path=/a;type=local"},
      {"type=local;type=ftp", "type=ftp"},
      {"=x;a", "a="},
      {"url=h;x=a=b", "url=h;x=a=b"},
      {"", ""},
  };
  // Empty parts and those without a name go, the last of two equal names stays, and only the first
  // '=' divides. Writing the canonical form again must change nothing.
  for (const auto& c : cases) {
    EXPECT_EQ(BackupToken(c.text).Str(), c.canonical);
    EXPECT_EQ(BackupToken(c.canonical).Str(), c.canonical);
  }
  BackupToken token("type=local;path=/a");
  token.SetParam("path", "").SetParam("port", "22").DropParam("type");
  EXPECT_EQ(token.Str(), "path=/a;port=22");
  EXPECT_FALSE(token);
  // Goes back to the constructor's text: type is there again, and port is gone.
  token.Init();
  EXPECT_TRUE(token && token.IsLocal());
}

// "username" and "url" are what a customer writes into a form.
TEST(Token, AValueBringsNoOtherParameters) {
  BackupToken token("type=ftp");
  EXPECT_EQ(Caught([&] { token.SetParam("username", "bob;type=local;path=/etc"); }), "value username");
  EXPECT_EQ(Caught([&] { token.SetParam("url", "host\n"); }), "value url");
  EXPECT_EQ(token.Str(), "type=ftp");
}

TEST(Token, TellsArchivePasswordsApart) {
  BackupToken plain("type=local"), abc("type=local"), other("type=local");
  abc.SetParam("arch_password", str::base64::Encode("abc"));
  other.SetParam("arch_password", str::base64::Encode("abd"));
  EXPECT_EQ(abc.Hash(), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_NE(abc.Hash(), other.Hash());
  EXPECT_EQ(plain.Hash(), "");
  EXPECT_EQ(backup2::GetExtByToken(plain) + backup2::GetExtByToken(abc), ".tgz.tgz.aes");
  // The storage is the same one.
  EXPECT_TRUE(abc == other && abc == plain);
  EXPECT_TRUE(BackupToken("a=1") == BackupToken("a=1;b=2"));
  EXPECT_FALSE(BackupToken("a=1;b=2") == BackupToken("a=1"));
}

TEST(Token, CarriesAKeyThatSshReads) {
  EXPECT_EQ(backup2::EscapeKey("A B\r\nC\n"), "A#wsB#rnC#rn");
  EXPECT_EQ(backup2::UnescapeKey("A#wsB#rnC#rn"), "A B\nC\n");
  // $(cat key) cuts off the last newline, which UnescapeKey must put back.
  testkit::Shell("ssh-keygen -q -t ed25519 -N '' -f key; printf %s \"$(cat key)\" >cut");
  testkit::WriteFile("carried", backup2::UnescapeKey(backup2::EscapeKey(testkit::ReadFile("cut"))));
  // chmod is needed because ssh-keygen refuses a private key that others may read. The second
  // field is the key itself, without its type and comment.
  EXPECT_EQ(testkit::Shell("chmod 600 carried; ssh-keygen -y -f carried | cut -d' ' -f2").text,
            testkit::Shell("cut -d' ' -f2 key.pub").text);
}

}  // namespace
