// The previous version gives each mailbox an account of its own, whose files the user can't read.
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include "importer.h"

namespace userimport_bin {
namespace {

axo_log::Module logger("userimport", "panvera");

const char Operation[] = "FixRemoteEmailFileAccess";

struct SPasswd {
  std::string uid, gid, gecos, home, shell;
};

std::map<std::string, SPasswd> Accounts(std::string passwd) {
  std::map<std::string, SPasswd> accounts;
  while (!passwd.empty()) {
    std::string line = str::Trim(str::GetWord(passwd, '\n'));
    if (line.empty() || line[0] == '#') continue;
    const std::string name = str::GetWord(line, ':');
    str::GetWord(line, ':');  // a mark where the password was once
    SPasswd& account = accounts[name];
    for (std::string* field : {&account.uid, &account.gid, &account.gecos, &account.home, &account.shell})
      *field = str::GetWord(line, ':');
    AXO_DEBUG(logger, "parsed remote passwd user '%s' homedir '%s'", name.c_str(), account.home.c_str());
  }
  return accounts;
}

/// Why the account's files are none of the user's mail; null when they are.
const char* Mismatch(const std::string& name, const SPasswd& account, const SPasswd& owner) {
  if (!account.home.starts_with(owner.home)) return "homedir";
  if (!name.starts_with("virtuser_")) return "username mask";
  if (account.home.find("email") == std::string::npos) return "homedir check";
  return nullptr;
}

}  // namespace

void Import4::FixRemoteEmailFileAccess(std::shared_ptr<axo_rpc::SSH> ssh) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (Param("remote_type") != "panvera4") {
    AXO_DEBUG(logger, "Remote is not panvera4, skip fix email file access");
    return;
  }
  std::string system = userimport::Run(*ssh, "uname -a").Str();
  if (str::GetWord(system) == "FreeBSD") {
    AXO_LOG(logger, EXTINFO, "fix email file access for FreeBSD temporary unsupported");
    return;
  }
  const std::string passwd = userimport::Run(*ssh, "cat /etc/passwd").Str();
  if (ssh->Result() != 0) {
    AXO_LOG(logger, ERROR, "failed to get remote passwd");
    return;
  }
  const auto accounts = Accounts(passwd);
  const auto owner = accounts.find(username_);
  if (owner == accounts.end() || owner->second.home.empty()) {
    AXO_LOG(logger, ERROR, "failed to find user '%s' in remote passwd", username_.c_str());
    return;
  }

  const struct { const char *what, *kind, *mode; } steps[] = {{"dirs", "d", "g+rx"}, {"files", "f", "g+r"}};
  for (const auto& [name, account] : accounts) {
    if (const char* reason = Mismatch(name, account, owner->second)) {
      AXO_LOG(logger, TRACE, "%s skipped user '%s' by %s mismatch", Operation, name.c_str(), reason);
      continue;
    }
    AXO_LOG(logger, TRACE, "%s processing files of user '%s'", Operation, name.c_str());
    for (const auto& step : steps) {
      const std::string change = "find " + axo_proc::Escape(account.home) + " -type " + step.kind +
                                 " -print0 | xargs -0 -r chmod " + step.mode + " --";
      const std::string said = userimport::Run(*ssh, userimport::AsUser(name, change) + " 2>&1").Str();
      if (ssh->Result() != 0)
        AXO_LOG(logger, ERROR, "failed to chmod remote email %s of user '%s' (owner '%s'): '%s'", step.what,
                name.c_str(), username_.c_str(), said.c_str());
    }
  }
}

}  // namespace userimport_bin
