#include <backup_common/convert/unpack.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>

#include "cpanel.h"

namespace {

axo_log::Module logger("backup2_from_cpanel", "panvera");

constexpr int PasswordLength = 8;

/// A limit as the account has it, and some more; empty when there is none.
std::string Limit(const std::string& value, long long more = 0) {
  return value.empty() || value == "unlimited" ? "" : std::to_string(str::Int64(value) + more);
}

}  // namespace

void CpanelConv::ConvertUser() {
  AXO_LOG(logger, INFO, "Convert user");
  convert::Rights rights;
  rights.databases = Limit(cp_["MAXSQL"]);
  rights.boxes = Limit(cp_["MAXPOP"], std::ssize(forwards_));  // addresses that only forward don't count there
  rights.ftp_users = Limit(cp_["MAXFTP"]);
  rights.sites = Limit(cp_["MAXADDON"], 1);  // nor does the main site
  if (const long long quota = str::Int64(Text("quota")); quota > 0) rights.quota = std::to_string(quota);
  rights.shell = axo_file::Name(Text("shell")) != "noshell";
  rights.ssl = !Text("ssldomain").empty() || !convert::Names(backup_, "apache_tls").empty();
  rights.cgi = cp_["HASCGI"] == "1";
  rights.php = true;  // as all accounts there

  const axo_xml::XmlNode user = convert::AddUser(meta_root_, cp_user_, rights);
  std::string hash = Text("shadow");
  if (hash.starts_with('!') || cp_["SUSPENDED"] == "1") user.SetProp("active", "off");
  hash.erase(0, hash.find_first_not_of('!'));  // his password is good again when he is resumed
  if (str::IsCheapHash(hash) && hash.find_first_of(": \n") == std::string::npos) {
    convert::AddParam(user, "passwd", "");
    convert::AddParam(user, "safepasswd", hash);
  } else {
    convert::AddGenerated(user, "passwd", PasswordLength);
  }
}
