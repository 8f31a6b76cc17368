// Sites from the time when a user's wrapper of PHP lay only in his home.
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <web/php/log.h>
#include <web/php/user_env.h>
#include <web/webdomain/tables.h>

#include <mutex>

namespace tvopriv_action_webdomain {
namespace {

using axo_file::ConcatPath;
using axo_file::safe::Folder;
using tvo_api::Session;

const std::string FixList = "var/php_fixlist";
const std::string CgiSites =
    " FROM webdomain WHERE dropped_down='off' AND php='on' AND (php_mode='php_mode_cgi' OR "
    "php_mode='php_mode_fcgi_apache')";

StringSet Column(const std::string& query) {
  StringSet values;
  for (const auto row = tvo_db::GetCache()->Query(query); !row->Eof(); row->Next()) values.insert(row->AsString(0));
  return values;
}

void PhpSecHomeCheck() {
  const tvo_api::Fix fix("fix_22819_sec_phpbin", true);
  if (!fix || !php::IsSecureLayout() || axo_file::Exists(FixList)) return;
  try {
    axo_file::Write(FixList, str::Join(Column("SELECT name" + CgiSites), "\n"));
  } catch (const axo_err::Error&) {  // the sites work as they did
  }
}

void CheckHardLink(const Folder& source, const Folder& target, const std::string& name) {
  if (const auto entry = source.Info(name); entry.IsMissed() || entry.IsLink()) {
    AXO_LOG(php::logger, WARNING, "'%s' does not exists or symlinked", ConcatPath(source.name(), name).c_str());
    return;
  }
  new axo_job::safe::HardLink(source.GetFile(name), target, name);
}

void LinkOwnersFiles(const std::string& id) {
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(id);
  const Folder home = owner->GetHome();
  if (const auto entry = home.Info("php-bin"); entry.IsMissed() || !entry.IsDir()) return;
  const std::string secure = ConcatPath(axo_cf::GetPath("DefaultHomeDir"), "php-bin", owner->Name);
  if (!axo_file::Exists(secure)) {
    AXO_LOG(php::logger, WARNING, "Secure PHP home dir '%s' does not exists", secure.c_str());
    return;
  }
  const Folder source = home.GetFolder("php-bin"), target(secure);
  for (const char* name : {"php", "php.ini"}) CheckHardLink(source, target, name);
}

void PhpSecVerify() {
  const tvo_api::Fix fix("fix_23128_sec_phpbin_hardlinks", true);
  if (!fix || !php::IsSecureLayout()) return;
  AXO_DEBUG(php::logger, "Perform security php-bin hardlink check");
  for (const auto& owner : Column("SELECT DISTINCT users" + CgiSites)) {
    try {
      LinkOwnersFiles(owner);
    } catch (const axo_err::Error&) {  // the next save of a site of his makes the links
    }
  }
}

/// Works through the list, each site in a request of its own. Those that fail stay in it.
class ActionFixPHPSec : public tvo_api::ConstAction {
 public:
  ActionFixPHPSec() : ConstAction("phpsechomefix", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const std::unique_lock alone(running_, std::try_to_lock);
    if (!alone) {
      AXO_DEBUG(php::logger, "phpsechomefix already in process");
      return ses.Ok();
    }
    if (!axo_file::Exists(FixList)) return;
    AXO_LOG(php::logger, EXTINFO, "Fixing PHP secure home for some wedomains");
    try {
      auto names = str::Split<StringSet>(axo_file::Read(FixList), "\n");
      std::erase_if(names, IsDone);
      names.empty() ? axo_file::RemoveFile(FixList) : axo_file::Write(FixList, str::Join(names, "\n"));
    } catch (const axo_err::Error& error) {
      AXO_DEBUG(php::logger, "Failed to process phpsechomefix: %s", error.what());
    }
    ses.Ok();
  }

 private:
  static bool IsDone(const std::string& site) {
    try {
      axo_client::Local("panvera", "panvera_phpsechome_fix").Query("func=phpsechomefix.one", StringMap{{"elid", site}});
    } catch (const axo_err::Error& error) {
      if (error.type() != "missed") return false;
      AXO_DEBUG(php::logger, "No such webdomain on PHP secure home fix (or has no appropriate PHP), skip it (%s)",
                site.c_str());
    }
    return true;
  }

  mutable std::mutex running_;
};

/// Describes one site to the hooks of this function.
struct ActionFixPHPSecOne : tvo_api::Action {
  ActionFixPHPSecOne() : Action("phpsechomefix.one", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const std::string name = ses.Param("elid");
    const auto site = tvo_db::GetCache()->Get<Domain>();
    if (name.empty() || !site->Name.Lookup(name)) throw axo_err::Missed("webdomain", name);
    if (!site->Php) throw axo_err::Missed("webdomain_php", name);
    const std::string mode = site->PhpMode;
    if (mode != "php_mode_cgi" && mode != "php_mode_fcgi_apache") throw axo_err::Missed("webdomain_phpmode", name);
    const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(site->User.AsString());
    ses.SetIParam("own_id", owner->Id);
    ses.SetIParam("web_admin", site->Email);
    ses.SetIParam("web_ssl", str::OnOff(site->Secure));
    ses.SetIParam("web_phpmode", mode);
    ses.SetParam("owner", owner->Name);
    ses.SetParam("name", site->Name);
  }
};

TVO_MODULE(php_secure_home_fix, "webdomain periodic") {
  PhpSecHomeCheck();
  PhpSecVerify();
  if (!php::IsSecureLayout()) return;
  new ActionFixPHPSec;
  new ActionFixPHPSecOne;
  periodic::RegisterAction("phpsechomefix", "", "PHPSecHomeFixPeriod");
}

}  // namespace
}  // namespace tvopriv_action_webdomain
