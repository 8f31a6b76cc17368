#include <core/accounts/account.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>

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

class CheckUnixUser : public tvo_api::CheckValue {
 public:
  CheckUnixUser() : CheckValue("unixuser", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return test::UnixUserName(value); }
};

TVO_MODULE(account_checks, "") {
  new CheckUnixUser;
}

}  // namespace
}  // namespace account
