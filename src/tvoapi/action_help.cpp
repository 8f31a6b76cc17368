#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/error.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>

namespace tvo_api {
namespace {

// Hosts of the maker's pages. A parameter without a value means that there is no such page.
constexpr char DocsHost[] = "DocsHost";
constexpr char DocsHostRu[] = "DocsHostRu";
constexpr char ForumHost[] = "ForumHost";
constexpr char TrackerHost[] = "TrackerHost";

std::string GetHost(const char* param) {
  const std::string host = axo_cf::GetParam(param);
  if (host.empty()) NotConfigured("help_host", "paramlist.edit", std::string("elid=") + param);
  return host;
}

bool IsRussian(const Session& ses) {
  return ses.conn.lang() == "ru";
}

/// Opens an outside page in a new window.
class ActionHelp : public ConstAction {
 public:
  ActionHelp() : ConstAction("help", axo_access::AccessAll) {}

  void Execute(Session& ses) const override {
    ses.xml.GetRoot().SetProp("stylesheet", "modules");
    std::string edition = str::Lower(GetFullAxoName(GetAxoName() + ManagerInfo('b')));
    std::string page = str::GetWord(edition);
    if (page == "panvera" || page == "cavorto") page = str::Append(page, edition, "-");
    ses.Ok(Session::OkBlank, "https://" + GetHost(IsRussian(ses) ? DocsHostRu : DocsHost) + "/" + page);
  }
};

class ActionHelpCommunity : public ConstAction {
 public:
  ActionHelpCommunity() : ConstAction("community", axo_access::AccessAll) {}
  std::string type() const override { return "none"; }

  void Execute(Session& ses) const override {
    ses.Ok(Session::OkBlank, "http://" + GetHost(ForumHost) + (IsRussian(ses) ? "/ru/index.php" : "/en/index.php"));
  }
};

class ActionHelpBugtrack : public ConstAction {
 public:
  ActionHelpBugtrack() : ConstAction("bugtrack", axo_access::AccessAdmin) {}
  std::string type() const override { return "none"; }

  void Execute(Session& ses) const override {
    std::string url = "http://" + GetHost(TrackerHost);
    const std::string product = str::CGetWord(str::Lower(GetFullAxoName("")));
    // These two have no list of their own.
    if (product != "axoframe" && product != "numarel") url += "/" + product + "/topic/add";
    ses.Ok(Session::OkBlank, url);
  }
};

TVO_MODULE(help, "") {
  for (const char* param : {DocsHost, DocsHostRu, ForumHost, TrackerHost}) axo_cf::AddParam(param, "");
  new ActionHelp;
  new ActionHelpCommunity;
  new ActionHelpBugtrack;
}

}  // namespace
}  // namespace tvo_api
