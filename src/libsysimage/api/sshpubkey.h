#pragma once
#include <memory>
#include <string>

namespace axo_db {
class Cache;
}

/// Adds the pages on which users keep their public SSH keys, and the check "sshpubkey" for the field. To be called
/// once, by a module that has a table of users with the columns "id" and "level". With `wideList` everybody above
/// customers sees the keys of all of them.
void InitSshPubKeyModule(std::shared_ptr<axo_db::Cache> cache, const std::string& ownerTable, bool wideList);

namespace test {

/// Whether a text can be the line of a public key. An empty one is good.
bool SshAuthorizeKey(std::string& key);

}  // namespace test
