// HTTP/2 for all sites with HTTPS on nginx. sbin/websettings rewrites their files, and then has the choice stored:
// every later save of a site follows it.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/common_functions.h>
#include <tvodb/tvodb.h>
#include <web/web_misc.h>

namespace web_settings {
namespace {

axo_log::Module logger("web", "panvera");

using tvo_api::Session;

const std::string Feature = "http2_common", Property = "http2_global";

struct ActionNginxHttp2 : tvo_api::Action {
  ActionNginxHttp2() : Action("nginx.http2.queue", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const std::string folder = web::GetValidConfPath("nginx-vhosts");
    std::string list;
    const auto site = tvo_db::GetCache()->Query(
        "SELECT w.name, u.name FROM webdomain AS w INNER JOIN users AS u ON w.users=u.id WHERE w.secure='on'");
    for (; !site->Eof(); site->Next()) {
      const std::string name = site->AsString(0);
      str::inpl::Append(list, name + " " + axo_file::ConcatPath(folder, site->AsString(1), name + ".conf"), "\n");
    }
    axo_file::Write("var/nginx_http2_configs", list + "\n");
    axo_task::LongTask("sbin/websettings", "settings.http2", "settings.http2_queue")
        .SetParams({"--http2", str::OnOff(ses.Checked("http2"))})
        .Start(axo_task::AtCommit | axo_task::Reenter);
  }
};

struct ActionNginxHttp2Final : tvo_api::Action {
  ActionNginxHttp2Final() : Action("nginx.http2.final", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override { tvo_db::SetProp(Property, ses.Param("http2")); }
};

struct ActionWebSettings : tvo_api::FormAction {
  ActionWebSettings() : FormAction("websettings", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    if (!tvo_api::HasFeature(Feature) && common_web::CheckNginxHttp2()) tvo_api::AddFeature(Feature);
    ses.NewNode("http2", tvo_db::GetProp(Property));
  }

  void Set(Session& ses, const std::string&) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // As the panel: an administrator may use this form, but not that function.
    tvo_api::Submit("nginx.http2.queue", {{"http2", str::OnOff(ses.Checked("http2"))}});
    ses.NewBanner("http2_queued", Session::Banner::Info);
  }
};

TVO_MODULE(websettings, "tvodb webdomain fronttools") {
  AXO_DEBUG(logger, "Websettings %d", tvo_api::HasFeature(Feature));
  if (!common_web::CheckNginxHttp2()) return;
  AXO_LOG(logger, INFO, "%s", "Load module websettings");
  tvo_api::AddFeature(Feature);
  new ActionNginxHttp2;
  new ActionNginxHttp2Final;
  new ActionWebSettings;
}

/// Where no site has HTTPS yet, all begin with HTTP/2. Who switches it off leaves "off" here. Not before Apache: by it
/// a page asks for dozens of pictures at once, and where scripts make these, as in a Nextcloud, they would take a small
/// server's memory.
TVO_MODULE(http2_at_first, "websettings axo:services") {
  if (tvo_api::HasFeature(Feature) && !tvo_api::HasFeature("apache") && tvo_db::GetProp(Property).empty() &&
      tvo_db::GetCache()->Query("SELECT id FROM webdomain WHERE secure='on' LIMIT 1")->Eof())
    tvo_db::SetProp(Property, "on");
}

}  // namespace
}  // namespace web_settings
