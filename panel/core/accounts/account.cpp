#include <core/accounts/account.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished_later.h>
#include <tvocommonbase/periodic.h>

namespace account {

axo_log::Module auth_log("auth", "panvera");
axo_log::Module logger("account", "panvera");

std::string GoodName(std::string name) {
  const std::string given = name;
  if (!test::UnixUserName(name)) throw axo_err::Value("name", given, "unixuser", "");
  return name;
}

std::string ConfFile(const std::string& name) {
  const bool elsewhere = name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos;
  return elsewhere ? std::string() : "var/userconf/panvera." + name;
}

std::string DashboardFile(const std::string& name) {
  const std::string path = ConfFile(name);
  return path.empty() ? path : path + ".dashboard.xml";
}

bool IsCentos8() {
  return axo_env::IsRedHatFamily(axo_env::GetOsType()) && str::CGetWord(axo_env::GetOsVersion(), '.') == "8";
}

namespace {

const StringSet Retried = {NoteKind, JobsNoteKind, "ftp_user"};  // what a suspension changes on the server

}  // namespace

void RetryUndo() try {
  if (!tvo_api::IsRepairing()) tvo_api::KeepUnfinished(Retried);  // that of a repair stays anyway
} catch (const axo_err::Error& error) {                           // nothing was noted, and the disk is full
  AXO_LOG(logger, WARNING, "An undo isn't tried again: %s", error.what());
}

namespace {

class CheckUnixUser : public tvo_api::CheckValue {
 public:
  CheckUnixUser() : CheckValue("unixuser", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return test::UnixUserName(value); }
};

struct ActionUnfinished : tvo_api::ConstAction {
  ActionUnfinished() : ConstAction("user.unfinished", axo_access::AccessSuper) {}
  void Execute(tvo_api::Session&) const override { tvo_api::RetryUnfinished(Retried); }
};

TVO_MODULE(account_checks, "") {
  new CheckUnixUser;
}

// Not before the start has tried it.
TVO_MODULE(account_unfinished, "sysuser periodic axo:services") {
  new ActionUnfinished;
  axo_cf::AddParam("UserUnfinishedPeriod", "1");
  periodic::RegisterAction("user.unfinished", "", "UserUnfinishedPeriod");
}

}  // namespace
}  // namespace account
