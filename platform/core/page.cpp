#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/xmlcache.h>

namespace core {
namespace {

/// Puts the page's description and texts into the reply before the function runs, so that it can change them.
struct EventMetadata : tvo_api::GlobalEvent {
  EventMetadata() : GlobalEvent("metadata", Before, "") {}

  void BeforeAction(tvo_api::Session& ses) const override {
    const std::string name = ses.action.name();
    const auto metadata = tvo_api::GetMetadata(name);
    if (!metadata.GetNode("/metadata")) return;
    ses.xml.GetRoot().AppendChild(metadata.GetRoot());
    if (ses.conn.format().WantMessages())
      ses.xml.GetRoot().AppendChild(tvo_api::GetMessages(ses.conn.lang(), name).GetRoot());
  }
};

TVO_MODULE(core_page, "action") {
  new EventMetadata;
}

}  // namespace
}  // namespace core
