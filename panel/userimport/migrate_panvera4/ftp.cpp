#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <pwd.h>
#include <shadow.h>

#include "oldpanel.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

/// The hash of an account of the server; none for root's, which no customer's data may hold.
const char* KnownHash(const std::string& name) {
  const passwd* account = getpwnam(name.c_str());
  if (account && account->pw_uid == 0) return nullptr;
  const spwd* entry = getspnam(name.c_str());
  return entry ? entry->sp_pwdp : nullptr;
}

}  // namespace

void FtpUsers(const axo_xml::Xml& store) {
  const auto owners = CallFunc("user").GetNodes("/doc/elem/name");
  if (!owners) return;
  const auto rows = AddData(store, "func", "ftp.user.edit");
  for (const auto& owner : owners) {
    for (const auto& account : CallFunc("ftp", {{"su", owner.Str()}}).GetNodes("/doc/elem")) {
      const auto row = rows.AppendChild("elem");
      row.AppendChild("owner", owner.Str());
      const std::string name = account.Text("name");
      std::string password = str::hex::Encode(str::Random(8));
      if (const char* hash = KnownHash(name)) {
        password = hash;
        row.AppendChild("hash", "on");
      }
      row.AppendChild("name", name);
      row.AppendChild("passwd", password);
      row.AppendChild("home", account.Text("home"));
    }
  }
}

}  // namespace migrate
