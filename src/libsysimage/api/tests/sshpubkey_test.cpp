/*
 * Runs the key pages on a small table of users, as the administrators 1 and 2 and the users 11 and
 * 12. A host module registers Users before the key module, whose owner column refers to it. Keys
 * are numbered in the order they are saved, and the ids used later rely on that.
 */
#include <kit/caught.h>
#include <libsysimage/api/sshpubkey.h>
#include <tvoapi/stddb.h>
#include <tvoapi/tests/panelkit.h>

using testkit::Caught;

namespace {

struct Users : axo_db::IdTable {
  Users() : IdTable("users"), Level(this, "level") {}
  axo_db::IntField Level;
};

// What a module does that wants these pages.
TVO_MODULE(host, "") {
  axo_db::Cache* const cache = tvo_api::GetDb();
  cache->Register<Users>();
  // The shared_ptr must not delete the database, which it only borrows; hence the deleter that
  // does nothing.
  InitSshPubKeyModule(std::shared_ptr<axo_db::Cache>(cache, [](auto*) {}), "users", true);
}

std::string Ask(int user, const std::string& func, const std::string& query = "") {
  auto who = panelkit::User("user" + str::Str(user), user < 10 ? axo_access::Admin : axo_access::User);
  who.set_ext("id", str::Str(user));
  std::string names;
  for (const auto& name : panelkit::Call(who, func, query).GetNodes("/doc/elem/name")) names += name.Str() + " ";
  return names;
}

TEST(SshKeys, BelongToWhoSavesThem) {
  panelkit::StartFramework();
  const auto users = tvo_api::GetDb()->Get<Users>();
  for (const int id : {1, 2, 11, 12}) {
    users->New();
    users->Id = id;
    users->Level = id < 10 ? axo_access::Admin : axo_access::User;
    users->Post();
  }
  panelkit::Commit();
  const std::string key = "sok=ok&pubkey=ssh-ed25519+AAAA+x&name=";
  // Key 3 becomes that of user 11 and key 4 that of user 12.
  for (const int id : {1, 2, 11, 12}) Ask(id, "sshpubkey.edit", key + "of" + str::Str(id));
  EXPECT_EQ(Ask(11, "sshpubkey"), "of11 ");
  EXPECT_EQ(Ask(1, "sshpubkey"), "of1 of2 ");
  EXPECT_EQ(Caught([&] { Ask(11, "sshpubkey.edit", key + "of11"); }).substr(0, 6), "exists");
  for (const char* func : {"sshpubkey.edit", "sshpubkey.delete"})
    EXPECT_EQ(Caught([&] { Ask(11, func, "elid=4"); }).substr(0, 6), "access") << func;
  // Saving makes user 1 the owner of key 3, so the list of 11 is empty and all three names come
  // from the list of 1.
  Ask(1, "sshpubkey.edit", key + "taken&elid=3");
  EXPECT_EQ(Ask(11, "sshpubkey") + Ask(1, "sshpubkey"), "of1 of2 taken ");
}

}  // namespace
