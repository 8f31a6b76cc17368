#include <libaxo/axolog.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/xmlcache.h>

namespace core {
namespace {

axo_log::Module logger("dashboard", "core");

/// The start page. Its description holds a "block" for each part that modules bring, with the function that fills it:
///
///   <block name="software" func="dashboard.software"/>
///
/// With slow="yes" the browser asks for it when the page stands already; "query" holds parameters for the function.
class ActionDashboard : public tvo_api::ConstAction {
 public:
  ActionDashboard() : ConstAction("dashboard", axo_access::AccessUser) {}

  void Execute(tvo_api::Session& ses) const override {
    const bool content = ses.Checked("content") || ses.conn.format().IsHtml();
    for (const auto& description : ses.xml.GetNodes("/doc/metadata/block")) {
      const std::string func = description.GetProp("func");
      if (!tvo_api::HasAction(func) || !tvo_api::GetAction(func).Authorize(ses.auth)) continue;
      const auto block = ses.xml.GetRoot().AppendChild(description);
      block.SetProp("title", tvo_api::Messages(ses.conn.lang(), func, true).Msg("title"));
      if (content && block.GetProp("slow") != "yes") Fill(ses, func, block);
    }
    ses.xml.RemoveNodes("/doc/metadata/block");
  }

 private:
  // A list without rows, of its own or of its description, has nothing to say here. One block that fails must not take
  // the page away.
  static void Fill(const tvo_api::Session& ses, const std::string& func, const axo_xml::XmlNode& block) {
    try {
      const auto reply = InternalCall(ses, func, "out=devel&" + block.GetProp("query"));
      if (reply.GetNode("/doc[metadata/@type='list' and not(elem or metadata/rowdata/rowgroup/row)]")) {
        block.Unlink();
      } else {
        block.AppendChild(reply.GetRoot());
      }
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "The start page lacks '%s': %s", func.c_str(), error.what());
      block.Unlink();
    }
  }
};

TVO_MODULE(core_dashboard, "") {
  new ActionDashboard;
}

}  // namespace
}  // namespace core
