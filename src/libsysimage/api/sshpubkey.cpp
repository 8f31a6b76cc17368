/*
 * Keeps the public SSH keys of users in a table and serves the pages for them, with a check for
 * the key's text. InitSshPubKeyModule sets the name of the owners' table, registers the key table
 * and then creates the list action and the check. Ownership runs through all of it: TableSet
 * writes the owner, List selects by it and CheckAccess compares it.
 */
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libsysimage/api/sshpubkey.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/dbdata.h>

static axo_log::Module logger("utils", "core");

using tvo_api::Session;

namespace {

class SshPubKeyTable : public axo_db::IdTable {
 public:
  SshPubKeyTable()
      : IdTable("sshpubkey"),
        Name(this, "name", 255),
        PubKey(this, "pubkey"),
        Owner(this, "owner", m_OwnerTableName, axo_db::ReferenceType::Cascade) {
    // A name is unique for one owner only: two users may both have a key "work", but one user
    // can't have it twice.
    AddIndex(axo_db::IndexType::Unique, Name, Owner);
  }
  bool CheckAccess(int level, const std::string& user) override {
    return level >= axo_access::Admin || Owner.AsString() == user;
  }

  axo_db::StringField Name;
  axo_db::TextField PubKey;
  axo_db::ReferenceField Owner;

  // The table's constructor takes no arguments, so the name reaches it through this static, which
  // must be set before a table is made.
  inline static std::string m_OwnerTableName;
};

class aSshPubKey : public tvo_api::TableIdListAction<SshPubKeyTable> {
 public:
  aSshPubKey(axo_db::Cache* cache, bool wide)
      : TableIdListAction("sshpubkey", axo_access::AccessUser, *cache), wide_(wide) {}

  void List(Session& ses) const override {
    if (wide_ && ses.auth.level() > axo_access::User) {
      // These are the keys of owners above the level User, not those of ordinary users. A key
      // whose owner has no row is left out too, as a NULL level fails the comparison.
      tvo_api::DbList(ses, cache().Query("SELECT k.id, k.name FROM sshpubkey k LEFT JOIN " +
                                             SshPubKeyTable::m_OwnerTableName + " u ON u.id=k.owner WHERE u.level > ?",
                                         static_cast<int>(axo_access::User)));
    } else {
      tvo_api::DbList(ses, cache().Query("SELECT * FROM sshpubkey WHERE owner = ?", ses.auth.ext("id")));
    }
  }
  // Whoever saves a key has it.
  void TableSet(Session& ses, const Record& record) const override {
    record->Owner = static_cast<int>(str::Int(ses.auth.ext("id")));
  }

 private:
  const bool wide_;
};

class CheckSshPubKey : public tvo_api::CheckValue {
 public:
  CheckSshPubKey() : CheckValue("sshpubkey", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return test::SshAuthorizeKey(value); }
};

}  // namespace

bool test::SshAuthorizeKey(std::string& key) {
  if (key.empty()) return true;
  for (const std::string begin : {"ssh-", "ecdsa-"}) {
    if (key.find(begin) == std::string::npos) continue;
    // With "no-pty ssh-ed25519 AAAA x" the first GetWord leaves "ed25519 AAAA x" and the second
    // "AAAA x", so the body is "AAAA". What follows the body may be any text.
    std::string rest = key;
    str::GetWord(rest, begin);  // options may stand before it
    str::GetWord(rest);         // the rest of its type
    const std::string body = str::GetWord(rest);
    return body.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=") ==
           std::string::npos;
  }
  AXO_LOG(logger, ERROR, "sshpubkey: no public key start sequence found");
  return false;
}

void InitSshPubKeyModule(std::shared_ptr<axo_db::Cache> cache, const std::string& ownerTable, bool wideList) {
  SshPubKeyTable::m_OwnerTableName = ownerTable;
  cache->Register<SshPubKeyTable>();
  // These two come after Register, since the list action works on the table registered there.
  new aSshPubKey(cache.get(), wideList);
  new CheckSshPubKey;
}
