// The wizard "userimport": where from, who and how, and what became of it.
#include <libaxo/axofile.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/wizard.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/sshmasterkey.h>

#include <set>

#include "moved.h"
#include "remote5.h"
#include "wizard.h"

namespace tvopriv_action_userimport {
namespace {

using tvo_api::Wizard;

const std::string WizardName = "userimport", Archive = "panvera4_arc", Break = "<br/>";

/// In the order in which they are offered.
const char* const Types[] = {"panvera5_remote", "panvera4_remote", "panvera4_arc"};

bool IsRemote(const Session& ses) {
  return ses.Param("itype").ends_with("_remote");
}

struct ChooseType : Wizard {
  ChooseType() : Wizard(WizardName, "userimport.type", axo_access::AccessAdmin, After, "") {}

  int WizState(Session& ses) const override {
    // Whoever comes from the backups has chosen there.
    return ses.Has("itype") && !ses.Has("snext") && !ses.Has("sback") ? Skip : Normal;
  }
  void WizGet(Session& ses) const override {
    ses.NewSelect("itype");
    for (const char* type : Types) ses.AddChildNode("msg", type);
    if (!ses.Has("itype")) ses.NewNode("itype", Types[0]);
    ses.NewBanner("userimport_archives", Session::Banner::Info)
        .SetLink("backup2.superlist.import", Session::Banner::Func);
  }
};

/// How to get into the other server.
struct ChooseServer : Wizard {
  explicit ChooseServer(const std::string& type)
      : Wizard(WizardName, "userimport." + type, axo_access::AccessAdmin, After, ""), type_(type) {}

  int WizState(Session& ses) const override { return ses.Param("itype") == type_ ? Normal : Skip; }

  void WizGet(Session& ses) const override {
    ses.NewSelect("auth_type");
    const bool super = ses.auth.level() >= axo_access::Super;
    if (super) ses.AddChildNode("msg", "bykey");
    ses.AddChildNode("msg", "bypassword");
    for (const auto& [field, usual] :
         StringMap{{"auth_type", super ? "bykey" : "bypassword"}, {"remote_user", "root"}, {"ssh_port", "22"}})
      if (ses.Param(field).empty()) ses.NewNode(field, usual);
    ShowKey(ses);
  }

  void SetValues(Session& ses, const std::string&, const std::string&) const override { ShowKey(ses); }

  void WizSet(Session& ses) const override {
    std::string port = ses.Param("ssh_port");
    if (!test::Numeric(port) || str::Int(port) < 1 || str::Int(port) > 65535) throw axo_err::Value("ssh_port", port);
    if (ses.Param("servername").empty()) {
      const std::string host = userimport::HostOf(userimport::PanelAt(ses.Param("url")));
      if (host.empty()) throw axo_err::Value("url", ses.Param("url"));
      ses.SetParam("servername", host);
      ses.NewNode("servername", host);
    }
    MakeImporter(type_, ses)->CheckAccess(ses);
  }

 private:
  /// Each address has its own.
  static void ShowKey(Session& ses) {
    const std::string url = userimport::PanelAt(ses.Param("url"));
    const bool has_key = ses.auth.level() >= axo_access::Super && !userimport::HostOf(url).empty();
    ses.NewNode("fmasterkey", has_key ? tvo_sshmk::Public(url) : "");
  }

  const std::string type_;
};

/// Which archive, and whose it becomes. Sent, it is the import.
struct ChooseArchive : Wizard {
  ChooseArchive() : Wizard(WizardName, "userimport.panvera4_arc", axo_access::AccessUser, After, "") {}

  int WizState(Session& ses) const override {
    // Customers can't bring anything else.
    return ses.Param("itype") == Archive || ses.auth.level() < axo_access::Admin ? Normal : Skip;
  }
  void WizGet(Session& ses) const override { MakeImporter(Archive, ses)->PrepareForm(ses); }
  void WizSet(Session& ses) const override { RunImport(ses, Archive); }
};

/// Whom to take, and what of him. Sent, it is the import.
struct ChooseUsers : Wizard {
  ChooseUsers() : Wizard(WizardName, "userimport.users", axo_access::AccessAdmin, After, "") {}

  int WizState(Session& ses) const override { return IsRemote(ses) ? Normal : Skip; }

  void WizGet(Session& ses) const override {
    MakeImporter(ses.Param("itype"), ses)->PrepareForm(ses);
    ses.NewSelect("overwrite_mode");
    for (const char* mode : {"append", "skip", "replace"}) ses.AddChildNode("msg", mode);
    OfferAddresses(ses);
    for (const auto& [field, type] : StringMap{{"mysql_server", "mysql"}, {"pgsql_server", "postgresql"}}) {
      const auto servers = tvo_api::InternalCall(ses, "db.server", "filter=off");
      ses.NewSelect(field);
      for (const auto& server : servers.GetNodes("/doc/elem[type='" + type + "']/name"))
        ses.AddChildNode("val", server.Str());
    }
    if (ses.Has("overwrite_mode")) return;
    for (const char* box : {"shell_auto", "import_files", "import_databases"}) ses.NewNode(box, "on");
  }

  void WizSet(Session& ses) const override { RunImport(ses, ses.Param("itype")); }
};

struct ShowResult : Wizard {
  ShowResult() : Wizard(WizardName, "userimport.result", axo_access::AccessUser, After, "") {}

  int WizState(Session& ses) const override { return ses.Has("last_result") ? Normal : Unavailable; }

  void WizGet(Session& ses) const override {
    // Without a task nothing is on its way any more.
    ses.NewNode("last_result", ses.Param("last_result") + (ses.Param("last_tasks").empty() ? "_now" : ""));
    ses.NewNode("last_show_errors", ses.Param("last_show_errors"));
    for (const char* field : {"last_errors", "last_stat"})
      ses.NewNode(field, str::Replace(ses.Param(field), Break, "\n"));
    // Whoever waits for the import waits for these.
    for (const std::string& task : str::Split<StringVector>(ses.Param("last_tasks"), ","))
      ses.xml.GetRoot()
          .AppendChild("longtask")
          .SetProp("name", "sbin/userimport")
          .SetProp("id", task)
          .SetProp("queue", "userimport");
  }

  void WizDone(Session& ses) const override {
    if (ses.auth.level() >= axo_access::Admin) ses.Ok(Session::OkList, "func=user");
  }
};

/// Who was being copied when the program was killed isn't left suspended.
struct Continue : tvo_api::Action {
  Continue() : Action("userimport.continue", axo_access::AccessSuper) {}
  void Execute(Session&) const override { ContinueAll(); }
};

TVO_MODULE(userimport, "user sysuser periodic") {
  MakeMemory();
  WakeUnfinished();
  EndWithUsers();
  ContinueCopying();
  new Continue;
  axo_cf::AddParam("UserImportPeriod", "1");
  periodic::RegisterAction("userimport.continue", "", "UserImportPeriod");
  // The previous version's words for what no log may show.
  for (const char* field : {"hash", "dbuserhash", "keytext", "dkim_key"}) axo_client::ParamHide(field);
  // Without the program that brings files and databases nobody can move.
  if (axo_file::Exists("sbin/userimport")) tvo_api::AddFeature("userimport");
  new ChooseType;
  for (const char* type : Types)
    if (type != Archive) new ChooseServer(type);
  new ChooseArchive;
  new ChooseUsers;
  new ShowResult;
}

}  // namespace

void OfferAddresses(Session& ses) {
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  ses.NewSelect("ipaddrs");
  for (const std::string& address : addresses) ses.AddChildNode("val", address);
  if (ses.Has("ipaddrs")) return;
  std::set<int> families;  // a new site has one of each, too
  for (const std::string& address : addresses)
    if (families.insert(axo_net::Ip(address).Family()).second) ses.NewNode("ipaddrs", address);
}

void RunImport(Session& ses, const std::string& type) {
  ses.ProgressSetComment("prepare");
  const auto importer = MakeImporter(type, ses);
  importer->ValidateForm(ses);
  importer->set_lang(ses.conn.lang());
  axo_client::DefaultLang(ses.conn.lang());
  importer->DoImport(ses);

  const auto& errors = importer->errors();
  ses.NewNode("last_result", errors.empty() ? "success" : "errors");
  if (!errors.empty()) {
    ses.NewNode("last_errors", str::Join(errors, Break));
    ses.NewNode("last_show_errors", "on");
  }
  std::string lines, tasks;
  for (const StatInfo& stat : importer->report())
    str::inpl::Append(lines, stat.title + ": " + stat.created + ", " + stat.skipped + ", " + stat.errors, Break);
  ses.NewNode("last_stat", lines);
  for (const auto& task : ses.xml.GetNodes("/doc/longtask")) str::inpl::Append(tasks, task.GetProp("id"), ",");
  ses.NewNode("last_tasks", tasks);
}

}  // namespace tvopriv_action_userimport
